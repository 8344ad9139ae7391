// The value selector and the check box, drawn from fixed rectangles of the picture pack.
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include "hmi/DFB_Modal.h"
#include "hmi/Questions.h"
#include <cstdio>

static constexpr i32 TALL = 110, FLAT = 42; // heights of the two layouts

// Comes before the other calls, since it resets all fields; SelectVal_Format and SelectVal_Editor
// add to it, and SelectVal_Show draws. The text position set here belongs to the tall layout. If
// min exceeds max, min wins.
void SelectVal_Init(T_SelectVal* sel, i32 min, i32 max, i32 value, u8 enable) {
    *sel = T_SelectVal();
    sel->Min = min;
    sel->Max = max;
    sel->Value = std::max(std::min(value, max), min);
    sel->Enable = enable;
    sel->Text_X = 24;
    sel->Text_Y = 46;
}

// Stores only the pointers, so format and labels must live as long as the selector. `labels` is
// indexed with the value itself: a range of 2 to 4 uses labels[2] to labels[4]. With text_x 0 the
// value is centred.
void SelectVal_Format(T_SelectVal* sel, const char* format, const char* const* labels, i16 text_x,
                      u8 compact) {
    sel->Format = format;
    sel->Labels = labels;
    sel->Text_X = text_x;
    if (compact != 1) return;
    sel->Compact = 1;
    sel->Text_Y = 11;
}

void SelectVal_Editor(T_SelectVal* sel, u32 title) {
    sel->Editor = title != 0;
    sel->Editor_Title = title;
}

void SelectVal_Show(T_SelectVal* sel, u16 x, u16 y, u16 width) {
    sel->X = x;
    sel->Y = y;
    sel->Width = std::max<u16>(width, 50);
    SelectVal_Display(sel);
}

void SelectVal_Display(T_SelectVal* sel) {
    DisplayLock lock(mutex_Display);
    const i32 x = sel->X, y = sel->Y, w = sel->Width;
    // The same limits stop the steps in SelectVal_Manage, so an arrow that would do nothing gets
    // its other picture.
    const bool up = sel->Enable && sel->Value < sel->Max, down = sel->Enable && sel->Value > sel->Min;
    const i32 up_x = up ? 697 : 651, down_x = down ? 720 : 674;
    if (sel->Compact) {
        blit(primary, MultiSurface, 579, 1495, 51, FLAT, x, y);
        // The ends keep their 51 pixels and only the middle is stretched: a width of 200 gives 51
        // + 98 + 51.
        stretch(primary, MultiSurface, 630, 1495, 56, FLAT, x + 51, y, w - 102, FLAT);
        blit(primary, MultiSurface, 686, 1495, 51, FLAT, x + w - 51, y);
        blit(primary, MultiSurface, up_x, 1419, 22, 20, x + w - 34, y + 10);
        blit(primary, MultiSurface, down_x, 1419, 22, 20, x + 15, y + 10);
    } else {
        blit(primary, MultiSurface, 743, 1409, 4, TALL, x, y);
        stretch(primary, MultiSurface, 747, 1409, 58, TALL, x + 4, y, w - 8, TALL);
        blit(primary, MultiSurface, 805, 1409, 4, TALL, x + w - 4, y);
        blit(primary, MultiSurface, up_x, 1419, 22, 20, x + (w - 18) / 2, y + 8);
        blit(primary, MultiSurface, down_x, 1419, 22, 20, x + (w - 18) / 2, y + 80);
    }
    // Draws the value on top and makes the flip for both.
    SelectVal_Display_Value(sel);
}

