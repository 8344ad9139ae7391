// Whatever gets lost or doubled between the application and its boards while it knits: the machine goes on, or it
// stops, says which board is missing, and the operator can end the run.
#include "Boards.h"
#include "Fabric.h"
#include "Motors.h"
#include "Panel.h"
#include "carriage/PowerInputs.h"
#include "comm/CmdLock.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "devices/fabric/Comb.h"
#include "machine/Machine_Fixture.h"
#include "records/YarnDevices.h"
#include "screens/InterfacesInternal.h"
#include "screens/run/HMI_RunInfo.h"
#include "start/Assert.h"

class Watch : public Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        knit("jersey", 3);
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
        ASSERT_TRUE(wait([] { return sim_Carriage_Speed() > 50; }, 30)); // to the left
    }
    // The machine stops with an alarm. text: part of the alarm line, its number and one board (no texts are loaded).
    static void expect_Stop(const std::string& text) {
        ASSERT_TRUE(wait([] { return ErrState.Displayed; }, 60));
        EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find(text)) << Screen.Alarm.Text;
        EXPECT_TRUE(wait(stands, 10));
        EXPECT_TRUE(wait([] { return sim_Output(GREASING_FRONT) == 0; }, 1));
    }
    static void confirm() {
        sim_Panel("mend");
        reset_AlarmConfirmation();
    }
    static void expect_End() {
        ASSERT_TRUE(wait(is_Idle, 60)) << McState.CarMode << McState.CarMvt;
        EXPECT_EQ(0, sim_Carriage_Speed());
    }
    static void expect_Passes() {
        const i32 pass = Work.Nb_Pass;
        EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 60));
        ctrl_Run_Stop();
        expect_End();
    }
    static void grease() {
        ASSERT_EQ(1, Greasing.With);
        Greasing.Delay = 24;
        Greasing.Next = 0;
    }
};

TEST_F(Watch, a_piece_is_knitted_when_every_frame_comes_twice) {
    sim_Panel("twice all");
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(0, get_Nb_Alarms_Display());
}

// A board answers a command of an earlier pass so late that a command of the next pass, which isn't sent yet, has got the
// same number. What follows that command must wait.
TEST_F(Machine, a_very_late_answer_sets_off_nothing_in_the_next_pass) {
    knit("stripes");
    const T_CmdEntry* follows = nullptr;
    BusMessage answer;
    const auto find = [&] {
        const CmdLock lock;
        const i32 next = CmdManage.READ_NextIndex;
        for (i32 i = 0; next >= 0 && i < CmdStruct[next].NbCmd_Used && !follows; i++) {
            const T_CmdEntry& cmd = CmdStruct[next].CmdTable[i];
            const T_MsgRecord* msg = msg_of(cmd.Msg_Cmd);
            if (!msg || cmd.isSent || !cmd.pCmd_AnsOK || !(msg->Function & ANSWER_WANTED)) continue;
            follows = cmd.pCmd_AnsOK;
            answer.mt = msg->MT;
            answer.function = static_cast<u8>(0x80 | msg->FunctionNb());
            answer.put(msg->Word(0));
        }
        return follows != nullptr;
    };
    ASSERT_TRUE(wait(find, 60));
    {
        const Sim_Access access;
        board_Send(boards_All().front(), answer, 0);
    }
    pause(50);
    EXPECT_EQ(0, follows->isSent);
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The carriage's board refuses the stop: the carriage would run on although the cover is open.
TEST_F(Watch, a_refused_stop_is_sent_again) {
    sim_Panel("fail CAR_MOT 5 3 14");
    sim_Panel("cover open");
    EXPECT_TRUE(wait(stands, 1));
    sim_Panel("cover closed");
    expect_Stop("(74)");
    confirm();
    press_Auto();
    expect_Passes();
}

// A board refuses a command. Refused once, it is sent again without an alarm. Refused twice, the operator sees an
// alarm, and the row is then knitted as planned, which the simulated machine checks.
class Refusal : public Machine, public testing::WithParamInterface<const char*> {};
TEST_P(Refusal, is_sent_again) {
    knit("transfer");
    sim_Panel(std::string("fail ") + GetParam());
    ASSERT_TRUE(wait([] { return is_Idle() || ErrState.Displayed; }, 400));
    if (!is_Idle()) {
        EXPECT_TRUE(wait(stands, 10));
        reset_AlarmConfirmation();
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 400));
    }
    EXPECT_EQ(1, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(Once, Refusal,
                         testing::Values("IO 5 1 6",                     // a count event
                                         "YG_R_1 5 1 0",                 // a new direction
                                         "SINKER_CTRL_S1_F 5 1 8 2",     // the end of a watch
                                         "SINKER_CMD_S1_F_RL 5 1 0 1")); // a sinker switched off
INSTANTIATE_TEST_SUITE_P(Twice, Refusal,
                         testing::Values("TRANSF_CMD_S1_F 5 2 0 7", "STITCH_RL_MOT_S1_F 128 1 12 2"));

// A command or its answer gets lost once, around an emergency stop: it is sent again, without an alarm.
TEST_F(Watch, lost_commands_are_sent_again) {
    for (const char* trouble :
         {"silent POWER_CTRL 1 3", "answer POWER_CTRL lost", "silent YG_R_1 1 0", "silent YG3_MOT 1 20",
          "answer AUTO_BUTTON lost", "silent CAR_MOT 1 15", "answer CAR_MOT lost"}) {
        SCOPED_TRACE(trouble);
        sim_Panel(trouble);
        sim_Panel("press STOP");
        ASSERT_TRUE(wait(stands, 5));
        sim_Panel("release STOP");
        pause(3000);
        press_Auto();
        const i32 pass = Work.Nb_Pass;
        EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 60));
        EXPECT_EQ(0, get_Nb_Alarms_Display());
    }
    expect_Passes();
}

