/*
 * Writes the directives for passes in which yarn guides knit, and keeps a record of where the
 * guides stand afterwards. The pass functions fill a T_GuidePass, and generic_yg_pass turns it
 * into stops, zones and moves for the guide and its cam guide. With motorised guides it then
 * enters the new places in the record, lets the conflict calculation shift other guides there, and
 * writes moves for those that were shifted. The sinker functions add their directives for each
 * knitting system and need the racking of the pass to be set first.
 */
#include "program/GuidePasses.h"
#include "config/Machine.h"
#include "program/Guides.h"
#include "program/PassCoding.h"
#include "records/Adapt.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sides.h"
#include <algorithm>

i32 before_Traps(i32 needle) {
    // The gauge counts needles per inch, and 127 / 5 is 25.4 mm: at gauge 7, 127 mm are 35
    // needles.
    const auto room = [](i32 millimetres) { return millimetres * Mc.Gauge * 5 / 127; };
    // The limits are needles of the machine, so the offset is added for the comparison and taken
    // off again afterwards.
    return std::clamp(needle + Adapt.Needle_Offset, 1 - room(YarnTrap.Offset_First_R),
                      Mc.NbNeedles + room(YarnTrap.Offset_First_L)) -
           Adapt.Needle_Offset;
}

struct T_GuidePass {
    // K1 to K2 is the range that is knitted; Z1 to Z2 is where the guide stops, and only this one
    // is limited by before_Traps.
    i32 System, Guide, K1, K2, Z1, Z2;
    bool Second; // the second guide of a weaving pair follows further behind
    bool Air;
};

// Moves of a cam guide with its guide, in needles. `Before` needles ahead of the guide's start it goes to the distance
// `With` from the guide, `Behind` needles after the guide's end to the distance `Rest`.
struct T_CamPlaces {
    i32 With = 0, Rest = 0, Before = 0, Behind = 0;
};
static T_CamPlaces cam_Places(i32 guide, i32 dir, i32 more) {
    const T_YG& yg = YG[guide];
    T_CamPlaces places;
    if (yg.Type == GUIDE_WEAVING) {
        const T_YG& cam = YG[yg.Linked];
        places.With = weaving_Needles(cam, WEAVING_KNITS);
        places.Rest = weaving_Needles(cam, dir < 0 ? WEAVING_REST_R : WEAVING_REST_L);
        // `more` is negative for the second guide of a pair, so its cam guide sets out earlier: at
        // gauge 7 by 26 needles.
        places.Before = places.With - more + 215 * Mc.Gauge / 127;
        places.Behind = 255 * Mc.Gauge / 127;
    } else {
        const bool near = has_Short_Carriage();
        // With stays 0 here: during the pass the cam guide runs level with its guide and leaves it
        // only for Rest.
        places.Rest = get_yg_came_offset_ActCnt(guide) / Cnt.Per_Needle;
        places.Before = (near ? 20 : 40) * Mc.Gauge / 25 - more;
        places.Behind = (near ? 10 : 40) * Mc.Gauge / 25;
    }
    return places;
}

static i16 place_Of(const T_YG_Conflicts& record, i32 needle) {
    return needle_Pos(needle + record.Needle_Offset);
}
// Equal places mean that the guide stands where it should. When the conflict calculation changes
// Pos_Work later, the difference from Pos_Orig shows that the guide must be moved.
static void stand(T_YG_Conflicts* record, i32 guide, i32 needle) {
    if (record) record->Pos_Orig[guide] = record->Pos_Work[guide] = place_Of(*record, needle);
}

static void put_Aside(PassType* pass, T_YG_Conflicts* record, i32 guide) {
    // Moment 0 makes the guide go before the pass; speed 0 counts as speed 1. The offset is taken
    // off because directives use needles of the program.
    SetDir_24(pass, DIR_MOVE, guide, 0, pos_Needle(record->Pos_Work[guide]) - record->Needle_Offset, 0);
}

// ---- Sinkers

