#pragma once
// Three relays that a program switches, for devices added to the machine. Indices 1 to 3.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Knitting.h"

i32 init_Variables_Relay_Z();
i32 set_Relay_Z_Out_All_General(u8 state); // 0, or the status of the first that failed
i32 init_Relay_Z_OFF();                    // the same with state 0
void calc_Relay_Z(T_CmdEntry** tail);
u8 is_Relay_Z_active(); // at least one is fitted
u16 hmi_Control_Relay_Z();
