/*
 * Lays out the screen as zones taken from the theme, draws texts into them and finds the zone that
 * was touched. `init_HMI_From_Theme` must run first, as drawing and touch search both use the
 * positions it leaves in `Screen`. Comments, menu messages and the header are not drawn here:
 * their functions store text or flags and set `Header_Refresh`. Function keys come in two
 * variants, v0 drawing into the zones and v1 using buttons. Most drawing holds `mutex_Display`,
 * since several threads may show something.
 */
#include "hmi/Zones.h"
#include "Files.h"
#include "Log.h"
#include "gui/DFB_Buttons.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "records/Work.h"
#include <algorithm>
#include <cstring>
#include <ctime>

// ---- Texts

i32 string_Trunc(char* text, i32 width) {
    // Works in the caller's buffer, which must be writable, and returns the width of what is left.
    const i32 all = SGR_StrWidth(text);
    if (all <= width) return all;
    // Measures the growing text: widths of single characters don't add up exactly.
    i32 used = 0;
    for (char* c = text; *c != 0;) {
        // At least one byte, so that the loop advances even when the size is given as 0.
        char* next = c + std::max(1, utf8_char_size(c));
        // Ends the text after this character for the measurement, then puts the byte back before
        // deciding.
        const char kept = *next;
        *next = 0;
        const i32 now = SGR_StrWidth(text);
        *next = kept;
        if (now > width) {
            *c = 0;
            return used;
        }
        used = now;
        c = next;
    }
    return used;
}

std::string shorten_Name(const std::string& name, i32 width) {
    if (SGR_StrWidth(name.c_str()) <= width) return name;
    constexpr size_t SEEN_END = 16;
    // Keeps the last 16 bytes, so that names differing only at the end stay distinct: a name of 40
    // bytes continues from byte 24, or from the next start of a character.
    size_t rest = name.size() > SEEN_END ? name.size() - SEEN_END : 0;
    while ((name[rest] & 0xC0) == 0x80) rest++; // not in the middle of a character
    const std::string end = "..." + name.substr(rest);
    std::string begin = name;
    string_Trunc(begin.data(), width - SGR_StrWidth(end.c_str()));
    // `string_Trunc` only writes a zero into the buffer and `begin` keeps its old size, so it must
    // be read as a C string here.
    return begin.c_str() + end;
}

// ---- Zones

static void set_Ends(T_ZonePos* zone) {
    // The ends are inclusive: X 0 and Width 800 give X_End 799. `find_Zone` relies on this, so
    // neighbouring zones don't overlap.
    zone->X_End = static_cast<u16>(zone->X + zone->Width - 1);
    zone->Y_End = static_cast<u16>(zone->Y + zone->Height - 1);
}

i32 Screen_Menu_Width() { return Screen.Menu.Pos[0].Width; }

static void set_HMI_Menu_Pos() {
    set_Ends(&Screen.Menu.Pos[0]);
    for (i32 i = 1; i < Screen.Menu.Lines; i++) {
        Screen.Menu.Pos[i] = Screen.Menu.Pos[i - 1];
        Screen.Menu.Pos[i].Y = static_cast<u16>(Screen.Menu.Pos[i].Y + Screen.Menu.Pos[i].Height);
        set_Ends(&Screen.Menu.Pos[i]);
    }
}

// The limit keeps the theme's number within the array of menu lines, and at least 1 so that a last
// line exists.
static i32 theme_Lines() { return std::clamp(static_cast<i32>(Theme.Menu.Lines), 1, MENU_LINES_MAX); }

void set_HMI_Menu_Lines(i32 lines) {
    lines = std::clamp(lines, 1, theme_Lines());
    Screen.Menu.Lines = static_cast<u16>(lines);
    Screen.Menu.MidLine = static_cast<u16>(lines / 2);
    // Shares the height of the whole menu among fewer lines: 10 theme lines of 40 pixels shown as
    // 4 give 100 each. With 3 lines it is 133 and one pixel stays unused at the bottom.
    Screen.Menu.Pos[0].Height =
        static_cast<u16>(Theme.Menu.Pos.LineHeight * Theme.Menu.Lines / static_cast<u32>(lines));
    set_HMI_Menu_Pos();
}

void reset_HMI_Menu_Lines() {
    init_DFB_Theme_Menu_Lines(&Screen.Menu.Lines, &Screen.Menu.MidLine);
    Screen.Menu.Lines = static_cast<u16>(theme_Lines());
    // Follows the limit on Lines, as the middle line must be one of the lines that remain.
    Screen.Menu.MidLine = std::min<u16>(Screen.Menu.MidLine, Screen.Menu.Lines - 1);
    Screen.Menu.Pos[0].Height = Theme.Menu.Pos.LineHeight;
    set_HMI_Menu_Pos();
}

