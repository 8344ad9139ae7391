// Settings of press-on and press-off as "config.txt" has them, and the needles that follow from them.
#include "config/Fixture.h"
#include "config/GuideLists.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/PressSettings.h"
#include "program/Fixture.h"
#include "records/Racking.h"

namespace {
// Replaces the configuration with a lone press-on section, reads it and returns the first YG_Nb
// guides as text. The other values stay in PressOn, where the test looks at them afterwards.
std::string read_PressOn(const std::string& attributes, const std::string& children = "") {
    set_Config("<PressOn>\n<Const " + attributes + ">\n" + children + "</Const>\n</PressOn>\n");
    init_Variables_PressOn();
    return text_of_Guides({PressOn.YG_List, PressOn.YG_List + PressOn.YG_Nb});
}
}

TEST_F(Program, PressOnReadsItsSettings) {
    System.Nb = 3;
    const struct {
        const char *Text, *Guides;
    } lists[] = {{"", "2 3"},
                 {R"(YG_List="3 3 2")", "3 2"},
                 {R"(YG_List="1 9")", "1"}, // 1R and 1L
                 {R"(YG_List="2 0 3")", "2"},
                 {R"(YG_List="")", ""},
                 {R"(YG_List="99 4")", "4"},
                 {R"(YG_List="1 2 3 4")", "1 2 3"}};
    // Without the attribute the list is 2 3, with an empty one it is empty. A 0 ends the list, a
    // repeated guide or the number 99 is left out, and three systems cut 1 2 3 4 down to 1 2 3.
    for (const auto& list : lists) EXPECT_EQ(read_PressOn(list.Text), list.Guides) << list.Text;

    read_PressOn(R"(YG_Off_List="5 5 6")", "<Jersey Stitch=\"-200\" NbCycles=\"30010\"/>\n<Slack/>\n");
    EXPECT_EQ(PressOn.YG_Off_Nb, 2);
    EXPECT_EQ(PressOn.Jersey.Stitch, -200);
    EXPECT_EQ(PressOn.Jersey.NbCycles, 9999);
    EXPECT_EQ(PressOn.Slack.Stitch, -200);

    // Only machines with guide motors write the guides that do not knit. The needles come back in order.
    PressOn.YG_Nb = PressOn.YG_Off_Nb = 0;
    PressOn.FirstNeedle = 300;
    PressOn.LastNeedle = 100;
    // The round without motors must come first: it leaves 5 5 6 in the text, from which the
    // reading at its end refills the list that the round with motors then writes as 5 6.
    for (u8 motors : {0, 1}) {
        YG_All.With_Motor = motors;
        update_Variables_PressOn();
        const std::string text = get_Text(Config);
        // An empty list is written as 0, which reads back as no guides; a missing attribute would
        // bring 2 3 back.
        EXPECT_NE(text.find("YG_List=\"0\""), text.npos) << text;
        EXPECT_NE(text.find(motors ? "YG_Off_List=\"5 6\"" : "YG_Off_List=\"5 5 6\""), text.npos) << text;
        init_Variables_PressOn();
        EXPECT_EQ(PressOn.FirstNeedle, 100);
        EXPECT_EQ(PressOn.Jersey.Stitch, -200);
        EXPECT_EQ(PressOn.YG_Nb, 0);
    }
}

// The settings hold a range of the longer bed that the machine had before.
TEST_F(Program, A_stored_range_ends_with_a_bed_made_shorter) {
    Mc.NbNeedles = 400;
    const std::string range = "<Const FirstNeedle=\"20\" LastNeedle=\"616\"/>\n";
    set_Config("<PressOn>\n" + range + "</PressOn>\n<PressOnWithComb>\n" + range +
               "</PressOnWithComb>\n<PressOff>\n" + range + "</PressOff>\n");
    init_Variables_PressOn();
    init_Variables_PressOnWithComb();
    init_Variables_PressOff();
    EXPECT_EQ(0, check_Bounds_PressOn(0));
    EXPECT_EQ(0, check_Bounds_PressOff());
    // Needle 20 still lies on the bed of 400 and stays, while 616 is cut to 400.
    for (const i32 first : {PressOn.FirstNeedle, PressOnWithComb.FirstNeedle, PressOff.FirstNeedle})
        EXPECT_EQ(20, first);
    for (const i32 last : {PressOn.LastNeedle, PressOnWithComb.LastNeedle, PressOff.LastNeedle})
        EXPECT_EQ(400, last);
}

TEST_F(Program, PressOnWithCombChoosesItsHangingGuide) {
    // A stored 12 holds on MODEL_HUX, where 7 and 40 turn into 16, but not on MODEL_ROTKAI_TRAPS.
    // The last two models keep what is stored.
    const struct {
        u16 Model;
        i32 Stored, Used;
    } cases[] = {{MODEL_HUX, 7, 16},           {MODEL_HUX, 12, 12}, {MODEL_HUX, 40, 16},
                 {MODEL_ROTKAI_TRAPS, 12, 16}, {MODEL_BASIC, 5, 5}, {MODEL_ROTKA, 8, 8}};
    for (const auto& c : cases) {
        Mc.DEZ_Type = c.Model;
        set_Config("<PressOnWithComb>\n<Const>\n<Hanging YG_List=\"" + std::to_string(c.Stored) +
                   "\"/>\n<Interlock Stitch=\"7\"/>\n</Const>\n</PressOnWithComb>\n");
        EXPECT_EQ(init_Variables_PressOnWithComb(), XML_RET_MARKUP_NOT_FOUND);
        EXPECT_EQ(PressOnWithComb.Hanging.YG, c.Used) << c.Model << " " << c.Stored;
        EXPECT_EQ(PressOnWithComb.Interlock.Stitch, 300); // not read without the ravelling guide
    }
}

