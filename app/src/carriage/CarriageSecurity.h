#pragma once
// The safety inputs of a run. A tripped input stops carriage and devices, shows its alarm and is watched for its
// return; when the last alarm has gone, everything is armed anew. What every module may call when it is in trouble:
// records/Trouble.h.
#include "Types.h"
#include "comm/CmdNow.h"
#include "records/McState.h"

// Arms the inputs one after the other as the boards answer.
void cmd_InsSecurity_Run(i32 StructIndex, T_Chain& chain);

// Ends the work after a failure of its own: lamp and buzzer are quiet. The caller has stopped the carriage, but
// one that parks after the last pass goes on to the init side.
void abort_Work();

// Parts of a stop. stop_Now sends its commands and changes the mode together: no other thread starts or speeds
// up the carriage in between.
template <class Build> void stop_Now(Build build) {
    CmdLock lock;
    send_Now(build);
    McState.CarMode = CAR_MODE_STOP;
}
void chain_Air(i32 Build, T_Chain& chain, u8 State); // the air outputs recorded as on
void note_CarStop();                                 // network and stop times learn that the carriage stands
