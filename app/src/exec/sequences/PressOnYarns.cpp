// Passes of an automatic start that cast on, and that bring the program's other guides in: in groups of System.Nb - 1
// guides of one side. Each guide knits a few needles at its edge, and stays beside it or goes back to its trap.
#include "config/Machine.h"
#include "exec/sequences/Courses.h"
#include "exec/sequences/PressOn.h"
#include "exec/sequences/Sequences.h"
#include "program/Guides.h"
#include "program/ParkPos.h"
#include "program/Placement.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/Racking.h"
#include "records/Sides.h"
#include <algorithm>
#include <vector>

// Repeated sequences get numbers below this limit, so 19 is the highest that knit_Pairs hands out.
constexpr i32 MAX_SEQUENCES = 20;

// One batch of guides and all that its passes share. Places count outward from the knitted
// needles, and a guide's place at the far edge mirrors its own: with three guides, places 0, 1, 2
// on one side are 2, 1, 0 on the other.
struct T_Group {
    T_PressOnParam Param; // the guides, and whether they go back to their traps
    bool Right;
    i32 First, Last; // needles that they knit
    i32 Courses;     // there and back
    i32 Taken;       // places beside the edge
    i32 Odd, Even, All;
    // Belongs to the caller, so the interlock alternation goes on from one group to the next.
    i32* Parity;
    T_YG_Conflicts Conflicts;
    i32 guide(i32 k) const { return Param.YG_List[k]; }
    i32 right(i32 k) const { return right_of(First, k); }
    i32 left(i32 k) const { return left_of(Last, k); }
    i32 opposite(i32 k) const { return Param.YG_Nb - 1 - k; } // place at the other edge
};

// With interlock each call flips the parity, with jersey none does. The order of the calls within
// a pass therefore decides which guide knits which half of the needles.
static void feed(T_Group& group, PassType* pass, i32 s, i32 k) {
    if (group.Param.Jersey.With) {
        jersey(pass, s, group.guide(k), group.Param.Jersey.Front, group.All, STITCH_JERSEY, PASS_UNSET);
        return;
    }
    interlock(pass, s, group.guide(k), group.Odd, group.Even, *group.Parity);
    *group.Parity = 1 - *group.Parity;
}

static void enter(T_Group& group, PassType* pass, i32 s, i32 k) {
    const i32 g = group.guide(k), right = group.Right ? k : group.opposite(k), left = group.opposite(right);
    const T_End end = end_Of(group.Right ? RIGHT : LEFT);
    feed(group, pass, s, k);
    if (YG_All.With_Motor) {
        // A motor guide that isn't past the pick position has no way from the trap to make. It
        // knits from the needle where it stands, and the steps for guides from the trap, the
        // take-down included, are skipped.
        const i16 pos = group.Conflicts.Pos_Orig[g];
        if (!is_Past(end.Side, pos, end.at(end.Pick))) { // it stands over the bed already
            const i32 needle = pos_Needle(pos);
            knit_pass(pass, s, g, group.First, group.Last, group.Right ? needle : group.right(right),
                      group.Right ? group.left(left) : needle, &group.Conflicts);
            return;
        }
    }
    PressOnDir_One_by_One(pass, group.Param, group.First, group.Last, k, COMES_FROM_TRAP, right, left, 0,
                          &group.Conflicts);
    if (LoadUp.With_Motor) SetDir(pass, DIR_TAKEDOWN, 5, 100, 0, 0);
}

// The guide's last course, to its own side. checked: if its place there would be beside the picker, the guide goes to
// its trap.
static void leave(T_Group& group, PassType* pass, i32 s, i32 k, bool checked) {
    // The Taken places next to the edge stay free for other guides: with Taken = 2, guide 0 of the
    // group ends in place 2.
    const i32 g = group.guide(k), place = k + group.Taken;
    // The right end is enough, as bring_In sets checked only for a group of the right side.
    const T_End end = end_Of(RIGHT);
    const bool stays = !group.Param.FinishOnTrap &&
                       (!checked || group.right(place) > pos_Needle(end.at(end.Pick - cnt_of_mm(10))));
    const i32 right = group.Right ? (stays ? place : k) : group.opposite(k);
    const i32 left = group.Right ? group.opposite(k) : stays ? place : k;
    knit_pass(pass, s, g, group.First, group.Last, group.right(right), group.left(left), &group.Conflicts);
    if (!stays) to_Trap(pass, g, &group.Conflicts);
}

static void begin(PassType* pass, i32 direction) {
    begin_Pass(pass, direction, course_Racking(), PASS_UNSET);
}

