#pragma once
// The program cursor: the place that a run has reached in the program. Work.Level[0..Work.CurrentLevel] has one level
// per nested cycle; all but the last one are on the cycle steps that lead to the current pass ("traverse"). After
// every call DEZ.CurrentPos is at the current step. Calculation thread in a run, the loading thread outside. Nothing is
// allocated.
#include "Types.h"

i32 get_First_Traverse(); // goes to the first pass; always 1
i32 get_Next_Step();      // goes to the next pass step: 1, or 0 at the end of the program
// Goes to the next pass to knit: two empty passes in a row are left out. 1, or 0 at the end of the program.
i32 get_Next_Traverse();
// Puts the stitch values of the next step into the pass buffer being computed (two motors per bed only).
void Read_DEZ_Next_Stitch_Value();
i32 CheckDirective(i32 kind); // 1 = the current step carries such a directive; moves the image cursor
