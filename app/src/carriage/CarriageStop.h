#pragma once
// Every stop of the carriage, whoever asks for it. Its board answers when it stands:
//
//   stop_Now -> CAR_MVT_STOPPING -> answer -> set_CarStopped -> CAR_MVT_STOP
//
// A frame may get lost on the bus, and the carriage would run on, behind an open cover or into its buffer. So whoever
// has ordered it, a stop that isn't answered is told again until it is (comm/Delivery.h). When the board
// says nothing for STOP_TIME the watch in HandOver.h gives up, and names it.
#include "comm/CmdBuffers.h"

constexpr i32 STOP_TIME = 5000; // ms

// The carriage, the lamps and the change of the mode go together: no other thread starts or speeds up the carriage in
// between. In a run the take-downs slow down with it, and the boards keep the places of the guides; a machine that is
// stopped once more has done that already. Any thread.
enum T_StopHow : u8 {
    GENTLY,
    HARD,
    IF_BY_HAND // gently what MAN moves; a carriage that runs by itself goes on to where it parks
};
constexpr i32 AS_IT_IS = -1;
void stop_Now(T_StopHow how = GENTLY, i32 state_Lamp = AS_IT_IS);
void await_CarStop(i32 ms = STOP_TIME); // until the carriage stands, but not longer
void note_CarStop();                    // network and stop times learn that it stands

// The motor alone, as where it turns: for a chain that is sent at once, command lock held. Nothing when the carriage
// stands, has parked or is stopping.
void chain_CarStop(i32 Build, T_Chain& chain, u8 Ramp);
bool is_CarStop(const T_MsgRecord& msg); // the order or its answer
i32 set_CarStopped(T_CmdEntry*);         // handler of the answer
