#pragma once
// Free time (SIM_SPEED=free): the clock stands still while a thread of the machine works, and jumps to the
// next moment at which one wants to go on. So a run takes as long as its computing, however busy the PC is, and
// repeats itself to the byte.
//
//   One thread works at a time. Who sleeps, waits for a lock or joins another takes its place among the
//   waiting; the earliest of them goes on, of those with one time the first come.
//
// The application need not know: the linker leads its locks, joins and new threads here (CMakeLists.txt).
// What comes from outside the process has a time of its own: with a screen, and for simulator/panel, the clock
// is paced.
#include "Types.h"

bool free_Time(); // decided at the first look at the clock
i64 free_us();

// Until that time, or until another thread wakes those who wait for `what`.
void free_Wait(i64 until, const void* what = nullptr);
bool free_Wake(const void* what); // whether there were any
