#pragma once
// The directives of a pass step: 10-byte records (kind and four arguments) that say what its tags cannot:
// where guides stop, move and enter traps, stitches along the row, feeders, rows, comb, relays. They are read
// once per pass, on the calculation thread, into the pass buffer being computed and the device records; the
// device calculators that follow turn those into commands. The list of kinds is
// Calc_Knit_Dir itself.
#include "Types.h"

void Calc_Knit_Dir();

// A motorised guide leaves its trap. record: guide (with its qualifier in the hundreds), -, needle, speed.
void calc_Knit_Dir_33_43(const u16* record, i32 kind);
// The start of a guide that stands beyond its trap is its way out of it. 1 when that was done.
i32 replace_Dir10_by_Dir33(const u16* record, i32 kind);
