#pragma once
// Before the passes of a program: the devices get ready, then the comb; the first pass sets off. Calculation thread,
// unless told otherwise.
#include "Types.h"

// Sends the first pass of a program and makes it the executed one at once. restored: it goes on behind a
// saved panel. 0, or the status of the comb.
i32 send_First_Pass(u8 restored);

// The first pass of a piece with comb lies on the boards: take-down rollers open, needle bed free, comb at home.
// 0, or -1 when the run cannot begin; the operator knows why.
i32 start_Comb();

// Brings every device into its state for knitting; main thread. `line`: place of the progress texts.
// 0 ready, 276 after an alarm that the operator confirmed, else the status of the device that failed.
i32 init_Tricotage(i32* line);

// A solenoid guide that was left over the program's needles, or where the other one of its track turns, is in the way;
// one that knits must not stand beyond them either. left: marked by guide. False = there is none. Any thread that owns
// the run.
bool find_Left_Guides(u8* left);
