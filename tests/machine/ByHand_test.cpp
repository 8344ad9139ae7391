// A motor fails while the operator drives it from a service page.
#include "carriage/Calibration.h"
#include "carriage/CarriageRepos.h"
#include "carriage/Rack.h"
#include "carriage/TakeDownPull.h"
#include "comm/BusLog.h"
#include "devices/fabric/LoadUp.h"
#include "devices/hmi_Manual.h"
#include "devices/yarn/IntarsiaBlow.h"
#include "machine/Machine_Fixture.h"
#include "screens/HMI_Dispatch.h"
#include "screens/InterfacesInternal.h"

// One case for both suites below: the page to open, the key that makes it drive Motor, and the
// text to look for in the alarm.
struct T_Driven {
    std::string Machine, Motor;
    u16 (*Page)();
    u16 Key;
    std::string Alarm; // part of the line
    // Joined with the motor's name into the panel command, as in "fail YPICK_MOT_L_H1". Only a
    // case that needs another fault has to give it.
    std::string Fault = "fail";
};
// GoogleTest finds this by argument-dependent lookup and shows the case in its messages this way.
// The fault is part of it because two cases share motor and key and would otherwise read alike.
void PrintTo(const T_Driven& driven, std::ostream* out) {
    *out << driven.Fault << ' ' << driven.Motor << " key " << driven.Key;
}

using ByHand = OnMachine<T_Driven>;
// The fault is set while a row is stopped in the middle of a run, so the page and the run share
// one alarm display. After mending and confirming, the same run must still finish its piece.
TEST_P(ByHand, an_alarm_names_the_motor_and_the_run_goes_on) {
    knit("stripes");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    stop_Row();
    sim_Panel(GetParam().Fault + " " + GetParam().Motor);
    keys_Pressed = {KEY_NONE, GetParam().Key};
    // One idle entry, the key and 48 more idle ones: the page keeps polling after the key, which
    // leaves the motor time to fail before the page ends.
    keys_Pressed.resize(50, KEY_NONE);
    get_Keycode = press_Slowly;
    GetParam().Page();
    // The key source is global. It has to be put back before the run goes on, or the rest of the
    // test would still read from the scripted keys.
    get_Keycode = poll_Operator;
    EXPECT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 10));
    EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find(GetParam().Alarm)) << Screen.Alarm.Text;
    // Mended before the alarm is confirmed and the run restarted, so that the fault is not met
    // again.
    sim_Panel("mend");
    // One confirmation may leave an alarm standing, so up to three are given. The loop ends early
    // once none is displayed.
    for (i32 i = 0; i < 3 && get_Nb_Alarms_Display() > 0; i++) {
        reset_AlarmConfirmation();
        pause(100);
    }
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}
// The first two cases press the same key for the same motor and differ in the fault alone: a motor
// that fails must give (53), a silent one (78).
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
    // Static because the lambda below captures nothing and could not reach an ordinary local
    // variable.
    static std::string told;
    // DirectFB reads DFBARGS when it is initialised, so this must come before init_Screen_DFB().
    // The dummy system needs no display.
    setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
    init_Screen_DFB();
    init_HMI_v0();
    sim_Panel("fail " + GetParam().Motor);
    keys_Pressed = {KEY_NONE, GetParam().Key};
    keys_Pressed.resize(50, KEY_NONE);
    // The alarm is looked at on each poll, while the page is still open. The last text that was
    // not empty is kept, even if the display is clear again when the page returns.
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

// The test pages of single motors, key by key. The operator always enters 30.
class MotorTests : public Machine {
  protected:
    void SetUp() override {
        // The machine is chosen before the base class sets up. If this fails, GoogleTest does not
        // run the body of the test.
        ASSERT_EQ(0, change_Machine("three_systems"));
        Machine::SetUp();
        get_Keycode = press_Slowly;
        get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) {
            *value = 30;
            return 1;
        };
    }
    // Opens the page, presses the keys, leaves it. Returns where the motor stands then.
    static i32 press(u16 (*page)(), u16 motor, std::deque<u16> keys) {
        keys_Pressed = std::move(keys);
        // EXPECT and not ASSERT, since ASSERT cannot be used in a function that returns a value.
        // Most key lists contain no KEY_ESC: the page must still end with it once they are used
        // up.
        EXPECT_EQ(KEY_ESC, page());
        return sim_Motor(motor);
    }
};

