#pragma once
// Up to two zones of needles (Sample.Cut_...) that are knitted as if the program did not have them. Counted
// sample runs only.
#include "Types.h"
#include "records/Sample.h"

// Program needles as they lie without the zones. A cut one falls on the first behind its zone; a range that is cut whole
// ends before it begins.
i32 without_Cut(i32 needle);
void cut_Range(i32* first, i32* last);

i32 check_cut_bounds();        // clears zones that are not allowed; 1 = two articles side by side
i32 is_cut_enabled();          // a zone is set
i32 is_cut_enabled_knitting(); // and counts in the present run
i32 is_needle_2B_cut(i32 needle);
// A selection without the cut needles: fills `to`, whose data go to `buffer` of `size` bytes. mode 0 closes
// the gaps, else the needles keep their places. 1 when anything was changed.
i32 convert_sel_cut(const T_SelSet* from, T_SelSet* to, u8* buffer, i32 size, u8 mode);
