#pragma once
// Sends the needle selections of a pass to the carriage boards. They use no message records, because they are many and
// long, and would hold the records of the pool until the pass is over. One message of type 6 for each selection: first
// and last position, then a bit for every needle. No board answers.
#include "Types.h"

// Calculation thread, before the commands of the pass calculated last.
void send_Sel_2Can();
