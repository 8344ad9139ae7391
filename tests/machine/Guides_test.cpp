// Yarn guides in whole runs: each needle gets its yarn from the guide that the program names.
#include "carriage/Rack.h"
#include "comm/Component_Static.h"
#include "config/GuideLists.h"
#include "machine/Machine_Fixture.h"
#include "program/ParkPos.h"
#include "program/Placement.h"
#include "program/Save.h"
#include "records/Adapt.h"
#include "screens/InterfacesInternal.h"

class GuideRuns : public Machine {
  protected:
    static i32 place(i32 guide) { return sim_Motor(YG[guide].Mot.ID_St); }

    // When the carriage sets off, each guide stands where the pass was calculated from.
    void check_Start(const T_CmdStruct& pass) {
        starts++;
        if (pass.YG_Pos_StartOfPass[1] == -32768) return; // no guide moves
        for (i32 i = 1; i <= YG_All.Nb; i++)
            EXPECT_NEAR(pass.YG_Pos_StartOfPass[i], place(i), 2)
                << "guide " << YG[i].Name << " before pass " << pass.PassNum;
    }
    // While a system knits, its guide goes along behind it.
    void check_Feeding(const T_CmdStruct& pass) {
        const i32 count = sim_Carriage();
        for (i32 s = 0; s < System.Nb; s++) {
            for (i32 k = 0; k < pass.S[s].YG_Nb; k++) {
                const i32 guide = pass.S[s].YG_List[k].YG;
                const T_YG& yg = pass.YG_Copy[guide];
                const i32 there = count - pos_synch_YG_Mot(yg, s, pass.Dir);
                if (there <= yg.Pos_Sync_First || there >= yg.Pos_Sync_Last) continue;
                fed[guide]++;
                EXPECT_NEAR(there, place(guide), 2)
                    << "guide " << YG[guide].Name << " in pass " << pass.PassNum;
            }
        }
    }
    // Looks every millisecond of machine time.
    bool watch(const std::function<bool()>& isSo, i64 seconds) {
        i32 buffer = CmdManage.READ_CurrentIndex;
        u32 before = running_Pass().PassNum;
        bool inserted = false; // a pass that is not in the program
        for (const i64 end = clock_ms() + seconds * 1000; !isSo() && !HasFailure();) {
            if (clock_ms() > end) return false;
            serve_Questions();
            sleep_ms(1);
            if (McState.CarMvt != CAR_MVT_MOVING || CmdManage.READ_CurrentIndex < 0) continue;
            const T_CmdStruct& pass = running_Pass();
            if (CmdManage.READ_CurrentIndex != buffer) {
                check_Start(pass);
                inserted = pass.PassNum == before;
            }
            if (!inserted) check_Feeding(pass);
            buffer = CmdManage.READ_CurrentIndex;
            before = pass.PassNum;
        }
        return !HasFailure();
    }
    // A supply failure, then the machine is switched off: at the next start the motors have lost their places.
    // Returns the motor of a guide that the program does not use, and that was pushed meanwhile.
    static std::string switch_Off() {
        const auto motor = [](i32 guide) { return std::string(get_Component_Name(YG[guide].Mot.ID_St)); };
        i32 idle = 1;
        while (Sample.Data[0].YG[idle].Used || YG[idle].Linked) idle++;
        sim_Panel("push " + motor(idle) + " 38");
        sim_Panel("supply fault");
        EXPECT_TRUE(wait(is_Idle, 60));
        EXPECT_EQ(1, get_SavedPanel_State());
        for (i32 i = 1; i <= YG_All.Nb; i++)
            EXPECT_NEAR(Work.Saved_YG_End[i].Pos_Stop, place(i), 2) << YG[i].Name;
        sim_Panel("supply ok");
        pause(1000);
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            sim_Panel("push " + motor(i) + " 0");
            YG[i].Mot.State = 0;
        }
        YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0;
        return motor(idle);
    }
    i32 starts = 0, fed[YG_MAX] = {};
};

struct T_SampleRun {
    const char *Machine, *Program;
};
void PrintTo(const T_SampleRun& sample, std::ostream* out) {
    *out << sample.Machine << ' ' << sample.Program;
}

