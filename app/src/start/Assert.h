#pragma once
// The end of a broken invariant: carriage stopped, alarm 21, the full-screen fatal page, clean-up and exit
// code -100. Runs in the thread that failed.
#include "Types.h"

i32 raise_AssertAlarm(); // bound to `assert_alarm` at the start of a normal run
void halt_Machine();     // its first step: everything that moves stops
