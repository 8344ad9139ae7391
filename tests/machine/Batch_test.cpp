// A batch of panels on the machine, from its first to its last, without a hand.
#include "Machine_Fixture.h"

TEST_F(Machine, KnitsTheBatchPanelAfterPanel) {
    load_Batch("pullover");
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
    EXPECT_EQ(2, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Panel[2].Done);
    EXPECT_EQ(4, Package.Panel[3].Done);
    EXPECT_EQ(1, Package.Current);
}
