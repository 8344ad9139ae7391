#pragma once
// What the carriage does: every start and every stop of it, whoever asks. Only here are McState.CarMvt, CarMode, Reversal
// and Decel_Reversal written; all others say what happens.
//
//   CarMvt    STOP --sets off--> MOVING --parks--> TO_INIT --arrives--> INITIALIZED --sets off--> MOVING
//               ^                  | stop, turn       |
//               '--- answer --- STOPPING <------------'
//   CarMode   STOP --MAN--> MANUAL --AUTO, too--> AUTO; in service movements SERVICE or AUTO. Every stop: STOP
//   Reversal  at the end of a pass, what it waits for before it sets off again (HandOver.h)
#include "comm/CmdBuffers.h"
#include "records/McState.h"

enum T_Start : u8 { // who wants it to set off
    BY_MAN,         // held in a run
    BY_AUTO,        // held, too, for a second: from now on it runs by itself
    ON_ITS_WAY,     // it is driven: the next pass or program
    IN_SERVICE,     // it is driven: the next leg; or MAN and AUTO were held for a second
    TO_SENSOR       // it is looked for: MAN is held
};
bool may_Set_Off(T_Start who);
// When it may; a carriage that turns sets off at the end of that. Whoever drives the motor holds the command lock around
// both: then no stop comes in between.
bool set_Off(T_Start who, i32 Mode = McState.CarMode);
T_CmdEntry* cmd_Way(i32 buffer); // with the speed and ramp of its mode, in the direction of this pass
bool obeys_Hands();              // it stands, and nothing keeps it

inline void turn_Awaits(T_Reversal next) { McState.Reversal = next; }
// A pass to the init side ends at CAR_INIT, or with a turn.
inline void park_AtEnd(bool parks) { McState.Decel_Reversal = !parks; }
inline void go_Park() { // or it only rolls past there, and its stop has yet to be answered
    if (is_Car_Moving()) McState.CarMvt = CAR_MVT_TO_INIT;
}
void note_AtInit();

// ---- It stops. Its board answers when it stands. A frame may get lost on the bus, and the carriage would run on, behind
// an open cover or into its buffer: a stop that isn't answered is told again until it is (comm/Delivery.h).
// When the board says nothing for STOP_TIME the watch in HandOver.h gives up, and names it.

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
void await_CarStop(i32 ms = STOP_TIME);                          // until the carriage stands, but not longer
void end_Drive();                                                // it stands, and no button moves it any more
inline void doubt_CarStop() { McState.CarMvt = CAR_MVT_MOVING; } // it may run on: the next stop is told again

// The motor alone, as where it turns: for a chain that is sent at once, command lock held. Nothing when the carriage
// stands, has parked or is stopping.
void chain_CarStop(i32 Build, T_Chain& chain, u8 Ramp);
bool is_CarStop(const T_MsgRecord& msg); // the order or its answer
i32 set_CarStopped(T_CmdEntry*);         // handler of the answer
