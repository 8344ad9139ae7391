/*
 * Plans and writes the passes that clear yarn guides off the needles of the next work and lay
 * courses over the old fabric. AutoStart_GF_2_Edge_and_Cover first gives the guides places beyond
 * the edges and lets the cover guide knit to its place; then it plans again, with every guide on
 * its own side, and brings the guides home in alternating passes. T_Edges carries the state:
 * Positions holds the targets, Now the places reached so far, Pass the pass being filled. The
 * second plan reads Now, so arrive must follow the moves of the first.
 */
#include "exec/sequences/EdgePasses.h"
#include "exec/sequences/Sequences.h"
#include "program/Guides.h"
#include "records/Adapt.h"
#include <algorithm>
#include <vector>

// ---- Places

// Guides 1..nb that stand over the needles and can knit, sorted by position.
static std::vector<i32> covering_Guides(i32 first, i32 last, const i16* positions, i32 nb) {
    std::vector<i32> guides;
    for (i32 g = 1; g <= nb; g++)
        if (positions[g] >= needle_Pos(first) && positions[g] <= needle_Pos(last) && is_YG_able_to_knit(g))
            guides.push_back(g);
    std::stable_sort(guides.begin(), guides.end(), [=](i32 a, i32 b) { return positions[a] < positions[b]; });
    return guides;
}

i32 find_YarnGuide_2_Cover(i32 first, i32 last, const i16* positions) {
    const std::vector<i32> guides = covering_Guides(first, last, positions, YG_All.Nb);
    // With an even number the lower of the two middle guides is taken: of four, the one at index
    // 1.
    return guides.empty() ? 0 : guides[(guides.size() - 1) / 2];
}

i32 find_YarnGuide_2_Cover_MA(i32 first, i32 last, const i16* positions) {
    const std::vector<i32> guides = covering_Guides(first, last, positions, YG_All.Nb_R);
    return guides.empty() ? 0 : guides.back();
}

// Rank counts from 1, so rank 1 is place 0 beside the edge. The result 0 means no room: the place
// would lie beyond a limit derived from Pick at either end of the bed.
i16 calc_Pos_AutoStart_GF_2_Edge_and_Cover(i32 needle, u8 right, i32 rank) {
    const i16 pos = needle_Pos(right ? right_of(needle, rank - 1) : left_of(needle, rank - 1));
    for (const T_End& end : {end_Of(RIGHT), end_Of(LEFT)})
        if (is_Past(end.Side, pos, end.at(end.Pick - cnt_of_mm(5)))) return 0;
    return pos;
}

u8 check_Pos_YG_Adapt_MA(const i16* positions, i32 first, i32 last, i32 offset) {
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (is_YG_type_cam(YG[g].Type)) continue;
        if (YG[g].Right ? positions[g] >= needle_Pos(first + offset) : positions[g] <= needle_Pos(last))
            return 0;
    }
    return 1;
}

// ---- One article

void begin_Edges(T_Edges& edges, i32 first, i32 last, i32* parity, i16* positions, u8 step_racking) {
    // This period is out of reach, so the racking stays the same for all these passes and the
    // range is widened just once. At 104 with target 100, First moves two needles down and Last
    // stays.
    edges.Rack = start_Racking(step_racking, INT32_MAX);
    edges.First = first + edges.Rack.Offset_First;
    edges.Last = last + edges.Rack.Offset_Last;
    edges.Positions = positions;
    edges.Parity = parity;
    std::fill(std::begin(edges.Now), std::end(edges.Now), INT16_MIN);
    // A copy is needed because park overwrites the caller's array with targets, while the moves
    // still need the places where the guides started.
    std::copy_n(positions + 1, YG_All.Nb, edges.Now + 1);
    begin_Pass(&edges.Pass, 0, edges.Rack.Current);
}

void code(T_Edges& edges, i32 sinker) {
    end_Pass(&edges.Pass, sinker, 1);
    edges.Coded++;
    // Direction survives end_Pass, which is what makes the passes alternate. The speed returns to
    // the default, so a caller that wants another one must set it for each pass.
    begin_Pass(&edges.Pass, 1 - edges.Pass.Direction, edges.Rack.Current);
}

void end_Edges(T_Edges& edges, bool written) {
    if (written && !edges.Coded) {
        edges.Pass.Speed = SPEED_WITH_AIR;
        code(edges, 0);
        edges.Pass.Speed = SPEED_WITH_AIR;
    }
    // The passes start with direction 0, so a pending direction of 1 means an odd number was
    // written. This one makes it even; with no pass written nothing is added.
    if (edges.Pass.Direction == 1) code(edges, 0);
}

