// Press-on and automatic start, from the operator's start to the end of the run.
#include "carriage/PowerInputs.h"
#include "config/GuideLists.h"
#include "devices/Relay_Z.h"
#include "devices/knitting/Stitch.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/Sequences.h"
#include "hmi/HMI_Texts.h"
#include "machine/Machine_Fixture.h"
#include "program/Placement.h"
#include "program/Save.h"
#include "program/Writer.h"
#include "records/Fabric.h"
#include "records/Sample.h"
#include "screens/InterfacesInternal.h"
#include "screens/run/HMI_RunInfo.h"

class StartSequences : public Machine {
  protected:
    // Starts a run of the work menu, waits for its end, and checks that the loaded program is restored.
    void run(u32 mode) {
        const std::string name = Sample.Data[0].Name;
        start_Menu(mode);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 600));
        passes = Work.Nb_Pass;
        work_Run_End(mode);
        EXPECT_EQ(0, Sample.Current);
        EXPECT_EQ(0, Package.Synth_Panel);
        EXPECT_EQ(name, Sample.Data[0].Name);
        EXPECT_EQ(name.empty(), DEZ.Length == -1);
    }
    i32 passes = 0;
};

TEST_F(StartSequences, a_press_on_casts_on_the_needles_that_were_set) {
    PressOn.SampleBased = 0;
    PressOn.FirstNeedle = 101;
    PressOn.LastNeedle = 300;
    run(RUN_PRESSON);
    EXPECT_EQ(101, Press_Off_Read_Bound_R());
    EXPECT_EQ(300, Press_Off_Read_Bound_L());
}

TEST_F(StartSequences, the_guides_stay_in_the_owners_order) {
    may_Notice = KNITTED_OFF;
    PressOn.YG_List[0] = 5;
    PressOn.YG_List[1] = 2;
    PressOn.YG_Nb = 2;
    for (const u32 mode : {RUN_PRESSON, RUN_AUTOSTART_7}) {
        load("jersey");
        run(mode);
        EXPECT_EQ(5, PressOn.YG_List[0]) << mode;
        close_DEZ_File(0);
    }
}

// The distance of the guides from the fabric is set to its maximum: at the ends of the bed the traps limit it.
using WholeBed = OnMachine<const char*, StartSequences>;
TEST_P(WholeBed, is_cast_on) {
    YG_All.Selvedge_First = YG_All.Selvedge_Next = 20;
    PressOn.SampleBased = 0;
    PressOn.Interlock.NbCycles = 2;
    run(RUN_PRESSON);
    EXPECT_EQ(range(1, Mc.NbNeedles), sim_Fabric());
}
INSTANTIATE_TEST_SUITE_P(All, WholeBed, testing::Values("", "gauge_5"));

// Each system knits jersey courses on both beds, while the feeder of guide 2 measures the yarn.
class MeasuredPressOn : public StartSequences {
  protected:
    void SetUp() override {
        StartSequences::SetUp();
        YF_All.With = YF_All.Coupled = YF_All.Type = 1;
        ASSERT_TRUE(LFA_allowed());
        PressOn.SampleBased = 0;
        PressOn.FirstNeedle = 101;
        PressOn.LastNeedle = 300;
        PressOn.LFA_Value = 5000; // tenths of a millimetre for 100 stitches
    }
};

// Every stitch motor ends where the loops take the wanted length of yarn.
TEST_F(MeasuredPressOn, settles_the_stitches) {
    sim_Panel("feeder 2 110"); // percent
    run(RUN_PRESSON);
    EXPECT_GT(passes, 90);
    EXPECT_EQ(101, Press_Off_Read_Bound_R());
    for (i32 motor = 0; motor < 4 * System.Nb; motor++)
        EXPECT_NEAR(-26, Stitch.Mot[motor].Offset, 3) << motor;
}

// A left guide comes over to the right to be measured, and goes home afterwards.
TEST_F(MeasuredPressOn, settles_the_stitches_with_a_left_guide) {
    PressOn.YG_List[1] = 12;
    YG[2].YarnFeeder[0] = 0;
    sim_Panel("feeder " + std::string(YG[12].YarnFeeder) + " 110");
    run(RUN_PRESSON);
    for (i32 motor = 0; motor < 4 * System.Nb; motor++)
        EXPECT_NEAR(-26, Stitch.Mot[motor].Offset, 3) << motor;
    EXPECT_LT(300, pos_Needle(pos_actcnt_YG(12)));
}

