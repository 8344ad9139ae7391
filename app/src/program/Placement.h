#pragma once
// Places the program on the needle bed. Program needles count from 1 over the program's own width; machine needle =
// Bed_Offset + program needle, less the needles cut out before it.
#include "Types.h"
#include <string>

// Computes Bed_Offset of the current program. When guides or comb need another placement than the settings say, the
// operator is asked. 0, or -1 when he refuses or there is no place. Main thread, or calculation thread between panels.
i32 calc_Sample_Offset();
bool fits_Bed(i32 slot);     // the program has needles, and not more than the bed
std::string name_of_Panel(); // current program; in a batch with its number, since the names may be the same

// Calculation thread.
i16 Needle_Model_2_Mac(i16 needle);           // machine needle of a program needle
i16 Last_Model_2_Mac(i16 needle);             // the same for the last needle of a range, which may be cut out
i32 Sel_Model_2_Mac(u16* first, u16* length); // removes the cut needles; first from 0, without Bed_Offset

u16 get_Current_Sample_Sel_Offset_FirstRow(); // from 0, without Bed_Offset
u16 get_Current_Sample_Sel_Length_FirstRow();
// The articles of a program on the bed; the second range only when it has two side by side.
void calc_Bounds_MultiArticle_CurrentSample(i32* first1, i32* last1, i32* first2, i32* last2, i32 slot);
i32 get_Current_Sample_Nb_Needle_MAX(); // width without the cut needles
