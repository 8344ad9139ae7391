/*
 * Works out where guides on a shared track have to stand, and writes the moves that take them
 * there and back. Positions grow outward by the sign of the guide's side, so one calculation
 * serves both sides. T_YG_Conflicts carries the state: Pos_Orig is the caller's array, Pos_Work a
 * copy in which guides are displaced, and a difference between them means that a move back is due.
 * init_conflicts therefore comes before the functions that take a record.
 */
#include "program/Tracks.h"
#include "Log.h"
#include "program/Guides.h"
#include "program/PassCoding.h"
#include "records/Machine.h"
#include "records/Sides.h"
#include <algorithm>
#include <cstdlib>

// The unit picks the column, 1 for needles and 2 for counts. Other types, and guides without a
// table, give 0.
static i16 weaving_Offset(const T_YG& guide, T_WeavingPlace place, i32 unit) {
    const bool weaves =
        guide.Type == GUIDE_WEAVING || guide.Type == GUIDE_WEAVING_CAM_OLD || guide.Type == GUIDE_WEAVING_CAM;
    return weaves && guide.Mot.Weaving ? (*guide.Mot.Weaving)[place][unit] : i16(0);
}
i16 weaving_Needles(const T_YG& guide, T_WeavingPlace place) { return weaving_Offset(guide, place, 1); }
i16 weaving_Counts(const T_YG& guide, T_WeavingPlace place) { return weaving_Offset(guide, place, 2); }

i16 get_yg_came_offset_ActCnt(i32 guide) {
    my_assert(guide > 0 && guide <= YG_All.Nb);
    const T_YG& yg = YG[guide];
    if (!is_YG_type_with_cam(yg.Type)) return 0;
    my_assert_Text(yg.Linked != 0, "YG[gf].Linked != 0");
    // A popup guide has its cam a fixed 20 mm away, with the sign of its side; the others take the
    // distance from the weaving table.
    if (yg.Type == GUIDE_POPUP) return static_cast<i16>(side_Of(yg) * cnt_of_mm(20));
    return weaving_Counts(YG[yg.Linked], WEAVING_REST);
}

// ---- Tracks

u8 are_YGs_onSameTrack(i32 a, i32 b) {
    if (!is_Guide(a) || !is_Guide(b)) return 0;
    const i32 cam_a = YG[a].Linked, cam_b = YG[b].Linked;
    // SameTrack may be set on the guides or on their cams, so the four combinations are tried. The
    // direct pair is looked up from a alone, so partners must name each other if the order of the
    // arguments isn't to matter.
    return YG[a].SameTrack == b || (cam_a > 0 && YG[cam_a].SameTrack == b) ||
           (cam_b > 0 && YG[cam_b].SameTrack == a) ||
           (cam_a > 0 && cam_b > 0 && YG[cam_a].SameTrack == cam_b);
}

i16 calc_dist_same_track(i32 guide) {
    const i32 partner = YG[guide].SameTrack, grid = YG_All.Selvedge_Next;
    if (partner < 1) return 0;
    const bool weaving = is_YG_Weaving(guide) || is_YG_Weaving(partner);
    const i32 least = weaving ? cnt_of_mm(130) : +YG_All.Dist_SameTrack_Cnt;
    // Rounds up to whole grids plus a half. With grid 16 and least 100 this starts at 88, which is
    // too near, and one more grid gives 104.
    i32 distance = (least - grid / 2) / grid * grid + grid / 2;
    while (distance < least) distance += grid;
    return static_cast<i16>(distance);
}

// On side 1 with a distance of 104, a guide at 5000 is in conflict with a partner past 4896, also
// with one that stands further out than itself.
static u8 is_yg_in_conflict(i32 guide, const i16* positions) {
    const i32 partner = YG[guide].SameTrack, side = side_Of(YG[guide]);
    return partner >= 1 &&
           is_Past(side, positions[partner], positions[guide] - side * calc_dist_same_track(guide));
}

