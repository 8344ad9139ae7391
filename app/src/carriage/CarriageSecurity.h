#pragma once
// The safety inputs of a run. A tripped input stops carriage and devices, shows its alarm and is watched for its
// return; when the last alarm has gone, everything is armed anew. What every module may call when it is in trouble:
// records/Trouble.h.
#include "Types.h"
#include "comm/CmdNow.h"

// Arms the inputs, none by the answer for another: one that is lost would leave the rest unwatched.
void cmd_InsSecurity_Run(i32 StructIndex, T_Chain& chain);

// After a run or a service movement, when the boards watch nothing any more: the alarms go, but one whose input is still
// tripped stays until that is over.
void end_Alarms();

// Without power nothing moves. When it returns, what had moved by itself stands until somebody sends the carriage on:
// then (bus reader) it is told once more what it was told last.
void resume_Motors();

// Ends the work after a failure of its own: lamp and buzzer are quiet. The caller has stopped the carriage, but
// one that parks after the last pass goes on to the init side.
void abort_Work();

void chain_Air(i32 Build, T_Chain& chain, u8 State); // the air outputs recorded as on
