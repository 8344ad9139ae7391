// Pages of the stitch motors: corrections, configuration, test.
#include "Clock.h"
#include "Log.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "devices/knitting/Stitch.h"
#include "gui/utf8.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Screen.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdio>

u16 hmi_Init_Stitch_All() {
    return hmi_Init_Device(23, [] { return init_Stitch_All(1, 0); });
}

u16 ctrl_Const_Stitch_Corrections() {
    static T_SettingsPage page{23, nullptr}; // each correction is stored with its motor
    std::vector<T_PageLine> lines;
    for (i32 i = 0; i < 4 * System.Nb; i++)
        lines.push_back(line_Value(151 + i % 4, Stitch.Mot[i].Offset, -2000, 2000)
                            .asked(463)
                            .param(i / 4 + 1)
                            .locked(while_Knitting, 177)
                            .changed([i] { stitch_Apply_Corrections(i); }));
    return page.run(lines);
}

u16 ctrl_Conf_Stitch(u8*) {
    static T_SettingsPage page{23, update_Variables_Stitch, CONFIGURATION};
    const i32 unit = std::max<i32>(Cnt.Half_Needle, 1);
    const bool end_of_course = Stitch.EndOfCourse_0;
    std::vector<T_PageLine> lines = {
        line_Value(116, Stitch.Nb_Mot, 1, 2).locked(),
        line_Value(228, Stitch.Vel, 500, 4000),
        line_Value(227, Stitch.Vel_Init, 500, 4000),
        line_Value(229, Stitch.Vel_StartStop, 500, 4000),
        line_Value(614, Stitch.IDP_CurrMax, 1000, 2000),
        line_Value(340, Stitch.Bound_Min, -2000, 2000).changed([] {
            Stitch.Bound_Max = std::max(Stitch.Bound_Max, Stitch.Bound_Min);
        }),
        line_Value(341, Stitch.Bound_Max, 0, 2000).changed([] {
            Stitch.Bound_Min = std::min(Stitch.Bound_Min, Stitch.Bound_Max);
        }),
        line_YesNo(257, Stitch.EndOfCourse_0),
    };
    for (i32 i = 0; i < 6; i++) {
        if (i >= 2 * System.Nb) {
            lines.push_back(line_Empty());
            continue;
        }
        const i32 system = i / 2;
        lines.push_back(line_Value(258 + i % 2, Stitch.PosMvtTo_0[i], System.Align[2 * system] / unit,
                                   System.Align[2 * system + 1] / unit, unit)
                            .asked(258)
                            .param(system + 1)
                            .shown(end_of_course));
    }
    lines.push_back(line_Value(274, Stitch.Offset, Stitch.Bound_Min, Stitch.Bound_Max).shown(end_of_course));
    return page.run(lines);
}

// True when the motor has carried out its command; else shows why not, and waits for the operator.
static bool check_Answer(i32 status, u16 component) {
    if (status == 0) return true;
    if (show_Timeout(status, boards_of(component)) != ANS_ERR_TIMEOUT)
        disp_Alarm_Stitch(component, static_cast<u8>(-status));
    confirm_Alarm();
    return false;
}
static i32 move_Motor(u16 component, i32 target, u8 mode) {
    return move_Mot_Static(component, static_cast<i16>(target), static_cast<i16>(Stitch.Vel), STITCH_MOT_RAMP,
                           mode);
}

// References the motor, then moves it to 0. With one motor per bed the entry of direction RL is referenced.
static void test_Reference(i32 index) {
    const u16 component = Stitch.Mot[index].ID_St;
    const u16 referenced = Stitch.Mot[Stitch.Nb_Mot == 1 ? index & ~1 : index].ID_St;
    i16 lost = 0;
    if (!check_Answer(init_Mot_Static(referenced, 1, &lost), referenced)) return;
    sleep_ms(50);
    const i32 status = move_Motor(component, 0, 0);
    confirm_Lost_Steps(lost);
    check_Answer(status, component);
}

static void test_Move(i32 index, bool relative) {
    const u16 component = Stitch.Mot[index].ID_St;
    clear_Comment();
    i32 value = 0;
    if (!get_Int_Value_FromHMI(536, &value, Stitch.Bound_Min, Stitch.Bound_Max)) return;
    clear_Comment();
    check_Answer(move_Motor(component, value, relative), component);
}

static void list_Motors() {
    for (i32 i = 0; i < 4 * System.Nb; i++) {
        const u16 component = Stitch.Mot[i].ID_St;
        char line[TEXT_SIZE];
        utf8_sprintf(line, "%2d) %s %s %d %s", i + 1, menu_Text(get_Stitch_Mot_Side(component)).c_str(),
                     menu_Text(74).c_str(), i / 4 + 1, comment_Text(get_Stitch_Mot_Dir(component)).c_str());
        Menu_set_Line(i + 1, line);
        Menu_enable(i + 1, component_exists(component));
    }
}

u16 hmi_Test_Mot_Stitch() {
    static i32 Choice;
    return run_ListPage(23, &Choice, 4 * System.Nb, list_Motors,
                        {{KEY_F1, 15, [](i32 motor) { test_Move(motor, false); }},
                         {KEY_F2, 16, [](i32 motor) { test_Move(motor, true); }},
                         {KEY_F4, 18, test_Reference}});
}
