// Weaving guides on the ways that the machine writes itself.
#include "machine/Machine_Fixture.h"

class Weaving : public Machine {
  protected:
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("weaving_guides"));
        Machine::SetUp();
    }
};

// The second panel is woven: its weaving guide leaves the trap on the way there.
TEST_F(Weaving, a_guide_comes_in_between_two_panels) {
    may_Notice = "forms stitches without yarn"; // needles are knitted off
    load_Batch("blanket");
    knit_Loaded(2);
    ASSERT_TRUE(wait([] { return Package.Synth_Panel && Package.Panel[1].Done == 1; }, 1000));
    EXPECT_EQ("3R", sim_Trap_Yarn(3));
    ASSERT_TRUE(wait([] { return !Package.Synth_Panel && Sample.Current == 2 && Work.Nb_Pass > 1; }, 1000));
    EXPECT_EQ("", sim_Trap_Yarn(3));
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
}
