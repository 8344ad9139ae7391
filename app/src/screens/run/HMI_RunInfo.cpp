/*
 * Collects what the run screens show into one T_Info_Panel. fill_Info_Panel() describes a run
 * before it starts: the needle ranges, the guides and the comb. fill_Info_Panel_Running() is
 * called again and again during the run; it copies the current pass from the buffer of the
 * calculation thread when that has changed, and renews counts and times on each call. Needle
 * numbers rise from right to left, so a right bound is the lower one, and 0 stands for no range.
 */
#include "screens/run/HMI_RunInfo.h"
#include "carriage/PieceClock.h"
#include "comm/CmdLock.h"
#include "config/Machine.h"
#include "devices/knitting/PassSel.h"
#include "devices/yarn/YarnFeeder.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/PressSettings.h"
#include "exec/sequences/Sequences.h"
#include "gui/utf8.h"
#include "program/Guides.h"
#include "program/MDP.h"
#include "program/Placement.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <cstring>
#include <string>

// ---- The record

void init_Info_Panel(T_Info_Panel* panel) { *panel = T_Info_Panel(); }

// Clears only the T_Info_Pass part of the record; the fields that T_Info_Panel adds to it keep
// their values from one pass to the next.
static void init_Info_Panel_Running(T_Info_Panel* panel) { static_cast<T_Info_Pass&>(*panel) = {}; }

// ---- Before the run

static void fill_Program_Zone(T_Info_Panel* panel) {
    // calc_Sample_Offset() is more than a test here: it has to run before Bed_Offset is read
    // below. If it fails, the zone stays empty.
    if (panel->Mode == RUN_STANDARD || !Sample.Name[0] || calc_Sample_Offset()) return;
    const T_SampleData& program = Sample.Data[Sample.Current];
    const i32 offset = program.Bed_Offset;
    panel->Knit_Centered = Sample.Centered;
    if (!program.MultiArticle) {
        const i32 first = get_Current_Sample_Sel_Offset_FirstRow();
        // Needles count from 1: a first column of 100, an offset of 50 and a length of 200 give
        // the needles 151 to 350.
        panel->Knit_R = first + offset + 1;
        panel->Knit_L = first + offset + get_Current_Sample_Sel_Length_FirstRow();
        return;
    }
    panel->Knit_R = program.Article1_Left + offset; // in a program Left is the low needle
    panel->Knit_L = program.Article2_Right + offset;
    if (panel->Mode != RUN_KNIT) return;
    panel->Bound_R = panel->Knit_R;
    panel->Bound_L = panel->Knit_L;
    // The inner bounds enclose the gap between the articles. With articles 1 to 100 and 151 to 250
    // and an offset of 20, the zone is 21 to 270 and the gap 121 to 170.
    panel->Inner_R = program.Article1_Right + offset + 1;
    panel->Inner_L = program.Article2_Left + offset - 1;
}

// The program's placement counts for a start that takes its needles from the program.
static void take_Placement(T_Info_Panel* panel, bool sampleBased) {
    if (!sampleBased || !Sample.Name[0]) return;
    panel->Seq_Centered = Sample.Centered;
    calc_Sample_Offset();
}

static void fill_PressOff_Bounds(T_Info_Panel* panel) {
    if (check_Bounds_PressOff()) return;
    // References into the record: what is computed and corrected below is at once what the screen
    // gets.
    i32 &right = panel->Bound_R, &left = panel->Bound_L, &innerRight = panel->Inner_R,
        &innerLeft = panel->Inner_L;
    calc_Bounds_PressOff(&right, &left);
    if (!is_PressOff_with_Inner_Bounds() || !Sample.Name[0]) return;
    calc_Inner_Bounds_PressOff(&innerRight, &innerLeft, right, left);
    if (innerRight < 1 || innerLeft < 1) return;
    // The inner range is left out of the pressing off. It can reach past an outer bound, and then
    // only one part remains, or none.
    const bool coversRight = innerRight <= right, coversLeft = innerLeft >= left;
    // The inner range lies inside, so a part remains on either side and all four bounds are kept.
    if (!coversRight && !coversLeft) return;
    // Take outer bounds 100 and 300. An inner range of 90 to 180 leaves 181 to 300, one of 220 to
    // 320 leaves 100 to 219, and one of 90 to 320 leaves nothing.
    if (coversRight && coversLeft)
        right = left = 0; // nothing is left to press off
    else if (coversRight)
        right = innerLeft + 1;
    else
        left = innerRight - 1;
    // One range or none is left, so there is no gap to show any more.
    innerRight = innerLeft = 0;
}

