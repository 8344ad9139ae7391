#pragma once
// A text terminal on a serial port, as keyboard, as screen, or both on one port. A thread of its own reads the keys and
// passes them to the main thread through a ring; screen messages are written on the thread that sends them.
#include "Atomic.h"
#include "Types.h"

struct T_MsgRecord;

constexpr i16 KEY_RING = 8;
struct T_KeyCode_Transf { // reader thread writes, main thread reads; seven keys at most
    i16 Size = KEY_RING;
    Atomic<i16> Read, Write;
    i16 Mask = KEY_RING - 1;
    u16 Code[KEY_RING] = {};
};
inline T_KeyCode_Transf KeyCode_Transf;
inline Atomic<u8> Keyboard_Continue; // 0 ends the reader thread

// Keyboard. kind: 2 "Unix", else "Kelvarn".
i32 init_Keyboard_ttyS(i32 kind);
i32 close_Keyboard_ttyS();
u16 get_Keycode_Buffer();
u16 read_Ring(); // only the key: no alarm, question or light is served

// Screen. kind: 2 "Wyse", else 24 lines.
i32 init_Screen_ttyS(i32 kind);
i32 close_Screen_ttyS();
