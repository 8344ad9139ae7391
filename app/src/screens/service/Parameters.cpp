// Settings pages: parameters of the loaded program and of the next runs; the battery.
#include "carriage/BatteryRun.h"
#include "carriage/SecuritySettings.h"
#include "config/Machine.h"
#include "config/Sample.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/knitting/Stitch.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "program/Cut.h"
#include "program/Package.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/production/LastWork.h"
#include "screens/service/Service.h"
#include <cstdlib>
#include <tuple>

// Asks for a zone of cut needles. Refuses one that the next start would drop, or that overlaps the other one.
static i32 edit_Zone(i32 zone, i16& start, i16& length) {
    using T_Zones = std::tuple<i16, i16, i16, i16>;
    auto zones = std::tie(Sample.Cut_Start_1, Sample.Cut_Length_1, Sample.Cut_Start_2, Sample.Cut_Length_2);
    const T_Zones before = zones;
    if (!get_Cut_Val(static_cast<u32>(zone), &start, &length, 0, static_cast<i16>(Mc.NbNeedles))) return 0;
    const T_Zones wanted = zones;
    check_cut_bounds();
    if (zones == wanted) return 1;
    zones = before;
    disp_Comment(TXT_CHANGE_NOT_POSSIBLE);
    return 0;
}

// Whether fabric of this program hangs on the needles: its place on the bed is fixed then.
static bool is_Fabric_Placed() {
    return is_Machine_Running() || (get_SavedPanel_State() && is_Its_Program(RUN_KNIT));
}

static i32 note_Unsaved() { // most of these settings are stored with the program
    Sample.Unsaved = 1;
    return 0;
}

u16 hmi_Parametres(u8* restart) {
    static T_SettingsPage page{MENU_KNITTING_SETTINGS, note_Unsaved};
    const bool articles = is_Sample_MultiArticle(Sample.Current);
    const auto store = [restart] {
        if (update_Variables_Security() == -1) *restart = 1;
        update_Variables_Stitch();
    };
    // Of the settings of the program, only this one is not stored in its file.
    const auto store_Shift = [] { write_Settings({"Sample"}, SAMPLE_SETTINGS); };
    const auto line_Cut = [](i32 zone, i16& start, i16& length) {
        return line_Label(comment_Text(TXT_CUT_ZONE) + " (N°" + std::to_string(zone) + ") " +
                          std::to_string(start) + " " + std::to_string(length))
            .locked(is_Fabric_Placed)
            .edit([=, &start, &length] { return edit_Zone(zone, start, length); });
    };
    // Switched off, the rows are kept as a negative number.
    Atomic<i16>& rows = StopAndRestart.NbRowToWait;
    const T_LineValue stops = {[&] { return rows >= 0; },
                               [&](i32 on) {
                                   const i32 nb = std::max(std::abs(i32{rows}), 1);
                                   rows = static_cast<i16>(on ? nb : -nb);
                               }};
    const i32 needles = Mc.NbNeedles;
    const u16 key = page.run({
        line_YesNo(TXT_PROGRAM_CENTRED, Sample.Centered).locked(is_Fabric_Placed),
        (Sample.Centered && articles
             ? line_Value(TXT_SHIFT_FROM_CENTRE, Sample.Offset_Center, -needles, needles).changed(store_Shift)
             : line_Value(TXT_PROGRAM_POSITION, Sample.Offset, 0, needles).shown(!Sample.Centered))
            .locked(is_Fabric_Placed),
        line_Value(TXT_STITCH_CORRECTION_ALL, Stitch.Offset_Stitch_Global, -99, 99),
        line_YesNo(TXT_STOP_AT_BREAK_POINTS, Sample.Option),
        line_Empty(),
        line_YesNo(TXT_INIT_BEFORE_EACH_PANEL, McState.Sec_McInit).changed(store),
        line_YesNo(TXT_CHECK_THIS_INIT, McState.Sec_McInit_Control).shown(McState.Sec_McInit).changed(store),
        line_Value(TXT_STITCH_RIGHT_ARTICLE, Stitch.Offset_R, -99, 99).shown(articles).changed(store),
        line_Value(TXT_STITCH_LEFT_ARTICLE, Stitch.Offset_L, -99, 99).shown(articles).changed(store),
        line_Cut(1, Sample.Cut_Start_1, Sample.Cut_Length_1),
        line_Cut(2, Sample.Cut_Start_2, Sample.Cut_Length_2),
        line_Empty(),
        line_YesNo(TXT_STOP_AND_RESTART, stops).changed(store),
        line_Value(TXT_ROWS_BEFORE_RESTART,
                   {[&] { return std::abs(i32{rows}); }, [&](i32 nb) { rows = static_cast<i16>(nb); }}, 1,
                   1000)
            .shown(rows >= 0)
            .changed(store),
    });
    if (rows >= 0 && declare_Component(YARN_KNOT_H1, YARN_SEC_H1, "IO", "IN", 24, 0)) *restart = 1;
    return key;
}

u16 hmi_Conf_Battery(u8* restart) {
    static T_SettingsPage page{MENU_BATTERY, update_Variables_Battery, CONFIGURATION};
    page.Restart = restart;
    const T_LineValue battery = {[] { return get_RunBattery_With() ? 2
                                             : get_Battery_With()  ? 1
                                                                   : 0; },
                                 [](i32 state) {
                                     set_Battery_With(state > 0);
                                     set_RunBattery_With(state == 2);
                                 }};
    return page.run(
        {line_Choice(TXT_BATTERY, battery, {TXT_NONE, TXT_BATTERY, TXT_BATTERY_WITH_RUN}).any_answer()});
}
