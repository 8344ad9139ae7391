// Calibration of the yarn guides at the ends of the needle bed: automatic, by keys, and by pushing them.
#include "Panel.h"
#include "carriage/Calibration.h"
#include "carriage/Rack.h"
#include "carriage/TakeDownPull.h"
#include "config/GuideMotors.h"
#include "devices/fabric/LoadUp.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/YarnTraps.h"
#include "machine/Machine_Fixture.h"

class GuideService : public Machine {
  protected:
    // The ends of the guide are those of the simulated machine.
    static void check_Ends(i32 guide, i32 tolerance) {
        const bool right = guide <= YG_All.Nb_R;
        EXPECT_NEAR(right ? 500 : -15500, YG[guide].Mot.Offset_R, tolerance) << YG[guide].Name;
        EXPECT_NEAR(right ? 15500 : -500, YG[guide].Mot.Offset_L, tolerance) << YG[guide].Name;
        i16 offset = 0;
        u16 num = 0;
        read_Components_ConfigFile(YG[guide].Mot.ID_St, "Const", IDP::Offset, &offset);
        read_Components_ConfigFile(YG[guide].Mot.ID_St, "Const", IDP::Num, &num);
        EXPECT_NEAR(780, num, 1);
        EXPECT_NEAR(right ? -1121 : -3747, offset, 4);
    }
};

TEST_F(GuideService, calibration_finds_the_ends_of_the_bed) {
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Mot.Offset_R = YG[i].Mot.Offset_L = 0;
    update_Variables_YarnGuides();
    EXPECT_EQ(KEY_ESC, hmi_Calibrate_YarnGuides());
    EXPECT_EQ(0, Config.Modified) << "a power cut would lose what was measured";
    for (i32 i = 1; i <= YG_All.Nb; i++) check_Ends(i, 5);
    knit("jersey");
    EXPECT_TRUE(wait(is_Idle, 600));
}

// Within seconds.
TEST_F(GuideService, switching_off_ends_the_calibration_and_keeps_the_old_ends) {
    const i16 before = YG[1].Mot.Offset_R = 570;
    update_Variables_YarnGuides();
    {
        const Sim_Access access;
        sim_After(100 * SECOND, [] { McState.Run = 0; });
    }
    const i64 start = clock_ms();
    hmi_Calibrate_YarnGuides();
    EXPECT_LT(clock_ms() - start, 125000);
    EXPECT_EQ(before, YG[1].Mot.Offset_R);
}

using GuideService_Cams = OnMachine<const char*, GuideService>;

TEST_P(GuideService_Cams, calibration_includes_cam_guides) {
    may_Notice = "moves without its cam guide";
    const std::vector<T_YG> before(YG, YG + YG_All.Nb + 1);
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Mot.Offset_R = YG[i].Mot.Offset_L = 0;
    update_Variables_YarnGuides();
    EXPECT_EQ(KEY_ESC, hmi_Calibrate_YarnGuides());
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        EXPECT_NEAR(before[size_t(i)].Mot.Offset_R, YG[i].Mot.Offset_R, 10) << YG[i].Name;
        EXPECT_NEAR(before[size_t(i)].Mot.Offset_L, YG[i].Mot.Offset_L, 10) << YG[i].Name;
    }
}
INSTANTIATE_TEST_SUITE_P(, GuideService_Cams,
                         testing::Values("weaving_guides", "older_weaving", "popup_guides", "ten_cams"));

// The place of one guide cannot be read: all guides keep their old ends.
using GuideService_Failed = OnMachine<const char*, GuideService>;
TEST_P(GuideService_Failed, a_failed_calibration_changes_nothing) {
    const std::vector<T_YG> before(YG, YG + YG_All.Nb + 1);
    sim_Panel("fail YG3_MOT 3 2 10");
    hmi_Calibrate_YarnGuides();
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        EXPECT_EQ(before[size_t(i)].Mot.Offset_R, YG[i].Mot.Offset_R) << YG[i].Name;
        EXPECT_EQ(before[size_t(i)].Mot.Offset_L, YG[i].Mot.Offset_L) << YG[i].Name;
    }
}
INSTANTIATE_TEST_SUITE_P(, GuideService_Failed, testing::Values("ten_cams"));