static void init_HMI_Menu() {
    init_DFB_Theme_Menu(&Screen.Menu.Pos[0]);
    reset_HMI_Menu_Lines();
}

static void init_HMI_Functions() {
    auto& keys = Screen.Functions;
    init_DFB_Theme_Functions(&keys.Nb, &keys.Lines);
    keys.Nb = std::clamp<u32>(keys.Nb, 1, FUNCTIONS_MAX);
    // Not more rows than keys, so `per_row` below is at least 1 and the divisions are valid.
    keys.Lines = std::clamp(keys.Lines, 1u, keys.Nb);
    T_ZonePos* pos = keys.Pos;
    init_DFB_Theme_FN_Pos(&pos[0]);
    set_Ends(&pos[0]);
    const u32 per_row = keys.Nb / keys.Lines;
    for (u32 i = 1; i < keys.Nb; i++) {
        pos[i] = pos[0];
        // With 12 keys in 2 rows, `per_row` is 6 and key index 7 lands in column 1 of row 1.
        pos[i].X = static_cast<u16>(pos[0].X + i % per_row * pos[0].Width);
        pos[i].Y = static_cast<u16>(pos[0].Y + i / per_row * pos[0].Height);
        set_Ends(&pos[i]);
    }
}

i32 init_HMI_From_Theme(const char* path) {
    if (dfb) dfb_load_image_pack("/home/user/save/config/BIG.png"); // a text terminal has no pictures
    // The theme must be read before the zones, which are filled from it; the ends follow once
    // position and size are known.
    init_Theme_Values();
    init_DFB_Theme_From_File(path);
    init_DFB_Theme_Header(&Screen.Header.Pos);
    init_DFB_Theme_Prompt(&Screen.Prompt.Pos);
    init_DFB_Theme_Comment(&Screen.Comment.Pos);
    init_DFB_Theme_Alarm(&Screen.Alarm.Pos);
    for (T_ZonePos* zone : {&Screen.Header.Pos, &Screen.Prompt.Pos, &Screen.Comment.Pos, &Screen.Alarm.Pos})
        set_Ends(zone);
    init_HMI_Menu();
    init_HMI_Functions();
    // A text terminal needs the zones too, but neither buttons nor background.
    if (!dfb) return 0;
    const i32 status = init_DFB_Theme_Buttons();
    DFB_Set_Theme_Background();
    return status;
}

i32 init_HMI_v0() {
    Screen.CharWidth = SGR_StrWidth("0");
    Screen.Lines = std::min(Screen.Lines, 27);
    Screen.Columns = std::min(Screen.Columns, 80);
    init_HMI_From_Theme(START_THEME);

    DisplayLock lock(mutex_Display);
    // Empties the texts and flags so that the first refresh finds nothing pending.
    for (char* text : {Screen.tmpStr, Screen.Prompt.Text, Screen.Comment.Text, Screen.Menu.Msg.Text,
                       Screen.Alarm.Text, Screen.Alarm.Text2})
        *text = 0;
    Screen.Alarm.MaxLen = 0;
    Screen.Alarm.Number = 0;
    Screen.Alarm.Pending = 0;
    Screen.Comment.Pending = 0;
    Screen.Menu.Msg.Shown = 0;
    return 0;
}

u8 Board_V2() { return grep("os version 1.00", "/etc/ver_kelvarn", 1) ? 0 : 1; }

// ---- Prompt, comment, menu zone

void disp_Header_v0() { Screen.Header_Refresh = 1; }

void disp_ScreenFrame() {
    if (!Theme.ScreenFrame) return;
    DisplayLock lock(mutex_Display);
    const T_ZonePos& last = Screen.Menu.Pos[Screen.Menu.Lines - 1];
    const struct {
        i32 above, below;
    } gaps[] = {{Screen.Header.Pos.Y_End, Screen.Prompt.Pos.Y},
                {Screen.Alarm.Pos.Y_End, Screen.Menu.Pos[0].Y},
                {last.Y_End, Screen.Functions.Pos[0].Y}};
    // Draws each line halfway between two zones: an end at 59 and a start at 70 give 64.
    for (const auto& gap : gaps)
        SGR_HLine(0, 800, static_cast<u16>(gap.above + (gap.below - gap.above) / 2), 1);
}

static void fill_Zone(const T_ZonePos& from, const T_ZonePos& to, u8 mode) {
    SGR_Fill(from.X, from.Y, to.X_End, to.Y_End, mode);
}

