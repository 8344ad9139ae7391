#pragma once
// Evaluates the loader's reports during the start: stores the identity of changed boards in "config.txt" and shows
// pages for boards with a fault. 0 = the start goes on; else the status with which it ends. Main thread.
#include "Types.h"

i32 read_Todo_FromL2aFile();
i32 read_Errors_FromL2aFile();
