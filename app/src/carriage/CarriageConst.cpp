/*
 * Lets the operator set how the carriage accelerates, brakes early and lengthens its passes, and
 * works out the acceleration of a configured ramp. Both pages change the shared records Car_Speed
 * and Car_Extend, which the code that drives the carriage reads. A RampType of -1 means that no
 * ramp was ever chosen: the first choice adds the new ramps to the configuration and asks for a
 * restart, later ones just change the number.
 */
#include "carriage/CarriageConst.h"
#include "Log.h"
#include "config/Carriage.h"
#include "config/ConfigFile.h"
#include "config/Ramps.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/Pictures.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Work.h"
#include <algorithm>
#include <iterator>

// ---- Settings page

// Value of Car_Speed.RampType for each choice of the page.
static constexpr i16 Ramp_Types[] = {1, 0, 2, 3};

static i32 get_RampChoice() {
    for (i32 i = 0; i < 4; ++i)
        if (Ramp_Types[i] == Car_Speed.RampType) return i;
    return 1; // -1, never chosen: the standard ramp
}

// Adds the ramps of the page to "config.txt", when the operator chooses one for the first time.
static bool insert_Ramps() {
    // All three insertions are tried even when an early one fails; a single 0 among the results
    // counts as failure.
    const i32 results[] = {
        insert_shape_ramp(CAR_MOT_RAMP_AUTO_1, CAR_MOT_RAMP_ERR, 4, "4 10 20 10 10 40 16 10 90 24 10 1024"),
        insert_const_ramp(CAR_MOT_RAMP_AUTO_2, CAR_MOT_RAMP_ERR, 10, 4),
        insert_const_ramp(CAR_MOT_RAMP_AUTO_3, CAR_MOT_RAMP_ERR, 10, 2),
    };
    const bool whole = std::count(std::begin(results), std::end(results), 0) == 0;
    if (!whole) get_Alarm_Confirmation(ALARM_NO_CARRIAGE_RAMP, TXT_NO_NEW_RAMPS, ASK_OK);
    return whole;
}

u16 ctrl_Const_Carriage(u8* pRestart) {
    static T_SettingsPage page{MENU_CARRIAGE, update_Variables_Carriage};
    const auto set_RampChoice = [=](i32 i) {
        if (Car_Speed.RampType == -1) { // the boards get the new ramps at the next start
            // After a failure RampType stays -1, so the next choice tries the insertion again.
            if (!insert_Ramps()) return false;
            *pRestart = 1;
        }
        Car_Speed.RampType = Ramp_Types[i];
        return true;
    };
    // Only the first choice is barred while the machine runs, because it alone inserts ramps and
    // needs a restart.
    const auto is_Ramp_Locked = [] { return is_Machine_Running() && Car_Speed.RampType == -1; };
    return page.run({
        line_Value(TXT_CARRIAGE_LENGTHENING, Car_Extend.Lengthening, 0, 100).locked(while_Driven).changed([] {
            // The end of a pass is computed from this count, so it must follow the setting: 3 at 8
            // counts per needle gives 24.
            Car_Extend.Lengthening_Cnt = static_cast<i16>(Car_Extend.Lengthening * Cnt.Per_Needle);
        }),
        line_YesNo(TXT_ANTICIPATED_DECELERATION, Car_Speed.Anticipate),
        line_Value(TXT_ANTICIPATED_DECELERATION, Car_Speed.Decel_Coef, 0, 500).shown(false),
        line_Value(TXT_ANTICIPATED_DECELERATION, Car_Speed.Anticipate_Vel, 20, 160).shown(false),
        line_Choice(TXT_CARRIAGE_RAMP, {get_RampChoice, set_RampChoice},
                    {TXT_RAMP_SOFT, TXT_RAMP_STANDARD, TXT_RAMP_QUICK, TXT_RAMP_VERY_QUICK})
            .locked(is_Ramp_Locked),
    });
}

// ---- Travel screen

u16 hmi_Control_Carriage() {
    const auto pressed = [](u16 key) {
        if ((key == KEY_F1 || key == KEY_F2) && may_Drive()) Car_Extend.Off = key == KEY_F1;
    };
    return run_PicturePage({MENU_CARRIAGE, init_Disp_CarLength_Ctrl, free_Image_CarLength,
                            [] { disp_CarLength_State(Car_Extend.Off); }, nullptr, pressed});
}

// ---- Ramps

i32 get_mot_ramp(u8 Ramp, i16) {
    T_MotRampParams P;
    i32 Status;
    {
        ConfigCursor cursor;
        Status = find_Path({"Ramps", MOT_RAMP_TABLE_Names[Ramp]});
        my_assert(Status == 0);
        Status = get_Mot_Ramp_Params(P);
    }
    if (Status < 0) return 0;
    const auto slope = [&](i32 i) { // velocity and time from byte i on
        // High byte first: the bytes 0, 40, 0, 16 give velocity 40 and time 16, hence 40 * 10 / 16
        // = 25 in whole numbers.
        const i32 Velocity = static_cast<i16>(P[i] << 8 | P[i + 1]), Time = P[i + 2] << 8 | P[i + 3];
        return Time ? Velocity * 10 / Time : 0;
    };
    if (P[0] == CONST_ACCEL_RAMP) return slope(1);
    // The last step decides. Each takes four bytes from byte 3 on, so with three steps the slope
    // is read at byte 11.
    if (P[0] == STEP_RAMP_0 && P[1] > 0) return slope(3 + 4 * (P[1] - 1));
    return 0; // an S shape has no single acceleration
}
