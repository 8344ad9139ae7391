#include "gui/Keycode.h"
#include "Clock.h"
#include "hmi/HMI_v0.h"
#include "network/Network.h"
#include "records/McState.h"

u16 get_Touch_Function(u16 key) {
    i32 index, line;
    if (key == KEY_TOUCH_PRESS && get_touch_lines(&index, &line) && index >= 0)
        return static_cast<u16>(KEY_F1 + index);
    return key == KEY_TOUCH_RELEASE ? KEY_NONE : key;
}

void drain_Keys() {
    while (!NC_Display_StopCode() && McState.Run && get_Keycode() != KEY_NONE) sleep_us(1);
}

u16 wait_Key() {
    u16 key;
    do key = get_Keycode();
    while (key == KEY_NONE && McState.Run && !Screen.GoRoot);
    return key;
}
