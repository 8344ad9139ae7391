/*
 * Collects what the run screens show into one T_Info_Panel and runs the two screens that display
 * it, one before and one during a run. fill_Info_Panel starts from an empty panel and derives
 * needle zones and yarn guides from the loaded program and the start mode. fill_Info_Panel_Running
 * then adds the current pass, the counts and the times, and has to come second because the first
 * call wipes the panel. The drawing and touch functions get the finished panel as const. Both
 * screen loops also end when McState.Run or Screen.GoRoot changes, and they return the key for the
 * navigation.
 */
#include "hmi/HMI_RunScreens.h"
#include "Clock.h"
#include "Log.h"
#include "batch/Batch.h"
#include "comm/Component_Static.h"
#include "config/Machine.h"
#include "config/Vocabulary.h"
#include "core/Binding.h"
#include "devices/YarnFeeder.h"
#include "devices/YarnGuides.h"
#include "exec/PassSel.h"
#include "exec/Placement.h"
#include "gui/DFB_Image.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Icons.h"
#include "hmi/HMI_Run.h"
#include "hmi/HMI_RunParams.h"
#include "hmi/HMI_v0.h"
#include "hmi/HMI_v1.h"
#include "hmi/Keycode.h"
#include "network/Network.h"
#include "program/MDP.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include "screens/Pictures.h"
#include "screens/Production.h"
#include "sequences/Sequences.h"
#include <algorithm>
#include <cstring>

// Draws many things that appear at once.
static void draw(void (*picture)(const T_Info_Panel&), const T_Info_Panel& panel) {
    // The frame object lives until the function returns, so everything the picture function draws
    // falls inside it.
    DisplayFrame frame;
    picture(panel);
}

// ---- The record

void init_Info_Panel(T_Info_Panel* panel) { *panel = T_Info_Panel(); }

// Resets only what belongs to one pass. Needle bounds, guide lists, mode and piece counts keep
// their values. Last_Index is reset too, so the caller has to set it again afterwards.
void init_Info_Panel_Running(T_Info_Panel* panel) {
    const T_Info_Panel empty;
    panel->Last_Index = empty.Last_Index;
    panel->Step_Kind = 0;
    panel->RowNum = 0;
    panel->Seq_In = panel->Rep_In = panel->RepNb_In = 0;
    panel->Seq_Out = panel->Rep_Out = panel->RepNb_Out = 0;
    panel->pCarSpeed = panel->pTkDw_Up = panel->pTorque_Low = nullptr;
    std::copy(std::begin(empty.Stitch_F), std::end(empty.Stitch_F), panel->Stitch_F);
    std::copy(std::begin(empty.Stitch_B), std::end(empty.Stitch_B), panel->Stitch_B);
    std::memset(panel->YF_Tension, 0, sizeof panel->YF_Tension);
    std::copy(std::begin(empty.S), std::end(empty.S), panel->S);
    std::memset(panel->Report, 0, sizeof panel->Report);
    panel->Racking = empty.Racking;
    panel->Racking_Corr = 0;
}

// ---- Before the run

static void fill_Program_Zone(T_Info_Panel* panel) {
    // Without a program, or when the offset calculation returns non-zero, the zone keeps its
    // defaults. The calculation runs before Bed_Offset is read below.
    if (panel->Mode == RUN_STANDARD || !Sample.Name[0] || calc_Sample_Offset()) return;
    const T_SampleData& program = Sample.Data[Sample.Current];
    const i32 offset = program.Bed_Offset;
    panel->Knit_Centered = Sample.Centered;
    if (!program.MultiArticle) {
        const i32 first = get_Current_Sample_Sel_Offset_FirstRow();
        // Both ends are inclusive needle numbers, hence the + 1 on the right only. With first =
        // 100, offset = 0 and a length of 50, the zone is 101 to 150.
        panel->Knit_R = first + offset + 1;
        panel->Knit_L = first + offset + get_Current_Sample_Sel_Length_FirstRow();
        return;
    }
    panel->Knit_R = program.Article1_Left + offset; // in a program Left is the low needle
    panel->Knit_L = program.Article2_Right + offset;
    if (panel->Mode != RUN_KNIT) return;
    panel->Bound_R = panel->Knit_R;
    panel->Bound_L = panel->Knit_L;
    // The inner bounds are the first and last needle of the gap between the two articles. Articles
    // on 10 to 40 and 60 to 90 with offset 0 give outer bounds 10 and 90 and inner bounds 41 and
    // 59.
    panel->Inner_R = program.Article1_Right + offset + 1;
    panel->Inner_L = program.Article2_Left + offset - 1;
}

