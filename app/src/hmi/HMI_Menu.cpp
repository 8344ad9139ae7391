/*
 * Runs one page of a menu, as a list of lines or a grid of buttons, and returns the code that
 * ended it. The page lives in the shared `menu_gen`: init_GenericMenu sizes a page, the Menu_set
 * functions fill its lines, counted from 1, and Menu_manage draws it and waits. Each key passes
 * through take_Touch, which turns touches into keys, and then act_On_Key, which moves the cursor
 * or ends the page. Menu_Edit_Line turns the returned code into a line to edit. Inside, lines
 * count from 0, and a place is where a line stands once hidden lines are accounted for.
 */
#include "hmi/HMI_Menu.h"
#include "Clock.h"
#include "gui/Draw.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include <algorithm>
#include <cstring>

static auto& Menu = menu_gen.Menu;
static auto& FnKey = menu_gen.FnKey;

// ---- The object

void init_GenericMenu(T_menu_gen* page, i32 lines, i32 keys) {
    *page = {};
    page->Menu.Nb = lines;
    page->Menu.Text.resize(lines);
    // Lines start out shown, function keys switched off until Menu_Fn_enable.
    page->Menu.Enable.resize(lines, 1);
    page->Menu.Icon_Nb.resize(lines);
    page->FnKey.Nb = keys;
    page->FnKey.Text.resize(keys);
    page->FnKey.Enable.resize(keys);
    page->FnKey.DispMode.resize(keys);
}

void free_GenericMenu(T_menu_gen* page) { *page = {}; }

// ---- Lines

// "%2i) text : value"; a null value leaves the line at the text.
static void set_Line(i32 line, const char* text, const char* value) {
    char* buffer = Menu.Text[line - 1].data();
    utf8_print(buffer, TEXT_SIZE, "%2i) %s", line, text);
    if (value) utf8_append(buffer, TEXT_SIZE, " : %s", value);
}
static void set_Comment(i32 line, i32 comment, i64 value) {
    set_Line(line, comment_Text(comment).c_str(), std::to_string(value).c_str());
}

void Menu_set_Line(i32 line, const char* text) { utf8_copy(Menu.Text[line - 1].data(), text, TEXT_SIZE); }

void Menu_set_Text_Str(i32 line, i32 menu_text, const char* value) {
    set_Line(line, menu_Text(menu_text).c_str(), value);
}
void Menu_set_Text(i32 line, i32 menu_text) { Menu_set_Text_Str(line, menu_text, nullptr); }

void Menu_set_Value_Int(i32 line, i32 comment, i32 value) { set_Comment(line, comment, value); }
void Menu_set_Str_Int(i32 line, const char* text, i32 value) {
    set_Line(line, text, std::to_string(value).c_str());
}
void Menu_set_Str_YesNo(i32 line, const char* text, u8 value) {
    set_Line(line, text, menu_Text(value ? MENU_YES : MENU_NO).c_str());
}

void Menu_enable(i32 line, u8 on) { Menu.Enable[line - 1] = on; }
// Takes the key code or the index from 0: KEY_F1 + 1 and 1 both mean the second key.
void Menu_Fn_enable(u16 key, u8 on) { FnKey.Enable[key >= KEY_F1 ? key - KEY_F1 : key] = on; }
void Menu_set_Image(i32 line, u32 picture) { Menu.Icon_Nb[line - 1] = picture; }
void Menu_set_Title(i32 title, u32 menu_text) {
    if (title == 1 || title == 2) Menu.Title[title - 1] = menu_text;
}
// `offset` moves the text down within its row; zebra 1 gives every second row of the page another
// ground.
void Menu_Effects(u16 offset, u8 zebra) {
    Menu.Offset = offset;
    Menu.Zebra = zebra;
}
void Menu_Graphic(u8 on) { Menu.Graphic = on; }
void Menu_Graphic_Light(u8 on) {
    Menu.Graphic = on;
    Menu.Framed = 0;
}
void Menu_Graph_Mode(u8 mode) { Menu.Graph_Mode = mode; }
void Menu_Graph_Size(u16 columns, u16 width, u16 height, u16 gap_x, u16 gap_y) {
    // The order is fixed: Grid[0] holds the columns, [1] the least width, [2] the height, [3] and
    // [4] the gaps across and down.
    const u16 grid[] = {columns, width, height, gap_x, gap_y};
    std::copy(grid, grid + 5, Menu.Grid);
}