using Samples = OnMachine<T_SampleRun, GuideRuns>;

// Whole programs. The simulated machine also notices needles without yarn, or with that of another guide.
TEST_P(Samples, guides_feed_every_needle) {
    knit(GetParam().Program);
    EXPECT_EQ(1, YG_Type_Check());
    if (!YG_All.With_Motor) {
        EXPECT_TRUE(wait(is_Idle, 600));
    } else {
        EXPECT_TRUE(watch(is_Idle, 600));
        EXPECT_GE(starts, Work.Nb_Pass - 2);
        for (i32 i = 1; i <= YG_All.Nb; i++) { // cam guides go along
            const i32 guide = is_YG_type_cam(YG[i].Type) ? YG[i].Linked : i;
            EXPECT_EQ(Sample.Data[0].YG[guide].Used != 0, fed[i] > 100) << i;
        }
    }
    EXPECT_EQ(1, Work.Pieces_Done);
}
INSTANTIATE_TEST_SUITE_P(
    All, Samples,
    testing::Values(T_SampleRun{"", "jersey"}, T_SampleRun{"", "intarsia"}, T_SampleRun{"", "rib"},
                    T_SampleRun{"", "sleeve"}, T_SampleRun{"", "sampler"}, T_SampleRun{"", "two_fronts"},
                    T_SampleRun{"", "comb"}, T_SampleRun{"", "transfer"},
                    T_SampleRun{"three_systems", "jersey"}, T_SampleRun{"three_systems", "transfer"},
                    T_SampleRun{"solenoid_guides", "jersey"}, T_SampleRun{"solenoid_guides", "transfer"},
                    T_SampleRun{"three_systems", "rib"}, T_SampleRun{"solenoid_guides", "rib"},
                    T_SampleRun{"", "stripes"}, T_SampleRun{"three_systems", "stripes"},
                    T_SampleRun{"solenoid_guides", "stripes"}, T_SampleRun{"weaving_guides", "woven"},
                    T_SampleRun{"weaving_guides", "stripes"}, T_SampleRun{"older_weaving", "woven"},
                    T_SampleRun{"older_weaving", "stripes"}, T_SampleRun{"popup_guides", "popup"},
                    T_SampleRun{"popup_guides", "stripes"}, T_SampleRun{"few_guides", "intarsia"},
                    T_SampleRun{"own_tracks", "stripes"}));

// A trial run without yarn: the operator has agreed that the program's guides stay where they are.
TEST_F(GuideRuns, a_program_runs_with_all_guides_out_of_service) {
    may_Notice = "stitches without yarn|lost their loops";
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Enabled = 0;
    knit("jersey");
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// Going on with such a run after a power failure, with the guides in service again, drove them against their stops.
TEST_F(GuideRuns, a_run_with_all_guides_out_of_service_is_not_saved) {
    may_Notice = "stitches without yarn|lost their loops";
    set_RunBattery_With(1);
    ALIM_FAULT_Ctrl = 1;
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Enabled = 0;
    knit("jersey");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 20; }, 100));
    sim_Panel("supply fault");
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(0, get_SavedPanel_State());
}

// The last needles are cut out, so guides stop earlier. A cam guide stays beside the guide that it carries.
using CutNeedles = Samples;
TEST_P(CutNeedles, move_cam_guides_too) {
    load(GetParam().Program);
    Sample.Cut_Start_1 = 71;
    Sample.Cut_Length_1 = 30;
    knit_Loaded(1);
    EXPECT_TRUE(watch(is_Idle, 600));
}
INSTANTIATE_TEST_SUITE_P(All, CutNeedles, testing::Values(T_SampleRun{"older_weaving", "stripes"}));

// The carriage is stopped anywhere, and a guide is pushed by hand: it returns to its place before the run goes on.
using Interrupted = Samples;
TEST_P(Interrupted, guides_pushed_in_a_stopped_row_feed_on) {
    may_Notice = "guide 3R moves without its cam guide"; // the operator pushes it alone
    knit(GetParam().Program);
    for (i32 moment : {100, 500, 900, 1300}) {
        SCOPED_TRACE(moment);
        const i32 pass = Work.Nb_Pass;
        ASSERT_TRUE(watch([=] { return Work.Nb_Pass > pass + 1; }, 100));
        pause(moment);
        sim_Panel("press AUTO");
        pause(4000);
        sim_Panel("release AUTO");
        sim_Panel("push YG3_MOT 300");
        press_Auto();
    }
    EXPECT_TRUE(watch(is_Idle, 600));
}

