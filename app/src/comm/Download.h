#pragma once
// Configures the slave boards at every start from "config.txt": their components, groups, parameters, motor ramps and
// general parameters. Call the five init_ functions in this order, on the main thread, while the bus reader runs. Each
// returns 0, or -1 when a board did not answer or answered with an error.
#include "Atomic.h"
#include "Types.h"

struct T_CmdEntry;

inline Atomic<i32> Status_Static; // minus the number of error answers in the present stage

// The boards' number of each logical ramp, 255 = not sent. Set by init_Config_Slaves_MotRamp, used by the motor
// commands (MT_Generic_Out.h).
inline u8 MotRamps[14] = {255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255};

i32 init_Config_Slaves_MinMaxID();
i32 init_Config_Slaves_NbID();
i32 init_Config_Slaves_ID();
i32 init_Config_Slaves_MotRamp();
i32 init_Config_Slaves_Gen();

// Error handler of these functions: counts the error, and otherwise treats the answer like a good one. Always 1.
i32 manage_Init_ConfigErr(T_CmdEntry* pCmd);

// Read a parameter, as the bytes that the boards expect, from a child (Conf, Const or Param) of the section or
// component at the configuration's cursor. pOut: room for 2 bytes. Return the number of bytes, 0 = it is missing.
i32 get_Conf_IDParam_Gen(u8* pOut, i32 Param_Nb, const char* Child, const char* Parent);
i32 get_Conf_IDParam_Comp(u8* pOut, i32 Param_Nb, const char* Child, const char* Component);

// Sends one parameter of a component after it has changed. Outside runs it waits for the answer and tells the operator
// when none comes; during a run it doesn't wait.
i32 update_Conf_OnSlave(i32 ID_St, u32 ID_P, u16 Value);
// Shows an alarm when a board has refused a setting since the last call; else false.
bool show_Refusal();
