// Yarn guides of a transition: those of the old panel go aside, those that knit the transition come in and go out,
// those of the new panel come in.
#include "Log.h"
#include "exec/batch/Transition.h"
#include "network/Network.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include <algorithm>

static i32 bed_Sinker(bool front) { return front ? 1 : 2; }
static i32 park_Needle(i32 g) { return Adapt.Park_Pos[g] - Adapt.Needle_Offset; }

// A guide that the new panel doesn't need waits in its trap when the order says so, or when no other place has room.
static bool waits_In_Trap(i32 g) {
    const T_End end = end_Of(side_Of(YG[g]));
    const bool beyond =
        Adapt.Park_Pos[g] != -1 && is_Past(end.Side, needle_Pos(Adapt.Park_Pos[g]), end.trap_Limit());
    return Adapt.Out_YGs[g] && (beyond || NC_GFonTraps());
}

// ---- Aside

// How far beside the fabric each guide of the new panel waits: transition guides first, then in the order in which the
// panel needs them.
static void plan_Distances() {
    T_Weaving_YG_List weaving;
    nb_YG_Weaving_to_Manage(&weaving, 2, 3);
    const i32 step = YG_All.Selvedge_Next;
    i32 base = YG_All.Selvedge_First;
    if (weaving.Nb) base = *std::max_element(weaving.Offset_R, std::end(weaving.Offset_R)) + step;
    std::fill(std::begin(Adapt.Adapt_YG_Pos), std::end(Adapt.Adapt_YG_Pos), -1);
    Adapt.Adapt_YG_Pos[1] = base;
    for (i32 k = 1; k < 3; k++)
        if (guide(k)) Adapt.Adapt_YG_Pos[k + 1] = base += step;

    std::fill(std::begin(Adapt.Sep_Pos), std::end(Adapt.Sep_Pos), -1);
    i32 next_Right = base + step, next_Left = base + (YG_All.With_Motor ? step : 4 * Mc.Gauge);
    for (i32 first = Row_Min(0); first; first = Row_Min(first))
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            if (!Adapt.New_Panel.YG_Used[g] || Adapt.New_Panel.YG_List2[g]) continue;
            if (Sample.Data[Adapt.New_Slot].YG[g].First_Row != first) continue;
            const i32 k = Adapt.Right_YGs[g] ? index_Of(g) : 3;
            i32& next = Adapt.Right_YGs[g] ? next_Right : next_Left;
            Adapt.Sep_Pos[g] = k < 3 ? away(k) : weaving.In_List[g] ? weaving.Offset_R[g] : next;
            if (k == 3 && !weaving.In_List[g]) next += step;
        }
}

static void choose_Traps(u8* to_trap, bool work) {
    const bool all = New_Panel_With_Comb() || No_Intersection_Btw_Panels(),
               knitted = !NC_Adaptation_without_Knit();
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        const bool leaves = waits_In_Trap(g);
        const bool second = Adapt.Busy_YGs[g] && Adapt.New_Panel.YG_Used[g] && Adapt.New_Panel.YG_List2[g];
        if (!all && !((leaves || second) && !(work && is_An_Adapt_YGs(g)))) continue;
        to_trap[g] = knitted;
        Adapt.Free_YGs[g] = 1;
    }
}

// A pair of passes, to the left and to the right, in which guides go aside.
struct T_Aside {
    T_Transition Left, Right;
    i32 System = 1, Moves = 0, Written = 0;
    u8 To_Trap[YG_MAX] = {};
    bool Work = false;

    explicit T_Aside(const T_Transition& t) : Left(t), Right(t) {
        NullPass(&Left.Pass, 0);
        NullPass(&Right.Pass, 1);
    }
    void write() {
        if (System == 1 && !Moves) return;
        Left.Pass.Speed = Right.Pass.Speed = SPEED_WITH_AIR;
        end(&Left, 0);
        end(&Right, 0);
        System = 1;
        Moves = 0;
        Written = 1;
    }
};

