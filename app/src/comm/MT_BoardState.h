#pragma once
// Message types 22 and 24: state of a board and information about it. These functions fill the caller's record (with
// room for 8 data bytes), which is then sent with send_Msg. The messages have no command index, so their answers belong
// to no command buffer. Always 0.
#include "Messages.h"

i32 cmd_getBoardState(T_MsgRecord* pMsg, u64 Slaves, u16 Value);
i32 cmd_setBoardState(T_MsgRecord* pMsg, u64 Slaves, u16 Value, u8 Function, u8 State); // State 0, 1 or 2
i32 cmd_setBoardRestart(T_MsgRecord* pMsg, u64 Slaves, u16 Value, u8 Function, u16 Value_2);
i32 cmd_StartApplication(T_MsgRecord* pMsg, u64 Slaves, u8 Function, const u8 Bytes[5], u16 Value);
i32 cmd_getMemorySize(T_MsgRecord* pMsg, u64 Slaves, u16 Value, u8 Free); // Free 0 or 1

i32 cmd_getInfo(T_MsgRecord* pMsg, u64 Slaves, u8 Function, u8 Info);
