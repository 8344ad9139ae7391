/*
 * Hands out slots for bar graphs and pictures, paints them and finds the one under a touch. A
 * caller takes a slot, initialises its entry, gives it a rectangle of the picture pack and a
 * place, and then shows it. Changes to a shown entry erase its old look and draw the new one under
 * mutex_Display. The slot flags, 1 for free and 0 for taken, decide which entries a touch can
 * find, so the init_Index functions must run before the first slot is taken.
 */
#include "gui/DFB_Image.h"
#include "gui/Draw.h"

// ---- Slots

template <std::size_t N> static i32 take_Slot(u8 (&flags)[N], i32* index) {
    // Takes the lowest free slot. When all are taken, the result is 0 and *index stays as it was.
    u8* free_slot = std::find(flags, flags + N, 1);
    if (free_slot == flags + N) return 0;
    *free_slot = 0;
    *index = static_cast<i32>(free_slot - flags);
    return 1;
}
template <std::size_t N> static bool is_Taken(const u8 (&flags)[N], i32 index) {
    return index >= 0 && index < static_cast<i32>(N) && !flags[index];
}

// Frees all slots without erasing anything from the screen.
void init_Index_Image() { std::fill(std::begin(flag_Image_Free), std::end(flag_Image_Free), 1); }
void init_Index_BarGraph() { std::fill(std::begin(flag_BarGraph_Free), std::end(flag_BarGraph_Free), 1); }
i32 get_Index_Image(i32* index) { return take_Slot(flag_Image_Free, index); }
i32 get_Index_BarGraph(i32* index) { return take_Slot(flag_BarGraph_Free, index); }

i32 free_Index_Image(i32 index) {
    if (!is_Taken(flag_Image_Free, index)) return 0;
    flag_Image_Free[index] = 1;
    return 1;
}
i32 free_Index_BarGraph(i32 index) {
    if (!is_Taken(flag_BarGraph_Free, index)) return 0;
    // Hidden while the slot is still taken, so the bar leaves the screen before another user can
    // get its entry.
    dfb_BarGraph_show(&BarGraph[index], 0);
    flag_BarGraph_Free[index] = 1;
    return 1;
}

// ---- Bar graphs

void dfb_init_BarGraph(IDirectFBSurface* target, T_BarGraphEntry* bar) {
    *bar = T_BarGraphEntry();
    bar->Color_Back = Theme.Color[0];
    bar->Color_Fore = Theme.Color[1];
    bar->Target = target;
}

static void set_Picture(T_BarGraphEntry* bar, IDirectFBSurface* source, u16 x, u16 y, i32 w, i32 h,
                        u8 vertical) {
    bar->Vertical = vertical;
    // Keeps the pointer itself, so a bar has to be given its picture again once the pack has been
    // replaced.
    bar->Source = source;
    bar->Img_X = x;
    bar->Img_Y = y;
    bar->Width = w;
    bar->Height = h;
}
static void dfb_BarGraph_set_imgpack_Hori(T_BarGraphEntry* bar, IDirectFBSurface* source, u16 x, u16 y, u16 w,
                                          u16 total_h) {
    // Three pictures lie one below the other: empty, filled, and filled from the middle. A total
    // height of 90 gives bars of 30. Vertical bars have theirs side by side.
    set_Picture(bar, source, x, y, w, total_h / 3, 0);
}
static void dfb_BarGraph_set_imgpack_Vert(T_BarGraphEntry* bar, IDirectFBSurface* source, u16 x, u16 y,
                                          u16 total_w, u16 h) {
    set_Picture(bar, source, x, y, total_w / 3, h, 1);
}
void dfb_BarGraph_set_imgpack_Multi_Hori(T_BarGraphEntry* bar, u16 x, u16 y, u16 w, u16 total_h) {
    dfb_BarGraph_set_imgpack_Hori(bar, MultiSurface, x, y, w, total_h);
}
void dfb_BarGraph_set_imgpack_Multi_Vert(T_BarGraphEntry* bar, u16 x, u16 y, u16 total_w, u16 h) {
    dfb_BarGraph_set_imgpack_Vert(bar, MultiSurface, x, y, total_w, h);
}

static IDirectFBSurface* target_of(const T_BarGraphEntry* bar) { return bar->Target ? bar->Target : primary; }

static void dfb_BarGraph_clear(T_BarGraphEntry* bar) {
    IDirectFBSurface* to = target_of(bar);
    if (!bar->Show || to == nullptr) return;
    if (bgnd != nullptr) {
        blit(to, bgnd, bar->X, bar->Y, bar->Width, bar->Height, bar->X, bar->Y);
    } else {
        set_Color(to, Theme.Color[0]);
        to->FillRectangle(to, bar->X, bar->Y, bar->Width, bar->Height);
    }
}

