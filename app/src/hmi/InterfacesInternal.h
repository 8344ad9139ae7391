#pragma once
// The machine's own touch panel as keyboard. Because every screen polls it all the time, the poll also looks
// after the screen: light, lock, contrast, messages, date, acknowledgement of alarms, automatic switch-off.
#include "Types.h"

u16 get_Keycode_Internal(); // one poll, main thread; KEY_NONE after 1 ms without a key
