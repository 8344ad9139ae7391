// Everything that can end a run before its program does: the machine stops, says why, and can start again.
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageManage.h"
#include "carriage/PowerInputs.h"
#include "gui/sgr2dfb.h"
#include "hmi/DFB_Modal.h"
#include "machine/Machine_Fixture.h"
#include "program/Save.h"
#include "records/Fabric.h"
#include "screens/HMI_Dispatch.h"
#include "screens/InterfacesInternal.h"
#include "screens/production/Counters.h"

class Stops : public Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        knit("jersey", 3);
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    }
    // "Stop now": one request ends the run, wherever the carriage is.
    static void give_Up() {
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 60));
        EXPECT_EQ(0, sim_Carriage_Speed());
    }
    static void knit_Again() {
        Work.Pieces_ToDo = 1;
        const i32 done = Work.Pieces_Done;
        start(RUN_KNIT);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 400)) << Work.Nb_Pass;
        EXPECT_EQ(done + 1, Work.Pieces_Done);
    }
};

TEST_F(Stops, now_parks_the_carriage_and_keeps_the_order) {
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(1, sim_Input(CAR_INIT)); // parked, not left on the bed
    EXPECT_EQ(0, Work.Pieces_Done);
    EXPECT_EQ(3, Work.Pieces_ToDo);
    start(RUN_STANDARD);
    EXPECT_EQ(0, piece_Time()); // no piece has begun
    give_Up();
    knit_Again();
}

// The cause of the alarm persists, so the alarm comes back at once.
TEST_F(Stops, an_alarm_over_a_question_leaves_it_answerable) {
    Stop_Allowed = 0;
    i32 taken = 0;
    for (const u16 key : {u16{KEY_OK}, u16{KEY_OK}, KEY_TOUCH_PRESS}) {
        sim_Panel("input YARN_SEC_H1 1");
        ASSERT_TRUE(wait([] { return ErrState.Displayed == 1; }, 20));
        EXPECT_FALSE(ends_Run_Displayed());
        mousepos = {1, 400, 30}; // on the alarm
        acknowledge_Alarm(KEY_NONE);
        pause(600); // time to read it
        taken += acknowledge_Alarm(key) == KEY_NONE;
        EXPECT_EQ(key == KEY_TOUCH_PRESS ? 2 : 1, taken);
    }
    Stop_Allowed = 1;
    sim_Panel("mend");
    give_Up();
}

// The operator stops the carriage so late on its way home that it rolls past the end of the pass, and then takes it on
// by hand at once.
TEST_F(Stops, the_carriage_stands_when_MAN_is_released_at_the_end_of_the_last_pass) {
    ctrl_Run_Stop();
    const auto arrives = [] {
        return Work.Stop_Decel && McState.DirMask && sim_Carriage() < running_Pass().CarPos_R + 40;
    };
    ASSERT_TRUE(wait(arrives, 60));
    for (const char* hand : {"press AUTO", "release AUTO", "press MAN"}) {
        sim_Panel(hand);
        pause(30);
    }
    pause(1000);
    sim_Panel("release MAN");
    pause(1000);
    EXPECT_TRUE(stands());
    give_Up();
}

// AUTO stops it just before the sensor where it parks, and MAN is pressed before it has come to rest.
TEST_F(Stops, the_carriage_is_not_driven_on_when_it_rolls_over_its_sensor) {
    for (const i32 before : {12, 16}) { // counts
        ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 400));
        ASSERT_TRUE(sim_Wait([=] { return sim_Carriage() <= Cnt.Pos_Parked + before; }, 60000));
        for (const char* hand : {"press AUTO", "release AUTO", "press MAN"}) {
            sim_Panel(hand);
            sim_Wait([] { return false; }, 15);
        }
        pause(1000);
        sim_Panel("release MAN");
        press_Auto();
    }
    give_Up();
}

// The carriage runs on to the end of its travel. There the event is asked for again, and the carriage turns, or parks.
TEST_F(Stops, a_lost_event_of_a_pass_is_asked_for_again) {
    const auto lose = [](u32 side, bool end, const char* frames) {
        ASSERT_TRUE(wait([=] { return McState.DirMask != side; }, 60));
        ASSERT_TRUE(wait([=] { return McState.DirMask == side && is_Car_Moving(); }, 60));
        const T_CmdStruct& pass = running_Pass();
        const i32 place = end    ? side ? pass.CarPos_R : pass.CarPos_L
                          : side ? pass.CarPos_L - System.Centre[0] // allows the next pass
                                 : pass.CarPos_R + System.Centre[0];
        ASSERT_TRUE(sim_Wait([=] { return std::abs(sim_Carriage() - place) < 6; }, 60000));
        sim_Panel(frames);
    };
    for (const u32 side : {0u, 0x80u}) { // left, right
        for (const bool end : {true, false}) {
            SCOPED_TRACE(std::to_string(side) + (end ? " end" : " next pass"));
            lose(side, end, "lost 1");
            EXPECT_TRUE(wait([=] { return McState.DirMask != side && is_Car_Moving(); }, 8));
        }
        // The operator stops the carriage where it waits for the next pass.
        lose(side, false, "lost 1");
        ASSERT_TRUE(sim_Wait([] { return McState.Reversal == WaitNextBuffer; }, 60000));
        stop_Row();
        press_Auto();
        EXPECT_TRUE(wait([=] { return McState.DirMask != side && is_Car_Moving(); }, 8));
        // The report from the end of the travel gets lost, too: the operator starts the carriage again.
        lose(side, true, "lost 2");
        ASSERT_TRUE(wait([] { return sim_Carriage_Speed() == 0; }, 60));
        stop_Row();
        press_Auto();
        EXPECT_TRUE(wait([=] { return McState.DirMask != side && is_Car_Moving(); }, 8));
    }
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait([] { return !McState.Decel_Reversal || Work.Stop_Decel; }, 400));
    lose(0x80, true, "lost 1");
    ASSERT_TRUE(wait(is_Idle, 20));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Before the end of the travel its board stops the carriage, and reports that. The carriage goes on slowly.
