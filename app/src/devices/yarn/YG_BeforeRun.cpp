// The yarn guides before a run: all go to the positions of their records, and those in the way of the needles that will
// be knitted park beside them.
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "devices/Power.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Package.h"
#include "records/Sides.h"
#include <algorithm>

// ---- To the positions of the records

// Reads the positions of the guides from their boards. 1 = all are known; -32768 where one isn't.
static i32 get_Static_pos_YG_All(i16* table, i32 size) {
    std::fill(table, table + std::min(size, YG_All.Nb + 1), i16(-32768));
    if (size < YG_All.Nb + 1) return 0;
    i32 all = 1;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const u16 motor = YG[i].Mot.ID_St;
        i16 pos = 0;
        if (component_exists(motor) && YG[i].Mot.State == YG_MOT_INITIALISED &&
            get_Mot_Position_Static(motor, &pos) == 0)
            table[i] = pos;
        else
            all = 0;
    }
    return all;
}

static bool find_Positions(bool from_records, i16* place) {
    const i32 step = YG_All.Mot.State.Process;
    if (!from_records || (step != YG_MOT_READY && step != YG_MOT_SAVED)) {
        if (!get_Static_pos_YG_All(place, YG_MAX)) return false;
    } else {
        for (i32 i = 1; i <= YG_All.Nb; i++) place[i] = pos_actcnt_YG(i);
    }
    for (i32 i = 1; i <= YG_All.Nb; i++) { // a cam guide stands beside its guide, unless that is in its trap
        const i32 linked = YG[i].Linked;
        if (is_YG_type_cam(YG[i].Type) && linked && place[linked] != YG[linked].Mot.Pos)
            place[i] = static_cast<i16>(place[linked] + get_yg_came_offset_ActCnt(linked));
    }
    return true;
}

// Two guides move at a time; a cam guide goes along with its guide.
template <class Choose> static T_CmdEntry* move_Guides(i32 buffer, const i16* target, Choose choose) {
    T_Chain chain;
    T_CmdEntry* before[2] = {};
    const auto save_After = [&](T_CmdEntry* move, i32 i) {
        const u16 motor = YG[i].Mot.ID_St;
        YG[i].Pos_Saved = YG[i].Pos_EndOfWork = YG[i].Pos_EndOfPass = target[i];
        return after_Any(move, cmd_saveMot_State(buffer, boards_of(motor), ANSWER_WANTED, motor, POS_NOW, 1));
    };
    for (i32 i = 1, n = 0; i <= YG_All.Nb; i++) {
        const i32 linked = YG[i].Linked;
        const bool pair = linked && is_Guide_Fitted(linked);
        if (!is_Guide_Fitted(i) || !choose(i) || (pair && is_YG_type_cam(YG[i].Type))) continue;
        T_CmdEntry* move = move_Guide(buffer, i, target[i]);
        if (pair) save_After(together(move, move_Guide(buffer, linked, target[linked])), linked);
        T_CmdEntry*& last = before[n++ % 2];
        last ? after_Any(last, move) : chain.add(move);
        last = save_After(move, i);
    }
    return chain.pFirst;
}

i32 save_restore_pos_YG_Mot_All_Static(u8 from_records) {
    if (!YG_All.Enable || !wait_Power()) return 0;
    if (!is_Counter_Adjusted()) return -1;
    if (!YG_All.Mot_Init_Flags[0] || !YG_All.Mot_Init_Flags[1]) return 0;
    T_GuideOutcome outcome;
    const bool known = find_Positions(from_records == 1, outcome.Target);
    T_GuideWork work;
    if (!known) return -1;
    // A run that was stopped in a pass has left the guides on their way. Those that go away from the bed move first, so
    // that two guides of one track don't collide.
    u8 away[YG_MAX] = {};
    for (i32 i = 1; i <= YG_All.Nb; i++)
        away[i] = is_Past(side_Of(YG[i]), outcome.Target[i], YG[i].Pos_Saved);
    for (const u8 now : {1, 0}) {
        exchange_Guides(outcome, [&](i32 buffer) {
            return move_Guides(buffer, outcome.Target, [&](i32 guide) { return away[guide] == now; });
        });
        if (yg_init_mvt_process_answer(outcome) != 0) return -1;
    }
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].Mot.Mvt_Async_Nb = 0;
        YG[i].FromTrap_Request = 0;
    }
    return 0;
}

// ---- Out of the way of the needles
//
//   bound | places of the reserved guides | 1 | 2 | 3 ...  picker  traps
//         the last of them is place(0)      one place for each guide that must go

struct T_Clearing {
    i16 Bound[2]; // last needles to be kept free, right and left
    i32 Reserved_Nb;
    const i32* Reserved; // guides that need the places nearest to the bounds
    i32 Type;            // of the guides that must go, or GUIDES_ALL
    bool To_Traps;       // the zone to clear reaches to the traps, else to the last place that is needed
    bool Articles;       // left guides go between two articles
    i16 Now[YG_MAX] = {}, Target[YG_MAX] = {};
    u8 Moves[YG_MAX] = {};

