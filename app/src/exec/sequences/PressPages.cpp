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

i32 get_PressOn_YG_List(i32 run_mode) {
    if (run_mode != RUN_PRESSON && run_mode != RUN_AUTOSTART_7 && run_mode != RUN_ARTICLES) return 0;
    std::vector<i32> guides(PressOn.YG_List, PressOn.YG_List + PressOn.YG_Nb);
    if (!choose_Guides(142, guides, true)) return 0;
    guides.erase(
        std::remove_if(guides.begin(), guides.end(), [](i32 guide) { return !is_YG_able_to_knit(guide); }),
        guides.end());
    store_Guides(PressOn.YG_List, PressOn.YG_Nb, fit_Guides(guides, System.Nb, true));
    return 1;
}

static std::string guide_Names() {
    std::string names;
    for (i32 i = 0; i < PressOn.YG_Nb; i++)
        names += (i ? " " : "") + std::string(YG[PressOn.YG_List[i]].Name).substr(0, 3);
    return names;
}

u16 hmi_Const_PressOn() {
    static T_SettingsPage page{120, update_Variables_PressOn};
    T_PressOn& p = PressOn;
    const bool fixed = !p.SampleBased, jersey = p.Jersey.With;
    // Settings that determine the passes are locked while a program is knitted.
    const auto refuse_Sinker = [] {
        if (Mc.DEZ_Type == 45) PressOn.Sinker = 0;
        return Mc.DEZ_Type == 45 || is_Machine_Running();
    };
    const u16 key = page.run({
        line_YesNo(139, p.SampleBased).locked(is_Machine_Running),
        line_Needle(140, p.FirstNeedle).shown(fixed).locked(is_Machine_Running),
        line_Needle(141, p.LastNeedle).param(Mc.NbNeedles).asked(466).shown(fixed).locked(is_Machine_Running),
        line_Text(142, guide_Names())
            .edit([] { return get_PressOn_YG_List(RUN_PRESSON); })
            .locked(is_Machine_Running),
        line_YesNo(308, p.FinishOnTrap).locked(is_Machine_Running),
        line_Value(301, p.Interlock.NbCycles, 1, 9999).locked(is_Machine_Running),
        line_Stitch(144, p.Interlock.Stitch),
        line_Car_Speed(145, p.Interlock.Car_Speed),
        line_TkDw(155, p.Interlock.TkDw_Up_Speed),
        line_YesNo(542, p.Sinker).shown(is_Sinker_active() && !force_Adapt_Sinker()).locked(refuse_Sinker),
        line_Jersey(146, p.Jersey.With, p.Jersey.Front).locked(is_Machine_Running),
        line_Value(305, p.Jersey.NbCycles, 1, 9999).shown(jersey).locked(is_Machine_Running),
        line_Stitch(149, p.Jersey.Stitch).shown(jersey),
        line_Car_Speed(162, p.Jersey.Car_Speed).shown(jersey),
        line_TkDw(163, p.Jersey.TkDw_Up_Speed).shown(jersey),
        line_Stitch(164, p.Slack.Stitch).shown(jersey),
        line_Stitch(165, p.Transfert.Stitch_Reception).shown(jersey),
        line_Stitch(166, p.Transfert.Stitch_Transf).shown(jersey),
        line_Value(608, p.LFA_Value, 0, 1000000).asked(999).shown(LFA_allowed()).locked(is_Machine_Running),
    });
    // A press-on that is being knitted uses the new values at once; other generated programs have their own.
    const bool cast_On = std::strncmp(Adapt.Std_Params.Speed[0].Code, "PR", 2) == 0 && !Work.PressOff_Mode;
    if (is_Machine_Running() && cast_On) set_FloatParam_PressOn();
    return key;
}

u16 hmi_Const_PressOff() {
    static T_SettingsPage page{121, update_Variables_PressOff};
    const bool fixed = PressOff.SampleBased == 0;
    return page.run({
        line_Choice(159, PressOff.SampleBased, {1031, 1079, 1124}),
        line_Needle(140, PressOff.FirstNeedle).shown(fixed),
        line_Needle(141, PressOff.LastNeedle).param(Mc.NbNeedles).asked(466).shown(fixed),
        line_Stitch(160, PressOff.Stitch),
        line_Car_Speed(161, PressOff.Car_Speed),
        line_TkDw(167, PressOff.TkDw_Up_Speed),
    });
}

u16 hmi_Const_Autostart() {
    static T_SettingsPage page{155, update_Variables_PressOn};
    return page.run({line_Value(416, PressOn.YG_Yarning_Length, 1, 1000)});
}
