#include "comm/MT_Conf.h"

T_CmdEntry* cmd_setConf(i32 buffer, u64 Slaves, u16 ID_Conf, const u8* pBytes, i32 Nb) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x40, {W(ID_Conf)}, pBytes, Nb);
}
T_CmdEntry* cmd_getConf(i32 buffer, u64 Slaves, u16 ID_Conf) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x41, {W(ID_Conf)});
}
T_CmdEntry* cmd_getConf_Completed(i32 buffer, u64 Slaves) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x42, {});
}
T_CmdEntry* cmd_setConf_MinMaxID(i32 buffer, u64 Slaves, u16 ID_Min, u16 ID_Max) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x43, {W(ID_Min), W(ID_Max)});
}
T_CmdEntry* cmd_setConf_NbID(i32 buffer, u64 Slaves, u8 Group, u16 Nb) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x44, {B(Group), W(Nb)});
}
T_CmdEntry* cmd_setConf_ID(i32 buffer, u64 Slaves, u16 ID_St, u16 ID_Si, u8 Group, u8 SubGroup) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x45, {W(ID_St), W(ID_Si), B(Group), B(SubGroup)});
}
T_CmdEntry* cmd_getConf_ID(i32 buffer, u64 Slaves, u16 ID_St) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x46, {W(ID_St)});
}
T_CmdEntry* cmd_setConf_IDParam(i32 buffer, u64 Slaves, u16 ID_St, u16 ID_Param, const u8* pBytes, i32 Nb) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x47, {W(ID_St), W(ID_Param)}, pBytes, Nb);
}
T_CmdEntry* cmd_getConf_IDParam(i32 buffer, u64 Slaves, u16 ID_St, u16 ID_Param) {
    return build_Cmd(buffer, Slaves, MT_CONF, 0x48, {W(ID_St), W(ID_Param)});
}
T_CmdEntry* cmd_setActCnt_Ref_Value(i32 buffer, u64 Slaves, u16 Ref, u16 Mul, u16 Shift) {
    return build_Cmd(buffer, Slaves, MT_CONF, 9, {W(Ref), W(Mul), W(Shift)});
}
