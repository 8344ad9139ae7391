// The units that work the yarn traps, on the machine that has them.
#include "Guides.h"
#include "comm/Component_Static.h"
#include "devices/yarn/TrapUnits.h"
#include "devices/yarn/YarnTraps.h"
#include "machine/Machine_Fixture.h"
#include "screens/InterfacesInternal.h"

class TrapUnits : public Machine {
  protected:
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("three_systems"));
        may_Notice = "driven against its stop"; // the search for the reference turns back at the stops
        Machine::SetUp();
    }
    // The motors stand where the application believes them to be.
    static void expect_Places(const T_YarnTrapUnit& unit, const char* when) {
        i16 movement = 0, selection = 0;
        EXPECT_EQ(0, get_Mot_Position_Static(static_cast<u16>(unit.ID_Mvt), &movement));
        EXPECT_EQ(0, get_Mot_Position_Static(static_cast<u16>(unit.ID_Sel), &selection));
        EXPECT_EQ(unit.Pos_Mvt, movement) << when;
        EXPECT_EQ(unit.Pos_Sel, selection) << when;
    }
};

TEST_F(TrapUnits, find_their_place_and_work_the_traps) {
    for (i32 round = 0; round < 2; round++) { // the second time from another place
        ASSERT_EQ(0, init_YT_MOT());
        EXPECT_TRUE(is_YT_Mot_Init());
        expect_Places(YarnTrap.Mot_R, "homed");
        expect_Places(YarnTrap.Mot_L, "homed");
        for (const i32 trap : {3, 128 + YarnTrap.Nb_L}) {
            const T_YarnTrapUnit& unit = trap > 128 ? YarnTrap.Mot_L : YarnTrap.Mot_R;
            const i32 index = trap > 128 ? trap - 128 : YarnTrap.Nb_R + 1 - trap;
            ASSERT_EQ(0, open_mot_trap(trap));
            EXPECT_EQ(1929, unit.Pos_Mvt);
            EXPECT_EQ(index, is_crabote(unit.Pos_Mvt, unit.Pos_Sel));
            ASSERT_EQ(0, cut_mot_trap(trap));
            EXPECT_EQ(6929, unit.Pos_Mvt);
            expect_Places(unit, "cut");
        }
    }
    EXPECT_EQ(0, YarnTrap_Loop());
    EXPECT_EQ(0, align_YT_MOT());
}

// Homing takes minutes. Then the operator learns which unit has failed, if any.
TEST_F(TrapUnits, are_homed_by_hand_while_the_screen_asks_to_wait) {
    static bool waits;
    static std::string alarm;
    get_Keycode = [] {
        if (*Screen.Alarm.Text) alarm = Screen.Alarm.Text;
        return press_Slowly();
    };
    for (const char* motor : {"", "TRAP_MOT_L_SEL"}) {
        if (*motor) sim_Panel(std::string("fail ") + motor + " 9");
        waits = false;
        {
            const Sim_Access access;
            sim_After(SECOND, [] { waits = DispProcess.Active; });
        }
        EXPECT_EQ(KEY_ESC, hmi_Init_YT_MOT());
        EXPECT_TRUE(waits);
        EXPECT_FALSE(DispProcess.Active);
        EXPECT_TRUE(is_YT_Mot_R_Init());
        EXPECT_EQ(!*motor, is_YT_Mot_L_Init());
        EXPECT_EQ(!*motor, alarm.empty()) << alarm;
    }
    EXPECT_NE(alarm.npos, alarm.find("(117)")) << alarm;
}

TEST_F(TrapUnits, one_that_cannot_home_is_not_used) {
    sim_Panel("fail TRAP_MOT_R_SEL 9");
    EXPECT_EQ(1, init_YT_MOT() & 1);
    EXPECT_FALSE(is_YT_Mot_R_Init());
    EXPECT_EQ(-1, open_mot_trap(1));
}

// The unit fails while two guides wait to be taken in.
TEST_F(TrapUnits, one_that_fails_does_not_keep_guides_from_going_home) {
    may_Notice += "|neither held nor cut";
    knit("stripes");
    ASSERT_TRUE(wait([] { return sim_Trap_Yarn(2).empty() && sim_Trap_Yarn(10).empty(); }, 600));
    const i32 pass = sim_Passes().back().number;
    ASSERT_TRUE(wait([=] { return sim_Passes().back().number > pass + 1; }, 100));
    sim_Panel("fail TRAP_MOT_R_MVT 128");
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 100));
    pause(10000);
    EXPECT_FALSE(is_YT_Mot_R_Init());
    const Sim_Access access;
    for (const size_t guide : {2, 10})
        EXPECT_NEAR(trap_X(static_cast<i32>(guide)), guide_X(guides_All()[guide - 1]), 2);
}

