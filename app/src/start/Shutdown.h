#pragma once
// Orderly end: threads, keyboard, bus, screen, then everything saved and freed. Copes with a start-up that
// stopped anywhere. Main thread, with `McState.Run` 0.
#include "Types.h"

i32 exit_All(i32 exit_status); // everything in order; exit_status chooses the message shown
i32 exit_Threads();            // waits until busy indicator and calculation thread have ended
void exit_Interfaces();        // closes the bus
