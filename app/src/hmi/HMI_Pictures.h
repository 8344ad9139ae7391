#pragma once
// Pictures of the machine's model, and the picture of the loaded program. Main thread.
#include "Types.h"
#include "gui/sgr2dfb.h"

void init_Mac_Images();   // installs the pictures of this model; at the start, before the theme loads them
u16 hmi_Display_Sample(); // page "3-5"

// Darkens the part of a picture that is still to be knitted. The caller keeps window and surface (null at
// first); the second function hides and releases them.
void dfb_show_mask_Progress_PNG(IDirectFBWindow** window, IDirectFBSurface** surface, i32 x, i32 y, i32 width,
                                i32 height, i32 masked_width, i32 masked_height, i32 row);
void dfb_disable_mask_Progress_PNG(IDirectFBWindow* window, IDirectFBSurface* surface);
