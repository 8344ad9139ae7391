// Panels of a batch, and the generated programs before, between and after them (calculation thread).
#include "exec/Panels.h"
#include "Clock.h"
#include "Log.h"
#include "carriage/BatteryRun.h"
#include "carriage/CarriageState.h"
#include "carriage/GuideStates.h"
#include "carriage/PieceClock.h"
#include "carriage/Rack.h"
#include "carriage/Restart.h"
#include "config/Vocabulary.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Stitch.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/EndOfWork.h"
#include "exec/Executer.h"
#include "exec/Hanging.h"
#include "exec/Knit.h"
#include "exec/batch/Batch.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/Sequences.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "network/Network.h"
#include "program/Cut.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "program/Placement.h"
#include "program/Writer.h"
#include "records/Adapt.h"
#include "records/Bus.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include <algorithm>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

// Without motors only a guide at a stop has a known place: any other is fetched like one in its trap.
static bool is_In_Trap(const T_YG& guide) {
    const T_End end = end_Of(side_Of(guide));
    return YG_All.With_Motor ? is_Past(end.Side, guide.Pos_EndOfWork, end.trap_Limit()) : !is_At_Stop(guide);
}

// Updates Adapt.Free_YGs, the guides that are in their traps: those that the old panel has used stand at the fabric
// now, except the ones that it sends back. All others are where they were. all_In_Traps: they were in their traps.
static void note_Free_Guides(bool all_In_Traps) {
    if (all_In_Traps) std::fill(std::begin(Adapt.Free_YGs), std::end(Adapt.Free_YGs), u8(1));
    for (i32 i = 0; i < YG_MAX; i++)
        if (Adapt.Old_Panel.YG_Used[i] && !Adapt.Old_Panel.YG_List2[i]) Adapt.Free_YGs[i] = 0;
}

// The same after the first panel of a run. Guides that the transitions move may still stand where the run before has
// left them: they are not in their traps, and the transition takes them aside.
static void note_First_Guides() {
    note_Free_Guides(true);
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (Adapt.Park_Pos[i] != -1 && !is_In_Trap(YG[i])) Adapt.Free_YGs[i] = 0;
}

// The same from the present positions, after an automatic start, which may have moved any guide.
static void find_Free_Guides() {
    for (i32 i = 1; i <= YG_All.Nb; i++) Adapt.Free_YGs[i] = is_In_Trap(YG[i]);
}

static bool stopped() { return (Work.Stop & STOP_NOW) || !Work.RunCalc || !McState.Run; }

// Every device again in its known state before the panel. False when the run must stop.
static bool init_Between_Panels() {
    const auto fails = [](i32 status) {
        if (status) confirm_Alarm();
        return status != 0;
    };
    if (fails(init_Rack(nullptr)) || init_Stitch_All(1, McState.Sec_McInit_Control) ||
        fails(init_LoadUp_All())) {
        Work.Stop.fetch_or(STOP_NOW);
        return false;
    }
    cmd_YF_Calibrate_Static(YARN_FEEDER_1, boards_of(YARN_FEEDER_1));
    sleep_ms(550);
    return true;
}

// The new panel is knitted.
static void end_Panel() {
    Adapt.Old_Panel = Adapt.New_Panel;
    Adapt.Old_Valid ? note_Free_Guides(false) : note_First_Guides();
    Adapt.Old_Valid = 1;
}

i32 Manage_Panel(i16 oldPanel, i16 newPanel) {
    if (stopped()) return -1;
    reset_Pass_Ring();
    if (McState.Sec_McInit && !Work.First_Run && !init_Between_Panels()) return -1;
    init_TkDw_Up_Sec();
    pSelSet = Sample.Data[Sample.Current].Sel.Set;
    FnCalc = calc_Knit;
    const i32 result = manage_Calculation(oldPanel, newPanel);
    ctrl_EndOfWork();
    end_Panel();
    return !stopped() && result == 0 ? 0 : -1;
}

// ---- What is knitted next

// Two articles, before or after, take an automatic start from panel to panel. Beside older fabric they are recorded as
// one range: the old panel tells that there are two.
static bool is_Start_Needed(i16 oldPanel) {
    return is_Sample_MultiArticle(Sample.Current) || is_PressOff_Bounds_MultiArticle() ||
           (oldPanel > 0 && is_Sample_MultiArticle(oldPanel));
}

