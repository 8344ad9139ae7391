#pragma once
// The take-downs beside the passes: they follow the carriage's starts and stops. The upper one pulls on slowly for a
// while after every stop, and fast while the operator asks for it.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "devices/fabric/TakeDown.h"

bool can_Pull(); // not while the rollers are open for the comb

void chain_Pull(i32 Build, T_Chain& chain);     // the carriage sets off: as the pass wants it
void chain_Low(i32 Build, T_Chain& chain);      // a pass begins: the lower take-down, as it is used now
void chain_PullStop(i32 Build, T_Chain& chain); // it was stopped, by whomever: slowly, and that ends
void chain_Balance(i32 Build, T_Chain& chain);  // the lower take-down only holds its place
void note_Turned(); // the rollers, forward by hand: a pass that wants them open opens them again
void cancel_Tir();  // neither an end is due, nor the fast pull on

i32 set_TirSlow(u32); // delayed action: the fast pull ends

// Pages (TakeDownPages.cpp), main thread.
u16 hmi_Control_TkDw_Up();
u16 hmi_Control_TkDw_Low();
u16 hmi_Test_Mot_TkDw_Up();
u16 hmi_Test_Mot_TkDw_Low();
