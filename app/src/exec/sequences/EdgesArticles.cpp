// AutoStart_GF_2_Edge_and_Cover for two articles: a guide and its partner make every move together.
#include "exec/sequences/EdgePasses.h"
#include "exec/sequences/TwoArticles.h"
#include "program/Guides.h"
#include <algorithm>

struct T_Pairs : T_Edges {
    T_Articles Work;
    i32 Offset, Offset_Last; // from the edges of the first one to those of the second, needles
    bool Left_Home;          // the left guides go to the left edge of the second article afterwards
    bool Written = false;
    u8 To_Move[YG_MAX] = {};
};

static void for_Both(i32 guide, const std::function<void(i32)>& fn) {
    fn(guide);
    if (has_Partner(guide)) fn(partner_Of(guide));
}

static void open_Pass(T_Pairs& pairs) {
    if (!is_First_Course()) return;
    mark_Work(&pairs.Pass, pairs.Work);
    SetDir(&pairs.Pass, DIR_GUIDES_WAIT, pairs.Work.First, pairs.Work.Last, 3, 0);
}

static void code_Pass(T_Pairs& pairs, bool fed) {
    PassType& pass = pairs.Pass;
    const T_Articles& work = pairs.Work;
    open_Pass(pairs);
    if (fed) { // one for each article
        SetDir_WO_Check(&pass, DIR_LOADUP_RANGE, work.First, work.Last, 1, 0);
        SetDir_WO_Check(&pass, DIR_LOADUP_RANGE, work.First_2, work.Last_2, 1, 0);
    }
    code(pairs, fed ? 3 : 0);
}

// ---- Places

// The partner gets the same place beside its article as the guide has; a weaving partner may wait on the left instead.
static void park_Partner(T_Pairs& pairs, i32 guide, i32 side, i32 rank) {
    if (!has_Partner(guide)) return;
    const i32 p = partner_Of(guide), offset = side == LEFT ? pairs.Offset_Last : pairs.Offset;
    pairs.Positions[p] = pairs.Left_Home && YG[p].Type == GUIDE_WEAVING
                             ? calc_Pos_AutoStart_GF_2_Edge_and_Cover(pairs.Last + pairs.Offset_Last, 0, rank)
                             : static_cast<i16>(pairs.Positions[guide] + offset * Cnt.Per_Needle);
}

// Guides of that side that are not at their traps; and right ones whose partner stands at the first article.
static void find_Guides(T_Pairs& pairs, i32 side) {
    std::fill(std::begin(pairs.To_Move), std::end(pairs.To_Move), u8(0));
    for (i32 g = side == RIGHT ? 1 : YG_All.Nb_R + 1; g <= (side == RIGHT ? YG_All.Nb_R : YG_All.Nb); g++) {
        const bool partner_Strays =
            side == RIGHT && has_Partner(g) && pairs.Now[partner_Of(g)] <= needle_Pos(pairs.Work.Last);
        if (is_YG_type_cam(YG[g].Type) || (!is_Before_Traps(side, pairs.Now[g]) && !partner_Strays)) continue;
        if (side == LEFT && YG[g].Type == GUIDE_WEAVING) continue;
        pairs.To_Move[g] = 1;
        for_Both(g, [](i32 i) { Adapt.Busy_YGs[i] = 1; });
    }
}

// Gives all these guides places right of their articles; those that stand left of the cover guide get places on the
// left. False = there is no room.
static bool park_Pairs(T_Pairs& pairs, i32 cover) {
    const auto far = [&](i32 g) { return YG[g].Type != GUIDE_WEAVING && pairs.Now[g] > pairs.Now[cover]; };
    if (cover) {
        if (!park(pairs, cover, LEFT)) return false;
        park_Partner(pairs, cover, LEFT, 1);
    }
    for (i32 g = YG_All.Nb_R; g > 0; g--)
        if (g != cover && pairs.To_Move[g] && far(g) && !park(pairs, g, LEFT)) return false;
    for (i32 g = 1; g <= YG_All.Nb_R; g++) {
        if (g == cover || !pairs.To_Move[g]) continue;
        if (!far(g) && !park(pairs, g, RIGHT)) return false;
        park_Partner(pairs, g, far(g) ? LEFT : RIGHT, pairs.Taken[0]);
    }
    carry_Cams(pairs);
    return check_Pos_YG_Adapt_MA(pairs.Positions, pairs.Work.First, pairs.Work.Last, pairs.Offset);
}

