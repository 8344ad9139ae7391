#pragma once
// The settings of covers, air, battery and shock sensor: section Security of "config.txt", read into the `Sec_` flags
// of `McState` and into `Shock`. Main thread.
#include "Types.h"
#include "records/Machine.h"

i32 init_Variables_Security();
// Writes the settings, and sends those of the shock sensor to the carriage boards. -1 = the air input was missing in
// "config.txt" and has been added: the application must start again. Else 0.
i32 update_Variables_Security();
