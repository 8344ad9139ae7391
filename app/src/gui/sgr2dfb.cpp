/*
 * Brings up the DirectFB screen with its window, fonts and input devices, takes it down again, and
 * draws text, boxes and lines. init_Screen_DFB fills the shared pointers in the order in which
 * they need each other; close_Screen_DFB releases them and leaves `dfb` to Release_DFB. A text is
 * cut by next_Run into runs of one font; walk_Runs adds up their widths and, given a surface,
 * draws them. Boxes, boxed text and lines are painted first, then their region is shown unless
 * _flip is 0. Backlight and contrast go past DirectFB, straight to the hardware.
 */
#include "gui/sgr2dfb.h"
#include "Files.h"
#include "Log.h"
#include "Platform.h"
#include "Process.h"
#include "gui/DFB_Buttons.h"
#include "gui/DFB_Image.h"
#include "gui/Draw.h"
#include "gui/utf8.h"
#include <cstdlib>
#include <cstring>
#include <malloc.h>

static constexpr T_Rgb GREY = {222, 222, 222};

// ---- Opening and closing

static const char FONT_LATIN[] = "/lib/fonts/LucidaTypewriterRegular.ttf",
                  FONT_CJK[] = "/lib/fonts/HAN_NOM_A.ttf";
// create_Fonts loads and close_Screen_DFB releases through this one table, so a font entered here
// takes part in both.
static const struct {
    IDirectFBFont** Font;
    const char* File;
    // Pixels. Advance 0 leaves each character its own width; only dflt_font is forced to a fixed
    // 8.
    i32 Height, Advance;
} FONTS[] = {
    {&dflt_font, FONT_LATIN, 15, 8},    {&date_font, FONT_LATIN, 12, 0},   {&alarm_font, FONT_LATIN, 16, 0},
    {&comment_font, FONT_LATIN, 16, 0}, {&prompt_font, FONT_LATIN, 13, 0}, {&hdr_font, FONT_LATIN, 20, 0},
    {&but_font, FONT_LATIN, 10, 0},     {&S_font, FONT_LATIN, 10, 0},      {&M_font, FONT_LATIN, 13, 0},
    {&L_font, FONT_LATIN, 16, 0},       {&XL_font, FONT_LATIN, 24, 0},     {&chinese, FONT_CJK, 16, 0},
    {&but_chi, FONT_CJK, 12, 0},        {&S_chi, FONT_CJK, 12, 0},         {&M_chi, FONT_CJK, 15, 0},
    {&L_chi, FONT_CJK, 18, 0},          {&XL_chi, FONT_CJK, 26, 0}};

static IDirectFBFont* load_Font(const char* path, i32 height, i32 advance) {
    DFBFontDescription desc = {};
    desc.flags = DFDESC_HEIGHT;
    desc.height = height;
    // The library reads only those fields of the description that the flags name, so fixed_advance
    // needs its flag as well.
    if (advance != 0) {
        desc.flags = static_cast<DFBFontDescriptionFlags>(DFDESC_HEIGHT | DFDESC_FIXEDADVANCE);
        desc.fixed_advance = advance;
    }
    IDirectFBFont* font = nullptr;
    if (dfb->CreateFont(dfb, path, &desc, &font) == DFB_OK) return font;
    LOG_ERROR("Error : font %s", path);
    return nullptr;
}

IDirectFBFont* create_Font(const char* path, i32 height, i32 advance) {
    IDirectFBFont* font = load_Font(path, height, advance);
    if (font == nullptr || advance == 0) return font;
    // Newer versions of the library take the advance in 256ths of a pixel.
    int width = 0;
    // Trace for an advance of 8: a library that counts in 256ths makes it 8/256 of a pixel, "A"
    // measures 0, and the font is loaded again with 8 * 256 = 2048. A width other than 0 shows
    // that whole pixels were understood.
    font->GetStringWidth(font, "A", 1, &width);
    if (width != 0) return font;
    font->Release(font);
    return load_Font(path, height, advance * 256);
}

