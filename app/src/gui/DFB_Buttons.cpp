/*
 * Draws the touch buttons and turns touches on them into key codes. Setters that change the look
 * store their value, lay out icon and label again where needed, and paint through dfb_button_draw,
 * which does nothing for a hidden button. dfb_button_manage tests the last touch in mousepos,
 * updates the pressed look and queues the key. Each button needs dfb_init_button first, since
 * drawing and touch tests follow its Ctx pointer.
 */
#include "gui/DFB_Buttons.h"
#include "Log.h"
#include "gui/Draw.h"
#include "gui/utf8.h"
#include <cstdlib>
#include <cstring>
#include <sys/stat.h>
#include <utility>

// ---- Life

void dfb_init_button(T_TextCtx* ctx, T_Button* button) {
    // Built aside and copied in last, because dfb_destroy_button resets the target. That call also
    // frees what the button held, so the target must be a constructed T_Button, not raw memory.
    T_Button b;
    b.Enable = 1;
    b.Width = b.Height = 20;
    b.Img_W = b.Img_H = 20;
    b.Color_Back = Theme.Color[0];
    b.Color_Active = b.Color_Glow = b.Color_Normal = b.Color_Disabled = ctx->Color_Text;
    b.Ctx = ctx;
    dfb_destroy_button(button);
    *button = b;
}

// Frees the label and the button's own surface, then resets the fields, so a second call finds
// nothing to free. The screen is not erased.
void dfb_destroy_button(T_Button* button) {
    std::free(button->Text);
    if (button->Surface != nullptr) button->Surface->Release(button->Surface);
    *button = T_Button();
    button->Color_Back = Theme.Color[0];
}

// ---- Drawing

static void flip(const T_Button* b) {
    if (IDirectFBSurface* s = surface_of(b->Ctx))
        flip_Region(s, b->X, b->Y, b->X + b->Width, b->Y + b->Height, DSFLIP_NONE);
}

// Paints the background over the button's present rectangle, so callers run it before they change
// place, size or Show. dfb_button_draw calls it with the lock already held: mutex_Display has to
// let one thread lock it twice.
static void dfb_button_clear(T_Button* b) {
    if (!b->Show) return;
    DisplayLock lock(mutex_Display);
    IDirectFBSurface* to = surface_of(b->Ctx);
    if (to == nullptr) return;
    IDirectFBSurface* back = b->Ctx->Back_Surface ? b->Ctx->Back_Surface : bgnd;
    if (back == nullptr || b->Ctx->Back_Mode != 1) {
        set_Color(to, b->Ctx->Color_Back);
        to->FillRectangle(to, b->X, b->Y, b->Width, b->Height);
    } else if (back != to) { // a dialog has no background picture: its buttons are drawn over their old look
        blit(to, back, b->X, b->Y, b->Width, b->Height, b->X, b->Y);
    }
}

static void draw_Label(const T_Button* b, IDirectFBSurface* to) {
    char cut[200];
    const char* text = b->Text;
    // -1 means the whole label fits. Otherwise Text_Len is the number of bytes to keep, and the
    // one added here makes room for the terminating zero.
    if (b->Text_Len >= 0) {
        utf8_copy(cut, text, static_cast<std::size_t>(b->Text_Len) + 1);
        text = cut;
    }
    const u16 x = static_cast<u16>(b->X + b->Text_PosX), y = static_cast<u16>(b->Y + b->Text_PosY);
    const auto put = [&](i32 dx, i32 dy) {
        DFB_PutStr(b->Ctx, static_cast<u16>(x + dx), static_cast<u16>(y + dy), b->CJK, text, -1);
    };
    const bool active = b->State == 1 && b->Enable;
    set_Color(to, active ? b->Color_Active : b->Enable ? b->Color_Normal : b->Color_Disabled);
    // Paints the label four times in Color_Active, shifted by one pixel each way, then once in
    // Color_Glow. The middle one comes last, or the outline would cover it.
    if (b->Glow && active) {
        put(-1, 0);
        put(1, 0);
        put(0, 1);
        put(0, -1);
        set_Color(to, b->Color_Glow);
    }
    put(0, 0);
}