// The carriage waits for the answer. Before the command is sent again, the operator presses AUTO, which stops the run.
TEST_F(TrapUnits, a_lost_answer_does_not_end_a_run_that_is_stopped_meanwhile) {
    knit("stripes");
    sim_Panel("answer TRAP_MOT_R_MVT lost 1");
    i64 moved = clock_ms();
    ASSERT_TRUE(wait(
        [&] {
            if (sim_Carriage_Speed() != 0) moved = clock_ms();
            return clock_ms() - moved > 6000;
        },
        600));
    stop_Row();
    EXPECT_TRUE(hold_ManAuto());
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// AUTO is pressed just before the carriage has parked after the last row. The unit goes on all the same.
TEST_F(TrapUnits, a_lost_answer_leaves_no_guide_outside_when_AUTO_is_pressed_at_the_end) {
    knit("stripes");
    const auto arrives = [] {
        return McState.CarMvt == CAR_MVT_TO_INIT && sim_Carriage() < Cnt.Pos_Parked + 4;
    };
    ASSERT_TRUE(wait(arrives, 600));
    sim_Panel("answer YG10_MOT lost 1");
    sim_Panel("press AUTO");
    pause(300);
    sim_Panel("release AUTO");
    EXPECT_TRUE(wait(is_Idle, 600));
    const Sim_Access access;
    for (const size_t guide : {2, 10})
        EXPECT_NEAR(trap_X(static_cast<i32>(guide)), guide_X(guides_All()[guide - 1]), 2);
}

// A guide has begun to knit. Before its trap has opened, the supply fails, and the run ends on battery. The trap opens
// when the piece goes on.
TEST_F(TrapUnits, open_a_trap_after_a_power_failure) {
    may_Notice += std::string("|") + KNITTED_OFF;
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(1);
    load_Batch("waistcoat");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 3; }, 100));
    sim_Panel("supply fault");
    ASSERT_TRUE(wait(is_Idle, 100));
    ASSERT_EQ(1, get_SavedPanel_State());
    EXPECT_EQ("5R", sim_Trap_Yarn(5));
    sim_Panel("supply ok");
    pause(7000);
    work_Run_End(RUN_KNIT);
    start(RUN_KNIT);
    press_Auto();
    EXPECT_TRUE(wait([] { return sim_Trap_Yarn(5).empty(); }, 20));
    EXPECT_TRUE(wait(is_Idle, 600));
}

// The program sends the guide to its trap all the same; the operator has agreed to knit without it.
TEST_F(TrapUnits, leave_a_guide_out_of_service_where_it_is) {
    may_Notice += "|stitches without yarn|lost their loops";
    YG[3].Enabled = 0;
    knit("stripes");
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_TRUE(moves_of(YG[3].Mot.ID_St).empty());
}

// A stopped run has left orders for the unit, and a motor was moved by itself on its test page.
TEST_F(TrapUnits, open_the_trap_that_the_operator_chooses) {
    knit("stripes");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass >= 8; }, 600));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    work_Run_End(RUN_KNIT);
    Screen.GoRoot = 0;
    const auto press = [](const std::deque<u16>& keys) {
        keys_Pressed = keys;
        keys_Pressed.resize(30, KEY_NONE);
        get_Keycode = press_Slowly;
        hmi_Control_YarnTrap_Mot();
        get_Keycode = poll_Operator;
    };
    ASSERT_EQ("2R", sim_Trap_Yarn(2));
    press({KEY_NONE, KEY_DOWN, KEY_F1});
    EXPECT_EQ("", sim_Trap_Yarn(2));
    EXPECT_EQ("4R", sim_Trap_Yarn(4));

    ASSERT_EQ(0, move_Mot_Static(TRAP_MOT_R_SEL, 637, 500, YG_MOT_RAMP, 1));
    press({KEY_NONE, KEY_DOWN, KEY_DOWN, KEY_F1});
    EXPECT_EQ("", sim_Trap_Yarn(4));
    EXPECT_EQ("5R", sim_Trap_Yarn(5));
}
