#include "comm/MT_Generic_In.h"

T_CmdEntry* cmd_getIn(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_IN, 0x40, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_getIn_Analog(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_IN, 0x41, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_getTime_In(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos, u8 State) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_IN, 0x42, {W(ID_St), W(Pos), B(State)});
}
T_CmdEntry* cmd_StopTime_In(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_IN, Function | 3, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_getTime_Analog(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos, u16 Value_1, u16 Value_2) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_IN, 0x44, {W(ID_St), W(Pos), W(Value_1), W(Value_2)});
}
T_CmdEntry* cmd_StopTime_Analog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_IN, Function | 5, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_setIn_Analog(i32 buffer, u64 Slaves, u16 ID_St, u8 Function, u16 Value) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_IN, Function | 6, {W(ID_St), W(0), W(Value)});
}
