#pragma once
// The bus reader: the one thread that receives. It puts messages together, answers the boards' error reports,
// matches answers and events to their commands and runs their handlers, runs the delayed actions, and takes
// the carriage through its reversals. None of that ever happens on another thread or at the same time.
#include "Types.h"

// 0; -891 no CAN module or device, -898 not a CAN interface, 2 no thread. Main thread, start-up.
i32 open_Can(i32 DeviceIndex);
void close_Can(i32 DeviceIndex); // ends the reader; the screen's interface stays usable. Main thread