// Two answers about watches that begin and end in the middle of a row.
TEST_F(Machine, a_piece_is_knitted_when_answers_about_watches_get_lost) {
    knit("transfer");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    sim_Panel("answer SINKER_CTRL_S1_F lost 2");
    ASSERT_TRUE(wait([] { return is_Idle() || ErrState.Displayed; }, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Four answers to commands for a carriage position. The carriage turns all the same, and the air for cleaning, which
// is on until the end of its pass, doesn't blow in the next one.
TEST_F(Machine, a_piece_is_knitted_when_answers_about_air_and_feeders_get_lost) {
    Clean.Nb = 5;
    knit("stripes");
    for (const char* lost :
         {"CLEAN lost 1", "INTARSIA_BLOW lost 1", "YARN_VAC_R lost 1 1", "YARN_FEEDER_2 lost 1 1"})
        sim_Panel(std::string("answer ") + lost);
    ASSERT_TRUE(wait([] { return sim_Output(CLEAN) == 1; }, 600));
    const u32 side = McState.DirMask;
    ASSERT_TRUE(wait([=] { return McState.DirMask != side && is_Car_Moving(); }, 60));
    EXPECT_EQ(0, sim_Output(CLEAN));
    EXPECT_TRUE(wait([] { return is_Idle() || get_Nb_Alarms_Display() > 0; }, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(std::string::npos, sim_Panel("state").find("fault: "));
    for (const u16 output : {CLEAN, INTARSIA_BLOW, YARN_VAC_R}) EXPECT_EQ(0, sim_Output(output));
}

// When the second one reports, the first one is read.
TEST_F(Watch, both_buttons_count_when_the_report_of_the_first_is_lost) {
    for (const std::string first : {"MAN", "AUTO"}) {
        stop_Row();
        pause(3000);
        const std::string other = first == "MAN" ? "AUTO" : "MAN";
        sim_Panel("lost 2"); // frames of the report
        sim_Panel("press " + first);
        pause(100);
        sim_Panel("press " + other);
        EXPECT_TRUE(wait([] { return McState.CarMode == CAR_MODE_AUTO; }, 5)) << first;
        sim_Panel("release AUTO");
        sim_Panel("release MAN");
        pause(1000);
    }
    expect_Passes();
}

TEST_F(Watch, the_silent_board_of_a_guide_is_named_before_MAN_is_pressed) {
    sim_Panel("silent YG3_MOT -1 20");
    stop_Row();
    expect_Stop("(32) :  - ");
    confirm();
    expect_End();
}

TEST_F(Watch, commands_to_the_boards_do_not_disturb_a_carriage_that_parks) {
    ctrl_Run_Stop();
    ASSERT_FALSE(is_Idle());
    EXPECT_EQ(0, set_Out_General(CLEAN, 1));
    EXPECT_EQ(ANS_ERR_TIMEOUT, get_In_Static(CAR_END));
    expect_End();
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

// Three stop commands in a row get lost, for each cause of a stop and at several moments. The carriage stops all the
// same, and the piece goes on afterwards.
TEST_F(Watch, lost_stops_are_sent_again) {
    const std::function<bool()> moments[] = {[] { return sim_Carriage_Speed() < -60; },
                                             [] { return McState.CarMvt == CAR_MVT_STOPPING; },
                                             [] { return carriage_Turns(); }};
    for (const char* cause : {"cover open", "shock", "error CAR_Front 0", "press AUTO"})
        for (const auto& moment : moments) {
            SCOPED_TRACE(cause);
            ASSERT_TRUE(wait(moment, 60));
            sim_Panel("silent CAR_MOT 3 14");
            sim_Panel(cause);
            pause(1500);
            EXPECT_EQ(CAR_MVT_STOP, McState.CarMvt);
            EXPECT_EQ(0, sim_Carriage_Speed());
            sim_Panel("cover closed");
            sim_Panel("release AUTO");
            confirm();
            press_Auto();
        }
    expect_Passes();
}

// The stop at every turn and at home, or its answer.
TEST_F(Watch, a_piece_is_knitted_when_every_stop_gets_lost) {
    Work.Pieces_ToDo = 1;
    const auto runs = [] { return is_Idle() || ErrState.Displayed || std::abs(sim_Carriage_Speed()) > 20; };
    for (i32 n = 0; wait(runs, 60) && !is_Idle() && !ErrState.Displayed; n++) {
        sim_Panel(n % 2 ? "answer CAR_MOT lost" : "silent CAR_MOT 1 14");
        wait([] { return is_Idle() || sim_Carriage_Speed() == 0; }, 60);
    }
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    EXPECT_EQ(0, get_Nb_Alarms_Display());
}

// The fatal page opens in the bus reader's thread while the carriage is on its way home.
TEST_F(Watch, the_fatal_page_stops_the_carriage) {
    ctrl_Run_Stop();
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 60));
    sim_Panel("silent CAR_MOT 1 14");
    set_DelayedAction(
        0,
        [](u32) {
            halt_Machine();
            return 0;
        },
        0);
    pause(500);
    EXPECT_EQ(0, sim_Carriage_Speed());
    expect_End();
}

// Without power it would roll on.
TEST_F(Watch, the_main_switch_stops_the_carriage_within_10_cm) {
    const i32 place = sim_Carriage();
    sim_Panel("machine off");
    sleep_ms(500);
    EXPECT_EQ(0, sim_Carriage_Speed());
    EXPECT_NEAR(place, sim_Carriage(), cnt_of_mm(100));
}

TEST_F(Watch, a_board_that_falls_silent_is_named) {
    sim_Panel("silent IO");
    expect_Stop("(32) :  - ");
    confirm();
    expect_End();
}

TEST_F(Watch, a_board_that_falls_silent_while_the_carriage_parks_is_named) {
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 400));
    sim_Panel("silent IO");
    expect_Stop("(32)");
    confirm();
    expect_End();
}

TEST_F(Watch, a_run_without_answers_ends_with_an_alarm) {
    for (const char* board : {"IO", "CAR_MOT"}) {
        sim_Panel(std::string("answer ") + board + " lost -1");
        ASSERT_TRUE(wait([] { return ErrState.Displayed; }, 60)) << board;
        EXPECT_TRUE(wait(stands, 10));
        confirm();
        if (!is_Idle()) expect_End();
        start(RUN_KNIT);
        press_Auto();
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8 && sim_Carriage_Speed() < -50; }, 60)); // to the right
    }
}

