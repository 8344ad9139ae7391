#pragma once
// Sixteen timers: a function that the bus reader runs once, some milliseconds from now, between two frames.
// The slot number is the caller's handle for cancelling; -1 means none. An action must not wait.
//
// The slot is free again after its action returned. An action that registers itself anew gets another slot,
// which its owner keeps instead of the old number.
#include "Types.h"

constexpr i32 NB_DELAYED_ACTIONS = 16;

using T_DelayedFn = i32 (*)(u32 Arg);
struct T_DelayedActionSlot {
    i32 Due = -1;              // mTime value after which it runs
    T_DelayedFn pFn = nullptr; // null = free
    u32 Arg = 0;
    u32 Nb = 0; // of the registration
};
struct T_DelayedAction { // under a lock of the module
    bool Active = false;
    i32 NextIndex = 0; // where the search for a free slot begins
    u32 Nb = 0;        // registrations so far
    T_DelayedActionSlot Table[NB_DELAYED_ACTIONS];
};
inline T_DelayedAction DelayedAction;

u32 mTime(); // milliseconds; differences hold across the wrap

i32 init_DelayedAction();
i32 exit_DelayedAction();

i32 set_DelayedAction(i32 Delay, T_DelayedFn pFn, u32 Arg); // slot, or -1 when all are taken
i32 del_DelayedAction(i32 Index);                           // numbers that name no slot are ignored

i32 manage_DelayedAction(); // bus reader only: runs what is due
