/*
 * Fills the record Theme, first with fixed defaults and then from the lines of a theme file, and
 * turns it into text contexts, button settings and the background picture. Each line is offered to
 * all readers in turn; a reader changes something only when the key is its own and enough values
 * follow. Call init_Theme_Values before reading a file, as it overwrites most of what a file has
 * set. Theme.Color reaches the contexts only through init_Theme_Ctx, while -FONT and -COLORS lines
 * write to them directly. The DFB_Set functions then move or recolour current_ctx.
 */
#include "gui/DFB_Theme.h"
#include "Files.h"
#include "Log.h"
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include <cstdio>
#include <cstring>

// Indexed by the slot numbers in read_Colors and in the table of init_Theme_Ctx, so the order must
// match both.
static constexpr T_Rgb DFB_ColorInit[8] = {{0, 0, 0},     {255, 255, 255}, {255, 255, 255}, {0, 255, 0},
                                           {0, 255, 255}, {255, 255, 0},   {255, 0, 0},     {0, 0, 0}};
static constexpr T_Rgb BLACK = {}, WHITE = {255, 255, 255};

// Builds a fresh record in t and assigns it at the end, so whatever is neither set nor copied
// below falls back to the initial values of T_Theme.
void init_Theme_Values() {
    // These have no defaults and keep the values of an earlier file: picture path, buttons, one glow colour.
    T_Theme t;
    std::memcpy(t.BG_Image, Theme.BG_Image, sizeof t.BG_Image);
    t.SubIcons.Color_Glow = Theme.SubIcons.Color_Glow;
    for (i32 i = 0; i < 6; i++) {
        static constexpr u16 IMG[3][4] = {{600, 366, 60, 180}, {604, 668, 30, 123}, {640, 668, 30, 123}};
        const u16* img = IMG[i / 2];
        // The copy keeps place, key, text and colours. The four picture fields are then reset from
        // a row that two neighbours share: i = 2 and i = 3 both use row 1.
        t.Buttons[i] = Theme.Buttons[i];
        t.Buttons[i].Img_X = img[0];
        t.Buttons[i].Img_Y = img[1];
        t.Buttons[i].Img_W = img[2];
        t.Buttons[i].Img_H = img[3];
    }
    std::copy(DFB_ColorInit, DFB_ColorInit + 8, t.Color);
    t.ScreenFrame = 1;
    t.PromptPath = 1;
    // The text rows stack without overlap: the prompt starts at 26 and is 22 high, so the comment
    // starts at 48 and the alarm at 70. The 18 menu lines of 24 pixels run from 96 to 528, just
    // above the functions at 532.
    t.Header = {0, 0, 800, 22};
    t.Prompt = {0, 26, 650, 22};
    t.Comment = {0, 48, 650, 22};
    t.Alarm = {0, 70, 650, 22};
    const T_ThemeImg icon = {0, 0, 180, 60, 0, 0};
    t.Functions = {12, 2, {80, 532, 120, 34}, icon, {192, 220, 24, 20, 23}};
    t.Menu = {18, 8, {20, 96, 720, 24}};
    t.MainIcons.X = 10;
    t.SubIcons.X = 90;
    t.MainIcons.Y = t.SubIcons.Y = 130;
    t.MainIcons.Nb = 6;
    t.SubIcons.Nb = 9;
    t.MainIcons.Step = t.SubIcons.Step = 80;
    t.MainIcons.Img = t.SubIcons.Img = icon;
    t.Window = {174, 265, 375, 447, 8, 15, {}};
    t.WindowAlarm = {176, 265, 450, 523, 8, 15, {255, 255, 255}};
    t.StopImg = {721, 132, 516, 684, 80, 108};
    t.Kbd.Alpha = 255;
    t.Kbd.Text = WHITE;
    t.WarningTxt = {250, 250, 0};
    t.Param = {30, 20, 20, 350, {255, 255, 255}, {255, 255, 255}, {}};
    t.MachineName = {3, 1, 88, 1, {}};
    t.UserName = {3, 29, {0, 0, 230}};
    Theme = t;
}