// The program's placement counts for a start that takes its needles from the program.
static void take_Placement(T_Info_Panel* panel, bool sampleBased) {
    if (!sampleBased || !Sample.Name[0]) return;
    panel->Seq_Centered = Sample.Centered;
    calc_Sample_Offset();
}

// Gets the outer bounds first and then cuts out the needles of the inner zone where it reaches an
// edge. A non-zero check result leaves all four bounds at their defaults.
static void fill_PressOff_Bounds(T_Info_Panel* panel) {
    if (check_Bounds_PressOff(static_cast<u8>(panel->Mode == RUN_PRESSOFF_PROGRAM))) return;
    // These are references into the panel, so the calculations and the corrections below write
    // straight into it.
    i32 &right = panel->Bound_R, &left = panel->Bound_L, &innerRight = panel->Inner_R,
        &innerLeft = panel->Inner_L;
    calc_Bounds_PressOff(&right, &left);
    if (!is_PressOff_with_Inner_Bounds() || !Sample.Name[0]) return;
    calc_Inner_Bounds_PressOff(&innerRight, &innerLeft, right, left);
    if (innerRight < 1 || innerLeft < 1) return;
    // Take outer bounds 10 and 90. An inner zone of 41 to 59 touches neither edge and stays as a
    // gap. One of 10 to 59 moves the right bound to 60, and one of 30 to 90 moves the left bound
    // to 29. One of 5 to 95 covers everything, so both become 0. In the last three cases no gap
    // remains and the inner bounds are cleared.
    const bool coversRight = innerRight <= right, coversLeft = innerLeft >= left;
    if (!coversRight && !coversLeft) return;
    if (coversRight && coversLeft)
        right = left = 0; // nothing is left to press off
    else if (coversRight)
        right = innerLeft + 1;
    else
        left = innerRight - 1;
    innerRight = innerLeft = 0;
}

// Sets the needles that the start sequence works on. RUN_KNIT has no case here because
// fill_Program_Zone has already set its bounds for a program with two articles.
static void fill_Sequence_Bounds(T_Info_Panel* panel) {
    switch (panel->Mode) {
    case RUN_PRESSON: {
        take_Placement(panel, PressOn_SampleBased());
        i32 a = 0, b = 0, c = 0, d = 0;
        calc_Bounds_PressOn_Gen(&a, &b, &c, &d, 0);
        // a to b is the first article and c to d the second; c and d both 0 mean there is only
        // one. So 10, 40, 60, 90 gives bounds 10 and 90 with the gap 41 to 59, while 10, 40, 0, 0
        // gives just 10 and 40.
        panel->Bound_R = a;
        panel->Bound_L = c || d ? d : b;
        if (c || d) {
            panel->Inner_R = b + 1;
            panel->Inner_L = c - 1;
        }
        return;
    }
    case RUN_PRESSON_COMB:
        take_Placement(panel, PressOnWithComb_SampleBased());
        calc_Bounds_PressOn(&panel->Bound_R, &panel->Bound_L, 1);
        return;
    case RUN_PRESSOFF:
    case RUN_PRESSOFF_PROGRAM: return fill_PressOff_Bounds(panel);
    case RUN_AUTOSTART_7: {
        if (!is_Autostart_Available()) return;
        calc_Sample_Offset();
        const i32 right = Press_Off_Read_Bound_R(), left = Press_Off_Read_Bound_L();
        const i32 second = Press_Off_Read_Offset_MA();
        // The second article is the first one shifted by `second`. With right = 10, left = 40 and
        // second = 50, the bounds are 10 and 90 and the gap is 41 to 59. With second = 0 there is
        // no gap.
        panel->Bound_R = right;
        panel->Bound_L = left + second;
        if (second) {
            panel->Inner_R = left + 1;
            panel->Inner_L = right + second - 1;
        }
        return;
    }
    case RUN_YARNING:
        if (!Sample.Name[0]) return;
        calc_Sample_Offset();
        calc_YG_Bounds_Yarning(&panel->Bound_R, &panel->Bound_L, Sample.Current);
        return;
    }
}

