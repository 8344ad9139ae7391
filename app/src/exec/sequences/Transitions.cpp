// Passes from old fabric to a new program: guides go aside, the press-on joins both, old fabric is knitted off, the
// program's other guides come in. The order depends on the old fabric and on the program.
#include "config/Machine.h"
#include "exec/batch/Batch.h"
#include "exec/sequences/AutoStart.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/EdgePasses.h"
#include "exec/sequences/Edges.h"
#include "exec/sequences/PressOn.h"
#include "exec/sequences/Sequences.h"
#include "hmi/Questions.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "program/ParkPos.h"
#include "program/Placement.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>

// ---- Steps that all kinds share

struct T_Places { // number of places beside the needles
    i32 Right = 0, Left = 0;
    // One call raises just one counter, chosen by the side the guide table gives for that guide.
    void add(i32 guide) { (YG[guide].Right ? Right : Left)++; }
};

// Counts each press-on guide on its own side only. places_ToCome instead reserves the full number
// on both sides, because it is asked before the guides are moved aside.
static T_Places press_On_Guides() {
    T_Places places;
    for (i32 k = 0; k < PressOn.YG_Nb; k++) places.add(PressOn.YG_List[k]);
    return places;
}

// Places needed by the press-on guides, on both sides, and by all guides that come in after them.
static T_Places places_ToCome(const T_AutoStart& start) {
    // Example: two press-on guides and one later guide of the right side give Right 3 and Left 2.
    T_Places places{PressOn.YG_Nb, PressOn.YG_Nb};
    const i32* list = PressOn.YG_List;
    // Guides found in the press-on list are skipped, since the starting value holds them already
    // and they would count twice.
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (is_YG_to_be_introduced(g, 0, 1, start.Positions) && std::find(list, list + 3, g) == list + 3)
            places.add(g);
    return places;
}

// Needle numbers grow from right to left, so Old_Right is the lowest needle of the old fabric and
// Old_Left the highest.
struct T_Ranges {
    i32 First, Last, Old_Right, Old_Left, New_First, New_Last; // First, Last: old and new together
};
static bool find_Ranges(T_Ranges* r) {
    const i32 status =
        calc_Bounds_Autostart(&r->First, &r->Last, &r->Old_Right, &r->Old_Left, &r->New_First, &r->New_Last);
    if (status == -2) { // old fabric not known: it may hang on the program's needles
        r->Old_Right = r->First;
        r->Old_Left = r->Last;
    }
    // Only -1 is a failure. Status -2 goes on with the whole range taken as old fabric.
    return status != -1;
}

// When fabric of unknown width may hang beside the range, those needles are knitted off first.
static void free_Unknown_Needles(const T_Ranges& r) {
    if (PressOff.Maybe_More) AutoStart_PressOff(1, Mc.NbNeedles, 1, r.First, r.Last, 0, is_First_Course());
}

// param is a copy, so switching off the jersey and cutting the guide count doesn't reach the
// caller's PressOn. List entry 0 keeps the first press-on guide, and entry 1, which lies beyond
// the count of 1, carries the weaving guide to insert.
static void insert_Weaving_Guides(T_AutoStart* start, T_PressOnParam param, i32 first, i32 last) {
    param.FinishOnTrap = 1;
    param.Jersey.With = 0;
    param.YG_Nb = 1;
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (YG[g].Type != GUIDE_WEAVING || !is_YG_to_be_introduced(g, 7, 1, start->Positions)) continue;
        param.YG_List[1] = g;
        Ins_YG_Weaving(param, first, last, start->Positions);
    }
}

static void introduce_Guides(T_AutoStart* start, u8 no_jersey) {
    // The press-on guides already hold places beside the needles, so their numbers per side go
    // along with the call. Note that it takes left before right, while T_Places stores right
    // first.
    const T_Places taken = press_On_Guides();
    AutoStart_RangeGF(RUN_GENERATED, start->Unmanaged, start->Positions);
    AutoStart_YGs_In(0, 0, 0, &start->Parity, 0, start->Positions, no_jersey, taken.Left, taken.Right);
}

// ---- One article before and after

