#pragma once
// The carriage's settings page and its travel screen.
#include "Types.h"

u16 ctrl_Const_Carriage(u8* pRestart); // page; *pRestart 1: the boards learn of the change at the next start
u16 hmi_Control_Carriage();            // screen: manual moves run to the travel limits or not

i32 get_mot_ramp(u8 Ramp, i16 Speed); // acceleration of a configured ramp, 0 for kinds without steps
