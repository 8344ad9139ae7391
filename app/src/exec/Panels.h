#pragma once
// Panels of a batch and the generated programs between them (calculation thread).
#include "records/CmdStruct.h"

i32 Manage_Panel(i16 oldPanel, i16 newPanel); // knits one; -1 = the run is to stop
// The generated program to knit first: from the last panel to the next one, an automatic start, or, after the last
// piece, the guides to their traps.
enum Transition : i32 { TRANSITION_NONE, TRANSITION_PANELS, TRANSITION_START, TRANSITION_END_PANEL };
// Loads the panel's program, or first a generated one that leads to it (then *transition stays set). 1 = ready to knit.
u8 Select_Panel(i32* transition, i16 oldPanel, i16 newPanel, u8* abort);
void Wait_Adapt_to_Panel(i32 transition); // after a generated program: waits until the carriage is parked
