/*
 * Builds a message in a record from the pools: it reserves a command entry, gets a record of the
 * right size and writes index, fields and block in that order.
 */
#include "comm/Messages.h"
#include "comm/CmdBuffers.h"
#include "comm/MsgPools.h"
#include "records/CmdStruct.h"
#include <cstring>

void put_CmdIndex(u8* pData, i32 buffer, i32 CmdIndex) {
    // The shift binds before the OR: index 300 with mask 0x80 gives 0x81, 0x2C.
    pData[0] = static_cast<u8>(CmdStruct[buffer].DirIndexMask | CmdIndex >> 8);
    pData[1] = static_cast<u8>(CmdIndex);
}

T_CmdEntry* build_Cmd(i32 buffer, u64 Slaves, u8 MT, i32 Function, std::initializer_list<MsgField> fields,
                      const u8* block, i32 block_len) {
    // The 2 is for CMD_INDEX, which isn't among the fields.
    i32 len = 2 + block_len;
    for (const MsgField& field : fields) len += field.size;

    const i32 index = get_CmdIndex(buffer);
    T_MsgRecord* pMsg = get_pMsg(buffer, index, len);
    pMsg->Slaves = Slaves;
    pMsg->MT = MT;
    pMsg->Function = static_cast<u8>(Function);
    pMsg->NbP = static_cast<i16>(len);
    put_CmdIndex(pMsg->pP, buffer, index);
    u8* p = pMsg->pP + 2;
    for (const MsgField& field : fields) {
        if (field.size == 2) *p++ = static_cast<u8>(field.value >> 8);
        *p++ = static_cast<u8>(field.value);
    }
    if (block_len > 0) std::memcpy(p, block, static_cast<size_t>(block_len));
    return &CmdStruct[buffer].CmdTable[index];
}
