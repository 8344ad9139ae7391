// Sample programs knitted to their end, with what the boards were told.
#include "machine/Machine_Fixture.h"

using Knitting = Machine;

TEST_F(Knitting, a_program_to_its_end) {
    load("jersey");
    Work.Pieces_ToDo = 1;
    Work.Pieces_Done = 0;
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600)) << sim_Passes().size();
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(0, Work.Pieces_ToDo);
    EXPECT_EQ(104, Work.Nb_Pass);
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}
