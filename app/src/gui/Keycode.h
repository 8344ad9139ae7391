#pragma once
// The keys of the operator, whatever keyboard there is. Main thread only.
#include "Atomic.h"
#include "records/KeyCodes.h"

u16 get_NoKey();                                  // 65535 after 1 ms
inline Atomic<u16 (*)()> get_Keycode = get_NoKey; // polls the next key, 65535 = none; paces its own polling

// The next key; KEY_NONE when the application stops or everything unwinds to the root menu first.
u16 wait_Key();

// ---- A touch is for what was shown when it began
// Only the red stop key always counts (gui/DFB_Buttons.h).

// Whoever shows something new calls it: no key and no touch from before reaches it, and to lift a finger that still
// lies on the panel is no touch. All is left while a stop code is to be entered.
void drain_Keys();

// Fingers are faster than eyes: what must be read first takes no touch within 0.3 s after it has appeared, nor one
// that follows another without such a pause.
constexpr i32 FINGERS_REST = 300; // ms
struct T_Unread {
    i64 Until = 0; // clock_ms
    void appear();
    bool refuses(); // a touch now
};
inline T_Unread Unread; // a dialog, what it had covered, a page whose touches act at once
void await_Reader();    // one of these appears
