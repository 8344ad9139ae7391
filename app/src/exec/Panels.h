#pragma once
// Knits the panels of a batch one after the other, with generated programs between them. A single program counts as one
// panel. Calculation thread. oldPanel, newPanel: slots of `Sample`; oldPanel 0 = none was knitted before.
#include "records/CmdStruct.h"

i32 Manage_Panel(i16 oldPanel, i16 newPanel); // knits newPanel; -1 = the run is to stop
// The generated program to knit first: from the last panel to the next one, an automatic start, or, after the last
// piece, the guides to their traps.
enum Transition : i32 { TRANSITION_NONE, TRANSITION_PANELS, TRANSITION_START, TRANSITION_END_PANEL };
// Loads the panel's program, or first a generated one that leads to it (then *transition stays set). 1 = ready to knit;
// 0 = not, and with *abort set the run can't go on.
u8 Select_Panel(i32* transition, i16 oldPanel, i16 newPanel, u8* abort);
void Wait_Adapt_to_Panel(i32 transition); // after a generated program: waits until the carriage is parked

// Main thread, before a run: whether the program, or every panel of the batch that will be knitted, can be knitted, and
// can follow the one before. False: the operator was told which one can't, why, and what to do.
bool check_Panels();
