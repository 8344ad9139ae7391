#pragma once
// The cleaning blower on the carriage. It blows in every Clean.Nb-th pass, and in passes whose program asks for it:
// from one inch after the reversal until the carriage stops, where carriage/CarriageManage.cpp switches all air off.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Knitting.h"

i32 init_Variables_Clean();
u8 Clean_is_On();
void Clean_Init_NbPassTodo();       // counts the passes to the next cleaning anew
void Clean_Delay_Pass(i32 n);       // a cleaning due in the next pass is put off by n passes
void calc_Clean(T_CmdEntry** tail); // calculation thread, once a pass
u16 ctrl_Const_Clean();

i32 manage_Control_Clean(u8 state); // by hand; 1 when a command was sent or scheduled

// Bus reader, or null: record that it blows, that it doesn't.
i32 manage_Clean_On(T_CmdEntry* command);
i32 manage_Clean_Off(T_CmdEntry* command);