// The count is raised before the write, so the entries start at index 1 and the count is also the
// index of the last one. Once it reaches INFO_YG_MAX - 1, further guides are dropped silently.
static void add_Guide(i32* list, i32* nb, i32 guide) {
    if (*nb < INFO_YG_MAX - 1) list[++*nb] = guide;
}

// YG_Nb counts the guide even when its side's list is already full.
static void add_Sequence_Guide(T_Info_Panel* panel, i32 guide) {
    panel->YG_Nb++;
    if (YG[guide].Right)
        add_Guide(panel->YG_R, &panel->YG_R_Nb, guide);
    else
        add_Guide(panel->YG_L, &panel->YG_L_Nb, guide);
}

// Sorts the program's guides into four lists, by side and by the Second mark. Cam guides are left
// out, and a program without a guide table gives empty lists.
static void fill_Program_Guides(T_Info_Panel* panel) {
    const T_SampleYG* program = Sample.Data[Sample.Current].YG;
    for (i32 i = 1; program && i <= YG_All.Nb; i++) {
        if (!program[i].Used || is_YG_type_cam(YG[i].Type)) continue;
        if (YG[i].Right) {
            if (program[i].Second)
                add_Guide(panel->Prog_R_Flag, &panel->Prog_R_Flag_Nb, i);
            else
                add_Guide(panel->Prog_R_Plain, &panel->Prog_R_Plain_Nb, i);
        } else {
            if (program[i].Second)
                add_Guide(panel->Prog_L_Flag, &panel->Prog_L_Flag_Nb, i);
            else
                add_Guide(panel->Prog_L_Plain, &panel->Prog_L_Plain_Nb, i);
        }
    }
}

static void fill_Guides(T_Info_Panel* panel) {
    switch (panel->Mode) {
    case RUN_KNIT:
        if (Sample.Name[0]) fill_Program_Guides(panel);
        return;
    case RUN_PRESSON:
    case RUN_PRESSON_COMB:
    case RUN_AUTOSTART_7:
        // At most three guides are taken, and numbers outside 1 to YG_All.Nb are skipped because
        // they index YG.
        for (i32 i = 0; i < PressOn.YG_Nb && i < 3; i++) {
            const i32 guide = PressOn.YG_List[i];
            if (guide < 1 || guide > YG_All.Nb) continue;
            add_Sequence_Guide(panel, guide);
            // The partner's number lies Nb_R higher: with Nb_R = 8, guide 3 pairs with 11. It goes
            // in through add_Guide and not add_Sequence_Guide, so YG_Nb counts the pair once.
            const i32 partner = guide + YG_All.Nb_R; // knits the other article
            if (panel->Mode == RUN_PRESSON && YG[guide].Right && is_PressOn_MultiArticle())
                add_Guide(panel->YG_L, &panel->YG_L_Nb, partner);
        }
        return;
    case RUN_YARNING:
        for (i32 i = 1; Sample.Name[0] && i <= YG_All.Nb; i++)
            if (is_YG_to_be_managed_by_adapt(i, 2)) add_Sequence_Guide(panel, i);
        return;
    }
}

// The mode has to be stored right after the reset, since the helpers below choose their case from
// panel->Mode.
void fill_Info_Panel(T_Info_Panel* panel, u32 mode) {
    init_Info_Panel(panel);
    panel->Mode = static_cast<i32>(mode);
    panel->Mode_Run_Std = get_Mode_Run_Std();
    fill_Program_Zone(panel);
    fill_Sequence_Bounds(panel);
    fill_Guides(panel);
    if (mode == RUN_PRESSON_COMB || (mode == RUN_KNIT && Sample.Data[Sample.Current].WithComb))
        panel->Comb_Type = Comb.Type;
}

