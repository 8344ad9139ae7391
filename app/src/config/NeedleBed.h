#pragma once
// The needle beds and the scale of the carriage counter: section NeedleBed into `Mc`, `Cnt` and the check
// values of `Racking`. The counter advances 2^Mantisse_NbBits counts per needle. Main thread.
#include "Types.h"
#include "records/Machine.h"

i32 init_Variables_NeedleBed();
// Also writes the counting range of both carriage boards and limits the comb torque. A new scale holds from
// the next start on.
i32 update_Variables_NeedleBed();
