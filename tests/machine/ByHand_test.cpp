// A motor fails while the operator drives it from a service page.
#include "carriage/TakeDownPull.h"
#include "devices/hmi_Manual.h"
#include "devices/yarn/IntarsiaBlow.h"
#include "machine/Machine_Fixture.h"
#include "screens/InterfacesInternal.h"

struct T_Driven {
    std::string Machine, Motor;
    u16 (*Page)();
    u16 Key;
    std::string Alarm; // part of the line
    std::string Fault = "fail";
};
void PrintTo(const T_Driven& driven, std::ostream* out) {
    *out << driven.Fault << ' ' << driven.Motor << " key " << driven.Key;
}

using ByHand = OnMachine<T_Driven>;
TEST_P(ByHand, an_alarm_names_the_motor_and_the_run_goes_on) {
    knit("stripes");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    stop_Row();
    sim_Panel(GetParam().Fault + " " + GetParam().Motor);
    keys_Pressed = {KEY_NONE, GetParam().Key};
    keys_Pressed.resize(50, KEY_NONE);
    get_Keycode = press_Slowly;
    GetParam().Page();
    get_Keycode = poll_Operator;
    EXPECT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 10));
    EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find(GetParam().Alarm)) << Screen.Alarm.Text;
    sim_Panel("mend");
    for (i32 i = 0; i < 3 && get_Nb_Alarms_Display() > 0; i++) {
        reset_AlarmConfirmation();
        pause(100);
    }
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(
    All, ByHand,
    testing::Values(T_Driven{"three_systems", "LOAD_UP_MOT_CMD_0", hmi_Control_LoadUp_Mot, KEY_F2, "(53)"},
                    T_Driven{"three_systems", "LOAD_UP_MOT_CMD_0", hmi_Control_LoadUp_Mot, KEY_F2, "(78)",
                             "silent"},
                    T_Driven{"", "YPICK_MOT_L_H1", hmi_Control_YarnPick, KEY_F3, "(31)"},
                    T_Driven{"", "TKDW_UP_MOT", hmi_Control_TkDw_Up, KEY_F1, "TKDW_UP_MOT"}));

// Outside a run the page itself names the motor.
using ByHand_Idle = OnMachine<T_Driven>;
TEST_P(ByHand_Idle, the_page_names_the_motor) {
    static std::string told;
    setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
    init_Screen_DFB();
    init_HMI_v0();
    sim_Panel("fail " + GetParam().Motor);
    keys_Pressed = {KEY_NONE, GetParam().Key};
    keys_Pressed.resize(50, KEY_NONE);
    get_Keycode = [] {
        if (*Screen.Alarm.Text) told = Screen.Alarm.Text;
        return press_Slowly();
    };
    GetParam().Page();
    get_Keycode = poll_Operator;
    EXPECT_NE(std::string::npos, told.find(GetParam().Alarm)) << told;
}
INSTANTIATE_TEST_SUITE_P(All, ByHand_Idle,
                         testing::Values(T_Driven{"", "YPICK_MOT_L_H1", hmi_Control_YarnPick, KEY_F3, "128"},
                                         T_Driven{"", "TKDW_UP_MOT", hmi_Control_TkDw_Up, KEY_F1, "128"},
                                         T_Driven{"solenoid_guides", "YG1_CMD_S1", hmi_Control_YarnGuides,
                                                  KEY_F2, "128"}));

// Leaving the page switches off both blowers that were switched on there.
TEST_F(Machine, air_switched_on_by_hand_ends_with_its_page) {
    static i32 blew;
    keys_Pressed = {KEY_F1};
    get_Keycode = [] {
        blew = sim_Output(INTARSIA_BLOW) & sim_Output(CLEAN);
        return press_Slowly();
    };
    hmi_Control_IntarsiaBlow();
    get_Keycode = poll_Operator;
    EXPECT_EQ(1, blew);
    EXPECT_EQ(0, sim_Output(INTARSIA_BLOW) | sim_Output(CLEAN));
}