bool park(T_Edges& edges, i32 guide, i32 side) {
    const bool right = side == RIGHT;
    // Taken[0] counts the right edge and Taken[1] the left. Each call uses up a place, so guides
    // parked later stand further out. On failure the target is left at 0.
    return (edges.Positions[guide] = calc_Pos_AutoStart_GF_2_Edge_and_Cover(
                right ? edges.First : edges.Last, right, ++edges.Taken[!right])) != 0;
}

void arrive(T_Edges& edges, i32 guide) {
    // Copies targets, so the cam guide is right only if carry_Cams ran after the last park.
    edges.Now[guide] = edges.Positions[guide];
    const i32 cam = is_YG_type_with_cam(YG[guide].Type) ? YG[guide].Linked : 0;
    if (cam) edges.Now[cam] = edges.Positions[cam];
}

void carry_Cams(T_Edges& edges) {
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (is_YG_type_with_cam(YG[g].Type) && YG[g].Linked)
            edges.Positions[YG[g].Linked] =
                static_cast<i16>(edges.Positions[g] + get_yg_came_offset_ActCnt(g));
}

i32 choose_Cover(T_Edges& edges, i32 cover_first, i32 cover_last, bool two_articles) {
    const auto find = two_articles ? find_YarnGuide_2_Cover_MA : find_YarnGuide_2_Cover;
    cover_first += edges.Rack.Offset_First;
    cover_last += edges.Rack.Offset_Last;
    i32 cover = find(cover_first, cover_last, edges.Now);
    if (cover) return cover;
    const i32 nb = two_articles ? YG_All.Nb_R : YG_All.Nb;
    for (i32 g = 1, best = INT16_MAX; g <= nb; g++) { // the guide nearest to the fabric, on its own side
        const bool right = g <= YG_All.Nb_R;
        const i32 side = right ? RIGHT : LEFT, edge = needle_Pos(right ? cover_first : cover_last);
        // Side serves as a sign, so this is positive for a guide outside the cover range on its
        // own side. The test below also requires it to stand within the needles to clear; at equal
        // distance the higher number wins.
        const i32 away = side * (edges.Now[g] - edge);
        if (!is_YG_able_to_knit(g) || away <= 0 || away > best ||
            !is_Past(side, needle_Pos(right ? edges.First : edges.Last), edges.Now[g]))
            continue;
        cover = g;
        best = away;
    }
    if (!cover) cover = find(edges.First, edges.Last, edges.Now);
    // Entry 0 stands in for the missing cover guide, so park_Guides can still compare positions
    // with Now[cover] and divides the guides at the middle.
    if (!cover) edges.Now[0] = edges.Positions[0] = needle_Pos((edges.First + edges.Last) / 2);
    return cover;
}

// Every guide over the bed gets a place beyond an edge: on its own side, or on the other side if it would have to pass
// the cover guide. False = there is no room.
static bool park_Guides(T_Edges& edges, const u8* out, i32 cover) {
    const auto side = [](i32 g) { return side_Of(YG[g]); };
    const auto far = [&](i32 g) {
        return is_YG_able_to_knit(g) && is_Past(-side(g), edges.Now[g], edges.Now[cover]);
    };
    // The cover guide crosses the fabric to the opposite edge. It is parked before the others and
    // so gets the place nearest to the fabric there.
    if (cover && !park(edges, cover, -side(cover))) return false;
    for (i32 g = YG_All.Nb; g > 0; g--)
        if (g != cover && out[g] && far(g) && !park(edges, g, -side(g))) return false;
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (g != cover && out[g] && !far(g) && !park(edges, g, side(g))) return false;
    carry_Cams(edges);
    return true;
}

// Marks guides that must make room for the other one of their track: they go to another place first.
static void find_Conflicts(T_Edges& edges, u8* out, u8* conflict) {
    T_YG_Conflicts& record = edges.Conflicts;
    init_conflicts(edges.Positions, &record, 0);
    const i16 middle = needle_Pos((edges.First + edges.Last) / 2);
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (!out[g]) continue;
        const bool gives = !YG[g].Right || edges.Positions[g] >= middle;
        calc_Pos_Bound_YG_OnSameTrack_if_Conflict(gives ? g : YG[g].SameTrack, record.Pos_Work);
    }
    calc_YG_Weaving_OnSameTrack(&record, 0);
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        // A working position that differs from the target means the guide has to give way. It
        // leaves `out`, so a guide is never marked in both sets.
        conflict[g] = !is_YG_type_cam(YG[g].Type) && record.Pos_Work[g] != edges.Positions[g];
        if (conflict[g]) out[g] = 0;
    }
}