// Blower and picker of the traps then wait for places that the carriage doesn't reach.
TEST_F(Machine, a_mistyped_centre_of_a_system_is_not_blamed_on_a_board) {
    System.Centre[1] = static_cast<i16>(34 * Cnt.Half_Needle); // instead of 343
    may_Notice = "stitches without yarn|brings yarn to system 1, which does not knit";
    knit("stripes");
    ASSERT_TRUE(wait([] { return ErrState.Displayed; }, 200));
    EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find("(49)")) << Screen.Alarm.Text;
    reset_AlarmConfirmation();
    EXPECT_TRUE(wait(is_Idle, 60));
}

// The carriage stands at the turn, and a board doesn't take the new direction. The operator keeps pressing MAN and
// AUTO, and gets an alarm that names the board.
TEST_F(Watch, pressed_buttons_do_not_hide_that_an_answer_is_missing) {
    pause(300);
    sim_Panel("silent IO -1 0");
    ASSERT_TRUE(wait(carriage_Turns, 60));
    stop_Row();
    sim_Panel("operator on");
    expect_Stop("(32) :  - ");
    confirm();
    expect_End();
}

// It gets lost between two panels, where the operator keeps pressing MAN and AUTO.
TEST_F(Machine, the_next_panel_begins_without_an_answer) {
    load_Batch("poncho");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 600));
    sim_Panel("answer all lost 2");
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_INITIALIZED; }, 60));
    stop_Row();
    sim_Panel("operator on");
    EXPECT_TRUE(wait([] { return Package.Synth_Panel && Work.Nb_Pass > 3; }, 100));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
}

