#include "exec/sequences/TwoArticles.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "records/Sides.h"
#include <algorithm>
#include <vector>

static void feed(PassType* pass, i32 s, i32 guide, const T_Sels& sels, i32 parity) {
    interlock(pass, s, guide, sels.Odd, sels.Even, parity);
}

// ---- The press-on guides come in, each with its partner

static bool is_At_Trap(i32 guide, const i16* positions) {
    const T_End end = end_Of(guide <= YG_All.Nb_R ? RIGHT : LEFT);
    return !is_Past(-end.Side, positions[guide], end.at(end.Pick));
}

i32 fill_PressOn_YG_FromTrap_MA(const T_PressOnParam& param, const i16* positions, u8* flags, i32 count) {
    if (flags) std::fill_n(flags, count, u8(0));
    i32 nb = 0;
    for (i32 k = 0; k < param.YG_Nb; k++) {
        if (!has_Partner(param.YG_List[k]) || !is_At_Trap(partner_Of(param.YG_List[k]), positions)) continue;
        if (flags) flags[k] = 1;
        nb++;
    }
    return nb;
}

// The guide leaves its trap and moves to the needle where its first course begins.
static void leave_Trap(PassType* pass, i32 guide, i32 needle) {
    SetDir(pass, DIR_MOTOR_FROM_TRAP, guide, 0, needle, GUIDE_SPEED_1);
    SetDir_Open_Trap(pass, guide);
}

// All press-on guides come in, one pair of passes for each. alternate: the second article starts with the other parity.
static void bring_In(const T_PressOnParam& param, const T_Articles& work, i32* parity, const i16* positions,
                     bool alternate) {
    const i32 n = param.YG_Nb, racking = course_Racking();
    bool right_Traps = n > 1, left_Traps = n > 1; // all guides, all partners are at their traps
    u8 ours[YG_MAX] = {};
    for (i32 k = 0; k < n; k++) {
        const i32 g = param.YG_List[k], p = partner_Of(g);
        right_Traps &= is_At_Trap(g, positions);
        left_Traps &= is_At_Trap(p, positions);
        Adapt.Busy_YGs[g] = Adapt.Busy_YGs[p] = ours[g] = ours[p] = 1;
    }
    const T_Sels article = new_Sels(work.First, work.Last), article_2 = new_Sels(work.First_2, work.Last_2);

    // When neither all guides nor all partners are at their traps, the second pair comes in with the interlock below.
    for (i32 k = right_Traps || left_Traps ? 1 : 0; k >= 0; k--) {
        const i32 g = param.YG_List[k], p = partner_Of(g);
        const bool trap = is_At_Trap(g, positions), trap_2 = is_At_Trap(p, positions);
        PassType pass;
        begin_Pass(&pass, 0, racking);
        open_Program(&pass, work, beds_After(param));
        feed(&pass, 2, g, article, *parity);
        if (!trap) place(&pass, g, right_of(work.First, k));
        PressOnDir(&pass, param, work.First, work.Last, k, trap ? COMES_FROM_TRAP : KNITS_ALREADY, nullptr);
        if (trap) leave_Trap(&pass, g, right_of(work.First, k));
        if (!trap_2) {
            feed(&pass, 1, p, article_2, *parity);
            place(&pass, p, right_of(work.First_2, k));
            PressOnDir_MultiArticle(&pass, param, work.First_2, work.Last_2, k, KNITS_ALREADY, nullptr);
        }
        if (k == 1) { // the guide of the next pair of passes goes to its start position
            const i32 next = param.YG_List[0];
            if (!is_At_Trap(next, positions)) place(&pass, next, right_of(work.First, 0));
            if (!is_At_Trap(partner_Of(next), positions))
                place(&pass, partner_Of(next), right_of(work.First_2, 0));
        }
        hold_Others(&pass, positions, ours);
        end_Pass(&pass, 3, 1);
        *parity = 1 - *parity;

        begin_Pass(&pass, 1, racking);
        feed(&pass, 3, g, article, *parity);
        PressOnDir(&pass, param, work.First, work.Last, k, KNITS_ALREADY, nullptr);
        const bool other = k == 1 ? left_Traps : alternate && n == 1 && trap_2;
        feed(&pass, 2, p, article_2, other ? 1 - *parity : *parity);
        PressOnDir_MultiArticle(&pass, param, work.First_2, work.Last_2, k,
                                trap_2 ? COMES_FROM_TRAP : KNITS_ALREADY, nullptr);
        if (trap_2) leave_Trap(&pass, p, left_of(work.Last_2, n - 1 - k));
        end_Pass(&pass, 3, 1);
        *parity = 1 - *parity;
    }
}

static void YG_Ins_Press_On_MultiArticle(const T_PressOnParam& param, const T_Articles& work, i32* parity,
                                         const i16* positions, bool alternate) {
    u8 flags[3];
    if (param.YG_Nb < 2 || fill_PressOn_YG_FromTrap_MA(param, positions, flags, 3) != 1) {
        bring_In(param, work, parity, positions, alternate);
        return;
    }
    // Only one of the partners stands at its trap: that guide and partner come in first.
    for (i32 k : {flags[1] ? 1 : 0, flags[1] ? 0 : 1}) {
        T_PressOnParam one = param;
        one.YG_Nb = 1;
        one.YG_List[0] = param.YG_List[k];
        bring_In(one, work, parity, positions, false);
    }
}

