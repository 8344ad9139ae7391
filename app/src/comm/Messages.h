#pragma once
// The messages between the application and the slave boards, and how one is built.
//
// A command, as a board sees it (words: high byte first):
//
//   byte   0      1      2      3      4      5      6 ...
//        +------+------+------+------+------+------+---------
//        | CMD_INDEX   | component   | CMD_POS     | arguments
//        +------+------+------+------+------+------+---------
//
//   CMD_INDEX  slot of the command in its command buffer; bit 15 is the buffer's direction, since the pass
//              under way and the next one (the other way) may both use the slot.
//   CMD_POS    when to execute: POS_NOW, POS_REVERSAL + counts after the next reversal, or a carriage count.
//
// Function byte: bits 0-5 the function within the message type; 0x40 asks for an answer. A board answers with
// 0x80 (done) or 0xC0 (failed, error code in byte 2) and the CMD_INDEX of the command. Reports that a board sends on
// its own have bit 7 clear.
//
// Every builder (cmd_...) takes first the command buffer and the mask of the boards. It fills a free entry of
// that buffer and returns it with its chains and handlers empty, neither linked nor sent. The headers MT_*.h
// have the builders by message type. They cover the whole protocol of the boards: the application doesn't need all.
#include "Types.h"
#include <initializer_list>

struct T_CmdEntry;
struct T_MsgRecord;

enum MessageType : u8 {
    MT_ERRORS = 0,
    MT_GENERIC_IN = 1,
    MT_GENERIC_EVENT = 2,
    MT_GENERIC_OUT = 3,
    MT_GENERIC_MANAGE = 4,
    MT_SELECTION = 6,
    MT_CARRIAGE = 7,
    MT_YARN_FEEDER = 8, // on a serial interface: text for a terminal's screen
    MT_BOARD_STATE = 22,
    MT_CONF = 23,
    MT_INFO = 24,
};

constexpr u8 ANSWER_WANTED = 0x40;
constexpr u16 POS_NOW = 0x8000, POS_REVERSAL = 0x4000;
inline u16 after_Reversal(i32 counts) { return static_cast<u16>(static_cast<u16>(counts) | POS_REVERSAL); }

// For the builders: the data after CMD_INDEX as a list of W(word) and B(byte), then a block of bytes.
struct MsgField {
    u16 value;
    u8 size;
};
constexpr MsgField W(i32 value) { return {static_cast<u16>(value), 2}; }
constexpr MsgField B(i32 value) { return {static_cast<u8>(value), 1}; }

T_CmdEntry* build_Cmd(i32 buffer, u64 Slaves, u8 MT, i32 Function, std::initializer_list<MsgField> fields,
                      const u8* block = nullptr, i32 block_len = 0);

// Writes CMD_INDEX, the two bytes by which a board names a command or an event.
void put_CmdIndex(u8* pData, i32 buffer, i32 CmdIndex);
