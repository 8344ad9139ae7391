#pragma once
// The screen's zones with their texts, and the theme that places and colours them. The main thread owns both;
// alarm and comment texts are also set by other threads, under mutex_Display.
#include "Atomic.h"
#include "Types.h"
#include <array>

struct T_ZonePos { // pixels; X_End = X + Width - 1, Y_End = Y + Height - 1
    u16 X = 0, Y = 0, X_End = 0, Y_End = 0, Width = 0, Height = 0;
};

constexpr i32 TEXT_SIZE = 241;                         // bytes of a line of text: 80 characters, with its end
constexpr i32 MENU_LINES_MAX = 27, FUNCTIONS_MAX = 12; // whatever the theme wants

struct T_AlarmLine {
    char Text[2 * TEXT_SIZE] = "";
    u32 Number = 0;
};
struct T_Screen {
    i32 Lines = 27, Columns = 80;
    u16 CharWidth = 0;
    Atomic<u8> GoRoot; // unwind to the root menu
    Atomic<u8> Header_Refresh;
    Atomic<u8> Conf_Unlocked;    // access code given
    char tmpStr[TEXT_SIZE] = ""; // main thread only
    struct {
        u16 Lines = 0, MidLine = 0;
        T_ZonePos Pos[MENU_LINES_MAX];
        struct {
            char Text[TEXT_SIZE] = "";
            Atomic<u8> Shown;
        } Msg;
    } Menu;
    struct {
        T_ZonePos Pos;
    } Header;
    struct {
        i32 Level = 0, Len[13] = {};
        T_ZonePos Pos;
        char Text[TEXT_SIZE] = "";
    } Prompt;
    struct : T_AlarmLine { // the newest alarm text
        u32 MaxLen = 0;    // characters of an alarm's own text
        T_ZonePos Pos;
        char Format[TEXT_SIZE + 16] = "";
        char Text2[TEXT_SIZE] = ""; // second line of some alarms
        Atomic<u8> Pending;
        T_AlarmLine Waiting; // waits for the operator's answer: shown instead while ErrState.Displayed is set
        u8 Logged = 0;       // shown before: it needs no second line in the log
    } Alarm;
    struct {
        T_ZonePos Pos;
        char Text[TEXT_SIZE] = "";
        Atomic<u8> Pending;
    } Comment;
    struct {
        u32 Nb = 1, Lines = 1;
        T_ZonePos Pos[FUNCTIONS_MAX]; // per key
    } Functions;
};
inline T_Screen Screen;

using T_Rgb = std::array<u8, 3>;
struct T_ThemeZone {
    u16 X = 0, Y = 0, Width = 0, Height = 0;
};
struct T_ThemeImg { // strip of button pictures in the pack; H = all three states; DX, DY = steps
    u16 X = 0, Y = 0, H = 0, W = 0, DX = 0, DY = 0;
};
struct T_ThemeButton {
    u16 X = 0, Y = 0;
    char Text[20] = "";
    u16 Key = 0;
    T_Rgb Color_Back = {}, Color_Text = {};
    u16 Img_X = 0, Img_Y = 0, Img_W = 0, Img_H = 0;
};
struct T_ThemeWindow { // nine-part frame in the pack
    i32 X1 = 0, X2 = 0, Y1 = 0, Y2 = 0, CornerW = 0, CornerH = 0;
    T_Rgb Color = {};
};
struct T_ThemeIcons {
    u16 X = 0, Y = 0, Nb = 0, Step = 0, Text_X = 0, Text_Y = 0;
    T_Rgb Color_Active = {}, Color_Normal = {}, Color_Disabled = {}, Color_Glow = {};
    u16 Flags = 0; // bit 0 press feedback, bit 1 glow
    T_ThemeImg Img;
};
struct T_ThemeSubIcons : T_ThemeIcons {
    u16 Text1_X = 0, Text1_Y = 0; // for the icons of main menu 1
};

// init_Theme_Values (gui) writes the start values.
struct T_Theme {
    T_Rgb Color[8] = {};
    char BG_Image[200] = "";
    u8 ScreenFrame = 0;
    u32 IconMode = 0; // 1 = icon layout; the busy indicator's thread reads it too
    T_ThemeZone Header, Prompt;
    u8 PromptPath = 0;
    T_ThemeZone Comment, Alarm;
    struct {
        u16 X1 = 0, Y1 = 0, X2 = 0, Y2 = 0, Mode = 0;
    } Date;
    struct {
        u32 Nb = 0, Lines = 0;
        T_ThemeZone Pos;
        T_ThemeImg Img;
        struct {
            u16 X = 0, Y = 0, H = 0, W = 0, DX = 0;
        } Icon;
    } Functions;
    struct {
        u32 Lines = 0, Lines2 = 0;
        struct {
            u16 X = 0, Y = 0, Width = 0, LineHeight = 0;
        } Pos;
    } Menu;
    T_ThemeIcons MainIcons;
    T_ThemeSubIcons SubIcons;
    T_ThemeButton Buttons[6];
    T_ThemeWindow Window, WindowAlarm;
    struct {
        T_Rgb Color = {};
        u16 X = 0, Y = 0;
    } StopText;
    struct {
        u16 X = 0, Y = 0, Img_X = 0, Img_Y = 0, Img_W = 0, Img_H = 0;
    } StopImg;
    struct {
        T_Rgb Back = {};
        u16 Alpha = 0;
        T_Rgb Text = {};
        u16 Text_X = 0, Text_Y = 0;
    } Kbd;
    T_Rgb WarningTxt = {};
    struct {
        u16 LineHeight = 0, Gap = 0, Text_X = 0, MaxWidth = 0;
        T_Rgb Color_Label = {}, Color_Text = {}, Color_Back = {};
    } Param;
    struct {
        u16 X = 0, Y = 0, Width = 0, Align = 0;
        T_Rgb Color = {};
    } MachineName;
    struct {
        u16 X = 0, Y = 0;
        T_Rgb Color = {};
    } UserName;
};
inline T_Theme Theme;

struct T_DispProcess {  // handshake with the busy indicator's thread (hmi/HMI_Busy.h)
    Atomic<u8> Active;  // main thread: 1 = show it
    Atomic<u8> Ack = 1; // its own thread: 1 = it is erased
    u16 X = 0, Y = 0;
    u8 Pictures = 0; // a turning wheel; else a character
    char Text1[240] = "", Text2[240] = "";
};
inline T_DispProcess DispProcess;