static void dfb_button_draw(T_Button* b) {
    if (!b->Show) return;
    DisplayLock lock(mutex_Display);
    IDirectFBSurface* to = surface_of(b->Ctx);
    if (to == nullptr) return;
    IDirectFBSurface* picture = b->ImgPack ? MultiSurface : b->Surface;
    if (picture == nullptr) {
        T_Rgb color;
        for (i32 i = 0; i < 3; i++) {
            // Any state but 0 darkens the fill by 16 per channel: 200 becomes 184. Channels up to
            // 15 stay, since subtracting would wrap them round to a bright value.
            const u8 c = b->Color_Back[i];
            color[i] = static_cast<u8>(b->State != 0 && c > 15 ? c - 16 : c);
        }
        set_Color(to, color);
        to->FillRectangle(to, b->X, b->Y, b->Width, b->Height);
    } else {
        // Disabled wins over active, and a pressed button looks active. With Img_Y 15 and Img_H
        // 60, the active picture starts at row 75 and the disabled one at row 135.
        const i32 state = !b->Enable ? 2 : b->State == 1 || b->Pressed ? 1 : 0;
        const i32 y = b->Img_Y + state * b->Img_H;
        dfb_button_clear(b);
        if (b->Img_W == b->Width && b->Img_H == b->Height)
            blit(to, picture, b->Img_X, y, b->Img_W, b->Img_H, b->X, b->Y);
        else
            ResizeBlit(to, picture, b->Img_X, y, b->Img_W, b->Img_H, b->X, b->Y, b->Width, b->Height, 6);
        if (b->Icon)
            blit(to, picture, b->Icon_X, b->Icon_Y, b->Icon_W, b->Icon_H, b->X + b->Icon_PosX,
                 b->Y + b->Icon_PosY);
    }
    if (b->Text != nullptr) draw_Label(b, to);
    flip(b);
}

// Cuts the picture into nine pieces and places each by itself. With sw 100, w 200 and cw 6, the
// columns are 6, 88 and 6 wide in the picture, and 6, 188 and 6 on the target. Both sizes must be
// at least twice the corner, or the middle length turns negative.
i32 ResizeBlit(IDirectFBSurface* to, IDirectFBSurface* from, i32 sx, i32 sy, i32 sw, i32 sh, i32 x, i32 y,
               i32 w, i32 h, i32 cw, i32 ch) {
    // Three columns and three rows: where each starts and how long it is, in the picture and on the target.
    const i32 sxs[] = {sx, sx + cw, sx + sw - cw}, sws[] = {cw, sw - 2 * cw, cw};
    const i32 sys[] = {sy, sy + ch, sy + sh - ch}, shs[] = {ch, sh - 2 * ch, ch};
    const i32 xs[] = {x, x + cw, x + w - cw}, ws[] = {cw, w - 2 * cw, cw};
    const i32 ys[] = {y, y + ch, y + h - ch}, hs[] = {ch, h - 2 * ch, ch};
    i32 result = 0;
    for (i32 r = 0; r < 3; r++)
        for (i32 c = 0; c < 3; c++)
            result |= r != 1 && c != 1
                          ? blit(to, from, sxs[c], sys[r], cw, ch, xs[c], ys[r])
                          : stretch(to, from, sxs[c], sys[r], sws[c], shs[r], xs[c], ys[r], ws[c], hs[r]);
    return result;
}

// ---- Layout

static i16 get_max_strlen_width(const T_Button* button, i32 width) {
    char part[200];
    // Shortens the text until it is at most one pixel wider than the room. Passing the present
    // length as the buffer size leaves space for one byte less, so each round gets shorter and the
    // loop ends.
    i32 n = utf8_copy(part, button->Text, sizeof part);
    while (n > 0 && width_of(*button->Ctx, part) > width + 1)
        n = utf8_copy(part, part, static_cast<std::size_t>(n));
    return static_cast<i16>(n);
}

