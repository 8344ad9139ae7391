/*
 * Draws the needle bed by turning needle numbers into screen positions. Numbers grow to the left
 * while x grows to the right, so positions are counted from the high end of the bed. The bar graph
 * must be set up before disp_NeedleBed; a slot index below 0 stands for a picture without room and
 * is passed over. disp_NeedleBed paints the bed before the free zones, because these cover part of
 * what is already drawn.
 */
#include "screens/run/NeedleBedPicture.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/PressSettings.h"
#include "gui/DFB_Theme.h"
#include "hmi/Slots.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "screens/run/HMI_Run.h"
#include <cstdio>

// The picture of the bed is 660 wide; its needles take 434 of them. Needle 1 is at the right end.
constexpr i32 MARGIN = 113, BED = 434;

u8 is_inside_screen(i32 x) { return x >= menu_X() && x <= Screen.Menu.Pos[0].X_End; }

// 131 is the 18 at which the bed is placed plus MARGIN. On a bed of 868 needles, first = 435 gives
// 434 * 434 / 868 + 131 = 348 from the menu's left edge. Multiplying before dividing keeps the
// rounding loss below one pixel.
static i32 right_Mark_X(i32 first) {
    return menu_X() + (Mc.NbNeedles - first + 1) * BED / Mc.NbNeedles + 131;
}
// The mark's picture lies left of the needle: by 20 above the bed, by 40 below it.
static i32 left_Mark_X(i32 first, i32 last, i32 width) {
    // With the same 868 needles, first = 1 and last = 435 give 565 - 217 - 20 = 328 for the mark
    // above the bed.
    return right_Mark_X(first) - (last - first) * BED / Mc.NbNeedles - width;
}

static void put_Number(i32 x, i32 y, i32 needle, bool ends_at_x) {
    char text[12];
    snprintf(text, sizeof text, "%i", needle);
    DFB_Set_S_Context();
    DFB_Cpy_Text_ButtonColor();
    if (ends_at_x) x -= SGR_StrWidth(text);
    SGR_PutStr(static_cast<u16>(x), static_cast<u16>(y), text, 1);
    DFB_Set_Default_Context();
}

// ---- Set-up

void init_Working_NeedleBed() {
    if (index_BarGraph_NeedleBed < 0) return;
    T_BarGraphEntry* bar = &BarGraph[index_BarGraph_NeedleBed];
    dfb_init_BarGraph(primary, bar);
    dfb_BarGraph_set_imgpack_Multi_Hori(bar, 0, 800, 660, 195);
    dfb_BarGraph_set_sens(bar, 1);
    dfb_BarGraph_set_den(bar, Mc.NbNeedles);
    dfb_BarGraph_set_offset(bar, MARGIN);
}

void init_BoundMark_Up() {
    set_Picture(index_Image_Mark_Up_R, {274, 743, 20, 20});
    set_Picture(index_Image_Mark_Up_L, {254, 743, 20, 20});
}
static T_PackRect lower_Mark(bool right, bool can_be_changed) {
    // The pictures for bounds that can be changed lie 80 to the right: the right mark is taken
    // from 414 in place of 334.
    return {static_cast<u16>((right ? 334 : 294) + (can_be_changed ? 80 : 0)), 743, 40, 57};
}
void init_BoundMark_Lower(u8 right) {
    set_Picture(right ? index_Image_Mark_Down_R : index_Image_Mark_Down_L, lower_Mark(right, false));
}
void init_BoundMark_Lower_Inner() {
    set_Picture(index_Image_Mark_Down_R_Inner, lower_Mark(true, false));
    set_Picture(index_Image_Mark_Down_L_Inner, lower_Mark(false, false));
}

void init_BoundMark_OnSide(i32 slot, u8 right) {
    set_Picture(slot, right ? T_PackRect{189, 762, 70, 13} : T_PackRect{175, 762, 14, 13});
}
void disp_BoundMark_OnSide(i32 slot, u8 right, i32 x, i32 y, const char* text) {
    // The old place must be read before the move. For a mark set at y = 300 the picture lies at
    // 294 and its number starts at 291, which is old_Y - 3. A Y of 0 is taken as not yet drawn.
    if (slot < 0) return;
    // Moving the mark erases only its picture. The old number is higher than that.
    if (const i32 old_Y = Image[slot].Y; right && old_Y)
        SGR_Fill(static_cast<u16>(x + 35), static_cast<u16>(old_Y - 3), static_cast<u16>(x + 66),
                 static_cast<u16>(old_Y + 16), 0);
    move_Picture(slot, right ? x : x - 14, y - 6);
    show_Picture(slot, 1);
    if (right && text) SGR_PutStr(static_cast<u16>(x + 35), static_cast<u16>(y - 9), text, 1);
}

// ---- Drawing

