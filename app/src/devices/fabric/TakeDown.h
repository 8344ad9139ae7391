#pragma once
// The upper take-down draws the fabric between two rollers, at a speed that each pass sets; the lower one pulls it
// further down with a torque. A machine has either a comb or a lower take-down: both use the same outputs and inputs.
//
// Speeds of programs and settings: up to 999 in tenths of TkDw_Up.Freq; a higher one is 1000 + per cent of it.
// Torque of the lower one: per cent of its highest; below 0 the valve turns it round.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "comm/Messages.h"
#include "records/Fabric.h"

i32 init_Variables_TkDw_Up();
i32 init_Variables_TkDw_Low();
i32 update_Variables_TkDw_Low();
u8 check_HD_TkDn_value(T_ModDefParam* param,
                       i16 value); // 1 = the operator may give this speed to the parameter

u16 get_TkDw_Up_Speed(i16 Value);    // of the motor
i16 get_TkDw_Up_Opening();           // of the rollers in passes that open them: as wanted, within the largest
i32 update_TkDw_Up_State(i32 Value); // speed class: 0 stopped, 1 slow, 2 medium, 3 fast
T_CmdEntry* cmd_TkDw_Up_Speed(i32 buffer, u8 Dir, u16 Speed, u8 Function = 0, u16 Pos = POS_NOW);
T_CmdEntry* cmd_TkDw_Low_Torque(i32 buffer, i32 Percent, u8 Function = 0);

// Passes (TakeDown_Pass.cpp), calculation thread.
void calc_TakeDown_Up_2(T_CmdEntry** tail);
// Any thread, at a stop and at the end of a run: ends the speed that DIR_TAKEDOWN gives the rollers for some seconds.
void cancel_DelayedAction_D29();
// Bus reader: a security input of the rollers tripped. 1 = in TkDw_Up.Sec_Threshold passes in a row: stop the machine.
u8 is_TkDw_Up_Sec_In_Error(i32 component);
void init_TkDw_Up_Sec(); // before a panel: counts the tripped passes from 0

u16 ctrl_Conf_TkDw_Up(u8* restart);
u16 ctrl_Const_TkDw_Up();
u16 ctrl_Conf_TkDw_Low(u8* restart);
u16 ctrl_Const_TkDw_Low();
