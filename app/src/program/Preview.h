#pragma once
// Checks the picture that a program contains. Damaged picture data can crash the display library and with it the
// application, so they are decoded here once before the picture is stored. Any thread.
#include "Types.h"

bool is_Picture_Sound(const u8* data, i32 length); // a PNG of at most 2048 x 2048, complete and decodable
u32 check_Sum(const u8* data, u32 length);         // CRC-32, which follows each block of a PNG