// Two passes make 2 * YG_Nb calls of feed, so the parity ends as it began. Only for that reason
// can knit_Pairs write the pair once and repeat it.
static void knit_Pair(T_Group& group, i32 sequence) {
    for (i32 direction : {0, 1}) {
        PassType pass;
        begin(&pass, direction);
        for (i32 i = 0; i < group.Param.YG_Nb; i++) {
            // On the way back interlock is fed in reverse, on systems 3, 2, 1 for three guides,
            // and the parity alternates in that order. Each guide keeps system k + 1 both ways.
            const i32 k = direction && !group.Param.Jersey.With ? group.opposite(i) : i;
            feed(group, &pass, k + 1, k);
            PressOnDir(&pass, group.Param, group.First, group.Last, k, KNITS_ALREADY, &group.Conflicts);
        }
        end_Pass(&pass, 3, sequence);
    }
}

static void knit_Pairs(T_Group& group, i32 count) {
    // With Seq_Last at 18 the pair becomes sequence 19 and is repeated from there. At 19 no number
    // is left, and the pairs are written out one after the other in sequence 1.
    if (Adapt.Seq_Last + 1 < MAX_SEQUENCES) {
        CodeCycle(count, ++Adapt.Seq_Last, 1);
        knit_Pair(group, Adapt.Seq_Last);
    } else {
        for (i32 i = 0; i < count; i++) knit_Pair(group, 1);
    }
}

// Writes an even number of passes whichever way it goes, so the next group can begin with
// direction 0 again. Right guides come in on direction 0 and leave on direction 1; left guides do
// the reverse, with an empty pass before and after.
static void bring_In(T_Group& group) {
    const T_PressOnParam& param = group.Param;
    const i32 nb = param.YG_Nb;
    const bool repeats = group.Courses >= 2;
    PassType pass;
    if (group.Right)
        begin(&pass, 0);
    else
        NullPass(&pass, 0); // empty pass: the carriage must start on their side
    if (is_First_Course()) open_Program(&pass, {group.First, group.Last}, beds_After(param));
    for (i32 k = 0; group.Right && k < nb; k++) enter(group, &pass, k + 1, k);
    end_Pass(&pass, 3, 1);

    begin(&pass, 1);
    for (i32 i = 0; i < nb; i++) {
        // With four systems and three guides, a right group feeds k = 2, 1, 0 on systems 4, 3, 2,
        // and a left group brings in k = 0, 1, 2 on the same systems.
        const i32 k = group.Right ? group.opposite(i) : i, s = System.Nb - i;
        if (!group.Right) {
            enter(group, &pass, s, k);
            continue;
        }
        feed(group, &pass, s, k);
        // With fewer than two Courses this is the last pass of a right group, so its guides must
        // leave now. Otherwise they only knit back and leave in the final pair.
        if (repeats)
            PressOnDir(&pass, param, group.First, group.Last, k, KNITS_ALREADY, &group.Conflicts);
        else
            leave(group, &pass, s, k, true);
    }
    if (group.Right && !repeats) restore_pos(&pass, &group.Conflicts, GO_AT_REVERSAL);
    end_Pass(&pass, 3, 1);

    if (repeats) knit_Pairs(group, group.Courses - 1);
    if (group.Right && !repeats) return;
    for (i32 direction : {0, 1}) {
        begin(&pass, direction);
        const bool leaves = group.Right == (direction == 1);
        if (!group.Right && !leaves) NullPass(&pass, direction);
        for (i32 i = 0; i < nb && (group.Right || leaves); i++) {
            const i32 k = direction && !param.Jersey.With ? group.opposite(i) : i;
            feed(group, &pass, k + 1, k);
            if (leaves)
                leave(group, &pass, k + 1, k, false);
            else
                PressOnDir(&pass, param, group.First, group.Last, k, KNITS_ALREADY, &group.Conflicts);
        }
        restore_pos(&pass, &group.Conflicts, GO_AT_REVERSAL);
        end_Pass(&pass, 3, 1);
    }
}

// Sets the needles that the group knits. narrow: only some at the edge of its side, the more the more guides have come.
static void choose_Needles(T_Group& group, bool narrow, i32 taken, i32 all_Left) {
    const i32 offset = get_Current_Sample_Sel_Offset_FirstRow() + current_Sample().Bed_Offset;
    const i32 first = offset + 1, last = offset + get_Current_Sample_Sel_Length_FirstRow();
    // Integer division keeps the width even: 1 or 2 guides give 20, 3 or 4 give 22, 5 give 24. No
    // guides give 20 as well, because -1 / 2 is 0.
    const auto width = [](i32 guides) { return 20 + (guides - 1) / 2 * 2; };
    group.First = group.Right || !narrow ? first : std::max(first, last - width(taken));
    // Both ends are knitted: with first = 101 and three guides taken, needles 101 to 123. The
    // limit keeps a narrow panel from being exceeded.
    group.Last = !group.Right || !narrow ? last : std::min(last, first + width(taken));
    // Guides of the other side may knit on the same needles.
    const i32 other = group.Right && narrow ? std::max(first, last - width(all_Left)) : first;
    // The left guides' needles begin so near the right edge that their places there would reach
    // it. This group then stands System.Nb - 1 places farther out.
    if (group.Right && right_of(other, System.Nb - 1) <= right_of(group.First, 0))
        group.Taken += System.Nb - 1;
}

