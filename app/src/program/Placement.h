#pragma once
// Where the program lies on the needle bed. Program needles count from 1 over the program's own width;
// machine needle = Bed_Offset + program needle, less the needles cut out before it.
#include "Types.h"
#include <string>

// Computes Bed_Offset of the current program; the operator accepts a changed placement. 0, or -1 when it was
// refused or is impossible. Main thread, or calculation thread between panels.
i32 calc_Sample_Offset();
bool fits_Bed(i32 slot);     // it has needles, and no more than the bed
std::string name_of_Panel(); // the current one's, in a batch with its number: they are all called the same

// Calculation thread.
i16 Needle_Model_2_Mac(i16 needle);
i16 Last_Model_2_Mac(i16 needle);             // the same for the last one of a range, which may be cut
i32 Sel_Model_2_Mac(u16* first, u16* length); // takes the cut needles out; first from 0, without Bed_Offset

u16 get_Current_Sample_Sel_Offset_FirstRow(); // from 0, without Bed_Offset
u16 get_Current_Sample_Sel_Length_FirstRow();
// The articles of a program on the bed; the second range only when it has two side by side.
void calc_Bounds_MultiArticle_CurrentSample(i32* first1, i32* last1, i32* first2, i32* last2, i32 slot);
i32 get_Current_Sample_Nb_Needle_MAX(); // width without the cut needles