// Can redraw the value alone, because it first covers the old one with a piece of the background.
void SelectVal_Display_Value(T_SelectVal* sel) {
    DisplayLock lock(mutex_Display);
    const T_Rgb saved = current_ctx->Color_Text;
    if (sel->Compact)
        stretch(primary, MultiSurface, 631, 1495, 54, 42, sel->X + 51, sel->Y, sel->Width - 102, 42);
    else
        stretch(primary, MultiSurface, 747, 1444, 58, 42, sel->X + 4, sel->Y + 35, sel->Width - 8, 40);
    DFB_Set_L_Context();
    const u8 grey = sel->Enable ? 0 : 150;
    DFB_Set_Text_Color(grey, grey, grey);

    char number[10];
    const char* text = number;
    // A number is cut after nine characters to fit the buffer. With labels, a value outside the
    // bounds gives an empty text instead of a read beyond the table.
    if (sel->Labels == nullptr)
        std::snprintf(number, sizeof number, sel->Format ? sel->Format : "%i", sel->Value);
    else
        text = sel->Value >= sel->Min && sel->Value <= sel->Max ? sel->Labels[sel->Value] : "";
    const u16 y = static_cast<u16>(sel->Y + sel->Text_Y);
    if (sel->Text_X == 0)
        DFB_Align_Str_Center(current_ctx, static_cast<u16>(sel->X + sel->Width / 2), y, text);
    else
        DFB_PutStr(current_ctx, static_cast<u16>(sel->X + sel->Text_X), y, 1, text, -1);
    DFB_Set_Text_Color(saved[0], saved[1], saved[2]);
    flip_All(primary);
}

void SelectVal_Set_Value(T_SelectVal* sel, i32 value) {
    sel->Value = std::max(value, sel->Min);
    SelectVal_Display(sel);
}

void SelectVal_SetMinMax(T_SelectVal* sel, i32 min, i32 max) {
    if (sel->Value > max) SelectVal_Set_Value(sel, max);
    if (sel->Value < min) SelectVal_Set_Value(sel, min);
    sel->Min = min;
    sel->Max = max;
}

static bool touched(i32 x, i32 y, i32 w, i32 h) {
    return mousepos.Pressed && mousepos.X >= x && mousepos.X <= x + w && mousepos.Y >= y &&
           mousepos.Y <= y + h;
}

// Handles one touch and returns 1 only when the value has been set anew. The outer parts step by
// 1; the middle opens the numeric dialog if SelectVal_Editor has allowed it and there are no
// labels.
i32 SelectVal_Manage(T_SelectVal* sel) {
    if (!sel->Enable || !touched(sel->X, sel->Y, sel->Width, sel->Compact ? FLAT : TALL)) return 0;
    wait_Touch_Released(); // where it is released decides
    const i32 x = mousepos.X - sel->X, y = mousepos.Y - sel->Y;
    i32 step = 0;
    // With a compact width of 200, x up to 50 steps down, 150 and more steps up, and 51 to 149 is
    // the middle. A finger that slid off the left edge gives a negative x, which still counts as
    // down.
    if (sel->Compact)
        step = x < 51 ? -1 : x > sel->Width - 51 ? 1 : 0;
    else
        step = y < 35 ? 1 : y > 75 ? -1 : 0;
    if (step != 0) {
        if (step > 0 ? sel->Value >= sel->Max : sel->Value <= sel->Min) return 0;
        sel->Value += step;
    } else {
        // A copy, so that a cancelled dialog leaves the value alone.
        i32 value = sel->Value;
        if (!sel->Editor || sel->Labels != nullptr) return 0;
        if (!get_Int_Value_FromHMI(static_cast<i32>(sel->Editor_Title), &value, sel->Min, sel->Max)) return 0;
        sel->Value = value;
    }
    SelectVal_Display(sel);
    return 1;
}

void CheckBox_Init(T_CheckBox* box, u8 checked, u8 enable) { *box = {checked, enable, 0, 0}; }

void CheckBox_Show(T_CheckBox* box, u16 x, u16 y) {
    box->X = x;
    box->Y = y;
    CheckBox_Display(box);
}

void CheckBox_Display(T_CheckBox* box) {
    DisplayLock lock(mutex_Display);
    // Only a checked box has a second picture for the disabled state.
    blit(primary, MultiSurface, !box->Checked ? 562 : box->Enable ? 607 : 517, 1410, 40, 40, box->X, box->Y);
    flip_All(primary);
}

// Draws at once at X and Y, so CheckBox_Show must have placed the box before.
void CheckBox_Check(T_CheckBox* box, u8 checked) {
    box->Checked = checked;
    CheckBox_Display(box);
}
void CheckBox_Enable(T_CheckBox* box, u8 enable) {
    box->Enable = enable;
    CheckBox_Display(box);
}

// Unlike in SelectVal_Manage, the place where the finger is lifted doesn't matter: the touch
// inside the box decides.
i32 CheckBox_Manage(T_CheckBox* box) {
    if (!box->Enable || !touched(box->X, box->Y, 40, 40)) return 0;
    wait_Touch_Released();
    CheckBox_Check(box, !box->Checked);
    return 1;
}