// ---- Interlock

static void Interlock_Press_On_MultiArticle(const T_PressOnParam& param, const T_Articles& work, i32 cycles,
                                            i32* parity) {
    const i32 n = param.YG_Nb, racking = course_Racking();
    const T_Sels article_2 = new_Sels(work.First_2, work.Last_2);
    // Selections for system 2: with two press-on guides it knits with one on the first article, and with a partner on
    // the second one.
    T_Sels middle = {Adapt.Sel_Last + 1, Adapt.Sel_Last + 2}, article;
    if (n == 1) {
        middle = new_Sels(work.First, work.Last);
    } else {
        for (i32 odd_Even : {1, 2})
            CodeSelectionHole(++Adapt.Sel_Last, 0, work.First, work.Last_2, work.Last + 1, work.First_2 - 1,
                              odd_Even, 1);
        article = new_Sels(work.First, work.Last);
    }
    PassType pass;
    const auto pair = [&](i32 sequence, bool begins) {
        for (i32 direction : {0, 1}) {
            begin_Pass(&pass, direction, racking);
            if (begins && direction == 0) mark_Work(&pass, work);
            for (i32 i = 0; i < n; i++) {
                const i32 k = direction ? n - 1 - i : i, g = param.YG_List[k], p = partner_Of(g);
                const bool places = begins && direction == 0;
                feed(&pass, k + 2, g, k ? article : middle, *parity);
                PressOnDir(&pass, param, work.First, work.Last, k, KNITS_ALREADY, nullptr);
                if (places) place(&pass, g, right_of(work.First, k));
                if (k == 0)
                    feed(&pass, 1, p, article_2, *parity);
                else // its needles are those that the first article leaves out
                    feed(&pass, 2, p, middle, 1 - *parity);
                PressOnDir_MultiArticle(&pass, param, work.First_2, work.Last_2, k, KNITS_ALREADY, nullptr);
                if (places) place(&pass, p, right_of(work.First_2, k));
                *parity = 1 - *parity;
            }
            SetDir(&pass, DIR_LOADUP_RANGE, work.First, work.Last_2, 2, 0);
            end_Pass(&pass, 3, sequence);
        }
    };
    pair(1, true);
    if (const i32 count = cycles * 2 / n) {
        CodeCycle(count, ++Adapt.Seq_Last, 1);
        pair(Adapt.Seq_Last, false);
    }
}

// ---- Guides that the program doesn't use go back to their traps

static void leave(PassType* pass, i32 guide, i16* positions) {
    Adapt.Busy_YGs[guide] = 1;
    to_Trap(pass, guide, nullptr);
    for (i32 i : {guide, YG[guide].Linked})
        if (i > 0) positions[i] = YG[i].Mot.Pos;
}

// Press-on guides, each with its partner. Returns how many.
static i32 YG_Remove_Press_On_MultiArticle(i16* positions, const T_PressOnParam& param,
                                           const T_Articles& work, i32 parity) {
    i32 removed[3], nb = 0;
    for (i32 k = 0; k < param.YG_Nb; k++) {
        const i32 g = param.YG_List[k];
        if (!Sample.Data[Sample.Current].YG[g].Used) removed[nb++] = k;
    }
    if (nb == 0) return 0;
    const T_Sels article_2 = new_Sels(work.First_2, work.Last_2);
    PassType pass;
    begin_Pass(&pass, 0, course_Racking());
    for (i32 i = 0; i < nb; i++) { // the partners knit a last course on their way
        const i32 p = partner_Of(param.YG_List[removed[i]]);
        feed(&pass, removed[i] + 1, p, article_2, parity);
        parity = 1 - parity;
        leave(&pass, p, positions);
    }
    SetDir(&pass, DIR_LOADUP_RANGE, work.First, work.Last_2, 2, 0);
    end_Pass(&pass, 3, 1);
    begin_Pass(&pass, 1, course_Racking());
    for (i32 i = nb - 1; i >= 0; i--) leave(&pass, param.YG_List[removed[i]], positions);
    end_Pass(&pass, 0, 1);
    return nb;
}

// All others. They came in as partners of guides that the program needs, and would stand in the way of those.
static void remove_Others(i16* positions) {
    std::vector<i32> guides;
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        const T_SampleYG& guide = Sample.Data[Sample.Current].YG[g];
        const i32 side = side_Of(YG[g]);
        if ((!guide.Used || guide.Second) && !is_YG_type_cam(YG[g].Type) &&
            !is_Past(side, positions[g], end_Of(side).trap_Limit()))
            guides.push_back(g);
    }
    for (i32 direction = 0; direction < 2 && !guides.empty(); direction++) { // to the left with the left ones
        PassType pass;
        begin_Pass(&pass, direction, course_Racking());
        for (i32 g : guides)
            if (YG[g].Right == direction) leave(&pass, g, positions);
        end_Pass(&pass, 0, 1);
    }
}

