// What the bus may do to a run.
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "machine/Machine_Fixture.h"

class Watch : public Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        knit("jersey", 3);
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    }
    static void to_Left() {
        ASSERT_TRUE(wait([] { return sim_Carriage_Speed() > 50; }, 30));
    }
};

// The bus may deliver frames twice: nothing happens twice.
TEST_F(Watch, every_frame_twice) {
    sim_Panel("twice all");
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(0, get_Nb_Alarms_Display());
}

// Asked to stop, the carriage still travels: whoever wants something of a board then leaves the run alone.
TEST_F(Watch, boards_are_asked_while_it_parks) {
    to_Left();
    ctrl_Run_Stop();
    ASSERT_FALSE(is_Idle());
    EXPECT_EQ(0, set_Out_General(CLEAN, 1));
    EXPECT_EQ(ANS_ERR_TIMEOUT, get_In_Static(CAR_END));
    EXPECT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}
