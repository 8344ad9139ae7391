// Yarn guides from their settings: names, traps, partners, positions, and which of them may knit.
#include "Guides.h"
#include "config/GuideMotors.h"
#include "program/ParkPos.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <gtest/gtest.h>
#include <thread>

static std::vector<std::string> names() {
    std::vector<std::string> list;
    for (i32 i = 1; i <= YG_All.Nb; i++) list.push_back(YG[i].Name);
    return list;
}
// Traps on the right count from 1, those on the left from 129, so the number alone tells the side.
static std::vector<i32> traps() {
    std::vector<i32> list;
    for (i32 i = 1; i <= YG_All.Nb; i++) list.push_back(YG[i].Trap.Num);
    return list;
}
using Numbers = std::vector<i32>;
using Names = std::vector<std::string>;

TEST(Guides, missing_settings_give_the_eight_guides_of_the_standard_machine) {
    Mc.DEZ_Type = MODEL_BASIC;
    set_Config("<Other/>\n");
    // The result reports the missing settings, yet the guides are set up and usable.
    EXPECT_NE(0, init_Variables_YarnGuides());
    EXPECT_EQ((Names{"1R", "2", "3", "4", "5", "6R", "1L", "6L"}), names());
    EXPECT_EQ((Numbers{1, 2, 3, 4, 5, 6, 129, 130}), traps());
    // Partners on one track name each other by number, 1 with 7 and 6 with 8; 0 means that a guide
    // has its track to itself.
    EXPECT_EQ(7, YG[1].SameTrack);
    EXPECT_EQ(8, YG[6].SameTrack);
    EXPECT_EQ(0, YG[2].SameTrack);
    EXPECT_EQ(0, YG_All.Nb_Motor);
    EXPECT_EQ(8, get_motor_to_yg_model(8)); // whatever rail it is called after
    // With the same 6 right and 2 left guides in program and machine, the numbers pass through
    // unchanged. The counts are set by hand because these guides have no motors.
    Sample.Data[Sample.Current].NbYG_Right = YG_All.Nb_Motor_R = 6;
    Sample.Data[Sample.Current].NbYG = 8;
    YG_All.Nb_Motor_L = 2;
    EXPECT_EQ(8, get_yg_model_to_motor(8));
    // Guides 7 and 8 share the outputs of 1 and 6.
    EXPECT_EQ(YG1_CMD_S1, YG[7].Out_ID[0]);
    EXPECT_EQ(YG6_CMD_S2, YG[8].Out_ID[1]);
    EXPECT_TRUE(YG[6].Right && !YG[7].Right);
}