// Casts on over the old fabric and the new program's needles, then knits off the needles that the program doesn't use.
// places: to keep free for guides that come in afterwards.
static bool join_Program(T_AutoStart* start, const T_Places& places, T_Ranges* r) {
    if (!find_Ranges(r)) return refuse(start, TXT_NO_START_RANGE_UNKNOWN);
    i16* const positions = start->Positions;
    i32* const parity = &start->Parity;
    // The order from here on matters: guides must be clear of the range before the press-on, and
    // surplus needles may only be knitted off once the press-on has joined old fabric and new
    // needles.
    free_Unknown_Needles(*r);
    if (AutoStart_GF_2_Edge_and_Cover(r->First, r->Last, r->Old_Right, r->Old_Left, parity, positions,
                                      places.Left, places.Right, 1) < 0)
        return refuse(start, TXT_NO_ROOM_FOR_GUIDES);
    if (AutoStart_PressOn(parity, positions, 0, r->First, r->Last, 0) < 0)
        return refuse(start, TXT_NO_START_FROM_RACKING);
    // Example: old fabric on 101 to 300 and a program on 151 to 400 are joined on 101 to 400. Then
    // 101 to 150 are knitted off, and 151 to 400 stay.
    AutoStart_PressOff_with_YG(parity, positions, r->First, r->Last, r->New_First, r->New_Last);
    return true;
}

bool Autostart_Adapt_Normal_2_Normal(T_AutoStart* start) {
    T_Ranges r;
    if (!join_Program(start, places_ToCome(*start), &r)) return false;
    // The surplus needles are gone by now, so all further steps work on the new range only.
    insert_Weaving_Guides(start, PressOn, r.New_First, r.New_Last);
    if (PressOn.Jersey.With && is_Weaving_Machine())
        AutoStart_PressOn_End_jersey(&start->Parity, start->Positions, 0, r.New_First, r.New_Last);
    introduce_Guides(start, 0);
    return true;
}

bool Autostart_Adapt_Normal_2_COMB(T_AutoStart* start) {
    // With an empty bed there is nothing to knit off, and the start succeeds without a pass.
    if (Get_NeedleBed_Empty()) return true;
    T_Ranges r;
    if (!find_Ranges(&r)) return refuse(start, TXT_NO_START_RANGE_UNKNOWN);
    // Without a known right bound the cover and the press-on are left out, but the press-off below
    // still runs.
    if (Press_Off_Read_Bound_R() != -1) {
        const T_Places places = places_ToCome(*start);
        // The old range stands for the total range too: the new program's needles are not joined
        // to the old fabric here.
        if (AutoStart_GF_2_Edge_and_Cover(r.Old_Right, r.Old_Left, r.Old_Right, r.Old_Left, &start->Parity,
                                          start->Positions, places.Left, places.Right, 1) < 0)
            return refuse(start, TXT_NO_ROOM_FOR_GUIDES);
        if (AutoStart_PressOn(&start->Parity, start->Positions, 1, r.Old_Right, r.Old_Left, 0) < 0)
            return refuse(start, TXT_NO_START_FROM_RACKING);
    }
    AutoStart_RangeGF(RUN_AUTOSTART_7, start->Unmanaged, start->Positions);
    AutoStart_PressOff(1, Mc.NbNeedles, 0, r.Old_Right, r.Old_Left, 0, 1);
    return true;
}

bool Autostart_Adapt_Normal_2_Yarning(T_AutoStart* start) {
    T_Ranges r;
    // Only the press-on guides need places, because this start doesn't call introduce_Guides.
    if (!join_Program(start, {PressOn.YG_Nb, PressOn.YG_Nb}, &r)) return false;
    AutoStart_RangeGF(RUN_YARNING, start->Unmanaged, start->Positions);
    return true;
}

// ---- Two articles before or after

static T_Articles old_Articles() {
    const i32 first = Press_Off_Read_Bound_R(), last = Press_Off_Read_Bound_L();
    const i32 offset = Press_Off_Read_Offset_MA();
    // An offset of 0 means a single article and leaves the second pair at its defaults. Example:
    // first 101 and offset 200 make the second article begin at needle 301.
    return offset ? T_Articles{first, last, first + offset, Press_Off_Read_Last()} : T_Articles{first, last};
}
static T_Articles new_Articles() {
    T_Articles work;
    calc_Bounds_MultiArticle_CurrentSample(&work.First, &work.Last, &work.First_2, &work.Last_2,
                                           Sample.Current);
    return work;
}
static bool is_Racking_Small() { return Racking.Pos >= 99 && Racking.Pos <= 101; }
// In the two-article interlock, guide k knits in system k + 2, so n guides take n + 1 systems.
// With three systems at most two guides remain, and start_Articles turns down any larger number.
static i32 few_Guides(i32 nb) { return std::min(nb, System.Nb - 1); }

static void free_Unknown_Needles(T_PressOnParam param, const T_Articles& stays) {
    param.YG_Nb = 0;
    if (PressOff.Maybe_More) AutoStart_PressOff_MultiArticle(param, nullptr, {1, Mc.NbNeedles}, stays, 0);
}