// ---- Reading a theme file

static T_Rgb rgb(const u16* v) {
    // Only the low 8 bits count: 255 stays 255, but 256 becomes 0.
    return {static_cast<u8>(v[0]), static_cast<u8>(v[1]), static_cast<u8>(v[2])};
}
// The file gives width before height and the record takes height first, so the default icon {0, 0,
// 180, 60, 0, 0} is written as 0 0 60 180 0 0.
static T_ThemeImg img(const u16* v) { return {v[0], v[1], v[3], v[2], v[4], v[5]}; } // x y w h dx dy

// Lines with colours and the background picture may have any number of blanks between key and value, also none ...
static const char* after_Equals(const char* line, const char* key) {
    if (!begins_with(line, key)) return nullptr;
    line += std::strlen(key);
    line += std::strspn(line, " \t\r\n\v\f");
    // Wanting the '=' right after the blanks keeps apart keys that begin alike: for BACK, the line
    // "BACK_ALARM = 1,2,3" stops at '_' and gives null.
    return *line == '=' ? line + 1 : nullptr;
}

// ... all others must begin exactly with "KEYKIND = ". Returns the text behind it, null for a line with another key.
static const char* value_of(const char* line, const char* key, const char* kind) {
    // Must hold the longest key with its kind, such as "COMMENT-COLORS = " with 17 characters; a
    // longer prefix would be cut and then match too much.
    char prefix[30];
    std::snprintf(prefix, sizeof prefix, "%s%s = ", key, kind);
    return begins_with(line, prefix) ? line + std::strlen(prefix) : nullptr;
}

// Reads the numbers of a line by a pattern whose text must match exactly. Returns how many were read.
template <class T> static i32 scan(const char* line, const char* pattern, T (&v)[13]) {
    // sscanf takes a blank in a pattern as any number of blanks, even none, so the text before the
    // first number is compared separately. A pattern that starts with % has no such text.
    const std::size_t prefix = std::strcspn(pattern, "%");
    if (std::strncmp(line, pattern, prefix) != 0) return 0;
    // The conversions must suit T: %hu for u16, %i for int. Elements beyond the returned count
    // stay unset, and the result is negative when the line ends before the first number, so
    // callers test it before they use v.
    return std::sscanf(line + prefix, pattern + prefix, &v[0], &v[1], &v[2], &v[3], &v[4], &v[5], &v[6],
                       &v[7], &v[8], &v[9], &v[10], &v[11], &v[12]);
}

static void read_color(const char* line, const char* key, i32 slot) {
    const char* value = after_Equals(line, key);
    int r, g, b;
    // %i reads a leading 0 as octal and 0x as hexadecimal, so 010 means 8 here but 10 in lines
    // read with %hu.
    if (value != nullptr && std::sscanf(value, " %i,%i,%i", &r, &g, &b) == 3)
        Theme.Color[slot] = {static_cast<u8>(r), static_cast<u8>(g), static_cast<u8>(b)};
}

static void read_bg_image(const char* line, const char* key) {
    const char* value = after_Equals(line, key);
    char path[sizeof Theme.BG_Image];
    // %s ends at the first blank, so a path can't contain one. The local buffer keeps the old path
    // when no value follows.
    if (value != nullptr && std::sscanf(value, " %199s", path) == 1)
        std::memcpy(Theme.BG_Image, path, sizeof path);
}

