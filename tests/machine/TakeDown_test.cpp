// The take-downs follow the program, and stop the machine when the fabric wraps round a roller.
#include "Kept.h"
#include "carriage/CarriageButtons.h"
#include "carriage/TakeDownPull.h"
#include "comm/DelayedActions.h"
#include "devices/fabric/TakeDown.h"
#include "gui/sgr2dfb.h"
#include "machine/Machine_Fixture.h"
#include "screens/InterfacesInternal.h"
#include "screens/run/Gauges.h"
#include "screens/run/Running.h"

class TakeDown : public Machine {
  protected:
    static void give_Up() {
        reset_AlarmConfirmation();
        ctrl_Run_Stop();
        EXPECT_TRUE(wait(is_Idle, 60));
        EXPECT_EQ(0, sim_Output(TKDW_UP_MOT));
        EXPECT_EQ(0, sim_Output(TKDW_LOW_MOT));
    }
    static void open_Screen() { // the layout that the take-down pages need
        setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
        init_Screen_DFB();
        init_HMI_v0();
        get_Keycode = poll_Operator;
    }
};

// DIR_TAKEDOWN: the take-down turns at another speed for three seconds while the carriage waits, then at that of the
// pass.
TEST_F(TakeDown, draws_tight_before_a_pass) {
    knit("sleeve");
    const i32 own = get_TkDw_Up_Speed(30), tight = get_TkDw_Up_Speed(50);
    ASSERT_TRUE(wait([=] { return sim_Output(TKDW_UP_MOT) == tight; }, 60));
    const i64 begin = clock_ms();
    const i32 place = sim_Carriage();
    ASSERT_TRUE(wait([=] { return sim_Output(TKDW_UP_MOT) == own; }, 10));
    EXPECT_NEAR(3000, clock_ms() - begin, 30);
    EXPECT_NEAR(place, sim_Carriage(), 2);
    EXPECT_TRUE(wait([] { return sim_Carriage_Speed() != 0; }, 1));
    give_Up();
}

TEST_F(TakeDown, a_stop_while_it_draws_does_not_hold_the_carriage) {
    knit("sleeve");
    ASSERT_TRUE(wait([] { return sim_Output(TKDW_UP_MOT) == get_TkDw_Up_Speed(50); }, 60));
    sim_Panel("cover open");
    ASSERT_TRUE(wait(stands, 5));
    sim_Panel("cover closed");
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() == 0; }, 10));
    const i32 pass = Work.Nb_Pass;
    press_Auto();
    EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 30));
    give_Up();
}

// While the carriage stands, AUTO starts a fast pull, and ends it when pressed again. Also when no delayed action is
// free that would end the pull.
TEST_F(TakeDown, pulls_for_the_operator) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    const auto press = [] {
        sim_Panel("press AUTO");
        pause(300);
        sim_Panel("release AUTO");
        pause(300);
    };
    press();
    ASSERT_TRUE(wait(stands, 5));
    press();
    EXPECT_EQ(get_TkDw_Up_Speed(TkDw_Up.Fast.Value), sim_Output(TKDW_UP_MOT));
    press();
    EXPECT_LT(sim_Output(TKDW_UP_MOT), get_TkDw_Up_Speed(TkDw_Up.Fast.Value));
    ASSERT_TRUE(wait([] { return sim_Output(TKDW_UP_MOT) == 0; }, TkDw_Up.Slow_Time + 5));
    while (set_DelayedAction(
               600000, [](u32) { return 0; }, 0) >= 0) {
    }
    for (i32 i = 0; i < 2; i++) press();
    EXPECT_LT(sim_Output(TKDW_UP_MOT), get_TkDw_Up_Speed(TkDw_Up.Fast.Value));
    give_Up();
}

// The speed set for a run without a program must not pull on standing fabric.
TEST_F(TakeDown, pulls_slowly_after_a_fast_run_without_program) {
    start(RUN_STANDARD);
    press_Auto();
    ASSERT_TRUE(wait([] { return sim_Carriage_Speed() > 0; }, 10));
    McState.BGraph = 1;
    index_BarGraph_VTkDw.Bar = 0;
    for (i32 i = 0; i < 10; i++) BarGraph_Knit_Running_Pressed(0, 100);
    stop_Row(); // the pass under way still has the old speed
    pause(500);
    EXPECT_EQ(get_TkDw_Up_Speed(2), sim_Output(TKDW_UP_MOT));
    press_Auto();
    EXPECT_TRUE(wait([] { return sim_Output(TKDW_UP_MOT) == get_TkDw_Up_Speed(52); }, 30));
    give_Up();
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    stop_Row();
    pause(500);
    EXPECT_EQ(get_TkDw_Up_Speed(2), sim_Output(TKDW_UP_MOT));
    give_Up();
}

