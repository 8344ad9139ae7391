#pragma once
// Free time (SIM_SPEED=free): the clock stands still while a thread of the machine works, and jumps to the
// next moment at which one wants to go on. So a run takes as long as its computing, however busy the PC is, and
// repeats itself to the byte.
//
//   One thread works at a time. A thread that sleeps, waits for a lock or joins another one lines up with the time at
//   which it wants to go on. The earliest goes next, among equal times the one that came first.
//
// The application is not changed for it: the linker redirects its locks, joins and new threads to FreeTime.cpp
// (CMakeLists.txt). It needs a process without outside input: with a screen or simulator/panel use a paced clock.
#include "Types.h"

bool free_Time(); // decided at the first look at the clock
i64 free_us();

// Waits until that time, or until free_Wake is called for `what`.
void free_Wait(i64 until, const void* what = nullptr);
bool free_Wake(const void* what); // false: no thread waits for it
