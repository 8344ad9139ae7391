/*
 * Shared behaviour and drawing of the pages about the boards. A page loops while is_Open holds,
 * reads keys with read_PageKey and hands them to end_ByKey or end_ByIcon; result and
 * end_ElectronicsPage then turn the outcome into a key for the menu. The drawing helpers place
 * text and boxes relative to a line of the menu zone and lock the display themselves where they
 * put text.
 */
#include "screens/service/Electronics.h"
#include "gui/Keycode.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "screens/HMI.h"

void open_StartPage() {
    const DisplayLock lock(mutex_Display);
    SGR_Clear();
    disp_ScreenFrame();
    init_Prompt();
    cat_Prompt(MENU_START_UP);
    cat_Prompt(MENU_SLAVE_BOARDS);
}

void show_Buttons(i32 field) {
    const DisplayLock lock(mutex_Display);
    set_button_field(0);
    set_button_field(field);
}

void end_Application(i32 exit_status) {
    // The status is set before Run is cleared, so a loop that ends on Run finds it in place.
    McState.ExitStatus = exit_status;
    McState.Run = 0;
}
bool confirm_Halt() {
    if (get_Msg_Confirmation(TXT_SWITCHING_OFF, TXT_PRESS_OK, ASK_CHOICE) != 1) return false;
    end_Application(HALT_REQUEST);
    return true;
}

// The end of the application closes any page. A request to go back to the root closes only one
// opened from the menu, where Mode is 0.
bool T_ElectronicsPage::is_Open() const { return !Leave && McState.Run && !(Screen.GoRoot && Mode == 0); }
void T_ElectronicsPage::end_ByIcon(u16 key) {
    Leave = is_IconKey(key);
    Key = key;
}
// Keys other than ESC and root are left to end_ByIcon. Those two leave Key alone, so result gives
// the exit status unless an icon had been stored.
void T_ElectronicsPage::end_ByKey(u16 key) {
    if (key != KEY_ESC && key != KEY_ROOT) return end_ByIcon(key);
    Leave = Mode == 0;
    if (key == KEY_ROOT && Mode == 0) go_Root();
}
i32 T_ElectronicsPage::result() const { return is_IconKey(Key) ? Key : +McState.ExitStatus; }

// An exit status is not passed on as such: it becomes root or ESC, depending on whether the root
// was requested.
u16 end_ElectronicsPage(i32 result) {
    if (is_IconKey(static_cast<u16>(result))) return static_cast<u16>(result);
    return Screen.GoRoot ? KEY_ROOT : KEY_ESC;
}

void put_At(i32 line, i32 x, const std::string& text, bool inverse) {
    const T_ZonePos& zone = Screen.Menu.Pos[line];
    const DisplayLock lock(mutex_Display);
    u16 height = 0;
    DFB_String_Size("0", nullptr, &height);
    // Centres the text by the height of a digit: 20 pixels of text in a line of 30 start 5 below
    // its top. The max keeps text taller than the line at its top, and the one for x keeps text
    // wider than its column from starting left of the zone.
    const i32 y = zone.Y + std::max(zone.Height - height, 0) / 2;
    SGR_PutStr(static_cast<u16>(zone.X + std::max(x, 0)), static_cast<u16>(y), text.c_str(), !inverse);
}
void put_Centred(i32 line, const T_Column& column, const std::string& text, bool inverse) {
    put_At(line, column.X + (column.Width - SGR_StrWidth(text.c_str())) / 2, text, inverse);
}
void put_Label(i32 line, i32 x_end, const std::string& text) {
    put_At(line, x_end - SGR_StrWidth(text.c_str()), text);
}

// x counts from the left end of the zone but x_end is a screen position. Callers that know only a
// width must add the X of the zone, as put_Status does.
static void fill(i32 line, i32 x, i32 x_end, u8 mode) {
    const T_ZonePos& zone = Screen.Menu.Pos[line];
    SGR_Fill(static_cast<u16>(zone.X + x), zone.Y, static_cast<u16>(x_end), zone.Y_End, mode);
}
void fill_Row(i32 line, bool selected) { fill(line, 0, Screen_Menu_EndPos_X(), selected); }

void put_Status(i32 line, const T_Column& column, i32 comment) {
    // The box is filled first, since the inverse text is drawn on top of it.
    fill(line, column.X, Screen.Menu.Pos[line].X + column.end(), 1);
    put_Centred(line, column, comment_Text(comment), true);
}

void put_BoardZone() {
    // The title stands on the fifth line from the bottom, with the rule half a line height above
    // it.
    const i32 line = Screen.Menu.Lines - 5;
    const T_ZonePos& zone = Screen.Menu.Pos[line];
    SGR_HLine(zone.X, Screen_Menu_EndPos_X(), static_cast<u16>(zone.Y - zone.Height / 2), 1);
    put_Centred(line, {0, Screen_Menu_Width()}, comment_Text(TXT_SELECTED_BOARD));
}

i32 width_of_Comments(std::initializer_list<i32> comments) {
    i32 widest = 0;
    for (i32 comment : comments) widest = std::max<i32>(widest, SGR_StrWidth(comment_Text(comment).c_str()));
    return widest;
}

u16 read_PageKey(i32* row) {
    const u16 key = get_Touch_LIFT(get_Touch_Function(wait_Key()));
    i32 index;
    *row = -1;
    // The row is looked up only for a plain touch; function keys and the scroll bar have been
    // turned into keys of their own before.
    if (key == KEY_TOUCH_PRESS) get_touch_lines(&index, row);
    return key;
}