// Stops at the first font that can't be loaded. Those loaded before it stay in their variables
// until close_Screen_DFB releases them; the later ones remain null.
static i32 create_Fonts() {
    for (const auto& f : FONTS)
        if ((*f.Font = create_Font(f.File, f.Height, f.Advance)) == nullptr) return -500;
    return 0;
}

static IDirectFBInputDevice *mouse = nullptr, *keyboard = nullptr;

// Leaves *buffer null when there is no device to listen to; next_Event treats a null buffer as one
// without events.
static void open_Input(DFBInputDeviceID id, IDirectFBInputDevice** device, IDirectFBEventBuffer** buffer) {
    if (dfb->GetInputDevice(dfb, id, device) != DFB_OK) *device = nullptr;
    // A PC's window delivers keys and pointer through one device: both buffers then listen to that one.
    IDirectFBInputDevice* source = *device ? *device : keyboard;
    if (source == nullptr || source->CreateEventBuffer(source, buffer) != DFB_OK) *buffer = nullptr;
}

// Sets the pointer to null, so a second call does nothing and drawing code that tests for null
// notices that the object is gone.
template <class T> static void release(T*& object) {
    if (object != nullptr) object->Release(object);
    object = nullptr;
}

// The cursor is shown when forced, or when there is no touch panel.
static void DFB_Set_Cursor(const char* path, u8 force) {
    IDirectFBSurface* shape = nullptr;
    if (FileExists(path) && DFB_Load_Image(path, &shape) == 0) {
        dlayer->SetCursorShape(dlayer, shape, 1, 1);
        release(shape);
    }
    // DFBARGS holds options for DirectFB. With the tslib touch module disabled there, a mouse is
    // expected, and its user must see the cursor.
    const char* args = std::getenv("DFBARGS");
    const bool no_panel = args != nullptr && std::strstr(args, "disable-module=tslib") != nullptr;
    // Opacity 0 only hides the cursor. Its position is still kept, and read_Place asks for it.
    dlayer->SetCursorOpacity(dlayer, force == 1 || no_panel ? 255 : 0);
}

// Returns 0, -898 without a display or window, or -500 when a font is missing.
i32 init_Screen_DFB() {
    // An 800 x 600 picture with 4 bytes per pixel takes 1,920,000 bytes, which is above this limit
    // of 1,048,576. Such a block is mapped on its own and unmapped when freed.
    mallopt(M_MMAP_THRESHOLD, 1 << 20); // so that freeing a large picture returns its memory to the system
    init_Theme_Values();
    init_DFB_Theme_From_File(START_THEME);

    // The order counts: DirectFBInit must precede DirectFBCreate, and the layer is asked of the
    // `dfb` that this creates. The first failure skips the rest.
    if (!platform_Has_Display() || DirectFBInit(nullptr, nullptr) != DFB_OK ||
        DirectFBCreate(&dfb) != DFB_OK || dfb->GetDisplayLayer(dfb, DLID_PRIMARY, &dlayer) != DFB_OK) {
        LOG_ERROR("Error : no display");
        return -898;
    }
    // At the shared level, the default, the layer refuses changes to the cursor, so this comes
    // before DFB_Set_Cursor.
    dlayer->SetCooperativeLevel(dlayer, DLSCL_ADMINISTRATIVE);
    DFB_Set_Cursor("/home/user/save/config/cursor.png", 0);

    DFBWindowDescription desc = {};
    desc.flags = static_cast<DFBWindowDescriptionFlags>(DWDESC_CAPS | DWDESC_WIDTH | DWDESC_HEIGHT);
    desc.caps = DWCAPS_NODECORATION;
    desc.width = SCREEN_W;
    desc.height = SCREEN_H;
    if (dlayer->CreateWindow(dlayer, &desc, &mwindow) != DFB_OK ||
        mwindow->GetSurface(mwindow, &primary) != DFB_OK) {
        LOG_ERROR("Error : no window");
        return -898;
    }
    mwindow->MoveTo(mwindow, 0, 0);
    // A new window is invisible until it gets an opacity.
    mwindow->SetOpacity(mwindow, 255);
    DFB_Set_Cursor("/home/user/save/config/cursor.png", 0);
    DFB_Set_Theme_Background();
    {
        // The lock covers only the drawing and is gone again before the fonts are loaded.
        DisplayLock lock(mutex_Display);
        SGR_Clear();
    }
    if (const i32 status = create_Fonts(); status != 0) return status;
    primary->SetFont(primary, dflt_font);

    // The keyboard must be opened first: open_Input falls back on it when there is no separate
    // mouse device.
    open_Input(DIDID_KEYBOARD, &keyboard, &kb_buffer);
    open_Input(DIDID_MOUSE, &mouse, &ms_buffer);

    Screen.Lines = 27;
    Screen.Columns = 80;

    init_Theme_Ctx();
    for (i32 i = 0; i < 6; i++) dfb_init_button(&dflt_ctx, &but[i]);
    init_Index_Image();
    init_Index_BarGraph();
    return 0;
}

