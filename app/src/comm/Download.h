#pragma once
// Tells the slave boards at every start what they carry: components, groups, parameters, motor ramps, general
// parameters, all from "config.txt". Five stages in this order, on the main thread, the CAN reader running;
// each gives 0, or -1 when a board did not answer or answered with an error.
#include "Atomic.h"
#include "Types.h"

struct T_CmdEntry;

inline Atomic<i32> Status_Static; // minus the error answers of the stage under way

// The number under which the boards know each logical ramp, 255 = not sent. Stage 4 fills it, the motor
// commands use it.
inline u8 MotRamps[14] = {255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255};

i32 init_Config_Slaves_MinMaxID();
i32 init_Config_Slaves_NbID();
i32 init_Config_Slaves_ID();
i32 init_Config_Slaves_MotRamp();
i32 init_Config_Slaves_Gen();

// Error handler of the download: counts the error and takes the answer as received. 1.
i32 manage_Init_ConfigErr(T_CmdEntry* pCmd);

// A parameter as the boards take it, read from the child (Conf, Const or Param) of a section or component
// that the cursor of Config stands at. pOut: room for 2 bytes. Number of bytes, 0 when it is not there.
i32 get_Conf_IDParam_Gen(u8* pOut, i32 Param_Nb, const char* Child, const char* Parent);
i32 get_Conf_IDParam_Comp(u8* pOut, i32 Param_Nb, const char* Child, const char* Component);

// Sends one parameter of a component after a change. Idle: waits for the answer and tells the operator when
// none comes. During a run: at once, without waiting.
i32 update_Conf_OnSlave(i32 ID_St, u32 ID_P, u16 Value);
// Raises the alarm of a board that has refused a setting since the last call. False when none did.
bool show_Refusal();
