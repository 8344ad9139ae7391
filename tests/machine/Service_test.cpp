// The carriage outside a run: it finds its place and measures its counter. An automatic operator holds the buttons.
#include "Panel.h"
#include "carriage/Calibration.h"
#include "carriage/CarriageRepos.h"
#include "carriage/ServiceMove.h"
#include "carriage/SlaveErrors.h"
#include "comm/BusLog.h"
#include "comm/Component_Static.h"
#include "comm/MT_Generic_Out.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Busy.h"
#include "machine/Machine_Fixture.h"
#include "screens/InterfacesInternal.h"
#include "start/MachineStart.h"
#include <random>

static bool stood; // the carriage, while the cover was open

class Service : public Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        get_Int_Value_FromHMI = [](i32, i32*, i32, i32) { return 1; };
        sim_Panel("operator on");
        sim_Panel("overtravel on"); // a carriage that nobody stops trips CAR_OVER_RUN, see TearDown
    }
    void TearDown() override {
        EXPECT_EQ(0, sim_Carriage_Speed());
        EXPECT_EQ(0, sim_Input(CAR_OVER_RUN));
        EXPECT_EQ(0, get_Nb_Alarms_Display());
        EXPECT_EQ(0, sim_Output(AUTO_LMP));
        Machine::TearDown();
    }
    // Calls `what` when the carriage is at a needle, on its way out or back.
    static void happens(double needle, bool out, const std::function<void()>& what) {
        static constexpr u32 HAND = 0xFFFFFFFE;
        const Sim_Access access;
        if (out)
            carriage_Await(x_of_Needle(needle), true, HAND, what);
        else
            carriage_Await(x_of_Needle(580), true, HAND,
                           [=] { carriage_Await(x_of_Needle(needle), false, HAND, what); });
    }
    // Opens the cover there for two seconds.
    static void open_Cover(double needle, bool out) {
        happens(needle, out, [] {
            panel_Do("cover open");
            sim_After(2 * SECOND, [] {
                stood = carriage_Speed() == 0;
                panel_Do("cover closed");
            });
        });
    }
    static void place(i32 needle, u8 direction) {
        sim_Panel("carriage " + std::to_string(needle));
        McState.DirMask = direction;
    }
};

using AnyGauge = OnMachine<const char*, Service>;
INSTANTIATE_TEST_SUITE_P(All, AnyGauge, testing::Values("", "gauge_5", "gauge_18"));
TEST_P(AnyGauge, measures_counter_and_speed) {
    happens(300, true, [] {
        for (const u16 button : {MAN_BUTTON, AUTO_BUTTON})
            EXPECT_TRUE(watch_Armed(button, 1, 0)); // they stop it
    });
    const i32 offset = Cnt.Offset, last = Cnt.Pos_Last;
    Cnt.Adjusted = Cnt.Offset = Cnt.Pos_Last = 0;
    Cnt.Mantisse_NbBits++; // as after a change of the gauge, before the next start
    ASSERT_EQ(0, ctrl_Adjust_Param_Car(0));
    EXPECT_EQ(1, Cnt.Adjusted);
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    EXPECT_EQ(offset, Cnt.Offset);
    EXPECT_EQ(last, Cnt.Pos_Last);
    EXPECT_NEAR(512 * 5 * 25.4 / cnt_per_Inch(), Racking.Checking_Num, 1); // 5 counts a mm
    sim_Panel("carriage " + std::to_string(Mc.NbNeedles));
    EXPECT_NEAR(last, sim_Carriage(), Cnt.Half_Needle); // the factor is a whole number
    u16 factor = 0;
    read_Components_ConfigFile(CAR_MOT, "Const", IDP::Vel_Num, &factor);
    EXPECT_NEAR(235, factor, 10);
}

// A cover stops the carriage anywhere: it goes on and comes home, but the measurement is discarded.
TEST_F(Service, a_cover_discards_the_measurement_and_the_carriage_comes_home) {
    const struct {
        double needle;
        bool out;
    } cases[] = {{100, true}, {591.9, true}, {592.2, true}, {300, false},
                 {27, false}, {24.2, false}, {5, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.needle) + (c.out ? " out" : " back"));
        stood = false;
        open_Cover(c.needle, c.out);
        EXPECT_EQ(0, ctrl_Adjust_Param_Car(0));
        EXPECT_TRUE(stood);
        EXPECT_EQ(0, Cnt.Adjusted);
        EXPECT_EQ(1, sim_Input(CAR_INIT));
    }
}