TEST(Guides, motors_get_places_and_speeds_from_the_settings) {
    Mc.DEZ_Type = MODEL_ROTKAI_TRAPS;
    make_Guides(std::string(MOTORS) + "Offset_Std=\"-100\" Speed_2=\"70\"", 36, 18,
                {{3, "Type=\"3\" Name=\"\" Offset_10th_mm=\"25\" Offset_R=\"500\" Offset_L=\"15500\""},
                 {4, "YG_Linked=\"4\" Offset_10th_mm=\"-25\""},
                 {5, "YG_Linked=\"99\""},
                 {19, "Name=\"C1L\""}},
                "Selvedge_Next=\"0\" Disabled=\"3 2L 99\"");
    EXPECT_EQ(YG16_MOT, YG[16].Mot.ID_St);
    EXPECT_EQ(YG17_MOT, YG[17].Mot.ID_St);
    EXPECT_EQ(YG33_MOT, YG[33].Mot.ID_St);
    EXPECT_EQ(-66, YG_All.Offset_OnTrap); // follows the other one, with its sign
    EXPECT_EQ(30, YG_All.Mot.Speed_1);
    EXPECT_EQ(70, YG_All.Mot.Speed_2);
    // An empty name is replaced by the guide's number.
    EXPECT_STREQ("3", YG[3].Name);
    // 2.5 mm at 48 counts an inch are 4.7 counts. The fraction is dropped towards zero, so the
    // negative offset gives -4 and not -5.
    EXPECT_EQ(4, YG[3].Offset_10th_mm_Cnt);
    EXPECT_EQ(-4, YG[4].Offset_10th_mm_Cnt);
    EXPECT_EQ(0, YG[4].Linked); // a link to itself or to a missing guide is dropped
    EXPECT_EQ(0, YG[5].Linked);
    EXPECT_EQ(6, YG_All.Selvedge_Next);
    // C1L is left out of the count, which makes 18 on the right and 17 on the left.
    EXPECT_EQ(35, YG_All.Nb_Motor);
    EXPECT_EQ(18, YG_All.Nb_Motor_R);
    char list[50];
    Disabled_YG_List(list, sizeof list);
    // 2L is found by its name and listed as guide 20; 99 does not exist and disappears.
    EXPECT_STREQ("3 20", list);
    Disabled_YG_Name_List(list, sizeof list);
    EXPECT_STREQ("3 2L", list);

    // The two offsets are the motor steps at the first and the last needle: 15000 steps over 2460
    // counts, about 6.1 a count. Places outside the bed continue the same line.
    EXPECT_EQ(500, ActCnt_2_YGStep(1204, 3));
    EXPECT_EQ(15500, ActCnt_2_YGStep(3664, 3));
    EXPECT_EQ(-109, ActCnt_2_YGStep(1104, 3)); // 500 - 609.7, as a whole
    EXPECT_EQ(-609, ActCnt_2_YGStep_Rel(-100, 3));
    // Counts grow from right to left, so a right trap lies below the first position and a left one
    // above the last.
    EXPECT_EQ(1204 - cnt_of_mm(99), YG[1].Mot.Pos);
    EXPECT_EQ(3664 + cnt_of_mm(74), YG[20].Mot.Pos);
    exit_Variables_YarnGuides();
    EXPECT_EQ(nullptr, YG);
}

TEST(Guides, coupled_guides_share_a_trap) {
    Mc.DEZ_Type = MODEL_PELV_1;
    make_Guides(MOTORS, 8, 6, {{3, "YG_Linked=\"2\" Type=\"4\""}, {2, "YG_Linked=\"3\" Type=\"2\""}});
    // The pair takes one trap, so the guides behind it move up: guide 4 gets trap 3.
    EXPECT_EQ((Numbers{1, 2, 2, 3, 4, 5, 129, 130}), traps());
    ASSERT_NE(nullptr, YG[2].Mot.Weaving);
    EXPECT_EQ(-62, (*YG[2].Mot.Weaving)[0][0]); // the cam guide's, on the first half of its side
    EXPECT_EQ(-53, (*YG[3].Mot.Weaving)[1][0]);
    EXPECT_EQ(0, get_yg_came_offset_ActCnt(2)); // old bars
    // Guide 2 itself has type 2; the type of the set is that of its partner.
    EXPECT_EQ(4, get_YG_set_type(2));

    Mc.DEZ_Type = MODEL_PELV_2;
    make_Guides(MOTORS, 8, 4,
                {{1, "YG_Linked=\"2\" Type=\"6\""},
                 {2, "YG_Linked=\"1\" Type=\"7\""},
                 {5, "YG_Linked=\"6\" Type=\"2\""},
                 {6, "YG_Linked=\"5\" Type=\"8\""}});
    EXPECT_EQ((Numbers{1, 1, 2, 3, 129, 129, 130, 131}), traps());
    EXPECT_EQ(-cnt_of_mm(20), get_yg_came_offset_ActCnt(1));
    EXPECT_EQ(cnt_of_mm(-33), get_yg_came_offset_ActCnt(5));
    // The offset shows in the resting place of this pair: guide 6 stands 33 mm beside guide 5.
    // Guides 1 and 2 rest at the same place in spite of their 20 mm.
    EXPECT_EQ(YG[5].Mot.Pos + cnt_of_mm(-33), YG[6].Mot.Pos);
    EXPECT_EQ(YG[1].Mot.Pos, YG[2].Mot.Pos);
    i32 choices[9];
    fill_choices(choices, 6);
    EXPECT_EQ(0, choices[0]);
    EXPECT_EQ(545, choices[6]);
}

