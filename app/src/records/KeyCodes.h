#pragma once
// The one 16-bit space of key codes that keyboards, touch panel and screens share. The results of screens live
// in the same space (screens/HMI.h).
#include "Types.h"

constexpr u16 KEY_NONE = 65535, KEY_TOUCH_PRESS = 65534, KEY_TOUCH_RELEASE = 65533;

enum T_KeyCode : u16 {
    KEY_ENTER = 10,
    KEY_ENTER_PAD = 13,
    KEY_ESC = 27,
    KEY_DELETE = 127, // one character
    KEY_UP = 256,
    KEY_DOWN = 257,
    KEY_RIGHT = 258,
    KEY_LEFT = 259,
    KEY_F1 = 260, // KEY_F1 + i in loops
    KEY_F2 = 261,
    KEY_F3 = 262,
    KEY_F4 = 263,
    KEY_F5 = 264,
    KEY_F6 = 265,
    KEY_F7 = 266,
    KEY_F8 = 267,
    KEY_F9 = 268,
    KEY_F10 = 269,
    KEY_F11 = 270,
    KEY_F12 = 271,
    KEY_F13 = 272, // only a serial terminal has these three
    KEY_F14 = 273,
    KEY_F15 = 274,
    KEY_OK = 275,
    KEY_ROOT = 276, // back to the root menu
    KEY_END = 277,
    KEY_PAGE_DOWN = 278,
    KEY_PAGE_UP = 279,
    KEY_UNKNOWN = 284, // serial terminal: no translation, never delivered
    KEY_CONTRAST_DOWN = 286,
    KEY_CONTRAST_UP = 287,
    KEY_ICON = 10000, // on-screen buttons and icons, to KEY_ICON_LAST
    KEY_ICON_MAIN = 10001,
    KEY_ICON_SUB = 10101,
    KEY_ICON_START = 10109, // start and stop
    KEY_ICON_LAST = 10999,
    KEY_STOP_FIRST = 11000, // keys of the stop window
    KEY_STOP_LAST = 11010
};

constexpr u16 NAV_ENTRY = 48; // + n: down to entry n of a menu
constexpr u16 NAV_NO_SCREEN = 1024;

inline bool is_IconKey(u16 key) { return key >= KEY_ICON && key <= KEY_ICON_LAST; }
inline bool is_FnKey(u16 key) { return key >= KEY_F1 && key <= KEY_F15; }
