/*
 * Draws upright bar gauges for parameters and a horizontal progress bar, all of them places in
 * shared tables. Setting up a gauge takes one bar and three marks and stores their numbers in the
 * T_Jauge; a redraw gets these numbers back, sets the bar first and then hangs the marks on the
 * result. A bar place of -1 makes the drawing functions return at once, so callers need no check
 * of their own.
 */
#include "screens/run/Gauges.h"
#include "hmi/Slots.h"
#include "screens/run/NeedleBedPicture.h"
#include <cstdio>

void init_Image_Jauge(T_Jauge* gauge, i32 x, i32 y, i32 full_scale) {
    *gauge = T_Jauge();
    // The four places are taken one by one, so a gauge can have its bar and still lack a mark.
    if (get_Index_BarGraph(&gauge->Bar)) {
        T_BarGraphEntry* bar = &BarGraph[gauge->Bar];
        dfb_init_BarGraph(primary, bar);
        dfb_BarGraph_set_imgpack_Multi_Vert(bar, 81, 536, 90, 242);
        dfb_BarGraph_set_sens(bar, 1);
        dfb_BarGraph_set_position(bar, x, y);
        dfb_BarGraph_set_den(bar, full_scale);
    } else {
        gauge->Bar = -1;
    }
    if (take_Picture(&gauge->Value)) init_BoundMark_OnSide(gauge->Value, 1);
    if (take_Picture(&gauge->Low)) init_BoundMark_OnSide(gauge->Low, 0);
    if (take_Picture(&gauge->High)) init_BoundMark_OnSide(gauge->High, 0);
}

// Speed factors count tenths from 1000 on.
static i32 plain_Value(const T_ModDefParam& param, i32 value) {
    // 1255 becomes 25, while 999 stays 999. The tenth cut off here comes back in the text of the
    // value mark.
    return param.Type == MDP_TAKEDOWN && value > 999 ? (value - 1000) / 10 : value;
}

static void put_Text(i32 x, i32 y, const char* text) {
    SGR_PutStr(static_cast<u16>(x), static_cast<u16>(y), text, 1);
}

void dfb_Jauge_set_state(i32 slot, i32 value_mark, i32 low_mark, i32 high_mark, const T_ModDefParam* param) {
    if (slot < 0) return;
    T_BarGraphEntry* bar = &BarGraph[slot];
    const i32 x = bar->X, width = bar->Width, height = bar->Height, label_Y = bar->Y + height + 5;
    const i32 value = param ? i32{param->Value} : 0, shown = param ? plain_Value(*param, value) : 0;
    put_Text(x - 7, label_Y, "     ");
    if (param) {
        char label[12];
        snprintf(label, sizeof label, "  %.7s  ", param->Code);
        put_Text(x + width / 2 - SGR_StrWidth(label) / 2, label_Y, label);
    }
    if (bar->Value != shown) show_Picture(value_mark, 0); // erased at its old height
    // Must come before dfb_BarGraph_get_part(): the marks are placed from the part read back
    // there.
    dfb_BarGraph_set_state(bar, shown);
    dfb_BarGraph_show(bar, 1);

    i32 start, length;
    dfb_BarGraph_get_part(bar, &start, &length);
    const i32 top = bar->Y + start, base = top + length;
    char text[16] = "0  ";
    // Equal means that plain_Value() converted nothing. Otherwise 1255 gives "25.5", 25 from shown
    // and 5 from value % 10.
    if (param && shown == value)
        snprintf(text, sizeof text, "%i", value);
    else if (param)
        snprintf(text, sizeof text, "%i.%i", shown, value % 10);
    disp_BoundMark_OnSide(value_mark, 1, x, top, text);
    if (!param) {
        show_Picture(low_mark, 0);
        show_Picture(high_mark, 0);
        return;
    }
    // Counts up from the base of the bar: if the bracket gives 200 and Den is 100, a bound of 25
    // lies 50 above base.
    const auto bound_Y = [&](i32 bound) { return base - bound * (height - 2 * bar->Offset + 2) / bar->Den; };
    disp_BoundMark_OnSide(low_mark, 0, x, bound_Y(plain_Value(*param, param->Min)), nullptr);
    disp_BoundMark_OnSide(high_mark, 0, x, bound_Y(plain_Value(*param, param->Max)), nullptr);
}

i32 free_Index_Jauge(T_Jauge* gauge) {
    i32 freed = free_Index_BarGraph(gauge->Bar);
    for (i32 slot : {gauge->Value, gauge->Low, gauge->High}) freed += free_Index_Image(slot);
    *gauge = T_Jauge();
    return freed == 4;
}

i32 Prepare_Progress_BarGraph(i32 x, i32 y) {
    i32 slot = -1;
    if (!get_Index_BarGraph(&slot)) return -1;
    T_BarGraphEntry* bar = &BarGraph[slot];
    dfb_init_BarGraph(primary, bar);
    dfb_BarGraph_set_imgpack_Multi_Hori(bar, 176, 666, 327, 75);
    dfb_BarGraph_set_position(bar, x, y);
    return slot;
}

void set_Progress_BarGraph(i32 slot, u8 show, i32 full_scale, i32 value) {
    if (slot < 0) return;
    dfb_BarGraph_show(&BarGraph[slot], show);
    dfb_BarGraph_set_den(&BarGraph[slot], full_scale);
    dfb_BarGraph_set_state(&BarGraph[slot], value);
}