TEST_F(Service, a_lost_answer_stops_the_carriage_and_names_the_board) {
    const struct {
        const char* what;
        double needle;
        bool out;
    } cases[] = {{"silent SEL_COUNT_F 2 0", 10, true},   // the reading where it turns
                 {"silent SEL_COUNT_F 2 0", 593, false}, // the last reading
                 {"answer CAR_MOT lost 2", 100, false}}; // the homing
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.what) + std::to_string(c.needle));
        happens(c.needle, c.out, [&] { panel_Do(c.what); });
        EXPECT_EQ(ANS_ERR_TIMEOUT, ctrl_Adjust_Param_Car(0));
        EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find("(3) : ")) << Screen.Alarm.Text;
        EXPECT_EQ(0, Cnt.Adjusted);
        EXPECT_EQ(0, sim_Carriage_Speed());
        sim_Panel("mend");
        sim_Panel("carriage init");
    }
    EXPECT_EQ(0, ctrl_Adjust_Param_Car(0));
    EXPECT_EQ(1, Cnt.Adjusted);
}

TEST_F(Service, the_carriage_gets_home_once_a_fault_is_answered) {
    init_Slaves_IntErr_pFn();
    get_Keycode = []() -> u16 {
        if (ErrState.Displayed) {
            pause(1000);
            EXPECT_EQ(0, sim_Carriage_Speed());
            reset_AlarmConfirmation();
        }
        return poll_Operator();
    };
    for (const char* fault : {"shock", "error CAR_Front 1"}) {
        place(300, 0x80);
        static const char* what;
        what = fault;
        const auto happen = [] { panel_Do(what); };
        {
            const Sim_Access access;
            carriage_Await(x_of_Needle(200), false, 0xFFFFFFFE, happen);
        }
        EXPECT_EQ(1, ctrl_Car_Reposition()) << fault;
        EXPECT_EQ(1, sim_Input(CAR_INIT)) << fault;
    }
}

// What stops a run by force stops every other movement, too.
TEST_F(Service, power_and_faults_stop_the_carriage_in_every_movement) {
    for (const auto move : {ctrl_Init_Carriage, ctrl_Car_Reposition})
        for (const char* fault :
             {"press STOP", "input POWER_CTRL 0", "input CAR_OVER_RUN 1", "input CAR_FAULT 1"}) {
            place(300, 0x80);
            stood = false;
            {
                const Sim_Access access;
                carriage_Await(x_of_Needle(200), false, 0xFFFFFFFE, [=] {
                    panel_Do(fault);
                    sim_After(2 * SECOND, [] {
                        stood = carriage_Speed() == 0;
                        for (const char* end : {"release STOP", "mend"}) panel_Do(end);
                    });
                });
            }
            EXPECT_LE(0, move()) << fault;
            EXPECT_TRUE(stood) << fault;
            EXPECT_EQ(1, sim_Input(CAR_INIT)) << fault;
        }
}

// The work menu can send the carriage to the left. That choice holds for one move: the next one goes home.
TEST_F(Service, a_chosen_direction_holds_once) {
    place(300, 0x80);
    set_Mode_Run_Std(3);
    for (const i32 home : {0, 1}) {
        hmi_Car_Reposition();
        EXPECT_EQ(home, sim_Input(CAR_INIT));
    }
}

// Before the screen has noticed that the carriage is there, an emergency stop is pressed and released, then MAN again.
TEST_F(Service, MAN_does_not_move_the_carriage_on_from_its_sensor) {
    place(300, 0x80);
    get_Keycode = []() -> u16 {
        static bool touched = false;
        if (touched || sim_Carriage_Speed() == 0) return poll_Operator();
        touched = true;
        while (!sim_Input(CAR_INIT)) sleep_ms(10);
        for (const char* hand : {"operator off", "release MAN", "press STOP", "release STOP", "press MAN"}) {
            sim_Panel(hand);
            sleep_ms(500);
        }
        EXPECT_EQ(0, sim_Carriage_Speed());
        sim_Panel("release MAN");
        return KEY_NONE;
    };
    EXPECT_EQ(1, ctrl_Car_Reposition());
}

