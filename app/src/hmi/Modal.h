#pragma once
// Shared by the dialogs of this folder: window, touch buttons, text entry. Main thread.
#include "gui/Draw.h"
#include "gui/Keycode.h"
#include "hmi/DFB_Modal.h"
#include "records/McState.h"
#include <vector>

// A context with the default fonts and these colours. It can measure texts at once, and draw after open_Window.
T_TextCtx make_Ctx(const T_Rgb& text, const T_Rgb& back, u8 back_mode);
IDirectFBWindow* open_Window(i32 x, i32 y, i32 width, i32 height, T_TextCtx* ctx);

// Touches and keys belong to the dialog on top. When it opens it saves the state of the page or dialog beneath, and
// restores it when it closes; so a question may appear at any moment.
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
// Takes the touches, keeps the stop window from opening and darkens the screen; close_Dialog undoes all of it.
void open_Dialog(T_Dialog* dialog, const T_Rgb& text, const T_Rgb& back, u8 back_mode);
void open_Dialog_Window(T_Dialog* dialog, i32 x, i32 y, i32 width, i32 height, u16 frame);
void show_Dialog_Window(T_Dialog* dialog, u8 opacity = 255); // after everything has been drawn into it
void close_Dialog(T_Dialog* dialog);

// Width in pixels of the widest text. texts: null after the last; *nb becomes their number.
i32 widest_of(const T_TextCtx& ctx, const char* const* texts, i32* nb);

// The next key, with a blinking cursor at x, y meanwhile. KEY_NONE when the application stops or unwinds.
u16 wait_Key_At_Cursor(T_TextCtx* ctx, i32 x, i32 y);
void put_Cell(T_TextCtx* ctx, i32 x, i32 y, const char* text); // on the dialog's background, shown at once