// Writes the program that leads to the panel into the work area. 1 written, 0 nothing to do, -1 the panel
// cannot be knitted.
static i32 generate_Transition(i32 transition, i16 oldPanel, i16 newPanel, u8* abort) {
    init_Adaptation_Struct();
    *abort = 0;
    const auto written = [&](i32 result) { return !*abort && result && NbDEZSequences() > 0; };
    switch (transition) {
    case TRANSITION_PANELS:
        if (!is_Start_Needed(oldPanel)) return written(Create_Adaptation(oldPanel, newPanel, abort));
        if (!written(AutoStart(RUN_ARTICLES, abort))) break;
        Adapt.New_Slot = newPanel;
        set_FloatParam_Adapt();
        note_Free_Guides(true);
        return 1;
    case TRANSITION_START: {
        const bool done = written(AutoStart(RUN_AUTOSTART_7, abort));
        set_AutoStartB4Run_2B_Done(0);
        if (*abort) break;
        if (!done) {
            *abort = init_Rack(nullptr) || init_YarnGuides_All(2);
            find_Free_Guides();
            return 0;
        }
        Adapt.New_Slot = newPanel;
        set_FloatParam_PressOn();
        return 1;
    }
    case TRANSITION_END_PANEL: {
        const bool done = written(AutoStart(RUN_AUTOSTART_5, abort));
        if (*abort) break;
        McState.AutoStartEndPanel_2B_Done = 0;
        McState.AutoStartEndPanel_Done = 1; // set before the end panel is knitted
        if (!done) {
            if (NC_Production_Enabled()) NC_set_PanelDone_2_NbFiles();
            return -1;
        }
        if (YG_All.With_Motor) save_restore_pos_YG_Mot_All_Static(1);
        Adapt.New_Slot = newPanel;
        set_FloatParam_PressOn();
        return 1;
    }
    }
    return 0;
}

// The written program becomes the loaded one, in the slot behind the panels.
static bool load_Transition() {
    const T_AdaptPanel panel = Adapt.New_Panel; // loading a program overwrites it
    if (Package.Batch) NC_Set_Filename(Package.FileName, Package.Panel[Package.Current].ModName);
    NC_Set_State(3);
    const i32 status = load_Generated([] {}); // its parameters are set already
    Sample.Data[Sample.Current].Bed_Offset = static_cast<u16>(Adapt.Needle_Offset);
    Adapt.New_Panel = panel;
    return status == 0;
}

// Weaving guides that a transition has left in the fabric although the panel doesn't use them: their cam guides swing
// every 16 rows, and they count as used.
static void keep_Weaving_Guides() {
    if (!Adapt.Old_Valid) return;
    T_SampleYG* program = Sample.Data[Sample.Current].YG;
    T_Weaving_YG_List list;
    const i32 nb = nb_YG_Weaving_to_Manage(&list, 5, 3);
    for (i32 i = 1; i <= nb; i++) {
        const i32 yg = list.YG[i];
        my_assert((yg >= 1) && (yg <= YG_All.Nb));
        const i32 linked = YG[yg].Linked;
        if (program[yg].Used || !YG_All.With_Motor || YG[yg].Type != GUIDE_WEAVING || !linked) continue;
        for (i32 guide : {yg, linked}) {
            YG[guide].Mot.Release = 1;
            YG[guide].Mot.Release_Rows = 16;
            YG[guide].Mot.Release_Row = 0;
            program[guide].Used = 1;
            program[guide].Req_Type = static_cast<u32>(YG[guide].Type);
        }
    }
}

static bool load_Panel() {
    Package.Panel[Package.Current].Start_Time =
        clock_Time() - (Work.SavedPanel_State ? +Work.Panel_Begun : 0);
    begin_PanelClock(); // the piece's clock was started before
    if (!Reload_Panel(Sample.Current)) return false;
    set_YG_PlatingWeawed_Offset_Cste_YarnFeeding(); // another panel may plate with other guides
    if (Package.Batch) NC_Set_Filename(Package.FileName, Package.Panel[Package.Current].ModName);
    NC_Set_State(2);
    keep_Weaving_Guides();
    return true;
}

// Converts the needles of a panel to those that are knitted, without the ones that are cut out.
static void cut_Panel(T_AdaptPanel* panel) {
    for (i32* bounds : {panel->Article_Bounds, panel->Jersey_Bounds, panel->Knit_Bounds})
        cut_Range(&bounds[0], &bounds[1]);
    for (i32 i = 1; i <= panel->Nb_Zones; i++) cut_Range(&panel->Zone[i].From, &panel->Zone[i].To);
}

