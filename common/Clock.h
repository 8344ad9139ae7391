#pragma once
// The machine's time: every sleep, wait and time-out of the application goes through here. The simulated
// machine can run it faster; all proportions stay. Any thread may call these.
#include "Types.h"
#include <ctime>

void sleep_us(i64 microseconds);
inline void sleep_ms(i64 milliseconds) { sleep_us(milliseconds * 1000); }

// Microseconds and milliseconds since the start of the process. Never goes back.
i64 clock_us();
inline i64 clock_ms() { return clock_us() / 1000; }

// Calendar time in seconds, as time(nullptr) gives it, running at the machine's speed.
std::time_t clock_Time();
i32 set_Clock(std::time_t time); // also the hardware clock; 0, or -1 when it cannot be set