// The guide was pushed away by hand, or stepped back with the keys.
TEST_F(GuideService, the_ends_are_found_by_hand_and_by_keys) {
    ASSERT_EQ(0, init_YarnGuides_All(4));
    get_Keycode = press_Slowly;
    keys_Pressed = {KEY_F1,                          // the right end, by keys
                    KEY_F1, KEY_F2, KEY_F6, KEY_ESC, // 10 + 5 - 10 steps
                    KEY_OK, KEY_ESC};
    EXPECT_EQ(0, ctrl_Adjust_Offsets_YG_Mot(3));
    EXPECT_EQ(505, YG[3].Mot.Offset_R);
    EXPECT_EQ(15500, YG[3].Mot.Offset_L);
    keys_Pressed = {KEY_F1, KEY_F5, KEY_ESC, KEY_ESC}; // not taken
    EXPECT_EQ(0, ctrl_Adjust_Offsets_YG_Mot(3));
    EXPECT_EQ(505, YG[3].Mot.Offset_R);

    static i32 polls = 0;
    get_Keycode = []() -> u16 { // the question is open after a while: then it is pushed
        if (++polls == 20) sim_Panel("push YG3_MOT -5");
        return polls == 3 ? u16{KEY_F2} : polls == 40 ? u16{KEY_OK} : polls > 60 ? u16{KEY_ESC} : KEY_NONE;
    };
    EXPECT_EQ(0, ctrl_Adjust_Offsets_YG_Mot(3));
    check_Ends(3, 0);
    EXPECT_NEAR(YG[3].Mot.Pos, sim_Motor(YG[3].Mot.ID_St), 2);
}

struct T_Track {
    const char *Machine, *Program, *Left;
};
static void PrintTo(const T_Track& test, std::ostream* out) { *out << test.Machine << test.Left; }

// After a piece: its guide stands beside the fabric, and the left guide of the track goes to the right end of the bed.
using GuideService_Track = OnMachine<T_Track, GuideService>;
TEST_P(GuideService_Track, the_other_guide_makes_way_for_an_adjustment) {
    may_Notice = "moves without its cam guide"; // the adjusted one
    const i32 left = get_YG_Index(GetParam().Left);
    knit(GetParam().Program);
    ASSERT_TRUE(wait(is_Idle, 600));
    ASSERT_LT(100, pos_Needle(pos_actcnt_YG(3)));
    Screen.GoRoot = 0;
    get_Keycode = press_Slowly;
    keys_Pressed = {KEY_F1, KEY_ESC, KEY_ESC};
    EXPECT_EQ(0, ctrl_Adjust_Offsets_YG_Mot(left));
    EXPECT_NEAR(YG[3].Mot.Pos, sim_Motor(YG[3].Mot.ID_St), 2);
    for (i32 i = 1; i <= YG_All.Nb; i++) // the next run begins from there
        EXPECT_NEAR(pos_actcnt_YG(i), sim_Motor(YG[i].Mot.ID_St), 2) << YG[i].Name;
    get_Keycode = poll_Operator;
    knit_Loaded(1);
    EXPECT_TRUE(wait(is_Idle, 600));
}
INSTANTIATE_TEST_SUITE_P(, GuideService_Track,
                         testing::Values(T_Track{"", "intarsia", "3L"},
                                         T_Track{"weaving_guides", "woven", "3L"},
                                         T_Track{"weaving_guides", "woven", "C3L"}));

// Only a right guide weaves. Its cam guide is adjusted at the left end of the bed: both go there, each on its own track.
using GuideService_OneSide = OnMachine<const char*, GuideService>;
TEST_P(GuideService_OneSide, the_guides_of_both_tracks_make_way_for_a_cam_guide) {
    may_Notice = "moves without its cam guide";
    for (const char* name : {"3L", "4L"}) YG[get_YG_Index(name)].Type = YG[get_YG_Index(name)].Linked = 0;
    calc_YG_Partners();
    ASSERT_EQ(0, init_YarnGuides_All(4));
    sim_Panel("guide 3L 100");
    sim_Panel("guide 4L 100");
    get_Keycode = press_Slowly;
    keys_Pressed = {KEY_DOWN, KEY_F1, KEY_ESC, KEY_ESC};
    EXPECT_EQ(0, ctrl_Adjust_Offsets_YG_Mot(get_YG_Index("4R")));
}
INSTANTIATE_TEST_SUITE_P(, GuideService_OneSide, testing::Values("older_weaving"));

