#pragma once
// Starts and stops the carriage, and keeps its state: only this module writes McState.CarMvt, CarMode, Reversal and
// Decel_Reversal.
//
// CarMvt says whether the carriage moves:
//
//             set_Off            go_Park             note_AtInit                 set_Off
//       STOP ---------> MOVING ---------> TO_INIT -------------> INITIALIZED ---------> MOVING
//         ^                |                 |
//         |                '--------+--------'   the stop command is sent (chain_CarStop)
//         |                         v
//         '--------------------- STOPPING
//            set_CarStopped: the board has answered that the carriage stands
//
// Beside these: A carriage that was stopped on its way to the sensor CAR_INIT is INITIALIZED as soon as it gets there,
// by hand or while it comes to rest. end_Drive leads from every state to STOP. After a fault assume_CarMoving sets
// MOVING, so that the carriage is stopped in any case.
//
// CarMode says what moves it: MANUAL, while the operator holds MAN; AUTO, the program; SERVICE or AUTO, a service
// movement (ServiceMove.h). stop_Now sets it to STOP. At the end of a pass the carriage stands too, but keeps its mode
// and goes on by itself; Reversal is the step that it has reached there (HandOver.h).
#include "comm/CmdBuffers.h"
#include "records/McState.h"

// ---- Starting

enum T_Start : u8 { // the reason
    START_MANUAL,   // in a run the operator holds MAN
    START_AUTO,     // ... and has held AUTO with it for a second: the carriage now runs automatically
    START_GO_ON,    // the next pass or program begins in the present mode
    START_SERVICE,  // service movement: MAN and AUTO were held for a second, or the next leg begins
    START_TO_SENSOR // repositioning: the operator holds MAN until a sensor is reached (CarriageRepos.h)
};
bool may_Set_Off(T_Start start);
// After the last pass of a program: the run still waits for the carriage to park. A cover, a button or a fault may stop
// the carriage on its way. If the run was to stop anyway, the wait then ends as soon as the operator has seen a pending
// alarm. On battery it goes on: the operator must send the carriage there, or the piece is lost.
bool is_Parking();

// Sets mode and movement if the carriage may start, and returns whether it may. The caller then sends the command that
// drives the motor, and holds the command lock around both, so that no stop from another thread comes in between.
// During a reversal only the mode changes: the carriage starts when the reversal is complete.
bool set_Off(T_Start start, i32 Mode = McState.CarMode);
// That command, with the speed of the pass or that of MAN, and a stop at the end of the travel.
T_CmdEntry* cmd_Car_Drive(i32 buffer);
bool obeys_Buttons(); // the carriage stands, and no alarm, break point or missing power keeps it there

inline void set_Reversal(T_Reversal step) { McState.Reversal = step; }
// Whether the next pass to the right ends at the sensor CAR_INIT, where the carriage parks, or with a reversal.
inline void park_AtEnd(bool parks) { McState.Decel_Reversal = !parks; }
// The carriage runs on to CAR_INIT. One that is already stopping stays in that state until the stop is answered.
inline void go_Park() {
    if (is_Car_Moving()) McState.CarMvt = CAR_MVT_TO_INIT;
}
void note_AtInit(); // it has parked

// ---- Stopping. The carriage's board answers the stop command when the carriage stands. If the command got lost on the
// bus, the carriage would run on, behind an open cover or against the end of its rail: comm/Delivery.h repeats the
// command until it is answered. After STOP_TIME the watch in HandOver.cpp gives up and names the board.

constexpr i32 STOP_TIME = 5000; // ms

enum T_StopHow : u8 {
    GENTLY,
    HARD,     // with the ramp for faults
    IF_MANUAL // gently in mode MANUAL; in the other modes the carriage runs on to where it parks
};
constexpr i32 KEEP_LAMP = -1;
// Stops the carriage, sets the lamps (state_Lamp: value for STATE_LMP) and ends the mode, all under the command lock.
// If a run was moving the carriage, also slows down the take-downs and lets the boards save the positions of the yarn
// guides. Any thread.
void stop_Now(T_StopHow how = GENTLY, i32 state_Lamp = KEEP_LAMP);
void await_CarStop(i32 ms = STOP_TIME); // waits until the carriage stands, `ms` at most; any thread
void end_Drive(); // after a run or service movement: resets the state; MAN and AUTO do nothing from here on

// chain_CarStop sends nothing to a carriage that counts as standing. After a fault that leaves this in doubt, call this
// first.
inline void assume_CarMoving() { McState.CarMvt = CAR_MVT_MOVING; }

// Adds the stop of the motor to a chain that is sent at once; the mode stays. Does nothing unless the carriage is
// moving. The caller holds the command lock.
void chain_CarStop(i32 buffer, T_Chain& chain, u8 Ramp);
bool is_CarStop(const T_MsgRecord& msg); // the stop command of the carriage, or its answer
i32 set_CarStopped(T_CmdEntry*);         // handler of that answer; null: the wait for it was given up