// Without a program the rollers turn at the slow speed, also when it is changed while the carriage runs.
TEST_F(TakeDown, follows_its_slow_speed) {
    start(RUN_STANDARD);
    press_Auto();
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) { return *value = 30; };
    keys_Pressed = {KEY_F1};
    get_Keycode = press_Slowly;
    ctrl_Const_TkDw_Up();
    get_Keycode = poll_Operator;
    EXPECT_TRUE(wait([] { return sim_Output(TKDW_UP_MOT) == get_TkDw_Up_Speed(30); }, 30));
    give_Up();
}

// The program keeps the rollers open for some passes. The operator turns them during a stop, which closes them: they
// open again when the program goes on.
TEST_F(TakeDown, opens_again_for_the_program) {
    const auto wait_Open = [](i32 passes) {
        const i32 last = Work.Nb_Pass + passes;
        const auto open_Next = [=] {
            for (T_CmdStruct& pass : CmdStruct) {
                if (&pass == &running_Pass()) continue;
                pass.TkDw_Open = 1;
                pass.pTkDw_Up = nullptr;
            }
            return Work.Nb_Pass > last;
        };
        ASSERT_TRUE(wait(open_Next, 60));
        EXPECT_FALSE(kept().comb.closed);
    };
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    wait_Open(3);
    stop_Row();
    sim_Panel("press CLOSE");
    pause(300);
    sim_Panel("release CLOSE");
    pause(300);
    EXPECT_TRUE(kept().comb.closed);
    press_Auto();
    wait_Open(3);
    give_Up();
}

// The rollers would pull on standing fabric.
TEST_F(TakeDown, a_refused_stop_is_sent_again) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    sim_Panel("fail TKDW_UP_MOT 5 1 15 1"); // the command after the slow pull
    stop_Row();
    EXPECT_TRUE(wait([] { return sim_Output(TKDW_UP_MOT) == 0; }, TkDw_Up.Slow_Time + 5));
    give_Up();
}

// The carriage's drive refuses to start: the rollers must not go on as if the carriage ran.
TEST_F(TakeDown, slows_down_when_the_carriage_does_not_set_off) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    stop_Row();
    ASSERT_TRUE(wait([] { return sim_Output(TKDW_UP_MOT) == 0; }, TkDw_Up.Slow_Time + 5));
    sim_Panel("fail CAR_MOT 5 2");
    sim_Panel("press MAN");
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 2));
    sim_Panel("release MAN");
    EXPECT_TRUE(stands());
    EXPECT_LE(sim_Output(TKDW_UP_MOT), get_TkDw_Up_Speed(TkDw_Up.Speed.Value));
    reset_AlarmConfirmation();
    const i32 pass = Work.Nb_Pass;
    press_Auto();
    EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 30));
    give_Up();
}

TEST_F(TakeDown, stops_the_run_after_several_passes_with_a_trip) {
    TkDw_Up.Sec_Threshold = 3;
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    const auto trip = [](i32 passes) { // the fabric touches the bar all the while
        const i32 first = Work.Nb_Pass;
        sim_Panel("input TKDW_UP_SEC_B_H1 1");
        wait([=] { return Work.Nb_Pass >= first + passes; }, 20);
    };
    trip(1);
    sim_Panel("input TKDW_UP_SEC_B_H1 0");
    pause(4000);
    EXPECT_EQ(CAR_MODE_AUTO, McState.CarMode);
    trip(4);
    ASSERT_TRUE(wait(stands, 5));
    EXPECT_EQ(0, sim_Output(TKDW_UP_MOT));
    EXPECT_EQ(1, get_Nb_Alarms_Display());
    sim_Panel("mend");
    give_Up();
}

