#pragma once
// The two screens around a run: what the chosen run will do, and the pass being knitted. Main thread. mode: RunMode.
#include "Types.h"

u16 hmi_Travail_V1(u32 mode);  // screen before the run; result: the key that ended it
u16 hmi_Work_Run_V1(u32 mode); // running screen