static void load_Font(const char* value, IDirectFBFont** font, T_TextCtx* ctx) {
    char name[100], path[200];
    u16 height, advance = 0;
    int offset = 0;
    // Name and height are required. Without the other two the font gets no fixed width and its
    // text no vertical shift.
    if (std::sscanf(value, "%99s %hu %hu %i", name, &height, &advance, &offset) < 2) return;
    std::snprintf(path, sizeof path, "%s/%s", "/home/user/save/config//fonts", name);
    IDirectFBFont* created = create_Font(path, height, advance);
    if (created == nullptr) return; // the context keeps its font
    // The old font is released only once its successor exists. The global pointer and the context
    // share one reference, so they have to change together.
    if (*font != nullptr) (*font)->Release(*font);
    *font = ctx->Font = created;
    ctx->Y_Offset = offset;
}

static i32 read_font(const char* line, const char* key, IDirectFBFont** font, T_TextCtx* ctx) {
    if (const char* value = value_of(line, key, "-FONT")) {
        if (dfb != nullptr) load_Font(value, font, ctx); // else the file is read again later
    } else if ((value = value_of(line, key, "-COLORS"))) {
        u16 v[13];
        const i32 nb = scan(value, "%hu,%hu,%hu %hu,%hu,%hu %hu", v);
        if (nb < 3) return 0;
        if (nb < 7) { // no background colour: the complement of the text's, and the background picture erases
            // A text colour of 250,250,0 gives the background 5,5,255. Lines with 4 to 6 numbers
            // take this way too, so a background counts only when all seven are there.
            for (i32 i = 0; i < 3; i++) v[3 + i] = static_cast<u16>(255 - v[i]);
            v[6] = 1;
        }
        // The defaults change as well, otherwise the next selection of the context would bring
        // back the old colours.
        ctx->Color_Text = ctx->Dflt_Text = rgb(v);
        ctx->Color_Back = ctx->Dflt_Back = rgb(v + 3);
        if (v[6] == 1) ctx->Back_Mode = ctx->Dflt_Mode = 1;
    }
    return 0;
}

static void read_Colors(const char* line) {
    static const struct {
        const char* Key;
        i32 Slot;
    } COLORS[] = {{"BACK", 0},   {"TEXT", 1},   {"TEXT_ALARM", 2}, {"BACK_ALARM", 6},
                  {"PROMPT", 3}, {"HEADER", 4}, {"FUNCTION", 5},   {"BACK_FN", 7}};
    for (const auto& c : COLORS) read_color(line, c.Key, c.Slot);
    u16 v[13];
    if (scan(line, "WARNING-TXT = %hu,%hu,%hu", v) == 3) Theme.WarningTxt = rgb(v);
}

static void read_Zones(const char* line) {
    // These pointers stay valid across init_Theme_Values, which assigns into the same Theme
    // object.
    static const struct {
        const char* Pattern;
        T_ThemeZone* Zone;
    } ZONES[] = {{"HEADER_POS = %hu %hu %hu %hu", &Theme.Header},
                 {"PROMPT_POS = %hu %hu %hu %hu", &Theme.Prompt},
                 {"COMMENT_POS = %hu %hu %hu %hu", &Theme.Comment},
                 {"ALARM_POS = %hu %hu %hu %hu", &Theme.Alarm},
                 {"FUNCTIONS_POS = %hu %hu %hu %hu", &Theme.Functions.Pos}};
    u16 v[13];
    for (const auto& z : ZONES)
        if (scan(line, z.Pattern, v) == 4) *z.Zone = {v[0], v[1], v[2], v[3]};
    if (scan(line, "MENU_POS = %hu %hu %hu %hu", v) == 4) Theme.Menu.Pos = {v[0], v[1], v[2], v[3]};
    if (const i32 nb = scan(line, "DATE_POS = %hu %hu %hu %hu %hu", v); nb >= 3) {
        // With three or four numbers the last two are taken as 0. The first number goes to the end
        // of the record: "1 600 2" becomes {600, 2, 0, 0, 1}.
        if (nb < 5) v[3] = v[4] = 0;
        Theme.Date = {v[1], v[2], v[3], v[4], v[0]};
    }
    int n[13];
    if (scan(line, "MENU_LINES = %i %i", n) == 2) {
        Theme.Menu.Lines = static_cast<u32>(n[0]);
        Theme.Menu.Lines2 = static_cast<u32>(n[1]);
    }
    if (scan(line, "FUNCTIONS_NB = %i %i", n) == 2) {
        Theme.Functions.Nb = static_cast<u32>(n[0]);
        Theme.Functions.Lines = static_cast<u32>(n[1]);
    }
}