// It fails on its way to the start of a pass.
TEST_F(GuideRuns, a_guide_that_does_not_arrive_is_named_and_sent_again) {
    knit("intarsia");
    ASSERT_TRUE(watch([] { return Work.Nb_Pass > 20; }, 100));
    sim_Panel("fail YG12_MOT 128 2 12");
    for (i32 i = 0; i < 2; i++) {
        ASSERT_TRUE(wait([] { return get_Nb_Alarms_Display() > 0; }, 60));
        EXPECT_TRUE(wait([] { return McState.CarMode == CAR_MODE_STOP; }, 5));
        EXPECT_NE(std::string::npos, log().find("YG12_MOT"));
        reset_AlarmConfirmation();
        sim_Panel("hold 2 MAN AUTO");
        pause(3000);
    }
    EXPECT_TRUE(watch(is_Idle, 600));
}

// One doesn't arrive at its trap, another one refuses to go there.
TEST_F(Machine, guides_that_fail_in_different_ways_are_all_named) {
    ASSERT_EQ(0, init_YarnGuides_All(4));
    sim_Panel("fail YG3_MOT 128 1 12");
    sim_Panel("fail YG12_MOT 2 9 12");
    EXPECT_EQ(-1, init_YarnGuides_All(1));
    EXPECT_STREQ(" 3R 4L", Screen.Alarm.Text2);
    EXPECT_EQ(u32{ALARM_GUIDE_MOTOR}, Screen.Alarm.Number);
    clear_Alarm();
    EXPECT_STREQ("", Screen.Alarm.Text2); // not below the next alarm
}

// Sent again on its way, the move would count as done too early. Sent again when it has arrived, it is answered.
TEST_F(Machine, a_slow_guide_has_arrived_when_its_move_counts_as_done) {
    const i32 guide = YG_All.Nb;
    const u16 motor = YG[guide].Mot.ID_St;
    ASSERT_EQ(0, Mot_Autophasing_Static(motor));
    for (const i32 needle : {1, +Mc.NbNeedles, 1}) {
        EXPECT_EQ(0, move_Mot_Static_2(motor, needle_Pos(needle), 20, YG_MOT_RAMP, 0, guide));
        EXPECT_NEAR(needle_Pos(needle), sim_Motor(motor), 2);
        sim_Panel(std::string("answer ") + get_Component_Name(motor) + " lost");
    }
}

// The answers to the move, to the question where the guide is, and to the same question once more.
TEST_F(Machine, a_guide_arrives_although_three_answers_in_a_row_are_lost) {
    const i32 guide = YG_All.Nb;
    const u16 motor = YG[guide].Mot.ID_St;
    ASSERT_EQ(0, Mot_Autophasing_Static(motor));
    sim_Panel(std::string("answer ") + get_Component_Name(motor) + " lost 3");
    EXPECT_EQ(0, move_Mot_Static_2(motor, needle_Pos(20), 200, YG_MOT_RAMP, 0, guide));
}

// The answer to its move is lost, and the guide creeps on for ever.
TEST_F(GuideRuns, a_guide_that_never_comes_to_rest_ends_in_an_alarm) {
    knit("intarsia");
    ASSERT_TRUE(watch([] { return Work.Nb_Pass > 20; }, 100));
    sim_Panel("answer YG12_MOT lost");
    const auto waits = [] { return McState.Reversal == WaitEvent2Accel && !is_Car_Moving(); };
    ASSERT_TRUE(wait([=] { return waits() && sim_Panel("state").find("fault: ") == std::string::npos; }, 60));
    const auto alarm = [] {
        sim_Panel("push YG12_MOT 5");
        pause(100);
        return get_Nb_Alarms_Display() > 0;
    };
    EXPECT_TRUE(wait(alarm, 40));
    EXPECT_EQ(WaitEvent2Accel, McState.Reversal);
}