// Needle beside which a guide is to stand; `now` when it may stay.
static i32 aside_Needle(const T_Aside& aside, i32 g, i32 now) {
    const bool right = Adapt.Right_YGs[g], out = Adapt.Out_YGs[g], wider = aside.Left.Step_by_Step;
    const bool parked = Adapt.Park_Pos[g] != -1;
    const i32 current = Adapt.Limits_Current[!right], reference = Adapt.Park_Ref[!right];
    const i32 own = index_Of(g);
    if (own < 3 && aside.Work && !NC_Adaptation_without_Knit())
        return right ? current - away(own) : current + away(own);
    if (out && wider && parked) return park_Needle(g); // the new panel may knit at any other place
    const i32 edge = wider || is_An_Adapt_YGs(g) ? current : reference;
    if (!right) {
        if (!out) return edge + Adapt.Sep_Pos[g];
        return parked ? park_Needle(g) : now;
    }
    const i32 beside = edge - Adapt.Sep_Pos[g];
    bool taken = out; // another guide is parked as near to the fabric: all go to their own park needles
    for (i32 k = 1; k <= YG_All.Nb_R && !Is_Big_Adaptation(); k++)
        taken |= Adapt.Park_Pos[k] != -1 && park_Needle(k) >= beside;
    return taken ? park_Needle(g) : beside;
}

static void put_Aside(T_Aside* aside, i32 g) {
    const bool right = Adapt.Right_YGs[g], to_trap = aside->To_Trap[g];
    const i32 now = pos_Needle(YG[g].Pos_EndOfWork) - Adapt.Needle_Offset;
    const i32 target = aside_Needle(*aside, g, now);
    if (now == target && !to_trap) return;
    if (!to_trap) NC_Set_YG_Managed(g);
    T_Transition* home = right ? &aside->Right : &aside->Left; // runs towards its traps
    if (YG_All.With_Motor) {
        i32 needle = target;
        if (to_trap && (Adapt.Park_Pos[g] == -1 || No_Intersection_Btw_Panels()))
            needle = now;
        else if (to_trap)
            needle = park_Needle(g) + Adapt.Limits_Current[!right] - Adapt.Park_Ref[!right];
        move(&aside->Left, GO_BEFORE_PASS, g, needle);
        if (to_trap) send_To_Trap(home, g, right ? GO_BEFORE_PASS : GO_AT_REVERSAL);
        aside->Moves++;
        return;
    }
    const i32 s = aside->System++, top = std::max(now, target) + YG_All.Selvedge_First;
    aside->Left.Pass.S[s].YG[g] = 1;
    SetDir(&aside->Left.Pass, DIR_STOPS, g, now, top, 3);
    if (right) aside->Right.Pass.S[s].YG[g] = 1;
    if (right && !to_trap) SetDir(&aside->Right.Pass, DIR_STOPS, g, target, top, 3);
    if (to_trap) send_To_Trap(home, g, GO_BEFORE_PASS);
    if (aside->System > System.Nb) aside->write();
}

i32 Ecarter_GFs(T_Transition* t) {
    AdaptAig();
    plan_Distances();
    const i32 *current = Adapt.Limits_Current, *next = Adapt.Limits_New;
    const i32 shift = Adapt.New_Panel.Bed_Offset - Adapt.Needle_Offset;
    const i32* article = Adapt.New_Panel.Article_Bounds;
    Adapt.Park_Ref[0] = std::min(current[0], YG_All.With_Motor ? next[0] : article[0] + shift);
    Adapt.Park_Ref[1] = std::max(current[1], YG_All.With_Motor ? next[1] : article[1] + shift);

    if (GF_Empty(Adapt.Busy_YGs)) return 0;
    T_Aside aside(*t);
    aside.Work = Adaptation_Work();
    choose_Traps(aside.To_Trap, aside.Work);
    for (const bool right : {true, false}) {
        for (i32 g = 1; g <= YG_All.Nb; g++)
            if (Adapt.Busy_YGs[g] && bool(Adapt.Right_YGs[g]) == right && !is_YG_type_cam(YG[g].Type))
                put_Aside(&aside, g);
        if (!YG_All.With_Motor) aside.write();
    }
    aside.write();
    return aside.Written;
}

// ---- The guides that knit the transition

// Transition guide k in a course to the left: out of its trap, or fetched from where it waits.
static void Manage_Adapt_GF_RL(T_Transition* t, T_Range range, i32 s, i32 k) {
    const i32 g = guide(k), a = away(k);
    const bool comes = Adapt.Free_YGs[g];
    if (comes && !YG_All.With_Motor) {
        const i32 beside = YG_All.Selvedge_First + k * YG_All.Selvedge_Next;
        from_Trap(t, s, g, range, beside, beside);
        return;
    }
    knit_pass_with_air(&t->Pass, s, g, range.Low, range.High, range.Low - a, range.High + a, t->Record);
    if (comes)
        from_Trap(t, s, g, range, a, a);
    else if (YG_All.With_Motor)
        SetDir_24(&t->Pass, DIR_MOVE, g, 0, before_Traps(range.Low - a), 0);
}

