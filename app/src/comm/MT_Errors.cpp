#include "comm/MT_Errors.h"

T_CmdEntry* cmd_setConf_NbGravity(i32 buffer, u64 Slaves, u8 Function, u8 Nb) {
    return build_Cmd(buffer, Slaves, MT_ERRORS, Function, {B(Nb)});
}
T_CmdEntry* cmd_setConf_Gravity(i32 buffer, u64 Slaves, u8 Function, u8 Level, const u8* pBytes, i32 Nb) {
    return build_Cmd(buffer, Slaves, MT_ERRORS, Function | 1, {B(Level)}, pBytes, Nb);
}
T_CmdEntry* cmd_getConf_Gravity(i32 buffer, u64 Slaves, u8 Level) {
    return build_Cmd(buffer, Slaves, MT_ERRORS, 0x42, {B(Level)});
}
T_CmdEntry* cmd_EnableErr_In(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Level, u8 Option) {
    return build_Cmd(buffer, Slaves, MT_ERRORS, Function | 3, {W(ID_St), W(Pos), B(Level), B(Option)});
}
T_CmdEntry* cmd_EnableErr_Analog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Limit_1,
                                 u16 Limit_2, u8 Option) {
    return build_Cmd(buffer, Slaves, MT_ERRORS, Function | 5,
                     {W(ID_St), W(Pos), W(Limit_1), W(Limit_2), B(Option)});
}
T_CmdEntry* cmd_DisableErr(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_ERRORS, Function | 7, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_DisableErr_All(i32 buffer, u64 Slaves, u8 Function) {
    return build_Cmd(buffer, Slaves, MT_ERRORS, Function | 8, {});
}
T_CmdEntry* cmd_ResetErr_Internal(i32 buffer, u64 Slaves, u8 Function) {
    return build_Cmd(buffer, Slaves, MT_ERRORS, Function | 10, {});
}
