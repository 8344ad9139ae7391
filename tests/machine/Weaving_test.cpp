// Weaving guides in the passes that the machine generates itself.
#include "machine/Machine_Fixture.h"
#include "program/Guides.h"
#include "program/Save.h"
#include "program/Tracks.h"

class Weaving : public Machine {
  protected:
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("weaving_guides"));
        Machine::SetUp();
    }
};

// The second panel is woven: its weaving guide leaves the trap in the transition.
TEST_F(Weaving, a_guide_comes_in_between_two_panels) {
    may_Notice = KNITTED_OFF;
    load_Batch("blanket");
    knit_Loaded(2);
    ASSERT_TRUE(wait([] { return Package.Synth_Panel && Package.Panel[1].Done == 1; }, 1000));
    EXPECT_EQ("3R", sim_Trap_Yarn(3));
    ASSERT_TRUE(wait([] { return !Package.Synth_Panel && Sample.Current == 2 && Work.Nb_Pass > 1; }, 1000));
    EXPECT_EQ("", sim_Trap_Yarn(3));
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
}

// The first panel counts the weaving guide that the second one has left beside it as its own. A batch that doesn't fit
// the machine would be closed by the page of the guides' types.
TEST_F(Weaving, a_batch_fits_the_machine_after_its_run) {
    may_Notice = KNITTED_OFF;
    load_Batch("blanket");
    Package.Panel[3].Counter = Package.Panel[3].Cycle = 0;
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_TRUE(Sample.Data[1].YG[3].Used);
    EXPECT_EQ(1, YG_Type_Check());
}

// Also with jersey between the panels. Guides that a panel needs are beside the fabric afterwards.
TEST_F(Weaving, guides_keep_apart_between_panels) {
    may_Notice = KNITTED_OFF;
    load_Batch("blanket");
    Adapt.Param.With_Jersey = 1;
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
}

// An automatic start is stopped while it moves guides. The next one continues from where they stand.
TEST_F(Weaving, guides_of_a_stopped_start) {
    may_Notice = KNITTED_OFF;
    knit("woven");
    ASSERT_TRUE(wait(is_Idle, 600));
    close_DEZ_File(0);
    load("two_backs");
    start_Menu(RUN_AUTOSTART_7);
    press_Auto();
    pause(3000);
    stop_Row();
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    work_Run_End(RUN_AUTOSTART_7);
    start_Menu(RUN_AUTOSTART_7);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 900));
    work_Run_End(RUN_AUTOSTART_7);
}

// A wider piece is pressed on after a woven one: the weaving guide and its cam guide make way.
TEST_F(Weaving, guides_make_way_for_a_press_on) {
    knit("woven");
    ASSERT_TRUE(wait(is_Idle, 600));
    close_DEZ_File(0);
    PressOn.SampleBased = 0;
    PressOn.FirstNeedle = 101;
    PressOn.LastNeedle = 500;
    start_Menu(RUN_PRESSON);
    EXPECT_LT(pos_Needle(pos_actcnt_YG(3)), 101);
    EXPECT_EQ(get_yg_came_offset_ActCnt(3), pos_actcnt_YG(4) - pos_actcnt_YG(3));
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600));
    work_Run_End(RUN_PRESSON);
}
