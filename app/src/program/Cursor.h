#pragma once
// Where a run stands in the program: Work.Level[0..Work.CurrentLevel], one level per nested cycle. The lower
// levels stand on the cycle steps that lead to the current traverse. After every call the image cursor stands
// on the current step. Calculation thread in a run, the loading thread outside. Nothing is allocated.
#include "Types.h"

i32 get_First_Traverse(); // always 1
i32 get_Next_Step();      // next pass step: 1, or 0 at the end of the program
// Next traverse to knit: two empty passes in a row are dropped. 1, or 0 at the end of the program.
i32 get_Next_Traverse();
// Puts the stitch values of the next step into the pass buffer being computed (two motors per bed only).
void Read_DEZ_Next_Stitch_Value();
i32 CheckDirective(i32 kind); // 1 = the current step carries such a directive; moves the image cursor
