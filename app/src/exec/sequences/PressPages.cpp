// Settings pages of press-on and press-off.
#include "config/GuideLists.h"
#include "devices/knitting/Sinker.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/sequences/PressSettings.h"
#include "exec/sequences/Sequences.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Questions.h"
#include "program/GuidePasses.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Work.h"
#include <algorithm>
#include <cstring>

// Works on a copy, so PressOn keeps its guides when the run mode is another one or choose_Guides
// gives false. After a choice the result is 1, even if the stored list is the same as before.
i32 get_PressOn_YG_List(i32 run_mode) {
    if (run_mode != RUN_PRESSON && run_mode != RUN_AUTOSTART_7 && run_mode != RUN_ARTICLES) return 0;
    std::vector<i32> guides(PressOn.YG_List, PressOn.YG_List + PressOn.YG_Nb);
    if (!choose_Guides(TXT_PRESS_ON_GUIDES, guides, true)) return 0;
    guides.erase(
        std::remove_if(guides.begin(), guides.end(), [](i32 guide) { return !is_YG_able_to_knit(guide); }),
        guides.end());
    // Guides that can't knit are dropped before this, so they don't use up one of the System.Nb
    // places.
    store_Guides(PressOn.YG_List, PressOn.YG_Nb, fit_Guides(guides, System.Nb, true));
    return 1;
}

static std::string guide_Names() {
    std::string names;
    // A name shorter than three characters stays whole, and without guides the text is empty.
    for (i32 i = 0; i < PressOn.YG_Nb; i++)
        names += (i ? " " : "") + std::string(YG[PressOn.YG_List[i]].Name).substr(0, 3);
    return names;
}

u16 hmi_Const_PressOn() {
    // Static, so the page object outlives the call, while its lines are built anew each time.
    static T_SettingsPage page{MENU_PRESS_ON_SETTINGS, update_Variables_PressOn};
    T_PressOn& p = PressOn;
    // Read once per call: switching the range or jersey shows or hides the dependent lines at the
    // next call. The locks are passed as functions instead, so they can be asked later.
    const bool fixed = !p.SampleBased, jersey = p.Jersey.With;
    // Settings that determine the passes are locked while a program is knitted.
    const auto refuse_Sinker = [] {
        // Has a side effect: on this model the lock also puts the setting back to 0. On other
        // models it only refuses while the machine runs.
        if (is_Model(MODEL_PELV_2P)) PressOn.Sinker = 0;
        return is_Model(MODEL_PELV_2P) || is_Machine_Running();
    };
    // Stitches, carriage speeds and take-down speeds have no lock, because the written passes take
    // them from parameters that can be replaced during the run.
    const u16 key = page.run({
        line_YesNo(TXT_RANGE_FROM_PROGRAM, p.SampleBased).locked(is_Machine_Running),
        line_Needle(TXT_FIRST_NEEDLE, p.FirstNeedle).shown(fixed).locked(is_Machine_Running),
        line_Needle(TXT_LAST_NEEDLE_MAX, p.LastNeedle)
            .param(Mc.NbNeedles)
            .asked(TXT_LAST_NEEDLE)
            .shown(fixed)
            .locked(is_Machine_Running),
        line_Text(TXT_PRESS_ON_GUIDES, guide_Names())
            .edit([] { return get_PressOn_YG_List(RUN_PRESSON); })
            .locked(is_Machine_Running),
        line_YesNo(TXT_GUIDES_END_ON_TRAPS, p.FinishOnTrap).locked(is_Machine_Running),
        line_Value(TXT_INTERLOCK_CYCLES, p.Interlock.NbCycles, 1, 9999).locked(is_Machine_Running),
        line_Stitch(TXT_INTERLOCK_STITCH, p.Interlock.Stitch),
        line_Car_Speed(TXT_INTERLOCK_CARRIAGE_SPEED, p.Interlock.Car_Speed),
        line_TkDw(TXT_INTERLOCK_TAKE_DOWN_SPEED, p.Interlock.TkDw_Up_Speed),
        line_YesNo(TXT_SINKERS, p.Sinker)
            .shown(is_Sinker_active() && !force_Adapt_Sinker())
            .locked(refuse_Sinker),
        line_Jersey(TXT_JERSEY, p.Jersey.With, p.Jersey.Front).locked(is_Machine_Running),
        line_Value(TXT_JERSEY_CYCLES, p.Jersey.NbCycles, 1, 9999).shown(jersey).locked(is_Machine_Running),
        line_Stitch(TXT_JERSEY_STITCH, p.Jersey.Stitch).shown(jersey),
        line_Car_Speed(TXT_JERSEY_CARRIAGE_SPEED, p.Jersey.Car_Speed).shown(jersey),
        line_TkDw(TXT_JERSEY_TAKE_DOWN_SPEED, p.Jersey.TkDw_Up_Speed).shown(jersey),
        line_Stitch(TXT_SLACK_STITCH, p.Slack.Stitch).shown(jersey),
        line_Stitch(TXT_RECEPTION_STITCH, p.Transfert.Stitch_Reception).shown(jersey),
        line_Stitch(TXT_TRANSFER_STITCH, p.Transfert.Stitch_Transf).shown(jersey),
        line_Value(TXT_STITCH_YARN_LENGTH, p.LFA_Value, 0, 1000000)
            .asked(TXT_YARN_LENGTH)
            .shown(LFA_allowed())
            .locked(is_Machine_Running),
    });
    // A press-on that is being knitted uses the new values at once; other generated programs have their own.
    const bool cast_On = std::strncmp(Adapt.Std_Params.Speed[0].Code, "PR", 2) == 0 && !Work.PressOff_Mode;
    // The prefix alone isn't enough: press-off names its first speed "PR0" too, which is why
    // PressOff_Mode is tested as well. Press-on with comb uses "PC0" and fails the prefix test.
    if (is_Machine_Running() && cast_On) set_FloatParam_PressOn();
    return key;
}