static void dfb_calc_positions(T_Button* b) {
    const auto middle = [](i32 room, i32 size) { return static_cast<u16>((room - size) / 2); };
    if (b->Text == nullptr) {
        if (!b->Icon) return;
        b->Icon_PosX = b->Icon_FixX != 0 ? b->Icon_FixX : middle(b->Width, b->Icon_W);
        b->Icon_PosY = b->Icon_FixY != 0 ? b->Icon_FixY : middle(b->Height, b->Icon_H);
        return;
    }
    u16 width, height;
    b->CJK = static_cast<u8>(DFB_String_Size2(b->Ctx, b->Text, &width, &height));
    b->Text_Len = -1;
    // The label may use the width less 20: on a button 120 wide, a text of 150 is cut to 100 and
    // starts at 10. Below a width of 20 the room would be negative, so nothing is cut.
    if (const i32 room = b->Width - 20; width > room && room >= 0) {
        width = static_cast<u16>(room);
        b->Text_Len = get_max_strlen_width(b, room);
    }
    b->Text_W = width;
    if (!b->Icon) {
        b->Text_PosX = b->Text_FixX != 0 ? static_cast<u16>(b->Text_FixX) : middle(b->Width, width);
        b->Text_PosY = b->Text_FixY != 0 ? static_cast<u16>(b->Text_FixY) : middle(b->Height, height);
        return;
    }
    constexpr i32 GAP = 4;
    // Icon and label are centred as one group only while neither has a fixed place on that axis;
    // otherwise both take their fixed values there, even a 0. Centred on a width of 200, an icon
    // of 30 and a text of 66 make 100 with the gap: the icon goes to 50, the label to 84.
    const bool centred_x = b->Text_FixX == 0 && b->Icon_FixX == 0,
               centred_y = b->Text_FixY == 0 && b->Icon_FixY == 0;
    b->Icon_PosX = centred_x ? middle(b->Width, b->Icon_W + width + GAP) : b->Icon_FixX;
    b->Text_PosX = static_cast<u16>(centred_x ? b->Icon_PosX + b->Icon_W + GAP : b->Text_FixX);
    b->Icon_PosY = centred_y ? middle(b->Height, b->Icon_H) : b->Icon_FixY;
    b->Text_PosY = centred_y ? middle(b->Height, height) : static_cast<u16>(b->Text_FixY);
}

// ---- Setters

void dfb_button_show(T_Button* b, u8 show) {
    if (b->Show == show) return;
    // Erasing needs the old Show and drawing the new one, so hiding only erases and flips, and
    // showing only draws.
    DisplayLock lock(mutex_Display);
    dfb_button_clear(b);
    if (b->Show) flip(b);
    b->Show = show;
    dfb_button_draw(b);
}

void dfb_button_enable(T_Button* b, u8 enable) {
    if (b->Enable == enable) return;
    b->Enable = enable;
    dfb_button_draw(b);
}

void dfb_button_animate(T_Button* b, u8 on) { b->Animate = on; }
void dfb_button_glow_effect(T_Button* b, u8 on) { b->Glow = on; }
void dfb_button_toggle(T_Button* b, u8 on) { b->Toggle = on; }
void dfb_button_set_key(T_Button* b, u16 key) { b->Key = key; }

void dfb_button_set_state(T_Button* b, i32 state) {
    if (b->State == state) return;
    b->State = state;
    dfb_button_draw(b);
}

i32 dfb_button_get_state(const T_Button* ptr) {
    my_assert(ptr);
    return ptr->State;
}

void dfb_button_set_position(T_Button* b, i32 x, i32 y) {
    if (b->X == x && b->Y == y) return;
    dfb_button_clear(b);
    b->X = x;
    b->Y = y;
    dfb_button_draw(b);
}

void dfb_button_set_size(T_Button* b, u16 width, u16 height) {
    if (b->Width == width && b->Height == height) return;
    dfb_button_clear(b);
    b->Width = width;
    b->Height = height;
    dfb_calc_positions(b);
    dfb_button_draw(b);
}

