// The comb takes the fabric: whole pieces with each type of comb, and combs that stick, come too early or report
// from a wrong place.
#include "devices/fabric/Comb.h"
#include "machine/Machine_Fixture.h"
#include "program/Save.h"
#include "screens/HMI_Stop.h"
#include "screens/InterfacesInternal.h"
#include <regex>
#include <utility>

static Atomic<i32> alarm_Shown; // text

class CombRun : public Machine {
  protected:
    void SetUp() override {}
    void begin(i32 type) {
        const char path[] = "/home/user/save/config/config.txt";
        const std::string text = std::regex_replace(
            read_File(path), std::regex("(<Comb>\\s*<Conf [^>]*Type=\")1"), "$01" + std::to_string(type));
        // The load-up's feet are switched for each guide. The simulated machine notices one that comes down on the comb.
        write_File(path, std::regex_replace(text, std::regex("( Enable=\"1\" Move=\")0"), "$011"));
        Machine::SetUp();
        disp_Alarm = [](i32 number) { alarm_Shown = number; };
    }
    static void start_Run() { // the comb start comes before the buttons
        static u16 slot;
        ASSERT_EQ(KEY_NONE, work_Run_Knit_Start(RUN_KNIT, &slot));
    }
    // Waits for the end of the piece and compares the places that the comb has reported. Type 1 is up already, type 3
    // counts pulses, type 4 passes the upper mark at once.
    static void knit_Piece() {
        static const std::string WAYS[] = {"", "543210", "01234543210", "012354310", "0123453210"};
        const i32 done = Work.Pieces_Done;
        std::string seen;
        const bool ends = wait(
            [&] {
                const char place = static_cast<char>('0' + Comb.State);
                if (seen.empty() || seen.back() != place) seen += place;
                return is_Idle();
            },
            400);
        EXPECT_TRUE(ends) << Work.Nb_Pass;
        EXPECT_EQ(WAYS[Comb.Type], seen);
        EXPECT_EQ(done + 1, Work.Pieces_Done);
        EXPECT_EQ(0, alarm_Shown);
        EXPECT_EQ(1, sim_Input(COMB_INIT_H1));
        EXPECT_EQ(0, sim_Output(COMB_MOT_H1));
        EXPECT_EQ(1, TkDw_Up.Closed);
    }
    // The fault raises this alarm, the operator ends the run, and the next run knits.
    static void survive(i32 alarm) {
        ASSERT_TRUE(wait([&] { return alarm_Shown == alarm && ErrState.Displayed; }, 100)) << alarm_Shown;
        EXPECT_TRUE(wait([] { return sim_Carriage_Speed() == 0; }, 5));
        EXPECT_GE(400, sim_Output(COMB_MOT_H1)); // nothing presses on
        reset_AlarmConfirmation();
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 60));
        EXPECT_EQ(0, Work.Pieces_Done);
        sim_Panel("mend");
        sim_Panel("carriage init"); // pushed there by hand
        alarm_Shown = 0;
        Work.Pieces_ToDo = 1;
        start_Run();
        ASSERT_TRUE(wait([] { return !Work.First_Run; }, 60));
        press_Auto();
        knit_Piece();
    }
};

TEST_F(CombRun, type_1_knits_a_piece) {
    begin(1);
    knit("comb");
    knit_Piece();
}
// This type is switched upwards three times: once to rise, and twice more above the needles.
TEST_F(CombRun, type_2_knits_a_piece) {
    begin(2);
    knit("comb");
    knit_Piece();
    i32 up = 0;
    for (const Sim_Pass& pass : sim_Passes())
        for (const Sim_Switching& output : pass.outputs) up += output.id == COMB_DIR_H1 && output.level == 1;
    EXPECT_EQ(3, up);
}
TEST_F(CombRun, type_3_knits_a_piece) {
    begin(3);
    knit("comb");
    knit_Piece();
}
TEST_F(CombRun, type_4_knits_a_piece) {
    begin(4);
    knit("comb");
    knit_Piece();
}

TEST_F(CombRun, knits_when_each_report_comes_twice) {
    begin(1);
    sim_Panel("repeat 50");
    knit("comb");
    knit_Piece();
}
TEST_F(CombRun, knits_when_its_direction_is_answered_after_it_arrived) {
    begin(2);
    load("comb");
    start_Run();
    ASSERT_TRUE(wait([] { return !Work.First_Run; }, 60));
    sim_Panel("answer COMB_DIR_H1 1500 -1");
    press_Auto();
    knit_Piece();
}