// Odd and even needles by system, so that the beds complete each other; or one bed.
static void enter_Sels(T_Transition* t, i32 s, i32 g, T_Range range, bool interlock, bool front) {
    if (interlock)
        halves(t, s, g, range, odd(s) != t->Pass.Direction);
    else
        jersey(&t->Pass, s, g, front, use_Sel(range));
}
static void end_Entering(T_Transition* t, T_Range range, T_Range fabric, bool interlock, bool front) {
    row(t, fabric);
    SetDir(&t->Pass, DIR_LOADUP_RANGE, range.Low, range.High, 1, 0);
    end(t, interlock ? 3 : bed_Sinker(front));
}

void Enter_Adapt_GF_RL(T_Transition* t, T_Range range, bool interlock, bool front) {
    my_assert_Text(guide(0) != 0, "adapt->Param.YGs[0] != 0");
    course(t, 0);
    for (i32 k = 0; k < nb_Guides(); k++) {
        enter_Sels(t, k + 1, guide(k), range, interlock, front);
        Manage_Adapt_GF_RL(t, range, k + 1, k);
    }
    end_Entering(t, range, {Adapt.Limits_Current[0], range.High}, interlock, front);
}

void Enter_Adapt_GF_LR(T_Transition* t, T_Range range, bool interlock, bool front) {
    my_assert_Text(guide(0) != 0, "adapt->Param.YGs[0] != 0");
    course(t, 1);
    if (Is_Big_Augmentation() && Adapt.Limits_Current[0] != range.Low)
        keep_Distance(t, ON_THE_RIGHT, GO_BEFORE_PASS, Adapt.Limits_All[0]);
    for (i32 k = 0; k < nb_Guides(); k++) {
        const i32 s = nb_Guides() - k;
        enter_Sels(t, s, guide(k), range, interlock, front);
        feed(t, s, guide(k), range, away(k), away(k));
    }
    end_Entering(t, range, range, interlock, front);
}

void Enter_Adapt_GFS(T_Transition* t, T_Range range, bool interlock, bool front) {
    const T_Range current = current_Limits(), window = {current.Low, range.High};
    // Three guides have no room in one course: the third comes in alone. Jersey can't cast on over a hole.
    if (guide(2) && Adapt.Free_YGs[guide(2)]) {
        const T_Range alone = interlock ? current : window;
        course(t, 0);
        enter_Sels(t, 1, guide(2), alone, interlock, front);
        Manage_Adapt_GF_RL(t, alone, 1, 2);
        end_Entering(t, alone, alone, interlock, front);
        course(t, 1);
        enter_Sels(t, 1, guide(2), alone, interlock, front);
        feed(t, 1, guide(2), alone, away(2), away(2));
        end(t, interlock ? 3 : bed_Sinker(front));
    }
    const bool step = t->Step_by_Step;
    Enter_Adapt_GF_RL(t, step ? current : window, interlock, front);
    Enter_Adapt_GF_LR(t, step ? current : range, interlock, front);
}

// ---- The guides that have knitted the transition go out

static bool leaves_To_Trap(i32 g) { return Adapt.New_Panel.YG_List2[g] || waits_In_Trap(g); }
static i32 rest_Needle(i32 g, bool big) {
    if (Adapt.Out_YGs[g]) return park_Needle(g);
    return (big ? Adapt.Limits_New[0] : Adapt.Park_Ref[0]) - Adapt.Sep_Pos[g];
}

// Knits a last course to the right.
static void Sortir_GF(T_Transition* t, i32 k, T_Range range) {
    const i32 g = guide(k), a = away(k);
    code_knit_sel(t, k + 1, g, range);
    Adapt.Free_YGs[g] = leaves_To_Trap(g);
    if (Adapt.Free_YGs[g]) {
        feed(t, k + 1, g, range, a, a);
        send_To_Trap(t, g);
    } else {
        NC_Set_YG_Managed(g);
        feed(t, k + 1, g, range, range.Low - rest_Needle(g, Is_Big_Diminution()), a);
    }
    restore_Partner(t, g);
}

static void Move_Adapt_YG(T_Transition* t, i32 k) {
    const i32 g = guide(k);
    Adapt.Free_YGs[g] = leaves_To_Trap(g);
    if (Adapt.Free_YGs[g]) {
        send_To_Trap(t, g);
    } else {
        NC_Set_YG_Managed(g);
        move(t, GO_BEFORE_PASS, g, rest_Needle(g, Is_Big_Adaptation()));
    }
    restore_Partner(t, g);
}

