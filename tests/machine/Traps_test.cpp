// Yarn guides come out of their traps and go back, on each kind of machine: what the traps hold in the end, and where
// the guides stand.
#include "Guides.h"
#include "Motors.h"
#include "machine/Machine_Fixture.h"
#include "screens/InterfacesInternal.h"

struct T_TrapRun {
    const char* Machine;
    const char *Trouble = "", *Told = "",
               *Notice = ""; // a panel command; part of the log line; what may be noticed
};
void PrintTo(const T_TrapRun& run, std::ostream* out) { *out << run.Machine << ' ' << run.Trouble; }

class Traps : public OnMachine<T_TrapRun> {
  protected:
    static void expect_All_Home() {
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            const i32 trap = YG[i].Trap.Num;
            const Sim_Access access;
            const Guide& guide = guides_All()[static_cast<size_t>(i - 1)];
            if (guide.cam) continue; // stands beside the guide that it carries
            EXPECT_NEAR(trap_X(trap), guide_X(guide), 2) << guide.name;
            EXPECT_EQ(guide.name, sim_Trap_Yarn(trap));
        }
    }
};

// Each trap releases the yarn when its guide begins to knit, and holds it again in the end.
TEST_P(Traps, hold_the_yarns_of_guides_that_have_knitted) {
    knit("stripes");
    bool let_Go[YG_MAX] = {};
    const auto look = [&] {
        for (i32 i = 1; i <= YG_All.Nb; i++)
            let_Go[i] |= !is_YG_type_cam(YG[i].Type) && sim_Trap_Yarn(YG[i].Trap.Num).empty();
        return is_Idle();
    };
    EXPECT_TRUE(wait(look, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    for (i32 i = 1; i <= YG_All.Nb; i++) EXPECT_EQ(Sample.Data[0].YG[i].Used != 0, let_Go[i]) << i;
    expect_All_Home();
}
INSTANTIATE_TEST_SUITE_P(All, Traps,
                         testing::Values(T_TrapRun{""}, T_TrapRun{"three_systems"},
                                         T_TrapRun{"trap_selectors"}, T_TrapRun{"solenoid_guides"},
                                         T_TrapRun{"weaving_guides"}, T_TrapRun{"weaving_units"},
                                         T_TrapRun{"older_weaving"}, T_TrapRun{"popup_guides"}));

// Two traps far apart are worked in one pass by two systems, when their guides come out and when they go in.
using SharedTraps = Traps;
TEST_P(SharedTraps, are_worked_by_a_system_each) {
    knit("stripes");
    ASSERT_TRUE(wait(is_Idle, 600));
    i32 shared = 0;
    for (const Sim_Pass& pass : sim_Passes()) {
        const std::vector<Sim_Trap>& used = pass.trap_Selectors;
        shared += !used.empty() && used.front().code >> 4 != used.back().code >> 4;
    }
    EXPECT_EQ(2, shared);
}
INSTANTIATE_TEST_SUITE_P(All, SharedTraps, testing::Values(T_TrapRun{"trap_selectors"}));

// Two guides share a track. The one that must wait for its trap is in it before the other one comes out.
using SharedTracks = Traps;
TEST_P(SharedTracks, are_free_for_the_other_guide) {
    knit("shared_track");
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    expect_All_Home();
}
INSTANTIATE_TEST_SUITE_P(All, SharedTracks, testing::Values(T_TrapRun{"solenoid_guides"}));

// The emergency stop interrupts a trap unit that takes guides in. They stop where they are; when the operator goes
// on, the rest is done, and every yarn is cut or held.
using CutOff = Traps;
TEST_P(CutOff, resumes_after_an_emergency_stop) {
    knit("stripes");
    const auto is_Parked = [] { return McState.CarMvt == CAR_MVT_INITIALIZED; };
    const auto takes_In = [=] {
        const T_CmdStruct& pass = running_Pass();
        return (McState.Reversal == WaitExtend || is_Parked()) && pass.NbAns_Waited > 0 &&
               std::any_of(pass.Trap_Mvt, pass.Trap_Mvt + YG_MAX, [](i32 movement) { return movement != 0; });
    };
    for (i32 moment = 500;; moment = (moment + 1500) % 6000) {
        ASSERT_TRUE(wait([=] { return takes_In() || is_Idle(); }, 600));
        if (is_Idle()) break;
        pause(moment);
        sim_Panel("press STOP");
        pause(moment > 3000 ? 1000 : 60); // also pressed only for a moment
        sim_Panel("release STOP");
        const i32 moves = static_cast<i32>(sim_Passes().back().moves.size());
        pause(3000);
        EXPECT_EQ(moves, static_cast<i32>(sim_Passes().back().moves.size())) << moment;
        is_Parked() ? void(sim_Panel("hold 1 MAN")) : press_Auto();
        ASSERT_TRUE(wait([=] { return !takes_In(); }, 60)) << moment;
    }
    EXPECT_EQ(1, Work.Pieces_Done);
    expect_All_Home();
}
INSTANTIATE_TEST_SUITE_P(All, CutOff, testing::Values(T_TrapRun{"three_systems"}, T_TrapRun{"popup_guides"}));

// The emergency stop cuts off a picker, which sets off when the carriage passes a certain place. It finishes its way when
// the operator goes on.
using CutPickers = Traps;
TEST_P(CutPickers, finish_their_way) {
    knit("stripes");
    const auto moves = [] {
        const Sim_Access access;
        return motor_Moves(YPICK_MOT_R_H1);
    };
    for (i32 moment = 0;; moment = (moment + 40) % 240) {
        ASSERT_TRUE(wait([=] { return moves() || is_Idle(); }, 600));
        if (is_Idle()) break;
        pause(moment);
        sim_Panel("press STOP");
        pause(300);
        sim_Panel("release STOP");
        pause(1000);
        EXPECT_FALSE(ErrState.Displayed) << Screen.Alarm.Text;
        if (ErrState.Displayed) reset_AlarmConfirmation();
        press_Auto();
        ASSERT_TRUE(wait([=] { return !moves(); }, 60));
    }
    EXPECT_EQ(1, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(All, CutPickers,
                         testing::Values(T_TrapRun{"solenoid_guides"}, T_TrapRun{"weaving_guides"}));

// The first guide leaves its trap alone, so nothing keeps the picker from its usual place. Later the comb does.
TEST_F(Machine, the_yarn_picker_waits_at_its_usual_place_when_no_other_trap_is_busy) {
    YarnPick.Pos_3 = 300;
    knit("comb");
    ASSERT_TRUE(wait(is_Idle, 600));
    std::vector<i32> moves = moves_of(YPICK_MOT_R_H1);
    ASSERT_LE(4, moves.size());
    EXPECT_EQ((std::vector<i32>{YarnPick.Pos_1, YarnPick.Pos_2, YarnPick.Pos_1, YarnPick.Pos_3}),
              std::vector<i32>(moves.begin(), moves.begin() + 4));
}

// The run is stopped while guides are on their way into their traps. They go in first, even if AUTO stops the carriage
// meanwhile and the operator sends it on.
using StoppedTraps = Traps;
TEST_P(StoppedTraps, take_the_guides_in) {
    load("stripes");
    for (i32 nth = 0; !HasFailure(); nth++) {
        knit_Loaded(1);
        i32 pass = 0, ways = 0;
        const auto is_Way = [&] {
            if (McState.CarMvt == CAR_MVT_MOVING && running_Pass().Trap_Steps[3])
                ways += std::exchange(pass, Work.Nb_Pass) != Work.Nb_Pass;
            return ways > nth || is_Idle();
        };
        ASSERT_TRUE(wait(is_Way, 600));
        if (is_Idle()) break;
        ctrl_Run_Stop();
        if (nth % 2) {
            stop_Row();
            press_Auto();
        }
        ASSERT_TRUE(wait(is_Idle, 60));
        for (const Guide& guide : guides_All()) {
            const double x = guide_X(guide);
            EXPECT_TRUE((x > 0 && x < Mc.NbNeedles * 25.4 / Mc.Gauge) ||
                        sim_Trap_Yarn(YG[guide.number].Trap.Num) == guide.name)
                << guide.name << ", way " << nth;
        }
        work_Run_End(RUN_KNIT);
    }
}
INSTANTIATE_TEST_SUITE_P(All, StoppedTraps, testing::Values(T_TrapRun{""}, T_TrapRun{"solenoid_guides"}));

// The next pass is there when the carriage comes to the end of the present one. It doesn't run on to wait for it, where
// AUTO could stop it for good.
using ShortPasses = Traps;
TEST_P(ShortPasses, end_in_time) {
    knit("stripes");
    const auto runs_On = [] { return McState.Reversal == WaitNextBuffer; };
    ASSERT_TRUE(wait([=] { return runs_On() || is_Idle(); }, 600));
    EXPECT_FALSE(runs_On()) << Work.Nb_Pass;
}
INSTANTIATE_TEST_SUITE_P(All, ShortPasses,
                         testing::Values(T_TrapRun{"weaving_guides"}, T_TrapRun{"solenoid_guides"}));

// At the end of the program a trap unit has many guides to take in, which lasts longer than any single move may.
using FullUnits = Traps;
TEST_P(FullUnits, take_all_guides_in) {
    knit("stripes");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass == 27; }, 600));
    for (i32 i = 1; i <= YG_All.Nb_R; i++) YG[i].Trap.Mvt = TO_HOLD;
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    expect_All_Home();
}
INSTANTIATE_TEST_SUITE_P(All, FullUnits, testing::Values(T_TrapRun{"three_systems"}));

// A picker that isn't home stands in the way of the guides.
using StuckPickers = Traps;
TEST_P(StuckPickers, keep_a_run_from_beginning) {
    load("stripes");
    sim_Panel("fail YPICK_MOT_L_H1 128 1");
    EXPECT_EQ(KEY_ROOT, work_Run_Start(RUN_KNIT));
    EXPECT_NE(std::string::npos, std::string(Screen.Alarm.Text).find("(31)")) << Screen.Alarm.Text;
    start(RUN_KNIT);
}
INSTANTIATE_TEST_SUITE_P(All, StuckPickers, testing::Values(T_TrapRun{""}));

// A part sticks, or an answer gets lost, while guide 2 goes into its trap. The machine stops with an alarm that names
// the part; the operator goes on, or ends the run if an answer is missing. The next piece is knitted as usual.
using TrapFaults = Traps;
TEST_P(TrapFaults, stop_with_an_alarm_and_are_overcome) {
    const std::string trouble = GetParam().Trouble;
    may_Notice = GetParam().Notice;
    knit("stripes");
    ASSERT_TRUE(wait([] { return sim_Trap_Yarn(2).empty(); }, 100));
    sim_Panel(trouble);
    const auto is_Told = [] { return get_Nb_Alarms_Display() > 0; };
    ASSERT_TRUE(wait(is_Told, 100));
    EXPECT_TRUE(wait([] { return sim_Carriage_Speed() == 0; }, 5));
    EXPECT_NE(std::string::npos, log().find(GetParam().Told));
    sim_Panel("mend");
    if (trouble.find("lost") != trouble.npos) {
        reset_AlarmConfirmation();
        ctrl_Run_Stop();
        wait(is_Idle, 60);
    }
    // The next alarm may be of a guide that is not at its place.
    for (i32 i = 0; i < 5 && !wait(is_Idle, 1); i++) {
        reset_AlarmConfirmation();
        press_Auto();
        wait([&] { return is_Idle() || is_Told(); }, 600);
    }
    ASSERT_TRUE(is_Idle()) << +McState.Reversal << ' ' << Work.Nb_Pass;

    sim_Panel("carriage init");
    Work.Pieces_ToDo = 1;
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600));
    expect_All_Home();
}
INSTANTIATE_TEST_SUITE_P(
    All, TrapFaults,
    testing::Values(T_TrapRun{"", "fail YG2_MOT 128 1 12", "YG2_MOT", "brings yarn"},
                    T_TrapRun{"", "answer YG2_MOT lost -1", "YG2_MOT"},
                    T_TrapRun{"", "fail YPICK_MOT_R_H1 128 1 12"},
                    T_TrapRun{"three_systems", "fail YG2_MOT 128 1 12", "YG2_MOT"},
                    T_TrapRun{"three_systems", "fail TRAP_MOT_R_MVT 128 1", "TRAP_MOT_R_MVT",
                              "its stop|neither held nor cut"},
                    T_TrapRun{"three_systems", "fail TRAP_MOT_R_SEL 128 1", "TRAP_MOT_R_SEL",
                              "its stop|neither held nor cut"},
                    T_TrapRun{"three_systems", "answer TRAP_MOT_R_MVT lost -1", "TRAP_MOT_R_MVT"},
                    T_TrapRun{"solenoid_guides", "fail YPICK_MOT_R_H1 128 1 12"},
                    T_TrapRun{"solenoid_guides", "answer YPICK_MOT_R_H1 lost"},
                    T_TrapRun{"weaving_guides", "fail YG3_MOT 128 1 12", "YG3_MOT", "without its cam"},
                    T_TrapRun{"weaving_guides", "fail YG4_MOT 128 1 12", "YG4_MOT"},
                    T_TrapRun{"weaving_guides", "answer YG4_MOT lost -1", "YG4_MOT", "without its cam"},
                    T_TrapRun{"popup_guides", "fail YG3_MOT 128 1 12", "YG3_MOT", "without its cam"},
                    T_TrapRun{"popup_guides", "fail YG4_MOT 128 1 12", "YG4_MOT"},
                    T_TrapRun{"weaving_units", "fail YG3_MOT 128 1 12", "YG3_MOT", "without its cam"},
                    T_TrapRun{"weaving_units", "fail YG4_MOT 128 1 12", "YG4_MOT"},
                    T_TrapRun{"weaving_units", "answer YG4_MOT lost -1", "YG4_MOT", "without its cam"},
                    T_TrapRun{"weaving_units", "fail TRAP_MOT_R_MVT 128 1", "TRAP_MOT_R_MVT",
                              "its stop|neither held nor cut"},
                    T_TrapRun{"trap_selectors", "fail YG2_MOT 128 1 12", "YG2_MOT", "brings yarn"}));
