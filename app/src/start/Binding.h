#pragma once
// Chooses the drivers of screen and keyboard from the configuration, and binds the operator interface.
// Main thread, during start-up.
#include "Atomic.h"
#include "Types.h"

inline i32 close_Nothing() { return 0; }
inline i32 (*close_Screen)() = close_Nothing;
inline i32 (*close_Keyboard)() = close_Nothing;

inline u8 Screen_Started = 0; // the screen can be drawn on

i32 init_Screen();     // 0, -497 section missing, -499 damaged, -898 no driver, or the driver's status
void open_AnyScreen(); // the panel's own, whatever the configuration says, when none is open yet
i32 init_Keyboard();   // as init_Screen
i32 init_HMI();        // 0, -497, or the status of the text store
