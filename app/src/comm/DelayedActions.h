#pragma once
// Delayed actions: a function that the bus reader runs once, some milliseconds from now, between two frames.
// An action must not wait. Any thread may start and cancel them.
//
//     static T_DelaySlot pending = -1;                 // slot of the action while it is pending, else -1
//     start_Delay(pending, 1500, stop_Pull);
//     cancel_Delay(pending);
//
// `pending` becomes -1 before the action runs, so the action may start itself again.
//
// Motor true: a time limit for a motor. It doesn't run while the motors have no power (ErrState.Motors_Stand).
#include "Atomic.h"
#include "Types.h"

constexpr i32 NB_DELAYED_ACTIONS = 16;

using T_DelayedFn = i32 (*)(u32 Arg);
using T_DelaySlot = Atomic<i32>; // lives as long as the application

struct T_DelayedActionSlot {
    i32 Due = -1;              // milliseconds of the clock after which it runs; wraps
    T_DelayedFn pFn = nullptr; // null = free
    u32 Arg = 0;
    T_DelaySlot* pPending = nullptr; // where its owner keeps its number
    u32 Nb = 0;                      // number of the registration: tells whether the slot was reused
    bool Motor = false;
};
struct T_DelayedAction { // under a lock of the module
    bool Active = false;
    i32 NextIndex = 0; // where the search for a free slot begins
    u32 Nb = 0;        // registrations so far
    T_DelayedActionSlot Table[NB_DELAYED_ACTIONS];
};
inline T_DelayedAction DelayedAction;

// Delay in milliseconds. False when `pending` has an action already, or all sixteen slots are taken.
bool start_Delay(T_DelaySlot& pending, i32 Delay, T_DelayedFn pFn, u32 Arg = 0, bool Motor = false);
bool cancel_Delay(T_DelaySlot& pending); // true when an action was pending
// Bus reader, for actions that the carriage waits for: replaces a pending action. When all slots are taken the action
// runs at once, so that the carriage doesn't wait for ever.
void delay_or_Run(T_DelaySlot& pending, i32 Delay, T_DelayedFn pFn, bool Motor = false);

// For actions that may be pending several times. Returns the number of the slot, or -1 when all are taken.
i32 set_DelayedAction(i32 Delay, T_DelayedFn pFn, u32 Arg);
i32 del_DelayedAction(i32 Index); // cancels it; numbers that name no slot are ignored

i32 init_DelayedAction();
i32 exit_DelayedAction();
i32 manage_DelayedAction(); // bus reader only: runs what is due