u16 hmi_Const_PressOff() {
    static T_SettingsPage page{MENU_PRESS_OFF_SETTINGS, update_Variables_PressOff};
    // Both automatic modes, 1 and 2, hide the needle lines; only 0 uses the range typed in here.
    const bool fixed = PressOff.SampleBased == 0;
    // The order of the choices is the stored value, 0 to 2. init_Variables_PressOff and
    // change_PressOff_SampleBased count on the same three, so a new choice has to be added there
    // too.
    return page.run({
        line_Choice(TXT_AUTOMATIC_RANGE, PressOff.SampleBased,
                    {FROM_MENU + MENU_NO, FROM_MENU + MENU_LAST_PANEL, FROM_MENU + MENU_MULTI_ARTICLE}),
        line_Needle(TXT_FIRST_NEEDLE, PressOff.FirstNeedle).shown(fixed),
        line_Needle(TXT_LAST_NEEDLE_MAX, PressOff.LastNeedle)
            .param(Mc.NbNeedles)
            .asked(TXT_LAST_NEEDLE)
            .shown(fixed),
        line_Stitch(TXT_PRESS_OFF_STITCH, PressOff.Stitch),
        line_Car_Speed(TXT_PRESS_OFF_CARRIAGE_SPEED, PressOff.Car_Speed),
        line_TkDw(TXT_PRESS_OFF_TAKE_DOWN_SPEED, PressOff.TkDw_Up_Speed),
    });
}

u16 hmi_Const_Autostart() {
    // The yarning length is a field of PressOn, so this page saves through the press-on function,
    // which writes that whole section.
    static T_SettingsPage page{MENU_START_SETTINGS, update_Variables_PressOn};
    return page.run({line_Value(TXT_YARNING_LENGTH, PressOn.YG_Yarning_Length, 1, 1000)});
}
