#pragma once
// Batches of panels, and the transition from one panel to the next.
#include "Types.h"
#include "records/Adapt.h"
#include "records/Package.h"

u8 Old_Panel_With_Comb();
u8 has_Hole(); // in the old panel

i32 Create_Adaptation(i32 old_slot, i32 new_slot, u8* abort); // 1 when a program was written
void set_FloatParam_Adapt();