// The next one includes the yarn of that pass.
TEST_F(MeasuredPressOn, a_failed_reading_does_not_spoil_the_stitches) {
    start_Menu(RUN_PRESSON);
    press_Auto();
    ASSERT_TRUE(wait([] { return Work.Nb_Pass >= 60; }, 600));
    sim_Panel("fail YARN_FEEDER_2 5 2");
    EXPECT_TRUE(wait(is_Idle, 600)) << Screen.Alarm.Text;
    for (i32 motor = 0; motor < 4 * System.Nb; motor++) EXPECT_NEAR(0, Stitch.Mot[motor].Offset, 3) << motor;
    work_Run_End(RUN_PRESSON);
}

TEST_F(MeasuredPressOn, stops_when_the_error_is_too_large) {
    start_Menu(RUN_PRESSON);
    press_Auto();
    sim_Panel("feeder 2 40");
    ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 600));
    EXPECT_TRUE(wait(stands, 10));
    for (i32 motor = 0; motor < 4 * System.Nb; motor++) EXPECT_EQ(0, Stitch.Mot[motor].Offset);
    reset_AlarmConfirmation();
    EXPECT_TRUE(wait(is_Idle, 60));
    work_Run_End(RUN_PRESSON);
}

// The machine is to switch itself off after the piece: the guides go to their traps first.
TEST_F(StartSequences, guides_go_home_before_the_machine_goes_off) {
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 20; }, 100));
    McState.AutoOff = 1;
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(YG[3].Mot.Pos, pos_actcnt_YG(3));
    EXPECT_EQ(249, Press_Off_Read_Bound_R());
}

// The number of pieces still to do.
TEST_F(StartSequences, a_stop_on_the_way_home_keeps_the_order) {
    knit("jersey", 7);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 20; }, 100));
    McState.AutoOff = 1;
    Work.Stop.fetch_or(STOP_PIECE);
    ASSERT_TRUE(wait([] { return Package.Synth_Panel && sim_Carriage_Speed() > 0; }, 600));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(6, Work.Pieces_ToDo);
}

// As a production over the network asks for it.
TEST_F(StartSequences, an_automatic_start_comes_before_the_first_piece) {
    may_Notice = KNITTED_OFF;
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    close_DEZ_File(0);
    load("sleeve");
    Work.Pieces_ToDo = 1;
    Work.Pieces_Done = 0;
    u16 slot = 0;
    ASSERT_EQ(KEY_NONE, work_Run_Knit_Start(RUN_KNIT, &slot));
    PressOn.AutoStartB4Run_2B_Done = 1;
    ASSERT_TRUE(wait([] { return McState.isWorking && !Work.First_Run; }, 60));
    EXPECT_EQ(1, Package.Synth_Panel);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    EXPECT_EQ(254, Press_Off_Read_Bound_R());
}

// The first yarning is stopped while a guide stands between its trap and the needles. The operator parks it.
using StoppedYarning = OnMachine<const char*, StartSequences>;
TEST_P(StoppedYarning, is_begun_again_with_the_guide_that_was_parked_by_hand) {
    may_Notice = "without yarn on needles 1 to 616"; // the old fabric
    knit("rib");
    ASSERT_TRUE(wait(is_Idle, 600));
    start_Menu(RUN_YARNING);
    press_Auto();
    ASSERT_TRUE(wait([] { return Work.Nb_Pass >= 6; }, 600));
    pause(1000);
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    work_Run_End(RUN_YARNING);
    run(RUN_YARNING);
    EXPECT_EQ("259..358", sim_Fabric());
}
INSTANTIATE_TEST_SUITE_P(Solenoids, StoppedYarning, testing::Values("solenoid_guides"));

static std::string questions;
static u16 refuse_All() {
    static i32 polls; // since the question appeared, which drops keys pressed before
    sleep_ms(10);
    polls = Screen.Comment.Pending ? polls + 1 : 0;
    if (polls < 3) return KEY_NONE;
    polls = 0;
    questions += std::string(Screen.Comment.Text) + '\n';
    return KEY_ESC;
}

