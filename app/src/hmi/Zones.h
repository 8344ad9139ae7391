#pragma once
// The zones of the screen (header, menu, comment, alarm, function keys) and the functions that draw into them. Most are
// function pointers, the "display slots": first they point to the text layout (suffix _v0), from `init_Machine` on to
// the touch layout (_v1). They may be called at any time, and take `mutex_Display` themselves.
//
// Comment and alarm lines are only stored by their setters, from any thread; the main thread's key poll draws
// them (screens/HMI_Header.h). Everything else here belongs to the main thread.
#include "Types.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/Questions.h"
#include "hmi/sgr2dfb_Menu.h"
#include <string>

struct T_menu_gen;

// ---- The functions behind the slots. Call the slots below instead.
void disp_Header_v0();
void clear_Menu_v0();
void disp_Comment_v0(i32 comment);
void clear_Comment_v0();
void disp_Function_v0(u16 key, const char* label, i32 function, u8 active);
void disp_Function_v1(u16 key, const char* label, i32 function, u8 active);
void disp_Function_Nb_v0(u16 key, i32 function, u8 active);
void disp_Function_Nb_v1(u16 key, i32 function, u8 active);
void clear_AllFunctions_v0();
void clear_AllFunctions_v1();
void clear_Function_v0(u16 key);
void clear_Function_v1(u16 key);
i32 get_touch_lines_v0(i32* key, i32* line);
i32 get_touch_lines_v1(i32* key, i32* line);

// ---- Slots.
inline void (*disp_Header)() = disp_Header_v0; // asks for a repaint of header and messages
void disp_ScreenFrame();
inline void (*clear_Menu)() = clear_Menu_v0;
void disp_Prompt();
inline void (*disp_Comment)(i32 comment) = disp_Comment_v0; // 0 = none
inline void (*clear_Comment)() = clear_Comment_v0;
// Waits for the next key; KEY_NONE when the application stops or all pages close down to the root menu.
u16 get_Char_FromHMI();
// Function keys: key code from KEY_F1, label or function text, shown pressed when `active` is not 0 (pages
// use 8). `function` chooses the pictogram, -1 keeps it.
inline void (*disp_Function_Str_N)(u16 key, const char* label, i32 function, u8 active) = disp_Function_v0;
inline void (*disp_Function_Nb)(u16 key, i32 function, u8 active) = disp_Function_Nb_v0;
inline void (*clear_AllFunctions)() = clear_AllFunctions_v0;
inline void (*clear_Function)(u16 key) = clear_Function_v0;
// Labels a key of a list page and offers it there.
inline void (*dfb_fn_enable)(T_menu_gen* page, i32 function, u16 key) = dfb_fn_enable_v0;
// What the last touch hit: 1 with a key index or a line of the menu zone from 0 (the other is -1), else 0.
inline i32 (*get_touch_lines)(i32* key, i32* line) = get_touch_lines_v0;
void disp_CurrentDate(i64 time);

// A touch on the function-key bar of the text layout becomes KEY_F1 + i, a release KEY_NONE.
u16 get_Touch_Function(u16 key);

// ---- Zones.
i32 init_HMI_v0();                         // lays out the zones, empties the texts; 0
i32 init_HMI_From_Theme(const char* path); // picture pack, theme file, zones; 0 or the theme reader's status
i32 Screen_Menu_Width();                   // pixels
void set_HMI_Menu_Lines(i32 lines);        // 1 to the theme's own count; the zone keeps its height
void reset_HMI_Menu_Lines();               // a page that has changed the number calls this when it closes

u8 Board_V2(); // 1 on the second generation of the computer module

void disp_CommentText(); // shows what stands in `Screen.Comment.Text`
bool is_Refused();       // a run is on: tells the operator that this is not possible now
void put_MenuLine(i32 line, i32 indent, const std::string& text); // pixels; lines from 0
void disp_Menu_Msg(const char* text);                             // a message in the middle of the menu zone

// Cuts a text to a width in pixels, whole characters only; its width then.
i32 string_Trunc(char* text, i32 width);
// Shortens a name to a width in pixels. "..." stands for its middle: names of one collection often differ only at their
// end.
std::string shorten_Name(const std::string& name, i32 width);
