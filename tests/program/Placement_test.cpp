/*
 * Checks how the needles of a program get their places on the bed of 616 needles, with up to two
 * zones of needles cut out. The cut zones live in the global Sample and affect single needles,
 * needle ranges and selection bits alike; calc_Sample_Offset then decides whether the rest fits
 * and sets Bed_Offset. The last test fills one pass in CmdStruct and checks how its selections are
 * looked up and copied, and when guides may leave their traps.
 */
#include "Fixture.h"
#include "devices/knitting/PassSel.h"
#include "program/Cut.h"
#include "program/Placement.h"
#include "records/Racking.h"
#include <array>

struct Placement : Program {
    T_SampleData& data = Sample.Data[0];
    void SetUp() override {
        Program::SetUp();
        std::strcpy(Sample.Name, "x.pms");
        data.NbNeedle_Max = 120;
        // The cuts count while this is 1; with 0 the needles map as if there were none.
        Work.Sample = 1;
    }
    // A zone is its first needle and a count: (10, 3) takes out 10, 11 and 12. Leaving out the
    // second pair clears the second zone.
    static void set_Cuts(i16 start_1, i16 length_1, i16 start_2 = 0, i16 length_2 = 0) {
        Sample.Cut_Start_1 = start_1;
        Sample.Cut_Length_1 = length_1;
        Sample.Cut_Start_2 = start_2;
        Sample.Cut_Length_2 = length_2;
    }
    static i32 place() { // the operator refuses every question
        i32 status = 0;
        std::thread([&] { status = calc_Sample_Offset(); }).join();
        return status;
    }
};

TEST_F(Placement, NeedlesMoveUpToTheCut) {
    data.Bed_Offset = 100;
    EXPECT_EQ(Needle_Model_2_Mac(13), 113);
    set_Cuts(10, 3);
    // Needles 10 to 12 are gone, so 13 moves up to 113 - 3 = 110. The cut needles get the place of
    // the first needle behind the zone.
    for (auto [needle, mac] : {std::pair(9, 109), std::pair(10, 110), std::pair(11, 110), std::pair(12, 110),
                               std::pair(13, 110), std::pair(14, 111)})
        EXPECT_EQ(Needle_Model_2_Mac(i16(needle)), mac) << needle;
    // Ranges count their first needle from 0, unlike the cut zones. First 10 with length 5 is
    // needles 11 to 15; 11 and 12 are cut, three remain, and the first of them, 13, moves up to
    // needle 10, which is 9 from 0. The range 9 with length 3 is exactly the zone and ends up
    // empty.
    for (auto [first, length, new_first, new_length] :
         {std::array<u16, 4>{7, 10, 7, 7}, {10, 5, 9, 3}, {20, 5, 17, 5}, {9, 3, 9, 0}}) {
        u16 f = first, l = length;
        Sel_Model_2_Mac(&f, &l);
        EXPECT_EQ(f, new_first) << first;
        EXPECT_EQ(l, new_length) << first;
    }
    EXPECT_EQ(get_Current_Sample_Nb_Needle_MAX(), 117);
    Work.Sample = 0; // press-on and the like knit all of them
    EXPECT_EQ(Needle_Model_2_Mac(13), 113);
}

TEST_F(Placement, CutZonesThatAreNotAllowedAreDropped) {
    set_Cuts(10, 3, 13, 2); // the second must begin behind the first
    // The call itself corrects the zones in Sample. The first zone ends with 12, so a second one
    // at 13 follows without a gap and is dropped, while the first stays.
    EXPECT_TRUE(is_cut_enabled());
    EXPECT_EQ(Sample.Cut_Start_1, 10);
    EXPECT_EQ(Sample.Cut_Start_2, 0);
    // A first zone of length 0 does not stand in the way of the second, which covers 14 and 15.
    set_Cuts(5, 0, 14, 2);
    EXPECT_TRUE(is_cut_enabled());
    EXPECT_TRUE(is_needle_2B_cut(15) && !is_needle_2B_cut(16) && !is_needle_2B_cut(0));
    data.MultiArticle = 1;
    EXPECT_FALSE(is_cut_enabled());
    data.MultiArticle = 0;
    set_Cuts(5, 1);
    Comb.With = 1;
    EXPECT_FALSE(is_cut_enabled());
}

TEST_F(Placement, SelectionsLoseTheCutNeedles) {
    // The lowest bit is the first needle, so the pattern selects 1, 3, 5, 6, 8, 9, 10, 15 and 16.
    // Without needles 3 and 4 the later bits move down two places: 5 takes bit 2, and 15 and 16
    // end up in bits 4 and 5 of the second byte.
    u8 pattern[] = {0b10110101, 0b11000011}, buffer[8];
    T_SelSet set, cut;
    set.NbNeedles = 16;
    set.NbBytes = 2;
    set.pData = pattern;
    set_Cuts(3, 2);
    EXPECT_EQ(convert_sel_cut(&set, &cut, buffer, sizeof buffer, 0), 1);
    EXPECT_EQ(cut.NbNeedles, 14);
    EXPECT_EQ(cut.NbBytes, 2u);
    EXPECT_EQ(buffer[0], 0b11101101);
    EXPECT_EQ(buffer[1], 0b00110000);
    // The whole zone lies before this selection, so its bits stay and its start moves from 10 to
    // 8.
    set.First = 10;
    EXPECT_EQ(convert_sel_cut(&set, &cut, buffer, sizeof buffer, 0), 1);
    EXPECT_EQ(cut.First, 8);
    set.First = 0;
    EXPECT_EQ(convert_sel_cut(&set, &cut, buffer, sizeof buffer, 1), 1); // places kept: the last two stay out
    EXPECT_EQ(cut.NbNeedles, 14);
    EXPECT_EQ(buffer[0], pattern[0]);
    EXPECT_EQ(buffer[1], 0b00000011);
    set_Cuts(1, 600); // all of it, and never more than the buffer holds
    convert_sel_cut(&set, &cut, buffer, 2, 1);
    EXPECT_EQ(cut.NbNeedles, 0);
    EXPECT_LE(cut.NbBytes, 2u);
}

