#pragma once
// The path line above the menu: texts of the levels, "Settings Devices >". Off with the icon layout. Main thread.
#include "Types.h"

void init_Prompt();
void root_Prompt();
void cat_Prompt(i32 menu_text); // one more level: every screen, once, when it opens
void prev_Prompt();