TEST_F(Watch, a_run_can_end_while_the_alarm_of_a_lost_command_is_shown) {
    sim_Panel("silent IO -1 0");
    expect_Stop("(32) :  - ");
    sim_Panel("mend");
    ctrl_Run_Stop(); // the alarm stays unanswered
    expect_End();
}

TEST_F(Watch, a_carriage_that_no_sensor_would_stop_is_stopped_with_an_alarm) {
    ctrl_Run_Stop();
    sim_Panel("silent CAR_INIT 1");
    expect_Stop("(32) :  - ");
    EXPECT_FALSE(is_Idle()); // not before the operator has seen the alarm
    confirm();
    expect_End();
}

TEST_F(Watch, a_refused_count_event_stops_the_carriage_with_an_alarm) {
    sim_Panel("fail IO 12 2 6");
    expect_Stop("(5) :  - ");
    confirm();
    expect_End();
}

// It still watches an input that the next start changes.
TEST_F(Watch, the_next_run_begins_without_an_alarm_after_a_board_has_missed_the_end) {
    ctrl_Run_Stop();
    sim_Panel("silent CAR_Front 1 8");
    expect_End();
    start(RUN_KNIT);
    EXPECT_FALSE(ErrState.Displayed) << Screen.Alarm.Text;
    press_Auto();
    expect_Passes();
}

// The run ends, and the carriage stays where it has stopped.
TEST_F(Watch, an_open_cover_stops_a_carriage_that_parks) {
    ctrl_Run_Stop();
    sim_Panel("cover open");
    expect_End();
    EXPECT_EQ(0, sim_Input(CAR_INIT));
}

TEST_F(Watch, greasing_goes_on_and_off_while_it_knits) {
    grease();
    ASSERT_TRUE(wait([] { return Greasing.Next > 0; }, 30));
    expect_Passes();
    EXPECT_EQ(0, sim_Output(GREASING_BACK));
}

TEST_F(Watch, a_run_goes_on_after_a_fault_of_the_greasing) {
    sim_Panel("fail GREASING_BACK 7");
    grease();
    expect_Stop("GREASING_BACK");
    confirm();
    press_Auto();
    expect_Passes();
}

TEST_F(Watch, greasing_that_is_not_answered_stops_the_carriage_and_names_the_board) {
    sim_Panel("silent GREASING_BACK");
    grease();
    expect_Stop("(32) :  - ");
    confirm();
    expect_End();
}

// Faults between the start of a run and its first pass.
using FirstPass = Machine;
TEST_F(FirstPass, a_silent_feeder_ends_the_run_with_an_alarm) {
    sim_Panel("answer YARN_FEEDER_3 lost -1");
    load("jersey");
    Work.Pieces_ToDo = 1;
    start(RUN_KNIT);
    ASSERT_TRUE(wait([] { return ErrState.Displayed; }, 60));
    sim_Panel("mend");
    reset_AlarmConfirmation();
    EXPECT_TRUE(wait(is_Idle, 60));
}

