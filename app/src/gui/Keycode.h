#pragma once
// The keys of the operator, whatever keyboard there is. Main thread only.
#include "Atomic.h"
#include "records/KeyCodes.h"

u16 get_NoKey();                                  // 65535 after 1 ms
inline Atomic<u16 (*)()> get_Keycode = get_NoKey; // polls the next key, 65535 = none; paces its own polling

// Throws away waiting keys; leaves them while a stop code is to be entered.
void drain_Keys();
// The next key; KEY_NONE when the application stops or everything unwinds to the root menu first.
u16 wait_Key();