    i16 bound(i32 side) const { return needle_Pos(Bound[side == LEFT]); }
    i32 place(i32 side, i32 k) const {
        const i32 needles = YG_All.Selvedge_First + (std::max(Reserved_Nb, 1) + k - 1) * YG_All.Selvedge_Next;
        return bound(side) + side * needles * Cnt.Per_Needle;
    }
};

static bool is_Selected(const T_Clearing& c, i32 guide) {
    const i32* off = PressOn.YG_Off_List;
    return !is_YG_type_cam(YG[guide].Type) &&
           (c.Type == GUIDES_ALL || YG[guide].Type == c.Type ||
            std::find(off, off + PressOn.YG_Off_Nb, guide) != off + PressOn.YG_Off_Nb);
}

// Marks the guides that must move. Each needs a place, and guides that stand on these places must move too: repeated
// until the number of guides stays the same.
static void choose_Moving(T_Clearing& c) {
    i32 needed[2] = {1, 1};
    for (i32 n = 0; n <= 100; n++) {
        i32 count[2] = {1, 1};
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            const i32 side = side_Of(YG[i]), left = side == LEFT;
            const T_End end = end_Of(side);
            const i32 limit =
                c.To_Traps ? end.trap_Limit() : nearer(side, c.place(side, needed[left]), end.at(end.Pick));
            c.Moves[i] = is_Selected(c, i) &&
                         (!is_Past(side, c.Now[i], limit) || !is_Past(side, c.Now[i], c.bound(side)));
            count[left] += c.Moves[i];
        }
        if (std::equal(needed, needed + 2, count)) return;
        std::copy_n(count, 2, needed);
    }
}

// Near the picker there is no place: the guide goes to its trap.
static i16 fit(i32 guide, i32 pos) {
    const i32 side = side_Of(YG[guide]);
    const T_End end = end_Of(side);
    return is_Past(side, pos, end.at(end.Pick - cnt_of_mm(10))) ? YG[guide].Mot.Pos.load()
                                                                : static_cast<i16>(pos);
}

static bool is_On_Track_of_Reserved(const T_Clearing& c, i32 guide) {
    const i32 partner = YG[guide].SameTrack;
    return partner && std::any_of(c.Reserved, c.Reserved + c.Reserved_Nb, [=](i32 g) {
               const i32 linked = YG[g].Linked;
               return (g != guide && partner == g) || (linked && linked != guide && partner == linked);
           });
}

static void choose_Targets(T_Clearing& c) {
    i32 next[2] = {};
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const i32 side = side_Of(YG[i]);
        c.Target[i] = c.Moves[i] ? fit(i, c.place(side, ++next[side == LEFT])) : c.Now[i];
    }
    next[0] = next[1] = 0;
    bool conflict[YG_MAX] = {};
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const i32 side = side_Of(YG[i]);
        conflict[i] = is_On_Track_of_Reserved(c, i) &&
                      is_Past(side, c.place(side, 0) + side * calc_dist_same_track(i), c.Target[i]);
    }
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!conflict[i]) continue;
        const i32 side = side_Of(YG[i]);
        const i32 clear =
            c.place(side, next[side == LEFT]++) + round_park_pos(i, side * calc_dist_same_track(i));
        c.Target[i] = fit(i, find_park_pos_free(i, farther(side, c.Target[i], clear), c.Target));
    }
    // The cam guide comes along; from its old place it would keep the guide over the second article.
    for (i32 i = YG_All.Nb_R + 1; c.Articles && i <= YG_All.Nb; i++)
        if (is_YG_type_with_cam(YG[i].Type) && YG[i].Linked && c.Target[i] != c.Now[i])
            c.Target[YG[i].Linked] = static_cast<i16>(c.Target[i] + get_yg_came_offset_ActCnt(i));
    T_YG_Conflicts pairs;
    init_conflicts(c.Now, &pairs, 0);
    std::copy_n(c.Target, YG_All.Nb + 1, pairs.Pos_Work);
    calc_YG_Weaving_OnSameTrack(&pairs, 1);
    std::copy_n(pairs.Pos_Work, YG_All.Nb + 1, c.Target);
}

static T_CmdEntry* clear_Away(i32 buffer, const T_Clearing& c, i32 guide, bool with_Cam) {
    const i32 cam = YG[guide].Linked, target = c.Target[guide];
    if (!with_Cam) return move_and_Save(buffer, guide, target);
    const i32 distance = get_yg_came_offset_ActCnt(guide);
    const T_CarriedMove move =
        move_Carried(buffer, guide, c.Now[guide] + distance, target, target + distance, c.Target[cam]);
    then_Save(buffer, move.Go, guide, target);
    then_Save(buffer, move.Settle, cam, c.Target[cam]);
    return move.Fetch;
}

