#include "program/Placement.h"
#include "gui/utf8.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "program/Cut.h"
#include "program/Package.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <string>

static T_SampleData& slot() { return Sample.Data[Sample.Current]; }

static i32 width_of(i32 slot) { return without_Cut(std::max(Sample.Data[slot].NbNeedle_Max, 0) + 1) - 1; }
i32 get_Current_Sample_Nb_Needle_MAX() { return width_of(Sample.Current); }

i16 Needle_Model_2_Mac(i16 needle) {
    return i16(slot().Bed_Offset + (is_cut_enabled_knitting() ? without_Cut(needle) : needle));
}
i16 Last_Model_2_Mac(i16 needle) { return i16(Needle_Model_2_Mac(i16(needle + 1)) - 1); }

i32 Sel_Model_2_Mac(u16* first, u16* length) {
    i32 from = *first + 1, to = *first + *length;
    cut_Range(&from, &to);
    *first = u16(from - 1);
    *length = u16(to - from + 1);
    return 0;
}

struct T_Row {
    u16 First, Length;
};
static T_Row first_Row() {
    T_Row row{slot().Sel.FirstRow_Offset, slot().Sel.FirstRow_Length};
    if (!Package.Synth_Panel) Sel_Model_2_Mac(&row.First, &row.Length); // generated programs are never cut
    return row;
}
u16 get_Current_Sample_Sel_Offset_FirstRow() { return first_Row().First; }
u16 get_Current_Sample_Sel_Length_FirstRow() { return first_Row().Length; }

void calc_Bounds_MultiArticle_CurrentSample(i32* first1, i32* last1, i32* first2, i32* last2, i32 slot) {
    const T_SampleData& data = Sample.Data[slot];
    *first1 = data.Article1_Left + data.Bed_Offset;
    *last1 = data.Article1_Right + data.Bed_Offset;
    if (!is_Sample_MultiArticle(slot)) return;
    *first2 = data.Article2_Left + data.Bed_Offset;
    *last2 = data.Article2_Right + data.Bed_Offset;
}

static void clear_Menu_Zone() {
    ask_Operator([] {
        clear_Menu();
        return 0;
    });
}

// Asks the operator; in a batch the question begins with the panel's name.
static bool ask(const std::string& text, i32 second, u32 buttons) {
    char panel[46] = "";
    if (Package.Batch) utf8_copy(panel, Package.Panel[Sample.Current].ModName, sizeof panel);
    return get_Str_Confirmation((*panel ? panel + (": " + text) : text).c_str(), second, buttons);
}
static bool ask(i32 text, i32 second, u32 buttons) { return ask(comment_Text(text), second, buttons); }

bool fits_Bed(i32 slot) {
    const i32 width = width_of(slot);
    return Sample.Data[slot].NbNeedle_Max <= 0 || (width > 0 && width <= Mc.NbNeedles);
}

// Tells the operator that the program is wider than the bed, or, with width 0, that all of its needles are cut out.
static i32 refuse_Width(i32 width) {
    char text[TEXT_SIZE];
    get_TextAlarm(ALARM_PROGRAM_BEYOND_BED, text);
    ask(width ? text + (" (" + std::to_string(width)) + " > " + std::to_string(Mc.NbNeedles) + ")"
              : comment_Text(TXT_CUT_ZONE) + ", " + comment_Text(TXT_NEEDLES) + ": 0",
        TXT_PRESS_OK, ASK_OK);
    return -1;
}

// Moves the program so that its first selected needle falls on the comb's grid: down, or up when it must not
// go lower.
static void align_On_Comb(u16* offset, bool up) {
    const u8 kind = slot().WithComb;
    if (kind < 1 || kind > 4) return;
    const i32 first = get_Current_Sample_Sel_Offset_FirstRow();
    // Type 1: the needle's own number counts, types 2 to 4: its place from 0.
    const i32 grid = kind == 1 ? Comb.Needle_Dist : Comb.Sel_Length;
    const i32 begin = kind == 1 ? Comb.FirstNeedle - 1 : Comb.Offset;
    if (first + *offset < begin) *offset = u16(begin - first);
    if (grid <= 0) return;
    const i32 rest = (first + *offset - begin) % grid;
    if (!up)
        *offset = u16(*offset - rest);
    else if (rest)
        *offset = u16(*offset + grid - rest);
}

