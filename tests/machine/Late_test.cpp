// A pass that is calculated too late: the carriage waits for it before the end of its travel.
#include "exec/Executer.h"
#include "exec/Knit.h"
#include "machine/Machine_Fixture.h"
#include "program/Save.h"

static i32 delay = 0; // ms, of the next pass
static i32 calc_Late() {
    sleep_ms(std::exchange(delay, 0));
    return calc_Knit();
}

TEST_F(Machine, WaitsForALatePass) {
    const auto be_Late = [](i32 ms, u32 direction) {
        ASSERT_TRUE(wait([=] { return McState.DirMask == direction && Work.Nb_Pass > 4; }, 60));
        delay = ms;
        FnCalc = calc_Late;
        ASSERT_TRUE(wait([] { return McState.Reversal == WaitNextBuffer; }, 60));
    };
    knit("jersey");
    for (u32 direction : {0u, 0x80u}) {
        be_Late(6000, direction);
        const i32 pass = Work.Nb_Pass;
        ASSERT_TRUE(wait([=] { return Work.Nb_Pass > pass + 5; }, 60));
    }
    be_Late(12000, 0);
    pause(1500);
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));

    close_DEZ_File(0);
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// While the next pass is late, MAN doesn't take the carriage beyond the end of its travel, where it waits. When the pass
// is there, the carriage goes on.
TEST_F(Machine, MAN_waits_for_a_late_pass) {
    knit("jersey");
    for (const u32 side : {0u, 0x80u}) { // at the left end, at the right one
        const auto before = [=] { return McState.DirMask != side && CmdManage.READ_NextIndex == NEXT_TAKEN; };
        ASSERT_TRUE(wait([=] { return before() && Work.Nb_Pass > 4; }, 60));
        delay = 20000;
        FnCalc = calc_Late;
        ASSERT_TRUE(wait([] { return McState.Reversal == WaitNextBuffer && !is_Car_Moving(); }, 60));
        EXPECT_EQ(side, McState.DirMask);
        stop_Row();
        sim_Panel("press MAN");
        pause(3000);
        EXPECT_TRUE(stands());
        EXPECT_TRUE(wait([] { return McState.CarMode == CAR_MODE_MANUAL; }, 30));
        sim_Panel("release MAN");
        press_Auto();
    }
    EXPECT_TRUE(wait(is_Idle, 600));
}