TEST_F(MotorTests, load_up_motors_follow_every_key) {
    // The motors keep their place from one opening of the page to the next, so the expected values
    // add up: 0 + 30, 30 + 30, 60 + 30.
    const u16 first = LoadUp.Mot[0].ID_Cmd, second = LoadUp.Mot[1].ID_Cmd;
    EXPECT_EQ(30, press(hmi_Test_Mot_LoadUp, first, {KEY_F1}));
    EXPECT_EQ(60, press(hmi_Test_Mot_LoadUp, first, {KEY_F2}));
    EXPECT_EQ(90, press(hmi_Test_Mot_LoadUp, first, {'1'})); // a line that is chosen moves as F2 does
    EXPECT_EQ(30, press(hmi_Test_Mot_LoadUp, second, {KEY_DOWN, KEY_F1}));
    // No KEY_DOWN is needed: the second line is still chosen from the opening before. The first
    // motor staying at 90 shows that F4 moved the second alone.
    EXPECT_EQ(0, press(hmi_Test_Mot_LoadUp, second, {KEY_F4, KEY_OK}));
    EXPECT_EQ(90, sim_Motor(first));

    BusLog bus;
    // Read once and dropped, so that the count below covers the two F6 presses alone: two motors,
    // each off and on, make 4 messages.
    bus.sent();
    press(hmi_Test_Mot_LoadUp, first, {KEY_F6, KEY_F6}); // torque of both motors off, and on again
    EXPECT_EQ(4u, bus.sent().size());
}

// ENTER on the second line sends that motor where F2 has sent the first.
TEST_F(MotorTests, both_load_up_motors_go_up_when_their_control_page_is_left) {
    const u16 first = LoadUp.Mot[0].ID_Cmd, second = LoadUp.Mot[1].ID_Cmd;
    static i32 lowest;
    get_Keycode = [] {
        // The lower of the two places at this moment, and the highest such value so far. With one
        // motor down and the other at 0 it stays 0, so it reaches Down_NbSteps only if both are
        // down together.
        lowest = std::max(lowest, std::min(sim_Motor(LoadUp.Mot[0].ID_Cmd), sim_Motor(LoadUp.Mot[1].ID_Cmd)));
        return press_Slowly();
    };
    EXPECT_EQ(0, press(hmi_Control_LoadUp_Mot, first, {KEY_F2, KEY_DOWN, KEY_ENTER}));
    EXPECT_EQ(LoadUp.Down_NbSteps, lowest);
    EXPECT_EQ(0, sim_Motor(second));
}

// The simulated machine notices when the bed is driven against its stop.
TEST_F(MotorTests, the_needle_bed_goes_no_further_than_it_can) {
    static bool back;
    // Answers with the limit that the page itself offers, so the test finds out whether these
    // limits keep the bed off its stop.
    get_Int_Value_FromHMI = [](i32, i32* value, i32 min, i32 max) {
        *value = back ? min : max;
        return 1;
    };
    Racking.Offset = 40;
    const i32 end = press(hmi_Test_Mot_Racking, RACK_MOT, {KEY_F1});
    EXPECT_GT(end, 0);
    // Asking for the maximum again at the far end must leave the bed there.
    EXPECT_EQ(end, press(hmi_Test_Mot_Racking, RACK_MOT, {KEY_F2}));
    back = true;
    EXPECT_EQ(-end, press(hmi_Test_Mot_Racking, RACK_MOT, {KEY_F2}));
    // F3 brings the bed to Racking.Offset, set to 40 above, and not to motor position 0.
    EXPECT_EQ(40, press(hmi_Test_Mot_Racking, RACK_MOT, {KEY_F3, KEY_NONE, KEY_ESC}));
}

// A foot that stayed down would run into the yarn guides, which the simulated machine would notice.
TEST_F(MotorTests, a_load_up_that_was_left_down_goes_up_before_the_carriage_moves) {
    const u16 motor = LoadUp.Mot[0].ID_Cmd;
    EXPECT_EQ(30, press(hmi_Test_Mot_LoadUp, motor, {KEY_UP, KEY_F1}));
    get_Keycode = poll_Operator;
    sim_Panel("operator on");
    hmi_Init_ActCnt();
    EXPECT_EQ(0, sim_Motor(motor));

    knit("stripes");
    ASSERT_TRUE(wait([=] { return sim_Motor(motor) == LoadUp.Down_NbSteps; }, 60));
    stop_Row();
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    // The end of the run leaves the foot down. Without this check the 0 after hmi_Car_Reposition()
    // would not show that the repositioning raised it.
    EXPECT_EQ(LoadUp.Down_NbSteps, sim_Motor(motor));
    sim_Panel("operator on");
    hmi_Car_Reposition();
    EXPECT_EQ(0, sim_Motor(motor));
}

TEST_F(MotorTests, a_yarn_guide_follows_every_key) {
    ASSERT_EQ(0, init_YarnGuides_All(4));
    const T_YG& guide = YG[2];
    const u16 motor = guide.Mot.ID_St;
    EXPECT_NEAR(needle_Pos(30), press(hmi_Test_Mot_YarnGuides, motor, {KEY_DOWN, KEY_F1}), 2);
    // F2 adds to the place reached before, 30 + 30 needles. The tolerance of 2 steps leaves room
    // for rounding.
    EXPECT_NEAR(needle_Pos(60), press(hmi_Test_Mot_YarnGuides, motor, {KEY_F2}), 2);
    EXPECT_NEAR(guide.Mot.Pos, press(hmi_Test_Mot_YarnGuides, motor, {KEY_F4}), 2);
    EXPECT_EQ(1, YG_All.Mot_Init_Flags[1]);
    press(hmi_Test_Mot_YarnGuides, motor, {KEY_F6}); // phased: its place is no longer known
    EXPECT_EQ(YG_MOT_PHASED, guide.Mot.State);
    EXPECT_EQ(1, YG_All.Mot_Init_Flags[0]);
    EXPECT_EQ(0, YG_All.Mot_Init_Flags[1]);
}

