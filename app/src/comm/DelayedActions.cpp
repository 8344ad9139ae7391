/*
 * Keeps a fixed table of functions with due times, which manage_DelayedAction scans and runs. One
 * mutex guards the table and each change to an owner's `pending`, so the two agree. The mutex is
 * released while an action runs.
 */
#include "comm/DelayedActions.h"
#include "Clock.h"
#include "Log.h"
#include "records/Alarms.h"
#include <mutex>
#include <utility>

static std::mutex mutex_DelayedAction;

static u32 mTime() { return static_cast<u32>(clock_ms()); }

i32 init_DelayedAction() {
    std::lock_guard lock(mutex_DelayedAction);
    DelayedAction = {};
    DelayedAction.Active = true;
    return 0;
}

i32 exit_DelayedAction() {
    std::lock_guard lock(mutex_DelayedAction);
    // Entries stay in the table, but a scan under way ends at its next step and add refuses new
    // ones.
    DelayedAction.Active = false;
    return 0;
}

// ---- These are called with the lock held

static i32 get_DelayedAction_Index() {
    for (i32 n = 0; n < NB_DELAYED_ACTIONS; ++n) {
        // Searches in a ring from the slot after the last one given out. With NextIndex 14 and
        // slots 14 and 15 taken, it returns 0 and the next search begins at 1.
        const i32 i = (DelayedAction.NextIndex + n) % NB_DELAYED_ACTIONS;
        if (DelayedAction.Table[i].pFn) continue;
        DelayedAction.NextIndex = (i + 1) % NB_DELAYED_ACTIONS;
        return i;
    }
    LOG_ERROR("get_DelayedAction_Index - No more index\n");
    return -1;
}

static i32 add(i32 Delay, T_DelayedFn pFn, u32 Arg, T_DelaySlot* pPending, bool Motor) {
    const i32 i = DelayedAction.Active ? get_DelayedAction_Index() : -1;
    if (i < 0) {
        LOG_ERROR("set_DelayedAction - No more index\n");
        return -1;
    }
    // Added as unsigned, because the sum may wrap.
    const i32 Due = static_cast<i32>(mTime() + static_cast<u32>(Delay));
    DelayedAction.Table[i] = {Due, pFn, Arg, pPending, ++DelayedAction.Nb, Motor};
    return i;
}

static void remove(i32 Index) {
    // cancel_Delay passes -1 when nothing was pending.
    if (Index >= 0 && Index < NB_DELAYED_ACTIONS) DelayedAction.Table[Index] = {};
}

// ----

i32 set_DelayedAction(i32 Delay, T_DelayedFn pFn, u32 Arg) {
    std::lock_guard lock(mutex_DelayedAction);
    return add(Delay, pFn, Arg, nullptr, false);
}

i32 del_DelayedAction(i32 Index) {
    std::lock_guard lock(mutex_DelayedAction);
    remove(Index);
    return 0;
}

bool start_Delay(T_DelaySlot& pending, i32 Delay, T_DelayedFn pFn, u32 Arg, bool Motor) {
    std::lock_guard lock(mutex_DelayedAction);
    if (pending != -1) return false;
    pending = add(Delay, pFn, Arg, &pending, Motor);
    return pending != -1;
}

bool cancel_Delay(T_DelaySlot& pending) {
    std::lock_guard lock(mutex_DelayedAction);
    const i32 index = pending.exchange(-1);
    remove(index);
    return index != -1;
}

void delay_or_Run(T_DelaySlot& pending, i32 Delay, T_DelayedFn pFn, bool Motor) {
    // start_Delay refuses while an action is pending, so the old one must go first.
    cancel_Delay(pending);
    if (!start_Delay(pending, Delay, pFn, 0, Motor)) pFn(0);
}

i32 manage_DelayedAction() {
    static u32 Looked = 0;
    const u32 Now = mTime(), Elapsed = Now - std::exchange(Looked, Now);
    std::unique_lock lock(mutex_DelayedAction); // free while an action runs
    for (i32 i = 0; i < NB_DELAYED_ACTIONS && DelayedAction.Active; ++i) {
        T_DelayedActionSlot& place = DelayedAction.Table[i];
        // Moves the limit along with the clock: after a gap of 25 ms, Due 1000 becomes 1025 and
        // the remaining time is unchanged.
        if (place.Motor && ErrState.Motors_Stand) place.Due += static_cast<i32>(Elapsed);
        // A copy, since other threads may change the slot while the lock is free.
        const T_DelayedActionSlot slot = place;
        // The difference, not the values: the clock wraps every 49 days.
        if (!slot.pFn || static_cast<i32>(Now - static_cast<u32>(slot.Due)) <= 0) continue;
        if (slot.pPending) slot.pPending->compare_exchange(i, -1);
        // The mutex isn't recursive: an action that starts or cancels another would block itself.
        lock.unlock();
        slot.pFn(slot.Arg);
        lock.lock();
        if (place.Nb == slot.Nb) place = {}; // else the slot has a new action already
    }
    return 0;
}
