/*
 * Switches up to three relays in a pass, all together, or one by one from the control page.
 * Relay_Z.State holds the last state ordered; the calculation compares each pass with it and sends
 * changes only, so every way of switching has to keep it up to date.
 */
#include "devices/Relay_Z.h"
#include "Log.h"
#include "comm/Component_General.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/Pictures.h"
#include "hmi/HMI_Pages.h"
#include "records/Machine.h"
#include "records/Work.h"

i32 init_Variables_Relay_Z() {
    Relay_Z.Enable = 0;
    for (i32 n = 1; n <= 3; n++) {
        // The three component numbers must follow one another, starting at RELAY_Z_1. One existing
        // relay is enough to set Enable.
        Relay_Z.ID[n] = static_cast<u16>(RELAY_Z_1 + n - 1);
        Relay_Z.State[n] = 0;
        Relay_Z.Enable |= component_exists(Relay_Z.ID[n]);
    }
    return 0;
}

static u8 set_Relay_Z_State(i32 index, u8 state) {
    if (index < 0 || index > 3) return 0;
    Relay_Z.State[index] = state;
    return 1;
}

i32 set_Relay_Z_Out_All_General(u8 state) {
    for (i32 n = 1; n <= 3; n++) {
        if (!component_exists(Relay_Z.ID[n])) continue;
        const i32 status = set_Out_General(Relay_Z.ID[n], state);
        // Stops at the first failure. Relays before it are switched and recorded; the others keep
        // their recorded state.
        if (status != 0) return status;
        set_Relay_Z_State(n, state);
    }
    return 0;
}

i32 init_Relay_Z_OFF() { return set_Relay_Z_Out_All_General(0); }

void calc_Relay_Z(T_CmdEntry** tail) {
    if (!Relay_Z.Enable) return;
    for (i32 n = 1; n <= 3; n++) {
        const u8 request = calc_Pass().Relay_Z[n];
        // The state is recorded when the command is appended, ahead of its execution, so that the
        // next pass is compared with it. If append_Out refuses, the record stays and the next pass
        // tries again.
        if (request != Relay_Z.State[n] &&
            append_Out(tail, Relay_Z.ID[n], after_Reversal(cnt_per_Inch()), request))
            set_Relay_Z_State(n, request);
    }
}

u8 is_Relay_Z_active() { return Relay_Z.Enable; }

// 1 becomes 0 and anything else becomes 1, so the first touch on an unknown relay switches it on.
static void modify_Relay_Z_State(u32 index, u8* states) { states[index] = states[index] != 1; }

u16 hmi_Control_Relay_Z() {
    my_assert(Relay_Z.Enable);
    u8 states[4] = {NOT_KNOWN, NOT_KNOWN, NOT_KNOWN, NOT_KNOWN};
    const i32 running = CmdManage.READ_CurrentIndex;
    for (i32 n = 1; n <= 3; n++) {
        if (!component_exists(Relay_Z.ID[n])) continue;
        // During a run Relay_Z.State is already ahead with calculated passes, so the states come
        // from the running pass. Without one they stay unknown.
        if (!is_Machine_Running())
            states[n] = Relay_Z.State[n];
        else if (running >= 0)
            states[n] = CmdStruct[running].Relay_Z[n];
    }
    const auto touched = [&](i32 picture) {
        const i32 relay = get_IDSt_Relay_Z(picture);
        for (u32 n = 1; n <= 3; n++) {
            if (Relay_Z.ID[n] != relay) continue;
            modify_Relay_Z_State(n, states);
            const i32 status = set_Out_General(Relay_Z.ID[n], states[n]);
            // Recorded only after the board has accepted it; otherwise the calculation would take
            // a refused state for the real one.
            if (confirm_Refusal(status, Relay_Z.ID[n]) == 0) Relay_Z.State[n] = states[n];
        }
    };
    return run_PicturePage({MENU_Z_RELAYS, init_Disp_Relay_Z_Ctrl, free_Image_Relay_Z,
                            [&] { disp_Relay_Z_State(states); }, touched});
}
