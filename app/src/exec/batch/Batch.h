#pragma once
// Batches of panels, and the transition from one panel to the next, which many names call adaptation.
#include "Types.h"
#include "records/Adapt.h"
#include "records/Package.h"

u8 Old_Panel_With_Comb();
u8 has_Hole(); // in the old panel

// Writes the program that leads from Adapt.Old_Panel to Adapt.New_Panel. 1 written, 0 nothing to do. obstacle: the
// comment that says why the new panel can't follow, 0 = it can.
i32 write_Adaptation(i32 old_slot, i32 new_slot, i32* obstacle);
i32 Create_Adaptation(i32 old_slot, i32 new_slot, u8* abort); // the same in a run, which an obstacle ends
void set_FloatParam_Adapt();