TEST_F(Stops, the_carriage_parks_although_a_report_on_its_way_home_gets_lost) {
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 400));
    ASSERT_TRUE(sim_Wait([] { return Car_Speed.Current == Car_Speed.CarDecel_Vel; }, 5000));
    sim_Panel("lost 1");
    ASSERT_TRUE(wait(is_Idle, 20));
    EXPECT_EQ(1, Work.Pieces_Done);
}

TEST_F(Stops, after_a_piece_leaves_the_others_to_do) {
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(2, Work.Pieces_ToDo);
    EXPECT_EQ(104, Sample.Data[0].ModParam.NbPass);
    EXPECT_EQ(0, Work.Stop & STOP_PIECE);
}

// Neither by staying on MAN and AUTO, nor by releasing them while a take-down button is held.
TEST_F(Stops, hands_that_have_stopped_the_carriage_do_not_start_it_again) {
    for (const std::string first : {"MAN", "AUTO"}) {
        sim_Panel("press " + first);
        sim_Panel(first == "MAN" ? "press AUTO" : "press MAN");
        ASSERT_TRUE(wait(stands, 5));
        pause(6000); // meanwhile the places of the guides are kept
        EXPECT_TRUE(stands()) << first;
        EXPECT_EQ(753, carriage_Awaits()); // the message line asks to release the buttons
        sim_Panel("release MAN");
        sim_Panel("release AUTO");
        press_Auto();
    }
    stop_Row();
    sim_Panel("press MAN");
    ASSERT_TRUE(wait([] { return McState.CarMode == CAR_MODE_MANUAL; }, 30));
    sim_Panel("press AUTO");
    ASSERT_TRUE(wait([] { return McState.CarMode == CAR_MODE_AUTO; }, 30));
    for (const char* hand : {"press CLOSE", "release MAN", "release AUTO", "release CLOSE"}) sim_Panel(hand);
    ASSERT_TRUE(wait(stands, 5));
    pause(6000);
    EXPECT_TRUE(stands());
    press_Auto();
    give_Up();
}

// A board error, then a stop point. The guides' places are kept, and the turn is completed, only after the answer.
TEST_F(Stops, hands_that_come_before_an_alarm_is_answered_do_not_start_the_carriage) {
    for (const bool at_Point : {false, true}) {
        SCOPED_TRACE(at_Point);
        if (at_Point)
            McState.Break_Pending = 1;
        else
            sim_Panel("error IO 19");
        ASSERT_TRUE(wait([] { return ErrState.Displayed != 0; }, 30));
        for (const char* hand : {"press MAN", "press AUTO"}) sim_Panel(hand);
        pause(500);
        reset_AlarmConfirmation();
        pause(6000);
        EXPECT_TRUE(stands());
        EXPECT_EQ(753, carriage_Awaits()); // the message line asks to release the buttons
        for (const char* hand : {"release MAN", "release AUTO"}) sim_Panel(hand);
        press_Auto();
    }
    give_Up();
}

// The operator releases MAN and presses it again before the carriage has come to rest.
using AnyGuides = OnMachine<const char*>;
INSTANTIATE_TEST_SUITE_P(All, AnyGuides, testing::Values("", "solenoid_guides"));
TEST_P(AnyGuides, move_on_when_MAN_is_pressed_again_at_once) {
    const auto moves = [] { return McState.CarMode == CAR_MODE_MANUAL; };
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    stop_Row();
    sim_Panel("press MAN");
    ASSERT_TRUE(wait(moves, 5));
    pause(1000);
    sim_Panel("release MAN");
    pause(20);
    sim_Panel("press MAN");
    EXPECT_TRUE(wait(moves, 5));
    {
        const Sim_Access access;
        EXPECT_TRUE(watch_Armed(MAN_BUTTON, 0, 0)); // the release stops the carriage, as after any press
    }
    sim_Panel("release MAN");
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 600));
}

// ---- After a run the boards watch no inputs any more: the next start moves the cams, whose inputs would stop it.

