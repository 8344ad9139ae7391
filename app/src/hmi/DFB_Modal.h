#pragma once
// Dialogs. Each darkens the screen behind it, keeps the stop window from opening, reads keys through get_Keycode only,
// and ends when the application stops. Main thread; they wait, so never call them with mutex_Display held.
#include "gui/DFB_Buttons.h"

struct T_ModDefParam;

// ---- Frame and placing
// Place of the next confirmation dialog only: 0 centred, positive from left or top, negative from right or bottom.
void dfb_set_modal_position(i32 x, i32 y, u32 alpha);

inline u8 Stop_Allowed = 1; // the stop window (screens/HMI_Stop.h) may open: not while a dialog is shown
inline void Allow_Stop() { Stop_Allowed = 1; }
inline void Disallow_Stop() { Stop_Allowed = 0; }

// Framed panel. style: 0 dialog, 1 alarm dialog, 2 to 4 panels. The caller flips.
void FillWindowThemeTo(IDirectFBSurface* to, u16 width, u16 height, u16 x, u16 y, u16 style);
void DFB_Align_Str_Center(T_TextCtx* ctx, u16 x, u16 y, const char* text); // without a box
void DFB_Align_Str_Right(T_TextCtx* ctx, u16 x, u16 y, const char* text);  // ends at x
void DFB_Align_Str_Left(T_TextCtx* ctx, u16 x, u16 y, const char* text);
void DFB_Clear_Txt_Zone(u16 x, u16 y, i32 characters, i32 anchor); // anchor: 0 left, 1 right, else centre

// ---- Questions
// flags: ASK_... (hmi/Questions.h); the first line of a list is its title. parameter: alarm number, or preselected line
// of the list. Gives KEY_OK (also for yes), KEY_ESC (also for no), '1', '2', or the chosen line. The only dialog that
// also works on a text terminal: there it asks in the comment line.
u16 dfb_show_modal_confirmation(const char* const* lines, u16 flags, i32 parameter);
// mode: 0 text, 1 masked, 2 host name. 1 when a text was accepted; else `text` is empty.
i32 dfb_show_modal_Txt(i32 title, char* text, i32 size, u8 mode, u8 option);

struct T_ValueRequest {
    i32 Min = 0;
    i32 Value = 0;          // kind 0
    u16* Address = nullptr; // kind 1: the four parts
    i32 Max = 0;
    const char* Title = nullptr;
};
i32 dfb_show_modal_MDP(T_ValueRequest* request, u8 kind); // kind: 0 number, 1 IPv4 address. 1 when accepted

// ---- Lists
// At most 21 items, null after the last. x, y: bottom centre. The chosen item, or the key that ended the list.
u32 dfb_show_listbox(const char* const* items, i32 preselected, i32 x, i32 y);

inline i32 index_BarGraph_Lift_V = -1; // scroll bar of the list page
void init_Lift();
void free_Lift();
void disp_Lift_V(i32 first, i32 visible, i32 total); // first counts from 1; hidden when all is visible
u16 Screen_Menu_EndPos_X();                          // where menu texts must end
u16 get_Touch_LIFT(u16 key); // makes KEY_PAGE_DOWN or _UP of a touch beside the bar's thumb

// ---- On-screen keyboard
struct T_KbdModal {
    i32 X = 0, Y = 0;
    u8 Opacity = 255;
    u8 Numeric = 0;
    IDirectFBWindow* Window = nullptr;
    IDirectFBSurface* Surface = nullptr;
    T_TextCtx Ctx;
    T_Button Keys[48];
    i32 Nb_Keys = 0;
    u8 Shown = 0;
    u8 Caps = 0; // 1 = small letters
};
inline T_KbdModal KbdModal;
inline u32 _touchMode = 3; // accepted: 1 keys, 2 touches; wanted: 4 on-screen keyboard

void enable_virtual_kbd(i32 x, i32 y, const char* kind); // "alpha", else numeric
void disable_virtual_kbd();
void manage_vkbd(u16* key); // at every key poll
void set_touchMode(u32 mode);
u8 is_touchMode_Mode_KEYBOARD();
u8 is_touchMode_Mode_TOUCHSCREEN();
u8 is_touchMode_Mode_VIRTUAL_KBD();