i32 sinker_type() {
    if (!is_Sinker_active()) return 0;
    if (is_Weaving_Machine()) return 2;
    return Mc.Gauge < 8 ? 3 : 1;
}

u8 is_PressOn_Sinker_active() { return is_Sinker_active() && PressOn.Sinker; }
u8 force_Adapt_Sinker() { return is_Sinker_active() && is_Machine_With_Weaving_YG(); }

static void SetDir_Sinker(i32 mode, PassType* pass) {
    const i32 type = sinker_type();
    if (pass->Racking == PASS_UNSET || type == 0) return;
    // Except on weaving machines, mode 3 is written only for odd rackings.
    if (type != 2 && !odd(pass->Racking) && mode == 3) return;
    for (i32 s = 1; s <= System.Nb; s++) SetDir(pass, DIR_SINKER, s, mode, BOUND_OF_PASS, BOUND_OF_PASS);
}
static void SetDir_Sinker_Weaving(PassType* pass) { SetDir_Sinker(3, pass); }
void SetDir_Autostart_Sinker_All(i32 mode, PassType* pass) {
    if (is_PressOn_Sinker_active()) SetDir_Sinker(mode, pass);
}

// ---- Passes

// Moves a weaving guide of the other side away when it stands just where this guide ends.
static void clear_Opposite(PassType* pass, T_YG_Conflicts* record, i32 guide) {
    // Right guides have the numbers 1 to Nb_R and left guides follow up to Nb, so the loop covers
    // just the other side. It ends after the first guide that it moves.
    const bool right = guide <= YG_All.Nb_R;
    const i32 side = right ? LEFT : RIGHT, needle = Cnt.Per_Needle;
    for (i32 i = right ? YG_All.Nb_R + 1 : 1; i <= (right ? YG_All.Nb : YG_All.Nb_R); i++) {
        if (YG[i].Type != GUIDE_WEAVING || record->Pos_Work[i] != record->Pos_Orig[guide]) continue;
        const i32 away =
            (YG_All.Selvedge_First - 50 * Mc.Gauge / 127) * needle - needle * YG_All.Selvedge_Next / 2;
        record->Pos_Work[i] = static_cast<i16>(record->Pos_Work[i] + side * away +
                                               round_park_pos(i, side * needle * Mc.Gauge / 2));
        calc_YG_Weaving_OnSameTrack(record, 0);
        put_Aside(pass, record, i);
        return;
    }
}

