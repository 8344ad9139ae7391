// Knits old fabric off when it or the next program has two articles. When both have two, a press-on guide and its
// partner knit over the fabric that stays, and take weaving guides along that stand beside the articles.
#include "exec/sequences/TwoArticles.h"
#include "program/Guides.h"
#include "program/Tracks.h"
#include "records/Sides.h"
#include <algorithm>

static bool is_In(i32 n, i32 first, i32 last) { return n >= first && n <= last; }

// Whether an old needle is knitted off in a pass: in the one to the left (right = true) needles right of the new
// articles, in the other one those left of them; needles apart from the new articles in both.
static bool is_To_Go(i32 n, const T_Articles& old, const T_Articles& coming, bool right) {
    const bool second = old.First_2 && n >= old.First_2;
    const i32 first = second ? old.First_2 : old.First, last = second ? old.Last_2 : old.Last;
    if (!is_In(n, first, last)) return false;
    if (old.First_2 && coming.First_2) { // each article has its successor
        const i32 from = second ? coming.First_2 : coming.First, to = second ? coming.Last_2 : coming.Last;
        if (is_In(n, from, to)) return false;
        return right ? !is_In(from, first, last) || n < from : !is_In(to, first, last) || n > to;
    }
    if (old.First_2) // the single new article keeps its needles only if it lies within the old ones
        return coming.First < old.First || coming.Last > old.Last_2 || !is_In(n, coming.First, coming.Last);
    if (!coming.First_2 && (coming.First > old.Last || coming.Last < old.First)) return false;
    return !is_In(n, coming.First, coming.Last) && !is_In(n, coming.First_2, coming.Last_2);
}

// Weaving guides right of the first old article whose partners stand right of the second one; two at most.
static void find_Weavers(const i16* positions, const T_Articles& old, i32* weavers) {
    const T_End end = end_Of(RIGHT);
    i32 nb = 0;
    for (i32 w = 1; w <= YG_All.Nb_R && nb < 2; w++)
        if (has_Partner(w) && YG[w].Type == GUIDE_WEAVING && positions[w] >= end.at(end.Pick) &&
            positions[w] < needle_Pos(old.First) && positions[partner_Of(w)] > needle_Pos(old.Last) &&
            positions[partner_Of(w)] < needle_Pos(old.First_2))
            weavers[nb++] = w;
}

// Each article gets a tube as edge for the weaving, and the weaving guides come to their waiting places.
static void prep_tub_MA(i32 ground, i32 weaver, const T_Articles& work, i16* positions) {
    const i32 ground_2 = partner_Of(ground), weaver_2 = partner_Of(weaver), away = waiting_Distance();
    const T_Tube t = new_Tube(ground, work.First, work.Last);
    const T_Tube t_2 = new_Tube(ground_2, work.First_2, work.Last_2);
    const i32 beside = needle_Beside(t), beside_2 = needle_Beside(t_2);
    const i32 single = new_Sel_Where(beside, beside_2, [=](i32 n) { return n == beside || n == beside_2; });
    u8 ours[YG_MAX] = {};
    for (i32 g : {ground, ground_2, weaver, weaver_2}) ours[g] = 1;

    PassType pass;
    begin_Pass(&pass, 0, 100);
    tube(&pass, 2, t, false, nullptr);
    tube(&pass, 1, t_2, false, nullptr);
    jersey(&pass, 3, 0, !t.Front, single);
    place(&pass, weaver, work.First - away);
    place(&pass, weaver_2, work.First_2 - away);
    const i32 cam = YG[weaver_2].Linked;
    if (YG[cam].Mot.Weaving)
        SetDir(&pass, DIR_MOVE, GO_AT_REVERSAL + cam, 0,
               work.First_2 - away + weaving_Needles(YG[cam], WEAVING_REST_R), 0);
    hold_Others(&pass, positions, ours);
    positions[weaver] = needle_Pos(work.First - away);
    positions[weaver_2] = needle_Pos(work.First_2 - away);
    SetDir(&pass, DIR_LOADUP_RANGE, work.First, work.Last_2, 2, 0);
    end_Pass(&pass, 3, 1);

    begin_Pass(&pass, 1, 100);
    tube(&pass, 3, t, true, nullptr);
    tube(&pass, 2, t_2, true, nullptr);
    SetDir(&pass, DIR_LOADUP_RANGE, work.First, work.Last_2, 2, 0);
    end_Pass(&pass, 3, 1);
}

