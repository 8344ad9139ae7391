#pragma once
// Reads the operator's keys, from whichever keyboard is in use, and keeps touches away from pages that they weren't
// meant for. Main thread only.
#include "Atomic.h"
#include "records/KeyCodes.h"

u16 get_NoKey(); // KEY_NONE after 1 ms
inline Atomic<u16 (*)()> get_Keycode =
    get_NoKey; // polls the next key, KEY_NONE = none; sleeps a little itself

// Waits for the next key. KEY_NONE when the application stops or all pages close down to the root menu.
u16 wait_Key();

// ---- A touch counts only for the page that was shown when it began. Exception: the red stop key always counts
// (gui/DFB_Buttons.h).

// Every page and dialog calls this when it appears: drops all keys and touches that came before, and the release of a
// finger that still lies on the panel. Does nothing while a stop code is to be entered.
void drain_Keys();

// For pages that the operator must read before he touches them: touches are refused for 0.3 s after the page has
// appeared. A refused touch begins the pause anew, so quick tapping does nothing.
constexpr i32 TOUCH_PAUSE = 300; // ms
struct T_TouchPause {
    i64 Until = 0; // clock_ms
    void begin();
    bool refuses(); // a touch that comes now
};
// Of dialogs, of the page that a closed dialog has covered, and of pages whose touches drive devices.
inline T_TouchPause Touch_Pause;
void begin_TouchPause(); // such a page appears: also drops earlier touches and keys
