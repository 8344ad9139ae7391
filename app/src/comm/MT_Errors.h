#pragma once
// Message type 0: supervision by the boards. A board reports a watched input once, when it has or gets the given level;
// the bus reader then calls Component[ID_St].Callback. Calling rules: Messages.h.
#include "Messages.h"

constexpr u8 ERR_IN_FN = 4, ERR_ANALOG_FN = 6, ERR_INTERNAL_FN = 9; // functions of the reports

enum T_InternalError : u16 { // internal errors of a board that the application handles
    INT_ERR_SELECTOR = 1,
    INT_ERR_SELECTOR_SHORT = 2,
    INT_ERR_RESTARTED = 5, // reported without asking for an acknowledgement
    INT_ERR_ANSWER = 6,    // an answer that fits nothing
    INT_ERR_SHOCK = 16,
    INT_ERR_YG_OVERCURRENT = 17, // YG yarn guides, YT yarn traps
    INT_ERR_YG_SYNC = 18,
    INT_ERR_YT_OVERCURRENT = 22,
    INT_ERR_YT_SYNC = 23
};

// Gravity: levels of seriousness that a board gives its errors.
T_CmdEntry* cmd_setConf_NbGravity(i32 buffer, u64 Slaves, u8 Function, u8 Nb);
T_CmdEntry* cmd_setConf_Gravity(i32 buffer, u64 Slaves, u8 Function, u8 Level, const u8* pBytes, i32 Nb);
T_CmdEntry* cmd_getConf_Gravity(i32 buffer, u64 Slaves, u8 Level);
// Level: the input level to report. Option: 0 when the report means a fault or stops the carriage at once, else 0x80,
// for instance when a cover was closed again.
T_CmdEntry* cmd_EnableErr_In(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Level, u8 Option);
T_CmdEntry* cmd_EnableErr_Analog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Limit_1,
                                 u16 Limit_2, u8 Option);
T_CmdEntry* cmd_DisableErr(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_DisableErr_All(i32 buffer, u64 Slaves, u8 Function);
T_CmdEntry* cmd_ResetErr_Internal(i32 buffer, u64 Slaves, u8 Function);
