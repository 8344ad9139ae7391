// Press-off runs: the needles that are cleared, and what the application then knows of the fabric.
#include "exec/Hanging.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/PressSettings.h"
#include "machine/Machine_Fixture.h"
#include "program/Save.h"
#include "records/Adapt.h"

namespace {
class PressOffRun : public Machine {
  protected:
    // Both beds of each pass, as "1..100, 301..616".
    static std::vector<std::string> run() {
        const size_t before = knitted_Passes().size();
        start(RUN_PRESSOFF);
        press_Auto();
        EXPECT_TRUE(wait(is_Idle, 200));
        std::vector<std::string> passes;
        const std::vector<Sim_Pass> all = knitted_Passes();
        for (size_t i = before; i < all.size(); i++)
            for (const Sim_Selection& selection : all[i].selections) passes.push_back(needles_of(selection));
        return passes;
    }
    // The selection is stored by places of the selector, which is beside the knitting system.
    static std::string needles_of(const Sim_Selection& selection) {
        std::string text;
        const auto has = [&](i32 i) { return selection.bits[size_t(i / 8)] >> i % 8 & 1; };
        const i32 count = selection.last - selection.first + 1;
        for (i32 i = 0; i < count; i++) {
            if (!has(i)) continue;
            const i32 first = i + PressOff.Run_First;
            while (i + 1 < count && has(i + 1)) i++;
            text += (text.empty() ? "" : ", ") + std::to_string(first) + ".." +
                    std::to_string(i + PressOff.Run_First);
        }
        return text;
    }
};
}

TEST_F(PressOffRun, clears_the_bed_and_spares_what_comes_next) {
    may_Notice = "without yarn"; // that is how it falls off
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(249, Press_Off_Read_Bound_R());
    EXPECT_EQ(368, Press_Off_Read_Bound_L());
    close_DEZ_File(0);
    load("rib");
    const struct {
        u8 Mode;
        i32 First, Last;
        const char* Needles;
        i32 Right, Left; // of the fabric that is known afterwards
    } cases[] = {
        {1, 1, 616, "249..258, 359..368", 259, 358},
        {0, 1, 300, "1..300", 301, 358},
        {0, 200, 400, "200..400", -1, -1}, // the rest of the bed is still unknown
        {0, 1, 616, "1..616", 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Needles);
        PressOff.SampleBased = c.Mode;
        PressOff.FirstNeedle = c.First;
        PressOff.LastNeedle = c.Last;
        EXPECT_EQ(std::vector<std::string>(4, c.Needles), run()); // two passes, both beds
        EXPECT_EQ(c.Right, Press_Off_Read_Bound_R());
        EXPECT_EQ(c.Left, Press_Off_Read_Bound_L());
    }
}

// In a piece, in a press-off, or in a saved panel.
TEST_F(PressOffRun, without_needle_selection_no_loop_is_formed_or_lost) {
    may_Notice = "which does not knit";
    Press_Off_Set_Bounds(0, 0, 0);
    for (const u8 selected : {0, 1}) {
        SCOPED_TRACE(+selected);
        Sel_All.Enable = selected;
        knit("jersey");
        ASSERT_TRUE(wait(is_Idle, 600));
        Sel_All.Enable = 0;
        restore_Fabric(CmdStruct[0]);
        EXPECT_EQ(std::vector<std::string>{}, run());
        EXPECT_EQ(selected ? 249 : 0, Press_Off_Read_Bound_R());
        EXPECT_EQ(selected ? 368 : 0, Press_Off_Read_Bound_L());
        close_DEZ_File(0);
    }
}

TEST_F(PressOffRun, a_stopped_press_off_leaves_its_fabric_known) {
    may_Notice = "without yarn";
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    PressOff.SampleBased = 0;
    PressOff.FirstNeedle = 1;
    PressOff.LastNeedle = 616;
    start(RUN_PRESSOFF);
    press_Auto();
    pause(2000);
    ASSERT_EQ(0, McState.DirMask);
    EXPECT_EQ(0,
              CmdStruct[CmdManage.READ_CurrentIndex].Repeats[0].Repeat_Nb); // not those of the program before
    sim_Panel("cover open");                                                // stops the carriage where it is
    ASSERT_TRUE(wait(stands, 10));
    sim_Panel("cover closed");
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(249, Press_Off_Read_Bound_R());
    EXPECT_EQ(368, Press_Off_Read_Bound_L());
}

