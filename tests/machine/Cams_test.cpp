// Stitch cams, stitch motors and sinkers of whole runs, on a machine of each kind of cams; and what happens
// when one of them fails.
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "devices/Buzzer.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Menu.h"
#include "machine/Machine_Fixture.h"
#include "records/Trouble.h"
#include "screens/InterfacesInternal.h"
#include "screens/service/Service.h"

// Numbers of the cams that are out, for each bed.
struct T_Beds {
    const char *Front, *Back;
};
struct T_CamMachine {
    const char* Machine;
    T_Beds Knit_Left, Knit_Right, Transfer_Left, Transfer_Right;
};

void PrintTo(const T_CamMachine& machine, std::ostream* out) { *out << machine.Machine; }

class Cams : public OnMachine<T_CamMachine> {
  protected:
    // Every pass sets its outputs anew, after the reversal.
    static bool was_On(const Sim_Pass& pass, u16 output) {
        for (const Sim_Switching& switching : pass.outputs)
            if (switching.id == output && switching.level) return true;
        return false;
    }
    static std::string cams_Out(const Sim_Pass& pass, i32 system, i32 bed) {
        const i32 nb = SystCams.Nb / System.Nb / 2;
        std::string cams;
        for (i32 k = 0; k < nb; k++)
            if (was_On(pass, SystCams.ID_St_Cmd[(2 * system + bed) * nb + k])) cams += std::to_string(k + 1);
        return cams;
    }
    static bool sinker_Used(const Sim_Pass& pass, i32 system, i32 bed) {
        const u16* outputs = Sinker.ID_St_Cmd + 2 * (2 * system + bed);
        return was_On(pass, outputs[0]) || was_On(pass, outputs[1]);
    }
};

// The program: four passes of cast-on, then six times four passes on the front bed, two that transfer to the
// back bed, two on both beds, and two that transfer back. One system works at a time: the one that leads.
TEST_P(Cams, follow_the_program_in_every_pass) {
    const T_CamMachine& machine = GetParam();
    knit("transfer");
    ASSERT_TRUE(wait(is_Idle, 600)) << Work.Nb_Pass;
    EXPECT_EQ(1, Work.Pieces_Done);

    const std::vector<Sim_Pass> passes = knitted_Passes();
    ASSERT_EQ(64u, passes.size());
    for (size_t i = 0; i < passes.size(); i++) {
        SCOPED_TRACE(i + 1);
        const size_t row = i < 4 ? 0 : (i - 4) % 10;
        const bool left = i % 2 == 0, transfer = row == 4 || row == 5 || row > 7;
        const i32 system = left ? 0 : System.Nb - 1;
        const T_Beds& cams = transfer ? (left ? machine.Transfer_Left : machine.Transfer_Right)
                                      : (left ? machine.Knit_Left : machine.Knit_Right);
        EXPECT_EQ(cams.Front, cams_Out(passes[i], system, 0));
        EXPECT_EQ(cams.Back, cams_Out(passes[i], system, 1));
        if (is_Model(MODEL_FOUR_CAMS)) continue; // this machine has no sinkers
        EXPECT_EQ(!transfer && i > 3, sinker_Used(passes[i], system, 0));
        EXPECT_EQ(row == 6 || row == 7, sinker_Used(passes[i], system, 1));
    }

    const auto stitches = [](i32 system, i32 motor) {
        return moves_of(Stitch.Mot[4 * system + motor].ID_St);
    };
    const auto six_Times = [](std::vector<i32> begin, const std::vector<i32>& cycle) {
        for (i32 i = 0; i < 6; i++) begin.insert(begin.end(), cycle.begin(), cycle.end());
        return begin;
    };
    const i32 last = System.Nb - 1;
    const std::vector<i32> front = {300, 300, 240, 270, 240}, back = {240, 270, 240};
    EXPECT_EQ(six_Times({240}, front), stitches(0, 0)); // to the left
    EXPECT_EQ(six_Times({240, 240}, back), stitches(0, 2));
    EXPECT_EQ(six_Times({240, 240}, front), stitches(last, 1)); // to the right
    EXPECT_EQ(six_Times({}, back), stitches(last, 3));
}

