#include "comm/DelayedActions.h"
#include "Clock.h"
#include "Log.h"

static T_DelayedActionSlot Slots[NB_DELAYED_ACTIONS];
static u32 Set_Nb[NB_DELAYED_ACTIONS]; // counts registrations, so that the runner frees only what it ran

u32 mTime() { return static_cast<u32>(clock_ms()); }

i32 init_DelayedAction() {
    std::lock_guard lock(mutex_DelayedAction);
    DelayedAction.NextIndex = 0;
    for (T_DelayedActionSlot& slot : Slots) slot = {};
    DelayedAction.Table = Slots;
    return 0;
}

i32 exit_DelayedAction() {
    std::lock_guard lock(mutex_DelayedAction);
    DelayedAction.Table = nullptr;
    return 0;
}

// Lock held.
static i32 get_DelayedAction_Index(i32 Delay) {
    if (!DelayedAction.Table) return -1;
    const u32 Now = mTime();
    for (i32 n = 0; n < NB_DELAYED_ACTIONS; ++n) {
        const i32 i = (DelayedAction.NextIndex + n) % NB_DELAYED_ACTIONS;
        if (Slots[i].pFn) continue;
        DelayedAction.NextIndex = (i + 1) % NB_DELAYED_ACTIONS;
        Slots[i].Due = static_cast<i32>(Now + static_cast<u32>(Delay));
        return i;
    }
    LOG_ERROR("get_DelayedAction_Index - No more index\n");
    return -1;
}

static i32 set_DelayedAction(i32 Delay, T_DelayedFn pFn, u32 Arg, const char* Name) {
    std::lock_guard lock(mutex_DelayedAction);
    const i32 i = get_DelayedAction_Index(Delay);
    if (i < 0) {
        LOG_ERROR("%s - No more index\n", Name);
        return -1;
    }
    Slots[i].pFn = pFn;
    Slots[i].Arg = Arg;
    ++Set_Nb[i];
    return i;
}
i32 set_DelayedAction_READ(i32 Delay, T_DelayedFn pFn, u32 Arg) {
    return set_DelayedAction(Delay, pFn, Arg, "set_DelayedAction_READ");
}
i32 set_DelayedAction_OTHER(i32 Delay, T_DelayedFn pFn, u32 Arg) {
    return set_DelayedAction(Delay, pFn, Arg, "set_DelayedAction_OTHER");
}

i32 del_DelayedAction_READ(i32 Index) {
    if (Index < 0 || Index >= NB_DELAYED_ACTIONS) return 0;
    std::lock_guard lock(mutex_DelayedAction);
    Slots[Index] = {};
    return 0;
}
i32 del_DelayedAction_OTHER(i32 Index) { return del_DelayedAction_READ(Index); }

i32 manage_DelayedAction() {
    const u32 Now = mTime();
    for (i32 i = 0; i < NB_DELAYED_ACTIONS; ++i) {
        T_DelayedActionSlot slot;
        u32 Nb;
        {
            std::lock_guard lock(mutex_DelayedAction);
            if (!DelayedAction.Table) return 0;
            slot = Slots[i];
            Nb = Set_Nb[i];
        }
        // The difference, not the values: the clock wraps every 49 days.
        if (!slot.pFn || static_cast<i32>(Now - static_cast<u32>(slot.Due)) <= 0) continue;
        slot.pFn(slot.Arg);
        std::lock_guard lock(mutex_DelayedAction);
        if (Set_Nb[i] == Nb) Slots[i] = {};
    }
    return 0;
}