// Each reason to refuse a start is shown, and the loaded program is unchanged.
TEST_F(StartSequences, a_refused_start_says_why_and_leaves_the_program_alone) {
    std::filesystem::create_directory("/home/user/kelvarn/config");
    ASSERT_EQ(0, open_TextFile(1));
    YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 1;
    Relay_Z.Enable = 0; // with relays these questions are not asked
    const std::string told = " Press OK to confirm\n", asked = " Press OK to continue\n";
    for (u32 mode : {RUN_AUTOSTART_7, RUN_YARNING}) { // without a program
        questions.clear();
        get_Keycode = refuse_All;
        EXPECT_EQ(KEY_ROOT, work_Run_Start(mode));
        EXPECT_EQ("No program loaded" + told, questions);
    }
    questions.clear();
    Comb.Type = 3; // only type 1 has a press-on
    EXPECT_EQ(-1, init_Run_PressOn(1));
    EXPECT_EQ("Press-on not possible with this program or machine" + told, questions);
    get_Keycode = poll_Operator;
    load("jersey");
    const std::vector<u8> program(DEZ.Data, DEZ.Data + DEZ.Length);
    const struct {
        std::string questions;
        u32 mode;
        std::function<void()> prepare;
    } cases[] = {
        {"The racking must be initialised. Start?" + asked, RUN_AUTOSTART_7, [] { Racking.Init_Needed = 1; }},
        {"The needle range of the last panel is unknown. Continue?" + asked +
             "No automatic start: needle range unknown" + told,
         RUN_AUTOSTART_7, [] { Press_Off_Set_Bounds(-1, -1, 0); }},
        {"Not enough room for the yarn guides beside the fabric" + told, RUN_AUTOSTART_7,
         [] { Press_Off_Set_Bounds(Mc.NbNeedles, 1, 0); }},
        {"No automatic start from this racking position" + told, RUN_AUTOSTART_7,
         [] { Racking.Pos = INT32_MIN; }},
        {"Alarm (47) : Yarn guide phasing failed" + told, RUN_AUTOSTART_7,
         [] { YG_All.Mot_Init_Flags[0] = 0; }},
        {"Press-on not possible with this program or machine" + told, RUN_YARNING,
         [] { Press_Off_Set_Bounds_MA(160, 101, 200); }},
        {"Press-on not possible with this program or machine" + told, RUN_YARNING, [] { PressOn.YG_Nb = 0; }},
        {"Press-on not possible with this program or machine" + told, RUN_AUTOSTART_5, [] { System.Nb = 1; }},
        {"The program could not be saved" + told, RUN_AUTOSTART_5,
         [] {
             DEZ.Modified = 1;
             std::filesystem::remove_all(WORK_DIR);
         }},
    };
    for (const auto& t : cases) {
        SCOPED_TRACE(t.questions);
        YG_All.Mot_Init_Flags[0] = 1;
        Racking.Init_Needed = 0;
        Racking.Pos = 100;
        Press_Off_Set_Bounds(368, 249, 0);
        PressOn = T_PressOn();
        t.prepare();
        questions.clear();
        get_Keycode = refuse_All;
        EXPECT_EQ(KEY_ROOT, work_Run_Start(t.mode));
        get_Keycode = poll_Operator;
        EXPECT_EQ(t.questions, questions);
        System.Nb = 2;
        work_Run_End(t.mode); // as the menu does when it goes back
        EXPECT_EQ(0, Sample.Current);
        EXPECT_EQ(program, std::vector<u8>(DEZ.Data, DEZ.Data + DEZ.Length));
        EXPECT_EQ(0, NbDEZSequences());
        EXPECT_FALSE(Work.PressOn || Work.Sample || Work.Mode_Run);
    }
}

// A motor might move just after its release. The operator is asked first.
TEST_F(StartSequences, nothing_is_sent_to_motors_while_the_emergency_stop_is_held) {
    ASSERT_EQ(0, send_DisabledError_All(Broadcast[CAN_A].Mask));
    sim_Panel("press STOP");
    pause(100);
    questions.clear();
    get_Keycode = refuse_All;
    init_YarnPick_All();
    get_Keycode = poll_Operator;
    EXPECT_NE("", questions);
}

