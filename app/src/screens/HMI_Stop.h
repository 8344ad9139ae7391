#pragma once
// Stop requests while the machine knits: as a list page, and as a small window that the start/stop icon opens
// over any screen. Both only set flags; the run acts on them. Main thread.
#include "Types.h"

u16 hmi_Work_Run_Stop(u32 mode); // the list page; result: navigation code
u16 hmi_Work_Run_Stop_V1(u32 mode);
u16 hmi_Stopper_V1();
u16 key_return_Stop();

void manage_stop(u16* key);     // the key reader calls it at every poll; may take the key away (KEY_NONE)
void Manage_Stop_Key(u16* key); // acts on the window's keys, KEY_STOP_FIRST to KEY_STOP_LAST
void dfb_show_modal_stop();
void dfb_remove_modal_stop();
u8 dfb_modal_stop_enabled(); // the window is open

// Draws the icons of pending requests into the header, from right to left, under mutex_Display. Returns the x where
// the room for the title ends.
i32 Header_Top_Icons();
