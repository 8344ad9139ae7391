#pragma once
// Message type 23: configuration of a board, sent at every start (comm/Download.h). All but cmd_setActCnt_Ref_Value ask
// for an answer. Calling rules: Messages.h.
#include "Messages.h"

T_CmdEntry* cmd_setConf(i32 buffer, u64 Slaves, u16 ID_Conf, const u8* pBytes, i32 Nb);
T_CmdEntry* cmd_getConf(i32 buffer, u64 Slaves, u16 ID_Conf);
T_CmdEntry* cmd_getConf_Completed(i32 buffer, u64 Slaves);
T_CmdEntry* cmd_setConf_MinMaxID(i32 buffer, u64 Slaves, u16 ID_Min, u16 ID_Max);
T_CmdEntry* cmd_setConf_NbID(i32 buffer, u64 Slaves, u8 Group, u16 Nb);
// ID_Si: the board's own number for the component.
T_CmdEntry* cmd_setConf_ID(i32 buffer, u64 Slaves, u16 ID_St, u16 ID_Si, u8 Group, u8 SubGroup);
T_CmdEntry* cmd_getConf_ID(i32 buffer, u64 Slaves, u16 ID_St);
T_CmdEntry* cmd_setConf_IDParam(i32 buffer, u64 Slaves, u16 ID_St, u16 ID_Param, const u8* pBytes, i32 Nb);
T_CmdEntry* cmd_getConf_IDParam(i32 buffer, u64 Slaves, u16 ID_St, u16 ID_Param);
// Reference value of the carriage counter; the boards multiply it by Mul and shift it right by Shift bits.
T_CmdEntry* cmd_setActCnt_Ref_Value(i32 buffer, u64 Slaves, u16 Ref, u16 Mul, u16 Shift);