u8 AutoStart_YGs_In(i32 count, i32 kind, u8 on_trap, i32* parity, u8 anywhere, i16* positions, u8 no_jersey,
                    i32 extra_left, i32 extra_right) {
    std::vector<i32> guides[2]; // right, left; the highest number first
    for (i32 g = YG_All.Nb; g > 0; g--)
        if (is_YG_to_be_introduced(g, kind, !anywhere, positions)) guides[!YG[g].Right].push_back(g);
    u8 written = 0;
    for (const std::vector<i32>& side : guides) {
        const i32 nb = static_cast<i32>(side.size());
        for (i32 taken = 0; taken < nb;) {
            T_Group group;
            T_PressOnParam& param = group.Param;
            param = PressOn;
            group.Right = &side == &guides[0];
            param.FinishOnTrap = on_trap == 1;
            if (no_jersey) param.Jersey.With = 0;
            // The loop condition leaves at least one guide, so the upper limit never falls below
            // the lower one, as clamp demands. A single system still gives groups of one.
            param.YG_Nb = std::clamp(System.Nb - 1, 1, nb - taken);
            std::fill(std::begin(param.YG_List), std::end(param.YG_List), 0);
            // With four systems, right guides 9, 7, 5, 3, 1 make the groups 5, 7, 9 and then 1, 3.
            std::reverse_copy(side.begin() + taken, side.begin() + taken + param.YG_Nb, param.YG_List);
            for (i32 k = 0; k < param.YG_Nb; k++) Adapt.Busy_YGs[param.YG_List[k]] = 1;
            taken += param.YG_Nb;

            group.Courses = count < 1 ? 0 : group.Right ? count : count + 1;
            // taken already includes this group, so only the guides still to come are counted: in
            // that example 2 places stay free for the first group and 0 for the second.
            group.Taken = (group.Right ? extra_right : extra_left) + nb - taken;
            // Needs Right and Taken, may raise Taken, and must come before the selections, which
            // are made from First and Last.
            choose_Needles(group, !anywhere, taken, static_cast<i32>(guides[1].size()));
            group.Odd = new_Sel(group.First, group.Last, 1);
            group.Even = new_Sel(group.First, group.Last, 2);
            group.All = new_Sel(group.First, group.Last);
            group.Parity = parity;
            init_conflicts(positions, &group.Conflicts, 0);
            bring_In(group);
            written = 1;
        }
    }
    return written;
}

// ---- Press-on of the new program

void use_Adaptation_Guides(T_PressOnParam* param, i32 cycles) {
    for (i32 i = 0; i < 3; i++) param->YG_List[i] = adapt_YG(i);
    param->YG_Nb = std::min(nb_Adapt_YGs(), System.Nb - 1);
    param->Jersey.With = 0;
    param->Interlock.NbCycles = cycles;
}

static i32 press_On(T_PressOnParam& param, i32* parity, i16* positions, u8 finish_on_trap, i32 first,
                    i32 last) {
    // Stops before a guide is marked busy or a pass is written.
    if (Racking.Pos == INT32_MIN) return -1;
    param.FinishOnTrap = finish_on_trap;
    for (i32 k = 0; k < PressOn.YG_Nb; k++) Adapt.Busy_YGs[PressOn.YG_List[k]] = 1;
    const i32 selections = Adapt.Sel_Last;
    Interlock_Press_On(param, first, last, parity, 1, positions, is_First_Course(), 1);
    // Later parts number their selections from Sel_Last, so it has to move past those of this
    // press-on: from 5 to at least 8 with jersey, 7 without.
    Adapt.Sel_Last = std::max(Adapt.Sel_Last, selections + (PressOn.Jersey.With ? 3 : 2));
    return 1;
}

i32 AutoStart_PressOn(i32* parity, i16* positions, u8 finish_on_trap, i32 first, i32 last, u8 adapt) {
    T_PressOnParam param = PressOn;
    if (is_Weaving_Machine()) param.Jersey.With = 0; // jersey comes after the weaving guides
    if (adapt) use_Adaptation_Guides(&param, Adapt.Param.Cycles_Interlock);
    return press_On(param, parity, positions, finish_on_trap, first, last);
}

i32 AutoStart_PressOn_End_jersey(i32* parity, i16* positions, u8 finish_on_trap, i32 first, i32 last) {
    T_PressOnParam param = PressOn;
    // One interlock cycle, whatever the settings say. Jersey stays as set, even on a weaving
    // machine, where AutoStart_PressOn turns it off.
    param.Interlock.NbCycles = 1;
    return press_On(param, parity, positions, finish_on_trap, first, last);
}
