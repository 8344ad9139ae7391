#pragma once
// Carriage speeds, deceleration points and stroke: section Carriage into `Car_Speed` and `Car_Extend`. Main
// thread.
#include "Types.h"
#include "records/Machine.h"

i32 init_Variables_Carriage();   // after init_Variables_NeedleBed
i32 update_Variables_Carriage(); // writes them back; changed positions and speeds take effect at once

i16 get_CarPos_Min(); // travel limits in counts
i16 get_CarPos_Max();