// Holds the display lock throughout, so that no thread draws on an object that is just being
// released. Afterwards `primary` is null, and SGR_Clear and SGR_Line return without drawing.
i32 close_Screen_DFB() {
    DisplayLock lock(mutex_Display);
    release(bgnd);
    for (i32 i = 0; i < DFB_Nb_Buttons; i++) dfb_destroy_button(&but[i]);
    for (i32 i = 0; i < DFB_Nb_imenu; i++) dfb_destroy_button(&imenu[i]);
    for (i32 i = 0; i < DFB_Nb_isub; i++) dfb_destroy_button(&isub[i]);
    for (i32 i = 0; i < DFB_Nb_ifn; i++) dfb_destroy_button(&ifn[i]);
    dfb_destroy_image_pack();
    // Event buffers go before the devices that feed them.
    release(ms_buffer);
    release(mouse);
    release(kb_buffer);
    release(keyboard);
    for (const auto& f : FONTS) release(*f.Font);
    // From the inside out: the surface belongs to the window, and the window to the layer.
    release(primary);
    release(mwindow);
    release(dlayer);
    return 0;
}

// Separate from close_Screen_DFB because everything else was made through `dfb`, which therefore
// has to go last.
void Release_DFB() { release(dfb); }

// The window stays invisible until show_Window. The caller owns window and surface and hands both
// to close_Window.
IDirectFBWindow* open_Window(i32 x, i32 y, i32 width, i32 height, IDirectFBSurface** surface) {
    DFBWindowDescription desc = {};
    desc.flags = static_cast<DFBWindowDescriptionFlags>(DWDESC_CAPS | DWDESC_WIDTH | DWDESC_HEIGHT);
    // Without an alpha channel the clearing below couldn't make the surface transparent.
    desc.caps = DWCAPS_ALPHACHANNEL;
    desc.width = static_cast<u32>(width);
    desc.height = static_cast<u32>(height);
    IDirectFBWindow* window = nullptr;
    my_assert(dlayer->CreateWindow(dlayer, &desc, &window) == DFB_OK);
    my_assert(window->GetSurface(window, surface) == DFB_OK);
    window->MoveTo(window, x, y);
    (*surface)->Clear(*surface, 255, 255, 255, 0); // transparent white: other colours would shine through
    return window;
}

void show_Window(IDirectFBWindow* window, u8 opacity) {
    window->SetOpacity(window, opacity);
    window->RaiseToTop(window);
}

// Hides the window before releasing anything. The caller's two pointers are invalid afterwards.
void close_Window(IDirectFBWindow* window, IDirectFBSurface* surface) {
    window->SetOpacity(window, 0);
    surface->Release(surface);
    window->Release(window);
}

