/*
 * Keeps the record of where the last fabric hangs and derives from it, together with the loaded
 * program, the needle ranges for press-on, press-off and automatic start. The setters write the
 * PressOff record, which the later functions read; a right bound of -1 or 0 makes them fall back
 * to the program or the whole bed. Most calculations return a status beside the range, and the
 * disp functions turn such codes into messages. Ranges taken from the program rest on its offset,
 * which calc_Inner_Bounds_PressOff calculates first and the automatic start calculates before it
 * asks for bounds.
 */
#include "exec/sequences/Bounds.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/sequences/PressSettings.h"
#include "hmi/Questions.h"
#include "program/Package.h"
#include "program/PassCoding.h"
#include "program/Placement.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/Work.h"
#include <algorithm>

static bool is_Program_Loaded() { return Sample.Name[0] != 0; }

// An offset of 50, a bed offset of 10 and a length of 100 give needles 61 to 160. A length of 0
// gives last = first - 1, an empty range.
void calc_Program_Range(i32* first, i32* last) {
    const i32 before = get_Current_Sample_Sel_Offset_FirstRow() + current_Sample().Bed_Offset;
    *first = before + 1;
    *last = before + get_Current_Sample_Sel_Length_FirstRow();
}

static bool is_Range_Usable(i32 first, i32 last) {
    return first >= 1 && first <= last && last <= Mc.NbNeedles;
}

// ---- The fabric of the last panel

void Press_Off_Set_Bounds(i32 left, i32 right, u8 merge, i32 offset, i32 wider) {
    // An unknown or empty record has nothing to merge with, so the new range simply replaces it.
    if (merge && PressOff.Bound_R > 0) {
        // Merging an empty range must not shrink the record.
        if (right <= 0) return;
        // First and last needles of the second articles. A single range stands for both articles.
        const i32 old_Right_2 = PressOff.Bound_R + Press_Off_Read_Offset_MA(),
                  old_Left_2 = Press_Off_Read_Last();
        // Example: 100 to 200 and 400 to 500 are recorded. Merging 80 to 120 widens the first
        // article: 80 to 200, offset 320, wider -20. Merging 450 to 520 widens the second: offset
        // 300, wider 20. Merging 150 to 450 bridges the gap and leaves the single range 100 to
        // 500.
        i32 right_2 = right + offset, left_2 = left + offset + wider;
        // One that leaves the recorded gap free only widens the article on its side.
        if (!offset && left <= PressOff.Bound_L)
            right_2 = left_2 = old_Right_2;
        else if (!offset && right >= old_Right_2)
            right = left = PressOff.Bound_R;
        // From here each bound takes the outermost of old and new, which is why the record can
        // only grow.
        right = std::min<i32>(PressOff.Bound_R, right);
        left = std::max<i32>(PressOff.Bound_L, left);
        right_2 = std::min(old_Right_2, right_2);
        left_2 = std::max(old_Left_2, left_2);
        const bool gap = left < right_2;
        // Without a gap the first article must reach to the end of the second, or fabric there
        // would drop out of the record.
        if (!gap) left = std::max(left, left_2);
        offset = gap ? right_2 - right : 0;
        wider = gap ? left_2 - left - offset : 0;
    }
    PressOff.Bound_L = left;
    PressOff.Bound_R = right;
    // The flag follows from the offset, so a distance of 0 always means one article.
    PressOff.MultiArticle = offset != 0;
    PressOff.Offset_MA = offset;
    PressOff.Wider_MA = wider;
}

// Replaces the whole record without merging, so fabric noted before is forgotten.
void Press_Off_Set_Bounds_MA(i32 left, i32 right, i32 offset, i32 wider) {
    Press_Off_Set_Bounds(left, right, 0, offset, wider);
}

i32 Press_Off_Read_Bound_R() { return PressOff.Bound_R; }
i32 Press_Off_Read_Bound_L() { return PressOff.Bound_L; }
// The flag decides, not the stored distance. Callers may add the result without asking whether
// there are two articles.
i32 Press_Off_Read_Offset_MA() { return PressOff.MultiArticle ? PressOff.Offset_MA.load() : 0; }
// With a left bound of 200, an offset of 300 and a second article 20 needles wider, the last
// needle is 520.
i32 Press_Off_Read_Last() {
    return PressOff.Bound_L + (PressOff.MultiArticle ? PressOff.Offset_MA + PressOff.Wider_MA : 0);
}
u8 is_PressOff_Bounds_MultiArticle() { return PressOff.MultiArticle; }
// Both bounds must be 0; the unknown state -1 doesn't count as empty.
u8 Get_NeedleBed_Empty() { return PressOff.Bound_R == 0 && PressOff.Bound_L == 0; }

