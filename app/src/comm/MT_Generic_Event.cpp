#include "comm/MT_Generic_Event.h"
#include "comm/CmdBuffers.h"
#include "comm/MsgPools.h"
#include "records/CmdStruct.h"

// An arming command (its word at 6 is the event's index) and, right behind it in the table, the event's
// entry.
static T_CmdEntry* build_Event(i32 buffer, u64 Slaves, u8 Function, std::initializer_list<MsgField> fields,
                               T_CmdEntry** pEvent) {
    T_CmdEntry* pCmd = build_Cmd(buffer, Slaves, MT_GENERIC_EVENT, Function, fields);
    const i32 event = get_CmdIndex(buffer);
    *pEvent = &CmdStruct[buffer].CmdTable[event];
    put_CmdIndex(msg_of(pCmd->Msg_Cmd)->pP + 6, buffer, event);
    return pCmd;
}

T_CmdEntry* cmd_setEvent_In(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 State,
                            T_CmdEntry** pEvent) {
    return build_Event(buffer, Slaves, Function, {W(ID_St), W(Pos), W(0), B(State)}, pEvent);
}
T_CmdEntry* cmd_setEvent_Analog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Value_1,
                                u16 Value_2, T_CmdEntry** pEvent) {
    return build_Event(buffer, Slaves, Function | 2, {W(ID_St), W(Pos), W(0), W(Value_1), W(Value_2)},
                       pEvent);
}
T_CmdEntry* cmd_setEvent_Count(i32 buffer, u64 Slaves, u8 Function, u16 Pos, T_CmdEntry** pEvent) {
    return build_Event(buffer, Slaves, Function | 4, {W(0), W(Pos), W(0)}, pEvent);
}
T_CmdEntry* cmd_getEvent_Count(i32 buffer, u64 Slaves, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_EVENT, 0x46, {W(0), W(Pos)});
}
T_CmdEntry* cmd_DisableEvent(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_EVENT, Function | 7, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_DisableEvent_Count(i32 buffer, u64 Slaves, u8 Function, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_EVENT, Function | 8, {W(0), W(Pos)});
}
T_CmdEntry* cmd_DisableEvent_All(i32 buffer, u64 Slaves, u8 Function) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_EVENT, Function | 9, {});
}