static std::string watched_Inputs() { // besides those that are watched outside runs, too
    const Sim_Access access;
    std::string names;
    for (u16 id = 0; id < NB_COMPONENT_NAMES; id++)
        if ((watch_Armed(id, 0) || watch_Armed(id, 1)) && id != GENERAL_ON && id != MACHINE_ON &&
            id != STOP_EM && id != ALIM_FAULT)
            names += std::string(" ") + get_Component_Name(id);
    return names;
}

// The board reports the closed cover while the run ends, each time a little later.
using Inputs = OnMachine<const char*>;
INSTANTIATE_TEST_SUITE_P(All, Inputs, testing::Values("", "solenoid_guides"));
TEST_P(Inputs, are_not_watched_after_a_run_that_was_given_up_as_a_cover_closed) {
    for (i32 moment = 0; moment < 20; moment++) {
        start(RUN_STANDARD);
        press_Auto();
        pause(1000);
        sim_Panel("cover open");
        ASSERT_TRUE(wait(stands, 10));
        sleep_ms(moment);
        sim_Panel("cover closed");
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 60));
        EXPECT_EQ("", watched_Inputs()) << moment;
    }
}
TEST_F(Stops, an_alarm_answered_while_the_run_ends_leaves_no_input_watched) {
    sim_Panel("input YARN_SEC_H1 1");
    ASSERT_TRUE(wait(stands, 10));
    sim_Panel("cover open");
    pause(300);
    sim_Panel("mend");
    ctrl_Run_Stop();
    sim_Panel("cover closed"); // now the broken yarn is shown again
    sleep_ms(900);
    EXPECT_TRUE(ErrState.Displayed && is_Machine_Running());
    reset_AlarmConfirmation();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ("", watched_Inputs());
}

// Once released, each of these buttons stops it again.
TEST_F(Stops, a_held_take_down_button_keeps_the_carriage_standing) {
    for (const char* hand : {"press CLOSE", "press OPEN", "release OPEN", "press MAN"}) {
        sim_Panel(hand);
        pause(3000);
        EXPECT_TRUE(stands()) << hand;
    }
    sim_Panel("release CLOSE");
    sim_Panel("release MAN");
    press_Auto();
    sim_Panel("press CLOSE");
    EXPECT_TRUE(wait(stands, 5));
    sim_Panel("release CLOSE");
    sim_Panel("press MAN");
    ASSERT_TRUE(wait([] { return McState.CarMode == CAR_MODE_MANUAL; }, 30));
    for (const char* hand : {"press CLOSE", "release CLOSE", "release MAN"}) sim_Panel(hand); // a short tap
    press_Auto();
    give_Up();
}

// The board misses the command to report the release of AUTO. The first press of MAN sends it again.
TEST_F(Stops, the_next_press_mends_a_button_whose_release_was_not_reported) {
    sim_Panel("silent AUTO_BUTTON");
    sim_Panel("press AUTO");
    ASSERT_TRUE(wait(stands, 5));
    sim_Panel("release AUTO");
    pause(100);
    sim_Panel("mend");
    pause(3000);
    reset_AlarmConfirmation();
    sim_Panel("hold 1 MAN");
    pause(3000);
    press_Auto();
    stop_Row();
    give_Up();
}

// AUTO has started the fast pull of the take-down. No button that is held brings it back.
TEST_F(Stops, an_emergency_stop_ends_a_fast_pull_for_good) {
    stop_Row();
    for (const char* hand :
         {"press AUTO", "release AUTO", "press CLOSE", "press STOP", "release CLOSE", "release STOP"}) {
        sim_Panel(hand);
        pause(200);
    }
    pause(10000);
    EXPECT_EQ(0, sim_Output(TKDW_UP_MOT));
    press_Auto();
    give_Up();
}

// A button of the rollers that is held when the power returns doesn't turn them. One that is pressed just then does.
TEST_F(Stops, the_rollers_wait_for_a_hand_when_the_power_returns) {
    stop_Row();
    for (const i32 held : {0, 1, 2000}) {
        sim_Panel("press STOP");
        pause(3000);
        sim_Panel("press OPEN");
        if (held) pause(held);
        sim_Panel("release STOP");
        pause(300);
        EXPECT_EQ(held == 0, sim_Output(TKDW_UP_MOT) != 0) << held;
        sim_Panel("release OPEN");
        pause(300);
    }
    give_Up();
}

// The cover opens at several moments of a pass.
TEST_F(Stops, a_run_goes_on_once_the_cover_is_closed) {
    for (i32 moment : {0, 400, 800, 1300}) {
        SCOPED_TRACE(moment);
        const i32 pass = Work.Nb_Pass;
        sleep_ms(moment);
        sim_Panel("cover open");
        ASSERT_TRUE(wait(stands, 10));
        EXPECT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 5));
        EXPECT_EQ(1, Work.RunCalc);
        sim_Panel("cover closed");
        ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() == 0; }, 10));
        press_Auto();
        ASSERT_TRUE(wait([&] { return Work.Nb_Pass > pass + 4; }, 60));
    }
    give_Up();
}