static bool park_Home(T_Pairs& pairs, i32 side, i32 taken) {
    pairs.Taken[side == LEFT] = taken;
    find_Guides(pairs, side);
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (!pairs.To_Move[g]) continue;
        if (!park(pairs, g, side)) return false;
        park_Partner(pairs, g, side, pairs.Taken[0] - taken);
    }
    carry_Cams(pairs);
    return side == LEFT ||
           check_Pos_YG_Adapt_MA(pairs.Positions, pairs.Work.First, pairs.Work.Last, pairs.Offset);
}

// ---- Passes

static void feed(T_Pairs& pairs, i32 s, i32 guide, const T_Sels& sels) {
    interlock(&pairs.Pass, s, guide, sels.Odd, sels.Even, *pairs.Parity, invert_sel(pairs.Rack));
}

static void cover_Articles(T_Pairs& pairs, i32 cover, const T_Sels& sels, const T_Sels& sels_2) {
    PassType& pass = pairs.Pass;
    for_Both(cover, [&](i32 g) {
        const bool second = g != cover;
        const i32 from = pos_Needle(pairs.Now[g]);
        const i32 first = pairs.First + (second ? pairs.Offset : 0);
        const i32 last = pairs.Last + (second ? pairs.Offset_Last : 0);
        const i32 to = pos_Needle(pairs.Positions[g]);
        if (second && from > last) { // it has no needle to cover
            place(&pass, g, to);
            arrive(pairs, g);
            return;
        }
        feed(pairs, second ? 1 : 3, g, second ? sels_2 : sels);
        place(&pass, g, from);
        knit_pass(&pass, second ? 1 : 3, g, std::clamp(left_of(from, 0), first, last), last, from, to,
                  nullptr);
        arrive(pairs, g);
    });
    *pairs.Parity = 1 - *pairs.Parity;
    SetDir(&pass, DIR_BLOW_CLEAN, 1, BOUND_OF_PASS, BOUND_OF_PASS, 0);
    code_Pass(pairs, true);
}

// Guides that already stand outside the articles, on their own side, go to their places without knitting.
static void move_Outer(T_Pairs& pairs, i32 side) {
    const i32 edge = needle_Pos(side == RIGHT ? pairs.First : pairs.Last);
    const bool homeward = pairs.Pass.Direction == (side == RIGHT);
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (!pairs.To_Move[g] || !is_Past(side, pairs.Now[g], edge)) continue;
        for_Both(g, [&](i32 i) {
            const i32 needle = pos_Needle(pairs.Positions[i]);
            if (pairs.Coded)
                SetDir_24(&pairs.Pass, DIR_MOVE, homeward ? i : GO_AT_REVERSAL + i, 0, needle, 0);
            else
                place(&pairs.Pass, i, needle);
            arrive(pairs, i);
        });
        pairs.To_Move[g] = 0;
        pairs.Written = true;
    }
}

// The guide knits a course over all needles on the way to its place.
static void knit_Home(T_Pairs& pairs, i32 guide, i32 s, const T_Sels& sels, i32 first, i32 last) {
    const i32 from = pos_Needle(pairs.Now[guide]), to = pos_Needle(pairs.Positions[guide]);
    const bool right = pairs.Pass.Direction == 1;
    feed(pairs, s, guide, sels);
    knit_pass(&pairs.Pass, s, guide, first, last, right ? to : from, right ? from : to, nullptr);
    SetDir_24(&pairs.Pass, DIR_MOVE, guide, 0, from, 0);
    arrive(pairs, guide);
}

