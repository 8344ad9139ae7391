// A power cut in the middle of a row: at the next start the simulated machine stands as before, and its boards have
// lost their settings.
#include "carriage/CarriageRepos.h"
#include "machine/Machine_Fixture.h"
#include "machine/Seeds.h"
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

// No motor tells where a guide stands: the operator is asked to push it aside. Else a row would lack its yarn.
TEST_F(Cut, with_solenoid_guides) {
    const char* start = std::getenv("CUT");
    if (!start) GTEST_SKIP() << "the other test plays it";
    sim_Panel("operator on");
    for (i32 i = 0; i < 2 && !sim_Input(CAR_INIT); ++i) ctrl_Car_Reposition();
    sim_Panel("operator off");
    knit("transfer");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 8; }, 60));
    pause(100);
    if (*start == '1') _exit(0);
    ASSERT_TRUE(wait(is_Idle, 400));
}
TEST(Kept, a_guide_over_the_needles_is_pushed_aside_after_a_power_cut) {
    ASSERT_EQ(0, change_Machine("solenoid_guides"));
    for (const i32 start : {1, 2}) play_Seed("CUT", start, "Cut.with_solenoid_guides");
}
