#pragma once
// The path line above the menu, one text per open level: "Settings Devices >". The icon layout has none. Main thread.
#include "Types.h"
#include "hmi/TextNames.h"

void init_Prompt();             // empties the line
void root_Prompt();             // only the root menu is open
void cat_Prompt(i32 menu_text); // adds a level; every page calls it once, when it opens
void prev_Prompt();             // removes the last level
