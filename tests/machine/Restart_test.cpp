// "Stop and restart": a spoiled piece is given up and knitted again.
#include "machine/Machine_Fixture.h"
#include "program/Placement.h"
#include "records/Fabric.h"
#include "screens/HMI_Stop.h"

class Restarts : public Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        may_Notice = KNITTED_OFF;
    }
    static void touch_Restart() { // in the stop window
        u16 key = KEY_STOP_FIRST + 1;
        Manage_Stop_Key(&key);
    }
    static bool is_Starting() { return Package.Synth_Panel; }
    static bool knits(i32 pass) { return !is_Starting() && Work.Nb_Pass >= pass; }
};

struct T_Spoiled {
    const char *Machine, *Work;
    bool Batch = false;
};
void PrintTo(const T_Spoiled& c, std::ostream* out) { *out << c.Machine << ' ' << c.Work; }

// A restart in each panel, in its first row and later. The panel begins again on its own needles, or on an empty bed
// if it uses the comb, and is counted once.
using Spoiled = OnMachine<T_Spoiled, Restarts>;
TEST_P(Spoiled, pieces_begin_again) {
    if (!YG_All.With_Motor && GetParam().Batch)
        may_Notice += "|which does not knit"; // a system takes guides aside
    GetParam().Batch ? load_Batch(GetParam().Work) : load(GetParam().Work);
    knit_Loaded(1);
    for (i16 panel = Package.Batch; panel <= (Package.Batch ? Package.Nb : 0); panel++)
        for (const i32 pass : {1, 18}) {
            SCOPED_TRACE(std::to_string(panel) + ", pass " + std::to_string(pass));
            ASSERT_TRUE(wait([=] { return Sample.Current == panel && knits(pass); }, 600));
            touch_Restart();
            ASSERT_TRUE(wait(is_Starting, 200));
            ASSERT_TRUE(wait([] { return !is_Starting(); }, 600));
            i32 first = 0, last = 0, first_2 = 0, last_2 = 0;
            calc_Bounds_MultiArticle_CurrentSample(&first, &last, &first_2, &last_2, panel);
            const std::string needles = range(first, last) + (first_2 ? " " + range(first_2, last_2) : "");
            EXPECT_EQ(Sample.Data[panel].WithComb ? "" : needles, sim_Fabric());
            EXPECT_EQ(panel, Sample.Current);
            EXPECT_EQ(0, Work.Stop);
        }
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Work.Pieces_Done);
    for (i32 i = 1; Package.Batch && i <= Package.Nb; i++) EXPECT_EQ(1, Package.Panel[i].Done);
}
INSTANTIATE_TEST_SUITE_P(
    All, Spoiled,
    testing::Values(T_Spoiled{"", "intarsia"}, T_Spoiled{"", "comb"}, T_Spoiled{"", "waistcoat", true},
                    T_Spoiled{"three_systems", "wrap", true}, T_Spoiled{"solenoid_guides", "stripes"},
                    T_Spoiled{"solenoid_guides", "tunic", true}, T_Spoiled{"solenoid_comb", "comb"},
                    T_Spoiled{"weaving_guides", "blanket", true},
                    T_Spoiled{"older_weaving", "blanket", true}));

static bool see_Knot() {
    sim_Panel("input YARN_KNOT_H1 1");
    pause(300);
    sim_Panel("input YARN_KNOT_H1 0");
    return (Work.Stop & STOP_AND_RESTART) != 0;
}

// A knot reaches the fabric some rows after its report. If that is in the next piece, the next piece is given up.
TEST_F(Restarts, when_a_knot_has_come) {
    knit("jersey", 2);
    ASSERT_TRUE(wait([] { return knits(20); }, 100));
    EXPECT_FALSE(see_Knot()); // switched off
    StopAndRestart.NbRowToWait = 30;
    EXPECT_TRUE(see_Knot());
    i32 pass = 0;
    ASSERT_TRUE(
        wait([&] { return is_Starting() || (pass = std::max<i32>(pass, Work.Nb_Pass), false); }, 200));
    EXPECT_NEAR(50, pass, 4);
    ASSERT_TRUE(wait([] { return knits(94); }, 600));
    EXPECT_EQ(0, Work.Pieces_Done);
    EXPECT_TRUE(see_Knot());
    ASSERT_TRUE(wait(is_Starting, 200));
    EXPECT_EQ(1, Work.Pieces_Done);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(2, Work.Pieces_Done);
}

// A second touch takes the restart back in time. Later the run can be stopped, wherever it is.
TEST_F(Restarts, can_be_taken_back_or_stopped) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return knits(20); }, 100));
    touch_Restart();
    touch_Restart();
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    for (const i32 later : {500, 3000, 5500, 8000, 20000}) {
        SCOPED_TRACE(later);
        work_Run_End(RUN_KNIT);
        knit_Loaded(1);
        ASSERT_TRUE(wait([] { return knits(20); }, 100));
        touch_Restart();
        pause(later);
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 20));
        EXPECT_EQ(0, Work.Pieces_Done);
        EXPECT_FALSE(is_Starting());
    }
}