// The cover guide knits from its place to its edge.
static void cover_Fabric(T_Edges& edges, i32 cover, i32 odd, i32 even) {
    const bool right = YG[cover].Right;
    const i32 from = pos_Needle(edges.Now[cover]), to = pos_Needle(edges.Positions[cover]);
    if (!right) code(edges, 0); // a left guide starts with a pass to the right
    PassType& pass = edges.Pass;
    const i32 s = right ? 1 : System.Nb;
    interlock(&pass, s, cover, odd, even, *edges.Parity, invert_sel(edges.Rack));
    *edges.Parity = 1 - *edges.Parity;
    // The course starts one place beyond the guide and runs to the far edge. With Selvedge_First 5
    // and needles 100..300, a right guide at needle 150 knits 155..300; the clamp holds the start
    // inside the range.
    if (right)
        knit_pass(&pass, s, cover, std::clamp(left_of(from, 0), edges.First, edges.Last), edges.Last, from,
                  to, &edges.Conflicts);
    else
        knit_pass(&pass, s, cover, edges.First, std::clamp(right_of(from, 0), edges.First, edges.Last), to,
                  from, &edges.Conflicts);
    SetDir(&pass, DIR_BLOW_CLEAN, 1, BOUND_OF_PASS, BOUND_OF_PASS, 0);
    SetDir(&pass, DIR_LOADUP_RECALC, 0, 0, 0, 0);
    code(edges, 3);
    arrive(edges, cover);
}

// ---- Every guide goes to its own side

static bool find_Home_Places(T_Edges& edges, u8* home) {
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        const i32 side = g <= YG_All.Nb_R ? RIGHT : LEFT;
        home[g] = !is_YG_type_cam(YG[g].Type) && is_Before_Traps(side, edges.Now[g]);
        if (!home[g]) continue;
        Adapt.Busy_YGs[g] = 1;
        // Replaces the target from the first plan. Rising guide numbers give the lower ones of
        // each side the places nearer to the fabric.
        if (!park(edges, g, side)) return false;
    }
    carry_Cams(edges);
    return true;
}

// Guides that already stand outside the needles go to their places without knitting.
static bool move_Outer_Guides(T_Edges& edges, u8* home, const u8* conflict) {
    bool any = false;
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        const i32 side = side_Of(YG[g]), needle = pos_Needle(edges.Positions[g]);
        if (!home[g] || conflict[g] ||
            !is_Past(side, edges.Now[g], needle_Pos(side == RIGHT ? edges.First : edges.Last)))
            continue;
        const bool away = (side == RIGHT) == (edges.Pass.Direction == 1); // the carriage runs to its side
        // While nothing is coded, a guide can simply start the first pass at its new place. Later
        // it needs a move directive, timed at the reversal if the carriage runs away from its
        // side.
        if (!edges.Coded)
            place(&edges.Pass, g, needle);
        else
            SetDir_24(&edges.Pass, DIR_MOVE, away ? g : GO_AT_REVERSAL + g, 0, needle, 0);
        // Clearing the flag keeps bring_Home from knitting with this guide; those still over the
        // needles stay flagged for it.
        home[g] = 0;
        any = true;
    }
    return any;
}

static i32 count_Home(const u8* home) {
    return static_cast<i32>(std::count(home + 1, home + YG_All.Nb + 1, 1));
}

// Up to System.Nb - 1 guides go home in the pass, each with a course over all needles. Returns how many.
static i32 bring_Home(T_Edges& edges, u8* home, u8* conflict, i32 cover, i32 odd, i32 even) {
    PassType& pass = edges.Pass;
    const bool right = edges.Pass.Direction == 1;
    std::vector<i32> guides;
    if (cover && home[cover] && (cover <= YG_All.Nb_R) == right) guides.push_back(cover);
    for (i32 i = right ? YG_All.Nb_R : YG_All.Nb_R + 1; right ? i > 0 : i <= YG_All.Nb; i += right ? -1 : 1)
        if (guides.empty() || i != cover) guides.push_back(i);
    i32 fed = 0;
    for (i32 g : guides) {
        const i32 partner = YG[g].SameTrack;
        // The partner on the same track has to leave before this guide can come home. It goes
        // straight to its own place at the reversal, without a course, and both of its flags are
        // cleared so that it counts as done.
        if (partner && conflict[partner]) {
            SetDir_24(&pass, DIR_MOVE, GO_AT_REVERSAL + partner, 0, pos_Needle(edges.Positions[partner]), 0);
            conflict[partner] = home[partner] = 0;
        }
        if (home[g] && !conflict[g]) {
            // Systems fill in the order of travel: with four systems, a pass to the right uses 4,
            // 3, 2 and a pass to the left 1, 2, 3. Parity turns after each course, so successive
            // guides alternate.
            const i32 s = right ? System.Nb - fed : fed + 1;
            const i32 from = pos_Needle(edges.Now[g]), to = pos_Needle(edges.Positions[g]);
            interlock(&pass, s, g, odd, even, *edges.Parity, invert_sel(edges.Rack));
            *edges.Parity = 1 - *edges.Parity;
            if (g == cover) SetDir(&pass, DIR_BLOW_CLEAN, 1, BOUND_OF_PASS, BOUND_OF_PASS, 0);
            knit_pass(&pass, s, g, edges.First, edges.Last, right ? to : from, right ? from : to,
                      &edges.Conflicts);
            SetDir_24(&pass, DIR_MOVE, g, 0, from, 0);
            home[g] = 0;
            arrive(edges, g);
            fed++;
        }
        if (fed >= System.Nb - 1) break;
    }
    return fed;
}