static void read_Icons(const char* line, const char* name, T_ThemeIcons* icons) {
    // Zeroed because the 13th number of a -COL line is optional: with only 12, Flags becomes 0.
    u16 v[13] = {};
    if (const char* value = value_of(line, name, "")) {
        if (scan(value, "%hu %hu %hu %hu", v) != 4) return;
        icons->X = v[0];
        icons->Y = v[1];
        icons->Nb = v[2];
        icons->Step = v[3];
    } else if ((value = value_of(line, name, "-IMG"))) {
        if (scan(value, "%hu %hu %hu %hu %hu %hu", v) == 6) icons->Img = img(v);
    } else if ((value = value_of(line, name, "-COL"))) {
        if (scan(value, "%hu,%hu,%hu %hu,%hu,%hu %hu,%hu,%hu %hu,%hu,%hu %hu", v) < 12) return;
        icons->Color_Active = rgb(v);
        icons->Color_Normal = rgb(v + 3);
        icons->Color_Disabled = rgb(v + 6);
        icons->Color_Glow = rgb(v + 9);
        icons->Flags = v[12];
    }
}

static void read_Pictures(const char* line) {
    read_bg_image(line, "BG_IMAGE");
    read_Icons(line, "ICONS-MAIN", &Theme.MainIcons);
    read_Icons(line, "ICONS-SUB", &Theme.SubIcons);
    u16 v[13];
    if (scan(line, "ICONS-MAIN-TXT = %hu %hu", v) == 2) {
        Theme.MainIcons.Text_X = v[0];
        Theme.MainIcons.Text_Y = v[1];
    }
    if (const i32 nb = scan(line, "ICONS-SUB-TXT = %hu %hu %hu %hu", v); nb >= 2) {
        // Two numbers serve both places, four set them apart: "10 20" puts 10, 20 into both, "10
        // 20 30 40" puts 30, 40 into Text_X and Text_Y.
        const u16* other_menus = nb == 4 ? v + 2 : v;
        Theme.SubIcons.Text1_X = v[0];
        Theme.SubIcons.Text1_Y = v[1];
        Theme.SubIcons.Text_X = other_menus[0];
        Theme.SubIcons.Text_Y = other_menus[1];
    }
    if (scan(line, "FUNCTIONS-IMG = %hu %hu %hu %hu %hu %hu", v) == 6) Theme.Functions.Img = img(v);
    // The third and fourth number change places as in img: "192 220 20 24 23" gives the default.
    if (scan(line, "FUNCTIONS-ICON = %hu %hu %hu %hu %hu", v) == 5)
        Theme.Functions.Icon = {v[0], v[1], v[3], v[2], v[4]};
}

