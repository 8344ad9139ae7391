#pragma once
// Stitch motors: they set the length of the loops. Each system has one for each bed, or even one for each bed and each
// direction of the carriage (Stitch.Nb_Mot).
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Knitting.h"

i32 init_Variables_Stitch();
i32 update_Variables_Stitch();

// References all motors; 0, or a failure. display 1: shows failures; check 1: asks the operator about lost steps, too.
i32 init_Stitch_All(u8 display, u8 check);

// Names for the alarm texts
i32 add_Stitch_Mot_Name(char* text, u16 component);
i32 get_Stitch_Mot_Side(u16 component); // menu text
i32 get_Stitch_Mot_Dir(u16 component);  // comment text

// Passes. `system` from 0.
void cmd_Stitch(T_CmdEntry** tail, i32 system);
i32 stitch_Apply_Corrections(i32 motor); // makes a changed Offset of Stitch.Mot[motor] effective

u16 hmi_Init_Stitch_All();
u16 ctrl_Const_Stitch_Corrections();
u16 ctrl_Conf_Stitch(u8* restart);
u16 hmi_Test_Mot_Stitch();