// The placement by the operator's settings, without regard to guides and comb. free: needles of the bed that the
// program leaves free. False = not possible, or refused; the operator has been told.
static bool choose_Offset(u16* offset, i32 free) {
    const bool articles = is_Sample_MultiArticle(Sample.Current);
    if (articles && !Sample.Centered) {
        if (!ask(TXT_CENTRE_MULTI_ARTICLE, TXT_PRESS_OK_TO_GO_ON, ASK_YES_NO | ASK_CHOICE)) return false;
        Sample.Centered = 1;
    }
    if (!Sample.Centered) {
        *offset = Sample.Offset;
        return true;
    }
    const i32 place = free / 2 + (articles ? +Sample.Offset_Center : 0);
    if (articles && (place < 0 || place > free)) {
        disp_Alarm(ALARM_PROGRAM_BEYOND_BED);
        confirm_Alarm();
        return false;
    }
    *offset = u16(place);
    return true;
}

std::string name_of_Panel() {
    const std::string name =
        Package.Batch ? std::to_string(Sample.Current) + " " + Sample.Name : std::string(slot().Name);
    return name.substr(0, sizeof Work.SavedPanel_Name - 1);
}

// A panel that a power failure has interrupted still hangs on its needles: it keeps its place, whatever the settings
// say now.
static bool take_Saved_Place(u16* offset) {
    if (!Work.SavedPanel_State || !Work.Saved_Place || name_of_Panel() != Work.SavedPanel_Name) return false;
    *offset = u16(Work.Saved_Place - 1);
    return true;
}

i32 calc_Sample_Offset() {
    T_SampleData& data = slot();
    u16& offset = data.Bed_Offset; // a negative one is a very large one, and does not fit
    const i32 needles = Mc.NbNeedles, width = get_Current_Sample_Nb_Needle_MAX();
    const i32 park_l = Package.Batch == 1 ? Adapt.Park_Width_Left : 0;
    const i32 park_r = Package.Batch == 1 ? Adapt.Park_Width_Right : 0;
    const i32 per_needle = std::max<i32>(Cnt.Per_Needle, 1);
    const i32 pick_l = YarnPick.Offset_L_Cnt * 2 / 3 / per_needle,
              pick_r = YarnPick.Offset_R_Cnt * 2 / 3 / per_needle;
    const i32 pick_both = (YarnPick.Offset_L_Cnt + YarnPick.Offset_R_Cnt) * 2 / 3 / per_needle;
    // How far the guides go beside the program.
    i32 guides_low = data.Dir19_Left, guides_high = data.Dir19_Right;
    cut_Range(&guides_low, &guides_high);
    guides_low -= park_r;
    guides_high += park_l;

    if (!Sample.Name[0]) {
        get_Msg_Confirmation(TXT_NO_PROGRAM, TXT_PRESS_OK, ASK_OK);
        return -1;
    }
    if (!fits_Bed(Sample.Current)) return refuse_Width(width);
    if (data.YG_Second && guides_high - guides_low > needles + pick_both) {
        ask(TXT_GUIDES_NEED_ROOM, TXT_PRESS_OK, ASK_OK);
        return -1;
    }
    if (take_Saved_Place(&offset)) return 0;
    if (!choose_Offset(&offset, needles - width)) return -1;

    for (;;) {
        enum { FITS, TOO_FAR, MOVED } result = FITS;
        if (!data.YG_Second) {
            if (offset > needles - width) result = TOO_FAR;
        } else {
            if (offset > needles - width || offset + guides_high > needles + pick_l) {
                result = MOVED;
                offset = u16(needles - guides_high + pick_l);
                if (offset > needles - width) offset = u16(needles - width);
            }
            align_On_Comb(&offset, false);
            if (offset + guides_low < -pick_r) { // beyond the right end
                if (result == MOVED) {
                    ask(TXT_GUIDES_NEED_ROOM, TXT_PRESS_OK, ASK_OK);
                    return -1;
                }
                result = MOVED;
                offset = u16(-guides_low - pick_r);
                align_On_Comb(&offset, true);
            }
            if (offset > needles - width) { // aligned on the comb, the program doesn't fit any more
                ask(TXT_PROGRAM_DOES_NOT_FIT, TXT_PRESS_OK, ASK_OK);
                return -1;
            }
        }
        if (result == FITS) {
            if (!Sample.Centered && (!data.WithComb || (!Package.Batch && !NC_Production_Enabled())))
                Sample.Offset = offset;
            return 0;
        }
        if (result == MOVED) {
            if (!ask(TXT_PROGRAM_DOES_NOT_FIT, TXT_MOVE_TO_NEAREST, ASK_CHOICE)) return -1;
            Sample.Centered = 0;
            Sample.Offset = offset;
            clear_Menu_Zone();
            return 0;
        }
        if (!ask(TXT_PROGRAM_MISPLACED, TXT_CENTRE_PROGRAM, ASK_CHOICE)) return -1;
        Sample.Centered = 1;
        offset = u16((needles - width) / 2);
        clear_Menu_Zone();
    }
}
