#pragma once
// For the first page of a main menu: the others may lead back to it at once, it must wait for the operator.
#include "hmi/HMI_v0.h"
#include "hmi/Keycode.h"

inline u16 wait_OtherPage() {
    clear_Menu();
    clear_AllFunctions();
    u16 key;
    do key = wait_Key();
    while (!is_IconKey(key) && key != KEY_ROOT && key != KEY_NONE);
    return key;
}