// Moves the button to the shared pack and releases its own surface. Width and Height become those
// of one state (a total height of 180 gives 60), so a different size has to be set after this
// call.
void dfb_button_set_imgpack(T_Button* b, u16 x, u16 y, u16 width, u16 total_height) {
    if (b->Img_X == x && b->Img_Y == y) return;
    if (b->Surface != nullptr) b->Surface->Release(b->Surface);
    b->Surface = nullptr;
    b->ImgPack = 1;
    b->Img_X = x;
    b->Img_Y = y;
    b->Img_W = width;
    b->Img_H = total_height / 3;
    b->Width = b->Img_W;
    b->Height = b->Img_H;
    dfb_calc_positions(b);
    dfb_button_draw(b);
}

void dfb_button_set_image(T_Button* b, const char* file) {
    // After a failed load the Img fields stay as they were. After a good one the button keeps its
    // Width and Height, and the next draw fits the picture to them.
    if (DFB_Load_Image(file, &b->Surface) != 0) return;
    int width, height;
    b->Surface->GetSize(b->Surface, &width, &height);
    b->ImgPack = 0;
    b->Img_X = b->Img_Y = 0;
    b->Img_W = static_cast<u16>(width);
    b->Img_H = static_cast<u16>(height / 3);
}

void dfb_button_set_icon(T_Button* b, u8 flag, u16 x, u16 y, u16 width, u16 height) {
    b->Icon = flag;
    b->Icon_X = x;
    b->Icon_Y = y;
    b->Icon_W = width;
    b->Icon_H = height;
    dfb_calc_positions(b);
    dfb_button_draw(b);
}

void dfb_button_set_text(T_Button* b, const char* text) {
    if (text != nullptr && b->Text != nullptr && std::strcmp(text, b->Text) == 0) return;
    char* copy = text != nullptr ? strdup(text) : nullptr; // `text` may be the label itself
    std::free(b->Text);
    b->Text = copy;
    if (copy == nullptr) return;
    dfb_calc_positions(b);
    dfb_button_draw(b);
}

void dfb_button_set_text_position(T_Button* b, i16 x, i16 y) {
    if (b->Text_FixX == x && b->Text_FixY == y) return;
    b->Text_FixX = x;
    b->Text_FixY = y;
    if (b->Text == nullptr) return;
    dfb_calc_positions(b);
    dfb_button_draw(b);
}

void dfb_button_set_colors(T_Button* b, const T_Rgb& background, const T_Rgb& active, const T_Rgb& glow,
                           const T_Rgb& normal, const T_Rgb& disabled) {
    b->Color_Back = background;
    b->Color_Active = active;
    b->Color_Glow = glow;
    b->Color_Normal = normal;
    b->Color_Disabled = disabled;
    dfb_button_draw(b);
}

void dfb_button_set_color(T_Button* b, const T_Rgb& background, const T_Rgb& text) {
    dfb_button_set_colors(b, background, text, text, text, text);
}

// ---- Touch

bool is_Touched(const T_Button* b) {
    // Both the button's place and its context's origin come off the touch position. The edge
    // itself does not count: a width of 100 takes 1 to 99, so two adjoining buttons never share a
    // touch.
    const i32 x = mousepos.X - b->X - b->Ctx->Origin.X, y = mousepos.Y - b->Y - b->Ctx->Origin.Y;
    return x > 0 && x < b->Width && y > 0 && y < b->Height;
}

i32 dfb_button_manage(T_Button* b) {
    if (b == nullptr || !b->Show || !b->Enable) return 0;
    const bool inside = is_Touched(b);
    const u8 pressed = inside && mousepos.Pressed;
    // The key goes out when the finger lifts inside; one that slides off first only ends the
    // pressed look. Every call with a released touch inside queues the key again, so call this
    // once per touch event.
    if (inside && !pressed) {
        if (b->Key != KEY_NONE) push_Key_Fifo(b->Key);
        if (b->Animate && b->Toggle) b->State = !b->State;
    }
    if (b->Animate && (inside || b->Pressed)) {
        b->Pressed = pressed;
        dfb_button_draw(b);
    }
    return inside;
}

