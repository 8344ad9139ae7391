/*
 * Repaints the top of the screen when a refresh was requested or the notice has changed.
 * Check_Header_Msg takes the request, collects alarm, comment and menu message, and hands them to
 * one of two layouts chosen by Theme.IconMode. The text layout has separate zones for them; the
 * icon layout lets an alarm or comment box cover the header and draws the header again once
 * neither is left. Drawing uses the context and colour set last, so those calls must stay ahead of
 * the fills and texts they are meant for.
 */
#include "screens/HMI_Header.h"
#include "Files.h"
#include "gui/DFB_Image.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "screens/HMI_Stop.h"
#include "screens/service/HMI_Const.h"
#include <algorithm>
#include <cstring>
#include <string>

// ---- Header bar

void get_Header_Filename(char* title, size_t size) {
    const std::string batch = function_Text(FN_BATCH);
    if (NC_Production_Enabled() != 1) {
        if (strstr_case(Sample.Name, ".bma", 0))
            utf8_print(title, size, "%s : %s", batch.c_str(), Sample.Name);
        else
            utf8_copy(title, Sample.Name, size);
    } else if (NC_Is_Panel_Batch() != 1) {
        utf8_print(title, size, "* %s *", NC_Get_Panel_LongName());
    } else {
        utf8_print(title, size, "* %s : %s *", batch.c_str(), NC_Get_Panel_LongName());
    }
    // Cuts a three-letter extension by looking for a dot four bytes from the end: "sock.bma" has 8
    // bytes, the dot is at index 4, and "sock" is left. A title shorter than four bytes becomes
    // empty, so the index cannot go below zero.
    const size_t length = std::strlen(title);
    if (length < 4)
        *title = 0;
    else if (title[length - 4] == '.')
        title[length - 4] = 0;
}

static void disp_Header_Hostname(u8 force) {
    static void (*const SIZES[])() = {DFB_Set_XL_Context, DFB_Set_L_Context, DFB_Set_M_Context,
                                      DFB_Set_S_Context};
    // x, size and name are kept between calls, so the host name is not read and measured at every
    // repaint; x == 0 stands for not measured yet, and force == 1 measures again.
    static u16 x = 0;
    static i32 size = 0;
    static char name[17] = "";
    const auto& pos = Theme.MachineName;
    DisplayLock lock(mutex_Display);
    if (x == 0 || force == 1) {
        Net_Get_Hostname(name, sizeof name);
        u16 width = 0;
        // Goes from the largest font to the smallest and stops at the first that fits. The test
        // for size == 3 accepts the smallest even when the name is too wide, and keeps size a
        // valid index into SIZES for the drawing below.
        for (size = 0; size < 4; size++) {
            SIZES[size]();
            width = SGR_StrWidth(name);
            if (width <= pos.Width || size == 3) break;
        }
        x = pos.Align ? static_cast<u16>(SCREEN_W - pos.X - width) : pos.X;
    }
    DFB_Set_XL_Context();
    SGR_PutStr(static_cast<u16>(SCREEN_W - pos.Width - pos.X), pos.Y, "        ", 1);
    SIZES[size]();
    DFB_Set_Text_Color(pos.Color[0], pos.Color[1], pos.Color[2]);
    SGR_PutStr(x, pos.Y, name, 1);
    DFB_Set_Default_Context();
}

static void disp_Header_Panel() {
    char user[12], title[TEXT_SIZE]; // room for any name: get_Header_Filename drops only a complete extension
    std::snprintf(user, sizeof user, "%11.11s", Mc.User.Name);
    get_Header_Filename(title, sizeof title);
    disp_ScreenFrame();

    const T_ZonePos& zone = Screen.Header.Pos;
    DisplayLock lock(mutex_Display);
    DFB_Set_Header_Context();
    SGR_Fill(zone.X, zone.Y, zone.X_End, zone.Y_End, 0);
    const i32 x = zone.X + 17;
    // Header_Top_Icons draws the icons and returns the x where the title must end, so it has to
    // run after the fill, which would erase them. With no icon on it returns 699: for zone.X = 0
    // the title gets 699 - 17 = 682 pixels.
    string_Trunc(title, Header_Top_Icons() - x);
    SGR_PutStr(static_cast<u16>(x), static_cast<u16>(zone.Y + 4), title, 1);
    DFB_Set_Default_Context();
    // Takes mutex_Display again while this function holds it, so the lock has to allow nesting on
    // one thread.
    disp_Header_Hostname(0);
    DFB_Set_M_Context();
    const auto& pos = Theme.UserName;
    DFB_Set_Text_Color(pos.Color[0], pos.Color[1], pos.Color[2]);
    SGR_PutStr(static_cast<u16>(SCREEN_W - pos.X - SGR_StrWidth(user)), pos.Y, user, 1);
    DFB_Set_Default_Context();
    Show_MainLight();
    Net_Show_Icon();
}

