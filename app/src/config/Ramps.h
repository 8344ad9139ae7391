#pragma once
// Acceleration profiles of the motors: section Ramps of "config.txt". Main thread.
//
//   <CAR_MOT_RAMP_AUTO Ramp_Type="S_SHAPE_RAMP_0" NbSteps="2" Ramp_Values="4 10 20 10 10 40"/>
//   <RACK_MOT_RAMP Ramp_Type="CONST_ACCEL_RAMP" Delta_Velocity="10" Delta_Time="4"/>
//
// A board receives them as bytes, numbers with the high byte first:
//   NO_RAMP           0
//   CONST_ACCEL_RAMP  1, velocity (2), time (2)
//   STEP_RAMP_0       2, steps, 0, then per step velocity (2), time (2)
//   S_SHAPE_RAMP_0    3, steps, 0, then per step three numbers (2 each)
#include "Types.h"

constexpr i32 MOT_RAMP_PARAMS_SIZE = 765;
using T_MotRampParams = u8[MOT_RAMP_PARAMS_SIZE];

// Reads the ramp at the configuration's cursor (first search its name in the section Ramps) into a zero-filled block.
// Returns the length of the block, 0 for an unknown type, a negative status when the entry is damaged.
i32 get_Mot_Ramp_Params(T_MotRampParams& Params);

// Insert a ramp in front of the ramp Anchor: -1 inserted, 1 present already, 0 nothing inserted (always while a run is
// on). The boards get it at the next start.
i32 insert_const_ramp(u32 Ramp, u32 Anchor, i32 Delta_Velocity, i32 Delta_Time);
i32 insert_shape_ramp(u32 Ramp, u32 Anchor, i32 NbSteps, const char* Ramp_Values);
