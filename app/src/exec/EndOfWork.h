#pragma once
// After the last pass of a program; calculation thread.
#include "Types.h"

bool is_Parking();       // the carriage is still on its way to the init side
void wait_LastAnswers(); // of the pass that was executed last; gives up 10 s after the last one
void ctrl_EndOfWork();   // after the last pass: waits for the carriage and settles where everything stands
bool is_Yarn_Left();     // a solenoid guide stands where the next piece would not find it
void manage_Work_End();  // switches the machine's devices off

// Counters and times after a panel of a batch and after a piece.
void count_Panel();
void count_Piece();
