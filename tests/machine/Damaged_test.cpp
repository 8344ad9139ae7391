// Damaged programs that can still be loaded are knitted. They may end in an alarm, a refusal or a strange piece, but
// must not crash the application.
#include "common/Damage.h"
#include "machine/Machine_Fixture.h"
#include "program/MDP.h"
#include "program/Save.h"

static void end_Run() {
    ctrl_Run_Stop();
    ctrl_Run_Stop();
}

TEST_F(Machine, KnitsDamagedPrograms) {
    may_Notice = ":";
    sim_Panel("operator on");
    const auto knit_Damaged = [](const std::string& program) {
        close_DEZ_File(0);
        write_File(WORK_DIR "damaged.pms", program);
        snprintf(Sample.Data[0].Name, sizeof Sample.Data[0].Name, "damaged");
        snprintf(Sample.Name, sizeof Sample.Name, "damaged.pms");
        if (verify_DEZ_Header(WORK_DIR "damaged.pms") != 1 || open_DEZ_File() != 0 || ModDefParams.Nb == 0)
            return false;
        Work.Pieces_ToDo = 1;
        Work.Pieces_Done = 0;
        u16 slot = 0;
        if (work_Run_Knit_Start(RUN_KNIT, &slot) != KEY_NONE) return false;
        if (!wait(is_Idle, 120)) end_Run();
        EXPECT_TRUE(wait(is_Idle, 120)) << "the run does not end";
        return true;
    };
    i32 knitted = 0;
    for (const char* name : {"jersey", "stripes", "intarsia"})
        knitted += open_Damaged(read_File(WORK_DIR + std::string(name) + ".dez"), 20, knit_Damaged);
    EXPECT_GT(knitted, 0);
}