TEST_F(Stops, an_open_cover_stays_on_the_screen_when_the_run_is_given_up) {
    sim_Panel("cover open");
    ASSERT_TRUE(wait(stands, 10));
    give_Up();
    EXPECT_TRUE(Screen.Alarm.Pending); // the cover is still open
    sim_Panel("cover closed");
    EXPECT_TRUE(wait([] { return !Screen.Alarm.Pending; }, 5));
    knit_Again();
}

TEST_F(Stops, an_emergency_stop_leaves_a_run_that_can_end) {
    sim_Panel("press STOP");
    ASSERT_TRUE(wait(stands, 10));
    EXPECT_EQ(0, ErrState.Power_On);
    give_Up();
}

// The run ends without a press of MAN.
TEST_F(Stops, the_next_run_has_power_after_an_emergency_stop_at_home) {
    ctrl_Run_Stop();
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_INITIALIZED; }, 60));
    sim_Panel("press STOP");
    ASSERT_TRUE(wait(is_Idle, 60));
    sim_Panel("release STOP");
    pause(500);
    knit_Again();
}

// The boards already have the new direction, and lose what they should do at the turn. The simulated machine checks
// the stitch sizes of the next row.
TEST_F(Machine, the_next_row_is_whole_after_an_emergency_stop_at_the_turn) {
    knit("transfer");
    i32 next = 2;
    const auto turns = [&] { return Work.Nb_Pass >= next && McState.CarMvt == CAR_MVT_STOPPING; };
    while (wait([&] { return is_Idle() || turns(); }, 100) && !is_Idle()) {
        pause(30); // the boards get the new direction
        sim_Panel("press STOP");
        pause(300);
        sim_Panel("release STOP");
        pause(3000);
        next = Work.Nb_Pass + 3;
        press_Auto();
    }
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The board refuses to report when a switch is released.
TEST_F(Stops, MAN_sends_again_what_a_board_refused_to_watch) {
    sim_Panel("fail CAR_OVER_RUN 5 2");
    sim_Panel("input CAR_OVER_RUN 1");
    ASSERT_TRUE(wait(stands, 10));
    sim_Panel("mend");
    pause(1000);
    for (i32 i = 0; i < 3 && get_Nb_Alarms_Display() > 0; i++) {
        reset_AlarmConfirmation();
        sim_Panel("hold 1 MAN");
        pause(3000);
    }
    EXPECT_EQ(0, get_Nb_Alarms_Display());
    press_Auto();
    const i32 pass = Work.Nb_Pass;
    EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 30));
    give_Up();
}

// A switch of the safety chain; the power stays on.
TEST_F(Stops, buttons_work_after_a_switch_has_tripped_for_a_moment) {
    sim_Panel("input RACK_SEC 1");
    ASSERT_TRUE(wait(stands, 10));
    sim_Panel("input RACK_SEC free");
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() == 0; }, 10));
    const i32 pass = Work.Nb_Pass;
    press_Auto();
    EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 30));
    give_Up();
}

// Another alarm is active when the power returns.
TEST_F(Stops, a_button_pressed_without_power_works_afterwards) {
    sim_Panel("input RACK_SEC 1");
    ASSERT_TRUE(wait(stands, 10));
    sim_Panel("press AUTO");
    pause(1000);
    sim_Panel("release AUTO");
    sim_Panel("error IO 19");
    sim_Panel("input RACK_SEC free");
    pause(100);
    reset_AlarmConfirmation();
    pause(1000);
    const i32 pass = Work.Nb_Pass;
    press_Auto();
    EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 30));
    give_Up();
}

// It is still held when the power returns, and the open cover keeps its alarm.
TEST_F(Stops, a_button_pressed_without_power_does_not_count) {
    for (const char* hand : {"press STOP", "cover open", "press AUTO", "release STOP", "press MAN"}) {
        sim_Panel(hand);
        pause(1000);
    }
    pause(1000);
    EXPECT_TRUE(stands());
    for (const char* hand : {"release AUTO", "release MAN", "cover closed"}) sim_Panel(hand);
    press_Auto();
    give_Up();
}

// The first one is released while the other alarm is shown.
TEST_F(Stops, a_second_emergency_stop_is_noticed_behind_another_alarm) {
    for (const char* input : {"STOP_EM", "RACK_SEC"}) {
        sim_Panel(std::string("input ") + input + " 1");
        ASSERT_TRUE(wait(stands, 10));
        sim_Panel("error IO 19");
        pause(500);
        sim_Panel(std::string("input ") + input + " free");
        pause(500);
        reset_AlarmConfirmation();
        ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() == 0; }, 10));
        press_Auto();
        pause(1000);
        sim_Panel(std::string("input ") + input + " 1");
        EXPECT_TRUE(wait([] { return !ErrState.Power_On; }, 5)) << input;
        sim_Panel(std::string("input ") + input + " free");
        ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() == 0; }, 10));
        press_Auto();
    }
    give_Up();
}

