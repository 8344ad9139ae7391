#pragma once
// Message type 7: what only the carriage boards have: selection counters, selector outputs, shock sensor.
// Calling rules: Messages.h.
#include "Messages.h"

// Answers with the carriage count when the counter ID_St (SEL_COUNT_F, SEL_COUNT_B) passes Needle.
T_CmdEntry* cmd_getActCnt_OnSelCnt(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos, u16 Needle);
T_CmdEntry* cmd_getTimes_SelCnt(i32 buffer, u64 Slaves, u16 Pos, u16 From, u16 To, u16 Last);
T_CmdEntry* cmd_setOut_Sel(i32 buffer, u64 Slaves, u8 Function, u8 Selector, u16 Pos, u8 On);
T_CmdEntry* cmd_setOut_AllSel(i32 buffer, u64 Slaves, u8 Function, u16 Pos, u8 State);
T_CmdEntry* cmd_reset_SelCnt(i32 buffer, u64 Slaves, u8 Function, u16 Pos);
// First, Last: the needles between which shocks are watched; the rest comes from the Shock settings.
T_CmdEntry* cmd_setConf_Shock(i32 buffer, u64 Slaves, u8 Function, u16 First, u16 Last);
T_CmdEntry* cmd_Enable_Shock(i32 buffer, u64 Slaves, u8 Function, u16 Pos, u8 On);
// Sent without asking for an answer; the boards answer all the same.
T_CmdEntry* cmd_get_SelCnt(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos, u16 Value);
