// Runs of all kinds in random order, on each machine: each one finds its needles and guides, comes to its end, and
// leaves the loaded program as it was.
#include "carriage/Rack.h"
#include "exec/sequences/Bounds.h"
#include "machine/Machine_Fixture.h"
#include "program/Save.h"
#include <random>

class Orders : public Machine, public testing::WithParamInterface<i32> {
  protected:
    void SetUp() override {
        random.seed(static_cast<u32>(GetParam()));
        static const char* const MACHINES[] = {"", "three_systems", "solenoid_guides"};
        machine = MACHINES[GetParam() % 3];
        ASSERT_EQ(0, change_Machine(machine));
        may_Notice = KNITTED_OFF;
        Machine::SetUp();
        ASSERT_EQ(0, init_Rack(nullptr)); // as after power on
        ASSERT_EQ(0, init_YarnGuides_All(3));
    }
    size_t draw(size_t below) { return random() % below; }

    void load_Any() {
        static const char* const PROGRAMS[] = {"jersey", "transfer", "rib", "intarsia", "sleeve", "comb"};
        if (Sample.Name[0]) close_DEZ_File(0);
        Package.Batch = 0;
        const size_t n = draw(machine.empty() ? 7 : 2); // the other machines have only the first two
        n < 6 ? load(PROGRAMS[n]) : load_Batch("waistcoat");
    }
    void run(RunMode mode, bool stop) {
        const std::string name = Sample.Name;
        Work.Pieces_ToDo = 1;
        Work.Pieces_Done = 0;
        if (!sim_Input(CAR_INIT)) sim_Panel("operator on");
        // A run may be refused when there is nothing to do.
        const bool started = work_Run_Start(mode) != KEY_ROOT;
        sim_Panel("operator off");
        if (started) {
            ASSERT_TRUE(wait([] { return McState.isWorking && !Work.First_Run; }, 60));
            press_Auto();
            if (stop) {
                pause(static_cast<i64>(draw(40000)));
                if (!is_Idle()) ctrl_Run_Stop();
            }
            ASSERT_TRUE(wait(is_Idle, 8000));
        }
        work_Run_End(mode);
        EXPECT_EQ(name, Sample.Name);
        EXPECT_EQ(0, Package.Synth_Panel);
        if (mode == RUN_KNIT && !stop) {
            EXPECT_EQ(1, Work.Pieces_Done);
        }
    }
    std::mt19937 random;
    std::string machine;
};

TEST_P(Orders, of_runs) {
    load_Any();
    for (i32 i = 0; i < 8 && !HasFailure(); i++) {
        if (draw(3) == 0) load_Any();
        const RunMode mode = work_Mode(static_cast<i32>(1 + draw(8)));
        const bool stop = mode == RUN_STANDARD || draw(4) == 0;
        SCOPED_TRACE("run " + std::to_string(i) + ", kind " + std::to_string(mode) + " of " + Sample.Name);
        PressOn.SampleBased = static_cast<u8>(draw(2));
        run(mode, stop);
    }
}
INSTANTIATE_TEST_SUITE_P(All, Orders, testing::Range(1, 16));