TEST_F(Stops, switches_that_trip_between_pieces_are_watched_again) {
    for (const u16 input : {RACK_SEC, YARN_SEC_H1}) {
        const std::string name = COMPONENTS_TABLE_Names[input];
        const i32 done = Work.Pieces_Done;
        ASSERT_TRUE(wait([=] { return Work.Pieces_Done != done; }, 400));
        sim_Panel("input " + name + " 1");
        ASSERT_TRUE(wait(stands, 10)) << name;
        pause(100);
        sim_Panel("input " + name + " free");
        reset_AlarmConfirmation();
        pause(300);
        for (const u16 id : {STOP_EM, RACK_SEC, YARN_SEC_H1, TKDW_UP_SEC_F_H1}) {
            const Sim_Access access;
            EXPECT_TRUE(watch_Armed(id, 1)) << name << ": " << COMPONENTS_TABLE_Names[id];
        }
        press_Auto();
    }
    give_Up();
}

TEST_F(Stops, a_cover_opened_between_pieces_is_no_alarm_any_more_when_it_is_closed) {
    for (const std::string cover : {"cover", "upcover"}) {
        const i32 done = Work.Pieces_Done;
        ASSERT_TRUE(wait([=] { return Work.Pieces_Done != done; }, 400));
        stop_Row();
        sim_Panel(cover + " open");
        pause(300);
        EXPECT_EQ(1, get_Nb_Alarms_Display()) << cover;
        sim_Panel(cover + " closed");
        pause(300);
        EXPECT_EQ(0, get_Nb_Alarms_Display()) << cover;
        press_Auto();
    }
    give_Up();
}

TEST_F(Stops, a_missing_answer_stops_the_carriage_with_an_alarm) {
    sim_Panel("silent TRANSF_CMD_S1_F");
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 60));
    EXPECT_EQ(CAR_MODE_STOP, McState.CarMode);
    EXPECT_NE(std::string::npos, log().find("Timeout CAN"));
    sim_Panel("mend");
    give_Up();
    knit_Again();
}

// The operator answers the alarm that ends the run, and holds MAN while the run still saves the guides' places.
TEST_F(Stops, the_carriage_stands_after_a_run_that_ends_while_MAN_is_held) {
    sim_Panel("silent TRANSF_CMD_S1_F");
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 60));
    sim_Panel("mend");
    pause(500);
    EXPECT_TRUE(ends_Run_Displayed());
    reset_AlarmConfirmation();
    sim_Panel("press MAN");
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(0, sim_Carriage_Speed());
    sim_Panel("release MAN");
}

// The piece is given up while a guide is still on its way to its start.
TEST_F(Stops, no_yarn_counts_as_broken_off_before_the_carriage_has_set_off) {
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 400));
    sim_Panel("answer YG3_MOT 4000 3");
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_INITIALIZED && carriage_Turns(); }, 100));
    sim_Panel("cover open");
    ASSERT_TRUE(wait(stands, 5));
    give_Up();
    EXPECT_EQ(YG_STOP_R, YG[3].State);
    sim_Panel("cover closed");
    pause(1000);
    knit_Again();
}

// The power returns at several moments after the stop request.
TEST_F(Stops, MAN_does_not_move_the_carriage_of_a_run_that_is_about_to_end) {
    for (const i32 moment : {0, 300, 600, 900}) {
        sim_Panel("input RACK_SEC 1");
        ASSERT_TRUE(wait(stands, 10));
        ctrl_Run_Stop();
        pause(moment);
        sim_Panel("input RACK_SEC free");
        pause(100);
        sim_Panel("press MAN");
        ASSERT_TRUE(wait([] { return sim_Carriage_Speed() != 0 || is_Idle(); }, 60));
        EXPECT_EQ(0, sim_Carriage_Speed()) << moment;
        ASSERT_TRUE(wait(is_Idle, 60));
        sim_Panel("release MAN");
        pause(500);
        start(RUN_KNIT);
        press_Auto();
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    }
    give_Up();
}

// A fault in the program ends the run once the operator has answered the alarm, wherever the carriage is.
class Aborts : public Stops {
  protected:
    // The calculation thread reads it meanwhile.
    [[gnu::noinline, gnu::no_sanitize("thread")]] static void set_Selections(u16 max) {
        Sample.Data[0].Sel.NumMax = max;
    }
    static bool rests() {
        return stands() && (McState.CarMvt == CAR_MVT_STOP || McState.CarMvt == CAR_MVT_INITIALIZED);
    }
    static void spoil_and_See() {
        const u16 selections = Sample.Data[0].Sel.NumMax;
        set_Selections(0); // the next pass names one that does not exist
        ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 60));
        set_Selections(selections);
        EXPECT_TRUE(wait(rests, 3));
        pause(6000); // a missing answer would raise an alarm by now
        EXPECT_FALSE(is_Idle());
        EXPECT_EQ(1, get_Nb_Alarms_Display());
        EXPECT_EQ(std::string::npos, log().find("Timeout CAN"));
        reset_AlarmConfirmation();
        ASSERT_TRUE(wait(is_Idle, 60));
        knit_Again();
    }
};

TEST_F(Aborts, a_faulty_program_ends_the_run_once_its_alarm_is_answered) { spoil_and_See(); }

