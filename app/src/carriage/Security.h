#pragma once
// Covers, air, battery and shock sensor: section Security into the `Sec_` flags of `McState` and into
// `Shock`. Main thread.
#include "Types.h"
#include "records/Machine.h"

i32 init_Variables_Security();
// Also sends the shock settings to the carriage boards. -1 when the air input was missing and has been
// inserted: ask for a restart. Else 0.
i32 update_Variables_Security();
