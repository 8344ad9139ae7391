/*
 * Refuses touches during a pause and waits for keys or discards them, in loops that also end when
 * McState.Run drops.
 */
#include "gui/Keycode.h"
#include "Clock.h"
#include "gui/sgr2dfb.h"
#include "network/Network.h"
#include "records/McState.h"
#include "records/Screen.h"

void T_TouchPause::begin() { Until = clock_ms() + TOUCH_PAUSE; }
bool T_TouchPause::refuses() {
    const bool early = clock_ms() < Until;
    // A refused touch starts the pause anew.
    if (early) begin();
    return early;
}

void begin_TouchPause() {
    drop_Input();
    Touch_Pause.begin();
}

void drain_Keys() {
    while (!NC_Display_StopCode() && McState.Run) {
        drop_Input();
        if (get_Keycode() == KEY_NONE) break; // drop_Input doesn't reach the keys of a serial terminal
        sleep_us(1);
    }
}

// Can return KEY_NONE, when Run drops or GoRoot is set.
u16 wait_Key() {
    u16 key;
    do key = get_Keycode();
    while (key == KEY_NONE && McState.Run && !Screen.GoRoot);
    return key;
}

u16 get_NoKey() {
    sleep_ms(1);
    return 65535;
}