// The stop at the sensor gets lost, shortly before the buffer.
TEST_F(Service, a_lost_stop_is_sent_again) {
    place(300, 0x80);
    {
        const Sim_Access access;
        carriage_Await(x_of_Needle(200), false, 0xFFFFFFFE, [] { panel_Do("silent CAR_MOT 1 14"); });
    }
    EXPECT_EQ(1, ctrl_Car_Reposition());
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

// The carriage stands, but its board no longer answers, and the operator is away for ten minutes.
TEST_F(Service, a_stop_that_is_never_answered_ends_with_an_alarm) {
    sim_Panel("operator off");
    place(300, 0x80);
    {
        const Sim_Access access;
        sim_After(5 * SECOND, [] { panel_Do("press MAN"); });
        sim_After(6 * SECOND, [] {
            panel_Do("answer CAR_MOT lost -1");
            panel_Do("release MAN");
        });
    }
    static i64 back;
    back = clock_ms() + 600000;
    get_Keycode = []() -> u16 {
        if (clock_ms() > back) operator_Key = KEY_ESC;
        return poll_Operator();
    };
    EXPECT_EQ(ANS_ERR_TIMEOUT, ctrl_Car_Reposition());
}

// The factor is calculated from the time between two answers.
TEST_F(Service, a_late_answer_does_not_change_the_speed_factor) {
    u16 before = 0, after = 0;
    read_Components_ConfigFile(CAR_MOT, "Const", IDP::Vel_Num, &before);
    sim_Panel("answer SEL_COUNT_F 1500");
    EXPECT_EQ(0, ctrl_Adjust_Param_Car(0));
    EXPECT_EQ(1, Cnt.Adjusted);
    read_Components_ConfigFile(CAR_MOT, "Const", IDP::Vel_Num, &after);
    EXPECT_EQ(before, after);
}

// Nothing would stop it. The alarm names the board.
TEST_F(Service, the_carriage_does_not_start_when_an_input_is_not_watched) {
    for (const char* input : {"COVER_SEC", "STOP_EM"}) {
        sim_Panel("silent " + std::string(input) + " 2");
        const size_t passes = sim_Passes().size();
        EXPECT_EQ(ANS_ERR_TIMEOUT, ctrl_Adjust_Param_Car(0)) << input;
        EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find("(3) : ")) << Screen.Alarm.Text;
        EXPECT_EQ(passes, sim_Passes().size());
        EXPECT_EQ(1, sim_Input(CAR_INIT));
    }
    place(300, 0x80);
    sim_Panel("silent CLEAN 2");
    EXPECT_EQ(ANS_ERR_TIMEOUT, set_Out_Static(CLEAN, 0)); // nothing to do with the carriage
    sim_Panel("silent CAR_INIT 2 3");
    EXPECT_EQ(ANS_ERR_TIMEOUT, ctrl_Car_Reposition());
    EXPECT_EQ(0, sim_Input(CAR_INIT));
    EXPECT_EQ(1, ctrl_Car_Reposition());
}

// The operator holds MAN until the carriage is at a sensor, and the command that stops it there gets lost twice.
TEST_F(Service, the_carriage_stops_before_its_buffer_when_the_stop_at_a_sensor_gets_lost_twice) {
    // Less than a second from the sensor: the operator doesn't release MAN before.
    for (const auto& [needle, direction] : {std::pair(1, u8{0x80}), std::pair(1060, u8{0})}) {
        place(needle, direction);
        sim_Panel("silent CAR_MOT 2 14");
        EXPECT_EQ(direction != 0, ctrl_Car_Reposition());
    }
}

