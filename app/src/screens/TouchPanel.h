#pragma once
// Keys and touches of the machine's own panel: a touch on a button becomes its key. Main thread.
#include "Types.h"

// One poll: never waits, gives one key at most, else KEY_NONE. With no_buttons, touches reach the caller and no button,
// keyboard or stop window.
u16 get_Keycode_DFB(u8 no_buttons);
