#include "comm/MT_BoardState.h"
#include "Log.h"
#include "comm/MsgPools.h"

static i32 fill(T_MsgRecord* pMsg, u64 Slaves, u8 MT, i32 Function, std::initializer_list<u16> bytes) {
    pMsg->Slaves = Slaves;
    pMsg->MT = MT;
    pMsg->Function = static_cast<u8>(Function);
    pMsg->NbP = 0;
    for (const u16 byte : bytes) pMsg->pP[pMsg->NbP++] = static_cast<u8>(byte);
    return 0;
}
static constexpr u16 high(u16 value) { return value >> 8; }

i32 cmd_getBoardState(T_MsgRecord* pMsg, u64 Slaves, u16 Value) {
    return fill(pMsg, Slaves, MT_BOARD_STATE, 0x41, {high(Value), Value});
}
i32 cmd_setBoardState(T_MsgRecord* pMsg, u64 Slaves, u16 Value, u8 Function, u8 State) {
    my_assert_Text(State <= 2, "((int) State == 0) || ((int) State == 1) || ((int) State == 2)");
    return fill(pMsg, Slaves, MT_BOARD_STATE, Function | 2, {high(Value), Value, State});
}
i32 cmd_setBoardRestart(T_MsgRecord* pMsg, u64 Slaves, u16 Value, u8 Function, u16 Value_2) {
    return fill(pMsg, Slaves, MT_BOARD_STATE, Function | 3, {high(Value), Value, high(Value_2), Value_2});
}
i32 cmd_StartApplication(T_MsgRecord* pMsg, u64 Slaves, u8 Function, const u8 Bytes[5], u16 Value) {
    return fill(pMsg, Slaves, MT_BOARD_STATE, Function | 5,
                {Bytes[0], Bytes[1], Bytes[2], Bytes[3], Bytes[4], 0, high(Value), Value});
}
i32 cmd_getMemorySize(T_MsgRecord* pMsg, u64 Slaves, u16 Value, u8 Free) {
    my_assert_Text(Free <= 1, "((int) Free == 0) || ((int) Free == 1)");
    return fill(pMsg, Slaves, MT_BOARD_STATE, 0x46, {high(Value), Value, Free});
}

i32 cmd_getInfo(T_MsgRecord* pMsg, u64 Slaves, u8 Function, u8 Info) {
    return fill(pMsg, Slaves, MT_INFO, Function, {Info});
}