// Before the machine switches itself off, the guides go to their traps. The comb still holds the fabric, so the
// machine calls the operator (the lamp blinks) and waits.
TEST_F(CombRun, calls_the_operator_before_the_machine_goes_off) {
    begin(2);
    load("comb");
    Work.Pieces_ToDo = 1;
    McState.AutoOff = 1;
    start_Run();
    ASSERT_TRUE(wait([] { return !Work.First_Run; }, 60));
    press_Auto();
    ASSERT_TRUE(wait([] { return Package.Synth_Panel != 0; }, 600));
    operator_Key = KEY_NONE;
    EXPECT_TRUE(wait([] { return sim_Output(STATE_LMP) == 3; }, 100));
    operator_Key = KEY_OK;
    ASSERT_TRUE(wait(is_Idle, 60));
}

// The program may order the two moves separately.
TEST_F(CombRun, knits_on_while_the_comb_is_up) {
    begin(4);
    knit("comb");
    ASSERT_TRUE(wait([] { return Comb.State == 0 && Work.Nb_Pass > 60; }, 200));
    const auto move = [](Atomic<u8>& request, i32 place) {
        for (i32 pass : {1, 2}) { // the second order has no effect
            request = 1;
            ASSERT_TRUE(wait([&] { return !request; }, 30)) << pass;
        }
        ASSERT_TRUE(wait([=] { return Comb.State == place; }, 30));
        const i32 pass = Work.Nb_Pass;
        EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 3; }, 30));
        EXPECT_EQ(place, Comb.State);
    };
    move(Comb.Move_OverNeedleBed, 5);
    move(Comb.Move_UnderNeedleBed, 3);
    EXPECT_EQ(0, alarm_Shown);
}
// In successive passes, the second one before the comb has moved.
TEST_F(CombRun, moves_up_and_down_when_both_are_ordered_at_once) {
    begin(2);
    knit("comb");
    ASSERT_TRUE(wait([] { return Comb.State == 0 && Work.Nb_Pass > 60; }, 200));
    for (Atomic<u8>* request : {&Comb.Move_OverNeedleBed, &Comb.Move_UnderNeedleBed}) {
        *request = 1;
        ASSERT_TRUE(wait([=] { return !*request; }, 30));
    }
    EXPECT_TRUE(wait([] { return Comb.State == 5; }, 30));
    EXPECT_TRUE(wait([] { return Comb.State == 3; }, 30));
    const i32 pass = Work.Nb_Pass;
    EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 3; }, 30));
    EXPECT_EQ(0, alarm_Shown);
}
// The carriage stops in the pass before the comb comes up, for which the rollers open.
TEST_F(CombRun, rises_from_rollers_that_have_stopped_with_the_carriage) {
    begin(4);
    may_Notice = KNITTED_OFF;
    knit("comb_series");
    for (i32 pass = 2; pass < 8; pass++) {
        ASSERT_TRUE(wait([=] { return Work.Nb_Pass >= pass; }, 60));
        stop_Row();
        pause(TkDw_Up.Slow_Time * 1000 + 2000);
        EXPECT_EQ(0, sim_Output(TKDW_UP_MOT)) << pass;
        press_Auto();
    }
    EXPECT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The program before has left its guides beside the fabric. The comb pieces, which don't use them, follow each other.
TEST_F(CombRun, goes_on_with_the_series_after_another_program) {
    begin(1);
    may_Notice = KNITTED_OFF;
    knit("intarsia");
    ASSERT_TRUE(wait(is_Idle, 1000));
    work_Run_End(RUN_KNIT);
    close_DEZ_File(0);
    knit("comb_series", 3);
    ASSERT_TRUE(wait(is_Idle, 1000));
    EXPECT_EQ(3, Work.Pieces_Done);
}

// The run is stopped when the comb holds the fabric, or when the rollers have taken it over, and the machine is switched
// off. The press-on doesn't know which: rollers that turn would close on the comb, those that stand hold the fabric back.
class SwitchedOff : public CombRun, public testing::WithParamInterface<i32> {};
TEST_P(SwitchedOff, presses_on_later) {
    ASSERT_EQ(0, change_Machine("solenoid_comb"));
    begin(1);
    may_Notice = KNITTED_OFF;
    knit("comb");
    ASSERT_TRUE(wait([] { return Comb.State == GetParam(); }, 200));
    pause(5000);
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    work_Run_End(RUN_KNIT);
    Comb.State = -1; // as in a new process
    TkDw_Up.Closed = 1;
    sim_Panel("carriage init");
    start_Menu(RUN_PRESSON);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 2000));
}
INSTANTIATE_TEST_SUITE_P(All, SwitchedOff, testing::Values(3, 1));

