#pragma once
// The supply of the machine: main power, and the two warnings of the power supply. Main thread.
#include "Types.h"

i32 ctrl_Alim();   // supply inputs: 0 also after a confirmed alarm, or the negative status of an input
i32 ctrl_Power();  // 1 power present, 0 not (alarm 2), or the negative status of the input
bool has_Power();  // false: no power, and the operator has confirmed the alarm
bool wait_Power(); // asks until there is power; false: the operator gave up. Calculation thread, too
