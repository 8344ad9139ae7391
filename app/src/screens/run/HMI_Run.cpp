/*
 * Takes a run from the operator's request to the point where the calculation thread works on it,
 * and tidies up afterwards. work_Run_Start() leads through work_Run_Knit_Start() to prepare_Run(),
 * where the checks, the placement of the program, the devices and the guides follow in a fixed
 * order and the first failure ends the start. Only then is Work.RunCalc set. The program slot
 * remembered in OldSample links start and end: the end needs it to bring back the program that a
 * generated one replaced.
 */
#include "screens/run/HMI_Run.h"
#include "Clock.h"
#include "Log.h"
#include "carriage/Alarms.h"
#include "carriage/BatteryRun.h"
#include "carriage/PowerInputs.h"
#include "carriage/Rack.h"
#include "config/ConfigFile.h"
#include "config/Statistics.h"
#include "devices/Greasing.h"
#include "devices/Power.h"
#include "devices/Relay_Z.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/Executer.h"
#include "exec/Panels.h"
#include "exec/StartKnitting.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/PressSettings.h"
#include "exec/sequences/Sequences.h"
#include "gui/utf8.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "program/ParkPos.h"
#include "program/Placement.h"
#include "program/Save.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Screen.h"
#include "records/YarnDevices.h"
#include "screens/HMI_Icons.h"
#include "screens/production/Production.h"
#include <algorithm>
#include <cstring>

static u16 OldSample = 0; // program slot at the last start

static bool is_AutoStart_Mode(u32 mode) {
    return mode == RUN_AUTOSTART_5 || mode == RUN_AUTOSTART_7 || mode == RUN_YARNING;
}

static u16 work_Run_Knit_from_hmi(u32 mode, u8 end) {
    return end ? work_Run_Knit_End(mode, &OldSample) : work_Run_Knit_Start(mode, &OldSample);
}

u16 work_Run_Start(u32 mode) {
    if (!hmi_manage_Saved_Panel(static_cast<i32>(mode))) return KEY_ROOT;
    cat_Prompt(MENU_PROGRAM);
    Update_Sub_Icon_Menu(1);
    const bool generated = is_AutoStart_Mode(mode);
    const u16 code = generated ? work_Run_AutoStart_from_hmi(mode, 0) : work_Run_Knit_from_hmi(mode, 0);
    // A start that failed may already have put a generated program in place, so the normal end is
    // run for it. RUN_KNIT works on the loaded program itself and has nothing to restore.
    if (code == KEY_ROOT && mode != RUN_KNIT) work_Run_End(mode); // restores the loaded program
    if (code == KEY_ROOT && !generated) set_Abort_Production();
    // KEY_ESC and KEY_ROOT go back to the navigation unchanged; any other code, KEY_NONE included,
    // opens the running screen.
    return code == KEY_ESC || code == KEY_ROOT ? code : u16(NAV_ENTRY + 1);
}

u16 work_Run_End(u32 mode) {
    if (mode != RUN_KNIT) Screen.GoRoot = 0;
    if (is_AutoStart_Mode(mode)) return work_Run_AutoStart_from_hmi(static_cast<i32>(mode), 1);
    return work_Run_Knit_from_hmi(mode, 1);
}

// ---- Checks before a run. A check that fails shows the reason and returns false: no run.

static bool refuse(i32 comment) {
    get_UserConfirmation(comment);
    return false;
}
static bool refuse_Alarm(i32 comment) {
    refuse(comment);
    clear_Alarm();
    return false;
}

// A guide that cannot knit but stands over the fabric: the operator is told, the run goes on.
static void check_Idle_Guides() {
    const i32 right = Press_Off_Read_Bound_R(), left = Press_Off_Read_Last();
    // Without a stored bound the range reaches to the end of the bed, needle 1 or Mc.NbNeedles.
    const i16 from = needle_Pos(right > 0 ? right : 1);
    const i16 to = needle_Pos(left > 0 ? left : Mc.NbNeedles);
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (is_YG_able_to_knit(i) || is_YG_type_cam(YG[i].Type)) continue;
        const i16 position = pos_actcnt_YG(i);
        // A right guide is out of the way at or below the right bound, a left guide at or above
        // the left one.
        if (YG[i].Right ? position <= from : position >= to) continue;
        if (!is_Relay_Z_active()) get_UserConfirmation(TXT_GUIDE_IN_KNITTING_RANGE);
        // One message is enough: the search ends at the first such guide, also when the active
        // relay keeps the message from being shown.
        return;
    }
}