INSTANTIATE_TEST_SUITE_P(
    All, Cams,
    testing::Values(T_CamMachine{"solenoid_guides", {"", ""}, {"", ""}, {"1", "1"}, {"1", "1"}},
                    T_CamMachine{"three_systems", {"", ""}, {"", ""}, {"1", "1"}, {"1", "1"}},
                    T_CamMachine{"four_cams", {"3", "3"}, {"2", "2"}, {"134", "134"}, {"124", "124"}},
                    T_CamMachine{"ten_cams", {"", "1"}, {"1", ""}, {"48", "148"}, {"148", "48"}},
                    T_CamMachine{
                        "eight_cams", {"168", "278"}, {"278", "168"}, {"147", "147"}, {"147", "147"}},
                    T_CamMachine{"eight_cams_2", {"467", "124"}, {"124", "467"}, {"68", "28"}, {"28", "68"}}),
    [](const auto& machine) { return std::string(machine.param.Machine); });

// ---- Function test

class CamPage : public Machine {
  protected:
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("ten_cams"));
        setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
        Machine::SetUp();
        init_Screen_DFB();
        init_HMI_v0();
        ASSERT_EQ(0, init_SystCams_All());
    }
    static std::string cams_Out(i32 system) { // front bed
        std::string cams;
        for (i32 k = 0; k < 10; k++)
            if (sim_Output(SystCams.ID_St_Cmd[20 * system + k])) cams += std::to_string(k + 1) + " ";
        return cams;
    }
};

// The operator takes the third function of the list, moves the cams of system 1 out, chooses system 2, moves
// its cams, and leaves.
TEST_F(CamPage, moves_the_cams_of_a_function) {
    static std::vector<std::string> seen;
    get_Keycode = [] {
        static constexpr u16 KEYS[] = {KEY_F1, '2', KEY_F5, KEY_F2, '1', KEY_F5};
        static size_t next = 0, polls = 0;
        if (++polls % 10 != 0) return u16{KEY_NONE}; // lists drop keys pressed before they opened
        if (next > 0 && KEYS[next - 1] == KEY_F5) seen.push_back(cams_Out(0) + "| " + cams_Out(1));
        return next < std::size(KEYS) ? KEYS[next++] : u16{KEY_ESC};
    };
    EXPECT_EQ(KEY_ESC, hmi_Control_SystCams_General());
    EXPECT_EQ((std::vector<std::string>{"4 8 | ", "| 5 8 "}), seen);
    EXPECT_EQ(0, init_SystCams_All()); // the inputs of the cams are no longer watched
    EXPECT_STREQ("", Screen.Alarm.Text);
}

// The cams of the function go in when the operator returns to the list of outputs: the key "Off" is lit, not "On".
TEST_F(CamPage, lights_the_key_off_after_a_function) {
    get_Keycode = [] {
        static constexpr u16 KEYS[] = {KEY_F1, '2', KEY_F5, KEY_F1, '0'};
        static size_t next = 0, polls = 0;
        if (++polls % 10 != 0) return u16{KEY_NONE};
        if (next < std::size(KEYS)) return KEYS[next++];
        EXPECT_EQ("", cams_Out(0));
        EXPECT_EQ(0, menu_gen.FnKey.DispMode[KEY_F5 - KEY_F1]);
        EXPECT_NE(0, menu_gen.FnKey.DispMode[KEY_F6 - KEY_F1]);
        return u16{KEY_ESC};
    };
    EXPECT_EQ(KEY_ESC, hmi_Control_SystCams_General());
}

// ---- Faults

using CamsByHand = OnMachine<std::string>;
INSTANTIATE_TEST_SUITE_P(, CamsByHand,
                         testing::Values("ten_cams", "eight_cams", "four_cams", "three_systems"));