// Turns Value into pixels along the bar. Width 220 and Offset 10 leave 200; Value 25 of 100 is
// then 50 long and starts at 10 with Begin 0, or at 160 when Sens is 1. Begin -1 centres it: it
// starts at 85 and ends at 135, around the middle at 110.
void dfb_BarGraph_get_part(const T_BarGraphEntry* bar, i32* start, i32* length) {
    const i32 whole = bar->Vertical ? bar->Height : bar->Width, room = whole - 2 * bar->Offset;
    const auto scaled = [&](i64 value, i64 den) { return static_cast<i32>(value * room / den); };
    *length = scaled(bar->Value, bar->Den);
    *start = bar->Offset + (bar->Begin == -1 ? scaled(bar->Den - bar->Value, 2 * i64{bar->Den})
                                             : scaled(bar->Begin, bar->Den));
    if (bar->Sens == 1) *start = whole - (*start + *length);
}

// The caller shows what was drawn.
static void dfb_BarGraph_draw(T_BarGraphEntry* bar) {
    if (!bar->Show || bar->Source == nullptr) return;
    const i32 w = bar->Width, h = bar->Height;
    const auto put = [&](i32 from_x, i32 from_y, i32 width, i32 height, i32 x, i32 y) {
        blit(target_of(bar), bar->Source, bar->Img_X + from_x, bar->Img_Y + from_y, width, height, bar->X + x,
             bar->Y + y);
    };
    // The empty bar goes down whole, then the filled part covers it, cut from the same offset so
    // that both pictures line up.
    put(0, 0, w, h, 0, 0);
    if (bar->Value <= 0) return;
    i32 start, length;
    dfb_BarGraph_get_part(bar, &start, &length);
    const i32 picture = bar->Begin == -1 ? 2 : 1;
    if (bar->Vertical)
        put(picture * w, start, w, length, 0, start);
    else
        put(start, picture * h, length, h, start, 0);
}

// Erases, changes, draws again.
template <class Change> static void redraw(T_BarGraphEntry* bar, bool erase, Change change) {
    // The change has to sit between the two steps: erasing uses the old fields, drawing the new
    // ones.
    DisplayLock lock(mutex_Display);
    if (erase) dfb_BarGraph_clear(bar);
    change();
    dfb_BarGraph_draw(bar);
}
template <class T> static void set_Field(T_BarGraphEntry* bar, T* field, T value) {
    if (*field != value) redraw(bar, bar->Source != nullptr, [&] { *field = value; });
}

void dfb_BarGraph_show(T_BarGraphEntry* bar, u8 show) {
    if (bar->Show != show) redraw(bar, true, [&] { bar->Show = show; });
}
void dfb_BarGraph_set_position(T_BarGraphEntry* bar, i32 x, i32 y) {
    if (bar->X == x && bar->Y == y) return;
    redraw(bar, true, [&] {
        bar->X = x;
        bar->Y = y;
    });
}
void dfb_BarGraph_set_begin(T_BarGraphEntry* bar, i32 begin) {
    set_Field(bar, &bar->Begin, std::max(begin, -1));
}
void dfb_BarGraph_set_sens(T_BarGraphEntry* bar, u8 sens) { set_Field(bar, &bar->Sens, sens); }
void dfb_BarGraph_set_offset(T_BarGraphEntry* bar, i32 offset) {
    set_Field(bar, &bar->Offset, std::max(offset, 0));
}
void dfb_BarGraph_set_state(T_BarGraphEntry* bar, i32 value) {
    // Den is the upper limit, so set it before the value.
    set_Field(bar, &bar->Value, std::clamp(value, 0, bar->Den));
}
void dfb_BarGraph_set_den(T_BarGraphEntry* bar, i32 den) {
    // At least 1, because dfb_BarGraph_get_part divides by it. The value is cut, not rescaled: 80
    // of 100 becomes 50 of 50.
    den = std::max(den, 1);
    if (bar->Den == den) return;
    redraw(bar, bar->Source != nullptr, [&] {
        bar->Den = den;
        bar->Value = std::min(bar->Value, den);
    });
}

// The first shown entry under the last touch, -1 when there is none.
template <class Entry, std::size_t N>
static i32 find_Touched(const Entry (&entries)[N], const u8 (&free)[N]) {
    u16 x, y;
    if (!get_TouchPos(&x, &y)) return -1;
    for (std::size_t i = 0; i < N; i++) {
        const Entry& e = entries[i];
        // Only taken and shown entries count, their far edges included. Where two overlap, the
        // lower slot wins.
        if (!free[i] && e.Show && x >= e.X && x <= e.X + e.Width && y >= e.Y && y <= e.Y + e.Height)
            return static_cast<i32>(i);
    }
    return -1;
}

