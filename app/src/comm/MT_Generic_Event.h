#pragma once
// Message type 2: events. Arming one takes two entries of the buffer: the arming command, which is returned,
// and the event's own, through pEvent: the board's later reports come back on that one, so its handlers are
// hung there. Calling rules: Messages.h.
#include "Messages.h"

T_CmdEntry* cmd_setEvent_In(i32 StructIndex, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 State,
                            T_CmdEntry** pEvent);
T_CmdEntry* cmd_setEvent_Analog(i32 StructIndex, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Value_1,
                                u16 Value_2, T_CmdEntry** pEvent);
T_CmdEntry* cmd_setEvent_Count(i32 StructIndex, u64 Slaves, u8 Function, u16 Pos, T_CmdEntry** pEvent);
// The clock of a pass: the board answers when the carriage passes Pos.
T_CmdEntry* cmd_getEvent_Count(i32 StructIndex, u64 Slaves, u16 Pos);
T_CmdEntry* cmd_DisableEvent(i32 StructIndex, u64 Slaves, u8 Function, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_DisableEvent_Count(i32 StructIndex, u64 Slaves, u8 Function, u16 Pos);
T_CmdEntry* cmd_DisableEvent_All(i32 StructIndex, u64 Slaves, u8 Function);
