// The knitting time of a piece: its clock stops whenever the carriage stands.
#include "carriage/PieceClock.h"
#include "carriage/Restart.h"
#include "machine/Machine_Fixture.h"
#include "screens/InterfacesInternal.h"

// Stop and Mend are commands for sim_Panel: the first brings the carriage to a stand, the second
// takes the cause away again. Name becomes the suffix of the test.
struct T_StopCase {
    const char *Name, *Stop, *Mend;
};
void PrintTo(const T_StopCase& c, std::ostream* out) { *out << c.Name; }

class PieceTimes : public Machine, public testing::WithParamInterface<T_StopCase> {};

TEST_P(PieceTimes, stand_with_the_carriage) {
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(0);
    // The second piece is there to show that the clock begins again near zero after the first.
    knit("jersey", 2);
    const i64 set_off = clock_Time();
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    sim_Panel(GetParam().Stop);
    ASSERT_TRUE(wait(stands, 10));
    const i32 knitted = knitting_Time();
    EXPECT_NEAR(clock_Time() - set_off, knitted, 3);
    pause(60000);
    EXPECT_EQ(knitted, knitting_Time());
    // Must come before press_Auto: in the case "hand", AUTO is still held down from the stop.
    sim_Panel(GetParam().Mend);
    pause(2000);
    reset_AlarmConfirmation();
    press_Auto();
    EXPECT_NEAR(knitted, knitting_Time(), 2);
    const i64 again = clock_Time();
    ASSERT_TRUE(wait([] { return Work.Pieces_Done == 1; }, 400));
    // The time before the stop is kept and added to: 40 s before it and 200 s after it must give
    // about 240.
    EXPECT_NEAR(clock_Time() - again + knitted, Work.Time_Last_UnStop, 3);
    // Time_Last includes the stand, so the minute of pause alone must separate the two.
    EXPECT_LT(Work.Time_Last_UnStop + 60, Work.Time_Last);
    EXPECT_LT(knitting_Time(), 3); // the next one
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 100));
}
INSTANTIATE_TEST_SUITE_P(Any, PieceTimes,
                         testing::Values(T_StopCase{"hand", "press AUTO", "release AUTO"},
                                         T_StopCase{"cover", "cover open", "cover closed"},
                                         T_StopCase{"emergency", "press STOP", "release STOP"},
                                         T_StopCase{"alarm", "input YARN_SEC_H1 1", "mend"},
                                         T_StopCase{"supply", "supply fault", "supply ok"}),
                         [](const auto& test) { return test.param.Name; });

TEST_F(Machine, PieceTimesLeaveOutWhatStoodInTheStart) {
    may_Notice = KNITTED_OFF;
    knit("jersey", 1);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    toggle_Stop_And_Restart();
    ASSERT_TRUE(wait([] { return Package.Synth_Panel && Work.Nb_Pass > 4; }, 200));
    stop_Row();
    pause(100000);
    press_Auto();
    const i64 again = clock_Time();
    ASSERT_TRUE(wait([] { return Work.Pieces_Done == 1; }, 1000));
    // The clock is read only after the stand, so the margin of 30 has to cover what ran before it.
    EXPECT_NEAR(clock_Time() - again, Work.Time_Last_UnStop, 30);
    EXPECT_LT(Work.Time_Last_UnStop + 90, Work.Time_Last);
    ASSERT_TRUE(wait(is_Idle, 100));
}

// No carriage runs here: batch, panel and mode are set by hand, and the clock functions are called
// directly.
TEST_F(OnTheBus, PieceTimesCountAStopOnce) {
    Package.Batch = 1;
    Package.Current = 2;
    McState.CarMode = CAR_MODE_AUTO;
    begin_PieceClock();
    begin_PanelClock();
    run_PieceClock(); // the clock was not stopped
    EXPECT_EQ(0, Work.Stops.Total);
    stop_PieceClock();
    sleep_ms(3000);
    // Must not move the beginning of the stop: counted from here, only about 3 s would be left of
    // the 6, and the total would miss 5.
    stop_PieceClock(); // belongs to the same stop
    sleep_ms(3000);
    run_PieceClock();
    run_PieceClock();
    EXPECT_GE(Work.Stops.Total, 5);
    EXPECT_EQ(Work.Stops.Total, Package.Panel[2].Stops.Total);
    EXPECT_EQ(0, Work.Stops.Since);
}