static void give_Stitches(PassType* pass) {
    for (i32 s = 1; s <= 3; s++) pass->S[s].Stitch_F = pass->S[s].Stitch_B = STITCH_INTERLOCK;
}

// The array positions is input and output: it enters with the current places and ends with the
// home places. Returns -1 when there is no room, 1 when passes were written and 0 when no move was
// needed.
i32 AutoStart_GF_2_Edge_and_Cover(i32 first, i32 last, i32 cover_first, i32 cover_last, i32* parity,
                                  i16* positions, i32 left_taken, i32 right_taken, u8 step_racking) {
    T_Edges edges;
    begin_Edges(edges, first, last, parity, positions, step_racking);
    const i32 cover = choose_Cover(edges, cover_first, cover_last, false);
    u8 out[YG_MAX] = {}, conflict[YG_MAX] = {}, home[YG_MAX] = {};
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        out[g] = !is_YG_type_cam(YG[g].Type) && is_Before_Traps(RIGHT, edges.Now[g]) &&
                 is_Before_Traps(LEFT, edges.Now[g]);
        if (out[g]) Adapt.Busy_YGs[g] = 1;
    }
    if (!park_Guides(edges, out, cover)) return -1;
    find_Conflicts(edges, out, conflict);

    // Asked before the Adapt flags below change, so the answer describes the state on entry.
    const bool opening = is_First_Course();
    Adapt.First_Pass = Adapt.With_Comb = 0;
    Adapt.Before_Knit = 1;
    for (i32* range : {Adapt.Limits_All, Adapt.Limits_Jersey, Adapt.Limits_Current}) {
        range[0] = first;
        range[1] = last;
    }
    PassType& start = edges.Pass;
    if (opening) {
        open_Program(&start, {first, last});
        SetDir(&start, DIR_LOADUP_RANGE, first, last, 1, 0);
        give_Stitches(&start);
    }
    const i32 odd = new_Sel(first, last, 1), even = new_Sel(first, last, 2);
    bool written = cover != 0;
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (g == cover || !(conflict[g] || out[g])) continue;
        place(&start, g, pos_Needle(conflict[g] ? edges.Conflicts.Pos_Work[g] : positions[g]));
        arrive(edges, g);
        written = true;
    }
    if (cover) {
        const i32 needle = pos_Needle(edges.Now[cover]);
        const i32 from = YG[cover].Right ? std::clamp(left_of(needle, 0), first, last) : first;
        const i32 to = YG[cover].Right ? last : std::clamp(right_of(needle, 0), first, last);
        const i32 cover_odd = new_Sel(from, to, 1), cover_even = new_Sel(from, to, 2);
        cover_Fabric(edges, cover, cover_odd, cover_even);
    } else {
        // Skips the two numbers the cover selections would have used, so later selections are
        // numbered alike with or without a cover guide.
        Adapt.Sel_Last += 2;
    }

    // The second plan starts from the places the caller has already given away, not from those of
    // the first plan. With right_taken 2, the next guide on the right gets rank 3.
    edges.Taken[0] = right_taken;
    edges.Taken[1] = left_taken;
    if (!find_Home_Places(edges, home)) return -1;
    written |= move_Outer_Guides(edges, home, conflict);
    // A pass serves the guides of one side only, so it may feed none while the other side still
    // waits. The limit ends the loop even if some guide never loses its flag.
    for (i32 i = 0; i <= 100 && count_Home(home); i++) {
        PassType& pass = edges.Pass;
        const i32 fed = bring_Home(edges, home, conflict, cover, odd, even);
        if (fed) {
            written = true;
            SetDir(&pass, DIR_LOADUP_RANGE, first, last, 1, 0);
            SetDir(&pass, DIR_ROW, 2, 1, first, last);
        } else {
            give_Stitches(&pass);
        }
        code(edges, fed ? 3 : 0);
    }
    end_Edges(edges, written);
    return written;
}