// ---- Grid of buttons

void Show_Title_str(const char* texts, i32 count, i32 size_of_each) {
    while (count > 1 && texts[(count - 1) * size_of_each] == 0) count--;
    if (count <= 0) return;
    constexpr i32 WIDTH = 389, HEIGHT = 55;
    const T_ZonePos& first = Screen.Menu.Pos[0];
    const i32 x = first.X + (first.Width - WIDTH) / 2;
    const i32 top = first.Y + 5;
    i32 y = top + (count > 1 ? 3 : (HEIGHT - 24) / 2 - 2); // one line stands in the middle
    DisplayLock lock(mutex_Display);
    FillWindowThemeTo(primary, WIDTH, HEIGHT, static_cast<u16>(x), static_cast<u16>(top), 3);
    for (i32 i = 0; i < count; i++) {
        const char* text = texts + i * size_of_each;
        if (i == 0) DFB_Set_XL_Context();
        if (primary) set_Color(primary, i == 0 ? T_Rgb{} : dflt_ctx.Color_Text);
        u16 height = 0;
        DFB_String_Size("0", nullptr, &height); // the same height for every script
        DFB_Align_Str_Center(current_ctx, static_cast<u16>(x + WIDTH / 2), static_cast<u16>(y), text);
        y += height;
        DFB_Set_Default_Context();
    }
    if (_flip && primary) flip_Region(primary, x, top, x + WIDTH, top + HEIGHT, DSFLIP_NONE);
}

void Show_Title(const u32* menu_texts, i32 count) {
    constexpr i32 MAX = 8, SIZE = TEXT_SIZE;
    char texts[MAX][SIZE] = {};
    i32 nb = 0;
    // The first 0 ends the list, so without a first title the second isn't shown either.
    for (; nb < std::min(count, MAX) && menu_texts[nb] >= 1; nb++)
        get_TextMenu(static_cast<i32>(menu_texts[nb]), texts[nb]);
    Show_Title_str(texts[0], nb, SIZE);
}

// Where a picture stands in the picture pack; width 0 = there is none.
static T_ThemeImg find_Picture(u32 n) {
    static constexpr u16 COLUMNS[] = {272, 320, 368, 416, 465};
    const auto img = [](u32 x, u32 y, u32 w, u32 h) {
        return T_ThemeImg{
            static_cast<u16>(x), static_cast<u16>(y), static_cast<u16>(h), static_cast<u16>(w), 0, 0};
    };
    if (n >= 1 && n <= 15) {
        static constexpr u32 ROWS[] = {444, 394, 339};
        // Picture 7 gives (7 - 1) % 5 = 1 and (7 - 1) / 5 = 1, so it stands at 320, 394.
        return img(COLUMNS[(n - 1) % 5], ROWS[(n - 1) / 5], 48, 48);
    }
    if (n == ICON_NETWORK_SETUP) return img(368, 495, 48, 48);
    if (n >= ICON_FRENCH && n < ICON_CAMS) // flags
        return img(420 + (n - ICON_FRENCH) % 3 * 47, 548 + (n - ICON_FRENCH) / 3 * 28, 47, 28);
    if (n >= ICON_CAMS && n <= ICON_BLOW) return img(1200, 500 + (n - ICON_CAMS) * 50, 49, 49);
    if (n >= ICON_LOAD_UP && n <= ICON_RELAYS) return img(1250, 550 + (n - ICON_LOAD_UP) * 50, 49, 49);
    if (n == ICON_TRAPS || n == ICON_GUIDE_ADJUST) return img(1300, 550 + (n - ICON_TRAPS) * 50, 49, 49);
    if (n == ICON_USB_NO_DRIVER || n == ICON_USB_NONE)
        return img(COLUMNS[n - ICON_USB_NO_DRIVER], 495, 48, 48);
    if (n == 52) return img(1250, 500, 48, 48);
    if (n == 53) return img(1300, 500, 48, 48);
    if (n == 54) return img(1250, 700, 48, 48);
    if (n >= ICON_FEEDER && n <= ICON_SENSOR) return img(1475, 500 + (n - ICON_FEEDER) * 50, 48, 48);
    return {};
}