TEST_F(Placement, AProgramIsPlacedOnTheBedIfItFits) {
    Sample.Centered = 1;
    EXPECT_EQ(place(), 0);
    EXPECT_EQ(data.Bed_Offset, (616 - 120) / 2);
    data.NbNeedle_Max = 616;
    EXPECT_EQ(place(), 0);
    EXPECT_EQ(data.Bed_Offset, 0);
    data.NbNeedle_Max = 617;
    EXPECT_EQ(place(), -1); // wider than the bed
    // One needle of the 617 is cut, and the remaining 616 just fit.
    set_Cuts(20, 1);
    data.Dir19_Left = 1;
    data.Dir19_Right = 617;
    data.YG_Second = 1;
    EXPECT_EQ(place(), 0);
    set_Cuts(1, 617); // nothing is left of it
    EXPECT_EQ(place(), -1);
    set_Cuts(0, 0);
    data.YG_Second = 0;
    data.NbNeedle_Max = 120;
    Sample.Centered = 0;
    // 496 + 120 = 616 is the last offset that fits. At 497 the refused question must also leave
    // the offset as it was.
    Sample.Offset = 496;
    EXPECT_EQ(place(), 0);
    EXPECT_EQ(data.Bed_Offset, 496);
    Sample.Offset = 497;
    EXPECT_EQ(place(), -1); // asks to centre it
    EXPECT_EQ(Sample.Offset, 497);

    data.YG_Second = 1; // its guides need room as well
    data.Dir19_Left = 1;
    data.Dir19_Right = 150;
    // Now the 150 needles that the guides need are the measure, and no longer the 120 that knit:
    // 466 + 150 = 616.
    Sample.Offset = 466;
    EXPECT_EQ(place(), 0);
    Sample.Offset = 467;
    EXPECT_EQ(place(), -1);
    data.WithComb = 1; // and the first needle falls on the comb's grid
    data.Sel.FirstRow_Offset = 5;
    Sample.Offset = 100;
    EXPECT_EQ(place(), 0);
    EXPECT_EQ((data.Bed_Offset + 5 - 1) % 4, 0);
    EXPECT_EQ(data.Bed_Offset, 100);
    // 103 + 5 - 1 = 107 is off the grid of four, so the program moves down to 100, where the sum
    // is 104.
    Sample.Offset = 103;
    EXPECT_EQ(place(), 0);
    EXPECT_EQ(data.Bed_Offset, 100);
    Comb.FirstNeedle = 616; // the program would hang beside the bed
    EXPECT_EQ(place(), -1);
    Sample.Name[0] = 0;
    EXPECT_EQ(place(), -1);
}

TEST_F(Placement, TheSelectionsOfAPassAreFound) {
    CmdManage.CALC_CurrentIndex = 1;
    T_CmdStruct& pass = CmdStruct[1];
    T_Selector selectors[32];
    Selector = selectors;
    selectors[2].SelCnt_Shift = 10;
    selectors[30].SelCnt_Shift = 40;
    pass.S[0].Sel_First = 5;
    pass.S[0].Sel_Last = 50;
    pass.S[1].Sel_First = 617;
    pass.pCmdSel[0] = {1, 4, 2, 15, 60, 5, 50}; // front, knit, left to right
    pass.pCmdSel[1] = {1, 5, 5, 1, 2, 1, 2};    // back, tuck, right to left
    EXPECT_EQ(Get_Selection_index_Status(0, 1, 0x80, 0), 0);
    EXPECT_EQ(Get_Selection_index_Status(0, 0, 0, 1), 1);
    EXPECT_EQ(Get_Selection_index_Status(0, 0, 0, 0), -1);
    // This system's range starts at 617, past the last needle of the bed, and no selection is
    // found for it.
    EXPECT_EQ(Get_Selection_index_Status(1, 1, 0, 0), -1);
    EXPECT_EQ(Get_Selection_Type(0), 3);
    EXPECT_EQ(Get_Selection_Type(1), 0);

    pass.Racking.Value = 103;
    T_CmdSel copy;
    ASSERT_TRUE(Get_Selection_Stock(&copy, 0, 1, 0x80, 1, 30, 1));
    EXPECT_EQ(copy.Num, 30);
    // The copy moves from selector 2 to selector 30, whose shifts differ by 40 - 10 = 30. A
    // further 2 goes onto First and Last_Mac alike, which makes 47 and 52.
    EXPECT_EQ(copy.First, 15 + 30 + 2);
    EXPECT_EQ(copy.Last_Mac, 52);

    pass.S[0].SystCams_F = pass.S[0].SystCams_B = 1;
    EXPECT_EQ(Report_Dir(1, 0), 2);
    pass.S[0].SystCams_F = 21;
    EXPECT_EQ(Report_Dir(1, 0), 11);
    // The array ends with this test, so the global pointer must not keep its address.
    Selector = nullptr;

    // Guides stay in their traps while the comb holds the fabric, and in punch passes.
    EXPECT_TRUE(yg_output_possible());
    data.WithComb = 3;
    Comb.State = 2;
    EXPECT_FALSE(yg_output_possible());
    Comb.State = 0;
    Mc.DEZ_Type = MODEL_VELKOR;
    pass.S[1].SystCams_B = 13;
    EXPECT_FALSE(yg_output_possible());
    Mc.DEZ_Type = MODEL_FOUR_CAMS;
    EXPECT_TRUE(yg_output_possible());
}
