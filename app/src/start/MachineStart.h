#pragma once
// Powers the machine and brings every device into a known state. Main thread, last step of the start-up.
#include "Types.h"

i32 init_Machine();   // 0 also when a device failed: the operator has acknowledged it
void check_CF_Full(); // warns when the work storage is nearly full