static void read_Button(const char* line) {
    // Buttons count from 1 in the file and from 0 in the record. Other numbers give null, and the
    // line is dropped.
    const auto entry = [](int n) { return n >= 1 && n <= 6 ? &Theme.Buttons[n - 1] : nullptr; };
    int n, x, y, key, w, h;
    // The text starts empty because it may be missing; five values are enough. The name is read
    // only to get past it.
    char name[30], text[20] = "";
    // A failed match may already have written some of these variables, but the second pattern
    // reads them all again before they are used. Its begins_with insists on a blank after BUTTON,
    // which sscanf alone would not.
    if (std::sscanf(line, "BUTTON-IMG %i = %i,%i,%i,%i", &n, &x, &y, &w, &h) == 5) {
        T_ThemeButton* b = entry(n);
        if (b == nullptr) return;
        b->Img_X = static_cast<u16>(x);
        b->Img_Y = static_cast<u16>(y);
        b->Img_W = static_cast<u16>(w);
        b->Img_H = static_cast<u16>(h);
    } else if (begins_with(line, "BUTTON ") &&
               std::sscanf(line, "BUTTON %i = %i,%i,%i %29s %19s", &n, &x, &y, &key, name, text) >= 5) {
        T_ThemeButton* b = entry(n);
        if (b == nullptr) return;
        b->X = static_cast<u16>(x);
        b->Y = static_cast<u16>(y);
        b->Key = static_cast<u16>(key);
        // Two quotes in the file stand for an empty text, since %s can't read an empty word.
        std::snprintf(b->Text, sizeof b->Text, "%s", std::strcmp(text, "\"\"") == 0 ? "" : text);
        b->Color_Back = b->Color_Text = BLACK;
    }
}

static void read_Fonts(const char* line) {
    // Holds the addresses of the font pointers, so that load_Font can replace the fonts
    // themselves.
    static const struct {
        const char* Key;
        IDirectFBFont** Font;
        T_TextCtx* Ctx;
    } CONTEXTS[] = {{"DEFAULT", &dflt_font, &dflt_ctx},
                    {"DATE", &date_font, &date_ctx},
                    {"HEADER", &hdr_font, &hdr_ctx},
                    {"ICONS", &but_font, &but_ctx},
                    {"ALARM", &alarm_font, &alarm_ctx},
                    {"COMMENT", &comment_font, &comment_ctx},
                    {"PROMPT", &prompt_font, &prompt_ctx},
                    {"S", &S_font, &S_ctx},
                    {"M", &M_font, &M_ctx},
                    {"L", &L_font, &L_ctx},
                    {"XL", &XL_font, &XL_ctx}};
    for (const auto& c : CONTEXTS) read_font(line, c.Key, c.Font, c.Ctx);
}

static void read_Dialogs(const char* line) {
    static const struct {
        const char* Pattern;
        T_ThemeWindow* Window;
    } WINDOWS[] = {{"WINDOW-THEME =%i,%i %i,%i %i %i", &Theme.Window},
                   {"WINDOW-ALARM =%i,%i %i,%i %i %i", &Theme.WindowAlarm}};
    int n[13];
    // The second and third number change places: "174,375 265,447 8 15" gives the default {174,
    // 265, 375, 447, 8, 15}. The colour isn't in the file and is carried over.
    for (const auto& w : WINDOWS)
        if (scan(line, w.Pattern, n) == 6) *w.Window = {n[0], n[2], n[1], n[3], n[4], n[5], w.Window->Color};

    u16 v[13];
    // The fourth number is moved by 2. The sum is an int, so it needs the cast: braces don't allow
    // narrowing.
    if (scan(line, "STOP-TEXT =%hu,%hu,%hu %hu,%hu", v) == 5)
        Theme.StopText = {rgb(v), static_cast<u16>(v[3] + 2), v[4]};
    // Here the first number is moved by 2: 719 in the file gives the default 721.
    if (scan(line, "STOP-IMG =%hu,%hu %hu,%hu %hu %hu", v) == 6)
        Theme.StopImg = {static_cast<u16>(v[0] + 2), v[1], v[2], v[3], v[4], v[5]};
    if (scan(line, "KBD-BACK = %hu,%hu,%hu %hu", v) == 4) {
        Theme.Kbd.Back = rgb(v);
        Theme.Kbd.Alpha = v[3];
    }
    if (scan(line, "KBD-TEXT = %hu,%hu,%hu %hu,%hu", v) == 5) {
        Theme.Kbd.Text = rgb(v);
        Theme.Kbd.Text_X = v[3];
        Theme.Kbd.Text_Y = v[4];
    }
    if (scan(line, "PARAM-COL = %hu,%hu,%hu %hu,%hu,%hu %hu,%hu,%hu", v) == 9) {
        Theme.Param.Color_Label = rgb(v);
        Theme.Param.Color_Text = rgb(v + 3);
        Theme.Param.Color_Back = rgb(v + 6);
    }
    if (scan(line, "PARAM-LAYOUT = %hu %hu %hu %hu", v) == 4) {
        Theme.Param.MaxWidth = v[0];
        Theme.Param.Text_X = v[1];
        Theme.Param.LineHeight = v[2];
        Theme.Param.Gap = v[3];
    }
}