// The carriage is stopped at the end of a row, while guides go to their places for the next one.
TEST_F(GuideRuns, a_piece_stopped_between_rows_goes_on_when_the_answers_of_guides_are_lost) {
    knit("intarsia");
    ASSERT_TRUE(watch([] { return Work.Nb_Pass > 20 && McState.Reversal == WaitExtend; }, 100));
    for (const char* motor : {"YG2_MOT", "YG3_MOT", "YG12_MOT", "YG13_MOT"})
        sim_Panel(std::string("answer ") + motor + " lost");
    ASSERT_TRUE(wait([] { return McState.Reversal == WaitEvent2Accel; }, 5));
    stop_Row();
    pause(12000);
    EXPECT_EQ(0, get_Nb_Alarms_Display());
    press_Auto();
    EXPECT_TRUE(watch(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// At a second stop the board refuses to save the guide's place: it must not return to that of the first stop.
TEST_F(GuideRuns, a_guide_whose_place_was_not_saved_stays_where_it_is) {
    knit("jersey");
    for (const char* fault : {"mend", "fail YG3_MOT 5 2 20"}) {
        const i32 pass = Work.Nb_Pass;
        ASSERT_TRUE(watch([=] { return Work.Nb_Pass > pass + 8; }, 100));
        pause(200); // in the row
        sim_Panel(fault);
        stop_Row();
        pause(4000);
        press_Auto();
    }
    EXPECT_TRUE(watch(is_Idle, 600));
}

// The supply fails in the middle of a pass, and the machine starts again.
TEST_P(Interrupted, guides_return_to_their_places_after_a_supply_failure) {
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(1);
    knit(GetParam().Program);
    const i32 passes = Sample.Data[0].ModParam.NbPass;
    ASSERT_TRUE(watch([] { return Work.Nb_Pass > 20; }, 100));
    switch_Off();
    start(RUN_KNIT);
    pause(1000);
    for (i32 i = 1; i <= YG_All.Nb; i++) // they stay saved for another power cut
        EXPECT_NEAR(Work.Saved_YG_End[i].Pos_Stop, place(i), 2) << YG[i].Name;
    press_Auto();
    EXPECT_TRUE(watch(is_Idle, 600));
    EXPECT_EQ(passes, Sample.Data[0].ModParam.NbPass) << "passes of the whole piece";
}
INSTANTIATE_TEST_SUITE_P(All, Interrupted,
                         testing::Values(T_SampleRun{"", "jersey"}, T_SampleRun{"", "intarsia"},
                                         T_SampleRun{"weaving_guides", "woven"},
                                         T_SampleRun{"older_weaving", "stripes"},
                                         T_SampleRun{"popup_guides", "popup"}));

// The operator tries again. Fabric hangs on both beds.
TEST_F(GuideRuns, the_racking_stays_while_a_guide_fails_to_return) {
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(1);
    knit("rib");
    ASSERT_TRUE(watch([] { return Work.Nb_Pass > 20 && Racking.Pos == 104; }, 100));
    sim_Panel("fail " + switch_Off() + " 128 1 12");
    EXPECT_EQ(KEY_ROOT, work_Run_Start(RUN_KNIT));
    EXPECT_EQ(0, init_Rack(nullptr));
    EXPECT_EQ(104, Racking.Pos);
    start(RUN_KNIT);
    press_Auto();
    EXPECT_TRUE(watch(is_Idle, 600));
}

// The supply fails, and the operator stops the run in a pass that only takes a guide to its trap.
TEST_F(GuideRuns, a_piece_stopped_on_battery_on_the_way_to_a_trap_goes_on) {
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(1);
    knit("stripes");
    ASSERT_TRUE(wait([] { return McState.DirMask && running_Pass().Trap_Steps[1]; }, 100));
    sim_Panel("supply fault");
    pause(100);
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    EXPECT_EQ(1, get_SavedPanel_State());
    sim_Panel("supply ok");
    pause(1000);
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 400));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// After a restart only the saved panel knows where solenoid guides were left.
using LeftGuides = Samples;
TEST_P(LeftGuides, are_known_from_the_saved_panel) {
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(1);
    knit(GetParam().Program);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 10; }, 100));
    sim_Panel("supply fault");
    ASSERT_TRUE(wait(is_Idle, 60));
    i32 left = 0;
    std::vector<i32> places;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        left += is_At_Stop(YG[i]);
        places.push_back(is_At_Stop(YG[i]) ? YG[i].Pos_EndOfWork.load() : 0);
        YG[i].State = YG_UNKNOWN; // as after the next start
        YG[i].Pos_EndOfWork = 0;
    }
    EXPECT_LT(0, left);
    init_Variables_BatteryRun();
    for (i32 i = 1; i <= YG_All.Nb; i++)
        EXPECT_EQ(places[static_cast<size_t>(i - 1)], is_At_Stop(YG[i]) ? YG[i].Pos_EndOfWork.load() : 0)
            << YG[i].Name;
}
INSTANTIATE_TEST_SUITE_P(All, LeftGuides, testing::Values(T_SampleRun{"solenoid_guides", "stripes"}));

