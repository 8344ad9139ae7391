/*
 * Each builder here lays out the arguments of one carriage-board function and hands them to
 * build_Cmd, which takes a command entry and writes the bytes. Nothing is sent or linked here.
 */
#include "comm/MT_Specific_Carriage.h"
#include "records/Machine.h"

T_CmdEntry* cmd_getActCnt_OnSelCnt(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos, u16 Needle) {
    // This is function 0 with the answer bit already set, so the caller has no Function to pass.
    return build_Cmd(buffer, Slaves, MT_CARRIAGE, 0x40, {W(ID_St), W(Pos), W(Needle)});
}
T_CmdEntry* cmd_getTimes_SelCnt(i32 buffer, u64 Slaves, u16 Pos, u16 From, u16 To, u16 Last) {
    return build_Cmd(buffer, Slaves, MT_CARRIAGE, 0x41, {W(0), W(Pos), W(From), W(To), W(Last)});
}
T_CmdEntry* cmd_setOut_Sel(i32 buffer, u64 Slaves, u8 Function, u8 Selector, u16 Pos, u8 On) {
    // The two bytes fill the component word: high byte 0, low byte the selector. Function brings
    // only the answer bit; the number 2 is added here.
    return build_Cmd(buffer, Slaves, MT_CARRIAGE, Function | 2, {B(0), B(Selector), W(Pos), B(On != 0)});
}
T_CmdEntry* cmd_setOut_AllSel(i32 buffer, u64 Slaves, u8 Function, u16 Pos, u8 State) {
    return build_Cmd(buffer, Slaves, MT_CARRIAGE, Function | 3, {W(0), W(Pos), B(State)});
}
T_CmdEntry* cmd_reset_SelCnt(i32 buffer, u64 Slaves, u8 Function, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_CARRIAGE, Function | 4, {W(0), W(Pos)});
}
T_CmdEntry* cmd_setConf_Shock(i32 buffer, u64 Slaves, u8 Function, u16 First, u16 Last) {
    // The values follow the fixed fields as a block, so the message length varies with
    // Shock.NbValues.
    return build_Cmd(buffer, Slaves, MT_CARRIAGE, Function | 5,
                     {W(First), W(Last), B(Shock.SelCnt_Delay), B(Shock.Type)}, Shock.Values, Shock.NbValues);
}
T_CmdEntry* cmd_Enable_Shock(i32 buffer, u64 Slaves, u8 Function, u16 Pos, u8 On) {
    return build_Cmd(buffer, Slaves, MT_CARRIAGE, Function | 6, {W(0), W(Pos), B(On)});
}
T_CmdEntry* cmd_get_SelCnt(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos, u16 Value) {
    return build_Cmd(buffer, Slaves, MT_CARRIAGE, 7, {W(ID_St), W(Pos), W(Value)});
}
