#pragma once
// The safety inputs of a run, and the stops that everybody uses. A tripped input stops carriage and devices,
// shows its alarm and is watched for its return; when the last alarm has gone, everything is armed anew.
#include "Types.h"
#include "comm/CmdBuffers.h"

// Arms the inputs one after the other as the boards answer. The caller appends to *pLast.
void cmd_InsSecurity_Run(i32 Pass, i32 StructIndex, T_CmdEntry** pFirst, T_CmdEntry** pLast);

// Input handler of all of them; bus reader. pMsg: the board's report.
i32 manage_Run_SecurityIn(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);

// Any thread.
void stop_Carriage();            // during a run: carriage, lamp and take-down
void stop_Carriage_Appl_Error(); // the same with lamp, buzzer and dead buttons, after a fault of our own
i32 stop_Air();                  // every air output off that is on; what was on stays recorded

// After a stop the take-down pulls on slowly for a while. Delayed actions:
i32 set_TirSlow(u32);
i32 set_TirStop(u32);

// Take-down motor: speed of a setting, and the command for it.
u16 get_TkDw_Up_Speed(i16 Value);
T_CmdEntry* cmd_TkDw_Up_Speed(i32 Pass, i32 StructIndex, u8 Dir, u16 Speed);
i16 get_TkDw_Low_Balance(); // torque that holds the lower take-down in place

// The pull after a stop, and the delayed action that ends it.
void chain_TirStop(i32 Pass, i32 StructIndex, T_Chain& chain);
// 1.5 s after a stop the boards are told to keep the positions of the guide motors; nothing without such.
void delay_Save_YarnGuides(i32 Pass);