void Set_NeedleBed_Empty() {
    // Changes only the pass from calc_Pass, not the PressOff record.
    T_CmdStruct& pass = calc_Pass();
    pass.Needle_R = pass.Needle_L = 0;
    pass.MultiArticle = 0;
    pass.Art1_First = pass.Art1_Last = pass.Art2_First = pass.Art2_Last = pass.Art_Dist = 0;
}

// ---- Press-on

u8 is_PressOn_MultiArticle() { return PressOn_SampleBased() && is_Sample_MultiArticle(Sample.Current); }
static u8 check_PressOn_MultiArticle_Available() { return is_Program_Loaded() && !current_Sample().WithComb; }

// The order sets which code wins: an unusable set range comes before a missing program. mode only
// chooses whose SampleBased flag demands a program; the first two checks look at PressOn in both
// modes.
i32 check_Bounds_PressOn(u8 mode) {
    if (!PressOn.SampleBased && !is_Range_Usable(PressOn.FirstNeedle, PressOn.LastNeedle)) return -3;
    // An offset as large as the bed marks a first row that selects no needle.
    if (PressOn.SampleBased && get_Current_Sample_Sel_Offset_FirstRow() == static_cast<u16>(Mc.NbNeedles))
        return -2;
    const bool program = mode ? PressOnWithComb.SampleBased : PressOn.SampleBased;
    return program && !is_Program_Loaded() ? -1 : 0;
}

// The range is written before it is checked, so a caller gets it even with an error code.
i32 calc_Bounds_PressOn(i32* first, i32* last, u8 mode) {
    if (PressOn.SampleBased) {
        calc_Program_Range(first, last);
    } else {
        *first = PressOn.FirstNeedle;
        *last = PressOn.LastNeedle;
    }
    return check_Bounds_PressOn(mode);
}

static i32 calc_Bounds_PressOn_MultiArticle(i32* first1, i32* last1, i32* first2, i32* last2) {
    // On -1 the four bounds stay untouched. The guide check comes second, so its message can't
    // appear when there is no program or it uses the comb.
    if (!check_PressOn_MultiArticle_Available() || !check_YGs_PressOn(0)) return -1;
    calc_Bounds_MultiArticle_CurrentSample(first1, last1, first2, last2, Sample.Current);
    return 0;
}

// With one article first2 and last2 are not written, so the caller must set them beforehand if it
// reads them.
i32 calc_Bounds_PressOn_Gen(i32* first1, i32* last1, i32* first2, i32* last2, u8 mode) {
    if (is_PressOn_MultiArticle()) return calc_Bounds_PressOn_MultiArticle(first1, last1, first2, last2);
    return calc_Bounds_PressOn(first1, last1, mode);
}

// The partner of a right guide has its number plus Nb_R. With 16 guides, 8 of them right, guide 3
// needs guide 11. One system fewer than the machine has limits how many listed guides are checked:
// with 3 systems the first two.
u8 check_YG_Right_MultiArticle(const T_PressOnParam& param) {
    if (System.Nb < 3) return 0;
    const i32 nb = std::min(System.Nb - 1, param.YG_Nb);
    return nb > 0 && std::all_of(param.YG_List, param.YG_List + nb, [](i32 guide) {
               return guide > 0 && guide <= YG_All.Nb_R && guide + YG_All.Nb_R <= YG_All.Nb;
           });
}

u8 check_YGs_PressOn(u8 mode) {
    if (!is_PressOn_MultiArticle()) return 1;
    if (check_YG_Right_MultiArticle(PressOn)) return mode == 0; // the comb holds one article only
    get_Confirmation(TXT_MULTI_ARTICLE_NEEDS, ASK_OK);
    return 0;
}

struct T_Message {
    i32 Code, Comment;
};
// The table's size is deduced, so callers can pass a braced list. A code that isn't in it, such as
// 0, shows nothing.
template <std::size_t N> static void show_Message(const T_Message (&messages)[N], i32 code) {
    for (const T_Message& message : messages)
        if (message.Code == code) get_Msg_Confirmation(message.Comment, TXT_PRESS_OK, ASK_OK);
}