// ---- The pass under the carriage

// Cam guides go along with others and are not shown; on weaving machines the weaving guide comes first.
static void copy_System(T_CmdSystem* to, const T_CmdSystem& from) {
    *to = from;
    // The list is compacted in place: kept guides move forward in their order, and nb can't
    // overtake i. Entries from nb on are leftovers of the full copy above, so readers must stop at
    // YG_Nb.
    i32 nb = 0;
    const i32 all = std::min<i32>(from.YG_Nb, 64);
    for (i32 i = 0; i < all; i++)
        if (!motor_is_came_model(from.YG_List[i].YG)) to->YG_List[nb++] = from.YG_List[i];
    to->YG_Nb = nb;
    if (!is_Weaving_Machine()) return;
    // Only the first weaving guide is moved, by a swap and not a shift: 4, 7, 9 with 9 as the
    // weaving guide becomes 9, 7, 4.
    for (i32 i = 0; i < nb; i++) {
        const i32 guide = to->YG_List[i].YG;
        if (guide < 1 || guide > YG_All.Nb || YG[guide].Type != 2) continue;
        std::swap(to->YG_List[0], to->YG_List[i]);
        return;
    }
}

// Finds the feeders of each guide and stores their tension by guide and yarn number. Yarn numbers
// 1 and 2 go to columns 0 and 1. If two feeders share guide and yarn number, the later one wins.
// What is skipped keeps the 0 from init_Info_Panel_Running.
static void fill_Tensions(T_Info_Panel* panel, const T_CmdStruct& pass) {
    if (!YF_All.Coupled) return;
    for (i32 guide = 1; guide <= YG_All.Nb; guide++) {
        i32 feeders[13] = {};
        const i32 nb = get_YF_from_Str(YG[guide].YarnFeeder, feeders);
        for (i32 i = 0; i < nb; i++) {
            const i32 feeder = feeders[i];
            if (feeder < 1 || feeder > 12 || YF[feeder].YarnNum < 1 || YF[feeder].YarnNum > 2) continue;
            const T_YF_Setting& setting = pass.YF[feeder].Set[0];
            i32 tension;
            if (setting.Mode == 1)
                tension = setting.Work;
            else if (setting.Mode == 0)
                tension = setting.StBy;
            else if (setting.Mode == 2)
                tension = setting.Back;
            else
                continue;
            // A plain value gets the feeder's own offset; a reference is resolved when it is drawn.
            if (get_ParamValue(static_cast<u16>(tension)) == tension)
                tension = OffsetTension_YF(feeder, tension);
            panel->YF_Tension[guide][YF[feeder].YarnNum - 1] = tension;
        }
    }
}

// Expects a panel fresh from init_Info_Panel_Running, because several fields are written only
// under a condition and otherwise have to show their default.
static void fill_Pass(T_Info_Panel* panel, const T_CmdStruct& pass) {
    const T_Repeat &in = pass.Repeats[0], &out = pass.Repeats[1];
    panel->Seq_In = in.Call_Seq;
    panel->Rep_In = in.Repeat_Done;
    panel->RepNb_In = in.Repeat_Nb;
    panel->Seq_Out = out.Call_Seq;
    panel->Rep_Out = out.Repeat_Done;
    panel->RepNb_Out = out.Repeat_Nb;
    // The panel takes over pointers here, not values, so it refers to storage that it does not
    // own. The reset before the next pass clears them.
    panel->pCarSpeed = pass.pCarSpeed;
    panel->pTkDw_Up = pass.TkDw_Open ? nullptr : pass.pTkDw_Up;
    // There is one field for the lower torque. TkDw_Low takes precedence, and the comb is used
    // only if it is enabled, wanted by the program, in a state other than 0 and part of this pass.
    // Otherwise the pointer stays null.
    if (TkDw_Low.With)
        panel->pTorque_Low = pass.pTkDw_Low;
    else if (Comb.Enable && Sample.Data[Sample.Current].WithComb && Comb.State != 0 && pass.Comb_With)
        panel->pTorque_Low = pass.pComb;
    for (i32 s = 0; s < System.Nb; s++) {
        if (pass.S[s].Stitch_F.Set) panel->Stitch_F[s] = pass.S[s].Stitch_F.Value;
        if (pass.S[s].Stitch_B.Set) panel->Stitch_B[s] = pass.S[s].Stitch_B.Value;
        copy_System(&panel->S[s], pass.S[s]);
        // Report_Dir is asked with Last_Index, so the caller must store the new index before it
        // calls fill_Pass.
        panel->Report[s] = Report_Dir(panel->Last_Index, s);
    }
    fill_Tensions(panel, pass);
    panel->Racking = pass.Racking.Value;
    panel->Racking_Corr = static_cast<u16>(pass.Racking.Correction);
    panel->RowNum = pass.RowNum;
}

