// Settings of the racking motor and of the needle selectors.
#include "Fixture.h"
#include "carriage/Rack.h"
#include "config/NeedleBed.h"
#include "config/Vocabulary.h"
#include "devices/knitting/Selections.h"
#include "records/Bus.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/YarnGuides.h"

// Fills the records that the init functions take from memory, so it has to run before them.
static void prepare_Machine(u16 gauge, i32 systems, u8 guideMotors) {
    Mc.Gauge = gauge;
    Mc.NbNeedles = 616;
    Cnt.Per_Needle = 4;
    System.Nb = systems;
    YG_All.With_Motor = guideMotors;
}

static const std::string MOTOR =
    "<Components>\n  <RACK_MOT>\n    <Conf Vel=\"4000\"/>\n  </RACK_MOT>\n</Components>\n";

// The steps of a half needle depend on the gauge alone, while the greatest racking also depends on
// the guides: gauge 12 allows 39 half needles with guide motors and 28 without. The position for
// 104 fits a quarter of the steps plus the offset of -7: 1354 / 4 is 338, which gives 331, and
// 2322 / 4 is 580, which gives 573.
TEST(BedSettings, MotorStepsFollowTheGauge) {
    const struct {
        u16 gauge;
        u8 guideMotors;
        i32 steps, halfNeedles;
        i16 at104;
    } cases[] = {{12, 1, 1354, 39, 331}, {7, 1, 2322, 23, 573}, {12, 0, 1354, 28, 331}};
    for (const auto& c : cases) {
        prepare_Machine(c.gauge, 2, c.guideMotors);
        set_Config(MOTOR + "<Racking>\n  <Conf Front=\"1\"/>\n  <Const Offset=\"-7\"/>\n</Racking>\n");
        init_Variables_Racking();
        EXPECT_EQ(c.steps, Racking.Steps_HalfNeedle);
        EXPECT_EQ(c.halfNeedles, Racking.Pos_Max_HalfNeedle);
        EXPECT_EQ(c.gauge, Racking.StopOn_NbHalfNeedle);
        EXPECT_EQ(c.at104, rack_MotPos(104));
        EXPECT_EQ(4000, Racking.Vel);
        EXPECT_EQ(SEL_COUNT_B, Cnt.ID_Cnt); // the bed that stands still counts
    }
}

// Older machines keep the settings of the racking check with the motor.
TEST(BedSettings, OldSettingsOfTheRackingCheckMove) {
    // Offset belongs to the racking and has to stay in this section when the Checking_ attributes
    // leave it.
    const char* const OLD =
        "<Racking>\n  <Const Offset=\"3\" Enable=\"1\" Checking_Offset=\"12\" Checking_Den=\"2\" "
        "Checking_Num=\"3\" Checking_Hysteresis_LR=\"4\" Checking_Hysteresis_RL=\"5\"/>\n"
        "</Racking>\n";
    prepare_Machine(12, 2, 1);
    set_Config("<NeedleBed>\n  <Conf Gauge=\"12\"/>\n</NeedleBed>\n" + MOTOR + OLD);
    for (i32 start = 0; start < 2; start++) { // at the second start they have been moved already
        // In the second round the Racking section has lost these attributes, and their absence
        // must not reset the values.
        init_Variables_NeedleBed();
        init_Variables_Racking();
        EXPECT_EQ(1, Racking.Check_Enable);
        EXPECT_EQ(12, Racking.Checking_Offset);
        EXPECT_EQ(2, Racking.Checking_Den);
        EXPECT_EQ(3, Racking.Checking_Num);
        EXPECT_EQ(3, Racking.Offset);
        const std::string text = get_Text(Config);
        // The search begins at the Racking section, since the same names may now stand in the
        // needle bed section before it.
        EXPECT_EQ(std::string::npos, text.find("Checking_", text.find("<Racking")));
        EXPECT_NE(std::string::npos, text.find("Offset=\"3\""));
    }
    // Settings in the section of the needle bed have priority.
    Racking.Checking_Offset = 20;
    // This text has no needle bed section, so the 20 in memory stands for the setting with
    // priority. The old 12 must not replace it, yet is still taken out of the file.
    set_Config(MOTOR + OLD);
    init_Variables_Racking();
    EXPECT_EQ(20, Racking.Checking_Offset);
    EXPECT_EQ(std::string::npos, get_Text(Config).find("Checking_"));
}

TEST(BedSettings, SelectorShiftsKeepTheirSign) {
    prepare_Machine(12, 1, 1);
    Mc.DEZ_Type = MODEL_ROTKAI_TRAPS;
    std::string sections = "<Selection>\n  <Conf SelCnt_Dist=\"300\"/>\n";
    // The shifts are 50 to 57 by position, except for the third. Its 65535 is -1 when read as a
    // signed 16-bit number.
    for (i32 i = 0; i < 8; i++)
        sections += "  <" + std::string(SELECTORS_TABLE_Names[i]) + " SelCnt_Shift=\"" +
                    (i == 2 ? "65535" : std::to_string(50 + i)) + "\"/>\n";
    set_Config(sections + "</Selection>\n");
    ASSERT_EQ(0, init_Variables_Selector());
    EXPECT_EQ(8, Sel_All.NbSelectors);
    EXPECT_EQ(300, Sel_All.SelCnt_Dist);
    EXPECT_EQ(-1, Selector[2].SelCnt_Shift);
    EXPECT_EQ(0x11, Selector[5].Code); // system 1, tuck

    Selector[1].SelCnt_Shift = -2;
    // With the next line, only selectors 1, 2 and 3 keep a board when the update runs.
    for (i32 i = 0; i < 8; i++) Selector[i].Mask = i < 4; // the back bed has no board
    Selector[0].Mask = Selector[4].Mask = 0;              // no board to send to
    update_Variables_Selectors();
    // Wiping the values in memory means that the next init can only get them back from the file,
    // so -2 must have been written in a form that keeps its sign.
    Selector[1].SelCnt_Shift = Selector[2].SelCnt_Shift = 0;
    ASSERT_EQ(0, init_Variables_Selector());
    EXPECT_EQ(-2, Selector[1].SelCnt_Shift);
    EXPECT_EQ(-1, Selector[2].SelCnt_Shift);
    // 50 + 7: the update must not harm the entry of a selector that has no board.
    EXPECT_EQ(57, Selector[7].SelCnt_Shift);
}
