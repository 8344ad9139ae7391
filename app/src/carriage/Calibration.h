#pragma once
// The runs of the carriage outside knitting (ServiceMove.h): it finds itself, it is measured. Main thread. A
// negative result has been shown, and waits for the operator's confirmation. Pages return the key that ended
// them.
#include "Types.h"

// Brings the carriage to its init sensor. 0 it stands there; -100 the operator gave up.
i32 ctrl_Init_Carriage();
u16 hmi_Init_Carriage();

// Two runs over the needle bed give the scale of the carriage counter and the speed factor of its motor.
// 0 counter and speed; 2 also what the racking check compares; 1 the speed only. The result is 0 also after a
// stop: Cnt.Adjusted tells.
i32 ctrl_Adjust_Param_Car(i32 mode);
u16 hmi_Init_ActCnt();

u16 hmi_Calibrate_CarResolver(); // the phase of the carriage motor
u16 hmi_Calibrate_Racking();     // what the racking check compares
u16 hmi_Calibrate_YarnGuides();  // where the ends of the bed are for each guide's motor
u16 hmi_Calibrate_SelCnt();      // where the needle sensors stand
u16 hmi_ctrl_Sensor_SelCnt();    // whether they see every needle

// Calibrating the needle sensors leaves the counter "not adjusted", though its scale still holds. Then they may be
// calibrated once more.
inline bool SelCnt_Calibrated = false;
