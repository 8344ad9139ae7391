#pragma once
// The list page: numbered lines in the menu zone, a cursor, function keys. Every menu, control and test page fills the
// one object `menu_gen`, runs it and frees it; hmi/HMI_Settings.h does that for settings pages. Main thread, one page
// at a time.
//
//     static i32 Choice;                        // the cursor stays between two visits
//     cat_Prompt(MENU_STATE);
//     init_GenericMenu(&menu_gen, 2, 0);
//     Menu_set_Text(1, MENU_MASTER_ELECTRONICS);
//     Menu_set_Text(2, MENU_SLAVE_BOARDS);
//     u16 code = Menu_manage(&Choice);          // NAV_ENTRY + 1 or 2, KEY_ESC, KEY_ROOT, an icon key
//     free_GenericMenu(&menu_gen);
//     return code;
#include "Types.h"
#include "gui/Keycode.h"
#include "hmi/MenuPictures.h"
#include "hmi/TextNames.h"
#include "records/Screen.h"
#include <array>
#include <vector>

constexpr i32 FN_LABEL_SIZE = 42; // 13 characters
constexpr i32 LIST_MARGIN = 10;   // pixels before the text of a line

struct T_menu_gen {
    struct {
        i32 Nb = 0;
        std::vector<u8> Enable; // per line: 1 shown, 0 left empty and skipped by the cursor
        std::vector<std::array<char, TEXT_SIZE>> Text;
        u16 Offset = 4;                   // pixels above the text of a line
        u8 Zebra = 1;                     // every second line on grey
        u8 Graphic = 0;                   // 1 = grid of buttons
        u8 Framed = 1;                    // grid: hidden lines keep their place
        i32 Slots = 0;                    // grid: places
        u8 Has_Icons = 0;                 // grid: a shown line has a picture
        u8 Graph_Mode = 0;                // grid: 1 = texts without their number
        std::vector<u32> Icon_Nb;         // per line: picture, 0 none
        u32 Title[2] = {};                // grid: menu texts, 0 none
        u16 Grid[5] = {1, 200, 50, 6, 6}; // columns, width, height, gaps
    } Menu;
    struct {
        i32 Nb = 0;
        std::vector<u8> Enable, DispMode;
        std::vector<std::array<char, FN_LABEL_SIZE>> Text;
    } FnKey;
    struct {
        u32 Period = 0; // s, 0 none
        void (*Fn)() = nullptr;
        u32 Data = 0;
    } Refresh;
};
inline T_menu_gen menu_gen;

void init_GenericMenu(T_menu_gen* page, i32 lines, i32 keys);
void free_GenericMenu(T_menu_gen* page);

// Runs the page and returns the code that ended it: NAV_ENTRY + line (Enter, touch, digit, letter), KEY_F1 + k for an
// enabled function key (when F1 is enabled, Enter gives KEY_F1), KEY_ESC, KEY_ROOT, an icon key. *choice: line from 0.
u16 Menu_manage(i32* choice);
// The line that the operator wants to edit, from 1, by the code that ended the page; that code becomes KEY_NONE.
// 0 = none, and the code stays.
i32 Menu_Edit_Line(u16* code, i32 choice);
void disp_Break_Point(); // shows "Stop point reached" in the comment line while the machine stands at one

// Set the text of a line, from 1: its number "%2i) ", the menu or comment text, then " : " and the value.
void Menu_set_Line(i32 line, const char* text); // without number and value
void Menu_set_Text(i32 line, i32 menu_text);
void Menu_set_Text_Str(i32 line, i32 menu_text, const char* value);
void Menu_set_Value_Int(i32 line, i32 comment, i32 value);
void Menu_set_Str_Int(i32 line, const char* text, i32 value);
void Menu_set_Str_YesNo(i32 line, const char* text, u8 value);

void Menu_enable(i32 line, u8 on);
void Menu_Fn_enable(u16 key, u8 on); // key code or index
void Menu_set_Image(i32 line, u32 picture);
void Menu_set_Title(i32 title, u32 menu_text); // 1 or 2
void Menu_Effects(u16 offset, u8 zebra);
void Menu_Graphic(u8 on);
void Menu_Graphic_Light(u8 on); // grid that closes up over hidden lines
void Menu_Graph_Mode(u8 mode);
void Menu_Graph_Size(u16 columns, u16 width, u16 height, u16 gap_x, u16 gap_y);

void Show_Title(const u32* menu_texts, i32 count); // the title box of picture screens
void Show_Title_str(const char* texts, i32 count, i32 size_of_each);
