// The way of solenoid guides out of their traps is not built yet: neutral answers, so that the rest can run.
#include "exec/TrapSelection.h"

i32 calc_YG_Out_FromTrap(i32, u16*) { return 0; }
