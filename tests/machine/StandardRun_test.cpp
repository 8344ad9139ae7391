// The run without a program: the carriage to and fro, on the simulated machine, without screen.
#include "carriage/CarriageRepos.h"
#include "comm/CmdNow.h"
#include "comm/MT_Generic_Out.h"
#include "machine/Machine_Fixture.h"
#include "screens/InterfacesInternal.h"
#include <thread>

using StandardRun = Machine;

// The run was stopped. Between two passes the carriage stands too, but goes on by itself.
static bool is_Stopped() { return McState.CarMode == CAR_MODE_STOP && McState.CarMvt == CAR_MVT_STOP; }

static bool start_Automatic() {
    sim_Panel("press MAN");
    if (!sim_Wait([] { return McState.CarMode == CAR_MODE_MANUAL; }, 2000)) return false;
    sim_Panel("press AUTO");
    const bool automatic = sim_Wait([] { return McState.CarMode == CAR_MODE_AUTO; }, 3000);
    sim_Panel("release AUTO");
    sim_Panel("release MAN");
    return automatic;
}

// Waits for this many reversals; false when automatic running ends or it takes too long.
static bool run_Passes(i32 passes) {
    u8 direction = McState.DirMask;
    i32 turns = 0;
    sim_Wait(
        [&] {
            turns += McState.DirMask != direction;
            direction = McState.DirMask;
            return turns >= passes || McState.CarMode != CAR_MODE_AUTO;
        },
        passes * 10000);
    return turns >= passes && McState.CarMode == CAR_MODE_AUTO;
}

static bool begin_Run() {
    pause(200); // the thread begins by clearing what an earlier run left
    Work.RunCalc = 1;
    if (!sim_Wait([] { return McState.isWorking && CmdManage.READ_NextIndex == NEXT_TAKEN; }, 10000))
        return false;
    pause(500); // the boards arm the buttons one answer after the other
    return start_Automatic();
}

TEST_F(StandardRun, reverses_steadily) {
    ASSERT_TRUE(begin_Run());
    EXPECT_TRUE(run_Passes(20));
}

TEST_F(StandardRun, parks_at_the_right_when_asked_to_stop) {
    for (i32 run = 0; run < 2; ++run) { // and again
        ASSERT_TRUE(begin_Run()) << run;
        ASSERT_TRUE(run_Passes(2));
        ctrl_Run_Stop();
        ASSERT_TRUE(wait([] { return !McState.isWorking; }, 60));
        EXPECT_EQ(1, sim_Input(CAR_INIT));
        EXPECT_EQ(0, sim_Carriage_Speed());
        EXPECT_EQ(0, sim_Output(AUTO_LMP));
    }
}

// Anything stops the carriage, in the middle of a pass or at the turn: MAN and AUTO send it on from there.
struct Stop {
    const char *trip, *mend;
    i32 alarms;
};
static void PrintTo(const Stop& stop, std::ostream* out) { *out << stop.trip; }
class Stopped : public StandardRun, public testing::WithParamInterface<Stop> {};
TEST_P(Stopped, goes_on_from_there) {
    ASSERT_TRUE(begin_Run());
    const i32 length = Cnt.Pos_Sel_End - Cnt.Pos_First;
    for (const i32 place : {Cnt.Pos_First + length / 3, Cnt.Pos_Sel_End - 100}) {
        ASSERT_TRUE(run_Passes(2));
        ASSERT_TRUE(sim_Wait([=] { return sim_Carriage() > place && sim_Carriage_Speed() > 0; }, 30000));
        sim_Panel(GetParam().trip);
        ASSERT_TRUE(sim_Wait(is_Stopped, 3000)) << McState.CarMode << McState.CarMvt;
        EXPECT_EQ(0, sim_Carriage_Speed());
        EXPECT_EQ(GetParam().alarms, get_Nb_Alarms_Display());
        sim_Panel(GetParam().mend);
        EXPECT_TRUE(sim_Wait([] { return get_Nb_Alarms_Display() == 0; }, 1000));
        pause(2000);
        EXPECT_EQ(1, ErrState.Power_On); // the power is back after the emergency stop
        ASSERT_TRUE(start_Automatic());
    }
    EXPECT_TRUE(run_Passes(3));
}
INSTANTIATE_TEST_SUITE_P(All, Stopped,
                         testing::Values(Stop{"press AUTO", "release AUTO", 0},
                                         Stop{"cover open", "cover closed", 1},
                                         Stop{"press STOP", "release STOP", 2}));