struct T_FewTraps {
    const char *Machine, *Program, *Guides;
};
void PrintTo(const T_FewTraps& run, std::ostream* out) { *out << run.Machine; }
using FewTraps = OnMachine<T_FewTraps, StartSequences>;
TEST_P(FewTraps, are_told_before_a_program_runs) {
    YarnTrap.Nb_R = 3;
    load(GetParam().Program);
    sim_Panel("operator on");
    questions.clear();
    get_Keycode = refuse_All;
    EXPECT_EQ(KEY_ROOT, work_Run_Start(RUN_KNIT));
    get_Keycode = poll_Operator;
    EXPECT_NE(questions.npos, questions.find(GetParam().Guides)) << questions;
}
INSTANTIATE_TEST_SUITE_P(
    All, FewTraps,
    testing::Values(
        // Guides 6R and 2L share a track, and 6R has no trap to wait in while the other one knits.
        T_FewTraps{"solenoid_guides", "shared_track", ": 6R 2L)"},
        // These guides stand beyond the carriage's travel, where only traps may be: no pass could begin.
        T_FewTraps{"three_systems", "jersey", ": 10R 11R 12R)"}));

struct T_Change {
    const char *Machine, *Old, *New;
};
void PrintTo(const T_Change& change, std::ostream* out) {
    *out << change.Machine << ' ' << change.Old << " to " << change.New;
}

class Changes : public OnMachine<T_Change, StartSequences> {
  protected:
    // Fabric on these needles, and every guide beside it, on its own side. 0 = an empty bed.
    void expect_Ready(i32 first, i32 last) {
        EXPECT_EQ(first ? range(first, last) : "", sim_Fabric());
        EXPECT_EQ(first, Press_Off_Read_Bound_R());
        EXPECT_EQ(last, Press_Off_Read_Bound_L());
        for (i32 g = 1; YG_All.With_Motor && first && g <= YG_All.Nb; g++) {
            // Rests ahead of the guide that it carries, over the needles.
            if (is_YG_type_cam(YG[g].Type)) continue;
            const i32 needle = pos_Needle(pos_actcnt_YG(g));
            EXPECT_TRUE(YG[g].Right ? needle < first : needle > last) << YG[g].Name << " at " << needle;
        }
    }
};

// Press-off of the old fabric, automatic start for the new program, its yarns brought in; then it is knitted.
TEST_P(Changes, lead_from_one_program_to_the_next) {
    may_Notice = KNITTED_OFF;
    knit(GetParam().Old);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_NE("", sim_Fabric());
    close_DEZ_File(0);
    load(GetParam().New);
    for (const u32 mode : {RUN_AUTOSTART_7, RUN_YARNING}) {
        if (mode == RUN_AUTOSTART_7 && !YG_All.With_Motor) continue; // it needs motorised guides
        run(mode);
        const i32 first = Sample.Data[0].Bed_Offset + get_Current_Sample_Sel_Offset_FirstRow() + 1;
        const i32 last = first + get_Current_Sample_Sel_Length_FirstRow() - 1;
        const bool comb = Sample.Data[0].WithComb;
        expect_Ready(comb ? 0 : first, comb ? 0 : last);
    }
    close_DEZ_File(0);
    knit(GetParam().New);
    ASSERT_TRUE(wait(is_Idle, 600));
    run(RUN_AUTOSTART_5);
}
INSTANTIATE_TEST_SUITE_P(All, Changes,
                         testing::Values(T_Change{"", "jersey", "transfer"}, T_Change{"", "rib", "intarsia"},
                                         T_Change{"", "intarsia", "sleeve"}, T_Change{"", "jersey", "comb"},
                                         T_Change{"", "comb", "jersey"},
                                         T_Change{"three_systems", "transfer", "rib"},
                                         T_Change{"three_systems", "jersey", "transfer"},
                                         T_Change{"solenoid_guides", "jersey", "transfer"},
                                         T_Change{"solenoid_guides", "transfer", "rib"},
                                         T_Change{"solenoid_guides", "rib", "jersey"},
                                         T_Change{"weaving_guides", "stripes", "woven"}));

