// Sample programs knitted to their end, with what the boards were told.
#include "config/Carriage.h"
#include "exec/TrapSelection.h"
#include "machine/Machine_Fixture.h"
#include "program/Cursor.h"
#include "program/Image.h"
#include "program/Save.h"
#include "records/Trouble.h"
#include "screens/InterfacesInternal.h"
#include <set>

using Knitting = Machine;

TEST_F(Knitting, a_program_is_knitted_to_its_end) {
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600)) << sim_Passes().size();
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(0, Work.Pieces_ToDo);
    EXPECT_EQ(104, Work.Nb_Pass);
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

// With these settings it would slow down too late or not at all.
TEST_F(Knitting, the_carriage_stops_before_its_buffers_at_any_setting) {
    Car_Speed.CarDecel_Pos_R = -100;
    Car_Speed.CarDecel_Pos_L = static_cast<i16>(Mc.NbNeedles + Sel_All.SelCnt_Dist + 100);
    Car_Speed.CarDecel_Vel = Car_Speed.Vel_Max;
    update_Variables_Carriage();
    YG_All.Extend_R_Cnt = static_cast<u16>(cnt_of_mm(150)); // CAR_INIT lies farther out
    start(RUN_STANDARD);
    press_Auto();
    pause(20000);
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(1, sim_Input(CAR_INIT));
}

class ShortCarriage : public Machine {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("one_system"));
        Machine::SetUp();
    }
};
TEST_F(ShortCarriage, knits_with_a_comb_that_grips) {
    knit("comb");
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

class SolenoidGuides : public Machine {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("solenoid_guides"));
        Machine::SetUp();
    }
};

// It comes out in passes that are not in the program.
TEST_F(SolenoidGuides, the_cycle_is_known_while_a_guide_comes_out_of_its_trap) {
    knit("shared_track");
    const auto comes_Out = [] {
        const auto& steps = running_Pass().Trap_Steps;
        return steps[0] == FROM_TRAP_NONE && steps[2] != FROM_TRAP_NONE;
    };
    ASSERT_TRUE(wait(comes_Out, 100));
    EXPECT_EQ(2, running_Pass().Repeats[0].Repeat_Nb);
    ASSERT_TRUE(wait(is_Idle, 600));
}

// By the simulated machine, since the needles knit on afterwards.
TEST_F(SolenoidGuides, a_row_without_yarn_is_noticed) {
    may_Notice = "on needles";
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 20; }, 60));
    sim_Panel("guide 3R 100"); // pushed away, then put back where the next pass needs it
    ASSERT_TRUE(wait([] { return !sim_Noticed().empty(); }, 60));
    sim_Panel(sim_Passes().back().direction ? "guide 3R 374" : "guide 3R 243");
    ASSERT_TRUE(wait(is_Idle, 600));
    const std::vector<std::string> noticed = sim_Noticed();
    EXPECT_TRUE(std::any_of(noticed.begin(), noticed.end(), [](const std::string& line) {
        return line.find("which have lost their loops") != line.npos;
    }));
}

// The next run could not take it along.
TEST_F(SolenoidGuides, the_operator_moves_a_guide_left_over_the_needles) {
    may_Notice = KNITTED_OFF;
    knit("stripes");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 16; }, 100)); // 1L knits
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    operator_Key = KEY_ESC;
    u16 slot = 0;
    EXPECT_EQ(KEY_ROOT, work_Run_Knit_Start(RUN_KNIT, &slot));
    EXPECT_EQ(KEY_ROOT, work_Run_Start(RUN_PRESSON)); // the generated program is removed again
    operator_Key = KEY_OK;
    const size_t before = sim_Noticed().size();
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(before, sim_Noticed().size());
}