void disp_Bounds_Error_PressOn(i32 code) {
    show_Message({{-1, TXT_NO_PROGRAM}, {-2, TXT_NO_PRESS_ON_POSSIBLE}, {-3, TXT_PRESS_ON_RANGE_UNUSABLE}},
                 code);
}

// ---- Press-off

u8 is_PressOff_MultiArticle() {
    // Mode 2 relies on the recorded fabric alone, mode 1 also needs a program with two articles.
    // While Work.Sample is set the answer is no.
    const u8 mode = PressOff.SampleBased;
    return (mode == 2 || (mode == 1 && is_Sample_MultiArticle(Sample.Current))) && PressOff.MultiArticle &&
           !Work.Sample;
}

i32 calc_Bounds_PressOff(i32* first, i32* last) {
    const bool counted = Work.Sample; // a program ends with this press-off
    // Needles set by hand apply only outside a program; a press-off that ends one works by the
    // record.
    if (PressOff.SampleBased == 0 && !counted) {
        *first = PressOff.FirstNeedle;
        *last = PressOff.LastNeedle;
        return 0;
    }
    *first = 1;
    *last = Mc.NbNeedles;
    const i32 right = PressOff.Bound_R, left = PressOff.Bound_L;
    // Unknown or empty bounds, or a program with comb, keep the whole bed as the range.
    if (right <= 0 || left <= 0 || (counted && current_Sample().WithComb)) return 0;
    *first = right;
    *last = Press_Off_Read_Last();
    // With two articles the offset can carry the last needle past the bed.
    return PressOff.MultiArticle && *last > Mc.NbNeedles ? -1 : 0;
}

// True when a press-off spares needles inside its range: those of the next program, or those between two articles.
u8 is_PressOff_with_Inner_Bounds() {
    // A comb program starts from an empty bed, so none of its needles are spared.
    const bool next = !Work.Sample && PressOff.SampleBased == 1 && !current_Sample().WithComb;
    return next || (PressOff.SampleBased == 2 && is_PressOff_MultiArticle());
}

i32 calc_Inner_Bounds_PressOff(i32* first, i32* last, i32 lowest, i32 highest) {
    if (!is_PressOff_with_Inner_Bounds()) return -1;
    // The program's range below depends on this offset. If it fails, the caller gets the status
    // and an unchanged range.
    if (const i32 status = calc_Sample_Offset()) return status;
    // Only the needles between the articles: with 100 to 200 and a second article from 400 on,
    // these are 201 to 399.
    if (is_PressOff_MultiArticle()) {
        *first = PressOff.Bound_L + 1;
        *last = PressOff.Bound_R + PressOff.Offset_MA - 1;
    } else {
        calc_Program_Range(first, last);
    }
    *first = std::max(*first, lowest);
    *last = std::min(*last, highest);
    // After the limits are applied first may lie behind last. That is an empty range, still with
    // status 0.
    return 0;
}

i32 check_Bounds_PressOff() {
    const u8 mode = PressOff.SampleBased;
    if (mode == 0) return is_Range_Usable(PressOff.FirstNeedle, PressOff.LastNeedle) ? 0 : -3;
    if (!is_Program_Loaded()) return -1;
    // Mode 2 takes its range from the record, so the program's width doesn't matter.
    if (mode == 2) return 0;
    if (get_Current_Sample_Sel_Length_FirstRow() == static_cast<u16>(Mc.NbNeedles)) return -2;
    // Two articles on one side only can't be matched in mode 1, as is_PressOff_MultiArticle wants
    // them in both the record and the program.
    const bool articles = PressOff.MultiArticle || is_Sample_MultiArticle(Sample.Current);
    return articles && !is_PressOff_MultiArticle() ? -4 : 0;
}

void disp_Bounds_Error_PressOff(i32 code) {
    show_Message({{-1, TXT_NO_PROGRAM},
                  {-2, TXT_PROGRAM_COVERS_BED},
                  {-3, TXT_PRESS_OFF_RANGE_UNUSABLE},
                  {-4, TXT_PRESS_OFF_RANGE_UNUSABLE}},
                 code);
}

// ---- Automatic start

i32 calc_Bounds_Yarning(i32* first, i32* last) {
    *first = *last = 0;
    // The range is then 0 to 0.
    if (!is_Program_Loaded()) return -1;
    calc_Program_Range(first, last);
    return 0;
}