// First the guides that go away from the bed, then those that come nearer. In the second round all others get the
// command for their target once more.
static i32 move_All(T_Clearing& c) {
    const auto moves = [&](i32 i) { return i && !is_YG_type_cam(YG[i].Type) && c.Moves[i]; };
    for (i32 i = 1; i <= YG_All.Nb; i++) c.Moves[i] = c.Target[i] != c.Now[i];
    T_GuideWork work;
    T_GuideOutcome outcome;
    std::copy_n(c.Target, YG_MAX, outcome.Target);
    i32 result = 0;
    for (bool away : {true, false}) {
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            const i32 linked = YG[i].Linked, side = i <= YG_All.Nb_R ? RIGHT : LEFT;
            if (!is_Guide_Fitted(i) || (linked && !YG[linked].Enabled)) continue;
            const bool now = moves(i) && is_Past(side, c.Target[i], c.Now[i]) == away;
            if (!now && (away || (is_YG_type_cam(YG[i].Type) && moves(linked)))) continue;
            exchange_Guides(outcome, [&](i32 buffer) {
                return clear_Away(buffer, c, i, now && is_YG_type_with_cam(YG[i].Type) && linked);
            });
            const i32 status = yg_init_mvt_process_answer(outcome);
            if (status < 0) return ANS_ERR_TIMEOUT;
            if (status > 0) result = -1;
        }
    }
    return result;
}

static i32 clear_Bounds(T_Clearing c) {
    clear_Menu();
    if (!YG_All.Enable || !wait_Power()) return 0;
    my_assert_Text(c.Reserved || c.Reserved_Nb == 0, "tab_yg != ((void *)0)");
    for (i32 i = 1; i <= YG_All.Nb; i++) c.Now[i] = pos_actcnt_YG(i);
    choose_Moving(c);
    choose_Targets(c);
    return move_All(c);
}

i32 mv_YarnGuides_to_Bounds(i16 right, i16 left, i32 nb, i32* tab_yg, i32 type, u8 clear_to_traps) {
    return clear_Bounds({{right, left}, nb, tab_yg, type, clear_to_traps == CLEAR_TO_TRAPS, false});
}

// ---- Bounds for other kinds of runs. Here the guide's number tells its side.

// Guides that stand where the pickers work are packed at the ends of the bed, with all that are not in their traps.
i32 mv_YarnGuides_to_Bounds_YarnTrap(i32 type) {
    i32 in_the_way = 0, out[2] = {};
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (is_YG_type_cam(YG[i].Type) || (type != GUIDES_ALL && YG[i].Type != type)) continue;
        const i32 side = i <= YG_All.Nb_R ? RIGHT : LEFT, pos = pos_actcnt_YG(i);
        const T_End end = end_Of(side);
        if (is_Past(side, pos, end.at(end.Traps))) continue;
        out[side == LEFT]++;
        if (!is_Past(side, end.at(end.Pick), pos)) in_the_way++;
    }
    if (!in_the_way) return 0;
    const i32 grid = YG_All.Selvedge_Next;
    return mv_YarnGuides_to_Bounds(static_cast<i16>(grid * out[0]),
                                   static_cast<i16>(Mc.NbNeedles - grid * out[1]), 0, nullptr, type,
                                   CLEAR_TO_TRAPS);
}

// Two articles side by side: right guides park outside the outer right bound, left ones inside the inner left one.
i32 mv_YarnGuides_to_Bounds_MultiArticle(i16 right, i16, i16 left, i16, i32 nb, i32* tab_yg, i32 type) {
    const i16 limit = end_Of(LEFT).trap_Limit();
    i32 inside = nb;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (pos_actcnt_YG(i) > limit) continue;
        if (i > YG_All.Nb_R && !is_YG_type_cam(YG[i].Type) && (type == GUIDES_ALL || YG[i].Type == type) &&
            std::find(tab_yg, tab_yg + nb, i) == tab_yg + nb)
            inside++;
    }
    const i32 grid = YG_All.Selvedge_Next;
    const i32 inner = left - 2 * YG_All.Selvedge_First - (std::max(nb, 1) + inside - 1) * grid;
    return clear_Bounds(
        {{static_cast<i16>(right - grid * nb), static_cast<i16>(inner)}, 0, nullptr, type, true, true});
}

i32 mv_YarnGuides_to_Bounds_AutoStart(i16 right, i16 left, u8 same_articles) {
    if (same_articles)
        return mv_YarnGuides_to_Bounds_MultiArticle(right, 0, left, 0, std::min(System.Nb - 1, PressOn.YG_Nb),
                                                    PressOn.YG_List, GUIDE_WEAVING);
    return mv_YarnGuides_to_Bounds(right, left, 0, nullptr, GUIDE_WEAVING, CLEAR_TO_TRAPS);
}
