#pragma once
// Releasing the loaded program and writing it back to its working copy, NAME.pms in WORK_DIR.
// Same threads and rule as Load.h: one call at a time.
#include "Types.h"
#include "records/Sample.h"
#include <string>

std::string working_Copy(const T_SampleData& program); // its path

void close_Current_Sample(); // releases the current slot
void Reset_DEZ();            // releases the image
i32 close_DEZ_File(u8 save); // closes the program or the batch, saved before when asked. Always 0
// After a setting has changed: a program that the machine can no longer knit is closed, and the operator told.
void close_Unfit_Program(bool fits);
i32 save_DEZ_Panel(); // the current slot and the image in `DEZ`. 0 or -500; the old file then stays
// The single program, or a batch's common program and archive. Main thread, during a run too. 0 or a failure
i32 save_DEZ_File();
i32 save_Changes(); // the same, if the operator has changed anything in it, and without a word