// The machine was switched on with old fabric on the needles, whatever was knitted since.
TEST_F(StartSequences, an_automatic_start_clears_unknown_fabric) {
    may_Notice = KNITTED_OFF;
    for (const bool knits : {false, true}) {
        knit("jersey");
        ASSERT_TRUE(wait(is_Idle, 600));
        close_DEZ_File(0);
        Press_Off_Set_Bounds(-1, -1, 0);
        load("rib");
        if (knits) {
            knit_Loaded(1);
            ASSERT_TRUE(wait(is_Idle, 600));
            EXPECT_EQ(259, Press_Off_Read_Bound_R());
            EXPECT_EQ("249..368", sim_Fabric());
        }
        run(RUN_AUTOSTART_7);
        EXPECT_EQ("259..358", sim_Fabric());
        EXPECT_EQ(259, Press_Off_Read_Bound_R());
        EXPECT_EQ(0, PressOff.Maybe_More);
        close_DEZ_File(0);
    }
    Press_Off_Set_Bounds(-1, -1, 0);
    load_Batch("pullover");
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 2000));
    EXPECT_EQ(1, PressOff.Maybe_More); // the transition between panels does not clear them
}

// Two articles side by side, and runs with a single one before and after them.
class Articles : public StartSequences {
  protected:
    std::string machine = "three_systems";
    void SetUp() override {
        ASSERT_EQ(0, change_Machine(machine));
        StartSequences::SetUp();
        may_Notice = KNITTED_OFF;
    }
    void change(const std::string& old, const std::string& coming, i32 offset) {
        SCOPED_TRACE(old + " to " + coming);
        knit(old);
        ASSERT_TRUE(wait(is_Idle, 600));
        EXPECT_NE("", sim_Fabric());
        close_DEZ_File(0);
        load(coming);
        run(RUN_AUTOSTART_7);
        const i32 first = Sample.Data[0].Bed_Offset + get_Current_Sample_Sel_Offset_FirstRow() + 1;
        EXPECT_EQ(first, Press_Off_Read_Bound_R());
        EXPECT_EQ(offset, Press_Off_Read_Offset_MA());
        const i32 last = Press_Off_Read_Bound_L();
        EXPECT_EQ(range(first, last) + (offset ? " " + range(first + offset, last + offset) : ""),
                  sim_Fabric());
        EXPECT_GT(passes, 4);
        close_DEZ_File(0);
    }
    // An automatic start moves the articles on the needles to places that many needles left of the usual ones.
    void move(const std::vector<i16>& places) {
        knit("two_backs");
        ASSERT_TRUE(wait(is_Idle, 600));
        for (const i16 place : places) {
            Sample.Offset_Center = place;
            run(RUN_AUTOSTART_7);
            EXPECT_EQ(range(179 + place, 238 + place) + " " + range(379 + place, 438 + place), sim_Fabric());
        }
    }
};

TEST_F(Articles, are_cast_on) {
    load("two_backs");
    PressOn.SampleBased = 1;
    run(RUN_PRESSON);
    EXPECT_EQ(Press_Off_Read_Bound_R() + 59, Press_Off_Read_Bound_L());
    EXPECT_EQ(200, Press_Off_Read_Offset_MA());
}

// The machine does not know of the articles on its needles. An automatic start clears the rest of the bed and is then
// stopped: from then on they are known.
TEST_F(Articles, are_known_again_after_a_stopped_start) {
    knit("two_backs");
    ASSERT_TRUE(wait(is_Idle, 600));
    Press_Off_Set_Bounds(-1, -1, 0);
    PressOn.SampleBased = 0;
    PressOn.FirstNeedle = 40;
    PressOn.LastNeedle = 80;
    start_Menu(RUN_AUTOSTART_7);
    press_Auto();
    ASSERT_TRUE(wait([] { return Work.Nb_Pass >= 5; }, 100));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 100));
    work_Run_End(RUN_AUTOSTART_7);
    EXPECT_EQ("179..238 379..438", sim_Fabric());
    EXPECT_EQ(179, Press_Off_Read_Bound_R());
    EXPECT_EQ(438, Press_Off_Read_Last());
}

TEST_F(Articles, are_cast_on_where_nothing_hangs) {
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    run(RUN_PRESSOFF);
    EXPECT_TRUE(Get_NeedleBed_Empty());
    close_DEZ_File(0);
    load("two_backs");
    run(RUN_AUTOSTART_7);
    EXPECT_EQ(Press_Off_Read_Bound_R() + 59, Press_Off_Read_Bound_L());
    EXPECT_EQ(200, Press_Off_Read_Offset_MA());
}

