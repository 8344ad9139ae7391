// Automatic start from the menu. A program is generated for the fabric on the needles; it replaces the loaded program
// and is knitted like it.
#include "carriage/BatteryRun.h"
#include "carriage/Calibration.h"
#include "exec/sequences/Sequences.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "program/Writer.h"
#include "records/KeyCodes.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/YarnGuides.h"
#include "screens/run/HMI_Run.h"

// Starts and ends a run whose program the machine generates itself. The start checks the machine,
// finds the panel, generates and loads the program, then hands over to work_Run_Knit_Start; the
// steps that refuse return KEY_ROOT. OldSample carries the earlier slot from the start to
// work_Run_Knit_End, so a start has to come before its end.
static u16 OldSample = 0; // program slot before the start

static bool is_Possible(u32 mode) {
    if (mode == RUN_AUTOSTART_7 && !YG_All.With_Motor) return false;
    if (mode != RUN_AUTOSTART_5 && YG_All.With_Motor && !Sample.Name[0]) {
        disp_Bounds_Error_PressOn(-1);
        return false;
    }
    if (is_Machine_With_Weaving_YG()) {
        clear_Menu();
        if (ctrl_Init_Carriage()) return false;
    }
    if (find_Saved_Guides()) return false;
    // Guides without motors need no phasing; with motors, both init flags must be set or the alarm
    // refuses the start.
    if (!YG_All.With_Motor || (YG_All.Mot_Init_Flags[0] && YG_All.Mot_Init_Flags[1])) return true;
    get_Alarm_Confirmation(ALARM_GUIDE_PHASING, TXT_PRESS_OK, ASK_OK);
    return false;
}

static u16 work_Run_Autostart_Start(u32 mode) {
    if (!is_Possible(mode) || find_Panel_To_Execute(static_cast<i32>(mode)) || prepare_Generated())
        return KEY_ROOT;
    clear_Menu();
    const u16 slot = static_cast<u16>(Sample.Current);
    if (!AutoStart(static_cast<i32>(mode), nullptr)) {
        free_Adaptation();
        return KEY_ROOT;
    }
    // Stored after AutoStart has succeeded, so a refused generation leaves the slot of the earlier
    // start untouched.
    OldSample = slot;
    if (load_Generated(set_FloatParam_PressOn)) return KEY_ROOT;
    u16 previous = slot;
    return work_Run_Knit_Start(mode, &previous);
}

u16 work_Run_AutoStart_from_hmi(u32 mode, u8 end) {
    return end ? work_Run_Knit_End(mode, &OldSample) : work_Run_Autostart_Start(mode);
}
