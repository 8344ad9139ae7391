#include "exec/Hanging.h"
#include "exec/Executer.h"
#include "exec/Knit.h"
#include "exec/sequences/Bounds.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include <algorithm>

static struct T_Old { // needles with fabric of an earlier program that no pass has selected yet; 0 = none
    i32 First, Last;
} Old[2],    // its articles
    Unknown; // needles where fabric may hang without a record of it

static T_Fabric recorded() {
    return {PressOff.Bound_R, PressOff.Bound_L, Press_Off_Read_Offset_MA(),
            PressOff.MultiArticle ? PressOff.Wider_MA.load() : 0, PressOff.Maybe_More};
}

static i32 last_Needle(const T_Fabric& fabric) { return fabric.Last + fabric.Offset + fabric.Wider; }

static void record(const T_Fabric& fabric, u8 merge = 0) {
    Press_Off_Set_Bounds(fabric.Last, fabric.First, merge, fabric.Offset, fabric.Wider);
}

void begin_Fabric() {
    const T_Fabric fabric = CmdStruct[0].Fabric_Before = CmdStruct[0].Fabric_After = recorded();
    Old[0] = Old[1] = {};
    if (fabric.First > 0) Old[0] = {fabric.First, fabric.Last};
    if (fabric.Offset) Old[1] = {fabric.First + fabric.Offset, last_Needle(fabric)};
    Unknown = {};
    if (PressOff.Maybe_More || fabric.First == -1) Unknown = {1, Mc.NbNeedles};
}

// Old fabric that no pass has selected yet hangs beside the work.
static void keep_Old_Fabric() {
    for (const T_Old& old : Old)
        if (old.First) record({old.First, old.Last}, 1);
}

// Removes the needles that a pass selects from the range. A single article has a part on either side of them.
static void take_Up(T_Old& old, i32 first, i32 last) {
    if (first > last || first > old.Last || last < old.First) return;
    if (&old == &Old[0] && !Old[1].First && first > old.First && last < old.Last) {
        Old[1] = {last + 1, old.Last};
        old.Last = first - 1;
    }
    if (first <= old.First) old.First = last + 1;
    if (last >= old.Last) old.Last = first - 1;
    if (old.First > old.Last) old = {};
}

void expect_Fabric(const T_Fabric& work) {
    begin_Fabric();
    for (T_Old& old : Old) {
        take_Up(old, work.First, work.Last);
        if (work.Offset) take_Up(old, work.First + work.Offset, last_Needle(work));
    }
    record(work);
    keep_Old_Fabric();
}

static T_Fabric fabric_Of(const T_Course& pass) {
    if (!pass.MultiArticle) return {pass.Needle_R, pass.Needle_L};
    return {pass.Needle_R, pass.Needle_L, pass.Art_Dist,
            pass.Art2_Last - pass.Art2_First - (pass.Art1_Last - pass.Art1_First)};
}

void restore_Fabric(const T_Course& pass) {
    if (!Sel_All.Enable) return;
    record(fabric_Of(pass));
    PressOff.Maybe_More = 1;
}

static bool brings_Yarn(const T_CmdStruct& pass) {
    return std::any_of(pass.S, pass.S + System.Nb, [](const T_CmdSystem& system) {
        return system.YG_Nb > 0 && system.Sel_First <= system.Sel_Last;
    });
}

// After a pass without yarn: only needles that had loops before it can still have some.
static void lose_Loops(const T_Fabric& before) {
    const i32 first = std::max<i32>(PressOff.Bound_R, before.First);
    const i32 last = std::min(Press_Off_Read_Last(), last_Needle(before));
    if (before.First == -1 || PressOff.Bound_R <= 0) return;
    if (before.Maybe_More && !Unknown.First && (first != PressOff.Bound_R || last != Press_Off_Read_Last()))
        Unknown = {PressOff.Bound_R, std::min<i32>(Press_Off_Read_Last(), Mc.NbNeedles)}; // may have loops
    if (before.First == 0 || first > last)
        record({0, 0});
    else if (first != PressOff.Bound_R || last != Press_Off_Read_Last())
        record({first, last});
}

// The needles between the two articles of a pass, when it selects none of them: one selection can cover both articles
// and leave these out. Otherwise an empty range behind the bed.
static T_Old left_Out(const T_CmdStruct& pass, const T_Fabric& work) {
    const T_Old none = {Mc.NbNeedles + 1, Mc.NbNeedles},
                between = {work.Last + 1, work.First + work.Offset - 1};
    if (work.First <= 0 || between.First > between.Last) return none;
    for (const T_CmdSel& sel : pass.pCmdSel) {
        if (sel.Sel < 0) continue;
        const i32 last = std::min<i32>(between.Last, sel.Last_Mac);
        for (i32 n = std::max<i32>(between.First, sel.First_Mac); n <= last; n++) {
            const i32 bit = n - sel.First_Mac;
            if (pSelSet[sel.Sel].pData[bit / 8] >> bit % 8 & 1) return none;
        }
    }
    return between;
}

void follow_Fabric(T_CmdStruct& pass) {
    pass.Fabric_Before = pass.Fabric_After = recorded();
    if (!Sel_All.Enable) return; // selectors switched off: no needle moves, the fabric stays as it is
    if (Work.Mode_Run == RUN_AUTOSTART_5 || McState.AutoStartEndPanel_Done) return; // guides go home
    const T_Fabric work = fabric_Of(pass);
    const T_Old free = left_Out(pass, work);
    for (i32 s = 0; s < System.Nb; s++)
        for (T_Old* old : {&Old[0], &Old[1], &Unknown}) {
            const i32 first = pass.S[s].Sel_First, last = pass.S[s].Sel_Last;
            take_Up(*old, first, std::min(last, free.First - 1));
            take_Up(*old, std::max(first, free.Last + 1), last);
        }

    // Passes that don't say where their fabric is: press-off, a run without a program, programs that first move guides.
    const bool silent = pass.Needle_R == -1 && pass.Needle_L == -1;
    if (silent && (FnCalc != calc_Knit || Work.Nb_Pass == 0 || Package.Synth_Panel)) return;
    record(work);
    if (!silent) keep_Old_Fabric();
    if (!brings_Yarn(pass)) lose_Loops(pass.Fabric_Before);
    PressOff.Maybe_More = Unknown.First != 0;
    if (PressOff.Maybe_More && PressOff.Bound_R == 0) record({});
    pass.Fabric_After = recorded();
}

void settle_Fabric(const T_CmdStruct& pass, bool begun, bool stopped) {
    record(begun && !stopped ? pass.Fabric_After : pass.Fabric_Before);
    if (begun && stopped && pass.Fabric_Before.First != -1) record(pass.Fabric_After, 1);
    PressOff.Maybe_More = (begun && !stopped ? pass.Fabric_After : pass.Fabric_Before).Maybe_More;
}