// A start sequence clears the needles first. Then the comb is over the bed in the first row of the piece.
TEST_F(CombRun, takes_the_piece_that_is_knitted_again_after_a_restart) {
    begin(1);
    may_Notice = KNITTED_OFF;
    knit("comb_series");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 18; }, 60));
    u16 restart = KEY_STOP_FIRST + 1; // in the stop window
    Manage_Stop_Key(&restart);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

TEST_F(CombRun, waits_for_a_free_needle_bed) {
    begin(1);
    get_UserConfirmationFn = [](i32, u32) { // the operator looks, and confirms
        sleep_ms(500);
        return 1;
    };
    sim_Panel("input COMB_SEC_H1 1");
    load("comb");
    start_Run();
    ASSERT_TRUE(wait([] { return alarm_Shown == 39; }, 60));
    EXPECT_NE(0, Work.First_Run);
    sim_Panel("input COMB_SEC_H1 free");
    EXPECT_TRUE(wait([] { return !Work.First_Run; }, 20)); // checked again after the operator's OK
}

TEST_F(CombRun, sticks_before_the_first_pass_and_the_next_run_knits) {
    begin(1);
    sim_Panel("input COMB_POS_H1 0");
    load("comb");
    start_Run();
    survive(43);
}
TEST_F(CombRun, loses_its_power_before_the_first_pass_and_the_next_run_knits) {
    begin(1);
    load("comb");
    start_Run();
    ASSERT_TRUE(wait([] { return Comb.State == 2; }, 60));
    sim_Panel("press STOP");
    pause(500);
    sim_Panel("release STOP");
    survive(2);
}
TEST_F(CombRun, cannot_say_whether_it_is_home_and_the_next_run_knits) {
    begin(2);
    Comb.State = 0; // as the last run left it
    sim_Panel("fail COMB_INIT_H1 5");
    load("comb");
    start_Run();
    survive(42);
}
TEST_F(CombRun, sticks_on_its_way_up_and_the_next_run_knits) {
    begin(2);
    sim_Panel("input COMB_POS_H1 0");
    knit("comb");
    survive(43);
}
// The comb is up, but its reports get lost: the motor must not press on against the stop.
TEST_F(CombRun, does_not_press_on_when_its_reports_get_lost) {
    begin(4);
    knit("comb");
    ASSERT_TRUE(wait([] { return Comb.State == 4; }, 60));
    sim_Panel("answer COMB_POS_H1 lost -1");
    ASSERT_TRUE(wait([] { return ErrState.Displayed; }, 60));
    pause(20000);
    EXPECT_GE(400, sim_Output(COMB_MOT_H1));
}
TEST_F(CombRun, sticks_on_its_way_down_and_the_next_run_knits) {
    begin(4);
    knit("comb");
    ASSERT_TRUE(wait([] { return Comb.State == 5; }, 60));
    sim_Panel("input COMB_POS_H1 1");
    survive(121);
}
TEST_F(CombRun, reports_an_impossible_mark_and_the_next_run_knits) {
    begin(4);
    knit("comb");
    ASSERT_TRUE(wait([] { return Comb.State == 3 && Work.Nb_Pass > 26; }, 60));
    sim_Panel("input COMB_POS_H1 1");
    survive(123);
}
TEST_F(CombRun, comes_down_too_early_and_the_next_run_knits) {
    begin(3);
    const i32 passes = std::exchange(Comb.PressOff_Nb, 60);
    knit("comb");
    ASSERT_TRUE(wait([] { return alarm_Shown == 122; }, 200));
    Comb.PressOff_Nb = passes;
    survive(122);
}