TEST(Guides, numbers_of_a_program_lead_to_the_guides_of_the_machine) {
    Mc.DEZ_Type = MODEL_ROTKAI_TRAPS;
    make_Guides(MOTORS, 12, 6, {{12, "Name=\"C5L\""}, {2, "Name=\"C2R\""}, {3, "Name=\"2R\""}});
    T_SampleData& data = Sample.Data[Sample.Current];
    data.NbYG_Right = 3; // of 5 on the machine: the second to the fourth
    data.NbYG = 8;
    // C2R is not counted, so the five right guides are 1, 3, 4, 5 and 6, and the program's three
    // are 3, 4 and 5. A negative number asks for the C guide of that place: -1 leads to C2R, the
    // neighbour of 2R.
    EXPECT_EQ(3, get_yg_model_to_motor(1));
    EXPECT_EQ(2, get_yg_model_to_motor(-1));
    // The left side follows directly on the program's three right guides, so 4 is 1L and 8 is 5L.
    EXPECT_EQ(7, get_yg_model_to_motor(4));
    EXPECT_EQ(12, get_yg_model_to_motor(-8));
    EXPECT_EQ(0, get_yg_model_to_motor(9));
    // The way back does not undo the way there: it counts the machine's five right guides, not the
    // program's three. Guide 3 is therefore 2, though program number 1 leads to it.
    EXPECT_EQ(-(5 + 5), get_motor_to_yg_model(12));
    EXPECT_EQ(2, get_motor_to_yg_model(3));
    EXPECT_EQ(5, get_yg_name_id(12));
    EXPECT_EQ(8, get_YG_Index("2L"));
    // A name that is not found gives the number of guides plus one, so callers have to compare
    // with the count and not with 0. Plain numbers are accepted too.
    EXPECT_EQ(13, get_YG_Index("7L"));
    EXPECT_EQ(12, get_YG_Index("12"));

    Sample.Data[1].YG[11].Used = 1; // the machine's number; the program has no guide 11
    Package.Batch = Package.Nb = 1;
    EXPECT_EQ(1, YG_Type_Check());
    Package.Batch = Package.Nb = 0;

    Mc.DEZ_Type = MODEL_PELV_2;
    make_Guides(MOTORS, 14, 8);
    YG[4].Type = GUIDE_POPUP;
    YG[5].Type = GUIDE_POPUP_CAM;
    // The second guide of the pair takes the name of the first with a C, and the right guides
    // behind it count one less. The left names stay. With plain types the same call restores the
    // row.
    rename_ygs(4, 5);
    EXPECT_EQ((Names{"1R", "2R", "3R", "4R", "C4R", "5R", "6R", "7R", "1L", "2L", "3L", "4L", "5L", "6L"}),
              names());
    YG[4].Type = YG[5].Type = GUIDE_PLAIN;
    rename_ygs(4, 5);
    EXPECT_EQ((Names{"1R", "2R", "3R", "4R", "5R", "6R", "7R", "8R", "1L", "2L", "3L", "4L", "5L", "6L"}),
              names());
}

