// A trap unit opens the trap of a guide that has begun to knit. The supply fails in the rows before, and the run ends on
// battery before the trap has opened: it opens when the piece goes on.
#include "machine/Machine_Fixture.h"

class TrapsOnBattery : public Machine {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("three_systems"));
        Machine::SetUp();
        ALIM_FAULT_Ctrl = 1;
        set_RunBattery_With(1);
    }
};
TEST_F(TrapsOnBattery, open_when_the_piece_goes_on) {
    may_Notice = KNITTED_OFF;
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 3; }, 100));
    ASSERT_EQ("5R", sim_Trap_Yarn(5)); // the guide has just begun
    sim_Panel("supply fault");
    ASSERT_TRUE(wait(is_Idle, 100));
    ASSERT_EQ(1, get_SavedPanel_State());
    sim_Panel("supply ok");
    pause(7000);
    work_Run_End(RUN_KNIT);
    start(RUN_KNIT);
    press_Auto();
    EXPECT_TRUE(wait([] { return sim_Trap_Yarn(5).empty(); }, 20));
    EXPECT_TRUE(wait(is_Idle, 600));
}