// No panel can be saved there.
TEST_F(CombRun, is_found_again_when_the_supply_has_failed_half_way) {
    begin(2);
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(1);
    knit("comb");
    ASSERT_TRUE(wait([] { return Comb.State == 2; }, 60));
    sim_Panel("supply fault");
    ASSERT_TRUE(wait([] { return alarm_Shown == 7; }, 10));
    sim_Panel("supply ok");
    EXPECT_EQ(0, get_SavedPanel_State());
    pause(10000); // it ends its way
    survive(7);
}

// The stop lasts longer than the comb's move may take, during each of its moves.
TEST_F(CombRun, goes_on_after_an_emergency_stop_when_the_carriage_does) {
    begin(2);
    knit("comb");
    for (const i32 place : {1, 2}) {
        SCOPED_TRACE(place);
        ASSERT_TRUE(wait([=] { return Comb.State == place; }, 200));
        sim_Panel("press STOP");
        pause(25000);
        sim_Panel("release STOP");
        pause(3000);
        EXPECT_EQ(place, Comb.State);
        press_Auto();
    }
    EXPECT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// ---- By hand

class CombByHand : public CombRun {
  protected:
    void begin(i32 type) {
        CombRun::begin(type);
        get_Keycode = press_Next;
        get_UserConfirmationFn = [](i32, u32) { return 1; };
    }
    static i32 home() {
        u16 key;
        keys_Pressed.assign(600, KEY_NONE);
        return init_Comb(&key);
    }
    static void up_and_Home() {
        SCOPED_TRACE(static_cast<i32>(Comb.Type));
        EXPECT_EQ(1, home());
        keys_Pressed = {KEY_F5};
        EXPECT_EQ(KEY_ESC, hmi_Test_Mot_Comb());
        EXPECT_EQ(0, alarm_Shown);
        EXPECT_EQ(5, Comb.State);
        EXPECT_EQ(0, TkDw_Up.Closed);
        EXPECT_EQ(0, home());
        sim_Panel("input COMB_FAULT_H1 1"); // a fault after the move must not matter
        sleep_ms(100);
        EXPECT_EQ(0, EventManage.Event);
        sim_Panel("mend");
        EXPECT_EQ(0, Comb.State);
        EXPECT_EQ(1, sim_Input(COMB_INIT_H1));
        EXPECT_EQ(0, sim_Output(COMB_MOT_H1));
    }
};

TEST_F(CombByHand, up_and_home) {
    begin(1);
    for (u8 type : {1, 2, 3}) {
        Comb.Type = type;
        up_and_Home();
    }
}
TEST_F(CombByHand, up_and_home_by_three_inputs) {
    begin(4);
    up_and_Home();
}

// The rollers of the next run would close on it.
TEST_F(CombByHand, driven_by_a_torque_it_goes_home_when_the_page_is_left) {
    begin(1);
    EXPECT_EQ(1, home());
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) {
        *value = -2000;
        return 1;
    };
    keys_Pressed.assign(700, KEY_NONE);
    keys_Pressed[0] = KEY_F1;
    keys_Pressed[100] = KEY_ESC;
    EXPECT_EQ(KEY_ESC, hmi_Test_Mot_Comb());
    EXPECT_EQ(1, sim_Input(COMB_INIT_H1));
    EXPECT_EQ(0, sim_Output(COMB_MOT_H1));
}

TEST_F(CombByHand, says_when_it_does_not_arrive) {
    begin(1);
    sim_Panel("input COMB_POS_H1 0");
    keys_Pressed = {KEY_F5};
    hmi_Test_Mot_Comb();
    EXPECT_EQ(43, alarm_Shown);
    EXPECT_EQ(1, Comb.State);
    sim_Panel("input COMB_INIT_H1 0");
    EXPECT_EQ(ANS_ERR_TIMEOUT, home());
    EXPECT_EQ(-1, Comb.State);
    EXPECT_EQ(0, sim_Output(COMB_MOT_H1));
    static bool waits;
    {
        const Sim_Access access;
        sim_After(SECOND, [] { waits = DispProcess.Active; });
    }
    keys_Pressed.assign(600, KEY_NONE);
    hmi_Init_Comb();
    EXPECT_TRUE(waits) << "the screen asks the operator to wait";
    sim_Panel("mend");
    sim_Panel("silent COMB_INIT_H1");
    EXPECT_EQ(ANS_ERR_TIMEOUT, home());
    EXPECT_EQ(-1, Comb.State);
}