// height: of the button that the picture belongs to. Under mutex_Display.
static void Show_Menu_Icon(u32 picture, i32 x, i32 y, i32 height) {
    const T_ThemeImg img = find_Picture(picture);
    if (img.W == 0 || !MultiSurface || !primary) return;
    i32 w = img.W, h = img.H;
    // In a low button these pictures shrink to leave 6 pixels above and below: a height of 48
    // gives 36. Others keep their own size.
    if (picture <= 11 && height < 60) w = h = height - 12;
    ResizeBlit(primary, MultiSurface, img.X, img.Y, img.W, img.H, x + 12, y + (height - h) / 2, w, h, 0);
}

static const char* grid_Text(i32 line) {
    const char* text = Menu.Text[line].data();
    // Cuts off the number put there by set_Line: " 3) Speed" becomes "Speed". A text without a
    // bracket at index 2 is shown whole.
    return Menu.Graph_Mode == 1 && std::strlen(text) >= 5 && text[2] == ')' ? text + 4 : text;
}

static i32 Get_Graphic_Menu_Width() {
    DisplayLock lock(mutex_Display);
    // All elements get the width of the widest shown text, at least Grid[1]. Has_Icons is set on
    // the way and Draw_Graphic_Element reads it, so the grid must be computed before anything is
    // drawn.
    i32 widest = Menu.Grid[1];
    Menu.Has_Icons = 0;
    DFB_Set_L_Context();
    for (i32 i = 0; i < Menu.Nb; i++) {
        if (!Menu.Enable[i]) continue;
        u16 width = 0;
        DFB_String_Size(grid_Text(i), &width, nullptr);
        widest = std::max<i32>(widest, width);
        if (Menu.Icon_Nb[i] != 0) Menu.Has_Icons = 1;
    }
    DFB_Set_Default_Context();
    return widest + 20 + (Menu.Has_Icons ? Menu.Grid[2] : 0);
}

struct T_Grid {
    i32 Width, Height;        // of an element
    i32 X, Y, Step_X, Step_Y; // of the places
    i32 Rows;
};

static T_Grid Get_Graphic_Grid() {
    const i32 columns = std::max<i32>(Menu.Grid[0], 1), h = Menu.Grid[2], gx = Menu.Grid[3],
              gy = Menu.Grid[4];
    Menu.Slots = Menu.Nb;
    if (!Menu.Framed) {
        const i32 shown = static_cast<i32>(std::count(Menu.Enable.begin(), Menu.Enable.end(), 1));
        // Rounded up to whole rows: 7 shown lines in 3 columns give (7 + 2) / 3 * 3 = 9 places.
        Menu.Slots = (shown + columns - 1) / columns * columns;
    }
    const T_ZonePos &first = Screen.Menu.Pos[0], &last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    const i32 top = first.Y + (Menu.Title[0] != 0 ? 60 : 0);
    // Without function keys the grid also takes their zone, which Menu_manage_Generic therefore
    // clears afterwards.
    const i32 bottom = FnKey.Nb != 0 ? last.Y_End : Screen.Functions.Pos[Screen.Functions.Lines - 1].Y_End;
    const i32 zone = first.X_End - first.X, available = bottom - top;
    T_Grid grid{};
    grid.Width = Get_Graphic_Menu_Width();
    grid.Height = h;
    grid.Step_X = grid.Width + gx;
    grid.Step_Y = h + gy;
    grid.Rows = std::max(1, (columns + Menu.Slots - 1) / columns);
    grid.X = first.X + (zone - (grid.Width * columns + (columns - 1) * gx)) / 2;
    grid.Y = columns == 1 ? top + (available - Menu.Slots * grid.Step_Y) / 2 - gy / 2
                          : top + (available - grid.Rows * grid.Step_Y - gy) / 2;
    return grid;
}

