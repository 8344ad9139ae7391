#pragma once
// Repositioning: when direction and position of the carriage are unknown, the operator confirms a direction and holds
// MAN until the carriage reaches the sensor at an end of the bed. Main thread.
#include "Types.h"

i32 hmi_Car_Reposition();            // page; returns KEY_ROOT, or KEY_ESC on a machine without components
i32 ctrl_Car_Reposition();           // 1 = at CAR_INIT, 0 = elsewhere or refused, negative = no answer
i32 ctrl_Car_RL_LR(u8 DirIndexMask); // the same in a given direction; -1 also when the operator refuses