// The last piece has just ended: a restart or stop asked for now must not affect the next run.
TEST_F(Restarts, come_too_late_for_the_last_piece) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Pieces_Done == 1; }, 600));
    pause(100);
    ASSERT_FALSE(is_Idle());
    touch_Restart();
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 20));
    EXPECT_EQ(0, Work.Stop);
}

// Two knots are reported before the first one reaches the fabric. Each of them spoils a piece.
TEST_F(Restarts, when_two_knots_have_come) {
    StopAndRestart.NbRowToWait = 95;
    PressOn.Interlock.NbCycles = 2;
    PressOn.Jersey.With = 0;
    knit("jersey");
    for (const i32 pass : {5, 90}) {
        ASSERT_TRUE(wait([=] { return knits(pass); }, 600));
        EXPECT_TRUE(see_Knot());
    }
    for (i32 starts = 0; starts < 2; starts++) {
        ASSERT_TRUE(wait(is_Starting, 600));
        ASSERT_TRUE(wait([] { return !is_Starting(); }, 600));
        EXPECT_EQ(0, Work.Pieces_Done);
    }
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Without guides to cast on, or without room for them beside the fabric, a new piece cannot begin. The operator's
// request is refused and the piece goes on; a knot ends the run, and the piece is not counted.
TEST_F(Restarts, need_guides_that_cast_on) {
    StopAndRestart.NbRowToWait = 10;
    knit("jersey", 2);
    ASSERT_TRUE(wait([] { return knits(10); }, 600));
    const i32 distance = std::exchange(YG_All.Selvedge_First, 300);
    touch_Restart();
    EXPECT_EQ(0, Work.Stop);
    YG_All.Selvedge_First = distance;
    PressOn.YG_Nb = 0;
    ASSERT_TRUE(wait([] { return knits(20); }, 600));
    touch_Restart();
    EXPECT_EQ(0, Work.Stop);
    ASSERT_TRUE(wait([] { return Work.Pieces_Done == 1 && knits(20); }, 600));
    EXPECT_TRUE(see_Knot());
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    work_Run_End(RUN_KNIT);
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

struct T_Unrepeatable {
    const char *Machine, *Work;
    i16 Distance; // from the fabric to the first guide, needles
};
void PrintTo(const T_Unrepeatable& c, std::ostream* out) { *out << c.Machine << ' ' << c.Work; }

// Two articles need three systems and pairs of guides, with room for one guide of each pair between the articles.
using Unrepeatable = OnMachine<T_Unrepeatable, Restarts>;
TEST_P(Unrepeatable, articles_are_not_given_up) {
    YG_All.Selvedge_First = GetParam().Distance;
    knit(GetParam().Work);
    ASSERT_TRUE(wait([] { return knits(13); }, 100));
    touch_Restart();
    EXPECT_EQ(0, Work.Stop);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(All, Unrepeatable,
                         testing::Values(T_Unrepeatable{"", "two_fronts", 10},
                                         T_Unrepeatable{"three_systems", "two_backs", 150}));

// Needles are cut out at both ends: neither the restart nor the transition to the next panel uses them.
TEST_F(Restarts, leave_out_cut_needles) {
    Comb.With = 0; // with a comb of type 1 no needles are cut
    load_Batch("waistcoat");
    Sample.Cut_Start_1 = 1;
    Sample.Cut_Length_1 = 15;
    Sample.Cut_Start_2 = 150;
    Sample.Cut_Length_2 = 30;
    knit_Loaded(1);
    for (const auto& [panel, needles] : {std::pair(1, "231..385"), std::pair(2, "242..375")}) {
        ASSERT_TRUE(wait([p = panel] { return Sample.Current == p && knits(18); }, 600));
        EXPECT_EQ(needles, sim_Fabric());
        touch_Restart();
        ASSERT_TRUE(wait(is_Starting, 200));
        ASSERT_TRUE(wait([] { return !is_Starting(); }, 600));
        EXPECT_EQ(needles, sim_Fabric());
    }
    ASSERT_TRUE(wait(is_Idle, 1000));
}

// A restart, then the transition to the next panel: guides that no panel needs stay in their traps.
TEST_F(Restarts, leave_other_guides_in_their_traps) {
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return knits(18); }, 600));
    touch_Restart();
    ASSERT_TRUE(wait(is_Starting, 200));
    ASSERT_TRUE(wait([] { return Sample.Current == 2 && knits(5); }, 1000));
    for (const i32 guide : {4, 6, 7, 8}) EXPECT_EQ(YG[guide].Mot.Pos, YG[guide].Pos_EndOfPass) << guide;
}