TEST_F(Program, PressOffKnowsItsNeedles) {
    Mc.NbNeedles = 400;
    std::snprintf(Sample.Name, sizeof Sample.Name, "loaded.dez");
    current_Sample().Sel.FirstRow_Length = 100;
    const struct {
        u8 Mode;
        i32 Right, Left, Offset; // recorded; Offset of a second article
        i32 First, Last, Status, Check;
    } cases[] = {
        {0, 101, 200, 0, 20, 180, 0, 0},     {1, -1, -1, 0, 1, 400, 0, 0},
        {1, 101, 200, 0, 101, 200, 0, 0},    {2, 101, 200, 0, 101, 200, 0, 0},
        {2, 101, 200, 150, 101, 350, 0, 0},  {2, 101, 200, 250, 101, 450, -1, 0},
        {1, 101, 200, 150, 101, 350, 0, -4}, {1, 0, 0, 0, 1, 400, 0, 0},
    };
    for (const auto& c : cases) {
        PressOff.SampleBased = c.Mode;
        PressOff.FirstNeedle = 20;
        PressOff.LastNeedle = 180;
        PressOff.MultiArticle = 0;
        // The left bound is the first argument although the table has the right one first; right
        // is the lower needle.
        Press_Off_Set_Bounds(c.Left, c.Right, 0);
        if (c.Offset) Press_Off_Set_Bounds_MA(c.Left, c.Right, c.Offset);
        i32 first, last;
        // Mode 0 takes the set needles 20..180, the others the recorded ones, and mode 1 the whole
        // bed if none are recorded. An offset moves the end: 200 + 150 = 350 fits, 200 + 250 = 450
        // lies beyond needle 400 and gives -1 in mode 2.
        const i32 status = calc_Bounds_PressOff(&first, &last);
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(status, c.Status);
        EXPECT_EQ(first, c.First);
        EXPECT_EQ(last, c.Last);
        EXPECT_EQ(check_Bounds_PressOff(), c.Check);
    }
    // 0 as third argument starts the record anew, 1 adds to it: 50..150 and 100..200 make 50..200.
    Press_Off_Set_Bounds(150, 50, 0);
    Press_Off_Set_Bounds(200, 100, 1); // what is stopped half-way leaves the larger range
    EXPECT_EQ(Press_Off_Read_Bound_R(), 50);
    EXPECT_EQ(Press_Off_Read_Bound_L(), 200);

    Press_Off_Set_Bounds_MA(223, 164, 200, 30); // 60 and 90 needles side by side
    // The second article is 30 needles wider: it runs from 164 + 200 = 364 to 223 + 200 + 30 =
    // 453.
    EXPECT_EQ(Press_Off_Read_Last(), 453);
    for (const i32 first : {164, 364}) { // one of them again: both are recorded already
        Press_Off_Set_Bounds(first + 59, first, 1);
        EXPECT_TRUE(is_PressOff_Bounds_MultiArticle()) << first;
        EXPECT_EQ(Press_Off_Read_Last(), 453);
    }
    Press_Off_Set_Bounds(368, 249, 1); // half-way from one to the other: all of both
    EXPECT_EQ(Press_Off_Read_Bound_R(), 164);
    EXPECT_EQ(Press_Off_Read_Last(), 453);
    Press_Off_Set_Bounds(368, 249, 0);
    Press_Off_Set_Bounds(223, 164, 1, 200, 30);
    EXPECT_EQ(Press_Off_Read_Bound_R(), 164);
    EXPECT_EQ(Press_Off_Read_Last(), 453);

    Press_Off_Set_Bounds_MA(238, 179, 200);
    // With 190 the second one is 379..428, which lies inside 379..438, and 439..448 joins on to
    // that: the gap 239..378 and the offset 200 remain.
    Press_Off_Set_Bounds(238, 189, 1, 190); // half-way to two narrower ones: all of both, and still a gap
    Press_Off_Set_Bounds(448, 439, 1);      // older fabric beside the second one
    EXPECT_EQ(Press_Off_Read_Bound_R(), 179);
    EXPECT_EQ(Press_Off_Read_Bound_L(), 238);
    EXPECT_EQ(Press_Off_Read_Offset_MA(), 200);
    EXPECT_EQ(Press_Off_Read_Last(), 448);
}

TEST_F(Program, GuidesFindTheirPlaceBesideOldAndNewFabric) {
    std::snprintf(Sample.Name, sizeof Sample.Name, "loaded.dez");
    current_Sample().Sel.FirstRow_Offset = 0;
    current_Sample().Sel.FirstRow_Length = 200;
    current_Sample().Bed_Offset = 100;
    const struct {
        i32 Right, Left, Racking, First, Last, Status;
    } cases[] = {{0, 0, 100, 101, 300, 0},       {50, 250, 100, 50, 300, 0}, {-1, -1, 100, 101, 300, -2},
                 {0, 0, 96, 101, 302, 0},        {0, 0, 103, 100, 300, 0},   {0, 0, 99, 101, 300, 0},
                 {0, 0, INT32_MIN, 101, 300, -1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // Recorded bounds can widen the range, as 50 does here; -1 on both sides gives only the
        // new fabric and the status -2.
        Press_Off_Set_Bounds(c.Left, c.Right, 0);
        // Racking moves an edge by half its distance from 100, rounded down: 96 gives 302, 103
        // gives 100, and 99 changes nothing.
        Racking.Pos = c.Racking;
        i32 first, last, from, to;
        EXPECT_EQ(calc_YG_Bounds_Autostart(&first, &last, &from, &to, 0), c.Status);
        EXPECT_EQ(first, c.First);
        EXPECT_EQ(last, c.Last);
    }
}