// Places are numbered column by column.
static T_ZonePos Get_Graphic_Element_Pos(const T_Grid& grid, i32 place) {
    // With 3 rows, place 4 lies in column 4 / 3 = 1 and row 4 % 3 = 1.
    const i32 x = grid.X + place / grid.Rows * grid.Step_X, y = grid.Y + place % grid.Rows * grid.Step_Y;
    // A grid larger than its zone can give negative starts, which would wrap round in u16.
    return {static_cast<u16>(std::max(x, 0)),     static_cast<u16>(std::max(y, 0)),
            static_cast<u16>(x + grid.Width - 1), static_cast<u16>(y + grid.Height - 1),
            static_cast<u16>(grid.Width),         static_cast<u16>(grid.Height)};
}

static void Draw_Graphic_Element(const T_ZonePos& pos, i32 line) {
    FillWindowThemeTo(primary, pos.Width, pos.Height, pos.X, pos.Y, 2);
    DFB_Set_L_Context();
    if (primary) set_Color(primary, {0, 0, 0});
    u16 height = 0;
    const char* text = grid_Text(line);
    DFB_String_Size(text, nullptr, &height);
    DFB_PutStr(current_ctx, static_cast<u16>(pos.X + (Menu.Has_Icons ? pos.Height + 5 : 10)),
               static_cast<u16>(pos.Y + (pos.Height - height) / 2 - 1), 1, text, -1);
    DFB_Set_Default_Context();
    if (Menu.Icon_Nb[line] != 0) Show_Menu_Icon(Menu.Icon_Nb[line], pos.X, pos.Y, pos.Height);
}

static void Show_Graphic_Menu() {
    DisplayFrame frame;
    const T_Grid grid = Get_Graphic_Grid();
    i32 place = 0;
    for (i32 i = 0; i < Menu.Nb; i++) {
        const T_ZonePos pos = Get_Graphic_Element_Pos(grid, place);
        // A hidden line erases its place. Without Framed the place isn't used up, and the next
        // shown line is drawn over it.
        if (Menu.Enable[i])
            Draw_Graphic_Element(pos, i);
        else if (place < Menu.Slots)
            SGR_Fill(pos.X, pos.Y, pos.X_End, pos.Y_End, 0);
        if (Menu.Enable[i] || Menu.Framed) place++;
    }
    Show_Title(Menu.Title, 2);
}

// Erases the zone of the function keys, which a grid without such keys also uses.
static void clear_Below_Menu() {
    const T_ZonePos& last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    DisplayLock lock(mutex_Display);
    SGR_Fill(last.X, last.Y_End + 1, last.X_End, Screen.Functions.Pos[Screen.Functions.Lines - 1].Y_End, 0);
}

static i32 get_graphic_lines() { // the touched line of the grid, -1 none
    u16 x, y;
    if (!get_TouchPos(&x, &y)) return -1;
    // Must count places exactly as Show_Graphic_Menu does, or a touch would reach another line
    // than the one drawn there.
    const T_Grid grid = Get_Graphic_Grid();
    for (i32 i = 0, place = 0; i < Menu.Nb; i++) {
        const T_ZonePos pos = Get_Graphic_Element_Pos(grid, place);
        if (Menu.Enable[i] && x >= pos.X && x <= pos.X_End && y >= pos.Y && y <= pos.Y_End) return i;
        if (Menu.Enable[i] || Menu.Framed) place++;
    }
    return -1;
}

