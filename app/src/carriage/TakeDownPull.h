#pragma once
// The take-down beside the passes: it follows the carriage's starts and stops, pulls on slowly for a while
// after a stop, and fast while the operator asks for it.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "devices/fabric/TakeDown.h"

bool can_Pull(); // not while the rollers are open for the comb

void chain_Balance(i32 Build, T_Chain& chain);  // the lower take-down only holds its place
void chain_SlowPull(i32 Build, T_Chain& chain); // a faster upper one goes on at the standard speed

// After a stop: the pull that the operator's stops leave on, and the delayed action that ends it.
void chain_TirStop(i32 Build, T_Chain& chain);
void delay_TirStop(); // only the end: it pulls on as it does
void cancel_Tir();    // neither an end is due, nor the fast pull on

// Delayed actions: the fast pull ends; the pull after a stop ends.
i32 set_TirSlow(u32);
i32 set_TirStop(u32);

// Pages (TakeDownPages.cpp), main thread.
u16 hmi_Control_TkDw_Up();
u16 hmi_Control_TkDw_Low();
u16 hmi_Test_Mot_TkDw_Up();
u16 hmi_Test_Mot_TkDw_Low();
