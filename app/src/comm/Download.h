#pragma once
// Configures the slave boards at every start from "config.txt": their components, groups, parameters, motor ramps and
// general parameters. Call the five init_ functions in this order, on the main thread, while the bus reader runs. Each
// returns 0, or -1 when a board did not answer or answered with an error.
#include "Types.h"

// The number under which the boards know each ramp of "config.txt" (config/Ramps.h), 255 = not sent. Set by
// init_Config_Slaves_MotRamp, used by the motor commands (MT_Generic_Out.h).
inline u8 MotRamps[14] = {255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255};

i32 init_Config_Slaves_MinMaxID(); // range of the components of each kind of board
i32 init_Config_Slaves_NbID();     // number of its components in each group
i32 init_Config_Slaves_ID();       // every component with its parameters
i32 init_Config_Slaves_MotRamp();  // motor ramps
i32 init_Config_Slaves_Gen();      // general parameters; then the boards confirm that nothing is missing

// Reads a parameter of a component, as the bytes that the boards expect, from a child (Conf, Const or Param) of the
// markup at the configuration's cursor. pOut: room for 2 bytes. Returns the number of bytes, 0 = it is missing.
i32 get_Conf_IDParam_Comp(u8* pOut, i32 Param_Nb, const char* Child, const char* Component);

// Sends one parameter of a component after it has changed. Outside runs it waits for the answer and tells the operator
// when none comes; during a run it doesn't wait.
i32 update_Conf_OnSlave(i32 ID_St, u32 ID_P, u16 Value);
// Shows an alarm when a board has refused a setting since the last call; else false.
bool show_Refusal();