// ---- Runs of one font

// A text is drawn in runs of Latin and of CJK characters (first byte E3 and above), each with its own font. A
// byte of that range without a continuation is a single Latin-1 character of an old text.
struct T_Run {
    // Points into the caller's text and has no terminator at the end of the run, so it is only
    // usable together with Bytes.
    const char* Text;
    i32 Bytes;
    enum { LATIN, CJK, LATIN1 } Kind;
};

// E3 is the first byte of U+3000 to U+3FFF; characters below that stay with the Latin font. The
// cast is needed because a plain char may be signed, and E3 would then be negative.
static bool starts_CJK(const char* c) { return static_cast<u8>(*c) >= 0xE3; }

// Takes one run off the front and moves *text behind it; false at the end of the text. "A", a
// three-byte CJK character and "B" give runs of 1, 3 and 1 bytes. Byte E4 followed by "t" gives a
// LATIN1 run of 1 byte, since "t" is below 0x80.
static bool next_Run(const char** text, T_Run* run) {
    const char* c = *text;
    if (*c == 0) return false;
    run->Text = c;
    if (!starts_CJK(c)) {
        run->Kind = T_Run::LATIN;
        while (*c != 0 && !starts_CJK(c)) c++;
    } else if (static_cast<u8>(c[1]) < 0x80) {
        run->Kind = T_Run::LATIN1;
        c++;
    } else {
        run->Kind = T_Run::CJK;
        // Tests the second byte of each character, so a single Latin-1 byte behind CJK text ends
        // this run and starts its own.
        while (starts_CJK(c) && static_cast<u8>(c[1]) >= 0x80) {
            const i32 length = static_cast<u8>(*c) >= 0xF0 ? 4 : 3;
            // The test for 0 keeps a character that is cut off at the end of the text from leading
            // past the terminator.
            for (i32 i = 0; i < length && *c != 0; i++) c++;
        }
    }
    run->Bytes = static_cast<i32>(c - run->Text);
    *text = c;
    return true;
}

// y: top of Latin text. Both fonts get the same baseline.
static void draw_Run(IDirectFBSurface* to, const T_TextCtx* ctx, const T_Run& run, const char* text,
                     i32 bytes, i32 x, i32 y) {
    // DSTF_LEFT places text by its baseline, which lies one ascender of the Latin font below y.
    // Using that ascender for CJK runs too is what lines both up.
    int up = 0;
    ctx->Font->GetAscender(ctx->Font, &up);
    to->SetFont(to, run.Kind == T_Run::CJK ? ctx->Font_CJK : ctx->Font);
    to->DrawString(to, text, bytes, x, y + ctx->Y_Offset + up, DSTF_LEFT);
}

// Width of the text; draws it as well when there is a surface.
static i32 walk_Runs(IDirectFBSurface* to, const T_TextCtx* ctx, const char* text, i32 x, i32 y, bool* cjk) {
    i32 total = 0;
    for (T_Run run; next_Run(&text, &run);) {
        const u8 byte = static_cast<u8>(*run.Text);
        // The same character in UTF-8: byte E4 becomes C3 and (E4 & 3F) + 80 = A4. This holds for
        // C0 to FF, and LATIN1 runs start at E3.
        const char latin1[] = {static_cast<char>(0xC3), static_cast<char>((byte & 0x3F) + 0x80), 0};
        const bool single = run.Kind == T_Run::LATIN1;
        const char* drawn = single ? latin1 : run.Text;
        const i32 bytes = single ? 2 : run.Bytes;
        IDirectFBFont* font = run.Kind == T_Run::CJK ? ctx->Font_CJK : ctx->Font;
        int width = 0;
        font->GetStringWidth(font, drawn, bytes, &width);
        if (to != nullptr && width != 0) draw_Run(to, ctx, run, drawn, bytes, x + total, y);
        total += width;
        // Set for a LATIN1 run too: DFB_PutStr then draws by runs, where the byte is converted,
        // and not in one piece. It is never cleared here, so the caller starts with false.
        if (run.Kind != T_Run::LATIN && cjk != nullptr) *cjk = true;
    }
    return total;
}

