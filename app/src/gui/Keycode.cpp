#include "gui/Keycode.h"
#include "Clock.h"
#include "gui/sgr2dfb.h"
#include "network/Network.h"
#include "records/McState.h"
#include "records/Screen.h"

void T_Unread::appear() { Until = clock_ms() + FINGERS_REST; }
bool T_Unread::refuses() {
    const bool early = clock_ms() < Until;
    if (early) appear();
    return early;
}

void await_Reader() {
    drop_Input();
    Unread.appear();
}

void drain_Keys() {
    while (!NC_Display_StopCode() && McState.Run) {
        drop_Input();
        if (get_Keycode() == KEY_NONE) break; // a terminal has keys of its own
        sleep_us(1);
    }
}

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