// The test page has moved it there, and its guide has stayed in the trap.
using GuideService_CamAlone = OnMachine<const char*, GuideService>;
TEST_P(GuideService_CamAlone, a_cam_guide_makes_way_without_its_guide) {
    ASSERT_EQ(0, init_YarnGuides_All(4));
    const i32 cam = get_YG_Index("C3L");
    sim_Panel("guide C3L 100");
    EXPECT_EQ(0, clear_Track(YG[cam].SameTrack));
    EXPECT_NEAR(YG[cam].Mot.Pos, sim_Motor(YG[cam].Mot.ID_St), 2);
}
INSTANTIATE_TEST_SUITE_P(, GuideService_CamAlone, testing::Values("weaving_guides"));

TEST_F(GuideService, the_other_guide_makes_way_on_the_test_page) {
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) {
        *value = 100;
        return 1;
    };
    Screen.GoRoot = 0;
    get_Keycode = press_Slowly;
    keys_Pressed = {'B', KEY_F1}; // guide 3L
    hmi_Test_Mot_YarnGuides();
    EXPECT_EQ(needle_Pos(100), sim_Motor(YG[11].Mot.ID_St));
    EXPECT_NEAR(YG[3].Mot.Pos, sim_Motor(YG[3].Mot.ID_St), 2);
}

// The places of the traps aren't known yet: the left guide would go to the right end of its rail.
TEST_F(GuideService, no_guide_moves_on_the_test_page_before_the_counter_is_adjusted) {
    Cnt.Adjusted = 0;
    YG[11].Mot.Pos = 0;
    const i32 place = sim_Motor(YG[11].Mot.ID_St);
    get_Keycode = press_Slowly;
    keys_Pressed = {'B', KEY_F6, KEY_F4, KEY_OK, KEY_F1, KEY_OK};
    hmi_Test_Mot_YarnGuides();
    EXPECT_EQ(u32{YG_MOT_PHASED}, YG[11].Mot.State);
    EXPECT_EQ(place, sim_Motor(YG[11].Mot.ID_St));
}

// With right and left end exchanged by mistake the guide would run the wrong way.
TEST_F(GuideService, exchanged_ends_are_refused) {
    ASSERT_EQ(0, init_YarnGuides_All(4));
    static i32 polls = 0;
    get_Keycode = []() -> u16 {
        if (++polls == 20) sim_Panel("push YG3_MOT 15600");
        return polls == 3 ? u16{KEY_F2} : polls == 40 ? u16{KEY_OK} : polls > 60 ? u16{KEY_ESC} : KEY_NONE;
    };
    EXPECT_EQ(-1, ctrl_Adjust_Offsets_YG_Mot(3));
    check_Ends(3, 0);
}

// The operator gives it up, or a board does not answer.
TEST_F(GuideService, an_incomplete_calibration_keeps_the_old_ends) {
    for (const char* fault : {"", "silent YG12_MOT 1 12", "fail YG12_MOT 3 2 10"}) {
        SCOPED_TRACE(fault);
        if (*fault) sim_Panel(fault);
        hmi_Calibrate_YarnGuides();
        sim_Panel("mend");
        for (i32 i = 1; i <= YG_All.Nb; i++) check_Ends(i, 5);
        EXPECT_EQ(0, init_YarnGuides_All(0));
        EXPECT_NEAR(YG[12].Mot.Pos, sim_Motor(YG[12].Mot.ID_St), 2);
    }
}

static std::string told; // all alarms shown so far
static u16 poll_Reader() {
    if (const std::string alarm = Screen.Alarm.Text; !alarm.empty() && told.find(alarm) == told.npos)
        told += alarm;
    return poll_Operator();
}

// During the phasing and during the measurement: an alarm tells the reason, and the old ends stay.
TEST_F(GuideService, an_emergency_stop_ends_the_calibration) {
    get_Keycode = poll_Reader;
    for (const i64 after : {3, 40, 150}) {
        SCOPED_TRACE(after);
        told.clear();
        {
            const Sim_Access access;
            sim_After(after * SECOND, [] { panel_Do("press STOP"); });
            sim_After((after + 3) * SECOND, [] { panel_Do("release STOP"); });
        }
        const i64 start = clock_ms();
        hmi_Calibrate_YarnGuides();
        EXPECT_LT(clock_ms() - start, (after + 5) * 1000);
        EXPECT_NE(told.npos, told.find("(48)")) << told;
        for (i32 i = 1; i <= YG_All.Nb; i++) check_Ends(i, 0);
        pause(5000);
    }
}

