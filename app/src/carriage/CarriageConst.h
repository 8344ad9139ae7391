#pragma once
// The carriage's settings page, its travel screen, and the clock of how long it stood during a panel.
#include "Types.h"

u16 ctrl_Const_Carriage(u8* pRestart); // page; *pRestart 1: the boards learn of the change at the next start
u16 hmi_Control_Carriage();            // screen: manual moves run to the travel limits or not

i32 get_mot_ramp(u8 Ramp, i16 Speed); // acceleration of a configured ramp, 0 for kinds without steps

void Time_Stop_Panel_Init(u8 Batch);   // 0 the piece, else the current panel of the batch
void Time_Stop_Panel_Manage(u8 Event); // 0 a stop begins, 2 automatic running begins