// ---- List

static bool is_Shown(i32 line) { return line >= 0 && line < Menu.Nb && Menu.Enable[line]; }

// The next shown line from `line` on, in steps of 1 or -1; beyond the list when there is none.
static i32 seek_Shown(i32 line, i32 step) {
    while (line >= 0 && line < Menu.Nb && !Menu.Enable[line]) line += step;
    return line;
}
static i32 first_Shown() { return seek_Shown(0, 1); }
static i32 last_Shown() { return seek_Shown(Menu.Nb - 1, -1); }

// A hidden line keeps its place on the page, so that the others don't move. Exception: a list of several pages whose
// shown lines fit on one page is "folded" into that page.
static i32 shown_Before(i32 line) {
    return line - static_cast<i32>(std::count(Menu.Enable.begin(), Menu.Enable.begin() + line, 0));
}
// With 10 rows to a page, 15 lines of which 6 are hidden are folded, as 9 fit; with 4 hidden, 11
// don't, and the gaps stay.
static bool is_Folded() { return Menu.Nb > Screen.Menu.Lines && shown_Before(Menu.Nb) <= Screen.Menu.Lines; }
static i32 place_Of(i32 line) { return is_Folded() ? shown_Before(line) : line; }
static i32 line_At(i32 place) { // -1 none
    i32 line = place;
    // The reverse of place_Of: walks from the first shown line to the one at this place, and a
    // walk past the end gives -1. Unfolded, the line can be a hidden one, and draw_Slot leaves its
    // row empty.
    if (is_Folded())
        for (line = first_Shown(); place > 0; place--) line = seek_Shown(line + 1, 1);
    return line < Menu.Nb ? line : -1;
}

// Draws a row of the page with a line of the list; line -1 leaves it empty.
static void draw_Slot(i32 slot, i32 line, bool cursor) {
    const T_ZonePos& pos = Screen.Menu.Pos[slot];
    const bool grey = Menu.Zebra == 1 && slot % 2 == 1, shown = line >= 0 && Menu.Enable[line];
    const u8 ground = cursor ? 1 : grey ? 8 : 0, text = cursor ? 0 : grey ? 9 : 1;
    SGR_Fill(pos.X, pos.Y, Screen_Menu_EndPos_X(), pos.Y_End, ground);
    if (shown)
        SGR_PutStr(static_cast<u16>(pos.X + LIST_MARGIN), static_cast<u16>(pos.Y + Menu.Offset),
                   Menu.Text[line].data(), text);
}

static void draw_List(i32 choice) {
    if (choice < 0) return;
    const i32 lines = Screen.Menu.Lines, page = place_Of(choice) / lines;
    DisplayFrame frame;
    // Pages are passed counting from 1. The total comes from the last shown line, so hidden lines
    // at the end add no empty pages.
    disp_Lift_V(page + 1, 1, place_Of(last_Shown()) / lines + 1);
    for (i32 slot = 0; slot < lines; slot++) {
        const i32 line = line_At(page * lines + slot);
        draw_Slot(slot, line, line == choice);
    }
}

static void draw_Page(i32 choice) {
    if (Menu.Graphic)
        Show_Graphic_Menu();
    else
        draw_List(choice);
}

static bool is_Offered(i32 key_index) {
    return key_index >= 0 && key_index < FnKey.Nb && FnKey.Enable[key_index];
}

struct T_Cursor {
    i32* Choice;  // line under the cursor, -1 when no line is shown
    i32 Previous; // as drawn
    i32 Clicks;   // touches on the same line
};

// Must differ from -1, which already stands for a target above the list.
constexpr i32 NO_MOVE = INT32_MIN;

