#pragma once
// The take-downs follow the starts and stops of the carriage. After every stop the upper one pulls on slowly for a
// while; while the carriage stands, the operator can make it pull fast (button AUTO).
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "devices/fabric/TakeDown.h"

bool can_Pull(); // false while the rollers are open for the comb

// Add the commands for the take-downs.
void chain_Pull(i32 buffer, T_Chain& chain);     // the carriage starts: both pull as the pass wants it
void chain_Low(i32 buffer, T_Chain& chain);      // a pass begins: torque of the lower take-down
void chain_PullStop(i32 buffer, T_Chain& chain); // the carriage stops: the upper one pulls slowly for a while
void chain_Balance(i32 buffer, T_Chain& chain);  // the lower take-down only holds the fabric

void note_Turned(); // the operator has turned the rollers, which closes them: a pass may open them again
void cancel_Tir();  // ends the fast or slow pull: the caller sets the speed

i32 set_TirSlow(u32); // delayed action: after the fast pull comes the slow one

// Pages (TakeDownPages.cpp), main thread.
u16 hmi_Control_TkDw_Up();
u16 hmi_Control_TkDw_Low();
u16 hmi_Test_Mot_TkDw_Up();
u16 hmi_Test_Mot_TkDw_Low();