// ---- Messages

static i32 Display_Alarm_Icon(u32 alarm) {
    constexpr i32 WIDTH = 49, HEIGHT = 43;
    static constexpr struct {
        u8 Alarm;
        u16 X, Y;
    } ICONS[] = {{ALARM_POWER_OFF, 670, 300},       {ALARM_SUPPLY_FAULT, 670, 300},
                 {ALARM_MOTOR_POWER, 670, 300},     {ALARM_EMERGENCY_STOP, 670, 350},
                 {ALARM_AIR_PRESSURE, 670, 400},    {ALARM_BED_NOT_FREE, 670, 450},
                 {ALARM_RIGHT_PICKER, 720, 250},    {ALARM_LEFT_PICKER, 720, 250},
                 {ALARM_TAKE_DOWN_FRONT, 720, 350}, {ALARM_TAKE_DOWN_BACK, 720, 350},
                 {ALARM_COVER_OPEN, 720, 400},      {ALARM_UPPER_COVER_OPEN, 720, 400},
                 {ALARM_YARN_BREAK, 720, 450},      {ALARM_LOAD_UP_RIGHT, 770, 250},
                 {ALARM_LOAD_UP_LEFT, 770, 250},    {ALARM_LOAD_UP_BEFORE_1, 770, 250},
                 {ALARM_LOAD_UP_AFTER_1, 770, 250}, {ALARM_LOAD_UP_AFTER_2, 770, 250},
                 {ALARM_LOAD_UP_AFTER_3, 770, 250}};
    u16 x = 670, y = 250;
    for (const auto& icon : ICONS) {
        if (icon.Alarm != alarm) continue;
        x = icon.X;
        y = icon.Y;
    }
    Show_Img_Part(x, y, WIDTH, HEIGHT, Screen.Alarm.Pos.X + 2, Screen.Alarm.Pos.Y + 4);
    return WIDTH;
}

// A filled zone with a one-pixel frame around it, lighter below and at the right.
static void draw_Box(const T_ZonePos& z, const T_Rgb& top_left, const T_Rgb& bottom_right) {
    const auto line = [](i32 x1, i32 y1, i32 x2, i32 y2) {
        SGR_Fill(static_cast<u16>(x1), static_cast<u16>(y1), static_cast<u16>(x2), static_cast<u16>(y2), 1);
    };
    SGR_Fill(z.X, z.Y, z.X_End, z.Y_End, 1);
    DFB_Set_Text_Color(top_left[0], top_left[1], top_left[2]);
    line(z.X + 1, z.Y - 1, z.X_End - 1, z.Y - 1);
    line(z.X - 1, z.Y + 1, z.X - 1, z.Y_End - 1);
    DFB_Set_Text_Color(bottom_right[0], bottom_right[1], bottom_right[2]);
    line(z.X + 1, z.Y_End + 1, z.X_End - 1, z.Y_End + 1);
    line(z.X_End + 1, z.Y + 1, z.X_End + 1, z.Y_End - 1);
    DFB_Set_Default_Color();
}

// A copy of a message cut to a width, drawn inverse at an offset into its zone.
static void put_Message(const char* text, i32 width, const T_ZonePos& zone, i32 dx, i32 dy) {
    char line[2 * TEXT_SIZE];
    utf8_copy(line, text, sizeof line);
    string_Trunc(line, width);
    SGR_PutStr(static_cast<u16>(zone.X + dx), static_cast<u16>(zone.Y + dy), line, 0);
}

