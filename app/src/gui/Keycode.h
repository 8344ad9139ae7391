#pragma once
// The keys of the operator, whatever keyboard there is. Main thread only.
#include "Atomic.h"
#include "records/KeyCodes.h"

u16 get_NoKey();                                  // 65535 after 1 ms
inline Atomic<u16 (*)()> get_Keycode = get_NoKey; // polls the next key, 65535 = none; paces its own polling

// Whoever shows something new calls it: no key and no touch made before reaches it, acknowledges an alarm or moves a
// device. That holds for what no poll has seen yet, for the keys of released buttons, and for a finger that still
// lies on the panel: lifting it is no touch. Only the red stop key counts all the same (gui/DFB_Buttons.h). All is
// left while a stop code is to be entered.
void drain_Keys();
// The next key; KEY_NONE when the application stops or everything unwinds to the root menu first.
u16 wait_Key();