// The comb hangs between the open rollers: a speed set by hand would close them on it.
TEST_F(TakeDown, stays_open_for_the_comb) {
    open_Screen();
    knit("comb");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 9; }, 60));
    stop_Row();
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) { return *value = 50; };
    keys_Pressed = {KEY_F2};
    get_Keycode = press_Slowly;
    EXPECT_EQ(KEY_ESC, hmi_Control_TkDw_Up());
    get_Keycode = poll_Operator;
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// On the take-down page AUTO turns the rollers, even while they still pull after a stop. They stop when the page is
// left with AUTO held.
TEST_F(TakeDown, turns_by_a_button_of_the_machine) {
    open_Screen();
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    stop_Row();
    // The message line names the button that is held.
    for (const auto& [button, told] : {std::pair("CLOSE", 364), std::pair("OPEN", 365)}) {
        sim_Panel(std::string("press ") + button);
        pause(100);
        EXPECT_EQ(told, carriage_Awaits());
        sim_Panel(std::string("release ") + button);
        pause(100);
        EXPECT_EQ(82, carriage_Awaits());
    }
    static i32 polls = 0, turned;
    get_Keycode = [] {
        sleep_ms(10);
        if (++polls == 10) sim_Panel("press AUTO");
        turned = sim_Output(TKDW_UP_MOT);
        return polls < 30 ? u16{KEY_NONE} : u16{KEY_ESC};
    };
    hmi_Control_TkDw_Up();
    get_Keycode = poll_Operator;
    EXPECT_EQ(get_TkDw_Up_Speed(TkDw_Up.Manual_Speed), turned);
    sim_Panel("release AUTO");
    pause(100);
    EXPECT_EQ(0, sim_Output(TKDW_UP_MOT));
    give_Up();
}

// The command to report the release is lost twice, or refused and then lost. MAN starts nothing while a button counts as
// held.
TEST_F(TakeDown, the_release_of_a_button_is_noticed_although_its_watch_got_lost_twice) {
    knit("jersey");
    for (const std::vector<const char*>& troubles :
         {std::vector{"silent TKDW_UP_BUTTON_OPEN 2"},
          {"fail TKDW_UP_BUTTON_OPEN 5 1", "silent TKDW_UP_BUTTON_OPEN 1"}}) {
        const i32 pass = Work.Nb_Pass;
        EXPECT_TRUE(wait([=] { return Work.Nb_Pass > pass + 4; }, 60));
        stop_Row();
        pause(3000);
        for (const char* trouble : troubles) sim_Panel(trouble);
        sim_Panel("press OPEN");
        pause(1000);
        sim_Panel("release OPEN");
        pause(1000);
        EXPECT_EQ(82, carriage_Awaits()) << troubles[0];
        press_Auto();
    }
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(0, get_Nb_Alarms_Display());
}

// Its board refuses twice to report the release.
TEST_F(TakeDown, a_released_button_that_counts_as_held_is_looked_at_when_MAN_is_pressed) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 4; }, 60));
    stop_Row();
    pause(3000);
    sim_Panel("fail TKDW_UP_BUTTON_OPEN 5 2");
    sim_Panel("press OPEN");
    pause(1000);
    sim_Panel("release OPEN");
    pause(1000);
    EXPECT_EQ(1, Buttons.TkDw_Open);
    reset_AlarmConfirmation(); // the refusal has raised an alarm
    sim_Panel("press MAN");
    pause(500);
    sim_Panel("release MAN");
    pause(500);
    EXPECT_EQ(0, Buttons.TkDw_Open);
    press_Auto();
    Work.Stop.fetch_or(STOP_PIECE);
    EXPECT_TRUE(wait(is_Idle, 400));
}

class LowerTakeDown : public TakeDown {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("three_systems"));
        TakeDown::SetUp();
    }
};

// DIR_TAKEDOWN in the first pass, and the run is stopped before the carriage moves.
TEST_F(LowerTakeDown, no_delayed_action_is_left_when_the_run_ends_while_it_draws_tight) {
    ASSERT_EQ(0, init_YarnGuides_All(3)); // they are in their traps
    load("jersey");
    start_Menu(RUN_PRESSON);
    const auto draws = [] {
        return std::any_of(std::begin(CmdStruct), std::end(CmdStruct),
                           [](const T_CmdStruct& pass) { return pass.D29_idxDelayedAction != -1; });
    };
    ASSERT_TRUE(wait(draws, 60));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_FALSE(draws());
}