// The line to which a key moves the cursor; outside the list = the cursor stays, NO_MOVE = no cursor key.
static i32 target_Of(u16 key, i32 line) {
    const i32 lines = Screen.Menu.Lines, last = Menu.Nb - 1;
    switch (key) {
    case KEY_TOUCH_PRESS: return line; // take_ListTouch has set it
    case KEY_UP: return seek_Shown(line - 1, -1);
    case KEY_LEFT:
    case KEY_PAGE_UP: {
        const i32 target = seek_Shown(line - lines, -1);
        return target < 0 ? first_Shown() : target;
    }
    case KEY_DOWN: return seek_Shown(line + 1, 1);
    case KEY_RIGHT:
    case KEY_PAGE_DOWN: {
        if (line + lines >= last) return last_Shown();
        const i32 target = seek_Shown(line + lines, 1);
        return target > last ? last_Shown() : target;
    }
    case KEY_END: return last_Shown();
    default: return NO_MOVE;
    }
}

static void move_Cursor(T_Cursor* cursor, i32 target) {
    if (target < 0 || target >= Menu.Nb) return;
    const i32 lines = Screen.Menu.Lines, before = cursor->Previous;
    *cursor->Choice = cursor->Previous = target;
    // A new page, or no cursor drawn yet, needs a full redraw. Otherwise only two rows change, the
    // old one first, so that the cursor remains when both are the same row.
    if (before < 0 || place_Of(target) / lines != place_Of(before) / lines) {
        draw_Page(target);
    } else if (!Menu.Graphic) {
        DisplayLock lock(mutex_Display);
        draw_Slot(place_Of(before) % lines, before, false);
        draw_Slot(place_Of(target) % lines, target, true);
    }
}

// The first touch on a line moves the cursor there. The second one chooses the line when the finger is lifted.
static u16 take_ListTouch(u16 key, T_Cursor* cursor) {
    i32 key_index, slot;
    if (!get_touch_lines(&key_index, &slot)) return key;
    const bool press = key == KEY_TOUCH_PRESS;
    if (key_index >= 0)
        return press && is_Offered(key_index) ? static_cast<u16>(KEY_F1 + key_index) : KEY_NONE;
    // The slot counts from the top of the page on the screen, and that page follows from the
    // cursor as drawn, not from Choice.
    const i32 lines = Screen.Menu.Lines,
              line = line_At(place_Of(std::max(cursor->Previous, 0)) / lines * lines + slot);
    if (!is_Shown(line)) return KEY_NONE;
    if (!press) return *cursor->Choice == cursor->Previous && cursor->Clicks > 1 ? u16{KEY_ENTER_PAD} : key;
    cursor->Clicks = line == cursor->Previous ? cursor->Clicks + 1 : 1;
    *cursor->Choice = line;
    return key;
}

// Turns a touch into the key that it stands for; KEY_NONE = none. Other keys are returned unchanged.
static u16 take_Touch(u16 key, T_Cursor* cursor) {
    if (Menu.Graphic && key == KEY_TOUCH_PRESS) {
        // A grid draws no cursor that could be moved first, so one touch chooses the line.
        const i32 line = get_graphic_lines();
        if (line < 0) return KEY_NONE;
        *cursor->Choice = line;
        return KEY_ENTER_PAD;
    }
    if (!Menu.Graphic && (key == KEY_TOUCH_PRESS || key == KEY_TOUCH_RELEASE))
        key = take_ListTouch(key, cursor);
    key = get_Touch_LIFT(key);
    return key == KEY_TOUCH_RELEASE ? KEY_NONE : key;
}