// The command to report the release of MAN gets lost twice.
TEST_F(Service, the_carriage_stops_without_MAN_although_its_watch_got_lost_twice) {
    place(500, 0);
    sim_Panel("operator off");
    static double speed;
    speed = 1;
    {
        const Sim_Access access;
        sim_After(3 * SECOND, [] {
            panel_Do("silent MAN_BUTTON 2");
            panel_Do("press MAN");
        });
        sim_After(4 * SECOND, [] { panel_Do("release MAN"); });
        sim_After(6 * SECOND, [] {
            speed = carriage_Speed();
            panel_Do("operator on");
        });
    }
    ctrl_Car_Reposition();
    EXPECT_EQ(0, speed);
}

// Before the end of its travel.
TEST_F(Service, the_carriage_stops_when_its_motor_falls_silent) {
    for (bool out : {true, false}) {
        happens(300, out, [] { panel_Do("silent CAR_MOT"); });
        hmi_Calibrate_SelCnt();
        EXPECT_EQ(out, !sim_Input(CAR_INIT));
        sim_Panel("mend");
        sim_Panel("carriage init");
    }
}

TEST_F(Service, a_counter_that_does_not_count_is_not_adjusted) {
    sim_Panel("input SEL_COUNT_F 0");
    EXPECT_EQ(-1, ctrl_Adjust_Param_Car(0));
    EXPECT_EQ(0, Cnt.Adjusted);
    EXPECT_EQ(0, sim_Carriage_Speed());
}

TEST_F(Service, the_carriage_finds_home_from_anywhere) {
    for (u8 direction : {0, 0x80})
        for (i32 needle : {1, 300, 620, 1000}) {
            SCOPED_TRACE(needle);
            place(needle, direction);
            EXPECT_EQ(0, ctrl_Init_Carriage());
            EXPECT_EQ(1, sim_Input(CAR_INIT));
            EXPECT_EQ(0, McState.DirMask);
        }
    Cnt.Adjusted = 0;
    EXPECT_EQ(0, ctrl_Init_Carriage()); // already there
    place(300, 0);
    EXPECT_EQ(-1, ctrl_Init_Carriage());
}

// A run has ended to the right. The carriage then stands in the middle of the way out of a service movement.
TEST_F(Service, an_initialisation_goes_on_to_the_left_after_a_movement_that_was_given_up_on_its_way_out) {
    for (const auto page : {hmi_Init_ActCnt, hmi_Calibrate_SelCnt, hmi_ctrl_Sensor_SelCnt}) {
        McState.DirMask = 0x80;
        happens(300, true, [] { operator_Key = KEY_ESC; });
        page();
        ASSERT_EQ(0, sim_Input(CAR_INIT));
        EXPECT_EQ(0, McState.DirMask);
        operator_Key = KEY_OK;
        Cnt.Adjusted = 1;
        EXPECT_EQ(0, ctrl_Init_Carriage());
    }
}

// The machine was switched off with the carriage over the bed.
TEST_F(Service, the_carriage_finds_home_before_its_counter_has_a_scale) {
    place(300, 255);
    Cnt.Adjusted = 0;
    EXPECT_EQ(1, ctrl_Car_Reposition());
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    EXPECT_EQ(0, ctrl_Adjust_Param_Car(0));
    EXPECT_EQ(1, Cnt.Adjusted);
}

// A weaving guide between a system and its selection would be hit: it moves out of the way, with its partner.
TEST_F(Service, weaving_guides_make_way) {
    ASSERT_EQ(0, init_YarnGuides_All(3));
    const auto move = [](u16 motor, i32 target) {
        ASSERT_EQ(0, move_Mot_Static(motor, static_cast<i16>(target), 75, YG_MOT_RAMP, 0));
    };
    T_Weaving weaving = {};
    weaving[0][2] = 40;
    weaving[5][2] = 12;
    place(620, 0);
    Selector[0].SelCnt_Shift = 40; // ahead of the cams
    const i32 selection = sim_Carriage() - 40 * Cnt.Per_Needle;
    move(YG[1].Mot.ID_St, selection - 20);
    move(YG[2].Mot.ID_St, selection - 300);
    YG[1].Type = GUIDE_WEAVING;
    YG[1].Linked = 2;
    YG[1].Mot.Weaving = &weaving;
    EXPECT_EQ(0, ctrl_Init_Carriage());
    YG[1].Mot.Weaving = nullptr;
    EXPECT_EQ(selection + cnt_of_mm(15), sim_Motor(YG[1].Mot.ID_St));
    EXPECT_EQ(selection + cnt_of_mm(15) + 12, sim_Motor(YG[2].Mot.ID_St));
}