// ---- The whole start

struct T_Start {
    T_PressOnParam Param;
    i16* Positions;
    i32 Needle[YG_MAX] = {}; // where each guide stands once it has come in
    i32 Parity = 0;

    void arrive(i32 guide) {
        for (i32 g : {guide, partner_Of(guide)}) Positions[g] = needle_Pos(Needle[g]);
    }
};

// The program needs the guide or its partner. at_trap: see is_YG_to_be_introduced.
static bool is_To_Come(const T_Start& start, i32 guide, i32 kind, u8 at_trap = 1) {
    return has_Partner(guide) && (is_YG_to_be_introduced(guide, kind, at_trap, start.Positions) ||
                                  is_YG_to_be_introduced(partner_Of(guide), kind, at_trap, start.Positions));
}

// Chooses needles where the program's other guides wait: beyond the press-on guides, weaving ones first.
static void park_Needles(T_Start* start, const T_Articles& work) {
    i32 place = 2;
    for (const bool weaving : {true, false})
        for (i32 g = 1; g <= YG_All.Nb_R; g++) {
            if ((YG[g].Type == GUIDE_WEAVING) != weaving || !is_To_Come(*start, g, 7, 0)) continue;
            start->Needle[g] = right_of(work.First, place);
            start->Needle[partner_Of(g)] = right_of(work.First_2, place++);
        }
}

static bool start_Articles(T_Start* start, const T_Articles& work) {
    T_PressOnParam& param = start->Param;
    i32 *list = param.YG_List, *end = list + param.YG_Nb;
    if (!is_Sample_MultiArticle(Sample.Current) || !Sample.Name[0] || System.Nb < 3 || param.YG_Nb < 1 ||
        param.YG_Nb >= System.Nb || !std::all_of(list, end, has_Partner))
        return false;
    std::sort(list, end);
    for (i32 g = 1; g <= YG_All.Nb; g++) start->Needle[g] = pos_Needle(start->Positions[g]);
    park_Needles(start, work);
    YG_Ins_Press_On_MultiArticle(param, work, &start->Parity, start->Positions, false);
    for (i32 k = 0; k < param.YG_Nb; k++) start->arrive(param.YG_List[k]);
    Interlock_Press_On_MultiArticle(param, work, param.Interlock.NbCycles, &start->Parity);
    return true;
}

// Weaving guides, then the program's other guides; all that it doesn't use leave.
static void finish_Articles(T_Start* start, const T_Articles& work) {
    i32 last = 0; // the guide that came in last
    for (i32 g = 1; g <= YG_All.Nb_R; g++) {
        if (YG[g].Type != GUIDE_WEAVING || !is_To_Come(*start, g, 7)) continue;
        last = start->Param.YG_List[0];
        Ins_YG_Weaving_MultiArticle(last, g, work, start->Positions);
        start->arrive(g);
    }
    const i32 removed = YG_Remove_Press_On_MultiArticle(start->Positions, start->Param, work, start->Parity);
    if (removed) last = 0;
    bool alternate = removed != 1;
    T_PressOnParam one = start->Param;
    one.YG_Nb = 1;
    one.Jersey.With = 0;
    for (i32 g = 1; g <= YG_All.Nb_R; g++) {
        if (!is_To_Come(*start, g, 0)) continue;
        last = one.YG_List[0] = g;
        YG_Ins_Press_On_MultiArticle(one, work, &start->Parity, start->Positions, alternate);
        alternate = !alternate;
        start->arrive(g);
    }
    if (last) {
        one.YG_List[0] = last;
        Interlock_Press_On_MultiArticle(one, work, 0, &start->Parity);
    }
    remove_Others(start->Positions);
}

void Interlock_InsYG_MultiArticle(const T_PressOnParam& param, i16* positions, const T_Articles& work) {
    T_Start start{param, positions};
    if (start_Articles(&start, work)) finish_Articles(&start, work);
}

void Interlock_PressOff_InsYG_MultiArticle(const T_PressOnParam& param, i16* positions, const T_Articles& old,
                                           const T_Articles& work) {
    T_Start start{param, positions};
    if (!start_Articles(&start, old)) return;
    AutoStart_PressOff_MultiArticle(start.Param, positions, old, work, 0);
    park_Needles(&start, work);
    finish_Articles(&start, work);
}

i32 Create_Adapt_MultiArticle() {
    i16 positions[YG_MAX];
    read_Positions(positions);
    T_Articles work;
    const i32 status = calc_Bounds_PressOn_Gen(&work.First, &work.Last, &work.First_2, &work.Last_2, 0);
    if (status != 0) return status;
    T_Start start{PressOn, positions};
    start.Param.YG_Nb = std::min(PressOn.YG_Nb, System.Nb - 1);
    if (!start_Articles(&start, work)) return -1;
    return YG_Remove_Press_On_MultiArticle(positions, start.Param, work, start.Parity);
}
