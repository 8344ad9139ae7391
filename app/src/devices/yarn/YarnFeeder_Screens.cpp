/*
 * Shows the operator's pages for yarn feeders: coupling with guides, tensions and offsets, then
 * calibration and a test of the length counter. The settings pages build their lines anew at each
 * call, edit the YF and YF_All records directly, and hand the page a function that writes the
 * settings back. The service pages talk to the boards through the _Static and _General functions
 * and must set up the board before anything else.
 */
#include "Clock.h"
#include "config/Vocabulary.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/McState.h"

// ---- Settings

static i32 write_Coupling() {
    // The coupling is edited in the feeder records, so the list that links guides and feeders and
    // the values derived from it are renewed before both groups of settings are written.
    update_YG_YF_list();
    calc_Variables_YarnFeeder();
    update_Variables_YarnGuides();
    return update_Variables_YarnFeeders();
}

static i32 couple(i32 f) {
    T_YF& feeder = YF[f];
    const i32 chosen = get_Yarn_Guide_FromHMI(TXT_YARN_FEEDER_NAMED, &feeder.YG, 0, 0, 0, 3, 0);
    i32 changes = chosen == 1;
    // Without a guide the yarn number goes back to 1. The yarn is asked for only after a guide has
    // been chosen anew.
    if (!feeder.YG) {
        feeder.YarnNum = 1;
    } else if (chosen == 1) {
        const i32 yarns[] = {TXT_YARN_1, TXT_YARN_2};
        // The choice counts from 0, YarnNum from 1: yarn 2 is preselected as entry 1 and stored as
        // 1 + 1.
        i32 yarn = feeder.YarnNum - 1;
        if (get_Choice_Value_FromHMI(TXT_YARN, &yarn, yarns, 2)) changes++, feeder.YarnNum = yarn + 1;
    }
    // Coupled follows from YG alone, so the two can't disagree after an edit.
    feeder.Coupled = feeder.YG != 0;
    return changes;
}

u16 ctrl_Const_YarnFeeder_Coupling() {
    if (is_Refused()) return KEY_ESC;
    static T_SettingsPage page{MENU_GUIDE_COUPLING, write_Coupling};
    std::vector<T_PageLine> lines;
    for (i32 f = 1; f <= YF_All.Nb; f++) {
        char yarn[TEXT_SIZE] = "";
        if (YF[f].YG > 0) get_TextComment(YF[f].YarnNum == 1 ? TXT_YARN_1 : TXT_YARN_2, yarn);
        // A coupled feeder shows the guide's name, a dash and the yarn, an uncoupled one "0". The
        // editor captures f by value, because it runs after the loop has moved on.
        lines.push_back(
            line_Text(TXT_YARN_FEEDER_NAMED, YF[f].YG > 0 ? YG[YF[f].YG].Name + std::string("-") + yarn : "0")
                .param(feeder_Label(f))
                .edit([f] { return couple(f); }));
    }
    return page.run(lines);
}

u16 ctrl_Const_YarnFeeder_Tension() {
    static T_SettingsPage page{MENU_TENSIONS, update_Variables_YarnFeeders};
    std::vector<T_PageLine> lines = {
        line_Value(TXT_STANDBY_TENSION, YF_All.StByTension, 1, 500),
        line_Text(TXT_WORK_TENSION, std::to_string(YF_All.WorkTension)), // always the back tension
        line_Value(TXT_BACK_TENSION, YF_All.BackTension, 1, 500)};
    // 0 is allowed here, unlike above: back_Tension then falls back on the general back tension.
    for (i32 f = 1; f <= YF_All.Nb; f++)
        lines.push_back(
            line_Value(TXT_FEEDER_BACK_TENSION, YF[f].BackTension, 0, 500).param(feeder_Label(f)));
    return page.run(lines);
}

