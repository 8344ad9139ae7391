/*
 * Downloads the configuration to the simulated boards and checks what they receive, how failures
 * end and what the operator is told. The fixture reads the settings and opens the bus, then
 * init_Config_Slaves runs the stages and fills MotRamps, where 255 marks a ramp that has no number
 * on the boards. Single changes with update_Conf_OnSlave come after that download. Faults are
 * planted through sim_Panel and last until they are used up or mended.
 */
#include "config/Vocabulary.h"
#include "machine/Machine_Fixture.h"
#include "records/Machine.h"
#include <cstring>
#include <fstream>

using Download = OnTheBus;

// Whether a frame with that begin and end was sent; the number of the command is between them.
static bool in_BusLog(const std::string& begin, const std::string& end) {
    // The six characters skipped are two bytes, each a space and two hexadecimal digits.
    std::ifstream log("/var/log/bus.log");
    for (std::string line; std::getline(log, line);)
        if (line.find(begin) == 0 && line.substr(begin.size() + 6) == end) return true;
    return false;
}

TEST_F(Download, every_board_takes_the_whole_configuration) {
    EXPECT_EQ(0, init_Config_Slaves());
    const std::string state = sim_Panel("state");
    EXPECT_EQ(std::string::npos, state.find("(0 components")) << state;
    EXPECT_NE(std::string::npos, state.find("IO(")) << state;
    EXPECT_LT(MotRamps[CAR_MOT_RAMP_ERR], 7);
    EXPECT_NE(255, MotRamps[STITCH_MOT_RAMP]);
    EXPECT_EQ(255, MotRamps[LOAD_UP_MOT_RAMP]);
    // CAR_MOT (22) is number 0 of the motors (group 2, kind 5) on board IO, in two frames.
    EXPECT_TRUE(in_BusLog("> 17008018 45 81", " 00 16 00 00"));
}

TEST_F(Download, failures_end_the_stage) {
    sim_Panel("fail IO 4 2");
    EXPECT_EQ(-1, init_Config_Slaves_MinMaxID());
    // The stage can simply be run again once the board has stopped refusing.
    EXPECT_EQ(0, init_Config_Slaves_MinMaxID());
    sim_Panel("silent CAR_Back");
    const i64 start = clock_ms();
    EXPECT_EQ(-1, init_Config_Slaves_Gen());
    EXPECT_GE(clock_ms() - start, 4900);
    sim_Panel("mend");
    EXPECT_EQ(0, init_Config_Slaves());
    EXPECT_EQ(0, init_Config_Slaves()); // again after a restart of the application
}

TEST_F(Download, a_board_that_refuses_changes_is_reported_once) {
    ASSERT_EQ(0, init_Config_Slaves());
    get_Keycode = poll_Operator;
    sim_Panel("fail IO 5 4");
    // A refusal is not returned to the caller: each change gives 0, and the code is kept for
    // show_Refusal, which tells the three as one and then has nothing left.
    for (i32 i = 0; i < 3; i++) EXPECT_EQ(0, update_Conf_OnSlave(CAR_MOT, IDP::Vel_Num, 235));
    EXPECT_STREQ("", Screen.Alarm.Text); // shown only when the page is left
    EXPECT_TRUE(show_Refusal());
    EXPECT_NE(nullptr, strstr(Screen.Alarm.Text, " : 5")) << Screen.Alarm.Text;
    EXPECT_FALSE(show_Refusal());

    sim_Panel("silent IO");
    const i64 start = clock_ms();
    for (i32 i = 0; i < 30; i++) EXPECT_EQ(ANS_ERR_TIMEOUT, update_Conf_OnSlave(CAR_MOT, IDP::Vel_Num, 235));
    // Thirty calls in 7 s is about 233 ms each, so a silent board may not cost a full wait at
    // every change.
    EXPECT_LT(clock_ms() - start, 7000);
    sim_Panel("mend");
    sleep_ms(1000);
    EXPECT_EQ(0, update_Conf_OnSlave(CAR_MOT, IDP::Vel_Num, 235));
}

TEST_F(Download, settings_become_the_bytes_that_boards_take) {
    u8 value[2] = {};
    ASSERT_EQ(0, find_Path({{"Components", "CAR_MOT"}}));
    const i32 at = Config.CurrentPos;
    const struct {
        i32 parameter;
        const char* child;
        i32 bytes, value;
    } cases[] = {{IDP::Vel_Num, "Const", 2, 235},
                 {IDP::Vel_Num, "Conf", 0, 0},
                 {IDP::Invert, "Conf", 1, 0},
                 {IDP::ID_St_Init, "Conf", 2, CAR_INIT},
                 {IDP::Ramp_Init, "Conf", 1, CAR_MOT_RAMP_INIT},
                 {IDP::Spare_2, "Conf", 0, 0}};
    for (const auto& c : cases) {
        // Each case starts at CAR_MOT again, wherever the search before it ended.
        Config.CurrentPos = at;
        EXPECT_EQ(c.bytes, get_Conf_IDParam_Comp(value, c.parameter, c.child, "CAR_MOT")) << c.parameter;
        if (c.bytes) {
            // Two-byte values have the high byte first: 235 is 00 EB.
            EXPECT_EQ(c.value, c.bytes == 2 ? value[0] << 8 | value[1] : value[0]) << c.parameter;
        }
    }
}

TEST_F(Download, an_automatic_ramp_leaves_the_boards_none_to_choose) {
    Car_Speed.RampType = 2;
    ASSERT_EQ(0, init_Config_Slaves());
    EXPECT_EQ(6, MotRamps[CAR_MOT_RAMP_ERR]);
    // A second download must number the ramps afresh: without the automatic ones the error ramp
    // moves from 6 down to 3.
    Car_Speed.RampType = -1;
    ASSERT_EQ(0, init_Config_Slaves());
    EXPECT_EQ(255, MotRamps[CAR_MOT_RAMP_AUTO_1]);
    EXPECT_EQ(3, MotRamps[CAR_MOT_RAMP_ERR]);
}