TEST(Guides, start_where_they_were_left_and_return_to_their_traps) {
    Mc.DEZ_Type = MODEL_ROTKAI_TRAPS;
    make_Guides(MOTORS, 12, 6);
    YG[1].Pos_EndOfWork = 1400;
    YG[1].Pos_Saved = 900; // beyond its trap
    YG[7].Pos_EndOfWork = 3000;
    YG_All.Mot.State.Process = YG_MOT_READY;
    EXPECT_EQ(1400, pos_actcnt_YG(1));
    EXPECT_EQ(3000, pos_actcnt_YG(7));
    YG_All.Mot.State.Process = YG_MOT_SAVED;
    // The saved 900 lies beyond the trap and is replaced by the trap's own position.
    EXPECT_EQ(YG[1].Mot.Pos, pos_actcnt_YG(1));
    YG[7].Enabled = 0;
    // A disabled guide counts as being in its trap.
    EXPECT_EQ(YG[7].Mot.Pos, pos_actcnt_YG(7));

    T_CmdStruct& pass = CmdStruct[0];
    CmdManage.CALC_CurrentIndex = 0;
    pass.S[0].YG_Nb = pass.S[1].YG_Nb = 0;
    pass.DirIndexMask = 0x80;
    pass.Dir = -1;
    pass.pCarSpeed = nullptr;
    YG[2].ToTrap = YG[8].ToTrap = YG[9].ToTrap = 1;
    // A call takes one guide back, and just on the side that the carriage is heading for, here the
    // left. It enters the guide in the pass and lowers the speed, so the caller repeats it until
    // it gets nullptr.
    EXPECT_EQ(&YG[8], calc_YG_BackToTrap());
    EXPECT_EQ(YG[8].Mot.Pos, YG[8].Pos_First);
    EXPECT_EQ(8, pass.S[0].YG_List[0].YG);
    EXPECT_EQ(&Car_Speed.Trap, pass.pCarSpeed);
    EXPECT_EQ(&YG[9], calc_YG_BackToTrap());
    EXPECT_EQ(nullptr, calc_YG_BackToTrap());
    EXPECT_EQ(1, YG[2].ToTrap); // on the other side
    YG[9].ToTrap = 1;           // and knits again
    EXPECT_EQ(nullptr, calc_YG_BackToTrap());
    // The request is dropped without a move, and the state says that the guide stands on the left,
    // outside its trap.
    EXPECT_EQ(0, YG[9].ToTrap);
    EXPECT_EQ(YG_STOP_L, YG[9].State);
}

// The guides that knit last wait nearest to the fabric, and clear of a partner that still works on their track.
TEST(Guides, wait_beside_the_fabric_in_the_order_of_their_work) {
    Mc.DEZ_Type = MODEL_ROTKAI_TRAPS;
    make_Guides(MOTORS, 12, 6);
    T_SampleData& data = Sample.Data[Sample.Current];
    data.Dir19_Left = 100;
    data.Dir19_Right = 300;
    data.Comb_Pass = 10;
    for (i32 guide : {1, 2, 3, 9, 10}) {
        data.YG[guide].First_Row = 5;
        data.YG[guide].Last_Row = static_cast<u16>(20 + guide);
    }
    data.YG[10].Last_Row = 8; // before the comb
    data.YG[5].First_Row = 5; // the program does not tell its last row
    data.YG[9].Last_Needle = 150;
    data.YG[3].Last_Needle = 250;
    Comb.KeepOnNeedleBed = 1;
    calc_YG_WaitToTrap_Pos();
    // 100 mm in needles: 6000 / 127 = 47, as 127 / 5 is 25.4 mm to the inch.
    const i32 distance = 100 * 12 * 5 / 127;
    // Places go outwards from needle 100 in steps of 6. An unknown last row counts as the latest,
    // so guide 5 is first, then 2 with row 22 and 1 with row 21. Guide 3 ends in row 23 but stands
    // outermost, as its partner 9 works on.
    EXPECT_EQ(94, data.YG[5].Needle_Wait);
    EXPECT_EQ(88, data.YG[2].Needle_Wait);
    EXPECT_EQ(82, data.YG[1].Needle_Wait);
    EXPECT_EQ(76, data.YG[3].Needle_Wait); // 9 works on its track, far enough away
    EXPECT_EQ(306, data.YG[9].Needle_Wait);
    // A guide that is done before the comb gets no waiting place.
    EXPECT_EQ(0, data.YG[10].Needle_Wait);
    data.YG[3].Last_Needle = 290;
    data.YG[9].Last_Needle = 110;
    calc_YG_WaitToTrap_Pos();
    // Now the partner comes closer than the row of places allows: 110 - 47 = 63 lies outside 76.
    // Before, 150 - 47 = 103 left the 76 standing.
    EXPECT_EQ(110 - distance, data.YG[3].Needle_Wait);
    EXPECT_EQ(290 + distance, data.YG[9].Needle_Wait);
    data.YG[9].Last_Row = 0; // it may come to the edge of the fabric until the end
    calc_YG_WaitToTrap_Pos();
    EXPECT_EQ(100 - distance, data.YG[3].Needle_Wait);
    Comb.KeepOnNeedleBed = 0;
    calc_YG_WaitToTrap_Pos();
    // Without the comb on the bed the waiting place is the bare edge of the fabric, even for
    // guides without work.
    EXPECT_EQ(100, data.YG[6].Needle_Wait);
    EXPECT_EQ(300, data.YG[12].Needle_Wait);
}

