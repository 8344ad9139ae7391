#pragma once
// The CAN interface of the application: opens it with its reader thread, and sends every message to the
// interfaces that its boards sit on. Any thread may send.
#include "Atomic.h"
#include "Types.h"

struct T_MsgRecord;

inline Atomic<u8> RunRxCanA; // the reader thread runs while it is set

// 0; -891 no CAN module or device, -898 not a CAN interface, 2 no thread. Main thread, start-up.
i32 open_Can(i32 DeviceIndex);
void close_Can(i32 DeviceIndex); // ends the reader; the screen's interface stays usable. Main thread

i32 send_Msg(const T_MsgRecord* pMsg); // 0, or the status of the interface that failed

i32 get_DeviceIndex(const char* pName); // 1..7 by the beginning of the text, or -898