// The second time when the first pass has begun.
TEST_F(FirstPass, begins_when_the_last_answer_before_it_comes_twice) {
    sim_Panel("answer YARN_FEEDER_12 twice 1");
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The operator touches the red stop key while the machine prepares the run.
TEST_F(FirstPass, a_run_stopped_at_once_ends_and_the_next_one_knits) {
    load("jersey");
    Work.Pieces_ToDo = 1;
    u16 slot = 0;
    ASSERT_EQ(KEY_NONE, work_Run_Knit_Start(RUN_KNIT, &slot));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    knit_Loaded(1);
    EXPECT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// One of the watches fails at first.
TEST_F(FirstPass, the_carriage_runs_only_when_all_inputs_are_watched) {
    load("jersey");
    Work.Pieces_ToDo = 1;
    for (const char* trouble : {"fail CAR_FAULT 5 2", "answer CAR_FAULT lost"}) {
        SCOPED_TRACE(trouble);
        sim_Panel(trouble);
        start(RUN_KNIT);
        pause(30000); // the operator reads the alarm
        press_Auto();
        for (const u16 input : {CAR_FAULT, CAR_OVER_RUN, RACK_SEC, COVER_SEC, YARN_SEC_H1}) {
            const Sim_Access access;
            EXPECT_TRUE(watch_Armed(input, 1)) << get_Component_Name(input);
        }
        ctrl_Run_Stop();
        const auto confirmed = [] {
            reset_AlarmConfirmation();
            return is_Idle();
        };
        ASSERT_TRUE(wait(confirmed, 60));
    }
}

TEST_F(FirstPass, the_run_page_shows_the_tension_that_a_feeder_gets) {
    YF_All.OffsetTension = 5;
    knit("jersey");
    static T_Info_Panel page;
    const auto& shown = page.YF_Tension[YF[3].YG][0];
    ASSERT_TRUE(wait([&] { return fill_Info_Panel_Running(&page, RUN_KNIT, 1), shown != 0; }, 60));
    EXPECT_EQ(65, shown);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 3; }, 60));
    EXPECT_EQ(65, sim_Tension(3));
    ASSERT_TRUE(wait(is_Idle, 400));
}

// The alarm names it.
TEST_F(FirstPass, a_feeder_that_refused_gets_its_tension_once_it_is_mended) {
    sim_Panel("fail YARN_FEEDER_3 5");
    load("jersey");
    Work.Pieces_ToDo = 1;
    start(RUN_KNIT);
    ASSERT_TRUE(wait([] { return ErrState.Displayed; }, 60));
    EXPECT_EQ(YARN_FEEDER_3, get_IDSt_Alarm_Current_Display());
    sim_Panel("mend");
    reset_AlarmConfirmation();
    press_Auto();
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 20; }, 100));
    EXPECT_EQ(60, sim_Tension(3));
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

TEST_F(FirstPass, a_refused_tension_is_set_when_the_operator_sends_the_carriage_on) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 10; }, 100));
    sim_Panel("fail YARN_FEEDER_3 5 2");
    YF_All.BackTension = 90;
    ASSERT_TRUE(wait([] { return stands() && ErrState.Displayed; }, 60));
    EXPECT_EQ(60, sim_Tension(3));
    reset_AlarmConfirmation();
    press_Auto();
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 20; }, 100));
    EXPECT_EQ(90, sim_Tension(3));
    ASSERT_TRUE(wait(is_Idle, 400));
}

TEST_F(FirstPass, the_next_run_watches_the_emergency_stop_that_ended_the_last_one) {
    knit("jersey");
    sim_Panel("press STOP");
    ASSERT_TRUE(wait(stands, 10));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    sim_Panel("release STOP");
    pause(1000);
    const Sim_Access access;
    EXPECT_TRUE(watch_Armed(STOP_EM, 1));
}

// Outside a run, on its way home.
TEST_F(FirstPass, the_comb_stays_where_an_emergency_stop_left_it) {
    ASSERT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask)); // as when the machine starts
    ASSERT_EQ(0, set_Out_Static(COMB_DIR_H1, 1));
    ASSERT_EQ(0, set_Out_Analog_Static(COMB_MOT_H1, 3000));
    pause(1600);
    ASSERT_EQ(0, set_Out_Analog_Static(COMB_MOT_H1, 0));
    static double height;
    const auto look = [] {
        const Sim_Access access;
        return comb_Height();
    };
    {
        const Sim_Access access;
        sim_After(700 * MS, [] {
            panel_Do("press STOP");
            height = comb_Height();
        });
        sim_After(900 * MS, [] { panel_Do("release STOP"); });
    }
    ASSERT_LT(50, look());
    u16 key;
    EXPECT_NE(0, init_Comb(&key));
    EXPECT_LT(10, height);
    EXPECT_NEAR(height, look(), 1);
}

