// Commands to single components, through to the simulated boards and back.
#include "carriage/PowerInputs.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Vocabulary.h"
#include "machine/Machine_Fixture.h"
#include "records/Racking.h"
#include "records/Work.h"

using Components = OnTheBus;

// The board mask of CLEAN is swapped while the test runs, and every command finds its board
// through that mask. So the real one is kept in `board` and put back after each experiment.
TEST_F(Components, are_read_and_switched_and_failures_are_told) {
    EXPECT_EQ(1, get_In_Static(CAR_INIT));
    EXPECT_EQ(0, get_In_Static(CAR_END));
    EXPECT_EQ(sim_Carriage(), get_In_Analog_Static(CAR_ENC));
    const u64 board = boards_of(CLEAN);
    Component[CLEAN].Mask = 6; // two boards
    // A read has one value to return, so a mask with bits 1 and 2 set ends in a negative code and
    // not in the state of either board.
    EXPECT_EQ(-898, get_In_Static(CLEAN));
    Component[CLEAN].Mask = board;
    EXPECT_EQ(0, set_Out_Static(CLEAN, 1));
    EXPECT_EQ(1, sim_Output(CLEAN));
    Component[CLEAN].Mask = 0; // not fitted
    // With mask 0 the command counts as done but reaches no board: the output, still 1 from
    // before, proves it.
    EXPECT_EQ(0, set_Out_Static(CLEAN, 0));
    Component[CLEAN].Mask = board;
    EXPECT_EQ(1, sim_Output(CLEAN));
    sim_Panel("fail CLEAN 12 2");
    // A refusal comes back as its negated code, here 12 as -12.
    EXPECT_EQ(-12, set_Out_Static(CLEAN, 0));
    sim_Panel("silent CLEAN 2");
    const i64 start = clock_ms();
    EXPECT_EQ(ANS_ERR_TIMEOUT, set_Out_Static(CLEAN, 0));
    // The lower bound proves that the answer was really waited for. The command after it succeeds,
    // so a timeout leaves nothing behind that spoils the next exchange.
    EXPECT_GE(clock_ms() - start, 950);
    EXPECT_EQ(0, set_Out_Static(CLEAN, 0));
}

TEST_F(Components, are_moved_and_homed_and_the_place_is_known) {
    i16 value = -1;
    // The last argument chooses between a place (0) and a distance (1): first to 40, then by -5
    // from there, which gives 35.
    EXPECT_EQ(0, move_Mot_Static(RACK_MOT, 40, 5000, RACK_MOT_RAMP, 0));
    EXPECT_EQ(40, Racking.MotPos);
    EXPECT_EQ(0, move_Mot_Static(RACK_MOT, -5, 5000, RACK_MOT_RAMP, 1));
    EXPECT_EQ(35, Racking.MotPos);
    EXPECT_EQ(0, get_Mot_Position_Static(RACK_MOT, &value));
    EXPECT_EQ(35, value);
    sim_Panel("fail RACK_MOT 128 1");
    EXPECT_EQ(-128, move_Mot_Static(RACK_MOT, 0, 5000, RACK_MOT_RAMP, 0));
    // A refused move must leave the known place alone: still 35, not the target 0.
    EXPECT_EQ(35, Racking.MotPos);
    sim_Panel("lose RACK_MOT 3");
    EXPECT_EQ(0, init_Mot_Static(RACK_MOT, 0, &value));
    // Homing hands back through `value` the 3 that the motor had lost.
    EXPECT_EQ(3, value);
    // Restoring sets the place to the number given, without regard to the 0 of the homing before.
    EXPECT_EQ(0, init_Mot_Restore_Static(RACK_MOT, 77));
    EXPECT_EQ(77, sim_Motor(RACK_MOT));
    EXPECT_EQ(0, Mot_Autophasing_Static(CAR_MOT));
    EXPECT_EQ(0, Mot_Autophasing_Static(YARN_KNOT_H1 + 1000)); // not fitted
    // The homing of the carriage ends with an answer of its own.
    sim_Panel("carriage 3");
    // The caller may pass no place for the value when it does not need it.
    EXPECT_EQ(0, init_Mot_Static(CAR_MOT, 1, nullptr));
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

TEST_F(Components, the_main_switches_stay_watched_after_a_clean_up) {
    // This callback is planted so that its removal can be seen; those of the two main switches
    // must survive the same call.
    Component[COVER_SEC].Callback = manage_DisabledError;
    EXPECT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask));
    EXPECT_EQ(nullptr, Component[COVER_SEC].Callback.load());
    EXPECT_NE(nullptr, Component[GENERAL_ON].Callback.load());
    EXPECT_NE(nullptr, Component[MACHINE_ON].Callback.load());
}

TEST_F(Components, a_silent_board_does_not_hide_that_the_machine_is_switched_off) {
    sim_Panel("silent YG_L_1 2");
    // One silent board makes the whole call return a timeout, yet the watch on the other boards
    // must be in force afterwards.
    EXPECT_EQ(ANS_ERR_TIMEOUT, send_DisabledError_All(Broadcast[CAN_A].Mask));
    sim_Panel("machine off");
    EXPECT_TRUE(sim_Wait([] { return !McState.Run; }, 2000));
}

// The watch that is set again after each report gets lost: the next one comes all the same.
TEST_F(Components, the_emergency_stop_stays_watched_when_a_frame_gets_lost) {
    EXPECT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask));
    for (const char* loss : {"silent STOP_EM 1 3", "answer STOP_EM lost"})
        for (const char* hand : {"press STOP", "release STOP"}) {
            SCOPED_TRACE(std::string(loss) + ", " + hand);
            // Cleared in each of the four rounds, otherwise the report of the round before would
            // satisfy the wait.
            ErrState.Power_Went = 0;
            sim_Panel(loss);
            sim_Panel(hand);
            EXPECT_TRUE(sim_Wait([] { return ErrState.Power_Went != 0; }, 1000));
            sleep_ms(500);
        }
}

TEST_F(Components, take_commands_during_a_run_without_waiting) {
    EXPECT_EQ(0, set_Out_General(CLEAN, 1));
    EXPECT_EQ(1, sim_Output(CLEAN));
    Work.RunCalc = 1; // no answer is waited for
    CmdManage.READ_BuildIndex = 0;
    EXPECT_EQ(0, set_Out_General(CLEAN, 0));
    // Without waiting, the return value says nothing about the output, so the board gets up to 100
    // ms to switch it.
    EXPECT_TRUE(sim_Wait([] { return sim_Output(CLEAN) == 0; }, 100));
    EXPECT_EQ(0, CmdStruct[0].NbAns_Waited);
    CmdManage.READ_BuildIndex = -1; // a run is starting
    // While the build index is -1 there is no buffer to build in, and the command is turned down
    // at once.
    EXPECT_EQ(-1, set_Out_General(CLEAN, 1));
    Work.RunCalc = 0;
    CmdManage.READ_BuildIndex = 0;
    Shock.NbValues = 4;
    EXPECT_EQ(0, set_Conf_Shock());
}
