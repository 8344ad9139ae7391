#pragma once
// The machine's own touch panel as keyboard. Every screen polls it all the time, so the poll also serves the
// screen: light, lock, contrast, messages, date, acknowledgement of alarms, automatic switch-off.
#include "Types.h"

u16 get_Keycode_Internal(); // one poll, main thread; KEY_NONE after 10 ms without a key

// What every key reader does, whatever the keyboard: questions of other threads, messages, date, timed stop
// ...
void manage_Poll();
// ... and the alarms: a key that acknowledges one does not reach the screen behind.
u16 acknowledge_Alarm(u16 key);

void reset_AlarmConfirmation(); // acknowledges the shown alarm as ESC does