// A guide that the run needs is switched off: the operator decides.
static bool check_Disabled_Guides(u32 mode) {
    // A batch or a network order can bring further panels, so there any disabled guide counts.
    // Otherwise only those that has_Disabled_YG_in_context() finds for this mode do.
    const bool any = mode == RUN_KNIT && (Package.Batch || NC_Production_Enabled());
    if (!(any ? has_Disabled_YG() : has_Disabled_YG_in_context(static_cast<i32>(mode)))) return true;
    if (!YG_All.Enable) return true;
    char names[YG_MAX * 6 + 8] = "", text[TEXT_SIZE];
    Disabled_YG_Name_List(names, sizeof names - 5);
    // Shortens a long list for the message: 22 characters become the first 15 and " ...", 19 in
    // all. The 5 bytes held back in the call above are room for this ending and its zero.
    if (strlen(names) > 15) strcpy(names + 15, " ...");
    const i32 length = get_TextComment(TXT_GUIDES_OUT_OF_SERVICE, text);
    utf8_print(text + length, sizeof text - static_cast<size_t>(length), " %s", names);
    return get_Str_Confirmation(text, TXT_PRESS_OK, ASK_CHOICE | ASK_ALARM) == 1;
}

// Of two guides that the carriage takes along on one track, one waits in its trap while the other one knits. Without
// the trap they would meet, unless each keeps to needles of its own: the operator decides. Motorised guides need a trap
// in any case.
static bool check_Tracks() {
    const auto is_Used = [](i32 guide) {
        // The panels of a batch lie in the slots 1 to Package.Nb, a single program in slot 0. With
        // three panels the slots 1, 2 and 3 are searched, and one use in any of them is enough.
        const T_SampleData *first = Sample.Data + (Package.Batch ? 1 : 0),
                           *last = Sample.Data + (Package.Batch ? i32{Package.Nb} : 0);
        return std::any_of(first, last + 1, [=](const T_SampleData& data) { return data.YG[guide].Used; });
    };
    std::string guides;
    for (i32 i = 1; i <= YG_All.Nb && YG_All.Enable; i++) {
        if (YG_All.With_Motor) {
            if (is_Trap_Missing(YG[i])) guides += std::string(" ") + YG[i].Name;
            continue;
        }
        const i32 partner = YG[i].SameTrack;
        // Takes a pair at its lower number only: guides 3 and 5 are looked at when i is 3 and
        // passed over when i is 5. Both must be used, or they cannot meet.
        if (partner <= i || !is_Used(i) || !is_Used(partner)) continue;
        if (!find_TrapMot(YG[i].Trap.Num) || !find_TrapMot(YG[partner].Trap.Num))
            guides += std::string(" ") + YG[i].Name + " " + YG[partner].Name;
    }
    const std::string question =
        comment_Text(TXT_PROGRAM_OF_OTHER_MACHINE) + " (" + menu_Text(MENU_YARN_TRAPS) + ":" + guides + ")";
    // The question is built in any case but asked only if a guide was found; an answer other than
    // 1 stops the run.
    return guides.empty() ||
           get_Str_Confirmation(question.c_str(), TXT_PRESS_OK, ASK_CHOICE | ASK_ALARM) == 1;
}

static bool check_Comb_Enabled() {
    if (Comb.Enable) return true;
    my_assert(Comb.With);
    get_Msg_Confirmation(TXT_COMB_NOT_IN_USE, TXT_PRESS_OK, ASK_OK);
    return false;
}

static bool check_Machine(u32 mode, bool initialise) {
    if (mode != RUN_KNIT || initialise) {
        if (ctrl_Power() != 1) return refuse_Alarm(TXT_PRESS_OK);
        ctrl_Alim();
    }
    // Without an initialisation the devices are taken as they are, so greasing and the guide
    // checks are left out. RUN_KNIT has then skipped the power check as well.
    if (!initialise) return true;
    if (Greasing_Procedure()) return false;
    check_Idle_Guides();
    return check_Disabled_Guides(mode) && (mode != RUN_KNIT || check_Tracks());
}

static bool place_Program(u32 mode) {
    // These flags tell whether the needles come from the program. Only then does its placement
    // matter to a sequence.
    const bool pressOn = (mode == RUN_PRESSON && PressOn_SampleBased()) ||
                         (mode == RUN_PRESSON_COMB && PressOnWithComb_SampleBased());
    const bool pressOff = (mode == RUN_PRESSOFF || mode == RUN_PRESSOFF_PROGRAM) && PressOff_SampleBased();
    if (pressOn && NC_Check_on_Update() && !NC_Verify_Update()) return false;
    // All panels are checked before the first one is knitted.
    if (mode == RUN_KNIT && Package.Batch) return Prepare_GFs_Pos() == 0;
    if (mode == RUN_KNIT || pressOn || pressOff) return calc_Sample_Offset() == 0;
    // The needles of the other modes do not come from the program, so an offset left from an
    // earlier placement must not shift them.
    Sample.Data[Sample.Current].Bed_Offset = 0;
    return true;
}

