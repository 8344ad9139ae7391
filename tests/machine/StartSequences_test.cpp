// Press-on and automatic start, from the operator's start to the end of the run.
#include "exec/sequences/Bounds.h"
#include "machine/Machine_Fixture.h"
#include "program/Placement.h"
#include "program/Save.h"
#include "records/RamFile.h"

class StartSequences : public Machine {
  protected:
    // Started as from the work menu, knitted to its end, the loaded program back in its place.
    void run(u32 mode) {
        const std::string name = Sample.Data[0].Name;
        if (!sim_Input(CAR_INIT)) sim_Panel("operator on");
        ASSERT_NE(KEY_ROOT, work_Run_Start(mode));
        sim_Panel("operator off");
        ASSERT_TRUE(wait([] { return McState.isWorking && !Work.First_Run; }, 60));
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 600));
        passes = Work.Nb_Pass;
        work_Run_End(mode);
        EXPECT_EQ(0, Sample.Current);
        EXPECT_EQ(0, Package.Synth_Panel);
        EXPECT_EQ(name, Sample.Data[0].Name);
        EXPECT_EQ(name.empty(), DEZ.Length == -1);
    }
    i32 passes = 0;
};

TEST_F(StartSequences, press_on) {
    PressOn.SampleBased = 0;
    PressOn.FirstNeedle = 101;
    PressOn.LastNeedle = 300;
    run(RUN_PRESSON);
    EXPECT_EQ(101, Press_Off_Read_Bound_R());
    EXPECT_EQ(300, Press_Off_Read_Bound_L());
}

struct T_Change {
    const char *Machine, *Old, *New;
};
void PrintTo(const T_Change& change, std::ostream* out) {
    *out << change.Machine << ' ' << change.Old << " to " << change.New;
}

class Changes : public StartSequences, public testing::WithParamInterface<T_Change> {
  protected:
    void SetUp() override {
        ASSERT_EQ(0, change_Machine(GetParam().Machine));
        StartSequences::SetUp();
    }
    // Fabric on these needles, and every guide beside it, on its own side. 0 = an empty bed.
    static void expect_Ready(i32 first, i32 last) {
        EXPECT_EQ(first, Press_Off_Read_Bound_R());
        EXPECT_EQ(last, Press_Off_Read_Bound_L());
        for (i32 g = 1; g <= YG_All.Nb && first; g++) {
            const i32 needle = pos_Needle(pos_actcnt_YG(g));
            EXPECT_TRUE(YG[g].Right ? needle < first : needle > last) << YG[g].Name << " at " << needle;
        }
    }
};

// The old fabric goes, the new program finds its needles and guides, its yarns come in; then it is knitted.
TEST_P(Changes, from_one_program_to_the_next) {
    may_Notice = "forms stitches without yarn"; // needles are knitted off
    knit(GetParam().Old);
    ASSERT_TRUE(wait(is_Idle, 600));
    close_DEZ_File(0);
    load(GetParam().New);
    run(RUN_AUTOSTART_7);
    const i32 first = Sample.Data[0].Bed_Offset + get_Current_Sample_Sel_Offset_FirstRow() + 1;
    const i32 last = first + get_Current_Sample_Sel_Length_FirstRow() - 1;
    const bool comb = Sample.Data[0].WithComb;
    expect_Ready(comb ? 0 : first, comb ? 0 : last);
    run(RUN_YARNING);
    expect_Ready(comb ? 0 : first, comb ? 0 : last);
    close_DEZ_File(0);
    knit(GetParam().New);
    ASSERT_TRUE(wait(is_Idle, 600));
    run(RUN_AUTOSTART_5);
}
INSTANTIATE_TEST_SUITE_P(All, Changes,
                         testing::Values(T_Change{"", "jersey", "transfer"}, T_Change{"", "rib", "intarsia"},
                                         T_Change{"", "intarsia", "sleeve"}, T_Change{"", "jersey", "comb"},
                                         T_Change{"", "comb", "jersey"},
                                         T_Change{"three_systems", "transfer", "rib"},
                                         T_Change{"three_systems", "jersey", "transfer"}));