TEST_F(SolenoidGuides, every_needle_gets_its_yarn_after_a_stop_in_a_row) {
    load("jersey");
    for (const i64 moment : {0, 300, 1200}) {
        knit_Loaded(1);
        ASSERT_TRUE(wait([] { return Work.Nb_Pass > 12; }, 60));
        pause(moment);
        stop_Row();
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 60));
        work_Run_End(RUN_KNIT);
    }
    knit_Loaded(1);
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// A damaged program sends guides beyond their rails, or racks too far.
TEST_F(Knitting, a_pass_that_cannot_be_carried_out_is_refused_before_anything_moves) {
    const i32 partner = (YG[YG[4].SameTrack].Mot.Pos - Cnt.Offset) / Cnt.Per_Needle;
    const struct {
        i32 Needle, Racking;
    } damages[] = {{4000, 100},
                   {16684, 100},       // as a 16-bit position this equals needle 300
                   {partner + 5, 100}, // behind its partner, where the carriage would take it back
                   {1, 255}};
    for (const auto& [needle, racking] : damages) {
        load("rib");
        get_First_Traverse();
        T_Step step;
        read_Step(Work.Level[0].Step_Pos, &step);
        i32 written = 0, position = step.Pos + 5;
        u8 tag;
        for (u16 value; next_Triple(step, &position, &tag, &value);) {
            if (tag != TAG_RACKING) continue;
            written++;
            DEZ.CurrentPos = position - 2;
            write_Word(static_cast<u16>(racking));
        }
        for (i32 i = 0; i < step.Dir_Nb; i++) {
            if (read_Directive(step, i).Kind != DIR_START) continue;
            written++;
            DEZ.CurrentPos = step.Dir_Pos + 10 * i + 4; // the needles of the directive
            write_Word(static_cast<u16>(needle));
            write_Word(static_cast<u16>(needle));
        }
        ASSERT_EQ(2, written);
        ASSERT_EQ(0, save_DEZ_Panel());
        Work.Pieces_ToDo = 1;
        static u16 slot;
        sim_Panel("operator on");
        ASSERT_EQ(KEY_NONE, work_Run_Knit_Start(RUN_KNIT, &slot));
        ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 60)) << needle;
        pause(5000);
        EXPECT_EQ(0, Work.Pieces_Done);
        reset_AlarmConfirmation();
        ASSERT_TRUE(wait(is_Idle, 60));
        close_DEZ_File(0);
    }
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Both lie close to each other. Also when the carriage is stopped in between.
TEST_F(Knitting, the_second_stitch_size_of_a_row_holds_when_the_first_is_refused) {
    may_Notice = "changes while"; // the change over working needles is intended here
    load("jersey");
    T_Step step;
    for (get_First_Traverse(); get_Next_Traverse();) { // the directives for row number and zone are replaced
        read_Step(Work.Level[Work.CurrentLevel].Step_Pos, &step);
        for (i32 i = 0; i < step.Dir_Nb; i++) {
            const u16 kind = read_Directive(step, i).Kind;
            if (kind != DIR_ROW && kind != DIR_ZONE) continue;
            DEZ.CurrentPos = step.Dir_Pos + 10 * i;
            for (const i32 word :
                 {i32{DIR_DYNAMIC_STITCH}, 1, 1, kind == DIR_ROW ? 50 : 51, kind == DIR_ROW ? 250 : 260})
                write_Word(static_cast<u16>(word));
        }
    }
    ASSERT_EQ(0, save_DEZ_Panel());
    knit_Loaded(1);
    const auto to_Right = [] { return Work.Nb_Pass > 20 && sim_Passes().back().direction; };
    ASSERT_TRUE(wait(to_Right, 60));
    sim_Panel("fail STITCH_RL_MOT_S1_F 5 1 12 1");
    ASSERT_TRUE(wait([=] { return !to_Right() && sim_Motor(STITCH_RL_MOT_S1_F) == 300; }, 60));
    ASSERT_TRUE(wait([] { return sim_Motor(STITCH_RL_MOT_S1_F) < 300; }, 60));
    pause(100);
    EXPECT_EQ(260, sim_Motor(STITCH_RL_MOT_S1_F));

    ASSERT_TRUE(wait(to_Right, 60));
    sim_Panel("fail STITCH_RL_MOT_S1_F 5 3 12 1");
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0 && stands(); }, 60));
    EXPECT_EQ(260, sim_Motor(STITCH_RL_MOT_S1_F));
    reset_AlarmConfirmation();
    press_Auto();
    pause(200);
    EXPECT_EQ(260, sim_Motor(STITCH_RL_MOT_S1_F));
}

// A run is stopped before the carriage starts: the guides are still where the last run left them.
TEST_F(SolenoidGuides, stay_when_a_run_is_stopped_at_once) {
    knit("transfer");
    ASSERT_TRUE(wait(is_Idle, 600));
    ASSERT_EQ(YG_STOP_R, YG[3].State);
    start(RUN_KNIT);
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(YG_STOP_R, YG[3].State);
}

TEST_F(Knitting, the_fabric_is_pressed_off_after_a_program_with_comb) {
    knit("comb");
    ASSERT_TRUE(wait(is_Idle, 600)) << Work.Nb_Pass;
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(1, sim_Input(CAR_INIT));
    EXPECT_EQ(0, get_Nb_Alarms_Display());
}