void release_Buttons() {
    for_Rows([](T_Button* row, i32 nb) {
        for (T_Button* b = row; b < row + nb; b++)
            if (std::exchange(b->Pressed, u8{0})) dfb_button_draw(b);
    });
}

// ---- Start and stop

constexpr u16 START_PICTURE = 606, STOP_PICTURE = 688;

void set_button_StartStop(u8 start) {
    const u16 picture = start == 1 ? START_PICTURE : STOP_PICTURE;
    // The picture's column in the pack doubles as the state of this key; is_Stop_Shown reads it
    // too.
    if (isub[START_STOP].Img_X == picture) return;
    const bool held = mousepos.Pressed && is_Touched(&isub[START_STOP]);
    // Turning red drops waiting touches in every case, turning green only while a finger is on the
    // key.
    if (start != 1 || held) drop_Input(); // earlier touches were meant for the other key
    if (start == 1) {
        Stop_Touched = 0;
        Start_Pause.begin(); // further taps that were meant to stop must not start a run
    }
    DisplayLock lock(mutex_Display);
    dfb_button_set_imgpack(&isub[START_STOP], picture, 15, Theme.SubIcons.Img.W, Theme.SubIcons.Img.H);
}

bool is_Stop_Shown() { return isub[START_STOP].Show && isub[START_STOP].Img_X == STOP_PICTURE; }

// ---- The picture pack and the general buttons

void dfb_load_image_pack(const char* file) {
    // Every theme loads the pack, and decoding takes long: only when the file has changed.
    static struct stat loaded;
    struct stat now = {};
    stat(file, &now);
    if (MultiSurface != nullptr && now.st_ino == loaded.st_ino && now.st_size == loaded.st_size &&
        now.st_mtim.tv_sec == loaded.st_mtim.tv_sec && now.st_mtim.tv_nsec == loaded.st_mtim.tv_nsec)
        return;
    loaded = now;
    // When loading fails, a pack that is still there stays in use; only without one is the grey
    // surface made.
    if (DFB_Load_Image(file, &MultiSurface) == 0 || MultiSurface != nullptr) return;
    DFBSurfaceDescription empty = {}; // buttons then show their texts only
    empty.flags = static_cast<DFBSurfaceDescriptionFlags>(DSDESC_WIDTH | DSDESC_HEIGHT | DSDESC_PIXELFORMAT);
    empty.width = 1540;
    empty.height = 2308;
    empty.pixelformat = DSPF_ARGB;
    if (dfb->CreateSurface(dfb, &empty, &MultiSurface) == DFB_OK)
        MultiSurface->Clear(MultiSurface, 128, 128, 128, 255);
}

void dfb_destroy_image_pack() {
    if (MultiSurface != nullptr) MultiSurface->Release(MultiSurface);
    // Null makes the next dfb_load_image_pack decode again, and until then pack buttons get their
    // plain fill.
    MultiSurface = nullptr;
}

static i32 _dfb_button_field = 0; // argument of the last set_button_field
void set_button_field(i32 field) {
    // Bit 0 has no button. A field of 4 has only bit 2 set, so it shows but[1] and hides the other
    // five.
    for (i32 k = 0; k < 6; k++) dfb_button_show(&but[k], (field >> (k + 1)) & 1);
    _dfb_button_field = field;
}
i32 get_button_field() { return _dfb_button_field; }

void DFB_Fatal_Buttons() {
    dfb_button_set_position(&but[1], 370, 370);
    set_button_field(4);
    dfb_button_enable(&but[1], 1);
}

i32 is_menu_active(i32 index) { return imenu[index].Enable && imenu[index].Show; }
i32 is_submenu_active(i32 index) { return isub[index].Enable && isub[index].Show; }
T_Button* dfb_get_menu_button(u16 key) {
    // Keys below KEY_F1 give a negative k and those past the live count have no button; both
    // return null.
    const i32 k = key - KEY_F1;
    return k >= 0 && k < DFB_Nb_ifn ? &ifn[k] : nullptr;
}