TEST_F(StandardRun, moves_by_hand_while_MAN_is_held) {
    ASSERT_TRUE(begin_Run());
    ASSERT_TRUE(run_Passes(2));
    sim_Panel("press AUTO");
    sim_Panel("release AUTO");
    ASSERT_TRUE(sim_Wait(is_Stopped, 3000));
    sim_Panel("press MAN");
    EXPECT_TRUE(sim_Wait([] { return sim_Carriage_Speed() != 0; }, 1000));
    sim_Panel("press AUTO"); // released in less than a second
    pause(500);
    sim_Panel("release AUTO");
    pause(1500);
    EXPECT_EQ(CAR_MODE_MANUAL, McState.CarMode);
    sim_Panel("release MAN");
    EXPECT_TRUE(sim_Wait([] { return McState.CarMvt == CAR_MVT_STOP && sim_Carriage_Speed() == 0; }, 2000));
}

// The stop at the turn gets lost, or only its answer: it is sent again, and the run goes on.
TEST_F(StandardRun, a_lost_stop_is_sent_again) {
    ASSERT_TRUE(begin_Run());
    for (const char* trouble : {"silent CAR_MOT 1 14", "answer CAR_MOT lost 2"}) {
        ASSERT_TRUE(run_Passes(2)) << trouble;
        ASSERT_TRUE(sim_Wait([] { return sim_Carriage_Speed() > 50; }, 30000));
        sim_Panel(trouble);
        EXPECT_TRUE(run_Passes(3)) << trouble;
        EXPECT_EQ(0, get_Nb_Alarms_Display());
    }
}

// The drive of the carriage does not answer any more: it could not be stopped either.
TEST_F(StandardRun, a_silent_drive_is_reported) {
    ASSERT_TRUE(begin_Run());
    ASSERT_TRUE(run_Passes(2));
    ASSERT_TRUE(sim_Wait([] { return sim_Carriage_Speed() > 50; }, 30000));
    sim_Panel("silent CAR_MOT");
    may_Notice = "left buffer";
    EXPECT_TRUE(sim_Wait([] { return get_Nb_Alarms_Display() > 0; }, 30000));
    EXPECT_TRUE(sim_Wait(is_Stopped, 30000));
    EXPECT_EQ(1, McState.Run);
}

TEST_F(StandardRun, a_missing_answer_holds_the_reversal_and_is_reported) {
    ASSERT_TRUE(begin_Run());
    ASSERT_TRUE(run_Passes(2));
    sim_Panel("silent CLEAN");
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_setOut(buffer, boards_of(CLEAN), ANSWER_WANTED, CLEAN, POS_NOW, 0, 0));
    });
    ASSERT_TRUE(sim_Wait([] { return get_Nb_Alarms_Display() == 1; }, 30000));
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    EXPECT_EQ(0, sim_Carriage_Speed());
}

TEST_F(StandardRun, waits_before_a_pass_for_the_operator) {
    ASSERT_TRUE(begin_Run());
    ASSERT_TRUE(run_Passes(2));
    McState.Break_Pending = 1; // the stop time set by the operator has come
    ASSERT_TRUE(sim_Wait([] { return McState.Break_Reached != 0; }, 30000));
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    EXPECT_EQ(3, sim_Output(STATE_LMP));
    McState.Break_Pending = 0; // he takes it back before he answers the alarm
    pause(1000);
    EXPECT_EQ(0, sim_Carriage_Speed());
    EXPECT_EQ(WaitAccel, McState.Reversal);
    running_Pass().BreakPoint = next_Pass().BreakPoint = 1; // the program asks for it in both rows
    reset_AlarmConfirmation();
    pause(500);
    ASSERT_TRUE(start_Automatic());
    EXPECT_TRUE(run_Passes(2));
}

// The operator holds it until the carriage has reached the sensor.
TEST_F(StandardRun, MAN_brings_the_carriage_home) {
    get_Keycode = [] {
        sleep_ms(10);
        return u16{KEY_NONE};
    };
    sim_Panel("carriage 100");
    std::thread operator_([] {
        const auto arrived = [] { return EventManage.Event != 0 || McState.DirMask == 0; };
        sim_Wait([] { return Component[MAN_BUTTON].Callback != nullptr; }, 60000);
        // The boards begin to watch the button a moment later: an early press is repeated.
        for (i32 i = 0; i < 20 && !arrived(); i++) {
            sim_Panel("press MAN");
            if (sim_Wait([=] { return McState.CarMode == CAR_MODE_MANUAL || arrived(); }, 3000))
                sim_Wait(arrived, 120000);
            sim_Panel("release MAN");
        }
    });
    EXPECT_EQ(1, ctrl_Car_RL_LR(0x80));
    operator_.join();
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    EXPECT_EQ(0, McState.DirMask);
    EXPECT_EQ(0, sim_Carriage_Speed());
    EXPECT_EQ(CAR_MVT_STOP, McState.CarMvt);
}