TEST_F(Knitting, every_pass_has_its_needles_and_its_racking) {
    knit("rib");
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(100, Work.Nb_Pass);

    // One needle to the left, one more, and back, twelve times; the bed moves only when the racking changes.
    const i32 step = 2 * Racking.Steps_HalfNeedle / 16;
    std::vector<i32> racking;
    for (i32 i = 0; i < 12; i++)
        for (i32 target : {step, 2 * Racking.Steps_HalfNeedle * 2 / 16, step, 0}) racking.push_back(target);
    racking.pop_back(); // the last pattern ends racked
    EXPECT_EQ(racking, moves_of(RACK_MOT));

    const std::vector<Sim_Pass> passes = knitted_Passes();
    ASSERT_EQ(100u, passes.size());
    const i32 front = 3 * 32, back = 8 * 32;
    for (size_t i = 4; i < passes.size(); i++) { // after the cast-on: 100 needles in front, 99 behind
        SCOPED_TRACE(i);
        EXPECT_EQ(i % 2 ? 0x80 : 0, passes[i].direction);
        std::set<std::pair<i32, i32>> needles; // per board: each gets those of its own bed
        for (const Sim_Selection& selection : passes[i].selections) {
            i32 nb = 0;
            for (u8 byte : selection.bits) nb += __builtin_popcount(byte);
            needles.insert({selection.board, nb});
        }
        EXPECT_EQ((std::set<std::pair<i32, i32>>{{front, 100}, {back, 99}}), needles);
    }
}

// The racking motor fails, also when the operator tries again, and the alarm names it.
TEST_F(Knitting, no_row_is_knitted_with_the_bed_beside_its_place) {
    knit("rib");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 20; }, 100));
    sim_Panel("fail RACK_MOT 128");
    for (const char* hand : {"release MAN", "press MAN"}) {
        sim_Panel(hand);
        ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 100));
        EXPECT_NE(std::string::npos, log().find("RACK_MOT"));
        ASSERT_TRUE(wait(stands, 10));
        reset_AlarmConfirmation();
    }
    sim_Panel("release MAN");
    sim_Panel("mend");
    press_Auto();
    const auto stands_Wrong = [] { // while it knits in the middle of the fabric
        return std::abs(sim_Carriage() - 3000) < 100 && sim_Motor(RACK_MOT) != running_Pass().Racking.MotPos;
    };
    EXPECT_TRUE(wait([=] { return stands_Wrong() || Work.Nb_Pass > 60; }, 100));
    EXPECT_FALSE(stands_Wrong());
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Within one pass.
TEST_F(Knitting, the_racking_check_finds_a_wrong_racking_and_no_other) {
    load("rib");
    Work.Pieces_ToDo = 1;
    const i32 num = 1355, den = 512, steps = Racking.Steps_HalfNeedle; // as the service page measures them
    Racking.Checking_Num = num;
    Racking.Checking_Den = den;
    Racking.Rack_Mul = den * steps;
    Racking.Rack_Div = num * (Cnt.Per_Needle / 2) * 16;
    Racking.Checking_Offset = num * 2 / den;
    Racking.Delta_Pos_Max = num * Cnt.Per_Needle * 3 / 2048;
    Racking.Delta_Rack_Max_max = steps * 3 / 64;
    Racking.Mot_Fitted = 1;
    Racking.Check_Enable = 1;
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 60; }, 400));
    EXPECT_EQ(CAR_MODE_AUTO, McState.CarMode);
    EXPECT_GT(Racking.Front_1_RL_Rx, 20);
    EXPECT_GT(Racking.Back_2_LR_Rx, 20);
    EXPECT_EQ(0, Racking.Back_1_LR_NotOK + Racking.Back_1_RL_NotOK + Racking.Front_1_LR_NotOK);

    sim_Panel("push RACK_MOT 169"); // a needle beside its place
    ASSERT_TRUE(wait([] { return McState.CarMode == CAR_MODE_STOP; }, 20));
    EXPECT_NE(std::string::npos, log().find("Erreur Racking 2"));
    EXPECT_GT(get_Nb_Alarms_Display(), 0);
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
}

// Ten thousand passes, without a stop or a late pass. Under a sanitizer a few hundred are enough.
TEST_F(Knitting, a_long_program_needs_no_more_memory) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
    constexpr i32 ENOUGH = 300;
#else
    constexpr i32 ENOUGH = 10000;
#endif
    const auto memory = [] {
        i64 pages = 0;
        std::ifstream("/run/proc/self/statm") >> pages >> pages;
        return pages * 4096;
    };
    knit("long", 5); // 2506 passes each
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 50; }, 200));
    [[maybe_unused]] const i64 before = memory();
    i32 passes = 0;
    i64 moved = clock_ms();
    for (i32 pass = Work.Nb_Pass; passes < ENOUGH && !is_Idle(); poll_Operator()) {
        EXPECT_NE(WaitNextBuffer, McState.Reversal);
        if (Work.Nb_Pass != pass) {
            pass = Work.Nb_Pass;
            passes++;
            moved = clock_ms();
        }
        ASSERT_LT(clock_ms() - moved, 60000) << "Pass " << pass;
    }
    EXPECT_EQ(ENOUGH, passes);
    EXPECT_EQ(0, get_Nb_Alarms_Display());
#if !defined __SANITIZE_ADDRESS__ && !defined __SANITIZE_THREAD__ // the sanitizers' own records grow
    EXPECT_LT(memory() - before, 1 << 20);
#endif
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
}