TEST_F(Aborts, a_faulty_program_ends_the_run_between_two_pieces_too) {
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 104; }, 400));
    spoil_and_See();
}

TEST_F(Aborts, a_lost_frame_does_not_keep_the_carriage_from_parking) {
    ctrl_Run_Stop();
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 60));
    sim_Panel("overrun");
    watch_ManAuto(); // the answer comes with it
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_NE(std::string::npos, log().find("can_ReceiveNoBlock"));
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

TEST_F(Aborts, cover_and_AUTO_stop_a_carriage_that_parks_after_a_lost_frame) {
    for (const char* comes : {"cover open", "press AUTO"}) {
        ctrl_Run_Stop();
        ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 60));
        sim_Panel("overrun");
        watch_ManAuto();
        ASSERT_TRUE(wait([] { return McState.CarMode == CAR_MODE_STOP; }, 2));
        EXPECT_TRUE(is_Car_Moving());
        sim_Panel(comes);
        EXPECT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_STOP; }, 2)) << comes;
        EXPECT_EQ(0, sim_Input(CAR_INIT)) << comes;
        sim_Panel("cover closed");
        sim_Panel("release AUTO");
        reset_AlarmConfirmation();
        give_Up();
        knit_Loaded(3);
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    }
}

class Supply : public Stops {
  protected:
    void SetUp() override {
        Stops::SetUp();
        give_Up();
        ALIM_FAULT_Ctrl = 1; // watched from the next run on
    }
    static void knit_Until_Fault() {
        start(RUN_KNIT);
        press_Auto();
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 12; }, 60));
        sim_Panel("supply fault");
    }
};

TEST_F(Supply, a_fault_without_battery_saves_no_panel) {
    set_RunBattery_With(0);
    knit_Until_Fault();
    ASSERT_TRUE(wait(stands, 10));
    give_Up();
    EXPECT_EQ(0, get_SavedPanel_State());
}

TEST_F(Supply, the_next_run_has_power_after_a_fault_that_nobody_answered) {
    set_RunBattery_With(0);
    knit_Until_Fault();
    ASSERT_TRUE(wait(stands, 10));
    EXPECT_EQ(0, sim_Output(POWER_VAL));
    sim_Panel("supply ok");
    give_Up();
    EXPECT_EQ(1, sim_Output(POWER_VAL));
}

// The board refuses to switch it on, or misses the command twice: it is told again.
TEST_F(Supply, the_next_run_has_power_after_a_refused_or_lost_command) {
    for (const char* fault : {"fail POWER_VAL 5 1", "silent POWER_VAL 2"}) {
        sim_Panel("supply fault");
        pause(1000);
        EXPECT_EQ(0, sim_Output(POWER_VAL));
        sim_Panel(fault);
        sim_Panel("supply ok");
        pause(1000);
        EXPECT_EQ(1, sim_Output(POWER_VAL)) << fault;
        sim_Panel("mend");
    }
}

TEST_F(Supply, a_fault_does_not_move_a_carriage_that_stands_on_its_way_home) {
    set_RunBattery_With(1);
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait([] { return Work.Stop_Decel && McState.DirMask && is_Car_Moving(); }, 400));
    sim_Panel("input YARN_SEC_H1 1");
    ASSERT_TRUE(wait(stands, 10));
    sim_Panel("supply fault");
    pause(1000);
    give_Up();
    sim_Panel("mend");
    sim_Panel("supply ok");
    pause(100); // then the power is on again
    knit_Again();
}

// The supply fails in the last pass of a piece. The guides don't go to their traps either.
TEST_F(Supply, no_piece_begins_on_battery) {
    set_RunBattery_With(1);
    Work.Pieces_ToDo = 3;
    start(RUN_KNIT);
    press_Auto();
    McState.AutoOff = 1;
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 104 && !McState.DirMask; }, 400));
    sim_Panel("supply fault");
    EXPECT_TRUE(wait(is_Idle, 30));
    EXPECT_EQ(2, Work.Pieces_ToDo);
    EXPECT_EQ(0, get_SavedPanel_State());
}

// The run waits for MAN, and there is no piece to save yet: as outside a run.
TEST_F(Supply, a_fault_before_the_carriage_sets_off_switches_off_after_a_minute) {
    set_RunBattery_With(1);
    start(RUN_KNIT);
    sim_Panel("supply fault");
    pause(1000);
    EXPECT_EQ(0, sim_Output(POWER_VAL));
    sim_Panel("supply ok");
    pause(100);
    press_Auto();
    pause(70000);
    EXPECT_EQ(1, McState.Run);
    sim_Panel("supply fault");
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(1, get_SavedPanel_State());
    sim_Panel("supply ok");
    pause(1000);
    start(RUN_KNIT);
    sim_Panel("supply fault");
    EXPECT_TRUE(wait([] { return !McState.Run; }, 70));
}

