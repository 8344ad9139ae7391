#pragma once
// The carriage's settings page and its travel screen.
#include "Types.h"

u16 ctrl_Const_Carriage(u8* pRestart); // settings; sets *pRestart to 1 when the application must start again
u16 hmi_Control_Carriage();            // travel: whether a manual pass runs to the end of the travel

i32 get_mot_ramp(u8 Ramp, i16 Speed); // acceleration of a configured ramp; 0 for an S shape
