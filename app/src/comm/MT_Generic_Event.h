#pragma once
// Message type 2: events. Each cmd_setEvent_ takes two entries of the buffer: the command, which is returned, and one
// for the event, *pEvent. The board's later reports name the event's entry: set their handlers there. Calling rules:
// Messages.h.
#include "Messages.h"

T_CmdEntry* cmd_setEvent_In(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 State,
                            T_CmdEntry** pEvent);
T_CmdEntry* cmd_setEvent_Analog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Value_1,
                                u16 Value_2, T_CmdEntry** pEvent);
T_CmdEntry* cmd_setEvent_Count(i32 buffer, u64 Slaves, u8 Function, u16 Pos, T_CmdEntry** pEvent);
// The board answers when the carriage passes Pos: for what the application itself does at a place of the pass.
T_CmdEntry* cmd_getEvent_Count(i32 buffer, u64 Slaves, u16 Pos);
T_CmdEntry* cmd_DisableEvent(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_DisableEvent_Count(i32 buffer, u64 Slaves, u8 Function, u16 Pos);
T_CmdEntry* cmd_DisableEvent_All(i32 buffer, u64 Slaves, u8 Function);