void disp_Prompt() {
    if (!Theme.PromptPath) return;
    const T_ZonePos& zone = Screen.Prompt.Pos;
    DisplayFrame frame;
    fill_Zone(zone, zone, 0);
    // Set before measuring, so that the text is measured in the same context in which it is drawn.
    DFB_Set_Prompt_Context();
    char line[200], rest[200];
    utf8_copy(line, Screen.Prompt.Text, sizeof line);
    const char* from = line;
    // Drops words from the front until the path fits with 40 pixels to spare: "A B C" becomes "...
    // B C", then "... C". If the last word is still too wide, nothing is shown.
    while (SGR_StrWidth(line) + 40 > zone.X_End - zone.X) {
        // Passes over the dots of the previous round; otherwise their own blank would be found and
        // the line would never get shorter.
        if (std::strncmp(from, "... ", 4) == 0) from += 4;
        from = std::strchr(from, ' ');
        if (!from) {
            *line = 0;
            break;
        }
        // Goes through a second buffer because `from` points into `line`, which is overwritten
        // next.
        utf8_copy(rest, from + 1, sizeof rest);
        utf8_print(line, sizeof line, "... %s", rest);
        from = line;
    }
    SGR_PutStr(zone.X, static_cast<u16>(zone.Y + 1), line, 1);
    DFB_Set_Default_Context();
}

// Expects the text in `Screen.Comment.Text` already.
void disp_CommentText() {
    Screen.Comment.Pending = 1;
    Screen.Header_Refresh = 1;
}

void disp_Comment_v0(i32 comment) {
    if (comment == 0) return clear_Comment();
    DisplayLock lock(mutex_Display);
    // A number without a text still shows something: the "unknown" text with the number or, if
    // that is missing as well, a fixed English one.
    if (get_TextComment(comment, Screen.Comment.Text) == 0) {
        if (get_TextComment(TXT_UNKNOWN, Screen.Comment.Text) > 0)
            utf8_append(Screen.Comment.Text, TEXT_SIZE, " : %d", comment);
        else
            utf8_print(Screen.Comment.Text, TEXT_SIZE, "UNKNOWN COMMENT : %d", comment);
    }
    disp_CommentText();
}

// For functions that change settings: when it returns true the operator has been told, and the
// caller should give up the change.
bool is_Refused() {
    if (!is_Machine_Running()) return false;
    disp_Comment(TXT_CHANGE_NOT_POSSIBLE);
    return true;
}

// Leaves the text itself in place; only the flag decides whether it is pending. Without a pending
// comment no refresh is requested.
void clear_Comment_v0() {
    if (!Screen.Comment.Pending) return;
    Screen.Comment.Pending = 0;
    Screen.Header_Refresh = 1;
}

void clear_Menu_v0() {
    DisplayLock lock(mutex_Display);
    // Before the menu is set up Lines may be 0, and the index of the last line would be invalid.
    if (Screen.Menu.Lines > 0) fill_Zone(Screen.Menu.Pos[0], Screen.Menu.Pos[Screen.Menu.Lines - 1], 0);
    Screen.Menu.Msg.Shown = 0;
}

void put_MenuLine(i32 line, i32 indent, const std::string& text) {
    // A line number past the end is drawn on the last line.
    const T_ZonePos& zone = Screen.Menu.Pos[std::min<i32>(line, Screen.Menu.Lines - 1)];
    const DisplayLock lock(mutex_Display);
    SGR_PutStr(static_cast<u16>(zone.X + indent), zone.Y, text.c_str(), 1);
}

void disp_Menu_Msg(const char* text) {
    DisplayLock lock(mutex_Display);
    Screen.Menu.Msg.Shown = 1;
    utf8_copy(Screen.Menu.Msg.Text, text, TEXT_SIZE);
    Screen.Header_Refresh = 1;
}

// ---- Function keys

static const T_ZonePos& function_Zone(u16 key) {
    // A key below KEY_F1 wraps to a large number, so the one comparison catches both sides.
    const u16 KeyCode = static_cast<u16>(key - KEY_F1);
    my_assert(KeyCode < 12);
    // Static because a reference to it is returned, and therefore zeroed: Width 0 tells callers
    // that the theme has no such key.
    static const T_ZonePos none;
    return KeyCode < Screen.Functions.Nb ? Screen.Functions.Pos[KeyCode] : none;
}

void disp_Function_v0(u16 key, const char* label, i32, u8 active) {
    const T_ZonePos& zone = function_Zone(key);
    if (zone.Width == 0) return;
    char text[TEXT_SIZE];
    // Works on a copy, as `string_Trunc` cuts the text in place.
    utf8_copy(text, label, sizeof text);
    DisplayLock lock(mutex_Display);
    const i32 x = (zone.Width - string_Trunc(text, zone.Width)) / 2;
    // An active key is shown inverted: filled background, text in the other mode.
    fill_Zone(zone, zone, active ? 1 : 0);
    u16 height = 0;
    DFB_String_Size(text, nullptr, &height);
    const i32 y = (zone.Y_End - zone.Y - height) / 2;
    SGR_PutStr(static_cast<u16>(zone.X + x), static_cast<u16>(zone.Y + y), text, active ? 0 : 1);
}

