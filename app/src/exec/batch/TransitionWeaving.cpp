// Courses for weaving guides. A short tube prepares the edge. Then each weaving guide weaves in a course that the first
// transition guide knits, and that guide knits the course back alone.
#include "Log.h"
#include "exec/batch/Transition.h"

// Selections of both beds, each without one outermost needle. f: 1 when the transition guide is on the front bar.
struct T_EdgeSels {
    i32 Front, Back;
};
// The bed of the guide's bar keeps the whole range and the other bed loses one needle. For 10 to
// 50, f = 1 gives front 10 to 50 and back 11 to 50; f = 0 gives front 10 to 49 and back 10 to 50.
static T_EdgeSels edge_Sels(T_Range range, i32 f) {
    return {use_Sel({range.Low, range.High - (1 - f)}), use_Sel({range.Low + f, range.High})};
}
// Reads the direction from the pass, so course() has to come first. The other system is 3 minus
// this one.
static i32 leading_System(const T_Transition& t) { return t.Pass.Direction ? 2 : 1; }

// A course of the tube, on the bed of the guide's bar (own) or on the other one.
static void tube(T_Transition* t, T_Range range, bool own) {
    const i32 g = guide(0), f = is_yg_front(g), s = leading_System(*t);
    const bool front = own == bool(f);
    const T_EdgeSels sels = edge_Sels(range, f);
    jersey(&t->Pass, s, g, front, front ? sels.Front : sels.Back);
    feed(t, s, g, range, away(0), away(0));
    // Only the bed opposite the guide's bar lacks a needle in edge_Sels: Low on the back bed for f
    // = 1, High on the front bed for f = 0. The second system works it without a guide, so that
    // this course covers the whole range.
    if (!own) { // the needle that the weaving courses leave out
        const i32 needle = f ? range.Low : range.High;
        jersey(&t->Pass, 3 - s, 0, front, use_Sel({needle, needle}));
        row(t, range);
    }
    end(t, front ? 1 : 2);
}

// The directions alternate so that the guide ends where the next weaving course starts. With
// to_back false they are 0, 1, and weaving goes on with 0; with to_back true they are 1, 0, and
// weaving goes on with 1. single puts a course in direction 0 in front, for a guide whose last
// course ran in direction 1. Without full, only that single course can remain.
void adapt_yg_weaving_prep_tub(T_Transition* t, T_Range range, bool to_back, bool single, bool full) {
    if (single && to_back) {
        course(t, 0);
        tube(t, range, true);
    }
    if (!full) return;
    course(t, to_back);
    tube(t, range, false);
    course(t, !to_back);
    tube(t, range, true);
}

// ---- Courses

static void begin_Course(T_Transition* t, i32 direction, T_Range range) {
    // Sets the needles and yarn only. The caller still has to move the guide, through weave() or
    // feed(), and to close the course with end().
    course(t, direction);
    const T_EdgeSels sels = edge_Sels(range, is_yg_front(guide(0)));
    yarn(&t->Pass, leading_System(*t), guide(0), sels.Front, sels.Back, STITCH_INTERLOCK, STITCH_INTERLOCK);
}
static void weave(T_Transition* t, i32 weaver, T_Range range) {
    const i32 beside = Adapt.Sep_Pos[weaver];
    weaving_pass(&t->Pass, leading_System(*t), guide(0), weaver, range.Low, range.High, beside, beside,
                 away(0), away(0), t->Record);
}
// Brings the transition guide back without a weaver, so that the next weaver can work in the same
// direction as the one before.
static void knit_Back(T_Transition* t, i32 direction, T_Range range) {
    begin_Course(t, direction, range);
    feed(t, leading_System(*t), guide(0), range, away(0), away(0));
    end(t, 3);
}

// The system that doesn't weave knits needles off: those beyond the cut.
static void weave_Off(T_Transition* t, T_Range front, T_Range back) {
    yarn(&t->Pass, 3 - leading_System(*t), 0, use_Sel(front), use_Sel(back), STITCH_SLACK, STITCH_SLACK);
}

// All guides but the last one: each weaves a course, and the transition guide knits back.
static void adapt_yg_weaving_pass(T_Transition* t, const T_Weaving_YG_List& list, T_Range range,
                                  i32 direction) {
    // The list holds the right guides at 1 to Nb_Right and the left ones after them. With Nb_Right
    // = 2 and Nb = 3, direction 0 weaves guide 2 here and leaves 1 to last_To_Left; direction 1
    // weaves 1 and 2 and leaves 3 to last_To_Right. A count of 0 or -1 runs no course.
    const i32 count = direction ? list.Nb - 1 : list.Nb_Right - 1;
    for (i32 i = 0; i < count; i++) {
        const i32 w = list.YG[direction ? 1 + i : list.Nb_Right - i];
        begin_Course(t, direction, range);
        if (!direction)
            place(&t->Pass, w, range.Low - Adapt.Sep_Pos[w]);
        else if (!YG[w].Right)
            place(&t->Pass, w, range.High + waiting_Distance());
        weave(t, w, range);
        if (direction && YG[w].Right) restore_Partner(t, w);
        end(t, 3);
        knit_Back(t, !direction, range);
    }
}

