// Courses of a transition that knit the old fabric off, that end the transition with jersey, and that widen jersey
// fabric: a narrow edge moves needle by needle over the empty bed where the new panel is wider.
#include "exec/batch/Transition.h"
#include <algorithm>

// ---- Off the needles

void Demaillage(T_Transition* t) {
    i32 lower, upper;
    if (!get_last_panel_bounds(&lower, &upper)) return;
    const T_Range old = current_Limits();
    const i32 all = use_Sel(old);
    for (i32 direction : {0, 1}) {
        course(t, direction);
        yarn(&t->Pass, 1, 0, all, all, STITCH_INTERLOCK, STITCH_INTERLOCK);
        t->Pass.Speed = SPEED_INTERLOCK;
        t->Pass.TakeDown = direction ? TAKE_DOWN_FAST : SPEED_INTERLOCK;
        if (!direction) open_Program(&t->Pass, {old.Low, old.High});
        SetDir(&t->Pass, DIR_LOADUP_RANGE, old.Low, old.High, 1, 0);
        if (direction) SetDir(&t->Pass, DIR_TAKEDOWN, 5, 100, 0, 0);
        end(t, 3);
    }
}

// ---- Jersey at the end

static void PassageJersey(T_Transition* t) {
    const T_Range all = all_Limits();
    const bool front = t->Front = Adapt.Param.Jersey_Front;
    t->In_Jersey = true;
    const i32 every = use_Sel(all);
    for (i32 direction : {0, 1}) { // each bed once
        course(t, direction);
        jersey(&t->Pass, 1, guide(0), !direction, every);
        feed(t, 1, guide(0), all, away(0), away(0), !direction); // fetched first: it may stand anywhere
        row(t, all);
        end(t, direction ? 2 : 1);
    }

    // Half the needles of one bed go over in each course.
    course(t, 0, 99);
    first_Transfer(&t->Pass, front, every, use_Sel(all, 1));
    end(t, 0);
    course(t, 1, PASS_UNSET);
    transfer(&t->Pass, 1, front, use_Sel(all, 2));
    end(t, 0);
    if (System.Nb < 2) { // system 2 is missing: the first half is still to be transferred
        course(t, 0, PASS_UNSET);
        transfer(&t->Pass, 1, front, use_Sel(all, 1));
        end(t, 0);
    }

    repeat(t, Adapt.Param.Cycles_Jersey * (nb_Guides() == 1 ? 2 : 1), [&] {
        for (i32 direction : {0, 1}) {
            course(t, direction, 99);
            for (i32 k = 0; k < 2 && guide(k); k++) {
                jersey(&t->Pass, k + 1, guide(k), front, every, STITCH_JERSEY, PASS_UNSET);
                feed(t, k + 1, guide(k), all, away(k), away(k), !direction && Is_Big_Diminution());
                if (direction) restore_Partner(t, guide(k));
            }
            end(t, front ? 1 : 2);
        }
    });
}
void FinAdaptationJersey(T_Transition* t) {
    if (Adapt.Param.With_Jersey) PassageJersey(t);
}

// ---- The moving edge

struct T_Edge {
    T_Transition* T;
    bool Two = guide(1) != 0;
    i32 step() const { return Two ? 2 : 1; }

    // One course of a window: each guide knits its own range. beside: how much further out the second one stops.
    void course(i32 direction, T_Range first, T_Range second, i32 beside, i32 other = 0) const {
        ::course(T, direction);
        const i32 out = YG_All.Selvedge_First;
        const i32 s = Two && direction ? 2 : 1;
        jersey(&T->Pass, s, guide(0), T->Front, use_Sel(first), STITCH_JERSEY, other);
        feed(T, s, guide(0), first, out, out);
        if (Two) {
            jersey(&T->Pass, 3 - s, guide(1), T->Front, use_Sel(second), STITCH_JERSEY, other);
            feed(T, 3 - s, guide(1), second, out + beside, out + beside);
        }
        if (!direction) row(T, all_Limits());
        // A third guide doesn't knit: it moves outwards when the fabric gets wider.
        if (guide(2) && first.Low == all_Limits().Low) move(T, GO_AT_REVERSAL, guide(2), first.Low - away(2));
        end(T, T->Front ? 1 : 2);
    }
    void enter(T_Range window) const { // before the first course of the program the guides come in
        if (Adapt.Before_Knit) Enter_Adapt_GFS(T, window, false, T->Front);
    }
};