// Leaving the page switches off both blowers that were switched on there.
TEST_F(Machine, air_switched_on_by_hand_ends_with_its_page) {
    static i32 blew;
    keys_Pressed = {KEY_F1};
    get_Keycode = [] {
        // Read before the next key is fetched, so the last value dates from when the page was
        // still open. It is 1 only if both outputs are on.
        blew = sim_Output(INTARSIA_BLOW) & sim_Output(CLEAN);
        return press_Slowly();
    };
    hmi_Control_IntarsiaBlow();
    get_Keycode = poll_Operator;
    EXPECT_EQ(1, blew);
    EXPECT_EQ(0, sim_Output(INTARSIA_BLOW) | sim_Output(CLEAN));
}

class SolenoidsByHand : public OnMachine<const char*> {};
INSTANTIATE_TEST_SUITE_P(, SolenoidsByHand, testing::Values("solenoid_guides"));

TEST_P(SolenoidsByHand, the_carriage_leaves_a_guide_whose_output_was_left_on) {
    // The place as text, taken before the output goes on. The same text at the end means that the
    // carriage has not dragged the guide along.
    const std::string place = sim_Panel("guide 2R");
    keys_Pressed = {KEY_DOWN, KEY_F2};
    get_Keycode = press_Slowly;
    EXPECT_EQ(KEY_ESC, hmi_Control_YarnGuides());
    EXPECT_EQ(1, sim_Output(YG[2].Out_ID[0]));
    get_Keycode = poll_Operator;
    sim_Panel("operator on");
    hmi_Init_ActCnt();
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    EXPECT_EQ(place, sim_Panel("guide 2R"));
}

TEST_P(SolenoidsByHand, the_phasing_of_the_carriage_motor_switches_guides_off) {
    // Without KEY_DOWN the key acts on the first line, YG[1].
    keys_Pressed = {KEY_F2};
    get_Keycode = press_Slowly;
    EXPECT_EQ(KEY_ESC, hmi_Control_YarnGuides());
    EXPECT_EQ(1, sim_Output(YG[1].Out_ID[0]));
    keys_Pressed = {KEY_OK};
    hmi_Calibrate_CarResolver();
    EXPECT_EQ(0, sim_Output(YG[1].Out_ID[0]));
}

// The operator looks at the page, then stops rows at many places, and on the page switches every output the other way.
TEST_P(SolenoidsByHand, are_as_the_row_needs_them_before_it_goes_on) {
    // Twelve characters, six outputs from each of the two first numbers. This relies on the
    // numbers of a group following one another.
    const auto outputs = [] {
        std::string states;
        for (u16 first : {YG1_CMD_S1, YG1_CMD_S2})
            for (u16 i = 0; i < 6; i++) states += std::to_string(sim_Output(static_cast<u16>(first + i)));
        return states;
    };
    const auto open_Page = [](const std::deque<u16>& keys) {
        keys_Pressed = keys;
        get_Keycode = press_Slowly;
        u8 restart = 0;
        run_MenuPath("4-1-1", &restart);
        get_Keycode = poll_Operator;
    };
    knit("shared_track");
    i32 carried = 0;
    for (i32 i = 0; i < 40 && !is_Idle(); i++) {
        SCOPED_TRACE(i);
        pause(1700);
        if (is_Idle()) break;
        stop_Row();
        const std::string needed = outputs();
        // Counts the stops at which at least one output is on. The check after the loop demands
        // more than 5, or the test could pass without a guide ever being carried.
        carried += needed.find('1') != needed.npos;
        std::deque<u16> keys;
        for (char state : needed) {
            // The first round only walks down the list and must change nothing. Later rounds press
            // the opposite key on each line: "01" becomes F2, DOWN, F5, DOWN.
            if (i > 0) keys.push_back(state == '1' ? KEY_F5 : KEY_F2);
            keys.push_back(KEY_DOWN);
        }
        open_Page(keys);
        EXPECT_EQ(i == 0, needed == outputs());
        // Odd rounds first move the carriage with MAN and compare the outputs while it runs. Even
        // rounds go on with Auto directly.
        if (i % 2) {
            sim_Panel("press MAN");
            EXPECT_TRUE(wait([] { return sim_Carriage_Speed() != 0; }, 5));
            EXPECT_EQ(needed, outputs());
            sim_Panel("release MAN");
            ASSERT_TRUE(wait(stands, 5));
        }
        press_Auto();
    }
    EXPECT_GT(carried, 5);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    for (i32 i = 1; i <= YG_All.Nb; i++) EXPECT_EQ(YG[i].Name, sim_Trap_Yarn(YG[i].Trap.Num));
}
