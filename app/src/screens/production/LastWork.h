#pragma once
// The work in progress when the machine was switched off, opened again at the start. Main thread.
#include "Types.h"

// There from the start of a run to its orderly end: found at a start, the last run crashed, and its program
// is not opened again.
#define CRASH_MARKER "/home/user/save/log/FatalError.txt"

// Counters and settings, then the last program or batch is opened again. 0, -2 or the status of opening.
i32 init_Variables_Knit();
// Asks for a cut window (1 or 2) as "start length". 1 when a new one was taken over.
u32 get_Cut_Val(u32 Num, i16* Start, i16* Length, i16 Start_Min, i16 Needle_Last);
