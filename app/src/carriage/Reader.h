#pragma once
// The bus reader: the only thread that receives frames. It assembles messages, acknowledges error reports of the
// boards, finds the command of each answer and event and runs its handler, runs delayed actions, and steps through the
// reversals of the carriage. All of this happens on this thread only, one thing after the other.
#include "Types.h"

// 0; -891 no CAN module or device, -898 not a CAN interface, 2 no thread. Main thread, start-up.
i32 open_Can(i32 DeviceIndex);
void close_Can(i32 DeviceIndex); // ends the thread; the interface of the screen's board stays open