u16 ctrl_Const_YarnFeeder_Offset() {
    static T_SettingsPage page{MENU_OFFSETS, update_Variables_YarnFeeders};
    // The two empty lines make the feeders start on the fourth line, as on the page of tensions.
    std::vector<T_PageLine> lines = {line_Value(TXT_GENERAL_TENSION_OFFSET, YF_All.OffsetTension, -20, 20),
                                     line_Empty(), line_Empty()};
    // Adds to the general offset, and OffsetTension_YF limits the sum: for a tension of 10, -8 and
    // -5 make -13, cut to -10, which leaves 0.
    for (i32 f = 1; f <= YF_All.Nb; f++)
        lines.push_back(
            line_Value(TXT_FEEDER_TENSION_OFFSET, YF[f].OffsetTension, -20, 20).param(feeder_Label(f)));
    return page.run(lines);
}

// ---- Service

static bool set_Up(i32 status) {
    if (status == 0) return true;
    get_Msg_Confirmation(TXT_INIT_FEEDERS, TXT_PRESS_OK, ASK_OK);
    return false;
}

u16 hmi_Calibrate_YarnFeeder() {
    // The status of this set-up with 0 feeders is ignored; only the one with the real number
    // decides whether calibration goes on.
    cmd_YF_Set_Conf_Static(YARN_FEEDER_1, 0);
    if (!set_Up(cmd_YF_Set_Conf_Static(YARN_FEEDER_1, YF_All.Nb))) return KEY_ESC;
    set_Up(set_YF_Calibrate_General(YARN_FEEDER_1, 1));
    sleep_ms(500);
    return KEY_ESC;
}

// F2 resets a feeder's length counter, F3 reads it after some seconds. Meanwhile the feeder has its knitting tension.
u16 hmi_Test_LFA() {
    if (!set_Up(cmd_YF_Set_Conf_Static(YARN_FEEDER_1, YF_All.Nb))) return KEY_ESC;
    sleep_ms(500);
    set_YF_Calibrate_General(YARN_FEEDER_1, 1);
    static i32 Choice;
    // Indexed by feeder number, so entry 0 stays unused and 12 feeders fit. seconds keeps the last
    // time entered as long as the page is open.
    i32 lengths[13] = {}, seconds = 0;
    const auto fill = [&] {
        char format[TEXT_SIZE], line[2 * TEXT_SIZE];
        get_TextComment(TXT_YARN_FEEDER, format);
        for (i32 f = 1; f <= YF_All.Nb; f++) {
            snprintf(line, sizeof line, "%2i) %s %s : %i", f, format, feeder_Label(f).c_str(), lengths[f]);
            Menu_set_Line(f, line);
        }
    };
    const auto with_Tension = [&](i32 line, const std::function<void(i32)>& act) {
        // List lines count from 0, feeders from 1. The tension is set before the mode that uses
        // it, both here and on the way back to standby, so the feeder doesn't switch to a slot
        // with an old value.
        const i32 f = line + 1;
        set_YF_Tension_General(f, YF_BACK, YF_All.BackTension, 1);
        set_YF_Mode_General(f, YF_BACK, 1);
        act(f);
        sleep_ms(2000);
        set_YF_Tension_General(f, YF_STANDBY, YF_All.StByTension, 1);
        set_YF_Mode_General(f, YF_STANDBY, 1);
    };
    const auto reset = [&](i32 line) { with_Tension(line, [](i32 f) { reset_YF_LFA_General(f); }); };
    const auto measure = [&](i32 line) {
        with_Tension(line, [&](i32 f) {
            get_Int_Value_FromHMI(TXT_TIME, &seconds, 1, 60);
            // Leaves only this inner function: with_Tension still puts the feeder back to standby.
            if (!seconds) return;
            // Waits in steps of a second so that it ends soon after McState.Run drops; the counter
            // is read in that case, too. F3 itself doesn't reset the counter.
            for (i32 i = 0; i < seconds && McState.Run; i++) sleep_ms(1000);
            read_YF_LFA_General(f, &lengths[f]);
        });
        fill();
    };
    run_ListPage(MENU_YARN_LENGTH, &Choice, YF_All.Nb, fill,
                 {{KEY_F2, FN_RESET, reset}, {KEY_F3, FN_STATE, measure}});
    return KEY_ESC;
}
