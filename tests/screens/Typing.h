#pragma once
// The operator's keys: `get_Keycode = type_Patiently`.
#include "Types.h"
#include "records/KeyCodes.h"
#include <chrono>
#include <deque>
#include <thread>

inline std::deque<u16> keys_Typed;

// Pages drop keys pressed before they opened, so each key comes after some polls. After the last key: ESC.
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
