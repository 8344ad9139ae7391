// Which courses lead from one panel to the next, and in which order.
#include "carriage/CarriageSecurity.h"
#include "exec/StdParams.h"
#include "exec/batch/Batch.h"
#include "exec/batch/Transition.h"
#include "hmi/Questions.h"
#include "network/Network.h"
#include "program/Writer.h"
#include "records/Fabric.h"
#include "records/Sample.h"
#include <algorithm>

void set_FloatParam_Adapt() {
    const auto& param = Adapt.Param;
    auto& params = Adapt.Std_Params;
    set_StdParams(
        {{params.Speed[0], "ADC0", param.Speed_Car},
         {params.Speed[3], "ADC3", 35, TXT_INTERLOCK_CARRIAGE_SPEED},
         {params.TkDw[0], "ADT0", param.Speed_TkDw},
         {params.TkDw[2], "ADT2", TkDw_Up.Fast.Value, TXT_TAKE_DOWN_SPEED}, // while old fabric falls off
         {params.Stitch[0], "ADS0", param.Stitch_Adaptation},
         {params.Stitch[1], "ADS1", param.Stitch_Jersey},
         {params.Stitch[2], "ADS2", param.Stitch_PressOff},
         {params.Stitch[3], "ADS3", param.Stitch_Reception},
         {params.Stitch[4], "ADS4", param.Stitch_Transmission}});
}

enum T_Block { INTERLOCK, JERSEY }; // how the fabric is separated; any other value: not at all

static bool wants_Guides() { return Diminution_Prevue() || Introduction_Prevue(); }

static void begin_On_New() {
    set_Limits(Adapt.Limits_Current, new_Limits());
    set_Limits(Adapt.Limits_All, new_Limits());
}

static i32 Adaptation_Interlock(T_Transition* t) {
    const bool anew = is_New_Start();
    if (anew) begin_On_New();
    const bool whole = anew || Augmentation_Prevue() || has_Hole();
    if (!whole && !wants_Guides()) return 0;
    Enter_Adapt_GFS(t, all_Limits(), true, false);
    Augmentation(t, whole ? Adapt.Param.Cycles_Interlock : Adapt.Param.Cycles_ProtLock);
    if (anew || !Is_Big_Diminution()) FinAdaptationJersey(t);
    return 1;
}

static i32 Adaptation_Jersey(T_Transition* t) {
    const i32 shift = Adapt.Old_Panel.Bed_Offset - Adapt.Needle_Offset;
    const bool anew = is_New_Start();
    if (!anew) {
        if (Augmentation_Prevue() || (has_Hole() && !wants_Guides())) {
            JerseyExec(t, all_Limits(), shift);
            if (!t->In_Jersey) FinAdaptationJersey(t);
            return 1;
        }
        if (!wants_Guides()) return 0;
    } else {
        begin_On_New();
    }
    if (!anew && has_Hole())
        JerseyExec(t, all_Limits(), shift);
    else
        Enter_Adapt_GFS(t, all_Limits(), true, false);
    Augmentation(t, anew ? Adapt.Param.Cycles_Interlock : Adapt.Param.Cycles_ProtLock);
    FinAdaptationJersey(t);
    return 1;
}

// Takes the bounds and guide sets of both panels into the work area.
static void compare_Panels() {
    const T_AdaptPanel &old = Adapt.Old_Panel, &next = Adapt.New_Panel;
    std::copy_n(next.Knit_Bounds, 2, Adapt.Limits_New);
    std::copy_n(next.Jersey_Bounds, 2, Adapt.Limits_Jersey);
    std::copy_n(old.Article_Bounds, 2, Adapt.Limits_Current);
    Gf_Copy(Adapt.Free_YGs, Adapt.Busy_YGs);
    Gf_Not(Adapt.Busy_YGs);
    Adapt.Busy_YGs[0] = 0; // no guide
    Gf_Compl(Adapt.Busy_YGs, next.YG_Used, Adapt.Out_YGs);
}
// Lets all needles count from the lower bed offset of the two panels.
static void align_Panels(i32 slot) {
    const i32 old = Adapt.Old_Panel.Bed_Offset, next = Sample.Data[slot].Bed_Offset,
              base = std::min(old, next);
    Correction_Limites_Current(old - base);
    for (i32* bound :
         {&Adapt.Limits_New[0], &Adapt.Limits_New[1], &Adapt.Limits_Jersey[0], &Adapt.Limits_Jersey[1]})
        AdjustAig(bound, next - base);
    Adapt.Needle_Offset = base;
}

// A weaving guide in the fabric would stop the transition guides on its track.
static bool is_Track_Taken() {
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (Adapt.Busy_YGs[g] && YG[g].Type == GUIDE_WEAVING && are_Adapt_YGs_onSameTrack(g)) return true;
    return false;
}