void Sortir_Adapt_GFs(T_Transition* t, T_Range range) {
    const i32 n = nb_Guides();
    bool any = false;
    for (i32 k = 0; k < n; k++) {
        if (Adapt.Free_YGs[guide(k)]) return; // in its trap: these guides have not knitted
        any |= Adapt.Out_YGs[guide(k)] || Adapt.New_Panel.YG_List2[guide(k)];
    }
    if (!any) return;
    // Solenoid guides can only move with a system, which then knits.
    if (Is_Big_Adaptation() && YG_All.With_Motor) {
        course(t, 1);
        for (i32 k = n - 1; k >= 0; k--) Move_Adapt_YG(t, k);
        end(t, 0);
        return;
    }
    const i32 knit =
        Diminution_Prevue() && YG_All.With_Motor ? 1 : n; // the others wait beside the old fabric
    course(t, 0);
    for (i32 k = 0; k < knit; k++) {
        code_knit_sel(t, k + 1, guide(k), range);
        feed(t, k + 1, guide(k), range, away(k), away(k), true);
    }
    end(t, 3);
    course(t, 1);
    for (i32 k = n - 1; k >= 0; k--) k < knit ? Sortir_GF(t, k, range) : Move_Adapt_YG(t, k);
    end(t, 3);
}

void adapt_yg_pass(T_Transition* t, i32 g, T_Range range, i32 cut, i32 direction) {
    const bool alone = System.Nb < 2; // one system: the needles are knitted off in the next pass
    const i32 s = direction && !alone ? 2 : 1;
    const T_Range off = direction ? T_Range{cut + 1, range.High} : T_Range{range.Low, cut - 1};
    course(t, direction);
    code_knit_sel(t, s, g, range);
    if (!alone) knit_Off(t, 3 - s, off);
    feed(t, s, g, range, away(0), away(0), true);
    row(t, direction ? T_Range{range.Low, cut} : T_Range{cut, range.High});
    if (off.Low <= off.High && (direction ? Is_Big_Left_Diminution() : Is_Big_Right_Diminution()))
        keep_Distance(t, direction ? ON_THE_LEFT : ON_THE_RIGHT, GO_AT_REVERSAL, cut);
    end(t, 3);
    if (!alone || off.Low > off.High) return;
    course(t, !direction);
    knit_Off(t, 1, off);
    end(t, 3);
}

// ---- The new panel's guides

// One or two guides of a side, as many as there are systems, knit from their traps over the fabric, and back to the
// place where they wait for the panel.
static void insert_two_yg_pass(T_Transition* t, const i32 (&pair)[2], T_Range range) {
    const bool right = YG[pair[0]].Right;
    const i32 next = YG_All.Selvedge_Next;
    for (const bool comes : {true, false}) {
        course(t, right != comes);
        for (i32 i = 0; i < 2 && pair[i]; i++) {
            const i32 g = pair[i], s = t->Pass.Direction ? std::min(System.Nb, 2) - i : i + 1;
            const i32 over = away(0) + i * next + next / 2;
            code_knit_sel(t, s, g, range);
            if (comes) {
                knit_pass_with_air(&t->Pass, s, g, range.Low, range.High, range.Low - over, range.High + over,
                                   t->Record);
                from_Trap(t, s, g, range, over, over);
            } else {
                feed(t, s, g, range, right ? Adapt.Sep_Pos[g] : over, right ? over : Adapt.Sep_Pos[g]);
                restore_Partner(t, g);
            }
        }
        end(t, 3);
    }
}

void Insert_YGs(T_Transition* t) {
    const T_Range whole = new_Limits();
    const i32 beyond = away(0) + YG_All.Selvedge_Next + YG_All.Selvedge_Next / 2;
    const i32 step = std::min(System.Nb, 2);
    for (const bool right : {true, false}) {
        i32 list[YG_MAX + 1] = {}, nb = 0;
        for (i32 g = right ? YG_All.Nb_R : YG_All.Nb; g > (right ? 0 : YG_All.Nb_R); g--)
            if (is_Introduced(g) && YG[g].Type != GUIDE_WEAVING && !is_YG_type_cam(YG[g].Type))
                list[nb++] = g;
        T_Range edge = whole; // a few needles; all, if the guides would stand over the fabric
        for (i32 i = 0; i < nb; i += step) {
            if (right) {
                edge.High = std::min(edge.High, edge.Low + i + 20);
                if (whole.High < edge.High + beyond) edge.High = whole.High;
            } else {
                edge.Low = std::max(edge.Low, edge.High + i - 20);
                if (edge.Low - beyond < whole.Low) edge.Low = whole.Low;
            }
            insert_two_yg_pass(t, {list[i], step == 2 ? list[i + 1] : 0}, edge);
        }
    }
}
