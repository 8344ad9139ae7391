#pragma once
// The bus as "config.txt" describes it: components, boards, groups of boards, interfaces. Built at the start by the
// main thread. A mask has a bit per board.
#include "Atomic.h"
#include "Types.h"
#include <pthread.h>

struct T_CmdEntry;
struct T_MsgRecord;

constexpr i32 NB_COMPONENT_NAMES = 442;
using T_ComponentHandler = i32 (*)(u64 slaves, u16 id, u16 value, T_MsgRecord* message);
struct T_Component {
    Atomic<u64> Mask = 0;                          // boards that carry it, 0 = not fitted
    Atomic<T_ComponentHandler> Callback = nullptr; // called by the bus reader on an event of its input
    Atomic<u16> Last_Order;                        // value last sent (get_Order, comm/CmdBuffers.h)
    T_CmdEntry* Last = nullptr;                    // command last sent with POS_NOW; under the command lock
};
inline T_Component Component[NB_COMPONENT_NAMES];
inline u64 boards_of(i32 ID_St) { return Component[ID_St].Mask; }
inline i32 get_NbSlavesFromMask(u64 Mask) { return __builtin_popcountll(Mask); }

constexpr i32 NB_INTERNAL_ERRORS = 24;
// Handlers by number of a board's internal error; null = the machine stops.
inline Atomic<T_ComponentHandler> Slaves_IntErr[NB_INTERNAL_ERRORS];

constexpr i32 NOT_OPEN = -10; // descriptor of an interface that is not open
struct T_Slave {              // a board; "slave" in "config.txt" and on the screens
    u64 Mask = 0;             // its bit
    i32 Index = 0;            // its number in "config.txt"
    u8 Device = 0;            // its interface
    i32 File = NOT_OPEN;
    i32 Broadcast = 255;     // its group
    u8 AdFn = 0, AdFnBN = 0; // address: board type, number in the type
    i32 CommentNum = 0;      // comment text with its name
};
inline T_Slave* Slave = nullptr; // NbSlaves entries
inline i32 NbSlaves = 0;
inline i32 Screen_SlaveIndex = -1, Keyboard_SlaveIndex = -1; // entries that stand for them, -1 until bound

struct T_Broadcast { // a group of boards that one message reaches
    u64 Mask = 0;
    u8 Device = 0;
    i32 File = NOT_OPEN;
    u8 AdFn = 0;
};
// 0 all boards, 1..7 those of an interface, from NB_INTERFACES one group per board type; NbBroadcasts entries.
inline T_Broadcast* Broadcast = nullptr;
inline i32 NbBroadcasts = 0;

constexpr i32 NO_INTERFACE = 0, STDIN = 1, STDOUT = 2, TTYS0 = 3, TTYS1 = 4, CAN_A = 5, LCD = 6, KEYPAD = 7,
              NB_INTERFACES = 8, NB_CAN = 6; // NB_CAN: behind the last CAN interface
struct T_Device {                            // an interface
    Atomic<i32> File = NOT_OPEN;
    pthread_t Thread = 0; // reads from it
    i32 FirstSlave = -1, LastSlave = -1;
};
inline T_Device Device[NB_INTERFACES];

inline constexpr const char* DEVICE_Names[NB_INTERFACES] = {
    "", "stdin", "stdout", "ttyS0", "ttyS1", "cana", "internal_lcd", "internal_keypad"};

inline u32 Master[2]; // the application's own bus address as source, as destination

// Writes a word as the boards read it, high byte first. Returns the number of bytes.
inline i32 put_Word(u8* pData, i32 Value) {
    pData[0] = static_cast<u8>(Value >> 8);
    pData[1] = static_cast<u8>(Value);
    return 2;
}