// Describes the panel of the current slot in Adapt.New_Panel.
static void describe_Panel(i16 panel) {
    Adapt.New_Panel = Adapt.Slot_Panel[panel];
    cut_Panel(&Adapt.New_Panel);
    Adapt.New_Panel.Bed_Offset = Sample.Data[Sample.Current].Bed_Offset;
    snprintf(Adapt.New_Panel.Name, sizeof Adapt.New_Panel.Name, "%s",
             Package.Batch ? Package.Panel[panel].ModName : Sample.Name);
}

// Tells the operator that the panel can't be read: its working copy is missing or damaged.
static void refuse_Panel() {
    get_Str_Confirmation((Adapt.New_Panel.Name + (": " + comment_Text(TXT_FILE_DAMAGED))).c_str(),
                         TXT_PRESS_OK, ASK_OK);
}

u8 Select_Panel(i32* transition, i16 oldPanel, i16 newPanel, u8* abort) {
    describe_Panel(newPanel);
    // It may have been put back into the batch after the run has begun.
    if ((!fits_Bed(newPanel) && calc_Sample_Offset()) ||
        !check_Racking(Sample.Data[newPanel].Racking, Adapt.New_Panel.Name)) {
        *abort = 1;
        return 0;
    }

    bool selected = false;
    if (*transition) {
        const i32 written = generate_Transition(*transition, oldPanel, newPanel, abort);
        if (*abort || written <= 0) free_Adaptation();
        if (*abort) return 0;
        if (written < 0) {
            if (*transition == TRANSITION_END_PANEL) *transition = TRANSITION_NONE;
            return 0;
        }
        if (!written) {
            *transition = TRANSITION_NONE;
        } else if (load_Transition()) {
            selected = true;
        } else {
            LOG_ERROR("Generated program damaged");
            restore_Program(newPanel);
            *abort = 1;
            return 0;
        }
    }
    if (!selected) {
        if (Package.Batch || !DEZ.Data || NC_Adaptation() || McState.AutoStartEndPanel_Done) {
            if (!load_Panel()) {
                refuse_Panel();
                *abort = 1;
                return 0;
            }
        } else {
            NC_Set_Filename(Sample.Name, "");
            NC_Set_State(2);
        }
    }
    init_YarnFeeder_4_Knitting();
    CmdManage.CALC_CurrentIndex = 0;
    if (*transition)
        disable_Runbattery();
    else
        enable_RunBattery();
    return 1;
}

void Wait_Adapt_to_Panel(i32 transition) {
    while ((Work.RunCalc || Work.Stop_Decel) && is_Parking()) sleep_ms(10);
    if (!Work.RunCalc) return; // stopped: ctrl_EndOfWork needs the pass as it is
    if (McState.CarMvt == CAR_MVT_INITIALIZED) wait_LastAnswers();
    if (!YG_All.With_Motor)
        settle_Guides(running_Pass(), PASS_PARKED); // as a reversal does after other passes
    if (transition == TRANSITION_START || transition == TRANSITION_END_PANEL) update_YG_Pos_EndofWork();
    if (transition == TRANSITION_START) find_Free_Guides();
    reset_Pass_Ring();
    Work.Stop_Decel = 0;
    park_AtEnd(false);
    seed_First_Buffer();
    Work.Stop.fetch_and(static_cast<u8>(~(STOP_REPEAT_INNER | STOP_REPEAT_OUTER)));
    if (get_Stop_And_Restart_Node_Absorbed()) set_Stop_And_Restart(0); // there is no piece to give up
}

// ---- Before the run of a batch

static void expect_Guide(i32 guide, i32 pos) { YG[guide].Pos_EndOfWork = YG[guide].Pos_Saved = i16(pos); }

// The guides that the current panel doesn't need wait where the transition has sent them, or in their traps.
static void expect_Waiting_Guides() {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const bool waits = !Adapt.Free_YGs[i] && Adapt.Park_Pos[i] != -1;
        expect_Guide(i, waits ? needle_Pos(Adapt.Park_Pos[i]) : YG[i].Mot.Pos.load());
    }
}