// Knitting seconds since `start`, without the stops. `stop`: beginning of the present stop, 0 none.
static i32 elapsed_Time(i64 start, i32 stopped, i64 stop) {
    // In automatic mode time counts up to now, otherwise up to the start of the present stop. With
    // start 1000 and 60 s stopped, now = 1500 gives 440, and a stop begun at 1300 gives 240.
    // Outside automatic mode with no stop recorded the result is 0.
    i64 until = stop;
    if (McState.CarMode == CAR_MODE_AUTO) until = clock_Time();
    return until ? static_cast<i32>(std::max<i64>(until - start - stopped, 0)) : 0;
}

// Cuts at the last dot only, so "a.b.c" becomes "a.b"; a name without a dot stays whole.
static std::string base_Name(const char* name) {
    const char* dot = std::strrchr(name, '.');
    return dot ? std::string(name, dot) : std::string(name);
}

static void fill_Batch(T_Info_Panel* panel) {
    const bool running = Work.RunCalc;
    panel->Batch = 1;
    panel->Batch_Done = Work.Pieces_Done;
    // Pieces_ToDo is what remains, so 3 done and 7 to do make a total of 10.
    panel->Batch_Total = Work.Pieces_ToDo + Work.Pieces_Done;
    const i32 current = Package.Current;
    // Panels are numbered from 1. With no valid current panel only the batch totals and a blank
    // name are set, and the reference time stays at -1.
    const bool known = current >= 1 && current <= Package.Nb;
    snprintf(panel->Name, sizeof panel->Name, "%28s", "");
    if (!known) return;
    const T_PackagePanel& now = Package.Panel[current];
    panel->Count_Done = now.Current;
    panel->Count_Total = now.Cycle;
    if (running) {
        const std::string name = base_Name(now.ModName);
        if (Package.Synth_Panel)
            utf8_print(panel->Name, sizeof panel->Name, "%s -> %s", base_Name(Adapt.Old_Panel.Name).c_str(),
                       name.c_str());
        else
            utf8_copy(panel->Name, name.c_str(), sizeof panel->Name);
        if (now.Start_Time) panel->Elapsed = elapsed_Time(now.Start_Time, now.Stop_Total, now.Stop_Start);
    }
    // INT32_MAX means that no time has been measured yet. A measured time is raised to at least 1,
    // which keeps it apart from 0 and from the -1 that stands for none.
    if (now.Last_Unstop != INT32_MAX) panel->Ref_Time = std::max(now.Last_Unstop, 1);
}

// The time measured for the last piece goes before the planned time of the program. With neither,
// Ref_Time stays at -1.
static void fill_Single(T_Info_Panel* panel) {
    panel->Batch = 0;
    panel->Count_Done = Work.Pieces_Done;
    panel->Count_Total = Work.Pieces_ToDo + Work.Pieces_Done;
    const i32 last = Work.Time_Last_UnStop, planned = Sample.Data[Sample.Current].PieceTime;
    if (last != INT32_MAX)
        panel->Ref_Time = std::max(last, 1);
    else if (planned)
        panel->Ref_Time = std::max(planned, 1);
    if (Work.RunCalc)
        panel->Elapsed =
            elapsed_Time(Work.Time_Start, Work.Time_Stop_Panel.Total, Work.Time_Stop_Panel.Start);
}

