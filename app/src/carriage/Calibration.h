#pragma once
// The carriage finds its place: initialisation, and the calibration of its counter. Main thread; pages return the
// key that ended them.
#include "Types.h"

i32 ctrl_Init_Carriage(u8 busy_indicator); // 0 the carriage stands at its init sensor
i32 ctrl_Adjust_Param_Car(i32 mode);       // calibrates the carriage counter; 0 on success
u16 hmi_Init_Carriage();
u16 hmi_Init_ActCnt();
u16 hmi_Calibrate_CarResolver();
