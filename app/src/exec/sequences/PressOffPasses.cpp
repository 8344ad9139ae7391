// Passes of an automatic start that knit old fabric off.
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/Vocabulary.h"
#include "exec/sequences/Courses.h"
#include "exec/sequences/Sequences.h"
#include "records/Fabric.h"
#include "records/Trouble.h"
#include <algorithm>

// Codes passes that knit fabric off the needles, sparing a middle zone if the caller gives one.
// Without a guide, two passes, one each way, knit off on both beds. With a guide, two courses knit
// yarn while the needles beside the zone are knitted off in the same passes; a zone of 0 to 0
// falls back on the first way. Both report 1 once their passes are coded and 0 if they coded none.
// The comb's place is asked for first, because a hole is refused while it is unknown.
void find_Comb() {
    if (!Comb.With || !component_exists(COMB_INIT_H1) || Comb.State != -1) return;
    if (Comb.Type == 4 && get_In_Static(COMB_POS_H1) != 0) manage_Disp_Alarm_Ins_Appl(APPL_COMB_STATE);
    if (get_In_Static(COMB_INIT_H1) == 1) Comb.State = 0; // without an answer the place stays unknown
}

// An unknown place (-1) counts as in the way; states 0 to 4 don't.
u8 is_Comb_in_the_Way() { return Comb.With && (Comb.State < 0 || Comb.State > 4); }

u8 AutoStart_PressOff(i32 first, i32 last, u8 hole, i32 hole_first, i32 hole_last, u8 step_racking,
                      u8 opening) {
    if (hole && hole_first <= first && hole_last >= last) return 0;
    find_Comb();
    if (hole && is_Comb_in_the_Way()) return 0;

    const i32 racking = fabric_Racking(step_racking);
    // With needles 1 to 100 and a hole from 40 to 60, this selects 1 to 39 and 61 to 100.
    const i32 sel =
        new_Sel_Where(first, last, [=](i32 n) { return !hole || n < hole_first || n > hole_last; });
    PassType pass;
    for (i32 direction = 0; direction < 2; direction++) {
        begin_Pass(&pass, direction, racking);
        yarn(&pass, 1, 0, sel, sel, STITCH_INTERLOCK, STITCH_INTERLOCK);
        if (direction == 0) {
            if (opening) open_Program(&pass, {first, last});
            SetDir(&pass, DIR_ROW, 1, 1, hole ? hole_first : 0, hole ? hole_last : 0);
            if (!hole) SetDir(&pass, DIR_ARTICLE, 1, 0, 0, 0);
        } else if (!hole) {
            pass.TakeDown = TAKE_DOWN_FAST;
        }
        SetDir(&pass, DIR_LOADUP_RANGE, first, last, 1, 0);
        if (direction == 1 && !hole && first == 1 && last == Mc.NbNeedles)
            SetDir(&pass, DIR_TAKEDOWN, 5, 100, 0, 0);
        end_Pass(&pass, 3, 1);
    }
    return 1;
}

// Needles of a course, needles beside it that are knitted off in the same pass, and the selections of both.
struct T_Beside {
    // Off_First > Off_Last means that nothing is knitted off beside the course.
    i32 First, Last, Off_First, Off_Last;
    i32 Sel[4];
};

static void code_Sels(T_Beside* course, bool jersey) {
    course->Sel[0] = new_Sel(course->First, course->Last, jersey ? 0 : 1);
    course->Sel[1] = new_Sel(course->First, course->Last, jersey ? 0 : 2);
    for (i32 i : {2, 3}) {
        const bool any = course->Off_First <= course->Off_Last;
        // An empty range still uses up a selection number; its 0 makes the caller leave out the
        // knitting off.
        course->Sel[i] = any ? new_Sel(course->Off_First, course->Off_Last) : (++Adapt.Sel_Last, 0);
    }
}

i32 AutoStart_PressOff_with_YG(i32* parity, i16* positions, i32 first, i32 last, i32 zone_first,
                               i32 zone_last) {
    const u8 opening = is_First_Course();
    if (zone_first == 0 && zone_last == 0) return AutoStart_PressOff(first, last, 0, 0, 0, 0, opening);
    const i32 g = PressOn.YG_List[0];
    if (opening || (zone_first <= first && zone_last >= last) || g < 1 || g > YG_All.Nb) return 0;

    T_YG_Conflicts conflicts, *record = positions ? &conflicts : nullptr;
    if (record) init_conflicts(positions, record, 0);
    const bool right = YG[g].Right, with_jersey = PressOn.Jersey.With && !is_Weaving_Machine();
    // Fabric 1 to 100, zone 30 to 60, right guide: the first course knits 1 to 100 and knits off 1
    // to 29, the second knits 30 to 100 and knits off 61 to 100. A left guide knits off 61 to 100
    // first, then knits 1 to 60 and knits off 1 to 29.
    const i32 from = std::max(first, zone_first), to = std::min(last, zone_last);
    // The guide knits over the whole fabric, and back over the part that isn't knitted off on its own side.
    T_Beside courses[2] = {{first, last, first, from - 1}, {from, last, to + 1, last}};
    if (!right) {
        courses[0] = {first, last, to + 1, last};
        courses[1] = {first, to, first, from - 1};
    }
    for (T_Beside& course : courses) code_Sels(&course, with_jersey);

    PassType pass;
    i32 direction = 0;
    const auto begin = [&](i32 racking) { begin_Pass(&pass, direction, racking); };
    const auto empty = [&] {
        begin(PASS_UNSET);
        end_Pass(&pass, 0, 1);
        direction = 1 - direction;
    };
    // A left guide starts in direction 1. With the empty pass at the end the number of passes
    // stays even, so the next pass is again one in direction 0.
    if (!right) empty();
    for (const T_Beside& course : courses) {
        const i32 s = direction + 1, *sel = course.Sel;
        begin(100);
        if (with_jersey) {
            jersey(&pass, s, g, PressOn.Jersey.Front, sel[0], STITCH_JERSEY, PASS_UNSET);
        } else {
            interlock(&pass, s, g, sel[0], sel[1], *parity);
            *parity = 1 - *parity;
        }
        // The guide uses system 1 in direction 0 and system 2 in direction 1; the other of the two
        // knits off without yarn.
        if (sel[2]) yarn(&pass, 3 - s, 0, sel[2], sel[3], STITCH_SLACK, STITCH_SLACK);
        knit_pass(&pass, s, g, course.First, course.Last, right_of(course.First, 0), left_of(course.Last, 0),
                  record);
        // Compares addresses, so the loop must keep its reference: with a copy this would never be
        // true.
        if (&course == &courses[1]) {
            restore_pos(&pass, record, GO_AT_REVERSAL);
            SetDir(&pass, DIR_ROW, 1, 1, from, to);
        }
        end_Pass(&pass, 3, 1);
        direction = 1 - direction;
    }
    if (!right) empty();
    return 1;
}