// The guides of a side go home: right ones one pair in a pass, left ones up to System.Nb - 1.
static void go_Home(T_Pairs& pairs, i32 side, i32 cover, const T_Sels& sels, const T_Sels& sels_2) {
    u8 *begin = pairs.To_Move, *end = begin + YG_All.Nb + 1;
    for (i32 i = 0; i <= 100 && std::count(begin, end, 1); i++) {
        i32 fed = 0;
        const i32 most = side == RIGHT ? 1 : System.Nb - 1;
        while (pairs.Pass.Direction == (side == RIGHT) && fed < most && std::count(begin, end, 1)) {
            i32 g = YG_All.Nb; // right ones from the last to the first
            while (!begin[g]) g--;
            if (side == LEFT) g = static_cast<i32>(std::find(begin, end, 1) - begin);
            if (side == RIGHT && begin[cover]) g = cover;
            if (side == LEFT) {
                knit_Home(pairs, g, fed + 1, sels_2, pairs.First, pairs.Last);
            } else {
                if (g == cover) SetDir(&pairs.Pass, DIR_BLOW_CLEAN, 1, BOUND_OF_PASS, BOUND_OF_PASS, 0);
                knit_Home(pairs, g, 3, sels, pairs.First, pairs.Last);
                if (has_Partner(g))
                    knit_Home(pairs, partner_Of(g), 1, sels_2, pairs.First + pairs.Offset,
                              pairs.Last + pairs.Offset_Last);
            }
            *pairs.Parity = 1 - *pairs.Parity;
            begin[g] = 0;
            fed++;
            pairs.Written = true;
        }
        code_Pass(pairs, fed > 0);
    }
}

i32 AutoStart_GF_2_Edge_and_Cover_MultiArticle(const T_Articles& work, i32 cover_first, i32 cover_last,
                                               i32* parity, u8 swapped, i16* positions, i32 left_taken,
                                               i32 right_taken, u8 step_racking, u8 left_home) {
    T_Pairs pairs;
    begin_Edges(pairs, work.First, work.Last, parity, positions, step_racking);
    pairs.Work = work;
    pairs.Offset = work.First_2 - work.First;
    pairs.Offset_Last = work.Last_2 - work.Last;
    pairs.Left_Home = left_home;

    const i32 cover = choose_Cover(pairs, cover_first, cover_last, true);
    find_Guides(pairs, RIGHT);
    if (!park_Pairs(pairs, cover)) return -1;
    T_Sels sels_2 = new_Sels(work.First_2, work.Last_2), sels = new_Sels(work.First, work.Last);
    if (swapped) std::swap(sels_2.Odd, sels_2.Even);
    if (cover) {
        const i32 from = std::clamp(left_of(pos_Needle(pairs.Now[cover]), 0), work.First, work.Last);
        T_Sels beyond = new_Sels(from, work.Last), beyond_2;
        if (has_Partner(cover)) {
            const i32 from_2 = left_of(pos_Needle(pairs.Now[partner_Of(cover)]), 0);
            beyond_2 = new_Sels(std::clamp(from_2, work.First_2, work.Last_2), work.Last_2);
            if (swapped) std::swap(beyond_2.Odd, beyond_2.Even);
        }
        for (i32 g = 1; g <= YG_All.Nb_R; g++) {
            if (g == cover || !pairs.To_Move[g]) continue;
            for_Both(g, [&](i32 i) {
                place(&pairs.Pass, i, pos_Needle(positions[i]));
                arrive(pairs, i);
            });
        }
        cover_Articles(pairs, cover, beyond, beyond_2);
        pairs.Written = true;
    } else { // without a cover guide they go home from the places chosen above
        for (i32 g = 1; g <= YG_All.Nb_R; g++)
            if (pairs.To_Move[g]) for_Both(g, [&](i32 i) { arrive(pairs, i); });
    }

    if (!park_Home(pairs, RIGHT, right_taken)) return -1;
    move_Outer(pairs, RIGHT);
    go_Home(pairs, RIGHT, cover, sels, sels_2);
    if (left_home) {
        pairs.First += pairs.Offset;
        pairs.Last += pairs.Offset_Last;
        if (!park_Home(pairs, LEFT, left_taken)) return -1;
        move_Outer(pairs, LEFT);
        go_Home(pairs, LEFT, 0, sels, sels_2);
    }
    if (!pairs.Coded) open_Pass(pairs);
    end_Edges(pairs, pairs.Written);
    return pairs.Written;
}