u8 AutoStart_PressOff_MultiArticle(const T_PressOnParam& param, i16* positions, const T_Articles& old,
                                   const T_Articles& coming, u8 step_racking) {
    const bool opening = is_First_Course();
    if (param.YG_Nb >= System.Nb) return 0;
    const i32* list = param.YG_List;
    const i32* found = std::find_if(
        list, list + param.YG_Nb, [](i32 g) { return has_Partner(g) && is_YG_to_be_managed_by_adapt(g, 2); });
    const i32 guide = found != list + param.YG_Nb && old.First_2 && coming.First_2 ? *found : 0;
    i32 weavers[2] = {};
    if (guide && positions) find_Weavers(positions, old, weavers);

    // The guides knit over the old articles, and back from where the new ones begin.
    const T_Articles courses[2] = {old, {coming.First, old.Last, coming.First_2, old.Last_2}};
    i32 sels[2][2] = {}, off[2];
    const auto sel = [](i32 from, i32 to) { return from <= to ? new_Sel(from, to) : 0; };
    for (i32 way = 0; guide && way < 2; way++) {
        sels[way][0] = sel(courses[way].First, courses[way].Last);
        sels[way][1] = sel(courses[way].First_2, courses[way].Last_2);
    }
    for (i32 way : {0, 1})
        off[way] = new_Sel_Where(old.First, last_Needle(old),
                                 [&](i32 n) { return is_To_Go(n, old, coming, way == 0); });
    if (!off[0] && !off[1]) return 0;
    if (weavers[0]) prep_tub_MA(list[0], weavers[0], old, positions);
    if (is_Comb_in_the_Way()) return 1;

    const i32 racking = fabric_Racking(step_racking);
    const i32 away = waiting_Distance(), edge = YG_All.Selvedge_First, next = YG_All.Selvedge_Next;
    PassType pass;
    for (i32 way : {0, 1}) {
        const T_Articles& c = courses[way];
        // Both articles in one pass, with a weaving guide each or without.
        const auto knit = [&](i32 weaver, i32 right, i32 left) {
            for (i32 i : {0, 1}) {
                const i32 s = way + 2 - i, from = i ? c.First_2 : c.First, to = i ? c.Last_2 : c.Last;
                const i32 g = i ? partner_Of(guide) : guide, w = i ? partner_Of(weaver) : weaver;
                if (!sels[way][i]) continue;
                yarn(&pass, s, g, sels[way][i], sels[way][i], STITCH_INTERLOCK, STITCH_INTERLOCK);
                if (way == 0) place(&pass, g, right_of(from, 0)); // it may have waited further out
                if (!weaver) {
                    knit_pass(&pass, s, g, from, to, right_of(from, 0), left_of(to, 0), nullptr);
                    continue;
                }
                if (way == 0) SetDir(&pass, DIR_MOVE, w, 0, from - away, GUIDE_SPEED_3);
                weaving_pass(&pass, s, g, w, from, to, right, left, edge, edge, nullptr);
                if (way == 1 && weaver == weavers[1])
                    SetDir_24(&pass, DIR_MOVE, GO_AT_REVERSAL + g, 0, right_of(from, 2), 0);
            }
            if (c.First_2 && c.Last_2)
                SetDir(&pass, DIR_LOADUP_RANGE, c.First_2, c.Last_2, 1, 0);
            else
                SetDir(&pass, DIR_LOADUP_RANGE, c.First, c.Last, 1, 0);
        };
        begin_Pass(&pass, way, racking);
        if (way == 0 && opening) open_Program(&pass, old);
        knit(weavers[0], away, away);
        if (weavers[1] && (sels[way][0] || sels[way][1])) {
            end_Pass(&pass, 3, 1);
            begin_Pass(&pass, 1 - way, racking);
            pass.Speed = SPEED_WITH_AIR;
            knit(0, 0, 0);
            end_Pass(&pass, 3, 1);
            begin_Pass(&pass, way, racking);
            knit(weavers[1], way ? away + next : away, away + next);
        }
        if (off[way]) yarn(&pass, way ? 1 : 3, 0, off[way], off[way], STITCH_SLACK, STITCH_SLACK);
        if (way == 1 || !old.First_2) mark_Work(&pass, coming); // a single one is off after the first pass
        end_Pass(&pass, 3, 1);
    }
    return 1;
}