// It hangs on the needles between the articles, and on some of each.
TEST_F(Articles, are_known_after_a_wide_piece) {
    Press_Off_Set_Bounds(0, 0, 0);
    PressOn.SampleBased = 0;
    PressOn.FirstNeedle = 200;
    PressOn.LastNeedle = 400;
    run(RUN_PRESSON);
    load("two_backs");
    run(RUN_AUTOSTART_7);
    EXPECT_EQ(200, Press_Off_Read_Offset_MA());
    PressOff.SampleBased = 1;
    EXPECT_EQ(0, check_Bounds_PressOff()); // the operator can press them off
}

TEST_F(Articles, leave_an_empty_bed_to_a_program_with_comb) {
    knit("two_backs");
    ASSERT_TRUE(wait(is_Idle, 600));
    Sample.Data[0].WithComb = 1;
    run(RUN_AUTOSTART_7);
    EXPECT_EQ("", sim_Fabric());
}

TEST_F(Articles, come_and_go) {
    change("jersey", "two_backs", 200);
    change("two_backs", "two_backs", 200);
    change("two_backs", "jersey", 0);
}

// Old fabric then ends so close to the new articles that not all guides can wait between them.
TEST_F(Articles, move_by_almost_their_distance) {
    Press_Off_Set_Bounds(0, 0, 0); // the guides stay beside the fabric
    move({125, -7});
}

// Articles of any width, whatever was on the needles before, and all of them are pressed off again.
TEST_F(Articles, differ_in_width) {
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    for (const i32 wider : {-30, 25, -10, 40}) {
        SCOPED_TRACE(wider);
        close_DEZ_File(0);
        load("two_backs");
        Sample.Data[0].Article2_Right += wider;
        if (wider == 40) Press_Off_Set_Bounds(-1, -1, 0); // the machine does not know what hangs there
        run(RUN_AUTOSTART_7);
        const i32 first = Press_Off_Read_Bound_R();
        EXPECT_EQ(range(first, first + 59) + " " + range(first + 200, first + 259 + wider), sim_Fabric());
        static T_Info_Panel shown;
        fill_Info_Panel(&shown, RUN_AUTOSTART_7);
        EXPECT_EQ(first + 259 + wider, shown.Bound_L);
    }
    PressOff.SampleBased = 2;
    run(RUN_PRESSOFF);
    EXPECT_EQ("", sim_Fabric());
}

TEST_F(StartSequences, a_guide_that_cannot_knit_is_told_when_it_stands_over_the_second_article) {
    Relay_Z.Enable = 0; // with relays this question is not asked
    Press_Off_Set_Bounds(160, 101, 0, 200);
    const i32 guide = YG_All.Nb;
    PressOn.YG_Off_List[PressOn.YG_Off_Nb++] = guide;
    YG[guide].Pos_EndOfWork = needle_Pos(330);
    static bool told;
    get_UserConfirmationFn = [](i32 comment, u32) -> i32 {
        told |= comment == TXT_GUIDE_IN_KNITTING_RANGE;
        return 1;
    };
    start(RUN_STANDARD);
    EXPECT_TRUE(told);
    ctrl_Run_Stop();
    EXPECT_TRUE(wait(is_Idle, 60));
}