// The window [a, b] of the edge moves by a needle for each guide and pair of courses, over `count` empty needles beside
// `from`; it ends with the last of them, or one before.
static void JAugm(const T_Edge& edge, i32 from, i32 count, bool up) {
    const i32 width = Adapt.Param.Edge - 1;
    T_Range w = up ? T_Range{from - width, from} : T_Range{from, from + width};
    edge.enter(up ? T_Range{w.Low, w.High - 1} : T_Range{w.Low, w.High + 1});
    const auto shifted = [&w](i32 by) { return T_Range{w.Low + by, w.High + by}; };
    for (i32 i = 0; i < count / edge.step(); i++) {
        if (up) {
            edge.course(0, shifted(-1), shifted(-1), 0);
            edge.course(1, shifted(0), shifted(1), 0);
        } else {
            edge.course(0, shifted(0), shifted(-1), 0);
            edge.course(1, shifted(edge.Two ? -1 : 0), shifted(-1), 0);
        }
        w = shifted(up ? edge.step() : -edge.step());
    }
}

// The window gets wider by `count` needles on one side: a needle for each guide and pair of courses.
static T_Range JAugmSpec(const T_Edge& edge, T_Range w, i32 count, bool up) {
    edge.enter(w);
    const T_Range goal = up ? T_Range{w.Low, w.High + count} : T_Range{w.Low - count, w.High};
    const auto grow = [&] {
        w = up ? T_Range{w.Low, std::min(w.High + 1, goal.High)}
               : T_Range{std::max(w.Low - 1, goal.Low), w.High};
        return w;
    };
    for (i32 i = 0; i < (count + edge.step() - 1) / edge.step(); i++)
        for (i32 direction : {0, 1}) {
            const bool grows = up == bool(direction);
            const T_Range first = grows ? grow() : w;
            edge.course(direction, first, grows && edge.Two ? grow() : w, YG_All.Selvedge_Next);
        }
    return w;
}

// From the whole piece to a window at its upper end.
static void ChangePos(const T_Edge& edge, T_Range piece) {
    const T_Range window = {piece.High - Adapt.Param.Edge, piece.High};
    if (window.Low <= piece.Low) return;
    edge.enter(piece);
    edge.course(0, piece, piece, YG_All.Selvedge_Next, PASS_UNSET);
    edge.course(1, window, window, YG_All.Selvedge_Next, PASS_UNSET);
}

void JerseyExec(T_Transition* t, T_Range range, i32 shift) {
    const T_Edge edge = {t};
    const T_AdaptPanel& old = Adapt.Old_Panel;
    const T_Range current = current_Limits();
    // The pieces of the old fabric, from the right, and at last what the new panel has beyond it.
    T_Range pieces[13];
    i32 nb = 0, from = current.Low;
    for (i32 i = 1; i <= old.Nb_Zones; i++) {
        const T_Range zone = {old.Zone[i].From + shift, old.Zone[i].To + shift};
        if (zone.High < from || zone.Low > current.High) continue;
        if (zone.Low > from) pieces[nb++] = {from, zone.Low - 1};
        from = zone.High + 1;
    }
    if (from <= current.High) pieces[nb++] = {from, current.High};
    if (nb == 0) pieces[nb++] = current;
    const i32 last = std::max(range.High, current.High);

    T_Range w = pieces[0];
    const auto widen = [&](i32 count, bool up) { // first the edge gets its full width, then it moves
        const i32 missing = std::clamp(Adapt.Param.Edge - (w.High - w.Low + 1), 0, count);
        if (missing) w = JAugmSpec(edge, w, missing, up);
        count -= missing;
        if (!count) return;
        if (up) {
            ChangePos(edge, w);
            JAugm(edge, w.High + 1, count, true);
            w = {w.High + count - Adapt.Param.Edge + 1, w.High + count};
        } else {
            JAugm(edge, w.Low - 1, count, false);
            w.Low -= count;
        }
    };
    if (range.Low < w.Low) widen(w.Low - range.Low, false);
    for (i32 i = 1; i <= nb; i++) {
        const i32 next = i < nb ? pieces[i].Low : last + 1;
        if (next > w.High + 1) widen(next - w.High - 1, true);
        if (i < nb) w.High = pieces[i].High;
    }

    // From the edge to the full width.
    const T_Range whole = {std::min(range.Low, current.Low), last};
    edge.enter(w);
    edge.course(0, w, w, YG_All.Selvedge_Next);
    edge.course(1, whole, whole, YG_All.Selvedge_Next);
    const bool stays = !Adapt.Param.With_Jersey || t->Front == bool(Adapt.Param.Jersey_Front);
    if (stays && !Diminution_Prevue())
        repeat(t, Adapt.Param.Cycles_Jersey - 1, [&] {
            for (i32 direction : {0, 1}) edge.course(direction, whole, whole, YG_All.Selvedge_Next);
        });
    else
        for (i32 direction : {0, 1}) { // both beds: needles go off, or jersey is wanted on the other bed
            course(t, direction);
            for (i32 k = 0; k < (edge.Two ? 2 : 1); k++) {
                const i32 out = YG_All.Selvedge_First, further = out + YG_All.Selvedge_Next;
                halves(t, k + 1, guide(k), whole, k == direction);
                feed(t, k + 1, guide(k), whole, k ? further : out, k ? out : further);
            }
            row(t, whole);
            end(t, 3);
        }
}