bool Autostart_Adapt_MA_2_Normal(T_AutoStart* start, u8 adapt, u8 no_press_off) {
    const T_Articles fabric = old_Articles(), coming = new_Articles();
    // Without known fabric there is nothing to cover, but guides may stand over the needles of the new program.
    const T_Articles old = fabric.First <= 0 ? T_Articles{coming.First, last_Needle(coming)} : fabric;
    i16* const positions = start->Positions;
    i32* const parity = &start->Parity;
    if (!YG_All.With_Motor) return refuse(start, TXT_MULTI_ARTICLE_NEEDS);
    if (last_Needle(old) > Mc.NbNeedles) return refuse(start, TXT_NO_START_RANGE_UNKNOWN);
    if (!is_Racking_Small()) return refuse(start, TXT_NO_START_FROM_RACKING);
    T_PressOnParam param = PressOn;
    if (adapt) use_Adaptation_Guides(&param, Adapt.Param.Cycles_Interlock);
    // A program with comb needs no such step, since its press-off below spans the whole bed.
    if (!adapt && !current_Sample().WithComb) free_Unknown_Needles(param, coming);
    if (!no_press_off) {
        const i32 nb = param.YG_Nb;
        // The single-range call gets old as the range to clear but fabric as the old bounds, so
        // unknown fabric isn't passed off as known.
        const i32 cleared = is_PressOff_Bounds_MultiArticle()
                                ? AutoStart_GF_2_Edge_and_Cover_MultiArticle(old, old.First, old.Last, parity,
                                                                             0, positions, nb, nb, 1, 1)
                                : AutoStart_GF_2_Edge_and_Cover(old.First, old.Last, fabric.First,
                                                                fabric.Last, parity, positions, nb, nb, 1);
        if (cleared < 0) return refuse(start, TXT_NO_ROOM_FOR_GUIDES);
        AutoStart_RangeGF(RUN_AUTOSTART_7, start->Unmanaged, positions);
        if (current_Sample().WithComb) {
            AutoStart_PressOff(1, Mc.NbNeedles, 0, 0, 0, 1, is_First_Course());
            return true;
        }
        // The press-off is coded with a guide count of 0. The count must be set again afterwards,
        // because start_Articles knits nothing with fewer than one guide.
        param.YG_Nb = 0;
        AutoStart_PressOff_MultiArticle(param, nullptr, old, coming, 1);
        param.YG_Nb = few_Guides(adapt ? nb_Adapt_YGs() : PressOn.YG_Nb);
    }
    if (is_Sample_MultiArticle(Sample.Current)) {
        if (!check_YG_Right_MultiArticle(param)) return refuse(start, TXT_MULTI_ARTICLE_NEEDS);
        Interlock_InsYG_MultiArticle(param, positions, coming);
        return true;
    }
    if (AutoStart_PressOn(parity, positions, 0, coming.First, coming.Last, adapt) < 0)
        return refuse(start, TXT_NO_START_FROM_RACKING);
    insert_Weaving_Guides(start, param, coming.First, coming.Last);
    introduce_Guides(start, is_Weaving_Machine() != 0);
    return true;
}

// Merges each old article with the new one; false = the results overlap or don't fit on the bed.
static bool merge_Articles(const T_Articles& old, const T_Articles& coming, T_Articles* both) {
    // On this early exit the result isn't written.
    if (old.First <= 0 || old.Last <= 0) return false;
    *both = {std::min(old.First, coming.First), std::max(old.Last, coming.Last),
             std::min(old.First_2, coming.First_2), std::max(old.Last_2, coming.Last_2)};
    // Example: old 101 to 200 and 301 to 400 with new 91 to 210 and 290 to 390 give 91 to 210 and
    // 290 to 400, which fits as 290 is above 210. If either First_2 is 0, the minimum is 0 and the
    // last test fails.
    return both->First >= 1 && both->Last_2 <= Mc.NbNeedles && both->First_2 > both->Last;
}

