#pragma once
// Panels of a batch and the generated programs between them (calculation thread).
#include "records/CmdStruct.h"

i32 Manage_Panel(i16 oldPanel, i16 newPanel); // knits one; -1 = the run is to stop
enum Transition : i32 { TRANSITION_NONE, TRANSITION_PANELS, TRANSITION_START, TRANSITION_END_PANEL };
u8 Select_Panel(i32* transition, i16 oldPanel, i16 newPanel, u8* abort); // 1 = a program is ready to knit
void Wait_Adapt_to_Panel(i32 transition);
