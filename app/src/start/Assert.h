#pragma once
// What a failed assertion does: stops the machine, raises alarm 21, shows the full-screen fatal page, cleans up and
// ends the process with exit code -100. Runs in the thread that failed.
#include "Types.h"

i32 raise_AssertAlarm(); // bound to `assert_alarm` at the start of a normal run
void halt_Machine();     // the first step: stops everything that moves