// The other one stops it by AUTO. Pressing AUTO again does not start it either.
TEST_F(Service, one_hand_on_MAN_does_not_start_the_carriage_again) {
    place(300, 0);
    sim_Panel("operator off");
    static i64 begun;
    static size_t next;
    begun = clock_ms();
    get_Keycode = [] {
        static constexpr struct {
            i32 time;
            const char* hand;
        } HANDS[] = {{1000, "press MAN"},    {1000, "press AUTO"},   {3000, "release AUTO"},
                     {3200, "press AUTO"},   {3600, "release AUTO"}, {4000, "press AUTO"},
                     {7000, "release AUTO"}, {7000, "release MAN"}};
        const i64 now = clock_ms() - begun;
        while (next < std::size(HANDS) && now > HANDS[next].time) sim_Panel(HANDS[next++].hand);
        EXPECT_TRUE(now < 4000 || sim_Carriage_Speed() == 0) << now;
        operator_Key = now > 8000 ? u16{KEY_ESC} : u16{KEY_NONE};
        return poll_Operator();
    };
    EXPECT_EQ(-100, ctrl_Init_Carriage());
}

// The boards answer the reversal late, and AUTO stops the carriage there.
TEST_F(Service, MAN_alone_does_not_move_a_carriage_that_was_stopped_at_the_turn) {
    static bool stops;
    stops = false;
    get_Keycode = [] {
        if (!stops && McState.Reversal >= WaitExtend) {
            stops = true;
            for (const char* hand : {"operator off", "answer all 1200 40", "hold 0.1 AUTO"}) sim_Panel(hand);
            const Sim_Access access;
            sim_After(200 * MS, [] { panel_Do("hold 3 MAN"); });
            sim_After(4 * SECOND, [] {
                stood = carriage_Speed() == 0;
                panel_Do("operator on");
            });
        }
        return poll_Operator();
    };
    hmi_Calibrate_SelCnt();
    EXPECT_TRUE(stood);
}

// Both buttons are held already.
TEST_F(Service, a_fault_keeps_the_carriage_from_starting_in_the_last_second) {
    place(300, 0);
    sim_Panel("operator off");
    {
        const Sim_Access access;
        sim_After(3 * SECOND, [] { panel_Do("hold 5 MAN AUTO"); });
        sim_After(3500 * MS, [] { panel_Do("error CAR_Front 3"); });
        sim_After(5 * SECOND, [] {
            stood = carriage_Speed() == 0;
            operator_Key = KEY_ESC;
        });
    }
    operator_Key = KEY_NONE;
    EXPECT_EQ(-100, ctrl_Init_Carriage());
    EXPECT_TRUE(stood);
}

// The board misses the command to report the release of AUTO. The next press sends it again.
TEST_F(Service, the_carriage_gets_home_after_a_release_that_was_not_reported) {
    place(500, 0x80);
    static bool stopped;
    {
        const Sim_Access access;
        carriage_Await(x_of_Needle(300), false, 0xFFFFFFFE, [] {
            for (const char* hand : {"operator off", "silent AUTO_BUTTON", "press AUTO"}) panel_Do(hand);
            sim_After(SECOND, [] {
                stopped = carriage_Speed() == 0;
                for (const char* hand : {"release AUTO", "mend", "hold 1 MAN", "operator on"}) panel_Do(hand);
            });
        });
    }
    EXPECT_EQ(0, ctrl_Init_Carriage());
    EXPECT_TRUE(stopped);
}

TEST_F(Service, ESC_leaves_the_carriage_where_it_stands) {
    place(300, 0);
    sim_Panel("operator off");
    operator_Key = KEY_ESC;
    EXPECT_EQ(-100, ctrl_Init_Carriage());
    EXPECT_EQ(0, sim_Input(CAR_INIT));
}