// The descender counts downwards as a negative number: an ascender of 12 and a descender of -3
// make 15.
static i32 height_of(IDirectFBFont* font) {
    int up = 0, down = 0;
    font->GetAscender(font, &up);
    font->GetDescender(font, &down);
    return up - down;
}

i32 DFB_String_Size2(const T_TextCtx* ctx, const char* text, u16* width, u16* height) {
    if (ctx->Font == nullptr) { // no screen: the fixed width of the default font
        if (width != nullptr) *width = static_cast<u16>(8 * utf8_strlen(text));
        if (height != nullptr) *height = 16;
        return 0;
    }
    bool cjk = false;
    const i32 total = walk_Runs(nullptr, ctx, text, 0, 0, &cjk);
    if (width != nullptr) *width = static_cast<u16>(total);
    if (height != nullptr) {
        const i32 latin = height_of(ctx->Font);
        *height = static_cast<u16>(cjk ? std::max(latin, height_of(ctx->Font_CJK)) : latin);
    }
    return cjk;
}

i32 DFB_String_Size(const char* text, u16* width, u16* height) {
    return DFB_String_Size2(current_ctx, text, width, height);
}

i32 width_of(const T_TextCtx& ctx, const char* text) {
    u16 width;
    DFB_String_Size2(&ctx, text, &width, nullptr);
    return width;
}

u16 SGR_StrWidth(const char* text) { return static_cast<u16>(width_of(*current_ctx, text)); }

// ---- Drawing

void DFB_PutStr(const T_TextCtx* ctx, u16 x, u16 y, u8 mixed, const char* text, i16 length) {
    if (ctx == nullptr) ctx = &dflt_ctx;
    IDirectFBSurface* to = surface_of(ctx);
    if (to == nullptr) return;
    if (mixed) {
        walk_Runs(to, ctx, text, x, y, nullptr);
    } else {
        // DSTF_TOPLEFT takes y as the top of the text, so no ascender is added here as draw_Run
        // does.
        to->SetFont(to, ctx->Font);
        to->DrawString(to, text, length, x, y + ctx->Y_Offset, DSTF_TOPLEFT);
    }
}

// Shows the result whatever _flip says, also within a DisplayFrame.
void SGR_Clear() {
    if (primary == nullptr) return;
    for (i32 i = 0; i < DFB_Nb_Buttons; i++) dfb_button_show(&but[i], 0);
    if (bgnd == nullptr) {
        int width, height;
        primary->GetSize(primary, &width, &height);
        set_Color(primary, Theme.Color[0]);
        primary->FillRectangle(primary, 0, 0, width, height);
    } else {
        set_Blending(primary, bgnd);
        primary->Blit(primary, bgnd, nullptr, 0, 0);
    }
    primary->Flip(primary, nullptr, DSFLIP_WAITFORSYNC);
}

void SGR_Fill2(T_TextCtx* ctx, u16 x1, u16 y1, u16 x2, u16 y2, u8 mode) {
    IDirectFBSurface* to = surface_of(ctx);
    if (to == nullptr) return;
    // Both corners belong to the box: x1 = 10 and x2 = 19 make a width of 10.
    const i32 width = x2 - x1 + 1, height = y2 - y1 + 1;
    // The piece of the picture comes from the same coordinates that it goes to, so it joins its
    // surroundings without a seam.
    if (mode == 0 && bgnd != nullptr && ctx->Back_Mode == 1) {
        blit(to, bgnd, x1, y1, width, height, x1, y1);
    } else if (width > 0 && height > 0) {
        set_Color(to, mode == 0 ? ctx->Color_Back : mode == 8 ? GREY : ctx->Color_Text);
        to->FillRectangle(to, x1, y1, width, height);
    }
    if (_flip) flip_Region(to, x1, y1, x2, y2, DSFLIP_WAITFORSYNC);
}
void SGR_Fill(u16 x1, u16 y1, u16 x2, u16 y2, u8 mode) { SGR_Fill2(current_ctx, x1, y1, x2, y2, mode); }