// Changes the records to what they will be when the current panel is knitted.
static void expect_Panel() {
    describe_Panel(Sample.Current);
    end_Panel();
    i32 first = 0, last = 0, first_2 = 0, last_2 = 0;
    calc_Bounds_MultiArticle_CurrentSample(&first, &last, &first_2, &last_2, Sample.Current);
    T_Fabric work{first, last};
    if (first_2) work = {first, last, first_2 - first, last_2 - first_2 - (last - first)};
    expect_Fabric(work);
    const T_SampleData& program = current_Sample();
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (program.YG[i].Used && !program.YG[i].Second)
            expect_Guide(i, needle_Pos(without_Cut(i16(program.YG[i].Last_Needle)) + program.Bed_Offset));
    Racking.Pos = McState.Sec_McInit ? 100 : program.Racking_End; // 100: initialised before the next panel
}

struct T_Obstacle {  // why a panel can't be knitted
    i32 Comment = 0; // 0 = it can
    i32 Racking = 100;
};
static T_Obstacle find_Obstacle(i32 racking) {
    return can_Rack(racking) ? T_Obstacle{} : T_Obstacle{TXT_LARGEST_RACKING, racking};
}

// Writes the program that would lead from the old panel to the current one.
static T_Obstacle try_Transition(i16 oldPanel) {
    describe_Panel(Sample.Current);
    init_Adaptation_Struct();
    T_Obstacle obstacle;
    if (is_Start_Needed(oldPanel)) {
        obstacle.Comment = find_Start_Obstacle();
        note_Free_Guides(true);
    } else {
        write_Adaptation(oldPanel, Sample.Current, &obstacle.Comment);
        expect_Waiting_Guides();
    }
    if (!obstacle.Comment) obstacle = find_Obstacle(farthest_Racking());
    free_Adaptation();
    return obstacle;
}

// Goes through the batch as the run will do it, without knitting, and ends at the first obstacle, with its panel as the
// current one. Changes the records.
static T_Obstacle rehearse_Batch() {
    Adapt.Old_Valid = 0;
    for (i32 i = 1; i <= YG_All.Nb; i++) expect_Guide(i, YG[i].Mot.Pos);
    i16 before = 0;
    // The third cycle is like the second one, and the third piece of a panel like its second one.
    for (i32 cycles = std::clamp<i32>(Work.Pieces_ToDo, 1, 2);;) {
        const i16 old = Sample.Current;
        T_Obstacle obstacle = find_Obstacle(current_Sample().Racking);
        if (obstacle.Comment) return obstacle;
        expect_Panel();
        Package.Panel[old].Current++;
        if (choose_Next_Panel() && --cycles == 0) return {};
        if (Adapt.Comb_Panel) continue; // there are no transitions
        if (old != Sample.Current || old != before) obstacle = try_Transition(old);
        before = old;
        if (obstacle.Comment) return obstacle;
        if (is_Start_Needed(old)) Press_Off_Set_Bounds(0, 0, 0); // it removes old fabric beside the panel
    }
}

bool check_Panels() {
    if (!Package.Batch) return check_Racking(current_Sample().Racking);
    const auto adapt = std::make_unique<T_Adapt>(Adapt);
    const auto package = std::make_unique<T_Package>(Package);
    const std::vector<T_YG> guides(YG, YG + YG_All.Nb + 1);
    const T_PressOff fabric = PressOff;
    const i32 racking = Racking.Pos;
    const i16 current = Sample.Current;
    std::string panel;
    const auto rehearse = [&] {
        const T_Obstacle obstacle = rehearse_Batch();
        panel = Package.Panel[Sample.Current].ModName;
        Adapt = *adapt;
        Package = *package;
        std::copy(guides.begin(), guides.end(), YG);
        PressOff = fabric;
        Racking.Pos = racking;
        Sample.Current = current;
        return obstacle;
    };

    const T_Obstacle obstacle = rehearse();
    if (!obstacle.Comment) return true;
    if (obstacle.Comment == TXT_LARGEST_RACKING) return check_Racking(obstacle.Racking, panel);
    const std::string reason = panel + ": " + comment_Text(obstacle.Comment);
    Press_Off_Set_Bounds(0, 0, 0);
    const i32 advice = !rehearse().Comment                          ? TXT_AUTOMATIC_START_FIRST
                       : obstacle.Comment == TXT_NO_ROOM_FOR_GUIDES ? TXT_MOVE_GUIDES_OR_LEAVE_OUT
                                                                    : TXT_LEAVE_PANEL_OUT;
    get_Str_Confirmation(reason.c_str(), advice, ASK_OK);
    return false;
}
