#pragma once
// The knitting systems on the carriage: Systems/Conf into `System`. Half needles in the file, counts in
// memory. Main thread.
#include "Types.h"
#include "records/Machine.h"

i32 init_Variables_System(); // after init_Variables_NeedleBed
i32 update_Variables_System();