static std::vector<i32> cams_Set() {
    std::vector<i32> states;
    for (i32 i = 0; i < SystCams.Nb; i++) states.push_back(sim_Output(SystCams.ID_St_Cmd[i]));
    return states;
}

// Also in the moment when the cams have just been set for the row, and their inputs are not watched yet.
TEST_P(CamsByHand, are_as_the_row_needs_them_before_it_goes_on) {
    knit("transfer");
    const auto in_Row = [] { return Work.Nb_Pass > 8 && sim_Carriage() > 2700 && sim_Carriage() < 3000; };
    const auto is_Setting = [] {
        return std::count(SystCams.State, SystCams.State + SystCams.Nb, NOT_KNOWN) > SystCams.Nb / 5;
    };
    ASSERT_TRUE(wait(in_Row, 60));
    stop_Row();
    for (i32 i = 0; i < 6; i++) {
        SCOPED_TRACE(i);
        const std::vector<i32> needed = cams_Set();
        for (i32 cam = 0; cam < SystCams.Nb; cam++)
            set_Out_General(SystCams.ID_St_Cmd[cam], static_cast<u8>(!needed[cam]));
        pause(500);
        EXPECT_NE(needed, cams_Set());
        EXPECT_EQ(0, get_Nb_Alarms_Display());
        sim_Panel("press MAN");
        ASSERT_TRUE(wait([] { return sim_Carriage_Speed() != 0; }, 5));
        EXPECT_EQ(needed, cams_Set());
        ASSERT_TRUE(wait(is_Setting, 60));
        sim_Panel("release MAN");
        ASSERT_TRUE(wait(stands, 5));
    }
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

using DeviceFaults = Machine;

TEST_F(DeviceFaults, a_cam_or_sinker_that_stays_where_the_operator_has_switched_it_stops_the_row) {
    static constexpr struct {
        u16 Output;
        const char *Input, *Alarm;
    } DEVICES[] = {{TRANSF_CMD_S1_F, "TRANSF_CTRL_S1_F", "(18)"},
                   {SINKER_CMD_S1_F_RL, "SINKER_CTRL_S1_F", "(93)"}};
    load("transfer");
    for (const auto& device : DEVICES) {
        SCOPED_TRACE(device.Input);
        knit_Loaded(1);
        ASSERT_TRUE(
            wait([] { return Work.Nb_Pass > 8 && sim_Carriage() > 2700 && sim_Carriage() < 3000; }, 60));
        stop_Row();
        const i32 needed = sim_Output(device.Output);
        set_Out_General(device.Output, !needed);
        pause(500);
        sim_Panel(std::string("input ") + device.Input + ' ' + std::to_string(!needed));
        sim_Panel("press MAN");
        EXPECT_TRUE(wait([] { return get_Nb_Alarms_Display() == 1; }, 5));
        EXPECT_NE(nullptr, strstr(Screen.Alarm.Text, device.Alarm)) << Screen.Alarm.Text;
        mend_And_Finish();
    }
}

// With its input watched, and without; in the row, and when the row has just switched it off.
TEST_F(DeviceFaults, a_sinker_switched_in_a_stopped_row_is_back_before_it_goes_on) {
    const auto level = [] { return sim_Output(SINKER_CMD_S1_F_RL); };
    load("transfer");
    for (const u8 watched : {1, 0}) {
        SCOPED_TRACE(+watched);
        Sinker.Control = watched;
        knit_Loaded(1);
        ASSERT_TRUE(wait([&] { return Work.Nb_Pass > 6 && level() == 1 && sim_Carriage() > 2400; }, 60));
        stop_Row();
        for (const i32 needed : {1, 0}) {
            EXPECT_EQ(needed, level());
            set_Sinker_Out_General(1, !needed, 0);
            pause(500);
            EXPECT_EQ(!needed, level());
            EXPECT_EQ(0, get_Nb_Alarms_Display());
            sim_Panel("press MAN");
            ASSERT_TRUE(wait([] { return sim_Carriage_Speed() != 0; }, 5));
            EXPECT_EQ(needed, level());
            ASSERT_TRUE(wait([] { return Sinker.State[0] != SINKER_RL; }, 60));
            sim_Panel("release MAN");
            ASSERT_TRUE(wait(stands, 5));
        }
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 600));
        EXPECT_EQ(1, Work.Pieces_Done);
    }
}

