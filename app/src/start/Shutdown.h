#pragma once
// Orderly end: threads, keyboard, bus, screen, then everything saved and freed. Copes with a start-up that
// stopped anywhere. Main thread, with `McState.Run` 0.
#include "Types.h"

i32 exit_All(i32 exit_status); // internal exit code: chooses the message shown
i32 exit_Threads();
i32 exit_Keyboard();
void exit_Interfaces();
void exit_Screen();
void exit_Variables_Slaves();
