#pragma once
// Sends a message on the interfaces (CAN, serial) of the boards that it is for. Any thread may send.
#include "Atomic.h"
#include "Types.h"

struct T_MsgRecord;

inline Atomic<u8> RunRxCanA; // the reader thread (carriage/Reader.h) runs while it is set
inline Atomic<u32> Nb_Empty; // how often the reader thread has found the device empty; wraps

inline i32 (*send_Msg2TtyS0)(const T_MsgRecord* msg) = nullptr; // set when there is a screen on that port
inline i32 (*send_Msg2TtyS1)(const T_MsgRecord* msg) = nullptr;
i32 send_Msg2TtyS(i32 device, const T_MsgRecord* msg); // -898 without one
i32 send_Msg(const T_MsgRecord* pMsg);                 // 0, or the status of the interface that failed