// Refreshes counts and times on every call but rebuilds the pass data only when the index has
// changed or `force` is set. Returns 1 if it did, so that the caller knows when its forced refill
// is done.
u8 fill_Info_Panel_Running(T_Info_Panel* panel, u32 mode, u8 force) {
    u8 refilled = 0;
    panel->Mode = static_cast<i32>(mode);
    // Read once into a local, so that the range check, the array access and Last_Index all use the
    // same value even if the index moves on meanwhile.
    const i32 index = CmdManage.READ_CurrentIndex;
    if (Work.RunCalc && index >= 0 && index < 3) {
        const T_CmdStruct& pass = CmdStruct[index];
        if (index != panel->Last_Index || force) {
            init_Info_Panel_Running(panel);
            // Must stand after the reset, which clears it, and before fill_Pass, which uses it.
            panel->Last_Index = index;
            panel->Step_Kind = pass.Kind;
            if (pass.Kind) fill_Pass(panel, pass);
            refilled = 1;
        }
        panel->Pass_Nb = std::max(static_cast<i32>(pass.PassNum), 0);
    }
    panel->Pass_Total = std::max(Sample.Data[Sample.Current].ModParam.NbPass, 0);
    // A total below the pass already reached can't be right: with 200 planned and pass 250
    // running, the total is set to 0.
    if (panel->Pass_Total < panel->Pass_Nb) panel->Pass_Total = 0;
    // Defaults for the two functions below, which set these fields only when they have a value.
    panel->Elapsed = 0;
    panel->Ref_Time = -1;
    if (Package.Batch)
        fill_Batch(panel);
    else
        fill_Single(panel);
    return refilled;
}

// ---- Screens

u16 stop_Machine() {
    // Returns KEY_ESC whether or not the operator confirms; only McState.Run tells the two apart.
    // Clearing it ends the screen loops, which test it.
    disp_Function_Nb(KEY_F6, 1, 8);
    const bool off = get_Msg_Confirmation(220, 21, ASK_CHOICE) == 1;
    clear_Comment();
    if (!off) return KEY_ESC;
    manage_CurrentDate(clock_Time());
    clear_Menu();
    if (component_exists(POWER_VAL)) set_Out_Static(POWER_VAL, Component[POWER_VAL].Mask, 0);
    my_assert(McState.ExitStatus == 0); // so that the supervisor switches the power off
    McState.Run = 0;
    return KEY_ESC;
}

// A touch that a picture of the screen takes ends it, so that the new state is drawn.
static bool take_Touch_Before(const T_Info_Panel& panel) {
    // The bar graphs are asked first; a touch they do not use is then offered to the images.
    i32 index = 0, value = 0;
    if (get_Touch_Index_BarGraph(&index, &value) && BarGraph_B4_Knit_Pressed(index, value, panel))
        return true;
    return get_Touch_Index_Image(&index) && Image_B4_Knit_Pressed(index, panel);
}

u16 hmi_Travail_V1(u32 mode) {
    static T_Info_Panel panel; // large; one screen at a time
    init_Info_Panel(&panel);
    const u8 pictures = init_Image_B4_Knit();
    clear_Menu();
    clear_AllFunctions();
    // Has to come before the loop, where fill_Info_Panel reads this setting back into the panel.
    if (mode == RUN_STANDARD) set_Mode_Run_Std(1);
    if (hmi_loop_str.Level[1] == 1) {
        disp_Function_Nb(KEY_F2, 2, 0);
        if (Sample.Name[0] && !NC_Production_Enabled()) disp_Function_Nb(KEY_F3, 3, 0);
    }
    if (NC_Enabled()) disp_Function_Nb(KEY_F4, 52, 0);
    disp_Function_Nb(KEY_F6, 1, 0);
    Screen.GoRoot = 0;
    hmi_loop_str.Root_Request = 0;
    Update_Sub_Icon_Menu(1);
    cat_Prompt(34);

    u16 key = KEY_NONE;
    do {
        fill_Info_Panel(&panel, mode);
        fill_Info_Panel_Running(&panel, mode, 0);
        if (pictures) draw(disp_Infos_B4_Knit, panel);
        // Waits without redrawing while no key comes, but still ends when the machine is shut
        // down.
        do key = get_Keycode();
        while (key == KEY_NONE && McState.Run);
        if (key == KEY_TOUCH_PRESS && take_Touch_Before(panel)) break;
    } while (!is_IconKey(key) && !is_FnKey(key) && key != KEY_ESC && key != KEY_ROOT && !Screen.GoRoot &&
             McState.Run);
    free_Image_B4_Knit();
    return key == KEY_F6 ? stop_Machine() : key;
}