// Three stops of a guide get lost: without a repetition it would run to the end of its rail.
TEST_F(GuideService, a_lost_stop_is_sent_again) {
    sim_Panel("silent YG3_MOT 3 14");
    hmi_Calibrate_YarnGuides();
    for (i32 i = 1; i <= YG_All.Nb; i++) check_Ends(i, 5);
    EXPECT_EQ(1, YG_All.Mot_Init_Flags[1]);
}

// The board fails to watch the second edge of the sensor: the guide is stopped, and the old ends stay.
TEST_F(GuideService, a_watch_that_fails_stops_the_guide) {
    for (const char* fault :
         {"fail YGS_ADJUSTEMENT_SENSOR_FIRST 3 2", "silent YGS_ADJUSTEMENT_SENSOR_FIRST 1"})
        for (const i64 after : {4400, 5100, 5800}) {
            {
                const Sim_Access access;
                sim_After(after * MS, [=] { panel_Do(fault); });
            }
            hmi_Calibrate_YarnGuides();
            for (i32 i = 1; i <= YG_All.Nb; i++) check_Ends(i, 0);
        }
    EXPECT_EQ(0, init_YarnGuides_All(4));
}

using GuideService_Outputs = OnMachine<const char*, GuideService>;
TEST_P(GuideService_Outputs, a_silent_board_is_named) {
    get_Keycode = poll_Reader;
    sim_Panel("silent YG1_CMD_S1");
    EXPECT_EQ(KEY_ESC, hmi_Init_YarnGuides_All());
    EXPECT_NE(told.npos, told.find("(3)")) << told;
}
INSTANTIATE_TEST_SUITE_P(, GuideService_Outputs, testing::Values("solenoid_guides"));

// The guide does not follow the keys.
TEST_F(GuideService, steps_without_power_do_not_count) {
    ASSERT_EQ(0, init_YarnGuides_All(4));
    told.clear();
    get_Keycode = []() -> u16 {
        if (keys_Pressed.size() == 5) sim_Panel("press STOP");
        told += Screen.Alarm.Text;
        return press_Slowly();
    };
    keys_Pressed = {KEY_F1, KEY_F1, KEY_F2, KEY_OK, KEY_ESC, KEY_OK, KEY_ESC}; // 10 steps, and 5 that fail
    EXPECT_NE(0, ctrl_Adjust_Offsets_YG_Mot(3));
    EXPECT_EQ(510, YG[3].Mot.Offset_R);
    EXPECT_NE(told.npos, told.find("(48)")) << told;
}

// The emergency stop is pressed on a test page: the operator learns why the motor stands.
struct T_TestPage {
    const char *Machine, *name;
    u16 (*page)();
    const char* alarm;
};
static void PrintTo(const T_TestPage& test, std::ostream* out) { *out << test.name; }
using TestPages = OnMachine<T_TestPage>;
TEST_P(TestPages, tell_that_a_motor_stands) {
    told.clear();
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) {
        sim_Panel("press STOP");
        *value = 20;
        return 1;
    };
    keys_Pressed = {KEY_F1, KEY_OK, KEY_OK, KEY_ESC};
    get_Keycode = []() -> u16 {
        told += Screen.Alarm.Text;
        return press_Slowly();
    };
    GetParam().page();
    EXPECT_NE(told.npos, told.find(GetParam().alarm)) << told;
}
INSTANTIATE_TEST_SUITE_P(, TestPages,
                         testing::Values(T_TestPage{"", "racking", hmi_Test_Mot_Racking, "(20)"},
                                         T_TestPage{"", "take-down", hmi_Test_Mot_TkDw_Up, "(9)"},
                                         T_TestPage{"", "yarn picks", hmi_Test_Mot_YarnPick, "(9)"},
                                         T_TestPage{"", "guides", hmi_Test_Mot_YarnGuides, "(48)"},
                                         T_TestPage{"three_systems", "load-up", hmi_Test_Mot_LoadUp,
                                                    "(77)"}));