// Where the guide is clear of its partner.
static i16 calc_Pos_Bound_YG_OnSameTrack(i32 guide, const i16* positions) {
    const T_YG& yg = YG[guide];
    const i32 now = positions[guide], side = side_Of(yg);
    if (yg.SameTrack < 1) return static_cast<i16>(now);
    const i32 clear = positions[yg.SameTrack] + side * calc_dist_same_track(guide);
    const i32 shift = is_Past(side, clear, now) ? clear - now : 0;
    // The guide never moves inward: farther keeps the present place if that lies further out. If
    // the new place is past the trap limit, the motor's own position is used instead.
    const i32 pos =
        farther(side, now, find_park_pos_free(guide, now + round_park_pos(guide, shift), positions));
    return is_Past(side, pos, end_Of(side).trap_Limit()) ? yg.Mot.Pos.load() : static_cast<i16>(pos);
}

void calc_Pos_Bound_YG_OnSameTrack_if_Conflict(i32 guide, i16* positions) {
    // The partner gives way, not the guide. The cam guide is tested as well, since it may have a
    // partner of its own; Linked 0 is left out.
    for (i32 i : {guide, YG[guide].Linked})
        if (i > 0 && is_yg_in_conflict(i, positions))
            positions[YG[i].SameTrack] = calc_Pos_Bound_YG_OnSameTrack(YG[i].SameTrack, positions);
}

// ---- Places beside the bed

static i32 park_Grid() { return static_cast<i16>(YG_All.Selvedge_Next * Cnt.Per_Needle); }

i16 round_park_pos(i32 guide, i32 shift) {
    const i32 grid = park_Grid();
    // The division cuts toward 0, so grid - 1 is added outward first. With grid 32, a shift of 40
    // becomes 64 on side 1, and -40 becomes -64 on side -1; 0 stays 0. The shift must have the
    // sign of the side.
    return static_cast<i16>(static_cast<i16>(shift + side_Of(YG[guide]) * (grid - 1)) / grid * grid);
}

i16 find_park_pos_free(i32 guide, i32 pos, const i16* targets) {
    const T_YG& yg = YG[guide];
    const i32 cam = is_YG_type_cam(yg.Type) ? get_yg_came_offset_ActCnt(yg.Linked) : 0;
    const i32 step = side_Of(yg) * park_Grid();
    bool taken = true;
    // After a step outward all guides are compared again, because the new place may belong to one
    // already passed. After 100 rounds the last place is returned, free or not.
    for (i32 scan = 0; scan < 100 && taken; scan++) {
        taken = false;
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            if (i == guide || i == yg.Linked || is_YG_type_cam(YG[i].Type)) continue;
            // Cam guides aren't compared. For a cam, the place of the guide that it belongs to is
            // tested.
            if (static_cast<i16>(pos - cam) != targets[i]) continue;
            pos += step;
            taken = true;
        }
    }
    return static_cast<i16>(pos);
}

// ---- Displaced guides

void init_conflicts(i16* positions, T_YG_Conflicts* record, i32 needle_offset) {
    if (!YG_All.With_Motor) return;
    // Only the pointer is kept, so the array must outlive the record and stay unchanged while
    // moves back are due.
    record->Pos_Orig = positions;
    record->Needle_Offset = needle_offset;
    std::copy_n(positions, YG_All.Nb + 1, record->Pos_Work);
}

static bool is_Displaced(const T_YG_Conflicts& record, i32 guide) {
    return record.Pos_Work[guide] != record.Pos_Orig[guide];
}

void calc_YG_Weaving_OnSameTrack(T_YG_Conflicts* record, u8 pickers) {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const i32 linked = YG[i].Linked, side = side_Of(YG[i]);
        if (!linked || !is_Displaced(*record, i)) continue;
        const bool cam = is_YG_type_cam(YG[i].Type);
        if (!cam && !is_YG_type_with_cam(YG[i].Type)) continue;
        const i32 carried = cam ? linked : i, distance = get_yg_came_offset_ActCnt(carried);
        const i32 to_linked = cam ? -distance : distance;
        i16 &own = record->Pos_Work[i], &other = record->Pos_Work[linked];
        // Whichever of the two stands further out decides, and the other follows. With a distance
        // of 30 on side 1, a guide at 500 and its cam at 480 become 500 and 530; with the cam at
        // 560 they become 530 and 560.
        own = static_cast<i16>(farther(side, own, other - to_linked));
        other = static_cast<i16>(own + to_linked);
        const T_End end = end_Of(side);
        // Refers to one of the two values just set, so the limits are tested on the new place.
        i16& pos = record->Pos_Work[carried];
        if (!is_Past(side, pos, end.trap_Limit()) &&
            !(pickers && is_Past(side, pos, end.at(end.Pick - cnt_of_mm(10)))))
            continue;
        own = YG[i].Mot.Pos;
        other = YG[linked].Mot.Pos;
    }
}

