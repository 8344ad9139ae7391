#pragma once
// Start of a program: initialises the knitting devices, prepares the comb, sends the first pass. Calculation thread
// unless said otherwise.
#include "Types.h"

// Sends the first pass of a program and makes it the executed one at once. restored: the program continues a saved
// panel. 0, or the status of the comb.
i32 send_First_Pass(u8 restored);

// Prepares the comb after the first pass of a piece was sent: opens the take-down rollers, checks that the needle bed
// is free, brings the comb home. 0, or -1 when the run can't begin; the operator has seen why.
i32 start_Comb();

// Brings every device into its state for knitting; main thread. `line`: line of the screen for the next progress text.
// 0 ready, KEY_ROOT after an alarm that the operator confirmed, else the status of the device that failed.
i32 init_Tricotage(i32* line);

// Finds solenoid guides that stand where the program can't knit: over its needles, where the other guide of their track
// turns, or, if the program uses them, beyond the needles on the far side. In a batch also those in the way of a later
// panel or of a transition, if no transition takes them aside before. misplaced: flag by guide. False = there are none.
// Any thread that owns the run.
bool find_Misplaced_Guides(u8* misplaced);