i32 calc_Bounds_Autostart(i32* first, i32* last, i32* old_right, i32* old_left, i32* program_first,
                          i32* program_last) {
    *first = *last = *old_right = *old_left = 0;
    // Old fabric on 100 to 200 and a program on 150 to 260 give 100 to 260. An old right bound of
    // 0 or -1 is left out of the minimum, or it would pull the range below needle 1.
    if (calc_Bounds_Yarning(program_first, program_last)) return -1;
    *old_right = PressOff.Bound_R;
    *old_left = PressOff.Bound_L;
    *first = *old_right > 0 ? std::min(*old_right, *program_first) : *program_first;
    *last = std::max(*old_left, *program_last);
    // The range already holds the program's needles when -2 is returned.
    return *old_right < 0 || *old_left < 0 ? -2 : 0;
}

i32 calc_YG_Bounds_Yarning(i32* first, i32* last, i32 slot) {
    *first = *last = 0;
    if (is_Sample_MultiArticle(slot) || PressOff.MultiArticle) return -1;
    return calc_Bounds_Yarning(first, last);
}

i32 calc_YG_Bounds_Autostart(i32* first, i32* last, i32* program_first, i32* program_last, i32 slot) {
    // With two articles the program's own range is not written. If the type stays the same, the
    // last needle is the first one of the second article; otherwise it is the end of all old
    // fabric.
    if (is_Sample_MultiArticle(slot) || PressOff.MultiArticle) {
        const bool same = is_SameType_Current_Last_PanelMA(slot);
        *first = PressOff.Bound_R;
        *last = same ? PressOff.Bound_R + PressOff.Offset_MA : Press_Off_Read_Last();
    } else {
        i32 right, left;
        const i32 status = calc_Bounds_Autostart(first, last, &right, &left, program_first, program_last);
        if (status) return status;
    }
    // INT32_MIN stands for an unknown racking, which allows no shift to be calculated.
    if (Racking.Pos == INT32_MIN) return -1;
    // 100 is the position without shift. 80 moves the last needle up by 10, 120 moves the first
    // down by 10, so the range only grows.
    const i32 shift = (100 - Racking.Pos) / 2; // of the beds against each other, needles
    (shift < 0 ? *first : *last) += shift;
    return 0;
}

// Needles that guides take up between two articles while needles beside the new ones are cleared: the press-on guides,
// and behind them all right ones that aren't at their traps.
static i32 waiting_Room() {
    // With two press-on guides, enough systems and three right guides away from their traps, five
    // guides wait. A first width of 20 and a next width of 8 then need 20 + 4 * 8 = 52 needles.
    i32 nb = std::min(PressOn.YG_Nb, System.Nb - 1);
    for (i32 g = 1; g <= YG_All.Nb_R; g++)
        nb += !is_YG_type_cam(YG[g].Type) && !is_Past(RIGHT, pos_actcnt_YG(g), end_Of(RIGHT).trap_Limit());
    return YG_All.Selvedge_First + (nb - 1) * YG_All.Selvedge_Next;
}

u8 is_SameType_Current_Last_PanelMA(i32 slot) {
    if (!is_Sample_MultiArticle(slot) || !PressOff.MultiArticle) return 0;
    const T_SampleData& program = Sample.Data[slot];
    const u8* before = Adapt.Old_Panel.YG_Used;
    // An old panel without recorded guides can't be compared, so only the ranges decide.
    if (!GF_Empty(before)) {
        // The double negation compares used with unused, whatever non-zero value marks a used
        // guide.
        for (i32 guide = 1; guide <= YG_All.Nb; guide++)
            if (!before[guide] != !program.YG[guide].Used) return 0;
    }
    i32 first1 = 0, last1 = 0, first2 = 0, last2 = 0;
    calc_Bounds_MultiArticle_CurrentSample(&first1, &last1, &first2, &last2, slot);
    const i32 old2 = PressOff.Bound_R + PressOff.Offset_MA;
    const bool stays = first1 == PressOff.Bound_R && last1 == PressOff.Bound_L && first2 == old2 &&
                       last2 == Press_Off_Read_Last();
    // Measures the gap that old and new articles share. Old 200 to 400 and new 220 to 390 leave
    // 170, which must exceed the waiting room. When all four bounds are unchanged no needles
    // beside the articles need clearing, so any gap above 0 will do.
    return std::min(first2, old2) - std::max<i32>(last1, PressOff.Bound_L) > (stays ? 0 : waiting_Room());
}