static void read_Names(const char* line) {
    u16 v[13];
    // Width and Align change only when all seven numbers are there, so "3,1 0,0,0" keeps the
    // defaults 88 and 1.
    if (const i32 nb = scan(line, "MACHINE-NAME = %hu,%hu %hu,%hu,%hu %hu %hu", v); nb >= 5) {
        auto& name = Theme.MachineName;
        name = {v[0], v[1], nb == 7 ? v[5] : name.Width, nb == 7 ? v[6] : name.Align, rgb(v + 2)};
    }
    if (scan(line, "USER-NAME = %hu,%hu %hu,%hu,%hu", v) == 5) Theme.UserName = {v[0], v[1], rgb(v + 2)};
}

// Lines that no reader knows are ignored. When a key occurs twice the later line wins, since each
// match overwrites the one before.
void init_DFB_Theme_From_File(const char* path) {
    std::FILE* file = std::fopen(path, "r");
    if (file == nullptr) return;
    DisplayLock lock(mutex_Display); // other threads draw with the fonts that are replaced here
    for (char line[100]; std::fgets(line, sizeof line, file) != nullptr;)
        for (const auto read :
             {read_Colors, read_Zones, read_Pictures, read_Button, read_Fonts, read_Dialogs, read_Names})
            read(line);
    std::fclose(file);
}

// ---- Theme values for other modules

static i32 copy_Zone(const T_ThemeZone& from, T_ZonePos* to) {
    to->X = from.X;
    to->Y = from.Y;
    to->Width = from.Width;
    to->Height = from.Height;
    return 0;
}
i32 init_DFB_Theme_Header(T_ZonePos* zone) { return copy_Zone(Theme.Header, zone); }
i32 init_DFB_Theme_Prompt(T_ZonePos* zone) { return copy_Zone(Theme.Prompt, zone); }
i32 init_DFB_Theme_Comment(T_ZonePos* zone) { return copy_Zone(Theme.Comment, zone); }
i32 init_DFB_Theme_Alarm(T_ZonePos* zone) { return copy_Zone(Theme.Alarm, zone); }
i32 init_DFB_Theme_FN_Pos(T_ZonePos* zone) { return copy_Zone(Theme.Functions.Pos, zone); }
i32 init_DFB_Theme_Menu(T_ZonePos* zone) {
    // The record holds the height of one line, so the zone is 24 high by default and doesn't span
    // all 18 lines.
    const auto& m = Theme.Menu.Pos;
    return copy_Zone({m.X, m.Y, m.Width, m.LineHeight}, zone);
}
i32 init_DFB_Theme_Functions(u32* nb, u32* lines) {
    *nb = Theme.Functions.Nb;
    *lines = Theme.Functions.Lines;
    return 0;
}
i32 init_DFB_Theme_Menu_Lines(u16* lines, u16* mid_line) {
    *lines = static_cast<u16>(Theme.Menu.Lines);
    *mid_line = static_cast<u16>(Theme.Menu.Lines2);
    return 0;
}