// After a stop in a pass both guides of a track stand over the needles, and the carriage goes home without them.
TEST_F(Articles, start_again_after_a_stop) {
    for (const i32 moment : {2000, 4000, 6000}) {
        SCOPED_TRACE(moment);
        knit("two_backs");
        pause(moment);
        sim_Panel("cover open");
        ASSERT_TRUE(wait(stands, 10));
        ctrl_Run_Stop();
        ASSERT_TRUE(wait(is_Idle, 60));
        sim_Panel("cover closed");
        close_DEZ_File(0);
    }
    knit("two_backs");
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// A transition needs a pair of guides, and only guides of the right side have a partner.
TEST_F(Articles, are_not_followed_without_a_pair_of_guides) {
    knit("two_backs");
    ASSERT_TRUE(wait(is_Idle, 600));
    Press_Off_Set_Bounds_MA(Press_Off_Read_Bound_L(), Press_Off_Read_Bound_R() - 10, 200);
    for (const i16 guide : {2, 14, 0}) {
        SCOPED_TRACE(guide);
        Adapt.Param.Nb_Systems = guide != 0;
        Adapt.Param.YGs[0] = guide;
        init_Adaptation_Struct();
        u8 abort = 0;
        EXPECT_EQ(guide == 2, AutoStart(RUN_ARTICLES, &abort));
        EXPECT_EQ(guide != 2, abort);
        free_Adaptation();
    }
}

class PopupArticles : public Articles {
  protected:
    PopupArticles() { machine = "popup_guides"; }
};

// The popup guides wait on the outer sides of the articles: the left one has no old fabric to cover.
TEST_F(PopupArticles, move_to_the_right) {
    Press_Off_Set_Bounds(0, 0, 0);
    move({-75});
}

// Their cam guides come along between the articles, or they would stay over the second one.
TEST_F(PopupArticles, are_pressed_off) {
    Press_Off_Set_Bounds(0, 0, 0);
    knit("two_backs");
    ASSERT_TRUE(wait(is_Idle, 600));
    PressOff.SampleBased = 2;
    run(RUN_PRESSOFF);
    EXPECT_EQ("", sim_Fabric());
    EXPECT_GT(379, pos_Needle(pos_actcnt_YG(9))); // else its yarn would keep needles from being cleared
}

class WovenArticles : public Articles {
  protected:
    WovenArticles() { machine = "weaving_guides"; }
};

TEST_F(WovenArticles, come_and_go) {
    change("woven", "two_backs", 200);
    const std::vector<Sim_Pass> passed = sim_Passes();
    for (const char* weaver : {"3R", "3L"}) // the weaving guide has come to the fabric
        EXPECT_TRUE(std::any_of(passed.end() - passes, passed.end(), [=](const Sim_Pass& pass) {
            return std::any_of(pass.feeds.begin(), pass.feeds.end(),
                               [=](const Sim_Feed& feed) { return feed.name == weaver; });
        })) << weaver;
    change("two_backs", "woven", 0);
}

// The guides that cast on stand right of the old articles when the weaving ones come to the new ones.
TEST_F(WovenArticles, move_to_the_left) { move({60}); }

// The guide that casts on waits behind two others while the old articles get an edge for the weaving.
TEST_F(WovenArticles, move_while_guides_wait_far_apart) {
    YG_All.Selvedge_Next = 20;
    move({25});
}

// At the end of the bed the right weaving guide has no room and goes to its trap. The left one waits between the
// articles, where the right one must pass.
TEST_F(WovenArticles, begin_beside_the_right_traps) {
    Press_Off_Set_Bounds(0, 0, 0);
    load("two_backs");
    Sample.Offset_Center = -168;
    knit_Loaded(1);
    ASSERT_TRUE(wait(is_Idle, 600));
    run(RUN_AUTOSTART_7);
    Sample.Data[0].Article1_Right += 100;
    PressOn.SampleBased = 1;
    run(RUN_PRESSON);
    run(RUN_AUTOSTART_7);
    EXPECT_EQ("11..170 211..270", sim_Fabric());
}

// The weaving guides have moved between the articles before the first press-off, and stay there.
TEST_F(WovenArticles, are_pressed_off_after_they_were_spared) {
    knit("two_backs");
    ASSERT_TRUE(wait(is_Idle, 600));
    for (const u8 mode : {1, 2}) {
        PressOff.SampleBased = mode;
        run(RUN_PRESSOFF);
    }
    EXPECT_EQ("", sim_Fabric());
}

// The last guides of both sides share a rail, though their numbers differ.
TEST(PressOnGuides, one_guide_of_each_track_is_taken) {
    ASSERT_EQ(0, change_Machine("solenoid_guides"));
    ASSERT_EQ(0, init_Variables());
    ASSERT_EQ(0, init_Config());
    init_HMI_v0();
    ASSERT_EQ(0, init_Config_Master());
    EXPECT_EQ((std::vector<i32>{6, 3}), fit_Guides({6, 8, 3}, 3, true));
    EXPECT_EQ((std::vector<i32>{7, 2}), fit_Guides({7, 1, 2}, 3, true));
}
