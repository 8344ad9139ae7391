#pragma once
// After the last pass of a program; calculation thread.
#include "Types.h"

void wait_LastAnswers();   // waits for all answers to the last pass, at most 10 s for each motor
void ctrl_EndOfWork();     // after the last pass: waits for the carriage, records where guides and fabric are
bool is_Guide_Misplaced(); // the operator must move a solenoid guide before the next piece
void manage_Work_End();    // end of the run: switches the machine's devices off

// Counters and times after a panel of a batch and after a piece.
void count_Panel();
void count_Piece();
