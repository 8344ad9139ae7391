// A piece is cast on over the comb of the simulated machine.
#include "exec/sequences/Bounds.h"
#include "machine/Machine_Fixture.h"
#include "records/Fabric.h"

struct T_Comb_Guides {
    i32 Hanging, Ravelling;
    const char* Feeds; // direction, guide and system
    const char* Machine = "";
};
void PrintTo(const T_Comb_Guides& guides, std::ostream* out) {
    *out << guides.Hanging << " hangs, " << guides.Ravelling << " ravels";
}
using PressOnWithCombRun = OnMachine<T_Comb_Guides>;

TEST_P(PressOnWithCombRun, casts_on) {
    PressOnWithComb.FirstNeedle = 101;
    PressOnWithComb.LastNeedle = 300;
    PressOnWithComb.Hanging.YG = GetParam().Hanging;
    PressOnWithComb.Ravelling.YG = GetParam().Ravelling;
    start(RUN_PRESSON_COMB);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 400));
    std::string feeds;
    for (const Sim_Pass& pass : sim_Passes())
        for (const Sim_Feed& feed : pass.feeds)
            feeds += (pass.direction ? " >" : " <") + feed.name + std::to_string(feed.system);
    EXPECT_EQ(GetParam().Feeds, feeds);
    EXPECT_EQ(101, Press_Off_Read_Bound_R());
    EXPECT_EQ(300, Press_Off_Read_Bound_L());
    if (!YG_All.With_Motor) return;
    // Each guide waits on its own side of the piece.
    for (i32 guide : {GetParam().Hanging, GetParam().Ravelling}) {
        const i32 needle = pos_Needle(pos_actcnt_YG(guide));
        EXPECT_TRUE(YG[guide].Right ? needle > 80 && needle < 101 : needle > 300 && needle < 321) << needle;
    }
}
INSTANTIATE_TEST_SUITE_P(
    Sides, PressOnWithCombRun,
    testing::Values(T_Comb_Guides{6, 4, " <6R1 >6R2 <4R1 >4R2 <4R1 >4R2 <4R1 >4R2 <4R1 >4R2"},
                    T_Comb_Guides{16, 4, " >8L2 <8L1 <4R1 >4R2 <4R1 >4R2 <4R1 >4R2 <4R1 >4R2"},
                    T_Comb_Guides{16, 8,
                                  " >8L2 <8L1 <8R1 >8R2 <8R1 >8R2 <8R1 >8R2 <8R1 >8R2"}, // on one track
                    T_Comb_Guides{6, 12, " <6R1 >6R2 >4L2 <4L1 >4L2 <4L1 >4L2 <4L1 >4L2 <4L1"},
                    T_Comb_Guides{16, 12, " >8L2 <8L1 >4L2 <4L1 >4L2 <4L1 >4L2 <4L1 >4L2 <4L1"},
                    T_Comb_Guides{8, 4, " >2L1 >2L2 <2L1 <4R2 <4R1 >4R2 <4R1 >4R2 <4R1 >4R2 <4R1 >4R2",
                                  "solenoid_comb"}));

// The piece is as wide as the bed, and nothing keeps the guides from their traps.
class PressOnWithCombToTraps : public Machine {};
TEST_F(PressOnWithCombToTraps, guides_of_one_track_do_not_meet) {
    Comb.KeepOnNeedleBed = 0;
    start(RUN_PRESSON_COMB);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 400));
    for (const i32 guide : {+PressOnWithComb.Hanging.YG, +PressOnWithComb.Ravelling.YG})
        EXPECT_EQ(pos_Needle(trap_Middle(YG[guide].Trap.Num)), pos_Needle(pos_actcnt_YG(guide))) << guide;
}

// The distance between waiting guides is set to its maximum: at the ends of the bed they wait nearer to the fabric.
using WholeBedWithComb = OnMachine<const char*>;
TEST_P(WholeBedWithComb, is_cast_on) {
    YG_All.Selvedge_Next = 20;
    PressOnWithComb.FirstNeedle = 1;
    PressOnWithComb.LastNeedle = Mc.NbNeedles;
    start(RUN_PRESSON_COMB);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 400)) << Screen.Alarm.Text;
    EXPECT_EQ(range(1, Mc.NbNeedles), sim_Fabric());
}
INSTANTIATE_TEST_SUITE_P(All, WholeBedWithComb, testing::Values("", "gauge_5", "solenoid_comb"));
