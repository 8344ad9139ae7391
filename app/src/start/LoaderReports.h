#pragma once
// What the start does about the loader's reports: it takes changed boards into "config.txt", and shows those in
// trouble. 0 = the start goes on; else the status with which it ends. Main thread.
#include "Types.h"

i32 read_Todo_FromL2aFile();
i32 read_Errors_FromL2aFile();