static void disp_Working_NeedleBed(i32 x, i32 y, const T_Info_Panel& info) {
    if (index_BarGraph_NeedleBed < 0) return;
    T_BarGraphEntry* bar = &BarGraph[index_BarGraph_NeedleBed];
    const bool program = info.Mode == RUN_KNIT;
    const i32 first = program ? info.Knit_R : info.Bound_R, last = program ? info.Knit_L : info.Bound_L;
    dfb_BarGraph_set_position(bar, x, y);
    dfb_BarGraph_set_state(bar, Sel_All.Enable ? last - first : 0);
    if (Sel_All.Enable) dfb_BarGraph_set_begin(bar, first);
    dfb_BarGraph_show(bar, 1);
}

static void disp_Marks_On_NeedleBed(i32 first, i32 last) {
    if (first < 1 || last < 1) return;
    const i32 y = menu_Y() + 147, left = left_Mark_X(first, last, 20), right = right_Mark_X(first);
    init_BoundMark_Up();
    if (index_Image_Mark_Up_L >= 0) {
        move_Picture(index_Image_Mark_Up_L, left, y);
        show_Picture(index_Image_Mark_Up_L, 1);
        // The left number ends at its mark's right edge and the right one starts at its mark's
        // left edge, so both grow outwards and stay apart on a narrow program.
        put_Number(left + 20, y - 14, last, true);
    }
    if (index_Image_Mark_Up_R >= 0) {
        move_Picture(index_Image_Mark_Up_R, right, y);
        show_Picture(index_Image_Mark_Up_R, 1);
        put_Number(right, y - 14, first, false);
    }
}

static void disp_Lower_Mark(i32 slot, bool right, i32 x, i32 needle) {
    if (slot < 0) return;
    const i32 y = menu_Y() + 232;
    move_Picture(slot, x, y);
    show_Picture(slot, 1);
    put_Number(right ? x : x + 40, y + 20, needle, !right);
}
static void disp_Marks_Under_NeedleBed(i32 first, i32 last, bool can_be_changed) {
    if (first < 1 || last < 1) return;
    show_Picture(index_Image_Mark_Down_L, 0);
    show_Picture(index_Image_Mark_Down_R, 0);
    set_Picture(index_Image_Mark_Down_L, lower_Mark(false, can_be_changed));
    set_Picture(index_Image_Mark_Down_R, lower_Mark(true, can_be_changed));
    disp_Lower_Mark(index_Image_Mark_Down_L, false, left_Mark_X(first, last, 40), last);
    disp_Lower_Mark(index_Image_Mark_Down_R, true, right_Mark_X(first), first);
}
static void disp_Marks_Under_NeedleBed_Inner(i32 first, i32 last) {
    disp_Lower_Mark(index_Image_Mark_Down_L_Inner, false, left_Mark_X(first, last, 40), last);
    disp_Lower_Mark(index_Image_Mark_Down_R_Inner, true, right_Mark_X(first), first);
}

// Needles between the working ones: the empty bed over the full one.
static void draw_Free_Zone(i32 first, i32 last) {
    // The width is the inclusive count plus one needle: in a bed of 868, needles 401 to 460 start
    // 204 from the left and are (59 + 2) * 434 / 868 = 30 wide. Source and target use the same
    // offset, so the empty piece fits over the full bed.
    const i32 nb = Mc.NbNeedles, from = (nb - last) * BED / nb;
    const i32 width = ((last - first) * BED + 2 * BED) / nb;
    draw_Once({static_cast<u16>(MARGIN + from), 800, static_cast<u16>(width), 65}, menu_X() + 131 + from,
              menu_Y() + 167);
}

void disp_NeedleBed(const T_Info_Panel& info) {
    disp_Working_NeedleBed(menu_X() + 18, menu_Y() + 167, info);
    disp_Marks_On_NeedleBed(info.Knit_R, info.Knit_L);
    const bool press_off = info.Mode == RUN_PRESSOFF || info.Mode == RUN_PRESSOFF_PROGRAM;
    disp_Marks_Under_NeedleBed(info.Bound_R, info.Bound_L, press_off || info.Mode == RUN_PRESSON);
    if (info.Inner_R < 1 || info.Inner_L < 1) return;
    draw_Free_Zone(info.Inner_R, info.Inner_L);
    // The marks name the working needles next to the zone: a zone of 401 to 460 gets 400 and 461.
    disp_Marks_Under_NeedleBed_Inner(info.Inner_R - 1, info.Inner_L + 1);
    if (!press_off || !is_PressOff_Bounds_MultiArticle() || PressOff_SampleBased_Mode() != 1) return;
    const T_SampleData& program = Sample.Data[Sample.Current];
    // Bed_Offset turns the article limits of the program into bed needles.
    draw_Free_Zone(program.Article2_Left + program.Bed_Offset, program.Article2_Right + program.Bed_Offset);
    draw_Free_Zone(program.Article1_Left + program.Bed_Offset, program.Article1_Right + program.Bed_Offset);
}
