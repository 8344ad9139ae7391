#pragma once
// Message type 0: what the boards supervise. An armed input is reported once, when it has or gets the given
// level; the report runs the handler in Component[ID_St].Callback. Calling rules: Messages.h.
#include "Messages.h"

T_CmdEntry* cmd_setConf_NbGravity(i32 Pass, i32 StructIndex, u64 Slaves, u8 Function, u8 Nb);
T_CmdEntry* cmd_setConf_Gravity(i32 Pass, i32 StructIndex, u64 Slaves, u8 Function, u8 Level,
                                const u8* pBytes, i32 Nb);
T_CmdEntry* cmd_getConf_Gravity(i32 Pass, i32 StructIndex, u64 Slaves, u8 Level);
// Level: the input level to report. Option: 0 or 0x80, the board's own.
T_CmdEntry* cmd_EnableErr_In(i32 Pass, i32 StructIndex, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Level,
                             u8 Option);
T_CmdEntry* cmd_EnableErr_Analog(i32 Pass, i32 StructIndex, u64 Slaves, u8 Function, u16 ID_St, u16 Pos,
                                 u16 Limit_1, u16 Limit_2, u8 Option);
T_CmdEntry* cmd_DisableErr(i32 Pass, i32 StructIndex, u64 Slaves, u8 Function, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_DisableErr_All(i32 Pass, i32 StructIndex, u64 Slaves, u8 Function);
T_CmdEntry* cmd_ResetErr_Internal(i32 Pass, i32 StructIndex, u64 Slaves, u8 Function);