static void repaint_Text(std::string comment, const T_AlarmLine* alarm, bool message) {
    const T_ZonePos &c = Screen.Comment.Pos, &a = Screen.Alarm.Pos;
    SGR_Fill(c.X, c.Y, c.X_End, c.Y_End, 0);
    // string_Trunc shortens the characters in place and cannot change the string's own size, so
    // the test below looks at the first character and not at empty(). The parameter is a copy,
    // which keeps the caller's text whole.
    string_Trunc(comment.data(), c.Width);
    if (*comment.data()) SGR_PutStr(c.X, static_cast<u16>(c.Y + 1), comment.data(), 1);
    if (message) {
        const T_ZonePos& line = Screen.Menu.Pos[Screen.Menu.MidLine];
        SGR_PutStr(line.X, line.Y, Screen.Menu.Msg.Text, 1);
    }
    SGR_Fill(a.X, a.Y, a.X_End, a.Y_End, alarm ? 1 : 0);
    if (alarm) put_Message(alarm->Text, a.Width, a, 0, 1);
}

static void repaint_Icons(const std::string& text, const T_AlarmLine* alarm, bool message) {
    const i32 width = Screen.Alarm.Pos.Width;
    const bool comment = !text.empty();
    if (alarm) {
        const T_ZonePos& zone = Screen.Alarm.Pos;
        DFB_Set_Alarm_Context();
        draw_Box(zone, {230, 0, 0}, {255, 75, 75});
        // The text starts 49 + 6 = 55 pixels into the box. When a comment shares the box, the
        // alarm text moves up from offset 15 to 2 and the comment goes to 27.
        const i32 x = Display_Alarm_Icon(alarm->Number) + 6;
        put_Message(alarm->Text, width - x, zone, x, comment ? 2 : 15);
        // Below the descenders of the line above.
        if (comment) put_Message(text.c_str(), width - 2 * x, zone, x, 27);
    } else if (comment) {
        DFB_Set_Comment_Context();
        draw_Box(Screen.Comment.Pos, {230, 230, 0}, {255, 255, 75});
        put_Message(text.c_str(), width - 10, Screen.Comment.Pos, 10, 15);
    } else {
        const T_ZonePos& z = Screen.Header.Pos;
        DFB_Set_Header_Context();
        // One pixel more on each side, to erase the frame that draw_Box puts around its zone.
        // std::max keeps a zone at 0 from giving -1, which would turn into 65535 as a u16.
        SGR_Fill(static_cast<u16>(std::max(z.X - 1, 0)), static_cast<u16>(std::max(z.Y - 1, 0)),
                 static_cast<u16>(z.X_End + 1), static_cast<u16>(z.Y_End + 1), 0);
        disp_Header_Panel();
    }
    if (message && !alarm && !comment) {
        // The line below the middle one, held to the last line: MidLine 5 of 6 lines gives index
        // 5, not 6.
        const T_ZonePos& line = Screen.Menu.Pos[std::min(Screen.Menu.MidLine + 1, Screen.Menu.Lines - 1)];
        DFB_Set_Default_Context();
        SGR_PutStr(static_cast<u16>(line.X + 50), line.Y, Screen.Menu.Msg.Text, 1);
    }
    DFB_Set_Default_Context();
}

void Check_Header_Msg(i32 notice) {
    static i32 shown = 0;
    // The request is cleared before the flags are read: a flag set in between raises a new request.
    if (Screen.Header_Refresh.exchange(0) != 1 && notice == shown) return;
    // Remembered so that a call with another notice, or with 0 to take it away, repaints without a
    // request.
    shown = notice;
    DisplayFrame frame;
    const T_AlarmLine* alarm = shown_Alarm();
    const bool message = Screen.Menu.Msg.Shown;
    std::string comment;
    if (notice)
        comment = comment_Text(notice);
    else if (Screen.Comment.Pending)
        comment = Screen.Comment.Text;
    if (Theme.IconMode == 1)
        repaint_Icons(comment, alarm, message);
    else
        repaint_Text(comment, alarm, message);
}