TEST_F(LowerTakeDown, pulls_with_the_torque_of_the_pass) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    EXPECT_EQ(1, sim_Output(TKDW_LOW_VAL));
    EXPECT_EQ(TkDw_Low.Torque_Max / 2, sim_Output(TKDW_LOW_MOT));
    TkDw_Low.Torque.Value = -40; // negative: the valve reverses the direction
    EXPECT_TRUE(wait([] { return sim_Output(TKDW_LOW_MOT) == TkDw_Low.Torque_Max * 40 / 100; }, 10));
    EXPECT_EQ(0, sim_Output(TKDW_LOW_VAL));
    sim_Panel("input TKDW_LOW_SEC 1");
    ASSERT_TRUE(wait(stands, 5));
    EXPECT_EQ(0, sim_Output(TKDW_LOW_MOT));
    sim_Panel("mend");
    give_Up();
}

// Though the next passes are calculated already: the fabric may have wrapped round the roller.
TEST_F(LowerTakeDown, switched_off_it_lets_go_at_once) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 60));
    TkDw_Low.Enable = 0;
    stop_Row();
    EXPECT_EQ(0, sim_Output(TKDW_LOW_MOT));
    TkDw_Low.Enable = 1;
    press_Auto();
    EXPECT_LT(0, sim_Output(TKDW_LOW_MOT));
    sim_Panel("input TKDW_LOW_SEC 1");
    ASSERT_TRUE(wait(stands, 5));
    TkDw_Low.Enable = 0;
    reset_AlarmConfirmation();
    press_Auto();
    ASSERT_TRUE(wait([] { return sim_Output(TKDW_LOW_MOT) != 0 || is_Idle(); }, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Whatever stops the carriage, and wherever: the take-down must not pull on the standing fabric for ever.
TEST_F(LowerTakeDown, releases_the_fabric_after_every_stop) {
    const auto let_Go = [] {
        return sim_Output(TKDW_UP_MOT) == 0 &&
               sim_Output(TKDW_LOW_MOT) == TkDw_Low.Torque_Max * TkDw_Low.Tork_Balance / 100;
    };
    load("jersey");
    start(RUN_KNIT);
    pause(1000);
    EXPECT_TRUE(let_Go()); // the carriage has not started yet
    press_Auto();
    for (const char* cause : {"press AUTO", "fail TRANSF_CMD_S1_F 5 2", "answer TKDW_LOW_MOT lost 2"}) {
        SCOPED_TRACE(cause);
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8 && McState.Reversal == WaitExtend; }, 60));
        sim_Panel(cause);
        ASSERT_TRUE(wait(stands, 60));
        pause((TkDw_Up.Slow_Time + 1) * 1000);
        EXPECT_TRUE(let_Go());
        sim_Panel("release AUTO");
        reset_AlarmConfirmation();
        pause(100);
        sim_Panel("press MAN"); // released before the guides are ready
        pause(20);
        sim_Panel("release MAN");
        pause(1000);
        EXPECT_TRUE(let_Go());
        if (!wait(is_Idle, 10)) press_Auto();
    }
}

TEST_F(LowerTakeDown, pages_opened_in_a_run_do_not_stop_the_pull) {
    open_Screen();
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8 && sim_Carriage_Speed() > 50; }, 60));
    const i32 upper = sim_Output(TKDW_UP_MOT), lower = sim_Output(TKDW_LOW_MOT);
    operator_Key = KEY_ESC;
    for (const auto page : {hmi_Control_TkDw_Up, hmi_Control_TkDw_Low}) {
        EXPECT_EQ(KEY_ESC, page());
        pause(50);
        EXPECT_EQ(upper, sim_Output(TKDW_UP_MOT));
        EXPECT_EQ(lower, sim_Output(TKDW_LOW_MOT));
    }
    give_Up();
}

// The lower take-down is driven by hand, and its board misses a command just as the page is left.
using TakeDownPage = OnMachine<const char*>;
TEST_P(TakeDownPage, does_not_pull_on_when_it_is_left) {
    static i32 torque;
    get_Int_Value_FromHMI = [](i32, i32* value, i32, i32) {
        *value = 50;
        return 1;
    };
    keys_Pressed = {KEY_F1};
    get_Keycode = [] {
        const u16 key = press_Slowly();
        if (key != KEY_ESC) return key;
        torque = sim_Output(TKDW_LOW_MOT);
        sim_Panel("silent TKDW_LOW_MOT 1");
        return key;
    };
    hmi_Test_Mot_TkDw_Low();
    EXPECT_LT(0, torque);
    EXPECT_EQ(0, sim_Output(TKDW_LOW_MOT));
}
INSTANTIATE_TEST_SUITE_P(, TakeDownPage, testing::Values("three_systems"));
