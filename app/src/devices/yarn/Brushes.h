#pragma once
// Brushes of the carriage, a front and a back one at each knitting system. Each is switched by an output.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/YarnDevices.h"

i32 init_Variables_Brushes();
i32 update_Variables_Brushes();
u8 machine_with_brushes(); // fitted
u8 brushes_active();       // fitted and in use
void activate_brushes(u8 value);

// ---- In a pass; calculation thread
void cmd_brush_mvt(T_CmdEntry** tail, i32 system); // brushes of one system, from 0, as the program wants them
void enable_cmd_brushes(T_CmdEntry** tail);        // all on, where the systems leave the fabric for the traps
void disable_cmd_brushes(T_CmdEntry** tail);       // all off at once

u16 hmi_Init_Brushes_All();
