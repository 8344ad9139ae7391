#pragma once
// The picture that a program or a batch brings along. The display library may take the whole application with
// it when picture data cannot be decoded, so they are decoded here once, before the file is written.
#include "Types.h"

bool is_Picture_Sound(const u8* data, i32 length); // a PNG of at most 2048 x 2048, whole and decodable
u32 check_Sum(const u8* data, u32 length);         // that a PNG has behind each of its blocks