void SGR_PutStr2(T_TextCtx* ctx, u16 x, u16 y, const char* text, u8 mode) {
    IDirectFBSurface* to = surface_of(ctx);
    if (to == nullptr) return;
    u16 width, height;
    // Measured before anything is painted, because the box needs the size. The result also decides
    // whether DFB_PutStr draws by runs.
    const i32 mixed = DFB_String_Size2(ctx, text, &width, &height);
    // Inverse and grey text need their solid box; only normal text lets the picture show through.
    if (mode != 0 && mode != 9 && ctx->Back_Mode == 1 && bgnd != nullptr) {
        blit(to, bgnd, x, y, width + 2, height, x, y);
    } else {
        set_Color(to, mode == 0 ? ctx->Color_Text : mode == 9 ? GREY : ctx->Color_Back);
        to->FillRectangle(to, x, y, width + 1, height);
    }
    // Inverse text swaps the two colours: the box above has the text colour, the letters get the
    // background colour.
    set_Color(to, mode == 0 ? ctx->Color_Back : ctx->Color_Text);
    DFB_PutStr(ctx, x, y, static_cast<u8>(mixed), text, -1);
    // Reaches at least as far as the wider of the two boxes, the one copied from the picture with
    // width + 2.
    if (_flip) flip_Region(to, x, y, x + width + 2, y + height, DSFLIP_WAITFORSYNC);
}
void SGR_PutStr(u16 x, u16 y, const char* text, u8 mode) { SGR_PutStr2(current_ctx, x, y, text, mode); }

void SGR_Line(u16 x1, u16 y1, u16 x2, u16 y2, u8 slot) {
    if (primary == nullptr) return;
    // The mask keeps the index within 0 to 7.
    set_Color(primary, Theme.Color[slot & 7]);
    primary->DrawLine(primary, x1, y1, x2, y2);
    // A line may be given from either end, but a region needs its upper left corner first.
    if (_flip)
        flip_Region(primary, std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2),
                    DSFLIP_WAITFORSYNC);
}
void SGR_HLine(u16 x1, u16 x2, u16 y, u8 slot) { SGR_Line(x1, y, x2, y, slot); }

// Frames don't nest: the end of an inner DisplayFrame sets _flip again, and what the outer one
// draws after that is shown piece by piece.
void DFB_Enable_Flip_Mode(u8 on) {
    _flip = on != 0;
    if (on) flip_All(primary);
}

// ---- The panel itself

i32 SGR_Lamp(u8 on) {
    run_Program({"/bin/gpio", "BACKLIGHT", on ? "ON" : "OFF"});
    return 1;
}

// The contrast voltage is a pulse of period 1000; its clock runs while bits 0 and 1 of the last register are
// set.
void SGR_Contrast(i32 level) {
    // Must come before the duty cycle is computed: a level above 100 would make it negative, and
    // the mask would turn that into a large value.
    level = std::clamp(level, 0, 100);
    u32 regs[4]; // control, duty cycle, period, clock enable
    // Read first because the clock register is only added to below and its other bits must
    // survive. When reading fails, nothing is written.
    if (platform_Contrast_Read(regs) != 0) return;
    regs[0] = 0;
    // The duty cycle falls as the level rises: 0 gives 1000, the whole period, 30 gives 700 and
    // 100 gives 0. All of these fit into the 10 bits of the mask.
    regs[1] = static_cast<u32>(1000 - 10 * level) & 0x3FF;
    regs[2] = 1000;
    regs[3] |= 3;
    platform_Contrast_Write(regs);
}
