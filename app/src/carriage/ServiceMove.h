#pragma once
// The carriage moved outside knitting: to find itself, to be measured, to be tested. One movement serves all.
// The operator starts it with the machine's buttons:
//
//   wait --MAN+AUTO 1 s--> leg: out, the ordinary reversal, back, home --> completed
//     ^                     | button, cover, emergency stop, failed command
//     +------ stands <------+           ESC, or the red key --> stopped and ended
//
// The way out lies in buffer 1, the way back in buffer 2. The buttons always go on with the leg under way:
// what begins a leg sets DelayedAction_pFn. Main thread: run_ServiceMove; all the rest runs on the bus reader.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include <functional>

struct T_ServiceMove {
    i16 Speed;         // cm/s
    T_DelayedFn Start; // the first leg
    // Commands of the two ways, behind the watches of inputs and buttons. Without Back nothing turns.
    std::function<void(i32 Buffer, T_Chain&chain)> Out, Back = nullptr;
    bool Home_First = false; // it does not stand at its init sensor: the way out waits until it does
};
struct T_ServiceEnd {
    i32 Status = 0;         // of the exchanges around it; a failure has been shown
    bool Completed = false; // the carriage stands at its init sensor
};
T_ServiceEnd run_ServiceMove(const T_ServiceMove& move);

// The movement was stopped and went on, or is to end without result: what it measured is worthless.
inline Atomic<u8> CalibrationAborted;

// Legs.
inline Atomic<T_DelayedFn> DelayedAction_pFn = nullptr;
i32 delayed_Calibrate_CarMvt(u32); // in the direction of the buffer, with the gentle ramp
i32 delayed_Service_CarMvt(u32);   // with the ramp of automatic running
i32 delayed_Home_CarMvt(u32);      // to the init sensor: completed
// The last position is reached: the homing begins. One that was stopped meanwhile stands until the buttons.
i32 begin_Home(T_CmdEntry*);

// At the end of a pass, when none lies ready: the next one, the other way. Then manage_CarDecel_OtherSide turns.
void add_ServicePass(void (*build)(i32 Buffer, T_Chain& chain));

// There is no point in going on: it stops and ends, not completed. missing: boards that owe an answer.
void fail_ServiceMove(u64 missing = 0);

// What stops the carriage must be watched before it moves: the boards that have not answered these commands after
// 0.9 s; it takes a second to start it with the buttons.
u64 await_Watches(const T_CmdEntry* pFirst);

i32 tell(i32 comment); // a comment text in the menu zone; -1, for who refuses with it
// Until EventManage.Event, or until the operator gives up with ESC or the red key: then the caller stops the carriage.
// A dialog tells him what to do: the comment text, or with 0 what the carriage waits for.
void wait_Event(i32 comment);
inline bool Esc_Stops = false; // it waits: the panel must take that touch