TEST_F(Service, the_alarm_of_an_open_cover_stays_when_the_operator_gives_up) {
    place(300, 0);
    sim_Panel("operator off");
    sim_Panel("cover open");
    get_Keycode = [] {
        operator_Key = get_Nb_Alarms_Display() > 0 ? KEY_ESC : KEY_OK;
        return poll_Operator();
    };
    EXPECT_EQ(-100, ctrl_Init_Carriage());
    EXPECT_EQ(1, get_Nb_Alarms_Display());
    sim_Panel("cover closed");
    EXPECT_TRUE(wait([] { return get_Nb_Alarms_Display() == 0; }, 5));
}

TEST_F(Service, ESC_stops_the_carriage_on_its_way) {
    place(300, 0);
    get_Keycode = [] {
        operator_Key = sim_Carriage_Speed() == 0 ? KEY_OK : KEY_ESC;
        return poll_Operator();
    };
    EXPECT_EQ(-100, ctrl_Init_Carriage());
    EXPECT_EQ(0, sim_Carriage_Speed());
    EXPECT_EQ(0, sim_Input(CAR_INIT));
}

TEST_F(Service, a_run_begins_wherever_the_carriage_stands) {
    sim_Panel("overtravel off"); // on a busy PC the stop may come late
    place(620, 0);
    knit("jersey");
    EXPECT_TRUE(wait([] { return Work.Nb_Pass > 5; }, 60));
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
}

// After the calibration, the racking check of a run finds no error while the beds stand right.
using RackingCalibration = OnMachine<const char*, Service>;
INSTANTIATE_TEST_SUITE_P(All, RackingCalibration, testing::Values("", "three_systems", "solenoid_guides"));
TEST_P(RackingCalibration, the_check_of_a_run_finds_the_beds_where_it_measured_them) {
    const i32 none = -32768, stored = std::exchange(Racking.Checking_Offset, none);
    EXPECT_EQ(KEY_ESC, hmi_Calibrate_Racking());
    EXPECT_EQ(0, sim_Output(TKDW_LOW_MOT)); // there is no fabric to pull
    EXPECT_EQ(stored != none ? stored : Racking.Checking_Offset, Racking.Checking_Offset);
    EXPECT_EQ(Racking.Offset, Racking.Offset_Init);
    Racking.Check_Enable = 1;
    sim_Panel("overtravel off");
    knit("rib");
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(100, Work.Nb_Pass);
    EXPECT_GT(Racking.Back_1_LR_Rx + Racking.Back_2_RL_Rx, 90);
    EXPECT_EQ(0, Racking.Back_1_LR_NotOK + Racking.Back_2_LR_NotOK + Racking.Back_1_RL_NotOK +
                     Racking.Back_2_RL_NotOK);
    EXPECT_EQ(0, Racking.Front_1_LR_NotOK + Racking.Front_2_LR_NotOK + Racking.Front_1_RL_NotOK +
                     Racking.Front_2_RL_NotOK);
}

TEST_F(Service, a_racking_calibration_that_is_given_up_changes_nothing) {
    Racking.Checking_Offset = 5;
    Racking.Offset_Init = -32768;
    Racking.Check_Enable = 1;
    for (const char* trouble : {"input SEL_COUNT_F 0", "fail RACK_MOT", "operator off"}) {
        SCOPED_TRACE(trouble);
        sim_Panel(trouble);
        if (trouble[0] == 'o') operator_Key = KEY_ESC;
        hmi_Calibrate_Racking();
        EXPECT_EQ(5, Racking.Checking_Offset);
        EXPECT_EQ(-32768, Racking.Offset_Init);
        EXPECT_EQ(1, Racking.Check_Enable);
        sim_Panel("mend");
        sim_Panel("carriage init");
    }
}

TEST_F(Service, half_a_racking_calibration_changes_nothing_and_names_the_board) {
    Racking.Checking_Offset = 5;
    happens(300, true, [] { panel_Do("answer SEL_COUNT_B lost"); }); // the reading on the way back
    EXPECT_EQ(ANS_ERR_TIMEOUT, ctrl_Adjust_Param_Car(2));
    EXPECT_EQ(5, Racking.Checking_Offset);
    EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find("(3) : ")) << Screen.Alarm.Text;
}

