#pragma once
// Settings of screen and machine, and the main light. Main thread.
#include "Types.h"

u16 ctrl_Const_Display();  // page 5-2-18
u16 ctrl_Const_Machine();  // page 5-2-1
void init_Const_Display(); // reads them; the first poll of the touch panel
i32 update_Const_Machine();

void set_Contrast(i32 percent); // at once, within 10 to 100
void store_Contrast();          // leaves the cursor of "config.txt" where it was

void manage_Control_MainLight(u8 on);
void Show_MainLight(); // its icon in the header
void KVR_Light(u8 on); // switches the screen's light, and with it the main light if the settings say so
