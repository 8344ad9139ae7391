#pragma once
// The stops of the carriage motor. Its board answers when the carriage stands:
//
//   chain_CarStop -> CAR_MVT_STOPPING -> answer -> set_CarStopped -> CAR_MVT_STOP
//
// A frame may get lost on the bus, and the carriage would run on, behind an open cover or into its buffer. So whoever
// has ordered it, a stop that isn't answered is told again until it is (repeat_Unanswered, Matching.h). When the board
// says nothing for STOP_TIME the watch in HandOver.h gives up, and names it.
#include "comm/CmdBuffers.h"

constexpr i32 STOP_TIME = 5000; // ms

// For a chain that is sent at once, command lock held: shock detection off and the motor stop.
void chain_MotStop(i32 Build, T_Chain& chain, u8 Ramp);
// The same, but nothing when the carriage stands or is stopping.
void chain_CarStop(i32 Build, T_Chain& chain, u8 Ramp);

bool is_CarStop(const T_MsgRecord& msg); // the order or its answer
void await_CarStop();                    // until the carriage stands, but not longer than STOP_TIME

i32 set_CarStopped(T_CmdEntry*); // handler of the answer
