#pragma once
// Places for yarn guides beside the needles on which the next work begins, and the guide that covers the old fabric
// with a course before it leaves. Positions: carriage counts by guide.
#include "Types.h"

i32 find_YarnGuide_2_Cover(i32 first, i32 last,
                           const i16* positions); // the middle one over the needles; 0 none
i32 find_YarnGuide_2_Cover_MA(i32 first, i32 last,
                              const i16* positions); // the right guide farthest from `first`
// The place of that rank (from 1) beyond a needle, on its right or left. 0 = out of the guides' reach.
i16 calc_Pos_AutoStart_GF_2_Edge_and_Cover(i32 needle, u8 right, i32 rank);
// Two articles: each guide stands on the side of its own one.
u8 check_Pos_YG_Adapt_MA(const i16* positions, i32 first, i32 last, i32 offset);

// Writes passes that take all guides off the needles to their sides, while one covers the old fabric. 1 written, -1 no
// room at the edges. left_taken, right_taken: places there that other guides will need.
i32 AutoStart_GF_2_Edge_and_Cover(i32 first, i32 last, i32 cover_first, i32 cover_last, i32* parity,
                                  i16* positions, i32 left_taken, i32 right_taken, u8 step_racking);