static void fill_Sequence_Bounds(T_Info_Panel* panel) {
    switch (panel->Mode) {
    case RUN_PRESSON: {
        take_Placement(panel, PressOn_SampleBased());
        i32 right1 = 0, left1 = 0, right2 = 0, left2 = 0; // bounds of the articles, of a second one if any
        calc_Bounds_PressOn_Gen(&right1, &left1, &right2, &left2, 0);
        panel->Bound_R = right1;
        panel->Bound_L = left1;
        // Turns two articles into one range with a gap: 101 to 200 and 251 to 350 become the
        // bounds 101 and 350 with the inner bounds 201 and 250.
        if (right2 || left2) {
            panel->Bound_L = left2;
            panel->Inner_R = left1 + 1;
            panel->Inner_L = right2 - 1;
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
        panel->Bound_R = right;
        panel->Bound_L = Press_Off_Read_Last();
        // The second article starts at right + second. With right 101, left 200 and an offset of
        // 150 the gap runs from 201 to 250.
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

static void add_Guide(i32* list, i32* nb, i32 guide) {
    // The lists are filled from index 1 and entry 0 stays unused. A guide beyond INFO_YG_MAX - 1
    // is dropped without notice.
    if (*nb < INFO_YG_MAX - 1) list[++*nb] = guide;
}

static void add_Sequence_Guide(T_Info_Panel* panel, i32 guide) {
    // Counts the guide even if its list is already full.
    panel->YG_Nb++;
    if (YG[guide].Right)
        add_Guide(panel->YG_R, &panel->YG_R_Nb, guide);
    else
        add_Guide(panel->YG_L, &panel->YG_L_Nb, guide);
}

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
        // PressOn.YG_List counts from 0, unlike the lists of the record, and only its first three
        // entries are shown.
        for (i32 i = 0; i < PressOn.YG_Nb && i < 3; i++) {
            const i32 guide = PressOn.YG_List[i];
            if (guide < 1 || guide > YG_All.Nb) continue;
            add_Sequence_Guide(panel, guide);
            // The partner has the same place among the left guides: with Nb_R = 8, guide 2 is
            // joined by guide 10. It is listed but not counted in YG_Nb.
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

void fill_Info_Panel(T_Info_Panel* panel, u32 mode) {
    init_Info_Panel(panel);
    // The mode has to be set first, as the functions below read it from the record. For RUN_KNIT
    // fill_Program_Zone() supplies the bounds, and fill_Sequence_Bounds() leaves them alone.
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
    // Closes the list up in its old order: if the second of three guides is a cam guide, the first
    // and third remain and YG_Nb becomes 2. Entries behind YG_Nb are left over from the full copy.
    i32 nb = 0;
    const i32 all = std::min<i32>(from.YG_Nb, 64);
    for (i32 i = 0; i < all; i++)
        if (!motor_is_came_model(from.YG_List[i].YG)) to->YG_List[nb++] = from.YG_List[i];
    to->YG_Nb = nb;
    if (!is_Weaving_Machine()) return;
    for (i32 i = 0; i < nb; i++) {
        const i32 guide = to->YG_List[i].YG;
        if (guide < 1 || guide > YG_All.Nb || YG[guide].Type != GUIDE_WEAVING) continue;
        // The guide that stood first takes the place of the weaving guide, so none is lost.
        std::swap(to->YG_List[0], to->YG_List[i]);
        return;
    }
}

// A plain value gets the feeder's own offset; a reference is resolved when it is drawn.
static i32 tension_Of(i32 feeder, const T_YF_Setting& setting) {
    // Setting.Mode is used as an index without a check; fill_Tensions() lets only 0 to 2 through.
    const i32 by_mode[] = {setting.StBy, setting.Work, setting.Back}, tension = by_mode[setting.Mode];
    const bool plain = get_ParamValue(static_cast<u16>(tension)) == tension;
    return plain ? tension + OffsetTension_YF(feeder, tension) : tension;
}

static void fill_Tensions(T_Info_Panel* panel, const T_CmdStruct& pass) {
    if (!YF_All.Coupled) return;
    for (i32 guide = 1; guide <= YG_All.Nb; guide++) {
        i32 feeders[13] = {};
        const i32 nb = get_YF_from_Str(YG[guide].YarnFeeder, feeders);
        for (i32 i = 0; i < nb; i++) {
            const i32 feeder = feeders[i];
            if (feeder < 1 || feeder > 12) continue;
            const i32 yarn = YF[feeder].YarnNum;
            const T_YF_Setting& setting = pass.YF[feeder].Set[0];
            if (yarn < 1 || yarn > 2 || setting.Mode < 0 || setting.Mode > 2) continue;
            // The two columns are the yarns 1 and 2 of a guide. If two of its feeders carry the
            // same yarn number, the later one in the list is shown.
            panel->YF_Tension[guide][yarn - 1] = tension_Of(feeder, setting);
        }
    }
}

static void fill_Pass(T_Info_Panel* panel, const T_CmdStruct& pass) {
    const T_Repeat &in = pass.Repeats[0], &out = pass.Repeats[1];
    panel->Seq_In = in.Call_Seq;
    panel->Rep_In = in.Repeat_Done;
    panel->RepNb_In = in.Repeat_Nb;
    panel->Seq_Out = out.Call_Seq;
    panel->Rep_Out = out.Repeat_Done;
    panel->RepNb_Out = out.Repeat_Nb;
    panel->pCarSpeed = pass.pCarSpeed;
    panel->pTkDw_Up = pass.TkDw_Open ? nullptr : pass.pTkDw_Up;
    // The field serves two devices: the low take-down has priority, and the comb appears only on
    // machines without it, while it is enabled, in use by the program and part of this pass.
    if (TkDw_Low.With)
        panel->pTorque_Low = pass.pTkDw_Low;
    else if (Comb.Enable && Sample.Data[Sample.Current].WithComb && Comb.State != 0 && pass.Comb_With)
        panel->pTorque_Low = pass.pComb;
    for (i32 s = 0; s < System.Nb; s++) {
        if (pass.S[s].Stitch_F.Set) panel->Stitch_F[s] = pass.S[s].Stitch_F.Value;
        if (pass.S[s].Stitch_B.Set) panel->Stitch_B[s] = pass.S[s].Stitch_B.Value;
        copy_System(&panel->S[s], pass.S[s]);
        // Uses Last_Index, so the caller must have stored the new index before.
        panel->Report[s] = Report_Dir(panel->Last_Index, s);
    }
    fill_Tensions(panel, pass);
    panel->Racking = pass.Racking.Value;
    panel->Racking_Corr = static_cast<u16>(pass.Racking.Correction);
    panel->RowNum = pass.RowNum;
}

static std::string base_Name(const char* name) {
    // Cuts at the last dot only: "a.b.c" becomes "a.b", and a name without a dot stays whole.
    const char* dot = std::strrchr(name, '.');
    return dot ? std::string(name, dot) : std::string(name);
}

static void fill_Batch(T_Info_Panel* panel) {
    const bool running = Work.RunCalc;
    panel->Batch = 1;
    panel->Batch_Done = Work.Pieces_Done;
    // Pieces_ToDo holds what is left: 3 done and 7 to do make a total of 10.
    panel->Batch_Total = Work.Pieces_ToDo + Work.Pieces_Done;
    const i32 current = Package.Current;
    const bool known = current >= 1 && current <= Package.Nb;
    // Blanks replace the old name, and they remain when no panel is current or the batch is not
    // running.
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
        panel->Elapsed = knitting_Time(now);
    }
    // INT32_MAX means that no time has been measured yet; Ref_Time then keeps the -1 set by the
    // caller. A measured 0 is raised to 1.
    if (now.Last_Unstop != INT32_MAX) panel->Ref_Time = std::max(+now.Last_Unstop, 1);
}

static void fill_Single(T_Info_Panel* panel) {
    panel->Batch = 0;
    panel->Count_Done = Work.Pieces_Done;
    panel->Count_Total = Work.Pieces_ToDo + Work.Pieces_Done;
    const i32 last = Work.Time_Last_UnStop, planned = Sample.Data[Sample.Current].PieceTime;
    // The time of the last piece knitted without a stop is preferred to the planned one. If both
    // are absent, Ref_Time stays at -1.
    if (last != INT32_MAX)
        panel->Ref_Time = std::max(last, 1);
    else if (planned)
        panel->Ref_Time = std::max(planned, 1);
    if (Work.RunCalc) panel->Elapsed = knitting_Time();
}

u8 fill_Info_Panel_Running(T_Info_Panel* panel, u32 mode, u8 force) {
    u8 refilled = 0;
    panel->Mode = static_cast<i32>(mode);
    const i32 index = CmdManage.READ_CurrentIndex;
    if (Work.RunCalc && index >= 0 && index < 3) {
        const CmdLock lock; // the calculation thread may soon use the buffer for another pass
        const T_CmdStruct& pass = CmdStruct[index];
        // At the start the buffer may have its number before its pass is computed.
        if (index != panel->Last_Index || force || panel->Step_Kind == 0) {
            init_Info_Panel_Running(panel);
            panel->Last_Index = index;
            panel->Step_Kind = pass.Kind;
            if (panel->Step_Kind) fill_Pass(panel, pass);
            refilled = 1;
        }
        // Renewed on each call during the run, even if the rest of the pass was not copied again.
        panel->Pass_Nb = std::max(static_cast<i32>(pass.PassNum), 0);
    }
    panel->Pass_Total = std::max(Sample.Data[Sample.Current].ModParam.NbPass.load(), 0);
    // A total that the run has already passed is wrong to show: at pass 121 of 120 it is set to 0.
    if (panel->Pass_Total < panel->Pass_Nb) panel->Pass_Total = 0;
    // Defaults for the two functions below, which set these fields only if they have a value.
    panel->Elapsed = 0;
    panel->Ref_Time = -1;
    if (Package.Batch)
        fill_Batch(panel);
    else
        fill_Single(panel);
    return refilled;
}
