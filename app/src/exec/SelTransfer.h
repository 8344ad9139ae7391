#pragma once
// Needle selections of a pass, sent to the carriage boards without message records: long and many as they are,
// they would hold the pool's records until the pass is over. One message of type 6 for each selection: first
// and last position, then a bit for every needle. No board answers.
#include "Types.h"

// Calculation thread, before the commands of the pass calculated last.
void send_Sel_2Can();