i32 restore_pos(PassType* pass, T_YG_Conflicts* record, T_DirectiveMoment moment) {
    i32 none = 1;
    if (!YG_All.With_Motor || !record) return none;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!is_Displaced(*record, i)) continue;
        SetDir(pass, DIR_MOVE, moment + i, 0, pos_Needle(record->Pos_Orig[i]), 0);
        // Marks the guide as back, so that a second call adds no second move.
        record->Pos_Work[i] = record->Pos_Orig[i];
        none = 0;
    }
    return none;
}

i32 restore_pos_sametrack(PassType* pass, i32 guide, T_YG_Conflicts* record, T_DirectiveMoment moment) {
    i32 none = 1;
    if (is_YG_type_cam(YG[guide].Type) || !YG_All.With_Motor || !record) return none;
    for (i32 i : {guide, YG[guide].Linked}) {
        i32 partner = i ? YG[i].SameTrack : 0;
        // A cam is replaced by its guide, for which SetDir_24 then moves both; hence both are
        // reset in the record below.
        if (partner && is_YG_type_cam(YG[partner].Type)) partner = YG[partner].Linked;
        if (!partner || !is_Displaced(*record, partner)) continue;
        SetDir_24(pass, DIR_MOVE, moment + partner, 0,
                  pos_Needle(record->Pos_Orig[partner]) - record->Needle_Offset, 0);
        for (i32 back : {partner, is_YG_type_with_cam(YG[partner].Type) ? YG[partner].Linked : 0})
            if (back) record->Pos_Work[back] = record->Pos_Orig[back];
        none = 0;
    }
    return none;
}

// ---- Moves of pairs

void SetDir_24(PassType* pass, i32 kind, i32 a1, i32 a2, i32 a3, i32 a4) {
    // a1 holds the moment in its hundreds and the guide in the rest: 205 is moment 200, guide 5.
    // The remainder takes the sign of a1, hence abs.
    const i32 moment = a1 / 100 * 100, guide = std::abs(a1 % 100),
              cam = is_Guide(guide) ? YG[guide].Linked : 0;
    const i32 type = is_Guide(guide) ? YG[guide].Type : 0;
    if (kind != DIR_MOVE || !cam || !is_YG_type_with_cam(type)) {
        SetDir(pass, kind, a1, a2, a3, a4);
        return;
    }
    // Pairs can move only at these two moments; for another one nothing is added.
    if (moment != GO_BEFORE_PASS && moment != GO_AT_REVERSAL) return;
    const i32 step_1 = moment == GO_BEFORE_PASS ? GO_BEFORE_PASS_STEPS : GO_AT_REVERSAL_STEPS,
              step_2 = step_1 + GO_NEXT_STEP, step_3 = step_2 + GO_NEXT_STEP;
    if (type == GUIDE_POPUP) {
        SetDir(pass, DIR_MOVE, step_1 + cam, a2, a3 + get_yg_came_offset_ActCnt(guide) / Cnt.Per_Needle, a4);
        SetDir(pass, DIR_MOVE, step_1 + guide, a2, a3, a4);
    } else {
        const i32 fetch = weaving_Needles(YG[guide], WEAVING_ALONG),
                  rest = weaving_Needles(YG[guide], WEAVING_REST);
        // The cam first goes from its rest place to the one for moving, then both travel, then it
        // returns to rest. With fetch 4, rest 10 and target 200 it moves by -6, to 204 along with
        // the guide, and finally to 210.
        SetDir(pass, DIR_MOVE_BY, step_1 + cam, a2, fetch - rest, a4);
        SetDir(pass, DIR_MOVE, step_2 + cam, a2, a3 + fetch, a4);
        SetDir(pass, DIR_MOVE, step_2 + guide, a2, a3, a4);
        SetDir(pass, DIR_MOVE, step_3 + cam, a2, a3 + rest, a4);
    }
}
