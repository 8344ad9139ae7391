#pragma once
// Greasing of the needle beds: due after so many hours of carriage running.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Knitting.h"

i32 init_Variables_Greasing();  // XML_RET_DAMAGED stops the start
u8 Greasing_Delay_Overpassed(); // 1 = due
u8 Greasing_Procedure();        // before a run, without pump: 1 = greasing is due, no run starts
void calc_Greasing(T_CmdEntry** tail);
i32 set_Greasing_Out_All_General(u8 state); // both pumps; 0, or -1 when one failed
u16 hmi_Greasing();                         // page: how to grease by hand. Opening it counts as a greasing