TEST(Guides, a_disabled_guide_is_found_and_replaced) {
    Mc.DEZ_Type = MODEL_ROTKAI_TRAPS;
    make_Guides(MOTORS, 12, 6);
    EXPECT_FALSE(has_Disabled_YG());
    YG[3].Enabled = YG[5].Enabled = 0;
    PressOn.YG_List[0] = 1;
    PressOn.YG_List[1] = 5;
    PressOn.YG_List[2] = 2;
    PressOn.YG_Nb = 3;
    Adapt.Param.YGs[0] = 3;
    Adapt.Param.YGs[1] = 5;
    Adapt.Param.Nb_Systems = 2;
    for (i32 context : {1, 2, 7, 8, 11}) EXPECT_TRUE(has_Disabled_YG_in_context(context)) << context;
    for (i32 context : {0, 3, 4, 5, 6, 9, 10, 12})
        EXPECT_FALSE(has_Disabled_YG_in_context(context)) << context;
    // These contexts look at the guides that the program uses, so they find guide 3 once it is
    // marked as used.
    Sample.Data[Sample.Current].YG[3].Used = 1;
    for (i32 context : {0, 5, 6, 9}) EXPECT_TRUE(has_Disabled_YG_in_context(context)) << context;

    u8 set[YG_MAX] = {};
    set[3] = set[5] = 1;
    McState.Run = 0; // the message ends at once
    std::thread([&] { update_adapt_presson_ygs(set, true); }).join();
    // The guide is chosen at the time of the call: with 3 and 5 disabled it falls to guide 1, and
    // as soon as 5 is enabled the stored entry counts again.
    EXPECT_EQ(1, adapt_YG(0)); // the first that can
    EXPECT_EQ(0, adapt_YG(1));
    YG[5].Enabled = 1;
    EXPECT_EQ(5, adapt_YG(0));
    YG[5].Enabled = 0;
    // Guide 5 is taken out of the list and the next one moves up, so no gap is left among the
    // first YG_Nb entries.
    EXPECT_EQ(2, PressOn.YG_List[1]);
    EXPECT_EQ(2, PressOn.YG_Nb);

    EXPECT_FALSE(has_Disabled_YG_in_context(RUN_PRESSON_COMB));
    PressOnWithComb.Ravelling.YG = 5; // a press-on with the comb has guides of its own
    EXPECT_TRUE(has_Disabled_YG_in_context(RUN_PRESSON_COMB));
    EXPECT_FALSE(has_Disabled_YG_in_context(RUN_PRESSON));

    char text[30] = "1R 2R 3R 4R";
    // The whole text fits into 11 characters and stays. At 7 the cut falls into 3R, so it goes
    // back to the blank before it; the dots come on top of the limit and need room in the buffer.
    EXPECT_FALSE(add_etc_at_string(text, 11, sizeof text));
    EXPECT_TRUE(add_etc_at_string(text, 7, sizeof text));
    EXPECT_STREQ("1R 2R ...", text);
}