// ---- Moving guides away from the needles of the run. False = failed, no run.

static bool clear_For_PressOn() {
    i32 right = 0, left = 0, innerRight = 0, innerLeft = 0;
    // No bounds means no range to clear: the run goes on without moving a guide.
    // clear_For_PressOff() refuses in the same case.
    if (calc_Bounds_PressOn_Gen(&right, &left, &innerRight, &innerLeft, 0)) return true;
    const i16 r = static_cast<i16>(right), l = static_cast<i16>(left);
    const i32 status =
        is_PressOn_MultiArticle()
            ? mv_YarnGuides_to_Bounds_MultiArticle(
                  r, l, static_cast<i16>(innerRight), static_cast<i16>(innerLeft),
                  std::min(System.Nb - 1, PressOn.YG_Nb), PressOn.YG_List, GUIDES_ALL)
            : mv_YarnGuides_to_Bounds(r, l, PressOn.YG_Nb, PressOn.YG_List, GUIDES_ALL, CLEAR_TO_TRAPS);
    return status == 0 || refuse(TXT_PRESS_OK);
}

// `generated`: a generated program presses off, and also works the needles between two articles.
static bool clear_For_PressOff(bool generated) {
    if (check_Bounds_PressOff()) return true;
    i32 right = 0, left = 0, innerRight = 0, innerLeft = 0;
    if (calc_Bounds_PressOff(&right, &left)) return refuse(TXT_PRESS_OFF_RANGE_UNUSABLE);
    const i16 r = static_cast<i16>(right), l = static_cast<i16>(left);
    i32 status = 0;
    // If the inner bounds cannot be computed, status stays 0 and the run goes on with the guides
    // where they are.
    if (generated || !is_PressOff_MultiArticle())
        status = mv_YarnGuides_to_Bounds(r, l, 0, nullptr, GUIDES_ALL, CLEAR_PLACES);
    else if (calc_Inner_Bounds_PressOff(&innerRight, &innerLeft, right, left) == 0)
        status = mv_YarnGuides_to_Bounds_MultiArticle(r, static_cast<i16>(innerRight),
                                                      static_cast<i16>(innerLeft), l, 0, nullptr, GUIDES_ALL);
    return status == 0 || refuse(TXT_PRESS_OK);
}

static bool clear_For_Yarning(u16 slot) {
    i32 right = 0, left = 0;
    if (calc_YG_Bounds_Yarning(&right, &left, slot)) return refuse(TXT_PRESS_OK);
    // Only guides of type GUIDE_WEAVING are moved here; the other sequences pass GUIDES_ALL.
    return mv_YarnGuides_to_Bounds(static_cast<i16>(right), static_cast<i16>(left), 0, nullptr, GUIDE_WEAVING,
                                   CLEAR_TO_TRAPS) == 0 ||
           refuse(TXT_PRESS_OK);
}

static bool clear_For_AutoStart(u32 mode, u16 slot) {
    i32 right = 0, left = 0, innerRight = 0, innerLeft = 0;
    const i32 status = calc_YG_Bounds_Autostart(&right, &left, &innerRight, &innerLeft, slot);
    // RUN_KNIT gets here when an automatic start precedes it. If no bounds can be found for it,
    // clearing the whole bed takes their place. The other modes are refused on -1 and go on with
    // the computed values on any other status.
    if (status && mode == RUN_KNIT) {
        right = 1; // the whole bed
        left = Mc.NbNeedles;
    } else if (status == -1) {
        return refuse(TXT_PRESS_OK);
    }
    return mv_YarnGuides_to_Bounds_AutoStart(static_cast<i16>(right), static_cast<i16>(left),
                                             is_SameType_Current_Last_PanelMA(slot)) == 0 ||
           refuse(TXT_PRESS_OK);
}