// The same when the supply fails and returns.
TEST_F(FirstPass, the_comb_stays_where_a_supply_fault_left_it) {
    ALIM_FAULT_Ctrl = 1;
    ASSERT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask));
    ASSERT_EQ(0, set_Out_Static(COMB_DIR_H1, 1));
    ASSERT_EQ(0, set_Out_Analog_Static(COMB_MOT_H1, 3000));
    pause(500);
    const auto look = [] {
        const Sim_Access access;
        return comb_Height();
    };
    sim_Panel("supply fault");
    pause(500);
    const double height = look();
    ASSERT_LT(10, height);
    sim_Panel("supply ok");
    pause(1000);
    EXPECT_EQ(1, sim_Output(POWER_VAL));
    EXPECT_NEAR(height, look(), 1);
}

static u32 alarm_Shown() {
    const DisplayLock lock(mutex_Display);
    const T_AlarmLine* line = shown_Alarm();
    return line ? line->Number : 0;
}
// Outside a run: an alarm raised before or during a supply fault stays on the screen until the operator answers it.
TEST_F(FirstPass, an_alarm_outlasts_a_supply_fault) {
    ALIM_FAULT_Ctrl = 1;
    ASSERT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask));
    const auto happens = [](const char* what) {
        sim_Panel(what);
        pause(100);
        return alarm_Shown();
    };
    EXPECT_EQ(9u, happens("error CAR_Front 0"));
    EXPECT_EQ(9u, happens("supply fault"));
    EXPECT_EQ(9u, happens("supply ok"));
    EXPECT_EQ(9u, happens("supply fault"));
    reset_AlarmConfirmation();
    EXPECT_EQ(7u, alarm_Shown());
    EXPECT_EQ(9u, happens("error CAR_Front 0"));
    EXPECT_EQ(9u, happens("supply ok"));
    reset_AlarmConfirmation();
    EXPECT_EQ(0u, alarm_Shown());
    // Also the one of a device that the fault kept from its initialisation.
    EXPECT_EQ(7u, happens("supply fault"));
    disp_Alarm(ALARM_POWER_OFF);
    EXPECT_EQ(0u, happens("supply ok"));
    EXPECT_EQ(7u, happens("supply fault"));
    disp_Alarm(ALARM_LOAD_UP_NOT_READY);
    EXPECT_EQ(77u, happens("supply ok"));
}
// Outside a run. The board refuses the watch for the return of the supply, also when it is repeated.
TEST_F(FirstPass, the_return_of_the_supply_is_noticed_although_its_watch_was_refused) {
    ALIM_FAULT_Ctrl = 1;
    ASSERT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask));
    sim_Panel("fail ALIM_FAULT 5 2 3");
    sim_Panel("supply fault");
    pause(500);
    sim_Panel("supply ok");
    EXPECT_EQ(0, sim_Output(POWER_VAL));
    pause(6000);
    EXPECT_EQ(1, sim_Output(POWER_VAL));
}
// The same with the watch for a fault, which is sent after a run and when the supply has returned.
TEST_F(FirstPass, a_supply_fault_is_noticed_although_its_watch_was_refused) {
    ALIM_FAULT_Ctrl = 1;
    sim_Panel("fail ALIM_FAULT 5 2 3");
    ASSERT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask));
    for (i32 i = 0; i < 2; i++) {
        pause(6000);
        sim_Panel("supply fault");
        pause(500);
        EXPECT_EQ(0, sim_Output(POWER_VAL)) << i;
        sim_Panel("fail ALIM_FAULT 5 2 3");
        sim_Panel("supply ok");
        pause(500);
        EXPECT_EQ(1, sim_Output(POWER_VAL)) << i;
        EXPECT_EQ(0u, alarm_Shown()) << i;
    }
}
// AUTO does nothing while a cover is open.
TEST_F(FirstPass, the_alarm_of_an_open_cover_stays_when_it_is_answered) {
    ALIM_FAULT_Ctrl = 1;
    load("jersey");
    Work.Pieces_ToDo = 1;
    start(RUN_KNIT);
    const auto open_Upper = [] {
        press_Auto();
        sim_Panel("upcover open");
        ASSERT_TRUE(wait([] { return ErrState.Displayed && McState.CarMvt == CAR_MVT_STOP; }, 5));
        EXPECT_EQ(88u, alarm_Shown());
    };
    const auto answer_ByMan = [] {
        sim_Panel("press MAN");
        pause(100);
        sim_Panel("release MAN");
        pause(100);
    };
    const std::function<void()> answers[] = {reset_AlarmConfirmation, answer_ByMan};
    for (const auto& answer : answers) {
        open_Upper();
        answer();
        EXPECT_EQ(0, ErrState.Displayed);
        EXPECT_EQ(88u, alarm_Shown());
        sim_Panel("upcover closed");
        pause(100);
        EXPECT_EQ(0u, alarm_Shown());
        open_Upper();
        sim_Panel("upcover closed"); // before the answer
        pause(100);
        EXPECT_EQ(88u, alarm_Shown());
        answer();
        EXPECT_EQ(0u, alarm_Shown());
    }
    press_Auto();
    sim_Panel("upcover open");
    ASSERT_TRUE(wait([] { return ErrState.Displayed != 0; }, 5));
    EXPECT_NE(CAR_MVT_STOP, McState.CarMvt);
    reset_AlarmConfirmation(); // before the carriage stands
    EXPECT_EQ(0, ErrState.Displayed);
    EXPECT_EQ(88u, alarm_Shown());
    sim_Panel("upcover closed");
    ASSERT_TRUE(wait(stands, 5));
    for (const bool closed_First : {false, true}) {
        sim_Panel("cover open");
        pause(500);
        EXPECT_EQ(11u, alarm_Shown());
        sim_Panel("error CAR_Front 20"); // an error without a handler
        pause(100);
        EXPECT_EQ(9u, alarm_Shown());
        if (closed_First) sim_Panel("cover closed");
        pause(100);
        reset_AlarmConfirmation();
        EXPECT_EQ(closed_First ? 0u : 11u, alarm_Shown());
        sim_Panel("cover closed");
        pause(100);
        EXPECT_EQ(0u, alarm_Shown());
    }
    sim_Panel("cover open"); // still open after the run and after a dip of the supply
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    for (const char* supply : {"supply fault", "supply ok"}) {
        sim_Panel(supply);
        pause(100);
    }
    EXPECT_EQ(11u, alarm_Shown());
}