// The list must not be empty, as its last entry is used untested.
static void last_To_Right(T_Transition* t, const T_Weaving_YG_List& list, T_Range range, i32 cut) {
    const i32 w = list.YG[list.Nb], f = is_yg_front(guide(0)), start = range.High + Adapt.Sep_Pos[w];
    begin_Course(t, 1, range);
    // What stays on the needles has the shape edge_Sels gives for Low to cut. With range 10 to 50,
    // cut 40 and f = 0, the front loses 40 to 50 and the back 41 to 50, which leaves 10 to 39 and
    // 10 to 40. A cut at High knits nothing off.
    if (cut < range.High) weave_Off(t, {cut + f, range.High}, {cut + 1, range.High});
    if (YG[w].Right) {
        const i32 cam = YG[w].Linked;
        SetDir(&t->Pass, DIR_MOVE, w, 0, start, GUIDE_SPEED_3);
        if (cam)
            SetDir(&t->Pass, DIR_MOVE, cam, 0, start + weaving_Needles(YG[cam], WEAVING_REST_L),
                   GUIDE_SPEED_3);
    } else {
        place(&t->Pass, w, start);
    }
    weave(t, w, range);
    row(t, {range.Low, cut});
    if (cut < range.High && Is_Big_Left_Diminution()) keep_Distance(t, ON_THE_LEFT, GO_AT_REVERSAL, cut);
    if (YG[w].Right) restore_Partner(t, w);
    end(t, 3);
}

static void last_To_Left(T_Transition* t, const T_Weaving_YG_List& list, T_Range range, i32 cut) {
    const i32 w = list.YG[1], f = is_yg_front(guide(0));
    begin_Course(t, 0, range);
    // Mirror of the cut in last_To_Right: with range 10 to 50, cut 20 and f = 1, the front loses
    // 10 to 19 and the back 10 to 20.
    if (cut > range.Low) weave_Off(t, {range.Low, cut - 1}, {range.Low, cut - 1 + f});
    // Without right guides the transition guide knits this course alone, and w isn't used.
    if (list.Nb_Right) {
        place(&t->Pass, w, range.Low - Adapt.Sep_Pos[w]);
        weave(t, w, range);
    } else {
        feed(t, 1, guide(0), range, away(0), away(0));
    }
    if (cut > range.Low && Is_Big_Right_Diminution()) keep_Distance(t, ON_THE_RIGHT, GO_AT_REVERSAL, cut, 2);
    row(t, {cut, range.High});
    end(t, 3);
}

// Only the left guides weave here, from the last one down; if there are none, no course is
// knitted.
static void adapt_yg_weaving_return_pass(T_Transition* t, const T_Weaving_YG_List& list, T_Range range) {
    for (i32 i = list.Nb; i > list.Nb_Right; i--) {
        begin_Course(t, 0, range);
        weave(t, list.YG[i], range);
        restore_Partner(t, list.YG[i]);
        end(t, 3);
        knit_Back(t, 1, range);
    }
}

// WEAVE_RIGHT and WEAVE_LEFT end without knitting back, so the transition guide stays on the other
// side and the caller's next course has to run the opposite way. WEAVE_BACK returns the guide
// after each weaver and ignores cut.
void adapt_ygs_weavings_pass(T_Transition* t, T_Weaving_Kind kind, const T_Weaving_YG_List& list,
                             T_Range range, i32 cut) {
    switch (kind) {
    case WEAVE_RIGHT:
        adapt_yg_weaving_pass(t, list, range, 0);
        last_To_Left(t, list, range, cut);
        break;
    case WEAVE_BACK: adapt_yg_weaving_return_pass(t, list, range); break;
    case WEAVE_LEFT:
        adapt_yg_weaving_pass(t, list, range, 1);
        last_To_Right(t, list, range, cut);
        break;
    default: my_assert_Text(false, "(BOOLEAN)0");
    }
}

// ---- Weaving guides of the new panel come in

static void insert_yg_weaving_pass(T_Transition* t, i32 weaver, T_Range range, i32 direction) {
    // The weaver comes in from its trap in the first course and weaves back in the second, so the
    // transition guide ends where it started.
    for (const bool comes : {true, false}) {
        begin_Course(t, comes ? direction : !direction, range);
        weave(t, weaver, range);
        const i32 beside = Adapt.Sep_Pos[weaver];
        if (comes)
            from_Trap(t, leading_System(*t), weaver, range, beside, beside, 6);
        else
            restore_Partner(t, weaver);
        end(t, 3);
    }
}

void Insert_Weaving_YGs(T_Transition* t) {
    const T_Range next = new_Limits();
    T_Weaving_YG_List list;
    nb_YG_Weaving_to_Manage(&list, 4, ON_THE_RIGHT | ON_THE_LEFT);
    if (list.Nb_Right) adapt_yg_weaving_prep_tub(t, next, false, false, true);
    for (i32 i = list.Nb_Right; i >= 1; i--) insert_yg_weaving_pass(t, list.YG[i], next, 0);
    if (list.Nb == list.Nb_Right) return;
    // The right guides' courses, if there were any, ended in direction 1, so the tube starts with
    // its single course in direction 0.
    adapt_yg_weaving_prep_tub(t, next, true, true, true);
    for (i32 i = list.Nb_Right + 1; i <= list.Nb; i++) insert_yg_weaving_pass(t, list.YG[i], next, 1);
    // Each left guide ended with a course in direction 0. This one in direction 1 leaves the
    // transition guide on the same side as after right guides alone.
    adapt_yg_pass(t, guide(0), next, next.High, 1);
}
