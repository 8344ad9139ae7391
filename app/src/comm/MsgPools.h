#pragma once
// Every message to or from a board is in a record of one of two pools, which are allocated once: MSG_SHORT for up to 12
// data bytes, MSG_LONG for up to 768. A record belongs to the holder of its reference (T_MsgRef), mostly a command
// entry, which must free it. Any thread. Names with _SEND: messages to the boards; with _READ: from the boards.
#include "Types.h"
#include "records/CmdStruct.h"

constexpr i32 MSG_LONG = 0, MSG_SHORT = 1, MSG_NB_TYPE = 2;

struct T_MsgRecord {
    u64 Slaves = 0; // boards addressed, or the board that sent it
    u8 MT = 0, Function = 0;
    i16 NbP = 0;      // data bytes; beyond them the buffer reads 0 in received messages
    u8* pP = nullptr; // stays with the record
    u8 FunctionNb() const { return Function & 0x3F; } // within the message type
    bool is_Error() const { return Function & 0x40; } // an answer: the board could not do it, pP[2] says why
    u16 Word(i32 i) const { return static_cast<u16>(pP[i] << 8 | pP[i + 1]); } // the two bytes from i on
};
inline T_MsgRecord* MsgTable[MSG_NB_TYPE];

i32 init_MsgBuffers();
void exit_MsgBuffers();

// Takes a record: its index, or -1 when none has become free within 5 s.
i32 get_MsgIndex_READ(i32 MsgType);
i32 free_MsgIndex_SEND(T_MsgRef* pRef); // an empty reference is a broken invariant
i32 free_MsgIndex_READ(T_MsgRef* pRef); // does nothing for an empty reference

inline T_MsgRecord* msg_of(const T_MsgRef& Ref) { // null for a reference without record
    return Ref.Type == MSG_FREE ? nullptr : &MsgTable[Ref.Type][Ref.Index];
}

// For builders: gives command CmdIndex of a buffer a record with room for Length bytes. Never null: a pool
// that stays empty for 5 s ends the application.
T_MsgRecord* get_pMsg(i32 buffer, i32 CmdIndex, i32 Length);

// Takes back the entries and records of finished commands, from the top of the buffer down to the first that
// is not. The first acts only on the buffer for event-time commands and while a run works.
void free_MsgIndex_Dynamic_READ(i32 buffer);
void free_MsgIndex_READ_Any();
