// A batch of panels on the machine, from its first to its last, without a hand.
#include "Machine_Fixture.h"
#include "Process.h"

// Where the next panel is narrower, needles are knitted off.
constexpr char KNITTED_OFF[] = "forms stitches without yarn";

TEST_F(Machine, KnitsTheBatchPanelAfterPanel) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    knit_Loaded(2);
    ASSERT_TRUE(wait(is_Idle, 4000));
    EXPECT_EQ(2, Work.Pieces_Done);
    EXPECT_EQ(2, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Panel[2].Done);
    EXPECT_EQ(4, Package.Panel[3].Done);
    EXPECT_EQ(1, Package.Current);
}

// The power goes while a panel is knitted: the panels before it are counted in the stored batch.
TEST_F(Machine, EachPanelOfABatchIsCountedForGood) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    knit_Loaded(2);
    for (i32 done : {1, 2, 3, 4, 5}) {
        const auto knitted = [] {
            return Package.Panel[1].Done + Package.Panel[2].Done + Package.Panel[3].Done;
        };
        ASSERT_TRUE(wait([&] { return knitted() == done && DEZ.Length > 0 && Work.Nb_Pass > 3; }, 1000));
        std::string text;
        run_Program({"tar", "-xOf", WORK_DIR "pullover.bma", "work.txt"}, nullptr, &text);
        i32 stored = 0;
        for (size_t at = 0; (at = text.find("done=", at) + 5) != text.npos + 5;)
            stored += std::atoi(&text[at]);
        EXPECT_EQ(done, stored);
    }
}

// The operator lets the machine stop after a panel, and goes on later; then after the whole batch.
TEST_F(Machine, BatchStopsWhereTheOperatorWantsAndGoesOn) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    knit_Loaded(5);
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(2, Package.Current);
    EXPECT_EQ(0, Work.Pieces_Done);

    start(RUN_KNIT);
    press_Auto();
    Work.Stop.fetch_or(STOP_BATCH);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, Package.Panel[1].Done);
    EXPECT_EQ(1, Package.Panel[2].Done);
    EXPECT_EQ(2, Package.Panel[3].Done);
    EXPECT_EQ(1, Package.Current);
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(4, Work.Pieces_ToDo);
}