// Picks the way of clearing by mode. RUN_KNIT needs one only when is_AutoStartB4Run_2B_Done()
// holds; RUN_PRESSON_COMB and RUN_STANDARD have none of their own. previousSlot is the slot of the
// start before this one, from which the yarning and automatic starts take their bounds.
static bool clear_Bed(u32 mode, u16 previousSlot) {
    if (mode == RUN_PRESSON && !clear_For_PressOn()) return false;
    if (mode == RUN_PRESSOFF && !clear_For_PressOff(false)) return false;
    if (mode == RUN_PRESSOFF_PROGRAM && !clear_For_PressOff(true)) return false;
    if (mode == RUN_YARNING && !clear_For_Yarning(previousSlot)) return false;
    if ((mode == RUN_AUTOSTART_7 || is_AutoStartB4Run_2B_Done()) && !clear_For_AutoStart(mode, previousSlot))
        return false;
    return mode != RUN_AUTOSTART_5 || mv_YarnGuides_to_Bounds_YarnTrap(GUIDES_ALL) == 0 ||
           refuse(TXT_PRESS_OK);
}

// ---- Start

static bool init_Devices(u32 mode, u16 previousSlot) {
    i32 line = 3;
    ask_4_Run_Autostart(static_cast<i32>(mode));
    if (init_Tricotage(&line)) return false;
    if (begin_Saved_Panel(static_cast<i32>(mode))) return refuse(TXT_PRESS_OK);

    i32 status = 0;
    show_init(&line, TXT_INIT_RACKING);
    if (mode != RUN_AUTOSTART_5 && mode != RUN_AUTOSTART_7 && !is_AutoStartB4Run_2B_Done())
        status = init_Rack(nullptr);
    // Comes before the test of the status, so that the step begun with show_init() is also ended
    // when it failed.
    end_init();
    if (status) return false;

    show_init(&line, TXT_INIT_GUIDES);
    // The guides of a saved panel already stand where its next pass needs them.
    if (YG_All.With_Motor && !get_SavedPanel_State()) status = save_restore_pos_YG_Mot_All_Static(1);
    end_init();
    if (status || init_YarnGuides_All(0)) return refuse(TXT_PRESS_OK);
    // Guides are moved last, after their saved places were handled and init_YarnGuides_All()
    // succeeded. Without motors there is nothing to move.
    return !YG_All.With_Motor || clear_Bed(mode, previousSlot);
}

// Tells the calculation thread which kind of run comes.
static bool prepare_Work(u32 mode, u16* savedSlot) {
    switch (mode) {
    case RUN_KNIT:
        NC_Start_Knit();
        init_Run_Knit();
        return true;
    case RUN_PRESSON:
    case RUN_PRESSON_COMB:
        *savedSlot = static_cast<u16>(Sample.Current);
        return init_Run_PressOn(mode == RUN_PRESSON_COMB) == 0;
    case RUN_PRESSOFF:
    case RUN_PRESSOFF_PROGRAM: return init_Run_PressOff(mode == RUN_PRESSOFF_PROGRAM) == 0;
    case RUN_STANDARD:
        my_assert(!(Work.PressOn || Work.WithComb || Work.Sample || Work.PressOff));
        return true;
    case RUN_AUTOSTART_5:
    case RUN_GENERATED:
    case RUN_AUTOSTART_7:
    case RUN_YARNING: Work.Mode_Run = static_cast<i32>(mode); return true;
    }
    return true;
}

// Asks the operator to move guides that were left on the wrong side back to their own. False = no run.
static bool check_Left_Guides() {
    u8 left[YG_MAX] = {};
    if (is_AutoStartB4Run_2B_Done() || get_SavedPanel_State() || !find_Misplaced_Guides(left)) return true;
    return disp_Unmanaged_YarnGuide(left, ASK_CHOICE);
}

// Whether the run uses the guide, in a batch with any of its panels or between them.
static bool is_Guide_Used(i32 guide) {
    // A program without a guide table uses no guide; the test for null must stay in front.
    const auto uses = [=](const T_SampleData& program) { return program.YG && program.YG[guide].Used; };
    return uses(current_Sample()) ||
           (Work.Sample && Package.Batch &&
            (is_An_Adapt_YGs(guide) || std::any_of(Sample.Data + 1, Sample.Data + 1 + Package.Nb, uses)));
}

// The guides that the program uses begin at their side.
static void mark_Guides() {
    const T_SampleData& program = Sample.Data[Sample.Current];
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        // With a comb every guide loses its old state first, even YG_IN_TRAP, so that each used
        // one is then put at its side. Without a comb a guide in its trap keeps that state.
        if (program.WithComb) YG[i].State = YG_UNKNOWN;
        // The right guides have the low numbers: with Nb_R = 8, guide 8 starts at the right and
        // guide 9 at the left.
        if (program.YG && program.YG[i].Used && YG[i].State != YG_IN_TRAP)
            YG[i].State = i <= YG_All.Nb_R ? YG_SIDE_R : YG_SIDE_L;
    }
}

