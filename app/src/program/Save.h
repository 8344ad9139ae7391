#pragma once
// Releases the loaded program, and writes it to its working copy, NAME.pms in WORK_DIR. Threads as in Load.h; one call
// at a time.
#include "Types.h"
#include "records/Sample.h"
#include <string>

std::string working_Copy(const T_SampleData& program); // path of the working copy

void close_Current_Sample(); // releases the current slot
void Reset_DEZ();            // releases the image
i32 close_DEZ_File(u8 save); // closes the program or the batch; save 1 = saves it first. Always 0
// Call it after a setting of the machine has changed. fits false = the program can't be knitted any more: closes it and
// tells the operator.
void close_Unfit_Program(bool fits);
i32 save_DEZ_Panel(); // saves the current slot and the image in `DEZ`. 0, or -500 and the old file stays
// Saves the single program, or the common program and the archive of a batch. Main thread, during a run too. 0 or a
// failure.
i32 save_DEZ_File();
i32 save_Changes(); // the same, only if the operator has changed something; tells him nothing
