#pragma once
// The operator's stop requests while the machine knits: as a list page, and as a small window that the start/stop icon
// opens over any screen. Both only set flags, on which the run acts. Main thread.
#include "Types.h"

// The list page for a kind of run (RunMode), or for the run in hand. They return a navigation code (screens/HMI.h).
u16 hmi_Work_Run_Stop_V1(u32 mode);
u16 hmi_Stopper_V1();

void manage_stop(u16* key);     // the key reader calls it at every poll; may take the key away (KEY_NONE)
void Manage_Stop_Key(u16* key); // acts on the window's keys, KEY_STOP_FIRST to KEY_STOP_LAST
void dfb_show_modal_stop();     // opens the window
void dfb_remove_modal_stop();   // closes it
u8 dfb_modal_stop_enabled();    // it is open

// Draws the icons of pending requests into the header, from right to left, under mutex_Display. Returns the x where
// the room for the title ends.
i32 Header_Top_Icons();