// After a power cut the places of the guides are unknown: a guide goes home together with its cam guide.
class Carried : public Samples {
  protected:
    static i32 look(u32) {
        farthest = std::max<i32>(farthest, std::abs(place(3) - place(4)));
        start_Delay(next_Look, 50, look);
        return 0;
    }
    static inline Atomic<i32> farthest;
    static inline T_DelaySlot next_Look = -1;
};
TEST_P(Carried, guides_find_home_with_their_cam_guides) {
    knit(GetParam().Program);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 60; }, 200));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    const i32 from = place(3);
    YG_All.Mot_Init_Flags[0] = 0;
    look(0);
    EXPECT_EQ(0, init_YarnGuides_All(0));
    cancel_Delay(next_Look);
    EXPECT_LT(farthest, std::abs(place(3) - from) / 4);

    // Also on the way back to the fabric for the next run, when other guides go there too.
    const i32 home = place(3);
    YG_All.Mot.State.Process = YG_MOT_READY;
    for (i32 guide : {2, 3}) YG[guide].Pos_EndOfWork = needle_Pos(250);
    farthest = 0;
    look(0);
    EXPECT_EQ(0, save_restore_pos_YG_Mot_All_Static(1));
    cancel_Delay(next_Look);
    EXPECT_NEAR(needle_Pos(250), place(3), 2);
    EXPECT_LT(farthest, std::abs(place(3) - home) / 4);
}
INSTANTIATE_TEST_SUITE_P(All, Carried,
                         testing::Values(T_SampleRun{"weaving_guides", "woven"},
                                         T_SampleRun{"popup_guides", "popup"}));

// Each would be in the other's way: they are sent in the right order.
TEST_F(GuideRuns, guides_of_one_track_make_way_for_each_other) {
    knit("jersey");
    ASSERT_TRUE(wait(is_Idle, 600));
    ASSERT_EQ(0, init_YarnGuides_All(1)); // to their traps
    const i32 right = 3, left = YG[right].SameTrack;
    ASSERT_NE(0, left);
    for (const i32 needle : {100, 250, 100}) {
        YG_All.Mot.State.Process = YG_MOT_READY; // as a run leaves it
        YG[right].Pos_EndOfWork = needle_Pos(needle);
        YG[left].Pos_EndOfWork = needle_Pos(needle + 100);
        EXPECT_EQ(0, save_restore_pos_YG_Mot_All_Static(1));
        EXPECT_NEAR(needle_Pos(needle), place(right), 2);
        EXPECT_NEAR(needle_Pos(needle + 100), place(left), 2);
    }
}

// Guides 1R and 1L share a track, and the outputs of the carriage.
class SharedOutputs : public Machine {
    void SetUp() override {
        ASSERT_EQ(0, change_Machine("solenoid_guides"));
        Machine::SetUp();
    }
};

// One guide knits up to the last needles of the bed, beside which the other one waits.
TEST_F(SharedOutputs, take_one_guide_along_and_leave_the_other_in_its_trap) {
    PressOn.SampleBased = 0;
    PressOn.YG_Nb = 1;
    for (const i32 guide : {1, 7}) {
        PressOn.YG_List[0] = guide;
        PressOn.FirstNeedle = guide == 1 ? 200 : 1;
        PressOn.LastNeedle = guide == 1 ? Mc.NbNeedles : 300;
        start_Menu(RUN_PRESSON);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 600));
        work_Run_End(RUN_PRESSON);
    }
}

