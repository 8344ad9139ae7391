/*
 * Checks where guides wait beside the panels and the helpers that go with it. The fixture
 * describes a batch in the globals Package, Sample and Adapt; Prepare_GFs_Pos works out the places
 * from them and leaves them in Adapt.Park_Pos, with the room they take in Park_Width_Left and
 * Park_Width_Right. The last tests set further fields of Adapt and call the helpers for transition
 * guides, rows and bounds directly.
 */
#include "Fixture.h"
#include "program/ParkPos.h"
#include "records/Adapt.h"

// A batch of one panel, needles 101 to 200 of the bed. Guide 1 knits; 2, 3 and 9 only wait.
struct Park : Program {
    void SetUp() override {
        Program::SetUp();
        Package.Batch = 1;
        Package.Nb = 1;
        Sample.Centered = 0;
        // Needle n of the panel lies on bed needle 100 + n, so 1 to 100 become 101 to 200.
        Sample.Offset = 100;
        std::strcpy(Sample.Name, "batch.bma");
        Sample.Current = 1;
        T_SampleData& data = Sample.Data[1];
        data.NbNeedle_Max = data.Article1_Right = data.Dir19_Right = 100;
        data.Article1_Left = data.Dir19_Left = 1;
        for (i32 guide : {1, 2, 3, 9}) {
            data.YG[guide].Used = Adapt.Slot_Panel[1].YG_Used[guide] = 1;
            data.YG[guide].Second = Adapt.Slot_Panel[1].YG_List2[guide] = 0;
        }
        // This copies the panel as it stands, so the loop above must have filled it first.
        Adapt.New_Panel = Adapt.Slot_Panel[1];
        for (i32 i = 1; i <= 8; i++) Adapt.Right_YGs[i] = 1;
    }
    // Package and Adapt are globals and outlive the test, so batch and comb are switched off for
    // the tests that follow.
    void TearDown() override { Package.Batch = Adapt.Comb_Panel = 0; }
};

TEST_F(Park, GuidesWaitSideBySideOutward) {
    Adapt.Slot_Panel[1].YG_Used[1] = 1;
    for (i32 guide : {2, 3, 9})
        Adapt.Slot_Panel[1].YG_Used[guide] = 0; // another panel's, which the run begins with
    ASSERT_EQ(Prepare_GFs_Pos(), 0);
    EXPECT_EQ(Adapt.Park_Width_Right, 3 * 6);
    EXPECT_EQ(Adapt.Park_Width_Left, 6 + 4 * 12);
    // A guide that knits gets no waiting place, which -1 stands for.
    EXPECT_EQ(Adapt.Park_Pos[1], -1);
    // The busier side has one guide besides the carriage's own place: 10 + (1 + 2) * 6 needles.
    EXPECT_EQ(Adapt.Park_Pos[2], 101 - 28);
    // Guide 3 waits one step of 6 further out than guide 2: needle 67 beside 73. Guide 9 waits on
    // the other side, at 228.
    EXPECT_EQ(Adapt.Park_Pos[3], 101 - 34);
    EXPECT_EQ(Adapt.Park_Pos[9], 200 + 28);
    // The run goes through the panels and must put the current one back.
    EXPECT_EQ(Sample.Current, 1);
}

// There are no transitions, so no guide waits beside the panels.
TEST_F(Park, PanelsWithTheCombHaveTheWholeBed) {
    Adapt.Comb_Panel = 1;
    ASSERT_EQ(Prepare_GFs_Pos(), 0);
    EXPECT_EQ(Adapt.Park_Width_Right, 0);
    EXPECT_EQ(Adapt.Park_Width_Left, 0);
}

TEST_F(Park, PanelsThatAreNotKnittedMayBeTooWide) {
    Package.Nb = 2;
    Sample.Data[2].NbNeedle_Max = Sample.Data[2].Article1_Right = 700;
    // A cycle count of 0 means that the panel is not knitted. Its 700 needles must then neither
    // fail the run nor push guide 9 outwards; with a count of 1 the same width gives -1.
    Package.Panel[2].Cycle = 0;
    ASSERT_EQ(Prepare_GFs_Pos(), 0);
    EXPECT_LT(Adapt.Park_Pos[9], 300);
    Package.Panel[2].Cycle = 1;
    i32 status = 0;
    std::thread([&] { status = Prepare_GFs_Pos(); }).join(); // the operator only gets a message
    EXPECT_EQ(status, -1);
}

// The partner knits in another panel than the one that was read last.
TEST_F(Park, AGuideWaitsClearOfItsPartnerOnTheTrack) {
    // The two guides name each other, as they share one track.
    YG[9].SameTrack = 1;
    YG[1].SameTrack = 9;
    YG_All.Dist_SameTrack_Cnt = 200;
    for (i32 guide : {1, 2, 3, 9}) Adapt.Slot_Panel[1].YG_Used[guide] = 0;
    ASSERT_EQ(Prepare_GFs_Pos(), 0);
    EXPECT_GE(Adapt.Park_Pos[9], 200 + 20 + 50) << "it may knit anywhere";
    Sample.Data[1].YG[1].Last_Row = 1;
    // Once the partner has a last row, its last needle counts: 156 lies on bed needle 256, and 50
    // needles of distance make 306. Before that, the panel's right edge at 200 was the measure.
    Sample.Data[1].YG[1].Last_Needle = 156;
    ASSERT_EQ(Prepare_GFs_Pos(), 0);
    EXPECT_GE(Adapt.Park_Pos[9], 100 + 156 + 50);
}

TEST_F(Park, TransitionGuidesAreFoundInTheirRows) {
    Adapt.Param.Nb_Systems = 2;
    Adapt.Param.YGs[0] = 4;
    Adapt.Param.YGs[1] = 0;
    EXPECT_EQ(nb_Adapt_YGs(), 1);
    EXPECT_TRUE(is_An_Adapt_YGs(4) && !is_An_Adapt_YGs(5) && !is_An_Adapt_YGs(0));
    // The numbers count from 1: number 1 is YGs[0], number 2 is empty, and number 3 lies beyond
    // the two systems. An empty place holds 0, yet 0 must not pass as a guide.
    EXPECT_TRUE(is_Adapt_YG_Nb_Defined(1) && !is_Adapt_YG_Nb_Defined(2) && !is_Adapt_YG_Nb_Defined(3));
    Adapt.New_Slot = 1;
    Sample.Data[1].YG[2].First_Row = 9;
    Sample.Data[1].YG[3].First_Row = 4;
    Sample.Data[1].YG[5].First_Row = 2; // not in the panel
    // The result is the lowest first row above the argument, so feeding it back walks through the
    // rows: 4, then 9, then 0 for none left.
    EXPECT_EQ(Row_Min(0), 4);
    EXPECT_EQ(Row_Min(4), 9);
    EXPECT_EQ(Row_Min(9), 0);
}

TEST_F(Park, BoundsFollowTheOldPanelsZones) {
    Adapt.Limits_Current[1] = 300;
    Adapt.Old_Panel.Nb_Zones = 3;
    Adapt.Old_Panel.Zone[1] = {1, 20, 0};
    Adapt.Old_Panel.Zone[2] = {50, 60, 1};
    Adapt.Old_Panel.Zone[3] = {200, 300, 0};
    Correction_Limites_Current(5);
    // 26 lies 6 past the end of zone 1 at 20, and 204 lies 4 past the start of zone 3 at 200. Zone
    // 2, whose third value is 1, stays whole between them.
    EXPECT_EQ(Adapt.Limits_Current[0], 26);
    EXPECT_EQ(Adapt.Limits_Current[1], 204);
}
