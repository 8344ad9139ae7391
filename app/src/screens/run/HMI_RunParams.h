#pragma once
// Changes while the machine knits: speeds, torques and stitches of the running program. A new value goes into
// the parameter that the pass buffers point to, so the next pass takes it. Main thread; the editors give
// KEY_NONE.
#include "Types.h"
#include "records/Params.h"

u16 change_Param_Dyn_V_CAR_Modal();       // carriage speed of the pass
u16 change_Param_Dyn_V_TKDWUP_Modal();    // take-down speed
u16 change_Param_Dyn_MOTLOW_TORK_Modal(); // lower torque: take-down when fitted, else comb
u16 change_Param_Dyn_Stitch_Modal(i32 reference);
// Gives the other article the same stitch, in every panel that uses it.
void modify_MDP_MA(const T_ModDefParam* param);
T_ModDefParam* get_pParam_from_Num(i32 type, i32 number, i32 panel); // null = none

// After a change: the machine's own defaults belong to its configuration, the rest to the program.
void store_Param(const T_ModDefParam* param);

// Asks for a value within its bounds. 1 when it was accepted.
i32 get_MDP_Value_FromHMI(T_ModDefParam* param);
