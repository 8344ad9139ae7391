#pragma once
// The work in progress when the machine was switched off, opened again at the start. Main thread.
#include "Types.h"

// Exists from the start of the application to its orderly end. Found at the next start, it tells that the
// application has crashed or lost its power: the last program is then not opened again.
#define CRASH_MARKER "/home/user/save/log/FatalError.txt"

// Reads counters and settings, then opens the last program or batch. 0, -2 (no parameters) or the status of
// opening.
i32 init_Variables_Knit();
// Opens the program or batch that `Sample.Name` names, as it was stored, with its order. When it can't be opened,
// `Sample.Name` is empty afterwards. 0, -2 (no parameters) or the status of opening.
i32 open_LastWork();
// Asks for a zone of needles to cut out of the program (program/Cut.h), as "start length". Num: 1 or 2, which zone.
// 1 = the new zone was taken over.
u32 get_Cut_Val(u32 Num, i16* Start, i16* Length, i16 Start_Min, i16 Needle_Last);
