// Whole runs without a screen: calculation thread, bus reader and machine together.
#include "../comm/Machine_fixture.h"
#include "config/Vocabulary.h"
#include "core/Alarms.h"
#include "exec/Executer.h"
#include "exec/Rack.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Work.h"
#include <cstdlib>
#include <thread>

// Brings up the simulated machine with its settings and a set of counter positions, then runs
// manage_Work in a thread beside the test. The tests steer that thread through shared state such
// as McState and Work, and read the result back from the simulator.
class Run : public OnTheBus {
  protected:
    void read_Settings() override { ASSERT_EQ(0, init_Config_Master()); }
    void SetUp() override {
        setenv("SIM_SPEED", "10", 1);
        OnTheBus::SetUp();
        ASSERT_EQ(0, init_Config_Slaves());
        // What the calibration of the carriage counter finds.
        Cnt.Offset = static_cast<u16>(25 * Mc.Gauge * Cnt.Per_Needle);
        // Needle n lies at Offset + n * Per_Needle. With gauge 10 and 4 counts per needle, Offset
        // is 1000 and needle 1 is at 1004.
        Cnt.Pos_First = static_cast<u16>(Cnt.Offset + Cnt.Per_Needle);
        Cnt.Pos_Last = static_cast<u16>(Cnt.Offset + Mc.NbNeedles * Cnt.Per_Needle);
        Cnt.Pos_Sel_End = static_cast<u16>(Cnt.Pos_Last + Sel_All.SelCnt_Dist * Cnt.Per_Needle);
        Cnt.Adjusted = 1;
        // The deceleration points are given in needles and converted on the same scale, so Offset
        // must be set first.
        Car_Speed.CarDecel_Cnt_R = static_cast<i16>(Car_Speed.CarDecel_Pos_R * Cnt.Per_Needle + Cnt.Offset);
        Car_Speed.CarDecel_Cnt_L = static_cast<i16>(Car_Speed.CarDecel_Pos_L * Cnt.Per_Needle + Cnt.Offset);
        manage_Disp_Alarm_Init_All();
        ErrState.Power_On = 1;
        // Started last, so that the thread finds settings and counter positions in place.
        calculation = std::thread(manage_Work, nullptr);
        sleep_ms(200); // it forgets orders from before its start
    }
    void TearDown() override {
        // Must come before the join, which blocks until manage_Work returns.
        McState.Run = 0;
        calculation.join();
        OnTheBus::TearDown();
    }
    std::thread calculation;
};

// The run without a program; the operator has pressed MAN, then AUTO for a second.
static void start_Standard_Run() {
    McState.Decel_Reversal = 1;
    Work.RunCalc = 1;
    ASSERT_TRUE(sim_Wait([] { return CmdManage.READ_NextIndex == -2; }, 5000));
    sleep_ms(500);
    sim_Panel("hold 1.5 MAN AUTO");
    ASSERT_TRUE(sim_Wait([] { return McState.CarMode == 2; }, 3000)) << sim_Panel("state");
}
static i32 alarms_Shown() { return get_Nb_Alarms_Display(); }

TEST_F(Run, to_and_fro_until_it_is_stopped) {
    start_Standard_Run();
    EXPECT_TRUE(sim_Wait([] { return sim_Passes().size() >= 15; }, 100000)) << sim_Panel("state");
    const auto passes = sim_Passes();
    // Of 15 passes, those at index 7 to 13 are checked; the last one only supplies a direction to
    // compare with.
    for (size_t i = passes.size() - 8; i < passes.size() - 1; ++i) {
        EXPECT_NE(passes[i].direction, passes[i + 1].direction);
        // The ends swap with the direction, so they are sorted before the comparison.
        const i32 right = std::min(passes[i].from, passes[i].to),
                  left = std::max(passes[i].from, passes[i].to);
        EXPECT_LE(right, Cnt.Pos_First);
        // On the left a pass must go beyond the last needle, by the selector distance SelCnt_Dist.
        EXPECT_GE(left, Cnt.Pos_Sel_End);
    }
    EXPECT_EQ(0, alarms_Shown());

    ctrl_Run_Stop();
    EXPECT_TRUE(sim_Wait([] { return McState.isWorking == 0; }, 30000)) << sim_Panel("state");
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    EXPECT_EQ(0, sim_Carriage_Speed());
    EXPECT_EQ(0, alarms_Shown());
}

TEST_F(Run, cover_stops_the_carriage) {
    McState.Sec_Cover = 1;
    start_Standard_Run();
    // The carriage has to be under way before the cover opens, or a standstill would prove
    // nothing.
    ASSERT_TRUE(sim_Wait([] { return sim_Carriage() > 2500; }, 10000));
    sim_Panel("cover open");
    EXPECT_TRUE(sim_Wait([] { return sim_Carriage_Speed() == 0; }, 1000));
    EXPECT_EQ(0, McState.CarMode);
    EXPECT_EQ(3, sim_Output(STATE_LMP));
    EXPECT_GT(alarms_Shown(), 0);
}

TEST_F(Run, board_that_fails_a_command_stops_the_run) {
    start_Standard_Run();
    sim_Panel("fail CAR_MOT 128 1");
    // The run is given up first; the carriage then gets its own time to come to rest.
    EXPECT_TRUE(sim_Wait([] { return McState.CarMode == 0; }, 20000));
    EXPECT_TRUE(sim_Wait([] { return sim_Carriage_Speed() == 0; }, 5000));
    EXPECT_GT(alarms_Shown(), 0);
}