// Goes from checks that change little to steps that move the machine. A new check belongs before
// init_Devices(), since after it guides may already have been moved.
static bool prepare_Run(u32 mode, u16 previousSlot, u16* savedSlot) {
    if (NoComponents()) return false;
    clear_Menu();
    clear_AllFunctions(); // their keys would do nothing until the run has started
    clear_Comment();
    manage_Disp_Alarm_Rm_All();
    if (!Cnt.Adjusted) {
        char service[TEXT_SIZE], initialise[TEXT_SIZE];
        get_TextButton(BUTTON_SERVICE, service);
        get_TextButton(BUTTON_INITIALISE, initialise);
        const std::string where = service + std::string(", ") + initialise + ", " + menu_Text(MENU_COUNTERS);
        get_Str_Confirmation((comment_Text(TXT_COUNTER_NOT_ADJUSTED) + " (" + where + ")").c_str(),
                             TXT_PRESS_OK, ASK_OK);
        clear_Alarm();
        return false;
    }
    // Only the following panels of a network order go on without an initialisation.
    const bool initialise = NC_Machine_Init() == 1;
    if (!check_Machine(mode, initialise)) return false;
    if (mode == RUN_PRESSON_COMB && !check_Comb_Enabled()) return false;
    if (!place_Program(mode)) return false;
    if (mode == RUN_KNIT && !check_Panels()) return false;
    // A following panel of a network order needs only its work data. Devices, guide states and
    // NC_Start_Knit() are left as the first panel set them.
    if (mode == RUN_KNIT && !initialise) {
        init_Run_Knit();
        return true;
    }
    if (!init_Devices(mode, previousSlot)) return false;
    update_ConfigFile();
    if (!prepare_Work(mode, savedSlot)) return false;
    // Depends on the order of the RunMode values: a mode inserted before RUN_PRESSON_COMB would
    // count as casting on and get its guides marked.
    const bool casts_On = mode <= RUN_PRESSON_COMB;
    if ((casts_On || mode == RUN_PRESSOFF_PROGRAM) && !check_Left_Guides()) return false;
    if (casts_On) mark_Guides();
    if (casts_On || is_AutoStart_Mode(mode)) keep_Guide_Places(is_Guide_Used);
    if (!casts_On) return true;
    if (!YG_All.With_Motor || mode == RUN_PRESSON) return true;
    if (mode == RUN_KNIT && is_AutoStartB4Run_2B_Done()) return true;
    // A second pass over the guides, now that mark_Guides() has set their states; init_Devices()
    // made the first one with 0.
    return init_YarnGuides_All(mode == RUN_KNIT ? 2 : 1) == 0 || refuse(TXT_PRESS_OK);
}

u16 work_Run_Knit_Start(u32 mode, u16* savedSlot) {
    // Read before the next line overwrites it: clear_Bed() still needs the slot of the earlier
    // start.
    const u16 previousSlot = *savedSlot;
    *savedSlot = static_cast<u16>(Sample.Current);
    if (!prepare_Run(mode, previousSlot, savedSlot)) {
        // A refusal can come after prepare_Work() has set the kind of run, so it is cleared before
        // the next start; RUN_STANDARD asserts that none is set.
        clear_Work_Kind();
        disp_SupplyFault();
        return KEY_ROOT;
    }
    Work.RunCalc = 1; // from here on the calculation thread owns the run
    // A stop only reaches a run that this thread has taken over.
    for (i32 n = 0; n < 200 && !McState.isWorking; ++n) sleep_ms(1);
    Update_Icon_Menu();
    return KEY_NONE;
}

// ---- End

static void end_Generated(u16 slot) {
    // Without an intact copy there is no program to go back to, so the slot is closed rather than
    // left with the generated one.
    if (!restore_Program(static_cast<i16>(slot))) {
        LOG_ERROR("Error : the working copy of %s is damaged, program closed", Sample.Data[slot].Name);
        close_DEZ_File(0);
        Update_Icon_Menu();
        disp_Header();
        return;
    }
    if (Package.Batch)
        choose_Panel_Left(); // its counts may have been edited meanwhile
    else
        update_CommonParams();
}

u16 work_Run_Knit_End(u32 mode, u16* savedSlot) {
    // Only a generated panel has displaced a program. After RUN_KNIT, or if the start failed
    // before one was made, the loaded program stays.
    if (mode != RUN_KNIT && Package.Synth_Panel) end_Generated(*savedSlot);
    update_Statistics_ConfigFile();
    update_ConfigFile();
    if (NC_Production_Enabled())
        NC_Set_First_Panel(0);
    else
        NC_Set_State(0);
    return KEY_ROOT;
}