// Turns a touch back into a value. With width 220, Offset 10 and Den 100, a touch at 60 gives 100
// * 50 / 200 = 25, or 75 when Sens is not 0. Touches in the margins give the nearest end, and a
// bar without room never reaches the division.
static i32 value_At(const T_BarGraphEntry& bar, i32 x, i32 y) {
    const i32 p = bar.Vertical ? y - bar.Y : x - bar.X;
    const i32 whole = bar.Vertical ? bar.Height : bar.Width, room = whole - 2 * bar.Offset;
    if (p < bar.Offset) return bar.Sens == 0 ? 0 : bar.Den;
    if (p > whole - bar.Offset || room <= 0) return bar.Sens == 0 ? bar.Den : 0;
    return static_cast<i32>(i64{bar.Den} * (bar.Sens == 0 ? p - bar.Offset : whole - bar.Offset - p) / room);
}

i32 get_Touch_Index_BarGraph(i32* index, i32* value) {
    *index = find_Touched(BarGraph, flag_BarGraph_Free);
    *value = *index < 0 ? 0 : value_At(BarGraph[*index], mousepos.X, mousepos.Y);
    return *index >= 0;
}

// ---- Pictures

void dfb_init_Image(T_ImageEntry* image) { *image = T_ImageEntry(); }
void dfb_Image_set_clearMode(T_ImageEntry* image, u8 mode) { image->ClearMode = mode; }

void dfb_Image_set_imgpack_Multi(T_ImageEntry* image, u16 x, u16 y, u16 width, u16 height) {
    image->Img_X = x;
    image->Img_Y = y;
    image->Width = width;
    image->Height = height;
    // Only a flag is kept, not the surface, so each draw takes the pack that is loaded then.
    image->ImgPack = 1;
}

static void dfb_Display_Image(IDirectFBSurface* source, const T_ImageEntry* image) {
    if (image->Show && image->ImgPack)
        blit(primary, source, image->Img_X, image->Img_Y, image->Width, image->Height, image->X, image->Y);
}
static void dfb_Display_Image_Multi(const T_ImageEntry* image) { dfb_Display_Image(MultiSurface, image); }

void dfb_Clear_Image(const T_ImageEntry* image) {
    if (bgnd == nullptr) return;
    // A copy of the entry whose source is its own place on the screen, so the matching piece of
    // background is put back. A hidden entry erases nothing.
    T_ImageEntry behind = *image;
    behind.Img_X = image->X;
    behind.Img_Y = image->Y;
    dfb_Display_Image(bgnd, &behind);
}

void dfb_Image_set_position(T_ImageEntry* image, u16 x, u16 y) {
    if (image->X == x && image->Y == y) return;
    DisplayLock lock(mutex_Display);
    dfb_Clear_Image(image);
    image->X = x;
    image->Y = y;
    dfb_Display_Image_Multi(image);
}

void dfb_Image_show(T_ImageEntry* image, u8 show) {
    if (image->Show == show) return;
    DisplayLock lock(mutex_Display);
    // Must precede the new Show, as erasing skips hidden entries. In other modes a hidden picture
    // stays on the screen.
    if (image->ClearMode == 1) dfb_Clear_Image(image);
    image->Show = show;
    dfb_Display_Image_Multi(image);
}

i32 get_Touch_Index_Image(i32* index) {
    *index = find_Touched(Image, flag_Image_Free);
    return *index >= 0;
}

// ---- Lines

i32 Show_H_Line(u16 x, u16 y) {
    i32 slot;
    // The slot is only borrowed for drawing, yet with all slots taken no line appears and the
    // result is 0.
    if (!get_Index_Image(&slot)) return 0;
    T_ImageEntry* line = &Image[slot];
    dfb_init_Image(line);
    dfb_Image_set_imgpack_Multi(line, 3, 997, 628, 2);
    dfb_Image_set_position(line, x, y);
    dfb_Image_show(line, 1);
    free_Index_Image(slot); // the line stays on the screen
    return 1;
}

void Show_V_Line(u16 x, u16 y, i32 height) {
    // The two ends are 4 high each and overlap below 8. Above 8 a stretched middle fills the gap:
    // a height of 100 gives 4, 92 and 4.
    if (height <= 5) return;
    DisplayLock lock(mutex_Display);
    blit(primary, MultiSurface, 210, 1110, 2, 4, x, y);
    blit(primary, MultiSurface, 210, 1191, 2, 4, x, y + height - 4);
    if (height <= 8) return;
    stretch(primary, MultiSurface, 210, 1191, 2, 4, x, y + 4, 2, height - 8);
    flip_All(primary);
}

void Show_Img_Part(i32 sx, i32 sy, i32 width, i32 height, i32 x, i32 y) {
    DisplayLock lock(mutex_Display);
    blit(primary, MultiSurface, sx, sy, width, height, x, y);
    if (_flip && primary != nullptr) flip_Region(primary, x, y, x + width, y + height, DSFLIP_NONE);
}