// The emergency stop is pressed and released, or the supply fails and returns, while a run starts. A hand may be near
// the machine: nothing moves before the operator answers.
struct T_Cut {
    i64 After;
    const char *Off, *On;
};
static void PrintTo(const T_Cut& cut, std::ostream* out) { *out << cut.Off << " after " << cut.After; }
class FirstStop : public FirstPass, public testing::WithParamInterface<T_Cut> {
  protected:
    inline static i64 hand_Free;
    inline static bool moved;
    static void look() {
        for (u16 id = 0; id < NB_COMPONENT_NAMES; ++id) moved |= motor_Moves(id);
        if (clock_ms() < hand_Free) sim_After(10 * MS, look);
    }
};
TEST_P(FirstStop, nothing_moves_by_itself) {
    ALIM_FAULT_Ctrl = 1;
    ASSERT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask)); // as when the machine starts
    load("intarsia");
    Work.Pieces_ToDo = 1;
    hand_Free = clock_ms() + GetParam().After + 2000;
    get_Keycode = [] {
        const u16 key = poll_Operator();
        return clock_ms() < hand_Free ? u16{KEY_NONE} : key;
    };
    {
        const Sim_Access access;
        sim_After(GetParam().After * MS, [] { panel_Do(GetParam().Off); });
        sim_After((GetParam().After + 200) * MS, [] {
            panel_Do(GetParam().On);
            look();
        });
    }
    start(RUN_KNIT);
    EXPECT_FALSE(moved);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(Between, FirstStop, // two motors; the last motor and the first pass
                         testing::Values(T_Cut{2100, "press STOP", "release STOP"},
                                         T_Cut{8300, "press STOP", "release STOP"},
                                         T_Cut{2100, "supply fault", "supply ok"},
                                         T_Cut{8300, "supply fault", "supply ok"}));
