#pragma once
// What the dialogs of this folder share.
#include "gui/DFB_Modal.h"
#include "gui/Draw.h"
#include "hmi/Keycode.h"
#include "records/McState.h"

// One open dialog: veil, window and a text context of its own whose origin lets its buttons find their
// touches.
struct T_Dialog {
    IDirectFBWindow *Back = nullptr, *Window = nullptr;
    IDirectFBSurface *Back_Surface = nullptr, *Surface = nullptr;
    T_TextCtx Ctx;
};
// Forbids the stop window and lays the veil; close_Dialog undoes both.
void open_Dialog(T_Dialog* dialog);
void open_Dialog_Window(T_Dialog* dialog, i32 x, i32 y, i32 width, i32 height, u16 frame);
void close_Dialog(T_Dialog* dialog);
T_TextCtx make_Ctx(IDirectFBSurface* surface, i32 x, i32 y, const T_Rgb& text, const T_Rgb& back,
                   u8 back_mode);

// The next key, with a blinking cursor at x, y meanwhile. KEY_NONE when the application stops or unwinds.
u16 wait_Key_At_Cursor(T_TextCtx* ctx, i32 x, i32 y);
void put_Cell(T_TextCtx* ctx, i32 x, i32 y, const char* text); // on the dialog's ground, shown at once