// Carries out a key. Returns the code with which it ends the page; KEY_NONE = the page goes on.
static u16 act_On_Key(u16 key, T_Cursor* cursor) {
    if (is_IconKey(key) || key == KEY_ESC || key == KEY_ROOT) return key;
    // When F1 is offered, Enter acts as F1. Otherwise the code holds the line counted from 1, or 0
    // when no line is shown, as Choice is then -1.
    if (key == KEY_ENTER || key == KEY_ENTER_PAD || key == KEY_OK)
        return is_Offered(0) ? u16{KEY_F1} : static_cast<u16>(NAV_ENTRY + 1 + *cursor->Choice);
    if (is_FnKey(key)) return is_Offered(key - KEY_F1) ? key : KEY_NONE;
    const bool digit = key >= '1' && key <= '9', letter = key >= 'A' && key <= 'Z';
    if (digit || letter) {
        const i32 line = digit ? key - '1' : key - 'A' + 9;
        if (!is_Shown(line)) return KEY_NONE;
        *cursor->Choice = line;
        return static_cast<u16>(NAV_ENTRY + 1 + line);
    }
    const i32 target = target_Of(key, *cursor->Choice);
    if (target != NO_MOVE)
        move_Cursor(cursor, target);
    else
        draw_Page(*cursor->Choice);
    return KEY_NONE;
}

static void open_Page(i32* choice) {
    // A choice out of range starts at the top. If its line is hidden, the next shown one is taken,
    // else the last shown one; the result is -1 when all are hidden.
    if (*choice < 0 || *choice >= Menu.Nb) *choice = 0;
    *choice = seek_Shown(*choice, 1);
    if (*choice >= Menu.Nb) *choice = last_Shown();
    clear_Menu();
    drain_Keys();
    clear_AllFunctions();
    for (i32 k = 0; k < FnKey.Nb; k++)
        if (FnKey.Enable[k])
            disp_Function_Str_N(static_cast<u16>(KEY_F1 + k), FnKey.Text[k].data(), -1, FnKey.DispMode[k]);
    draw_Page(*choice);
}

static u16 run_Page(i32* choice, u8 mode) {
    open_Page(choice);
    // Clicks begins at 1, so a single touch on the line where the cursor already stands chooses
    // it.
    T_Cursor cursor{choice, *choice, 1};
    const auto& refresh = menu_gen.Refresh;
    i64 next_refresh = clock_Time() + refresh.Period;
    for (;;) {
        if (const i64 now = clock_Time(); refresh.Period != 0 && now >= next_refresh) {
            // Counted from now, so a late round doesn't cause several refreshes in a row.
            next_refresh = now + refresh.Period;
            // Runs before the drawing, so that new values it puts in the lines appear at once.
            if (refresh.Fn) refresh.Fn();
            draw_Page(*choice);
        }
        u16 key = get_Keycode();
        if (Screen.GoRoot || !McState.Run) return KEY_ROOT;
        // A release doesn't count, or lifting a finger that was down when the page opened would
        // close it.
        if (mode == 1 && ((key != KEY_NONE && key != KEY_TOUCH_RELEASE) || McState.CarMvt != 0))
            return KEY_ESC;
        if (key != KEY_NONE) key = take_Touch(key, &cursor);
        if (key != KEY_NONE) key = act_On_Key(key, &cursor);
        if (key != KEY_NONE) return key;
    }
}

// mode 1: the page ends at any key, and when the carriage moves.
static u16 Menu_manage_Generic(i32* choice, u8 mode) {
    init_Lift();
    const u16 key = run_Page(choice, mode);
    free_Lift();
    if (Menu.Graphic && FnKey.Nb == 0) clear_Below_Menu();
    return key;
}
u16 Menu_manage(i32* choice) { return Menu_manage_Generic(choice, 0); }

// Returns the line to edit, counted from 1, or 0 for none. Codes that are neither a line nor F1
// stay in `code` for the caller.
i32 Menu_Edit_Line(u16* code, i32 choice) {
    i32 line = 0;
    if (*code >= NAV_ENTRY && *code < KEY_F1) {
        line = is_Offered(0) ? 0 : *code - NAV_ENTRY;
        *code = KEY_NONE;
    } else if (*code == KEY_F1) {
        line = choice + 1;
    }
    if (line == 0) return 0;
    if (is_Offered(0)) disp_Function_Str_N(KEY_F1, FnKey.Text[0].data(), -1, 8);
    *code = KEY_NONE;
    return line;
}

void disp_Break_Point() { disp_Comment(McState.Break_Reached ? TXT_STOP_POINT_REACHED : 0); }
