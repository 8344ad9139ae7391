#pragma once
// Machine time runs SIM_SPEED times as fast as real time (1 to 50, default 1), or is free (FreeTime.h).
#include "Types.h"

i64 sim_speed();
