#pragma once
// Message type 1: reading inputs. An answer has the level in bit 0 of byte 2, or a 16-bit value in bytes 2-3.
// Calling rules: Messages.h.
#include "Messages.h"

T_CmdEntry* cmd_getIn(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_getIn_Analog(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_getTime_In(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos, u8 State);
T_CmdEntry* cmd_StopTime_In(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_getTime_Analog(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos, u16 Value_1, u16 Value_2);
T_CmdEntry* cmd_StopTime_Analog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_setIn_Analog(i32 buffer, u64 Slaves, u16 ID_St, u8 Function, u16 Value);
