/*
 * Manages pictures through slot numbers that index the table `Image`. A slot is taken first, then
 * given a part of the picture pack and a position, and finally shown; freeing it resets the number
 * to -1. The strip functions work on the entry itself and pick one of several pictures stacked in
 * the pack.
 */
#include "hmi/Slots.h"
#include "records/Screen.h"

i32 take_Picture(i32* slot) {
    *slot = -1;
    if (!get_Index_Image(slot)) {
        *slot = -1;
        return 0;
    }
    dfb_init_Image(&Image[*slot]);
    return 1;
}
void free_Picture(i32* slot) {
    free_Index_Image(*slot);
    *slot = -1;
}
void set_Picture(i32 slot, const T_PackRect& rect) {
    if (slot >= 0) dfb_Image_set_imgpack_Multi(&Image[slot], rect.X, rect.Y, rect.Width, rect.Height);
}
void move_Picture(i32 slot, i32 x, i32 y) {
    if (slot >= 0) dfb_Image_set_position(&Image[slot], static_cast<u16>(x), static_cast<u16>(y));
}
void show_Picture(i32 slot, u8 show) {
    if (slot >= 0) dfb_Image_show(&Image[slot], show);
}
void change_Picture(i32 slot, const T_PackRect& rect) {
    show_Picture(slot, 0);
    set_Picture(slot, rect);
    show_Picture(slot, 1);
}
void place_Picture(i32 slot, const T_PackRect& rect, i32 x, i32 y) {
    if (slot < 0) return;
    // Skips the redraw when nothing would change, so a page can call this repeatedly. Pictures are
    // told apart by their top left corner in the pack.
    const T_ImageEntry& now = Image[slot];
    if (now.Show && now.Img_X == rect.X && now.Img_Y == rect.Y && now.X == x && now.Y == y) return;
    show_Picture(slot, 0);
    set_Picture(slot, rect);
    move_Picture(slot, x, y);
    show_Picture(slot, 1);
}
void draw_Once(const T_PackRect& rect, i32 x, i32 y) {
    Show_Img_Part(rect.X, rect.Y, rect.Width, rect.Height, x, y);
}

// ---- Strips

void dfb_Image_set_Pos_Source(T_ImageEntry* image, u16 x, u16 y, u16 width, u16 height) {
    dfb_Image_set_clearMode(image, 0);
    dfb_Image_set_imgpack_Multi(image, x, y, width, height);
    // Keeps the top of the strip apart from the part now shown; `choose_State` counts its rows
    // from here, so this must run before a state is shown.
    image->Img0_X = x;
    image->Img0_Y = y;
}
static void choose_State(T_ImageEntry* image, i32 state) {
    // Row 0 is the unknown state, also used for numbers out of range. With the strip at 100 and a
    // height of 40, state 1 takes row 2, at 180.
    const i32 row = state >= 0 && state <= 2 ? state + 1 : 0;
    dfb_Image_set_imgpack_Multi(image, image->Img0_X, static_cast<u16>(image->Img0_Y + row * image->Height),
                                image->Width, image->Height);
}
void dfb_Image_State_show(T_ImageEntry* image, i32 state, u8 show) {
    choose_State(image, state);
    dfb_Image_show(image, show);
}
void dfb_Display_Image_State(T_ImageEntry* image, u16 x, u16 y, i32 state, u8 show) {
    choose_State(image, state);
    dfb_Image_set_position(image, x, y);
    dfb_Image_show(image, show);
}

i32 menu_X() { return Screen.Menu.Pos[0].X; }
i32 menu_Y() { return Screen.Menu.Pos[0].Y; }
// X_End is the last pixel inside: a zone from 0 to 799 and a width of 70 give 364.
i32 centre_X(i32 width) { return (menu_X() + Screen.Menu.Pos[0].X_End - width) / 2; }
i32 centre_Y(i32 height) { return (menu_Y() + Screen.Menu.Pos[Screen.Menu.Lines - 1].Y_End - height) / 2; }
