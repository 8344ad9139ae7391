#pragma once
// Pictures of the machine's model, and the picture of the loaded program. Main thread.
#include "Types.h"
#include "gui/sgr2dfb.h"

void init_Mac_Images();   // installs the pictures of this model; at the start, before the theme loads them
u16 hmi_Display_Sample(); // page "3-5"