static void generic_yg_pass(PassType* pass, const T_GuidePass& p, T_YG_Conflicts* record) {
    const i32 dir = pass->Direction ? -1 : 1, g = p.Guide;
    const i32 low = before_Traps(p.Z1), high = before_Traps(p.Z2);
    // Z1 is the lower needle in both directions; a pass to the left therefore enters at the high
    // end and leaves at the low one.
    const i32 in = dir > 0 ? low : high, out = dir > 0 ? high : low;
    const i32 more = p.Second ? -(475 * Mc.Gauge / 127) : 0;
    auto& guides = pass->S[p.System].YG;
    guides[g] = 1;
    SetDir(pass, p.Air ? DIR_STOPS_TRAP_SPEED : DIR_STOPS, g, low, high, 3);
    // Without motorised guides no places are kept: stand does nothing with a null record, and the
    // function ends before the conflict calculation.
    if (!YG_All.With_Motor) record = nullptr;
    if (YG_All.With_Motor) {
        SetDir(pass, DIR_ZONE, g, p.K1, p.K2, 0);
        SetDir(pass, DIR_SYSTEM_OFFSET, g, more, 0, 0);
        stand(record, g, out);
    }
    const i32 cam = is_YG_type_with_cam(YG[g].Type) ? YG[g].Linked : 0;
    if (cam) {
        const T_CamPlaces c = cam_Places(g, dir, more);
        // Moments count systems in the order in which they meet the needles. With three systems,
        // system 1 gives 100 in a pass to the right, but 300 in one to the left.
        const i32 moment = GO_AT_SYSTEM * (dir > 0 ? p.System : System.Nb - p.System + 1);
        guides[cam] = 1;
        // With Before 11 and With 0, a pass to the right that starts at needle 100 sends the cam
        // guide to needle 100 when the system passes needle 89.
        SetDir(pass, DIR_MOVE, moment + cam, in - dir * c.Before, in + c.With, GUIDE_SPEED_3);
        SetDir(pass, DIR_STOPS, cam, low + c.With, high + c.With, 3);
        SetDir(pass, DIR_ZONE, cam, p.K1 + c.With, p.K2 + c.With, 0);
        // With is a distance in needle numbers, but the offset counts along the travel, so its
        // sign turns with the direction: With 6 gives more - 6 to the right and more + 6 to the
        // left.
        SetDir(pass, DIR_SYSTEM_OFFSET, cam, more - dir * c.With, 0, 0);
        SetDir(pass, DIR_MOVE, moment + cam, out + dir * c.Behind, out + c.Rest, GUIDE_SPEED_3);
        stand(record, cam, out + c.Rest);
    }
    if (!record) return;

    // The new places of this guide and its cam guide must be in the record by now, since the
    // shifts of the others are worked out from them.
    calc_Pos_Bound_YG_OnSameTrack_if_Conflict(g, record->Pos_Work);
    calc_YG_Weaving_OnSameTrack(record, 0);
    i32 partner = YG[g].SameTrack;
    // A cam guide is not moved by itself here; the guide that it belongs to is checked and moved
    // instead.
    if (partner > 0 && is_YG_type_cam(YG[partner].Type)) partner = YG[partner].Linked;
    if (partner > 0) {
        if (record->Pos_Work[partner] != record->Pos_Orig[partner]) put_Aside(pass, record, partner);
        // A partner without a cam guide leaves open what shares the track of this guide's cam
        // guide, so that one is checked separately.
        const i32 other = cam && !is_YG_type_with_cam(YG[partner].Type) ? YG[cam].SameTrack : 0;
        if (other && record->Pos_Work[other] != record->Pos_Orig[other]) put_Aside(pass, record, other);
    }
    if (YG[g].Type == GUIDE_WEAVING) clear_Opposite(pass, record, g);
}

static void knit(PassType* pass, const T_GuidePass& p, T_YG_Conflicts* record) {
    generic_yg_pass(pass, p, record);
    SetDir(pass, DIR_LOADUP_RANGE, p.K1, p.K2, 1, 0);
}

void knit_pass(PassType* pass, i32 system, i32 guide, i32 k1, i32 k2, i32 z1, i32 z2,
               T_YG_Conflicts* record) {
    knit(pass, {system, guide, k1, k2, z1, z2, false, false}, record);
}
void knit_pass_with_air(PassType* pass, i32 system, i32 guide, i32 k1, i32 k2, i32 z1, i32 z2,
                        T_YG_Conflicts* record) {
    pass->Speed = SPEED_WITH_AIR;
    knit(pass, {system, guide, k1, k2, z1, z2, false, true}, record);
}
void weaving_pass(PassType* pass, i32 system, i32 guide, i32 weaver, i32 k1, i32 k2, i32 e1, i32 e2, i32 e3,
                  i32 e4, T_YG_Conflicts* record) {
    pass->Speed = SPEED_WITH_AIR;
    knit(pass, {system, guide, k1, k2, k1 - e3, k2 + e4, false, false}, record);
    // Calls generic_yg_pass directly, because knit has already written the load-up range for this
    // pass. e1 and e2 widen the stops of the weaver, e3 and e4 those of the guide.
    generic_yg_pass(pass, {system, weaver, k1, k2, k1 - e1, k2 + e2, true, false}, record);
    SetDir_Sinker_Weaving(pass);
}

// The last argument is 1 because 0 would choose selector 2.
void SetDir_Open_Trap(PassType* pass, i32 guide) { SetDir(pass, DIR_TRAP_ACTION, guide, REQUEST_OPEN, 1, 1); }
