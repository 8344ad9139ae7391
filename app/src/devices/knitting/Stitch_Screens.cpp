// Pages of the stitch motors: corrections, configuration, test.
#include "Clock.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "devices/knitting/Stitch.h"
#include "gui/utf8.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Screen.h"
#include <algorithm>
#include <cstdio>

// Builds the operator pages of the stitch motors: referencing, corrections, configuration and
// motor test. The two settings pages bind their lines directly to fields of Stitch and hand them
// to a static page object that runs them; the test page hands over a list of motors and three key
// actions. Stitch.Mot holds four entries for each system, so index / 4 gives the system and index
// % 4 the bed and direction. The test actions command a motor at once and pass the status through
// check_Answer, which shows a failure and waits for the operator.
u16 hmi_Init_Stitch_All() {
    return hmi_Init_Device(MENU_STITCH, [] { return init_Stitch_All(1, 0); });
}

u16 ctrl_Const_Stitch_Corrections() {
    static T_SettingsPage page{MENU_STITCH, nullptr}; // each correction is stored with its motor
    std::vector<T_PageLine> lines;
    // Entry 5 gets the second of the four texts and system 2. The change handler copies i, because
    // the loop variable is gone by the time the page runs the handler.
    for (i32 i = 0; i < 4 * System.Nb; i++)
        lines.push_back(line_Value(TXT_STITCH_FRONT_RL + i % 4, Stitch.Mot[i].Offset, -2000, 2000)
                            .asked(TXT_NEW_STITCH_CORRECTION)
                            .param(i / 4 + 1)
                            .locked(while_Knitting, TXT_CARRIAGE_MOVES)
                            .changed([i] { stitch_Apply_Corrections(i); }));
    return page.run(lines);
}

u16 ctrl_Conf_Stitch(u8*) {
    static T_SettingsPage page{MENU_STITCH, update_Variables_Stitch, CONFIGURATION};
    // Step of the end positions. It is held at 1 or more because it also divides the bounds
    // further down.
    const i32 unit = std::max<i32>(Cnt.Half_Needle, 1);
    const bool end_of_course = Stitch.EndOfCourse_0;
    std::vector<T_PageLine> lines = {
        line_Value(TXT_STITCH_MOTORS_PER_BED, Stitch.Nb_Mot, 1, 2).locked(),
        line_Value(TXT_SPEED, Stitch.Vel, 500, 4000),
        line_Value(TXT_MOTOR_INIT_SPEED, Stitch.Vel_Init, 500, 4000),
        line_Value(TXT_START_STOP_SPEED, Stitch.Vel_StartStop, 500, 4000),
        line_Value(TXT_HIGHEST_CURRENT, Stitch.IDP_CurrMax, 1000, 2000),
        line_Value(TXT_LOWEST_MOTOR_POSITION, Stitch.Bound_Min, -2000, 2000).changed([] {
            // Drags the upper bound along, so that Min never exceeds Max: Min set to 500 with Max
            // at 300 gives Max 500. The pair also limits the stitch at the course end and the
            // input of the motor test.
            Stitch.Bound_Max = std::max(Stitch.Bound_Max, Stitch.Bound_Min);
        }),
        line_Value(TXT_HIGHEST_MOTOR_POSITION, Stitch.Bound_Max, 0, 2000).changed([] {
            // The same rule from the other side: the lower bound gives way.
            Stitch.Bound_Min = std::min(Stitch.Bound_Min, Stitch.Bound_Max);
        }),
        line_YesNo(TXT_END_MOVE, Stitch.EndOfCourse_0),
    };
    // Two lines for each of three systems. Missing systems get empty lines, so the line that
    // follows keeps its place: with two systems, i = 4 and 5 are empty.
    for (i32 i = 0; i < 6; i++) {
        if (i >= 2 * System.Nb) {
            lines.push_back(line_Empty());
            continue;
        }
        const i32 system = i / 2;
        // The range comes from the alignment pair of the system, divided by the unit that goes
        // along as the last argument.
        lines.push_back(line_Value(TXT_END_MOVE_LEFT + i % 2, Stitch.PosMvtTo_0[i],
                                   System.Align[2 * system] / unit, System.Align[2 * system + 1] / unit, unit)
                            .asked(TXT_END_MOVE_LEFT)
                            .param(system + 1)
                            .shown(end_of_course));
    }
    lines.push_back(line_Value(TXT_STITCH_AT_COURSE_END, Stitch.Offset, Stitch.Bound_Min, Stitch.Bound_Max)
                        .shown(end_of_course));
    return page.run(lines);
}

// True when the motor has carried out its command; else shows why not, and waits for the operator.
static bool check_Answer(i32 status, u16 component) {
    if (status == 0) return true;
    // Anything but a timeout becomes an alarm of the motor, with its sign turned: status -3 gives
    // alarm number 3.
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
    // Clearing the lowest bit turns entry 3 into 2 and leaves 2 as it is. The move below still
    // goes to the entry the operator chose.
    const u16 referenced = Stitch.Mot[Stitch.Nb_Mot == 1 ? index & ~1 : index].ID_St;
    i16 lost = 0;
    if (!check_Answer(init_Mot_Static(referenced, 1, &lost), referenced)) return;
    sleep_ms(50);
    const i32 status = move_Motor(component, 0, 0);
    // The lost steps are shown even when the move failed; only then is its status looked at.
    confirm_Lost_Steps(lost);
    check_Answer(status, component);
}

// `relative` goes on as the mode of the move: 0 drives to the value, 1 drives by it.
static void test_Move(i32 index, bool relative) {
    const u16 component = Stitch.Mot[index].ID_St;
    clear_Comment();
    i32 value = 0;
    if (!get_Int_Value_FromHMI(TXT_STITCH_VALUE, &value, Stitch.Bound_Min, Stitch.Bound_Max)) return;
    clear_Comment();
    check_Answer(move_Motor(component, value, relative), component);
}

static void list_Motors() {
    for (i32 i = 0; i < 4 * System.Nb; i++) {
        const u16 component = Stitch.Mot[i].ID_St;
        char line[TEXT_SIZE];
        utf8_sprintf(line, "%2d) %s %s %d %s", i + 1, menu_Text(get_Stitch_Mot_Side(component)).c_str(),
                     menu_Text(MENU_SYSTEM).c_str(), i / 4 + 1,
                     comment_Text(get_Stitch_Mot_Dir(component)).c_str());
        Menu_set_Line(i + 1, line);
        // A motor that the configuration lacks keeps its line, so line numbers and motor indexes
        // stay in step.
        Menu_enable(i + 1, component_exists(component));
    }
}

u16 hmi_Test_Mot_Stitch() {
    // Static, so the chosen line is kept from one call of the page to the next.
    static i32 Choice;
    return run_ListPage(MENU_STITCH, &Choice, 4 * System.Nb, list_Motors,
                        {{KEY_F1, FN_MOVE_TO, [](i32 motor) { test_Move(motor, false); }},
                         {KEY_F2, FN_MOVE_BY, [](i32 motor) { test_Move(motor, true); }},
                         {KEY_F4, FN_INITIALISE, test_Reference}});
}