// The board reports it twice. The run that waits for MAN ends with the application, and then the supply is watched anew.
TEST_F(Supply, a_fault_that_ends_the_application_stands_once_in_the_log_of_alarms) {
    const char* const LOG = "/home/user/save/log/alarm.log";
    ASSERT_EQ(1, AlarmInit(LOG));
    start(RUN_KNIT);
    sim_Panel("repeat 1");
    sim_Panel("supply fault");
    ASSERT_TRUE(wait([] { return !McState.Run; }, 70));
    pause(5000);
    const std::string log = read_File(LOG);
    EXPECT_NE(log.npos, log.find("(7)"));
    EXPECT_EQ(log.find("(7)"), log.rfind("(7)")) << log;
}

TEST_F(Supply, a_carriage_that_stands_in_a_row_waits_for_the_warning_of_the_battery) {
    set_RunBattery_With(1);
    McState.Battery_With = 1;
    start(RUN_KNIT);
    press_Auto();
    stop_Row();
    sim_Panel("supply fault");
    pause(100000);
    EXPECT_LT(0, get_Nb_Alarms_Display());
    EXPECT_EQ(1, McState.Run);
    sim_Panel("supply warning");
    EXPECT_TRUE(wait([] { return !McState.Run; }, 10));
}

// The boards are told again what to watch meanwhile.
TEST_F(Supply, the_power_is_on_when_the_supply_returns_between_two_watches) {
    for (i32 moment = 0; moment < 20; ++moment) {
        sim_Panel("supply fault");
        pause(100);
        {
            const Sim_Access access;
            sim_After(moment * MS, [] { sim_Panel("supply ok"); });
        }
        send_DisabledError_All(Broadcast[CAN_A].Mask);
        pause(100);
        ASSERT_EQ(1, sim_Output(POWER_VAL)) << moment;
    }
}

// It stays in memory until the operator continues it.
TEST_F(Supply, a_full_disk_loses_no_saved_panel) {
    static Atomic<u8> told;
    disp_Alarm = [](i32 number) {
        if (number == 52) told = 1;
    };
    set_RunBattery_With(1);
    {
        const FullDisk full(1000);
        knit_Until_Fault();
        pause(1000);
        sim_Panel("supply ok");
        ASSERT_TRUE(wait(is_Idle, 60));
    }
    EXPECT_EQ(1, told);
    for (const u32 mode : {RUN_KNIT, RUN_AUTOSTART_7, RUN_PRESSOFF}) {
        operator_Key = KEY_ESC;
        EXPECT_EQ(KEY_ROOT, work_Run_Start(mode));
        EXPECT_EQ(1, get_SavedPanel_State());
    }
    for (const char* page :
         {"4-2-4-1", "4-2-4-6", "4-3-5", "4-3-7", "5-2-6-3"}) { // these move the needle bed or the guides
        EXPECT_EQ(KEY_ESC, run_MenuPath(page, nullptr));
        EXPECT_EQ(1, get_SavedPanel_State()) << page;
    }
    operator_Key = KEY_OK;
    Work.Pieces_ToDo = 1;
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(104, Sample.Data[0].ModParam.NbPass) << "none lost, none twice";
}

// On battery the carriage runs on to a pass where it can stop.
TEST_F(Supply, a_panel_saved_on_battery_goes_on_behind_its_last_pass) {
    static Atomic<i32> alarm;
    disp_Alarm = [](i32 number) { alarm = number; };
    clear_Alarm = [] { alarm = 0; };
    set_RunBattery_With(1);
    knit_Until_Fault();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(7, alarm); // still shown after the end of the run: it tells why the machine will switch off
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    ASSERT_EQ(1, get_SavedPanel_State());
    const i32 passes = static_cast<i32>(Work.Saved_Course.PassNum);
    EXPECT_GT(passes, 10);
    EXPECT_EQ(0, passes % 2);
    sim_Panel("supply ok");
    pause(1000);
    YG[1].Advance = 30; // changed by the operator meanwhile, like the place for other programs
    Sample.Centered = 0;

    start(RUN_KNIT); // the operator agrees to continue the saved panel
    press_Auto();
    EXPECT_EQ(30, YG[1].Advance);
    const T_CmdStruct& first = CmdStruct[CmdManage.READ_CurrentIndex]; // four passes of cast-on, then pairs
    EXPECT_GE(first.Repeats[0].Repeat_Done, (passes - 4) / 2);
    ASSERT_TRUE(wait([] { return Work.Pieces_Done == 1; }, 400));
    EXPECT_EQ(104, Sample.Data[0].ModParam.NbPass) << "none lost, none twice";
    give_Up();
}

// The operator loads the program as it was delivered, without cut needles.
TEST_F(Supply, a_saved_panel_keeps_its_cut_needles) {
    set_RunBattery_With(1);
    Comb.With = 0;
    Sample.Cut_Start_1 = 11;
    Sample.Cut_Length_1 = 10;
    knit_Until_Fault();
    ASSERT_TRUE(wait(is_Idle, 60));
    ASSERT_EQ(1, get_SavedPanel_State());
    const auto width = [] {
        const Sim_Selection row = knitted_Passes().back().selections.at(0);
        return row.last - row.first + 1;
    };
    const i32 needles = width();
    sim_Panel("supply ok");
    pause(1000);
    Work = T_Work();
    ASSERT_EQ(1, BatteryRun_Load_File());
    Sample.Cut_Start_1 = Sample.Cut_Length_1 = 0;
    ASSERT_TRUE(hmi_manage_Saved_Panel(RUN_KNIT));
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(needles, width());
}