// Copies the theme's values into the live buttons, so it has to run after the file is read, and
// again after each later change.
i32 init_DFB_Theme_Buttons() {
    for (i32 i = 0; i < 6; i++) {
        const T_ThemeButton& b = Theme.Buttons[i];
        dfb_button_set_imgpack(&but[i], b.Img_X, b.Img_Y, b.Img_W, b.Img_H);
        dfb_button_set_position(&but[i], b.X, b.Y);
        dfb_button_set_text(&but[i], b.Text);
        dfb_button_set_key(&but[i], b.Key);
        dfb_button_set_color(&but[i], b.Color_Back, b.Color_Text);
    }
    DFB_Nb_Buttons = 6;
    return 0;
}

// ---- Text contexts

void init_Theme_Ctx() {
    // The table is built once, at the first call. It therefore holds addresses of the font
    // pointers, so that a later call finds fonts loaded since then.
    static const struct {
        T_TextCtx* Ctx;
        IDirectFBFont **Latin, **CJK;
        i32 Text, Back; // slots of Theme.Color
    } TABLE[] = {{&dflt_ctx, &dflt_font, &chinese, 1, 0},
                 {&date_ctx, &date_font, &chinese, 1, 0},
                 {&hdr_ctx, &hdr_font, &chinese, 1, 0},
                 {&but_ctx, &but_font, &but_chi, 1, 0},
                 {&alarm_ctx, &alarm_font, &chinese, 6, 2},
                 {&prompt_ctx, &prompt_font, &chinese, 3, 0},
                 {&comment_ctx, &comment_font, &chinese, 1, 0},
                 {&S_ctx, &S_font, &S_chi, 1, 0},
                 {&M_ctx, &M_font, &M_chi, 1, 0},
                 {&L_ctx, &L_font, &L_chi, 1, 0},
                 {&XL_ctx, &XL_font, &XL_chi, 1, 0}};
    for (const auto& row : TABLE) {
        // Starting from a fresh context drops Origin, Back_Surface and whatever -COLORS lines and
        // font offsets had set, so a file's lines for contexts must be read after this.
        // Theme.Color is copied, so a new BACK or TEXT needs another call.
        T_TextCtx ctx;
        ctx.Surface = primary;
        ctx.Font = *row.Latin;
        ctx.Font_CJK = *row.CJK;
        ctx.Color_Text = ctx.Dflt_Text = Theme.Color[row.Text];
        ctx.Color_Back = ctx.Dflt_Back = Theme.Color[row.Back];
        ctx.Back_Mode = ctx.Dflt_Mode = 1;
        ctx.Y_Offset = -1;
        *row.Ctx = ctx;
    }
}

void DFB_Set_Default_Color() {
    current_ctx->Color_Text = current_ctx->Dflt_Text;
    current_ctx->Color_Back = current_ctx->Dflt_Back;
    current_ctx->Back_Mode = current_ctx->Dflt_Mode;
    // The surface has a drawing colour of its own, so both must be set. While there is no surface
    // yet, only the context changes.
    if (IDirectFBSurface* s = surface_of(current_ctx)) set_Color(s, current_ctx->Color_Text);
}
// Dflt_Text stays as it is, which lets the next selection undo this.
void DFB_Set_Text_Color(u8 r, u8 g, u8 b) {
    current_ctx->Color_Text = {r, g, b};
    if (IDirectFBSurface* s = surface_of(current_ctx)) set_Color(s, current_ctx->Color_Text);
}
void DFB_Set_BG_Color(u8 r, u8 g, u8 b, u8 mode) {
    current_ctx->Color_Back = {r, g, b};
    current_ctx->Back_Mode = mode;
}

