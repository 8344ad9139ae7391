// Programs that the machine writes itself: they are loaded into the slot behind the panels and knitted like any other.
#include "Log.h"
#include "carriage/BatteryRun.h"
#include "carriage/Rack.h"
#include "devices/Relay_Z.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/PressOn.h"
#include "exec/sequences/Sequences.h"
#include "hmi/Questions.h"
#include "network/Network.h"
#include "program/Load.h"
#include "program/Package.h"
#include "program/Save.h"
#include "program/Writer.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/Work.h"

i32 prepare_Generated() {
    if (System.Nb < 2) { // nearly all generated passes need a second system
        disp_Bounds_Error_PressOn(-2);
        return -1;
    }
    if (!Package.Batch && save_DEZ_Panel()) {
        get_Msg_Confirmation(TXT_PROGRAM_NOT_SAVED, TXT_PRESS_OK, ASK_OK);
        return -1;
    }
    init_Adaptation_Struct();
    return 0;
}

i32 load_Generated(void (*set_params)()) {
    if (!NbDEZSequences()) {
        free_Adaptation();
        return -1;
    }
    Reset_DEZ();
    BuildDEZ(&DEZ);
    free_Adaptation();
    DEZ.CurrentPos = 0;
    const i16 slot = static_cast<i16>(Package.Nb + 1);
    Package.Synth_Panel = 1;
    Sample.Current = slot;
    reload_DEZ_Header(&DEZ);
    if (manage_DEZ_File() || !check_Racking(current_Sample().Racking)) return -2;
    Sample.Data[slot].Bed_Offset = 0;
    set_params();
    return 0;
}

void drop_Generated(i16 slot) {
    Reset_DEZ();
    close_Current_Sample();
    Package.Synth_Panel = 0;
    Sample.Current = slot;
}

bool restore_Program(i16 slot) {
    if (!Package.Synth_Panel) return true;
    drop_Generated(slot);
    return !current_Sample().Name[0] || Reload_Panel(slot);
}

i32 init_Run_PressOn(u8 with_comb) {
    if (const i32 error = check_Bounds_PressOn(with_comb)) {
        disp_Bounds_Error_PressOn(error);
        return -1;
    }
    if (!check_YGs_PressOn(with_comb)) {
        disp_Bounds_Error_PressOn(-2);
        return -1;
    }
    NC_Set_State(3);
    if (prepare_Generated()) return -1;
    if (with_comb) {
        if (Create_PressOnWithComb()) {
            free_Adaptation();
            get_Msg_Confirmation(TXT_RANGE_TOO_NARROW_FOR_COMB, TXT_PRESS_OK, ASK_OK);
            return -1;
        }
    } else if (is_PressOn_MultiArticle()) {
        Create_Adapt_MultiArticle();
    } else {
        Create_PressOn();
    }
    if (load_Generated(with_comb ? set_FloatParam_PressOnWithComb : set_FloatParam_PressOn)) {
        disp_Bounds_Error_PressOn(-2);
        return -1;
    }
    my_assert(!(Work.PressOn || Work.WithComb || Work.Sample || Work.PressOff));
    Work.PressOn = 1;
    return 0;
}

// ---- An automatic start before a run

u8 is_Autostart_Available() { return YG_All.With_Motor && Sample.Name[0]; }
u8 is_AutoStartB4Run_2B_Done() { return PressOn.AutoStartB4Run_2B_Done; }
void set_AutoStartB4Run_2B_Done(u8 done) { PressOn.AutoStartB4Run_2B_Done = done; }

u8 ask_4_Run_Autostart(i32 run_mode) {
    const bool asked = run_mode == RUN_KNIT && PressOn.Ask_Autostart_B4_Run && !get_SavedPanel_State() &&
                       is_Autostart_Available() && NC_Enabled() && NC_Production_Enabled() &&
                       NC_Production_Started();
    PressOn.AutoStartB4Run_2B_Done =
        asked && (is_Relay_Z_active() ||
                  get_Msg_Confirmation(TXT_START_AUTOMATICALLY, TXT_PRESS_OK_TO_GO_ON, ASK_CHOICE));
    return PressOn.AutoStartB4Run_2B_Done;
}
