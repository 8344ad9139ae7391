#pragma once
// The operator's keys: `get_Keycode = type_Patiently`.
#include "Types.h"
#include "records/KeyCodes.h"
#include <chrono>
#include <deque>
#include <thread>

inline std::deque<u16> keys_Typed;

// Pages drop what was typed before they opened, so each key waits until the page has polled for a while. When
// the list is done the operator leaves.
inline u16 type_Patiently() {
    static i32 polls = 0;
    std::this_thread::sleep_for(std::chrono::microseconds(20));
    if (++polls < 10) return KEY_NONE;
    polls = 0;
    if (keys_Typed.empty()) return KEY_ESC;
    const u16 key = keys_Typed.front();
    keys_Typed.pop_front();
    return key;
}
