#pragma once
// Batches of panels, and the transition from one panel to the next.
#include "Types.h"
#include "records/Adapt.h"
#include "records/Package.h"

void Reset_Batch_Counters();
i32 get_Next_Panel(u8 reset); // -1 at the end of the cycle
u8 Reload_Panel(i32 slot);

i32 init_Adapt_Config();
i32 Create_Adaptation(i32 old_slot, i32 new_slot, u8* abort); // 1 when a program was written
void set_FloatParam_Adapt();
u16 hmi_Adaptation();