static i32 lead_Over(T_Transition* t, i32 mode) {
    const bool apart = No_Intersection_Btw_Panels();
    if (!t->In_Jersey || Is_Big_Diminution() || apart) mode = INTERLOCK;
    t->Step_by_Step = Is_Big_Augmentation() && mode == INTERLOCK; // a jersey edge needs no waiting guides
    i32 written = Ecarter_GFs(t);
    if (NC_Adaptation_without_Knit()) return written;
    if (apart) Demaillage(t);
    if (mode == INTERLOCK)
        written |= Adaptation_Interlock(t);
    else if (mode == JERSEY)
        written |= Adaptation_Jersey(t);
    else if (Augmentation_Prevue() || has_Hole())
        t->In_Jersey = false; // the guides cast on empty needles
    const bool weaving = Introduction_Trameur_Prevue();
    if (Diminution_Prevue() || weaving) {
        if (Adapt.Free_YGs[guide(0)]) // it knits
            Enter_Adapt_GFS(t, current_Limits(), !t->In_Jersey, t->Front);
        written = 1;
    }
    if (Diminution_Prevue()) Diminutions(t);
    if (weaving) Insert_Weaving_YGs(t);
    Sortir_Adapt_GFs(t, new_Limits());
    if (Introduction_Prevue()) {
        Insert_YGs(t);
        written = 1;
    }
    for (i32 g = 1; g <= YG_All.Nb; g++) // the program's guides
        if (!Adapt.Free_YGs[g] || is_An_Adapt_YGs(g)) Adapt.Busy_YGs[g] = 1;
    return written;
}

// Whether there is a guide to knit the transition, or no need for one. When all right guides are switched off it is a
// left one, which can't go out again: the new panel must use it too.
static bool has_Guide() {
    const i32 g = guide(0);
    return Adapt.Right_YGs[g] || Adapt.New_Panel.YG_Used[g] || !(Adaptation_Work() || Adapt.Busy_YGs[g]);
}

// 1 written, 0 nothing to do; below 0: minus the comment that says why the new panel can't follow.
static i32 plan(i32 old_slot, i32 new_slot, i32 mode) {
    Adapt.First_Pass = Adapt.Before_Knit = 1;
    Adapt.With_Comb = 0;
    Adapt.Seq_Last = 1;
    Adapt.Sel_Last = 0;
    Adapt.New_Slot = new_slot;
    Init_DEZBuffer();
    set_FloatParam_Adapt();
    compare_Panels();
    if (is_Track_Taken()) return -TXT_WEAVING_ON_SAME_TRACK;
    if (!NC_Adaptation_without_Knit())
        for (i32 g = 1; g <= YG_All.Nb; g++)
            if (is_An_Adapt_YGs(g) && !Adapt.New_Panel.YG_Used[g]) Adapt.Out_YGs[g] = 1;
    align_Panels(new_slot);

    T_Transition t;
    i32 written;
    i16 positions[YG_MAX];
    T_YG_Conflicts record;
    if ((old_slot == new_slot || old_slot == -1) && !Adaptation_Work()) {
        written = Ecarter_GFs(&t);
        if (!Old_Panel_With_Comb() && New_Panel_With_Comb()) {
            Demaillage(&t);
            written = 1;
        }
    } else if (!has_Guide()) {
        return -TXT_CHECK_TRANSITION_GUIDES;
    } else {
        read_Positions(positions);
        init_conflicts(positions, &record, Adapt.Needle_Offset);
        if (YG_All.With_Motor) t.Record = &record;
        written = lead_Over(&t, mode);
    }
    if (t.Last == 0) { // the panel begins with a pass to the left
        course(&t, 1);
        end(&t, 0);
    }
    return written;
}

i32 write_Adaptation(i32 old_slot, i32 new_slot, i32* obstacle) {
    u8 free_Guides[YG_MAX];
    std::copy_n(Adapt.Free_YGs, YG_MAX, free_Guides);
    Adapt.Spare_Full = 1;
    i32 written = 0;
    for (i32 mode : {i32(Adapt.Param.Mode), i32(INTERLOCK)}) { // interlock needs the fewest selections
        Adapt.Full = 0;
        written = plan(old_slot, new_slot, mode);
        if (!Adapt.Full) break;
        free_Adaptation();
        init_Adaptation_Struct();
        std::copy_n(free_Guides, YG_MAX, Adapt.Free_YGs);
    }
    *obstacle = Adapt.Full ? TXT_CHECK_TRANSITION_GUIDES : std::max(-written, 0);
    Adapt.Spare_Full = Adapt.Full = 0;
    return *obstacle ? 0 : written;
}

i32 Create_Adaptation(i32 old_slot, i32 new_slot, u8* abort) {
    i32 obstacle;
    const i32 written = write_Adaptation(old_slot, new_slot, &obstacle);
    *abort = obstacle != 0;
    if (!obstacle) return written;
    abort_Work();
    get_Alarm_Confirmation(ALARM_GUIDE_UNUSABLE, obstacle, ASK_OK);
    set_Abort_Production();
    return 0;
}
