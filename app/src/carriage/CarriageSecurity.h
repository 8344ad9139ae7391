#pragma once
// The safety inputs: emergency stop, covers, power, yarn breaks, take-downs. In a run a tripped input stops the
// carriage and the devices and raises an alarm; then the boards watch for its return to normal. After the last alarm
// all inputs are watched again. Any module can stop the machine with the functions of records/Trouble.h.
#include "Types.h"
#include "comm/CmdNow.h"

// Adds the commands that watch the inputs of a run. They are independent of each other's answers, so that one lost
// answer leaves no other input unwatched.
void cmd_InsSecurity_Run(i32 buffer, T_Chain& chain);
// The same for a service movement or, by_Hand, a repositioning (CarriageRepos.h). pFn: its handler of these inputs.
void cmd_InsSecurity_Service(i32 buffer, T_Chain& chain, T_ComponentHandler pFn, bool by_Hand = false);
u8 get_FaultLevel(u16 ID_St); // the level of a tripped input

// Whether the boards watch the inputs of a run or a service movement. When it ends, nothing may make them watch inputs
// again: the next start moves cams and sinkers. Under the command lock the answer holds until the commands are sent.
bool are_Inputs_Watched();

// After a run or a service movement, when the boards watch no inputs any more: removes the alarms, except those whose
// input is still tripped. These go when their input returns to normal. Main or calculation thread.
void end_Alarms();

// After the return of the power no motor moves by itself. When the operator starts the carriage, this sends the moves
// that were interrupted and the torque of the comb again. Bus reader.
void resume_Motors();

// Ends the work after an error of the calculation. A carriage that MAN moves is stopped; one that runs by itself goes
// on to the init side and parks.
void abort_Work();

void chain_Air(i32 buffer, T_Chain& chain, u8 State); // switches the air outputs that the records have as on
