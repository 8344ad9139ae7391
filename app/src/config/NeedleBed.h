#pragma once
// The needle beds and the scale of the carriage counter: section NeedleBed into `Mc`, `Cnt` and the check
// values of `Racking`. The counter advances 2^Mantisse_NbBits counts per needle. Main thread.
#include "Types.h"
#include "records/Machine.h"
#include "records/Params.h"

i32 init_Variables_NeedleBed();
// Also writes the counting range of both carriage boards and limits the comb torque. A new scale holds from
// the next start on.
i32 update_Variables_NeedleBed();

// A comb torque is given per 100 needles. The highest one draws a piece as wide as the bed with full torque. A value
// above it, set for a narrower bed, becomes the highest divided by `part`; "config.txt" keeps it until it is set anew.
void limit_Comb_Torque(T_ModDefParam& torque, i32 part);