// From the init sensor and from the middle of the bed; there a cover stops the carriage on its way home.
TEST_F(Service, needle_sensors_are_measured_in_two_passes_from_anywhere) {
    get_Keycode = [] { // looks at the result
        operator_Key = EventManage.Event ? KEY_ESC : KEY_OK;
        return poll_Operator();
    };
    const auto passes = [] { return sim_Passes().size(); };
    for (auto page : {hmi_Calibrate_SelCnt, hmi_ctrl_Sensor_SelCnt})
        for (i32 needle : {0, 300}) {
            SCOPED_TRACE(needle);
            EventManage.Event = 0;
            Cnt.Adjusted = 1;
            if (needle) {
                place(needle, 0);
                open_Cover(needle / 2, false);
            }
            const size_t before = passes();
            BusLog bus;
            bus.sent();
            page();
            EXPECT_EQ(before + 2, passes());
            EXPECT_EQ(1, sim_Input(CAR_INIT));
            EXPECT_EQ(2, bus.sent("0700C010 04").size()); // it counts from 0: on the way out, and at home
        }
    happens(300, false, [] { panel_Do("input SEL_COUNT_B 615"); }); // on the way back
    hmi_ctrl_Sensor_SelCnt();
    EXPECT_EQ(0, sim_Input(CAR_INIT)); // it stopped at once

    const size_t before = passes();
    // the operator leaves at the first question
    get_Int_Value_FromHMI = [](i32, i32*, i32, i32) { return 0; };
    hmi_ctrl_Sensor_SelCnt();
    EXPECT_EQ(before, passes());
}

// The calibration can be repeated, but not after a measurement was broken off.
TEST_F(Service, needle_sensors_are_not_measured_without_a_scale) {
    static bool moved;
    get_Keycode = [] {
        moved |= sim_Carriage_Speed() != 0;
        operator_Key = EventManage.Event ? KEY_ESC : KEY_OK;
        return poll_Operator();
    };
    const auto calibrates = [] {
        moved = EventManage.Event = 0;
        hmi_Calibrate_SelCnt();
        return moved;
    };
    EXPECT_TRUE(calibrates());
    EXPECT_TRUE(calibrates());
    EventManage.Event = 0;
    open_Cover(300, true);
    ctrl_Adjust_Param_Car(0);
    EXPECT_FALSE(calibrates());
}

// Random faults at any moment of a service procedure.
TEST_F(Service, the_next_procedure_works_after_any_fault) {
    sim_Panel("overtravel off");
    may_Notice = "buffer at"; // when the carriage's motor did not obey
    static i64 patience, leaves;
    get_Keycode = [] { // the operator gives up in the end, or opens another page
        operator_Key = clock_ms() > leaves && clock_ms() < leaves + 3000 ? KEY_ICON_MAIN + 1
                       : clock_ms() > patience                           ? KEY_ESC
                                                                         : KEY_OK;
        return poll_Operator();
    };
    u16 (*const services[])() = {hmi_Init_ActCnt,        hmi_Init_Carriage,     hmi_Calibrate_SelCnt,
                                 hmi_ctrl_Sensor_SelCnt, hmi_Calibrate_Racking, hmi_Calibrate_CarResolver};
    const char* const parts[] = {"all",      "IO",       "CAR_Front", "CAR_Back",   "CAR_MOT",
                                 "RACK_MOT", "CAR_INIT", "AUTO_LMP",  "MAN_BUTTON", "COVER_SEC"};
    for (u32 seed = 1; seed <= 40 && !HasFailure(); seed++) {
        std::mt19937 random(seed);
        const auto draw = [&](size_t below) { return random() % below; };
        const std::string part = parts[draw(std::size(parts))], times = " " + std::to_string(1 + draw(3));
        const std::string happenings[] = {"answer " + part + " lost" + times,
                                          "answer " + part + " twice" + times,
                                          "answer " + part + " " + std::to_string(20 + draw(1500)) + times,
                                          "fail " + part + " 128" + times,
                                          "fail all 5 1",
                                          "silent " + part + times,
                                          "silent " + part,
                                          "cover open",
                                          "press STOP",
                                          "press AUTO",
                                          "twice 10"};
        const std::string happening = happenings[draw(std::size(happenings))];
        const size_t service = draw(std::size(services)), moment = draw(16000);
        SCOPED_TRACE("service " + std::to_string(service) + ", after " + std::to_string(moment) +
                     " ms: " + happening);
        if (draw(2)) place(300, 0);
        Cnt.Adjusted = 1;
        patience = clock_ms() + 90000;
        leaves = clock_ms() + (draw(3) ? 1000000 : static_cast<i64>(draw(16000)));
        {
            const Sim_Access access;
            sim_After(static_cast<i64>(moment) * MS, [=] { panel_Do(happening); });
        }
        services[service]();
        leaves = clock_ms() + 1000000;
        pause(17000);

        for (const char* mended : {"mend", "cover closed", "release STOP", "release AUTO"}) sim_Panel(mended);
        exchange_Static(WAIT_TRAVEL, [](i32 buffer) {
            return cmd_StopMot(buffer, boards_of(CAR_MOT), ANSWER_WANTED, CAR_MOT, POS_NOW, 2);
        });
        set_Out_Static(AUTO_LMP, 0); // the lamp that is on while the carriage runs
        sim_Panel("carriage init");
        patience = clock_ms() + 90000;
        EXPECT_EQ(0, ctrl_Adjust_Param_Car(0));
        EXPECT_EQ(1, Cnt.Adjusted);
    }
}

