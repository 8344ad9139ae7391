#pragma once
// What the dialogs of this folder share.
#include "gui/Draw.h"
#include "gui/Keycode.h"
#include "hmi/DFB_Modal.h"
#include "records/McState.h"
#include <vector>

// Default fonts and these colours. Measures texts at once, draws when a window is opened for it.
T_TextCtx make_Ctx(const T_Rgb& text, const T_Rgb& back, u8 back_mode);
IDirectFBWindow* open_Window(i32 x, i32 y, i32 width, i32 height, T_TextCtx* ctx);

// Who takes touches and keys: the dialog on top. It takes over from what lies beneath, a page or another dialog,
// and gives all of it back when it closes; so a question may come at any moment.
struct T_TouchState {
    std::vector<T_Button> Buttons, List; // the live ones of `but` from DIALOG_BUTTONS on, and of `ilist`
    T_KbdModal Keyboard;
    u32 Mode = 0;
    u8 Stop = 0;
};
constexpr i32 DIALOG_BUTTONS = 6;
void take_Touches(T_TouchState* before);
void give_Back_Touches(T_TouchState* before);

struct T_Dialog {
    T_TouchState Before;
    IDirectFBWindow *Back = nullptr, *Window = nullptr;
    IDirectFBSurface* Back_Surface = nullptr;
    T_TextCtx Ctx; // texts and buttons in the window
};
// Takes the touches, forbids the stop window and lays the veil; close_Dialog undoes all of it.
void open_Dialog(T_Dialog* dialog, const T_Rgb& text, const T_Rgb& back, u8 back_mode);
void open_Dialog_Window(T_Dialog* dialog, i32 x, i32 y, i32 width, i32 height, u16 frame);
void show_Dialog_Window(T_Dialog* dialog, u8 opacity = 255); // with all that was drawn so far
void close_Dialog(T_Dialog* dialog);

// Of texts with null after the last; nb: their number.
i32 widest_of(const T_TextCtx& ctx, const char* const* texts, i32* nb);

// Comment texts of the entry dialogs.
constexpr i32 COMMENT_CURRENT = 470, COMMENT_MIN = 471, COMMENT_MAX = 472, COMMENT_NEW = 473;

// The next key, with a blinking cursor at x, y meanwhile. KEY_NONE when the application stops or unwinds.
u16 wait_Key_At_Cursor(T_TextCtx* ctx, i32 x, i32 y);
void put_Cell(T_TextCtx* ctx, i32 x, i32 y, const char* text); // on the dialog's ground, shown at once