// It waits where the other one of its track casts on or turns. The operator is asked, with or without a program.
TEST_F(SharedOutputs, a_guide_that_would_be_in_the_way_is_moved_first) {
    PressOn.SampleBased = PressOn.FinishOnTrap = 0;
    PressOn.YG_Nb = 1;
    PressOn.LastNeedle = 358;
    Sample.Cut_Start_1 = 200; // only for loaded programs, not for a press-on
    Sample.Cut_Length_1 = 150;
    for (const i32 guide : {1, 7, 1}) {
        PressOn.YG_List[0] = guide;
        PressOn.FirstNeedle = guide == 1 ? 259 : 230;
        start_Menu(RUN_PRESSON);
        press_Auto();
        ASSERT_TRUE(wait(is_Idle, 600));
        work_Run_End(RUN_PRESSON);
    }
    Sample.Cut_Start_1 = Sample.Cut_Length_1 = 0;
    knit("stripes");
    EXPECT_TRUE(wait(is_Idle, 600));
}

// Guide 2L waits beside the fabric, where its partner 6R turns before the program needs 2L.
TEST_F(SharedOutputs, a_guide_waits_in_its_trap_until_its_partner_has_knitted) {
    load("shared_track");
    PressOn.SampleBased = 1;
    PressOn.FinishOnTrap = 0;
    PressOn.YG_Nb = 1;
    PressOn.YG_List[0] = 8;
    start_Menu(RUN_PRESSON);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600));
    work_Run_End(RUN_PRESSON);
    knit_Loaded(1);
    EXPECT_TRUE(wait(is_Idle, 600));
}

// A run ends in the middle of a row. The load-up of the next program would hit the guide.
TEST_F(SharedOutputs, a_guide_left_over_the_needles_is_moved_aside) {
    knit("rib");
    const auto in_the_Middle = [] {
        const i32 needle = sim_Carriage() / Cnt.Per_Needle - Cnt.Offset / Cnt.Per_Needle;
        return Work.Nb_Pass > 10 && needle > 340 && needle < 370;
    };
    ASSERT_TRUE(wait(in_the_Middle, 100));
    sim_Panel("press STOP");
    ASSERT_TRUE(wait(stands, 10));
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
    sim_Panel("release STOP");
    close_DEZ_File(0);
    knit("jersey");
    EXPECT_TRUE(wait(is_Idle, 600));
}

// Guide 5 knits later. The program also names a place where it would begin if it had a motor.
TEST_F(SharedOutputs, guides_stay_until_the_carriage_takes_them) {
    YG[5].State = YG_STOP_R;
    YG[5].Pos_EndOfWork = needle_Pos(250);
    knit("left_behind");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 5; }, 100));
    EXPECT_EQ(needle_Pos(250), YG[5].Pos_EndOfWork);
    EXPECT_TRUE(wait(is_Idle, 600));
}

// The program leaves a guide at the left, where the next piece cannot start: the run ends after the first piece.
TEST_F(SharedOutputs, a_guide_left_behind_ends_the_run) {
    knit("left_behind", 2);
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
    start(RUN_KNIT);
    press_Auto();
    ASSERT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(2, Work.Pieces_Done);
}

// The record of the fabric then also covers needles of later rows. The run ends between two looks of the simulated
// machine, which come every second.
TEST_F(SharedOutputs, a_piece_that_gets_wider_is_given_up) {
    knit("left_behind");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8; }, 100));
    stop_Row();
    pause(1010 - clock_ms() % 1000);
    ctrl_Run_Stop();
    ASSERT_TRUE(wait(is_Idle, 60));
}

// Guide 5 stands beside the first rows. Where it knits, the fabric is wider: the operator is asked to push it aside.
TEST_F(SharedOutputs, a_guide_must_not_stand_where_it_will_knit) {
    load("left_behind");
    ASSERT_EQ(0, calc_Sample_Offset());
    const i32 needle = Sample.Data[0].Bed_Offset + 6; // the first row begins at 11, the last one at 1
    sim_Panel("guide " + std::string(YG[5].Name) + ' ' + std::to_string(needle));
    YG[5].State = YG_STOP_R;
    YG[5].Pos_EndOfWork = needle_Pos(needle);
    knit_Loaded(1);
    EXPECT_TRUE(wait(is_Idle, 600));
}

