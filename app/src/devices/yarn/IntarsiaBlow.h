#pragma once
// Intarsia blow: air between the systems of the carriage keeps the yarns of resting guides out of the needles. It blows
// where guides move at trap speed in the pass (YG_Trap_Speed), and where the program asks for it.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/YarnDevices.h"

i32 init_Variables_IntarsiaBlow();
i32 calc_Intarsia_Blow(T_CmdEntry** tail); // calculation thread, once a pass
// Bus reader, or null: record that it blows, that it doesn't.
i32 manage_IntarsiaBlow_On(T_CmdEntry* command);
i32 manage_IntarsiaBlow_Off(T_CmdEntry* command);
u16 hmi_Control_IntarsiaBlow();