bool Autostart_Adapt_MA_2_MA(T_AutoStart* start, u8 adapt) {
    const T_Articles old = old_Articles(), coming = new_Articles();
    if (last_Needle(old) > Mc.NbNeedles) return refuse(start, TXT_NO_START_RANGE_UNKNOWN);
    if (!adapt && !is_Racking_Small()) return refuse(start, TXT_NO_START_FROM_RACKING);
    T_Articles both;
    const bool fit = merge_Articles(old, coming, &both);
    const auto is_All = [&](const T_Articles& work) { // the other articles lie within these
        return both.First == work.First && both.Last == work.Last && both.First_2 == work.First_2 &&
               both.Last_2 == work.Last_2;
    };
    // When adapting between equal ranges there is nothing to join or knit off, so this success
    // comes ahead of the refusals below.
    if (adapt && is_All(old) && is_All(coming)) return true;
    if (!YG_All.With_Motor) return refuse(start, TXT_MULTI_ARTICLE_NEEDS);
    if (!fit) return refuse(start, TXT_NO_ROOM_FOR_GUIDES);

    T_PressOnParam param = PressOn;
    param.YG_Nb = few_Guides(param.YG_Nb);
    // The interlock cycles apply when the merged range goes beyond the old fabric or there is a
    // hole; otherwise the ProtLock cycles do.
    if (adapt)
        use_Adaptation_Guides(&param, !is_All(old) || has_Hole() ? Adapt.Param.Cycles_Interlock
                                                                 : Adapt.Param.Cycles_ProtLock);
    if (!check_YG_Right_MultiArticle(param)) return refuse(start, TXT_MULTI_ARTICLE_NEEDS);
    i16* const positions = start->Positions;
    // Only the lowest bit of the number of partners at their traps counts: one gives 1, none or
    // two give 0. With two press-on guides, one is also the case where
    // YG_Ins_Press_On_MultiArticle brings the pairs in singly. It is read before the clearing
    // passes, which work on the same positions.
    const u8 swapped = fill_PressOn_YG_FromTrap_MA(param, positions, nullptr, 0) & 1;
    if (!adapt) free_Unknown_Needles(param, both);
    if (AutoStart_GF_2_Edge_and_Cover_MultiArticle(both, old.First, old.Last, &start->Parity, swapped,
                                                   positions, param.YG_Nb, param.YG_Nb, 1, 0) < 0)
        return refuse(start, TXT_NO_ROOM_FOR_GUIDES);
    // Casts on over the merged ranges, knits off down to the new ones and only then chooses
    // waiting needles for the other guides, beside the new articles.
    Interlock_PressOff_InsYG_MultiArticle(param, positions, both, coming);
    return true;
}

// ---- Before a piece is given up in a run

// For two articles: the press-on guides are right ones with partners, and these have room between the articles.
static bool can_Start_Articles(const T_Articles& work, i32 right) {
    T_PressOnParam param = PressOn;
    param.YG_Nb = few_Guides(param.YG_Nb);
    if (!check_YG_Right_MultiArticle(param)) return refuse_AutoStart(TXT_MULTI_ARTICLE_NEEDS);
    if (!is_Racking_Small()) return refuse_AutoStart(TXT_NO_START_FROM_RACKING);
    // The partners wait to the right of the second article, that is in the gap, so the outermost
    // place must still lie beyond the last needle of the first article.
    return calc_Pos_AutoStart_GF_2_Edge_and_Cover(work.First_2, 1, right) > needle_Pos(work.Last) ||
           refuse_AutoStart(TXT_NO_ROOM_FOR_GUIDES);
}

// Codes no passes and only tests whether a start would find room. True also covers the cases where
// this can't be judged: no motor guides, no current command or no bounds.
bool has_Start_Room() {
    const i32 current = CmdManage.READ_CurrentIndex;
    T_Articles work;
    if (!YG_All.With_Motor || current < 0 || calc_Bounds_Yarning(&work.First, &work.Last)) return true;
    if (is_Sample_MultiArticle(Sample.Current)) work = new_Articles();
    T_AutoStart start;
    // The test uses the positions at the end of the current command's pass, as a start could
    // follow only then.
    for (i32 g = 1; g <= YG_All.Nb; g++) start.Positions[g] = CmdStruct[current].YG_Copy[g].Pos_EndOfPass;
    T_Places places = places_ToCome(start);
    // Guides standing before their traps take up a place as well, whether the program needs them
    // or not. Cam types are left out.
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (!is_YG_type_cam(YG[g].Type) && is_Before_Traps(side_Of(YG[g]), start.Positions[g])) places.add(g);
    if (!calc_Pos_AutoStart_GF_2_Edge_and_Cover(work.First, 1, places.Right) ||
        !calc_Pos_AutoStart_GF_2_Edge_and_Cover(last_Needle(work), 0, places.Left))
        return refuse_AutoStart(TXT_NO_ROOM_FOR_GUIDES);
    // First_2 is 0 for a single article, which needs no gap test.
    return !work.First_2 || can_Start_Articles(work, places.Right);
}
