#pragma once
// Stitch motors: they set the loop length, one per system, bed and carriage direction.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Knitting.h"

i32 init_Variables_Stitch();
i32 update_Variables_Stitch();

// References all motors; 0 or -1. `display`: show failures; `check`: lost steps are a failure.
i32 init_Stitch_All(u8 display, u8 check);

// Names for the alarm texts
i32 add_Stitch_Mot_Name(char* text, u16 component);
i32 get_Stitch_Mot_Side(u16 component); // menu text
i32 get_Stitch_Mot_Dir(u16 component);  // comment text

// Passes. `system` from 0.
void cmd_Stitch(T_CmdEntry** tail, i32 system);
T_CmdEntry* cmd_MoveStitch_Abs(i32 buffer, u8 function, u16 position, u16 component, i16 value, u16 velocity);
i32 manage_Alarm_Stitch(T_CmdEntry* command);
i32 stitch_Apply_Corrections(i32 motor); // makes a changed Offset of Stitch.Mot[motor] effective

u16 hmi_Init_Stitch_All();
u16 ctrl_Const_Stitch_Corrections();
u16 ctrl_Conf_Stitch(u8* restart);
u16 hmi_Test_Mot_Stitch();