// The alarms that are shown while the machine starts.
static std::string start_Machine() {
    static std::string told;
    get_Keycode = [] {
        told += Screen.Alarm.Text;
        return poll_Operator();
    };
    EXPECT_EQ(0, init_Machine());
    return told;
}

// It does not answer a command to all boards.
TEST_F(Service, a_board_that_is_silent_at_the_start_is_named) {
    sim_Panel("answer YG_R_1 lost 2");
    const std::string told = start_Machine();
    disp_Alarm_Timeout(boards_of(YG9_MOT));
    EXPECT_NE(told.npos, told.find(Screen.Alarm.Text)) << told;
}

// Its error code, negated, is the exit code that asks for the power to be switched off.
TEST_F(Service, a_supply_board_that_answers_with_an_error_is_named_and_the_machine_starts) {
    sim_Panel("fail ALIM_FAULT " + std::to_string(-HALT_REQUEST));
    const std::string told = start_Machine();
    disp_Alarm_Generic(-HALT_REQUEST, boards_of(ALIM_FAULT));
    EXPECT_NE(told.npos, told.find(Screen.Alarm.Text)) << told;
}

// Stored after each run, so that greasing becomes due even if the machine is always switched off at the mains.
TEST_F(Machine, OperatingTimesAreStoredAfterARun) {
    load("jersey");
    McState.Stat_CarMove = 7200;
    u16 slot = 0;
    work_Run_Knit_End(RUN_KNIT, &slot);
    EXPECT_NE(std::string::npos, read_File(CONFIG_FILE).find("mn_CarMove=\"120\""));
}

// A run lasts for hours, and then the power fails.
TEST_F(Machine, OperatingTimesAreStoredDuringALongRun) {
    const i64 now = clock_Time();
    DisplayCurrentDate(1);
    McState.CarMode = CAR_MODE_AUTO;
    McState.Time_StartMc = now - 6 * 3600;
    McState.Stat_CarMove = 5 * 3600 - 20;
    for (i32 ago : {50, 20, 10}) manage_CurrentDate(now - ago);
    McState.CarMode = CAR_MODE_STOP;
    EXPECT_NE(std::string::npos, read_File(CONFIG_FILE).find("mn_TurnOn=\"360\" mn_CarMove=\"300\""));
}

class WithoutStatistics : public Machine {
  protected:
    void SetUp() override {
        std::string config = read_File(CONFIG_FILE);
        const size_t section = config.find("<Stat ");
        write_File(CONFIG_FILE, config.erase(section, config.find("/>", section) + 2 - section));
        Machine::SetUp();
    }
};
TEST_F(WithoutStatistics, ARunEndsLikeAnyOther) {
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    u16 slot = 0;
    work_Run_Knit_End(RUN_KNIT, &slot);
}