void disp_Function_v1(u16 key, const char* label, i32 function, u8 active) {
    DisplayLock lock(mutex_Display);
    dfb_fn_disp(key, function, label, active);
}

void disp_Function_Nb_v0(u16 key, i32 function, u8 active) {
    disp_Function_v0(key, function_Text(function).c_str(), function, active);
}

void disp_Function_Nb_v1(u16 key, i32 function, u8 active) {
    disp_Function_v1(key, function_Text(function).c_str(), function, active);
}

void clear_Function_v0(u16 key) {
    const T_ZonePos& zone = function_Zone(key);
    DisplayLock lock(mutex_Display);
    if (zone.Width > 0) fill_Zone(zone, zone, 0);
}

void clear_Function_v1(u16 key) {
    const u16 KeyCode = static_cast<u16>(key - KEY_F1);
    my_assert(KeyCode < 12);
    DisplayLock lock(mutex_Display);
    if (KeyCode < DFB_Nb_ifn) dfb_button_enable(&ifn[KeyCode], 0);
}

void clear_AllFunctions_v0() {
    DisplayLock lock(mutex_Display);
    // One rectangle from the first key to the last, which covers all rows because the last key is
    // at the bottom right.
    fill_Zone(Screen.Functions.Pos[0], Screen.Functions.Pos[Screen.Functions.Nb - 1], 0);
}

void clear_AllFunctions_v1() {
    DisplayLock lock(mutex_Display);
    dfb_fn_disable();
}

// ---- Touches

static i32 find_Zone(const T_ZonePos* zones, i32 nb, u16 x, u16 y, i32 x_end) {
    for (i32 i = 0; i < nb; i++)
        if (x >= zones[i].X && x <= (x_end > 0 ? x_end : zones[i].X_End) && y >= zones[i].Y &&
            y <= zones[i].Y_End)
            return i;
    return -1;
}

i32 get_touch_lines_v0(i32* key, i32* line) {
    u16 x, y;
    *key = *line = -1;
    if (!get_TouchPos(&x, &y)) return 0;
    *line = find_Zone(Screen.Menu.Pos, Screen.Menu.Lines, x, y, 0);
    // Function keys are searched only when no line was hit, so at most one of the two results is
    // set.
    if (*line < 0) *key = find_Zone(Screen.Functions.Pos, static_cast<i32>(Screen.Functions.Nb), x, y, 0);
    return *line >= 0 || *key >= 0;
}

i32 get_touch_lines_v1(i32* key, i32* line) {
    u16 x, y;
    *key = *line = -1;
    if (!get_TouchPos(&x, &y)) return 0;
    *line = find_Zone(Screen.Menu.Pos, Screen.Menu.Lines, x, y, Screen_Menu_EndPos_X() - 5);
    return *line >= 0;
}

u16 get_Char_FromHMI() { return wait_Key(); }

// ---- Date

void disp_CurrentDate(i64 time) {
    const std::time_t seconds = static_cast<std::time_t>(time);
    struct tm now {};
    localtime_r(&seconds, &now);
    const auto& pos = Theme.Date;
    const auto put = [&now](u16 x, u16 y, const char* format) {
        char text[32];
        std::strftime(text, sizeof text, format, &now);
        // A position with x = 0 hides that part.
        if (x != 0) SGR_PutStr(x, y, text, 1);
    };
    DisplayLock lock(mutex_Display);
    // Mode 2 draws the date in the context already set and only the time in the date context; the
    // other modes use the date context for both.
    if (pos.Mode != 2) DFB_Set_Date_Context();
    if (pos.Mode == 1 || pos.Mode == 2) {
        put(pos.X1, pos.Y1, "%d.%m.%Y");
        DFB_Set_Date_Context();
        put(pos.X2, pos.Y2, "%H:%M");
    } else {
        put(pos.X1, pos.Y1, "%d.%m.%Y %H:%M");
    }
    DFB_Set_Default_Context();
}

// Turns a touch on a function key into the key itself: index 2 gives KEY_F1 + 2. A press elsewhere
// stays KEY_TOUCH_PRESS for the caller to handle, a release is swallowed, and other keys pass
// unchanged.
u16 get_Touch_Function(u16 key) {
    i32 index, line;
    if (key == KEY_TOUCH_PRESS && get_touch_lines(&index, &line) && index >= 0)
        return static_cast<u16>(KEY_F1 + index);
    return key == KEY_TOUCH_RELEASE ? KEY_NONE : key;
}
