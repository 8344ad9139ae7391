#pragma once
// The operator can cut up to two zones of needles (Sample.Cut_...) out of a program: the panel becomes narrower, and is
// knitted as if the program did not have them. Only in runs of the loaded program.
#include "Types.h"
#include "records/Sample.h"

// Needle numbers of the narrower panel. A needle inside a zone gets the number of the first needle behind the zone. For
// a range that lies inside a zone, cut_Range gives last < first.
i32 without_Cut(i32 needle);
void cut_Range(i32* first, i32* last);

i32 check_cut_bounds();        // clears zones that are not allowed; 1 = the program has two articles
i32 is_cut_enabled();          // 1 = a zone is set
i32 is_cut_enabled_knitting(); // 1 = a zone is set, and applies to the present run
i32 is_needle_2B_cut(i32 needle);
// A selection without the cut needles: fills `to`, whose data go to `buffer` of `size` bytes. mode 0 closes
// the gaps, else the needles keep their places. 1 when anything was changed.
i32 convert_sel_cut(const T_SelSet* from, T_SelSet* to, u8* buffer, i32 size, u8 mode);
