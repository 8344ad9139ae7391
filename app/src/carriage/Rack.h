#pragma once
// Racking: one needle bed shifts sideways against the other, driven by the motor RACK_MOT. A program asks for
// racking V in half needles, 100 = none; that is the motor position
//   (V - 100) * Racking.Steps_HalfNeedle / 16 + Racking.Offset  (+ the correction of the pass).
#include "Types.h"
#include "records/CmdStruct.h"
#include <string>

i32 init_Variables_Racking(); // reads the settings

bool can_Rack(i32 value); // the bed can be racked so far
// The same; when it can't, tells the operator how far it would have to go. name: of the program, may be empty.
bool check_Racking(i32 value, const std::string& name = "");
// Motor position of a racking value, without the correction of a pass.
i16 rack_MotPos(i32 value);
// Motor position for a pass, with its correction and `more` steps, limited to the travel of the bed.
i16 rack_MotPos(const T_CmdRacking& racking, i32 more = 0);
T_CmdEntry* cmd_Rack_Shock_Off(i32 buffer); // switches off the shock sensor of the bed that is racked
T_CmdEntry* cmd_Rack_Move(i32 buffer, u8 Function, i16 Target);

// References the motor and moves it to racking 100; after a battery run restores its saved position instead.
// 0, -491 no answer, -128 motor error; shows the alarm itself. `value`: what the motor reported, or null.
i32 init_Rack(i16* value);
// References the motor and stops half a needle short of racking 100, where the operator sees a wrong offset best.
i32 rack_Aside();

// Pages (main thread). Result: the key that ended the page.
u16 hmi_Init_Rack();
u16 ctrl_Conf_Racking(u8* restart);
u16 ctrl_Const_Racking();
u16 ctrl_Const_NeedleBed();
u16 hmi_Test_Mot_Racking();