// That version does not contain the saved pass.
TEST_F(Supply, a_saved_panel_does_not_go_on_in_another_version_of_its_program) {
    set_RunBattery_With(1);
    knit_Until_Fault();
    ASSERT_TRUE(wait(is_Idle, 60));
    sim_Panel("supply ok");
    pause(1000);
    close_DEZ_File(0);
    std::filesystem::copy_file(WORK_DIR "stripes.dez", WORK_DIR "jersey.dez",
                               std::filesystem::copy_options::overwrite_existing);
    load("jersey");
    operator_Key = KEY_ESC;
    EXPECT_FALSE(hmi_manage_Saved_Panel(RUN_KNIT));
    EXPECT_EQ(1, get_SavedPanel_State());
    operator_Key = KEY_OK;
    EXPECT_TRUE(hmi_manage_Saved_Panel(RUN_KNIT)); // the operator gives the saved panel up
    EXPECT_EQ(0, begin_Saved_Panel(RUN_KNIT));
    EXPECT_EQ(0, get_SavedPanel_State());
}

// That version has the saved pass, but on other needles.
TEST_F(Supply, a_saved_panel_does_not_go_on_in_a_wider_version_of_its_program) {
    set_RunBattery_With(1);
    knit_Until_Fault();
    ASSERT_TRUE(wait(is_Idle, 60));
    sim_Panel("supply ok");
    pause(1000);
    EXPECT_TRUE(hmi_manage_Saved_Panel(RUN_KNIT)); // the operator agrees to continue it
    EXPECT_EQ(0, begin_Saved_Panel(RUN_KNIT));
    EXPECT_EQ(1, get_SavedPanel_State());
    current_Sample().Article1_Right += 20;
    EXPECT_TRUE(hmi_manage_Saved_Panel(RUN_KNIT)); // the operator gives it up
    EXPECT_EQ(0, begin_Saved_Panel(RUN_KNIT));
    EXPECT_EQ(0, get_SavedPanel_State());
}

// A hand or a cover stops the carriage on its last way on battery.
TEST_F(Supply, a_panel_is_saved_only_if_the_stopped_carriage_is_sent_home) {
    set_RunBattery_With(1);
    static const char* const HANDS[][2] = {{"press AUTO", "release AUTO"}, {"cover open", "cover closed"}};
    for (const auto& [trip, release] : HANDS) {
        knit_Until_Fault();
        ASSERT_TRUE(wait([] { return Work.Stop_Decel == 1; }, 20));
        pause(500);
        sim_Panel(trip);
        ASSERT_TRUE(wait(stands, 5));
        sim_Panel(release);
        pause(1000);
        reset_AlarmConfirmation();
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 60));
        EXPECT_EQ(1, get_SavedPanel_State()) << trip;
        cancel_Panel_Saved();
        sim_Panel("supply ok");
        pause(1000);
    }
    knit_Until_Fault();
    ASSERT_TRUE(wait([] { return Work.Stop_Decel == 1; }, 20));
    stop_Row();
    sim_Panel("cover open");
    pause(1000);
    ctrl_Run_Stop();
    sim_Panel("cover closed"); // MAN and AUTO are watched again
    pause(50);
    sim_Panel("press MAN");
    EXPECT_FALSE(wait([] { return McState.CarMode != CAR_MODE_STOP; }, 5));
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(0, get_SavedPanel_State());
}

// The stop was not requested yet, and a cover then stops the carriage.
TEST_F(Supply, a_panel_is_saved_when_the_supply_fails_at_a_turn) {
    set_RunBattery_With(1);
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 12 && McState.DirMask && carriage_Turns(); }, 60));
    sim_Panel("supply fault");
    pause(1000);
    sim_Panel("cover open");
    ASSERT_TRUE(wait(stands, 5));
    sim_Panel("cover closed");
    pause(1000);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(1, get_SavedPanel_State());
}

// Devices are initialised between two pieces. One that doesn't find its reference may stand anywhere: the run ends.
struct T_Lost {
    const char *Machine, *Motor;
};
void PrintTo(const T_Lost& lost, std::ostream* out) { *out << lost.Motor; }
using Reference = OnMachine<T_Lost>;
TEST_P(Reference, a_missing_one_ends_the_run_before_the_next_piece) {
    McState.Sec_McInit = 1;
    knit("rib", 2);
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 600));
    sim_Panel(std::string("fail ") + GetParam().Motor + " 128 1 9");
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(1, Work.Pieces_ToDo);
}
INSTANTIATE_TEST_SUITE_P(All, Reference,
                         testing::Values(T_Lost{"", "RACK_MOT"},
                                         T_Lost{"three_systems", "LOAD_UP_MOT_CMD_0"}));