// The pointer moves first because DFB_Set_Default_Color works on current_ctx. Selecting a context
// again thus ends its temporary colours.
static void select(T_TextCtx* ctx) {
    current_ctx = ctx;
    DFB_Set_Default_Color();
}
void DFB_Set_Default_Context() { select(&dflt_ctx); }
void DFB_Set_Date_Context() { select(&date_ctx); }
void DFB_Set_Header_Context() { select(&hdr_ctx); }
void DFB_Set_Alarm_Context() { select(&alarm_ctx); }
void DFB_Set_Prompt_Context() { select(&prompt_ctx); }
void DFB_Set_Comment_Context() { select(&comment_ctx); }
void DFB_Set_S_Context() { select(&S_ctx); }
void DFB_Set_M_Context() { select(&M_ctx); }
void DFB_Set_L_Context() { select(&L_ctx); }
void DFB_Set_XL_Context() { select(&XL_ctx); }
void DFB_Set_Warning_L_Context() {
    select(&L_ctx);
    // Set after select, which would overwrite it. Dflt_Text is left alone, so DFB_Set_L_Context
    // ends the warning colour.
    L_ctx.Color_Text = Theme.WarningTxt;
}
void DFB_Set_Warning_M_Context() {
    select(&M_ctx);
    M_ctx.Color_Text = Theme.WarningTxt;
}

// Takes the default instead of Color_Text, so a temporary colour of the buttons isn't passed on.
static void DFB_Cpy_Text_Color(const T_TextCtx& from, T_TextCtx* to) { to->Color_Text = from.Dflt_Text; }
void DFB_Cpy_Text_ButtonColor() { DFB_Cpy_Text_Color(but_ctx, current_ctx); }

T_TextCtx* get_dfb_button_ctx() { return &but_ctx; }

// ---- Pictures

// width 0: the whole picture.
i32 DFB_Load_Columns(const char* path, i32 x, i32 width, IDirectFBSurface** surface) {
    DisplayLock lock(mutex_Display); // other threads may draw with the surface that is replaced here
    IDirectFBImageProvider* provider = nullptr;
    if (dfb == nullptr || dfb->CreateImageProvider(dfb, path, &provider) != DFB_OK) {
        LOG_ERROR("Error : picture %s", path);
        return -1;
    }
    DFBSurfaceDescription desc = {};
    DFBResult result = provider->GetSurfaceDescription(provider, &desc);
    // Must be built before desc.width is narrowed. The whole picture is drawn shifted left: with x
    // = 300 and width = 100, columns 300 to 399 land on 0 to 99 of the surface.
    const DFBRectangle picture = {-x, 0, desc.width, desc.height}; // cut off outside of the surface
    if (width > 0) desc.width = width;
    int old_width = 0, old_height = 0;
    if (*surface != nullptr) (*surface)->GetSize(*surface, &old_width, &old_height);
    // A surface of the right size is drawn into again, and pointers to it stay valid. Otherwise
    // target becomes a new one, and *surface keeps the old until the end.
    IDirectFBSurface* target = *surface;
    if (result == DFB_OK && (old_width != desc.width || old_height != desc.height))
        result = dfb->CreateSurface(dfb, &desc, &target);
    if (result == DFB_OK) {
        // The picture may not cover the whole surface: with 1000 columns, x = 950 and width = 100,
        // the right half would keep old pixels.
        target->Clear(target, 0, 0, 0, 0);
        result = provider->RenderTo(provider, target, &picture);
    }
    provider->Release(provider);
    if (result != DFB_OK) {
        LOG_ERROR("Error : picture %s", path);
        // Only a surface created here is released; the caller's own must survive.
        if (target != *surface) target->Release(target);
        return -1;
    }
    // After this, any copy of the old pointer that relied on this reference must be fetched again
    // from *surface.
    if (*surface != nullptr && target != *surface) (*surface)->Release(*surface);
    *surface = target;
    return 0;
}
i32 DFB_Load_Image(const char* path, IDirectFBSurface** surface) {
    return DFB_Load_Columns(path, 0, 0, surface);
}

void DFB_Set_Theme_Background() {
    // Without the file the picture loaded before stays, and no error is logged.
    if (FileExists(Theme.BG_Image)) DFB_Load_Image(Theme.BG_Image, &bgnd);
}