// A guide stands between the two pieces, where the generated press-off program knits too.
class TwoBacks : public PressOffRun {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("three_systems"));
        PressOffRun::SetUp();
    }
};
TEST_F(TwoBacks, knit_a_program_of_their_own) {
    may_Notice = "without yarn";
    knit("two_backs");
    ASSERT_TRUE(wait(is_Idle, 600));
    PressOff.SampleBased = 1;
    start(RUN_PRESSOFF_PROGRAM);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ("", sim_Fabric());
}

TEST_F(TwoBacks, stay_two_when_they_are_spared) {
    knit("two_backs");
    ASSERT_TRUE(wait(is_Idle, 600));
    PressOff.SampleBased = 1;
    for (i32 again = 0; again < 2; again++) {
        start(RUN_PRESSOFF);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 200));
        EXPECT_EQ("179..238 379..438", sim_Fabric());
        EXPECT_EQ(200, Press_Off_Read_Offset_MA());
    }
}

// Pressed on while old fabric hangs between them.
TEST_F(TwoBacks, are_pressed_off_with_the_old_fabric_between_them) {
    may_Notice = "without yarn|believes"; // three ranges are recorded as one
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    close_DEZ_File(0);
    load("two_backs");
    PressOn.SampleBased = 1;
    start(RUN_PRESSON);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ("179..238 249..368 379..438", sim_Fabric());
    PressOff.SampleBased = 2;
    start(RUN_PRESSOFF);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 200));
    EXPECT_EQ("", sim_Fabric());
}

// Press-off by a generated program, which also transfers loops between the beds.
TEST_F(PressOffRun, knits_a_program_of_its_own) {
    may_Notice = "without yarn";
    PressOff.SampleBased = 0;
    PressOff.FirstNeedle = 101;
    PressOff.LastNeedle = 200;
    PressOn.Interlock.NbCycles = 2;
    start(RUN_PRESSOFF_PROGRAM);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 400));
    std::string passes; // direction, then bed and needles of each selection
    for (const Sim_Pass& pass : knitted_Passes()) {
        passes += pass.direction ? " >" : " <";
        for (const Sim_Selection& selection : pass.selections)
            passes += (selection.board / 32 == 3 ? "F" : "B") +
                      std::to_string(selection.last - selection.first + 1);
    }
    const std::string block = " <B100 >F100F100 >F100 <B100B100";
    EXPECT_EQ(block + block + block + block, passes);
    EXPECT_EQ(101, Press_Off_Read_Bound_R()); // not certain that all loops fell off
    EXPECT_EQ(200, Press_Off_Read_Bound_L());
}

TEST_F(PressOffRun, keeps_its_speeds_when_the_page_of_the_press_on_is_opened) {
    may_Notice = "without yarn";
    start(RUN_PRESSOFF_PROGRAM);
    get_Keycode = press_Slowly;
    hmi_Const_PressOn();
    get_Keycode = poll_Operator;
    EXPECT_EQ(25, Adapt.Std_Params.Speed[1].Value);
    EXPECT_EQ(-350, Adapt.Std_Params.Stitch[2].Value);
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
}

// A stopped piece has left a guide over the needles. It must be moved aside first, or the load-up would hit it.
using PressOffByHand = OnMachine<std::string>;
TEST_P(PressOffByHand, finds_no_guide_over_the_needles) {
    may_Notice = "without yarn";
    knit("transfer");
    pause(30000);
    sim_Panel("cover open");
    ASSERT_TRUE(wait(stands, 10));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    sim_Panel("cover closed");
    start_Menu(RUN_PRESSOFF_PROGRAM);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ("", sim_Fabric());
    EXPECT_TRUE(Get_NeedleBed_Empty()); // though nobody knew what hung there at first
}
INSTANTIATE_TEST_SUITE_P(Solenoids, PressOffByHand, testing::Values("solenoid_guides"));
// The cams of this machine have fewer transfer functions.
INSTANTIATE_TEST_SUITE_P(Cams, PressOffByHand, testing::Values("eight_cams_2"));
