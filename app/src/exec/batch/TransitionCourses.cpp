// The operations that the generators of a transition compose their courses with.
#include "exec/batch/Transition.h"
#include "records/Fabric.h"
#include <algorithm>
#include <cstring>

// Builds courses one at a time in the transition's pass: course() begins one, the needle and guide
// operations add selections, stitches and guide movements, and end() writes it to the current
// sequence. The same pass is used again, so a course must be ended before the next begins. Between
// courses the transition carries the last direction, the interlock parity, the jersey state and,
// when followed, the guide positions.
constexpr size_t SEL_RECORD = 176;

i32 use_Sel(T_Range range, i32 parity) {
    const i32 number = new_Sel(range.Low, range.High, parity);
    // The number goes back unchecked, since write_Adaptation drops a plan that has set Full.
    if (Adapt.Full) return number;
    u8*& coded = Adapt.Sel[number];
    for (i32 i = 1; coded && i < number; i++) {
        if (!Adapt.Sel[i] || std::memcmp(Adapt.Sel[i], coded, SEL_RECORD) != 0) continue;
        // Stepping Sel_Last back with the deletion lets the number be given out again.
        delete[] coded;
        coded = nullptr;
        Adapt.Sel_Last--;
        return i;
    }
    return number;
}

void course(T_Transition* t, i32 direction, i32 racking) {
    // Recurses only once: after a course to the right, another to the right first writes an empty
    // one to the left, so Last differs.
    if (t->Last == direction) {
        course(t, !direction);
        end(t, 0);
    }
    begin_Pass(&t->Pass, direction, racking, PASS_UNSET);
    t->Last = direction;
}
void row(T_Transition* t, T_Range fabric) { SetDir(&t->Pass, DIR_ROW, 1, 1, fabric.Low, fabric.High); }
void end(T_Transition* t, i32 sinker) { end_Pass(&t->Pass, sinker, t->Sequence); }

// ---- Needles

void halves(T_Transition* t, i32 s, i32 g, T_Range range, bool odd_front) {
    t->In_Jersey = false;
    const i32 odd = use_Sel(range, 1), even = use_Sel(range, 2);
    interlock(&t->Pass, s, g, odd, even, !odd_front);
}

void code_knit_sel(T_Transition* t, i32 s, i32 g, T_Range range) {
    if (t->In_Jersey) {
        jersey(&t->Pass, s, g, t->Front, use_Sel(range), STITCH_JERSEY, PASS_UNSET);
        return;
    }
    halves(t, s, g, range, t->Parity == 0);
    // The next feed swaps the beds: odd needles in front at parity 0, even ones at 1, so two feeds
    // fill both beds.
    t->Parity ^= 1;
}

void knit_Off(T_Transition* t, i32 s, T_Range range) {
    // Empty when nothing lies beyond the cut, as with cut + 1 above High.
    if (range.Low > range.High) return;
    const i32 all = use_Sel(range);
    yarn(&t->Pass, s, 0, all, all, STITCH_SLACK, STITCH_SLACK);
}

// ---- Guides

i32 index_Of(i32 g) {
    i32 k = 0;
    while (k < 3 && guide(k) != g) k++;
    return k;
}

void feed(T_Transition* t, i32 s, i32 g, T_Range range, i32 low, i32 high, bool fetch) {
    const i32 from = range.Low - low, to = range.High + high;
    if (fetch && YG_All.With_Motor)
        SetDir_24(&t->Pass, DIR_MOVE, g, 0, before_Traps(t->Pass.Direction ? to : from), 0);
    knit_pass(&t->Pass, s, g, range.Low, range.High, from, to, t->Record);
}

static void put(T_Transition* t, i32 g, i16 pos) {
    if (!t->Record) return;
    follow(t->Record, g, pos);
    calc_YG_Weaving_OnSameTrack(t->Record, 0);
}
void move(T_Transition* t, T_DirectiveMoment moment, i32 g, i32 needle) {
    if (!YG_All.With_Motor) return;
    needle = before_Traps(needle);
    SetDir_24(&t->Pass, DIR_MOVE, moment + g, 0, needle, 0);
    // The directive counts from Needle_Offset, the record in bed needles: needle 20 at offset 100
    // is followed as 120.
    put(t, g, needle_Pos(needle + Adapt.Needle_Offset));
}
void send_To_Trap(T_Transition* t, i32 g, T_DirectiveMoment moment) {
    to_Trap(&t->Pass, g, t->Record, moment);
    if (t->Record && YG_All.With_Motor) calc_YG_Weaving_OnSameTrack(t->Record, 0);
}

void from_Trap(T_Transition* t, i32 s, i32 g, T_Range range, i32 low, i32 high, i32 seconds) {
    const i32 from = before_Traps(range.Low - low), to = before_Traps(range.High + high);
    if (YG_All.With_Motor) {
        SetDir(&t->Pass, DIR_MOTOR_FROM_TRAP, g, 0, t->Pass.Direction ? to : from, GUIDE_SPEED_1);
        if (LoadUp.With_Motor) SetDir(&t->Pass, DIR_TAKEDOWN, seconds, 100, 0, 0);
    } else {
        t->Pass.S[s].YG[g] = 1;
        SetDir(&t->Pass, DIR_FROM_TRAP, g, from, to, 3);
    }
    SetDir_Open_Trap(&t->Pass, g);
    // From here on is_In_Fabric can count the guide, so keep_Distance moves it too.
    Adapt.Free_YGs[g] = 0;
}

void restore_Partner(T_Transition* t, i32 g) {
    restore_pos_sametrack(&t->Pass, g, t->Record, GO_AT_REVERSAL);
}

void keep_Distance(T_Transition* t, i32 side, T_DirectiveMoment moment, i32 edge, i32 from) {
    const bool right = side == ON_THE_RIGHT;
    // Right guides wait below the edge, left ones above: with edge 100 and distance 8, at 92 or
    // 108. `from` has no effect on the left.
    for (i32 g = right ? from : YG_All.Nb_R + 1; g <= (right ? YG_All.Nb_R : YG_All.Nb); g++)
        if (is_In_Fabric(g) && is_YG_Knit_OFF(g) && !is_YG_Weaving(g))
            move(t, moment, g, right ? edge - Adapt.Sep_Pos[g] : edge + Adapt.Sep_Pos[g]);
}