// The blower works in the last row, and the run ends before the carriage is home: it must be switched off.
TEST_F(DeviceFaults, the_blower_ends_with_the_run) {
    Clean.Nb = 1;
    knit("transfer");
    ASSERT_TRUE(wait([] { return McState.CarMvt == CAR_MVT_TO_INIT; }, 600));
    EXPECT_EQ(1, sim_Output(CLEAN));
    stop_Row();
    EXPECT_TRUE(wait([] { return sim_Output(CLEAN) == 0; }, 5));
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(0, sim_Output(CLEAN));
}

TEST_F(DeviceFaults, a_cam_that_sticks_stops_the_run) {
    EXPECT_EQ(0, init_SystCams_All());
    for (const char* level : {"0", "2"}) { // the cam does not come out; an impossible level
        sim_Panel("input TRANSF_CTRL_S2_B " + std::string(level));
        EXPECT_EQ(-1, init_SystCams_All());
        EXPECT_EQ(255, SystCams.State[3]);
        EXPECT_EQ(0, SystCams.State[0]);
    }
    sim_Panel("input TRANSF_CTRL_S2_B free");

    knit("transfer");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 6; }, 60));
    sim_Panel("input TRANSF_CTRL_S1_F 0");
    ASSERT_TRUE(wait([] { return McState.CarMode == CAR_MODE_STOP && get_Nb_Alarms_Display() > 0; }, 60));
    EXPECT_LT(Work.Nb_Pass, 12);
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
    sim_Panel("mend");
    EXPECT_EQ(0, init_SystCams_All());
}

TEST_F(DeviceFaults, a_stitch_motor_that_fails_stops_the_run) {
    sim_Panel("lose STITCH_RL_MOT_S1_B 40");
    EXPECT_EQ(0, init_Stitch_All(1, 0));
    EXPECT_EQ(40, Stitch.Mot[2].Lost_Steps);
    EXPECT_EQ(0, init_Stitch_All(1, 1));
    for (const u16 answer : {KEY_ESC, KEY_OK}) { // the operator decides about lost steps between two panels
        operator_Key = answer;
        sim_Panel("lose STITCH_RL_MOT_S1_B 40");
        EXPECT_EQ(answer == KEY_OK ? 0 : -1, init_Stitch_All(1, 1));
    }
    sim_Panel("fail STITCH_RL_MOT_S2_F 128");
    EXPECT_EQ(-1, init_Stitch_All(1, 0));
    EXPECT_EQ(128, Stitch.Mot[4].Init_Status);
    sim_Panel("mend");

    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 6; }, 60));
    sim_Panel("fail STITCH_RL_MOT_S1_F 128");
    ASSERT_TRUE(wait([] { return McState.CarMode == CAR_MODE_STOP; }, 60));
    EXPECT_TRUE(wait([] { return sim_Output(STATE_LMP) == 3 && sim_Output(STATE_BUZZER) == 1; }, 5));
    sim_Panel("mend");
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
}

