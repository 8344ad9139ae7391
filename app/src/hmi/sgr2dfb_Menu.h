#pragma once
// Function keys of the touch layout, and captions of buttons. Main thread, under mutex_Display.
#include "gui/DFB_Buttons.h"
#include "hmi/TextNames.h"

struct T_menu_gen;

void dfb_button_set_ntext(T_Button* button, i32 text); // of the [Buttons] texts

void dfb_fn_enable_v0(T_menu_gen* menu, i32 text, u16 key);
void dfb_fn_enable_v1(T_menu_gen* menu, i32 text, u16 key);
// icon: number of a function text that has a pictogram, -1 = keep the one there
void dfb_fn_disp(u16 key, i32 icon, const char* label, u8 active);
void dfb_fn_disable();
i32 dfb_fn_get_state(u16 key); // 0, 1, or -1 for a key without a button
