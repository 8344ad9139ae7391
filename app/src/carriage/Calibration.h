#pragma once
// Initialisation, calibration and tests that move the carriage outside knitting (ServiceMove.h). Main thread. A
// negative result: the alarm or text is on the screen, and the caller lets the operator confirm it. The hmi_ functions
// are pages and return the key that ended them.
#include "Types.h"

// Moves the carriage to its sensor CAR_INIT. 0 = it stands there, -100 = the operator gave up.
i32 ctrl_Init_Carriage();
u16 hmi_Init_Carriage();

// Measures the scale of the carriage counter and the speed factor of the carriage motor, in one run over the needle bed
// and back. mode 0: both; 1: only the speed; 2: both, and the reference of the racking check. The result is 0 also when
// the operator has stopped it: see Cnt.Adjusted.
i32 ctrl_Adjust_Param_Car(i32 mode);
u16 hmi_Init_ActCnt();

u16 hmi_Calibrate_CarResolver(); // the phase of the carriage motor
u16 hmi_Calibrate_Racking();     // the reference of the racking check
u16 hmi_Calibrate_YarnGuides();  // the motor positions of each yarn guide at the ends of the bed
u16 hmi_Calibrate_SelCnt();      // the positions of the needle sensors
u16 hmi_ctrl_Sensor_SelCnt();    // test: do the needle sensors see every needle?

// The calibration of the needle sensors sets the counter to "not adjusted", though its scale is still right. This
// allows a second calibration without adjusting the counter first.
inline bool SelCnt_Calibrated = false;
