#pragma once
// Start and end of a run from the operator's side: checks, initialises, moves the guides, prepares the
// program and hands over to the calculation thread. Main thread, unless a line says otherwise.
#include "Types.h"
#include "records/Work.h"

constexpr RunMode work_Mode(i32 entry) { // of the work menu's entries 1 to 8
    constexpr RunMode MODES[] = {RUN_KNIT,        RUN_AUTOSTART_7, RUN_PRESSON,  RUN_PRESSOFF,
                                 RUN_AUTOSTART_5, RUN_YARNING,     RUN_STANDARD, RUN_PRESSOFF_PROGRAM};
    return entry >= 1 && entry <= 8 ? MODES[entry - 1] : RUN_NONE;
}

// Start a run and tidy up after it. They return codes for the navigation (screens/HMI.h): NAV_ENTRY + 1 leads to the
// running screen. mode: RunMode.
u16 work_Run_Start(u32 mode);
u16 work_Run_End(u32 mode);
u16 work_Run_AutoStart_from_hmi(u32 mode, u8 end); // the same for an automatic start; end 0 starts it
// `savedSlot` keeps the program slot that was current before a generated program took its place.
u16 work_Run_Knit_Start(u32 mode, u16* savedSlot); // KEY_NONE = running, KEY_ROOT = not started
u16 work_Run_Knit_End(u32 mode, u16* savedSlot);
