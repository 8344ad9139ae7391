// A power cut in the middle of a row: at the next start the simulated machine stands as before, and its boards have
// lost their settings.
#include "carriage/CarriageRepos.h"
#include "machine/Machine_Fixture.h"
#include "machine/Seeds.h"
#include "screens/HMI.h"
#include <regex>

// Places of carriage, guides and comb, the loops on the needles, and the yarns held by the traps.
static std::string places() {
    const std::string state = sim_Panel("state");
    std::string text = sim_Fabric();
    for (const char* part : {"needle [0-9]+", " 3R=[0-9]+", "comb: [0-9]+"}) {
        std::smatch found;
        std::regex_search(state, found, std::regex(part));
        text += " " + found.str();
    }
    for (i32 trap = 1; trap <= 8; trap++) text += " " + sim_Trap_Yarn(trap);
    return text;
}

using Cut = Machine;
TEST_F(Cut, in_a_row) {
    if (!std::getenv("CUT")) GTEST_SKIP() << "the other test plays it";
    knit("comb");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 40 && sim_Carriage() > 2000; }, 200));
    sim_Panel("cover open");
    ASSERT_TRUE(wait(stands, 5));
    pause(1000);
    write_File("/tmp/places", places());
    _exit(0);
}
TEST(Kept, everything_stands_where_it_was_before_the_power_cut) {
    play_Seed("CUT", 1, "Cut.in_a_row");
    EXPECT_EQ(read_File("/tmp/places"), places());
    EXPECT_EQ(0, sim_Carriage());
    EXPECT_EQ(0, sim_Motor(YG2_MOT));
    EXPECT_NE("", sim_Fabric());
}

static void bring_Carriage() { // to its place, where a run begins
    sim_Panel("operator on");
    for (i32 i = 0; i < 2 && !sim_Input(CAR_INIT); ++i) ctrl_Car_Reposition();
    sim_Panel("operator off");
}

// The power is cut in a row of a machine with solenoid guides. No motor tells where a guide stands: at the next start the
// operator is asked to push it aside. Else rows would lack its yarn.
enum : i32 { FIRST_ROWS = 1, AFTER_PRESS_ON, IN_SECOND_PANEL, YARNING, YARNING_ON_BATTERY, NEXT_START };
TEST_F(Cut, with_solenoid_guides) {
    const char* text = std::getenv("CUT");
    if (!text) GTEST_SKIP() << "the other test plays it";
    const i32 moment = std::atoi(text), begun = moment % 10;
    const bool batch = moment / 10 == IN_SECOND_PANEL;
    if (batch) may_Notice = " system ";
    bring_Carriage();
    batch ? load_Batch("waistcoat") : load("transfer");
    if (begun == AFTER_PRESS_ON) {
        start_Menu(RUN_PRESSON);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 400));
        work_Run_End(RUN_PRESSON);
    }
    const auto place = [] { return std::atoi(sim_Panel("guide 3R").c_str()); };
    if (begun == YARNING || begun == YARNING_ON_BATTERY) {
        start_Menu(RUN_YARNING);
        keep_Changes(); // as the main loop after each page
        press_Auto();
        ASSERT_TRUE(wait([=] { return place() > 300; }, 400));
        if (begun == YARNING) _exit(HasFailure());
        sim_Panel("supply fault");
        pause(1000);
        sim_Panel("supply warning"); // the battery is empty
        ASSERT_TRUE(wait([] { return !McState.Run; }, 70));
        pthread_join(thread_Calc, nullptr);
        update_ConfigFile();
        _exit(HasFailure());
    }
    knit_Loaded(1);
    // Only the second panel uses this guide.
    ASSERT_TRUE(wait([=] { return begun == IN_SECOND_PANEL ? place() > 200 : Work.Nb_Pass == 8; }, 2000));
    pause(100);
    if (begun != NEXT_START) _exit(HasFailure());
    if (batch) {
        EXPECT_LT(place(), 1) << "the operator was not asked to push it aside";
    }
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(1, Work.Pieces_Done);
}
class Kept_Guide : public testing::TestWithParam<i32> {};
TEST_P(Kept_Guide, over_the_needles_is_pushed_aside_after_a_power_cut) {
    ASSERT_EQ(0, change_Machine("solenoid_guides"));
    for (const i32 start : {GetParam(), i32{NEXT_START}})
        play_Seed("CUT", 10 * GetParam() + start, "Cut.with_solenoid_guides");
}
INSTANTIATE_TEST_SUITE_P(All, Kept_Guide,
                         testing::Values(FIRST_ROWS, AFTER_PRESS_ON, IN_SECOND_PANEL, YARNING,
                                         YARNING_ON_BATTERY));

// Its guides share tracks: the carriage would take the wrong one along.
TEST_F(Cut, after_a_batch) {
    if (!std::getenv("OFF")) GTEST_SKIP() << "the other test plays it";
    may_Notice = KNITTED_OFF + std::string("|which does not knit");
    bring_Carriage();
    load_Batch("tunic");
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 2000));
    work_Run_End(RUN_KNIT);
    EXPECT_EQ(1, Work.Pieces_Done);
}
TEST(Kept, solenoid_guides_are_found_where_the_run_before_has_left_them) {
    ASSERT_EQ(0, change_Machine("solenoid_guides"));
    for (const i32 start : {1, 2}) play_Seed("OFF", start, "Cut.after_a_batch");
}