// Half a second, or until a key or a new pass comes.
static u16 wait_Running(const T_Info_Panel& panel) {
    // Ten steps of 50 ms. An index outside 0 to 2 does not end the wait, because no pass could be
    // filled from it.
    for (i32 i = 0; i < 10 && McState.Run; i++) {
        sleep_ms(50);
        const u16 key = get_Keycode();
        if (key != KEY_NONE) return key;
        const i32 index = CmdManage.READ_CurrentIndex;
        if (index >= 0 && index < 3 && index != panel.Last_Index) break;
    }
    return KEY_NONE;
}

// The result becomes the `force` flag of the next round, so a handler that returns non-zero gets
// the pass data rebuilt.
static u8 take_Touch_Running(const T_Info_Panel& panel) {
    i32 index = 0, value = 0;
    if (get_Touch_Index_BarGraph(&index, &value)) return BarGraph_Knit_Running_Pressed(index, value);
    return get_Touch_Index_Image(&index) ? Image_Knit_Running_Pressed(index, panel) : u8(0);
}

u16 hmi_Work_Run_V1(u32 mode) {
    if (NC_Redisplay()) return KEY_NONE;
    static T_Info_Panel panel;
    init_Info_Panel(&panel);
    drain_Keys();
    clear_Menu();
    clear_AllFunctions();
    {
        // The lock covers only the loading of the images and is released before the loop starts.
        DisplayLock lock(mutex_Display);
        init_Image_Infos_Knitting();
    }
    // The first round must fill the pass. The flag is dropped only after a refill, so it survives
    // a round in which no valid pass is present yet.
    u8 force = 1;
    u16 key;
    do {
        if (fill_Info_Panel_Running(&panel, mode, force)) force = 0;
        draw(disp_Infos_Knitting, panel);
        drain_Keys();
        key = wait_Running(panel);
        // The key that ends a dialog replaces the function key, so an escape or icon key from
        // there also ends this loop.
        if (key == KEY_F1)
            key = change_Param_Dyn_V_CAR_Modal();
        else if (key == KEY_F2)
            key = change_Param_Dyn_V_TKDWUP_Modal();
        else if (key == KEY_F3)
            key = change_Param_Dyn_MOTLOW_TORK_Modal();
        else if (key == KEY_TOUCH_PRESS)
            force = take_Touch_Running(panel);
    } while (!is_IconKey(key) && key != KEY_ESC && key != KEY_ROOT && !Screen.GoRoot && McState.Run);
    // Leaving by escape, or by the root key without a GoRoot request while the machine is on, is
    // reported as no key. Icon keys are passed on unchanged.
    if (key == KEY_ESC || (key == KEY_ROOT && !Screen.GoRoot && McState.Run)) key = KEY_NONE;
    free_Image_Infos_Knitting();
    clear_Menu();
    DisplayLock lock(mutex_Display);
    // Clears the rectangle from the first menu zone to the last function zone, which needs at
    // least one function zone. The lock is held until the return.
    const T_ZonePos &from = Screen.Menu.Pos[0], &to = Screen.Functions.Pos[Screen.Functions.Nb - 1];
    SGR_Fill(from.X, from.Y, to.X_End, to.Y_End, 0);
    return key;
}