TEST_F(DeviceFaults, a_silent_board_is_named) {
    sim_Panel("silent CAR_Back");
    EXPECT_EQ(ANS_ERR_TIMEOUT, init_SystCams_All());
    const std::string told = Screen.Alarm.Text;
    disp_Alarm_Timeout(boards_of(TRANSF_CMD_S1_B));
    EXPECT_EQ(Screen.Alarm.Text, told);
    EXPECT_EQ(-1, init_Stitch_All(1, 0));
    EXPECT_EQ(-1, init_Sinker_Out_All());
    EXPECT_EQ(-1, init_Sinker_OFF_All());
    EXPECT_EQ(ANS_ERR_TIMEOUT, cmd_SystCams_All(0));
    sim_Panel("mend");
    EXPECT_EQ(0, init_SystCams_All());
    EXPECT_EQ(0, init_Stitch_All(1, 0));
    EXPECT_EQ(0, init_Sinker_Out_All());
}

// The boards refuse to end the watch of a cam's input, so each cam reports that it moves. If every report had all inputs
// of the run watched again, answers would come for commands that are forgotten.
using TenCams = OnMachine<std::string>;
TEST_P(TenCams, that_report_their_moves_are_watched_again_one_by_one) {
    for (const char* board : {"CAR_Front", "CAR_Back"}) sim_Panel(std::string("fail ") + board + " 5 -1 7");
    knit("transfer");
    for (i32 i = 0; i < 400 && !is_Idle(); i++) { // the operator sends the carriage on after every alarm
        pause(500);
        if (i == 40) sim_Panel("mend");
        if (ErrState.Displayed) reset_AlarmConfirmation();
        if (stands() && !is_Idle()) hold_ManAuto();
    }
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(std::string::npos, log().find("non attendu")) << log();
}
TEST_P(TenCams, knit_the_stitch_sizes_of_the_program_also_with_the_end_move) {
    Stitch.EndOfCourse_0 = 1;
    knit("transfer");
    ASSERT_TRUE(wait(is_Idle, 600));
    const std::vector<i32> sizes = moves_of(Stitch.Mot[0].ID_St);
    EXPECT_EQ(12, std::count(sizes.begin(), sizes.end(), 300));
}
INSTANTIATE_TEST_SUITE_P(, TenCams, testing::Values("ten_cams"));

// It has failed, not moved.
TEST_F(DeviceFaults, a_cam_that_its_board_refuses_counts_as_unknown) {
    sim_Panel("fail TRANSF_CMD_S1_F 5");
    EXPECT_EQ(-1, init_SystCams_All());
    EXPECT_EQ(255, SystCams.State[0]);
    EXPECT_EQ(255, SystCams.State[2]); // the next cam of the same bed
    EXPECT_EQ(0, SystCams.State[1]);
    sim_Panel("mend");

    sim_Panel("input SINKER_CTRL_S2_F 1"); // the sinker does not go back
    EXPECT_EQ(-1, init_Sinker_Out_All());
    EXPECT_EQ(0u, Sinker.State[0]);
    EXPECT_NE(0u, Sinker.State[2]);
    sim_Panel("mend");
    EXPECT_EQ(0, init_Sinker_Out_All());
}

// The buzzer sounds, pauses and sounds again until a key is pressed. An alarm during the pause starts it at once.
TEST_F(DeviceFaults, start_the_buzzer_again_and_again) {
    Buzzer.Enable = Buzzer.Timeout.Enable = Buzzer.Repeat.Enable = 1;
    Buzzer.Timeout.Time = Buzzer.Repeat.Time = 3;
    const auto comes = [](i32 level) {
        return sim_Wait([=] { return sim_Output(STATE_BUZZER) == level; }, 5000);
    };
    set_Buzzer_On(); // not enabled
    EXPECT_EQ(0, sim_Output(STATE_BUZZER));
    Buzzer.Armed = 1;
    set_Buzzer_On();
    EXPECT_TRUE(comes(1));
    EXPECT_TRUE(comes(0));
    Buzzer.Armed = 1;
    set_Buzzer_On();
    for (i32 level : {1, 0, 1}) EXPECT_TRUE(comes(level)) << level;
    set_Buzzer_Off();
    EXPECT_TRUE(comes(0));
    EXPECT_FALSE(sim_Wait([] { return sim_Output(STATE_BUZZER) == 1; }, 8000));
}