// The machine is switched off after a supply failure.
TEST_F(SharedOutputs, the_places_of_guides_come_from_the_saved_panel) {
    ALIM_FAULT_Ctrl = 1;
    set_RunBattery_With(1);
    knit("stripes");
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 13; }, 100));
    sim_Panel("supply fault");
    ASSERT_TRUE(wait(is_Idle, 60));
    ASSERT_EQ(1, get_SavedPanel_State());
    sim_Panel("supply ok");
    pause(1000);
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].State = YG_UNKNOWN;
        YG[i].Pos_EndOfPass = YG[i].Pos_EndOfWork = 0;
    }
    start(RUN_KNIT);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 600));
}

TEST_F(GuideRuns, without_guides_in_service_a_press_off_runs_and_what_needs_them_is_refused) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    u8 all[YG_MAX] = {};
    for (i32 i = 1; i <= YG_All.Nb; i++) all[i] = 1, YG[i].Enabled = 0;
    YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0; // as the settings page does
    update_adapt_presson_ygs(all, true);
    sim_Panel("operator on");
    for (const u32 mode : {RUN_KNIT, RUN_PRESSON}) EXPECT_EQ(KEY_ROOT, work_Run_Start(mode)) << mode;
    start_Menu(RUN_PRESSOFF);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 200));
}

static void take_Off(i32 last, i32 except = 0) { // guides 1 to `last`, as the settings page does
    std::vector<i32> off;
    u8 set[YG_MAX] = {};
    for (i32 i = 1; i <= last; i++)
        if (i != except) set[i] = 1, off.push_back(i);
    store_Guides(PressOn.YG_Off_List, PressOn.YG_Off_Nb, off);
    update_adapt_presson_ygs(set, true);
}

// Left guides that the next panel doesn't use can't knit the transition to it.
TEST_F(GuideRuns, a_batch_ends_before_its_transition_when_all_right_guides_are_switched_off_in_a_row) {
    may_Notice = KNITTED_OFF;
    load_Batch("pullover");
    knit_Loaded(1);
    ASSERT_TRUE(wait([] { return Work.Nb_Pass > 8 && sim_Carriage_Speed() > 50; }, 60));
    stop_Row();
    take_Off(YG_All.Nb_R);
    press_Auto();
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(0, Work.Pieces_Done);
    work_Run_End(RUN_KNIT);
    take_Off(0); // now the batch goes on with its second panel
    knit_Loaded(1);
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

TEST_F(GuideRuns, a_left_guide_knits_the_transition_between_its_panels_when_all_others_are_switched_off) {
    may_Notice = KNITTED_OFF;
    load_Batch("vest");
    take_Off(YG_All.Nb, 12);
    knit_Loaded(1);
    EXPECT_TRUE(wait(is_Idle, 600));
    EXPECT_EQ(1, Work.Pieces_Done);
}

// The batch names guide 1 for its transitions. It is out of service when the batch is loaded: another one knits them
// until it is in service again.
TEST_F(GuideRuns, a_transition_guide_out_of_service_is_replaced_until_it_is_back) {
    may_Notice = KNITTED_OFF;
    YG[1].Enabled = 0;
    load_Batch("waistcoat");
    for (const i32 guide : {5, 1}) { // 5R knits the first panel, so it has yarn
        EXPECT_EQ(guide, adapt_YG(0));
        knit_Loaded(1);
        ASSERT_TRUE(wait([] { return Package.Synth_Panel && Work.Nb_Pass > 3; }, 600));
        EXPECT_FALSE(Adapt.Free_YGs[guide]);
        ASSERT_TRUE(wait([] { return !Package.Synth_Panel; }, 600));
        EXPECT_EQ(range(229, 388), sim_Fabric());
        ASSERT_TRUE(wait(is_Idle, 600));
        YG[1].Enabled = 1;
        YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0; // as the settings page does
    }
}
