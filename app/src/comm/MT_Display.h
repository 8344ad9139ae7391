#pragma once
// Text on the application's own text screen, in a rectangle of its 800 x 600 points.
#include "Types.h"

// MoveMode: 9 or 10. Highlight: inverse video.
void cmd_WriteTextPosition(u8 MoveMode, u8 Highlight, const char* pText, i32 x1, i32 y1, i32 x2, i32 y2);
