#pragma once
// Service movements: the carriage moves outside knitting, to be initialised, calibrated or tested. The operator starts
// a movement by holding MAN and AUTO for a second. It consists of legs: out to the left, the ordinary reversal, back to
// the right, and home to the sensor CAR_INIT.
//
//   waits --MAN and AUTO, 1 s--> moves: out, back, home --> completed
//     ^                            |
//     '----------------------------'  a button, an open cover, the emergency stop, a failed command
//
// ESC or the red key ends the movement at any time. After a stop the buttons continue the present leg. The
// commands of the way out are in buffer 1, those of the way back in buffer 2.
// run_ServiceMove is called on the main thread, everything else runs on the bus reader unless said otherwise.
#include "Types.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include <functional>

struct T_ServiceMove {
    i16 Speed;         // cm/s
    T_DelayedFn Start; // the first leg
    // Add the commands for the way out and the way back. Without Back there is no reversal.
    std::function<void(i32 buffer, T_Chain&chain)> Out, Back = nullptr;
    bool Home_First = false; // the carriage isn't at CAR_INIT: it first moves there, then the way out begins
};
struct T_ServiceEnd {
    i32 Status = 0;         // a silent board or a failed exchange, whose alarm is shown; 0 = none
    bool Completed = false; // the carriage has reached CAR_INIT
};
T_ServiceEnd run_ServiceMove(const T_ServiceMove& move);

// The movement was stopped on its way or has failed: its measurements are useless.
inline Atomic<u8> CalibrationAborted;

// ---- Legs. Each function starts the carriage; after a stop it is called again.
i32 delayed_Calibrate_CarMvt(u32); // in the direction of the pass, with the gentle ramp
i32 delayed_Service_CarMvt(u32);   // the same with the ramp of automatic running
i32 delayed_Home_CarMvt(u32);      // to CAR_INIT, where the movement is completed
// Position event: from here the carriage goes home. If it was stopped meanwhile, it waits for the buttons.
i32 begin_Home(T_CmdEntry*);

T_CmdEntry* cmd_reset_Counters(i32 buffer); // both selection counters begin at 0 again

// Builds one more pass, in the other direction. Call it at the end of a pass, before manage_CarDecel_OtherSide.
void add_ServicePass(void (*build)(i32 buffer, T_Chain& chain));

// Stops and ends the movement as not completed. missing: boards that owe an answer. Any thread.
void fail_ServiceMove(u64 missing = 0);

// Waits for the answers to the commands that watch the safety inputs, and returns the boards that are still silent
// after 0.9 s: before the buttons, which must be held for a second, can start the carriage. Main thread.
u64 await_Watches(const T_CmdEntry* pFirst);

i32 tell(i32 comment); // shows a comment text in the menu zone; returns -1, so that callers can return it
// Waits for EventManage.Event, or until the operator gives up with ESC or the red key; then the caller must stop the
// carriage. A dialog shows the comment text meanwhile, or with 0 what the carriage waits for. Main thread.
void wait_Event(i32 comment);
inline bool Esc_Stops = false; // wait_Event waits: the panel must not lock, because ESC stops the carriage
