#pragma once
// Touch buttons, and the value selector and check box of the settings pages. Almost every picture is a
// rectangle of the picture pack "BIG.png"; a button's rectangle holds its three states one below the other:
// normal, active, disabled. A released button puts its key into the key queue. Main thread, under
// mutex_Display.
#include "gui/DFB_Theme.h"
#include "gui/Keycode.h"

struct T_Button {
    u8 Enable = 0;
    u8 Show = 0;
    i32 State = 0;  // 1 = active
    u8 ImgPack = 0; // 1 = its picture is in the pack, at Img_X, Img_Y
    u16 Img_X = 0, Img_Y = 0;
    i32 X = 0, Y = 0, Width = 0, Height = 0; // in the context's surface
    T_Rgb Color_Back = {};
    u16 Key = KEY_NONE;
    IDirectFBSurface* Surface = nullptr; // own picture; without any picture, filled with Color_Back
    u16 Img_W = 0, Img_H = 0;            // of one state
    u16 Icon_X = 0, Icon_Y = 0, Icon_W = 0, Icon_H = 0;
    u16 Icon_FixX = 0, Icon_FixY = 0, Icon_PosX = 0, Icon_PosY = 0;
    i16 Text_FixX = 0, Text_FixY = 0; // 0 = centred
    u16 Text_PosX = 0, Text_PosY = 0;
    char* Text = nullptr; // the button's own copy
    u8 CJK = 0;
    u16 Text_W = 0;
    i16 Text_Len = -1; // bytes drawn
    T_Rgb Color_Active = {}, Color_Glow = {}, Color_Normal = {}, Color_Disabled = {};
    T_TextCtx* Ctx = nullptr;
    u8 Icon = 0;
    u8 Pressed = 0;
    u8 Animate = 1; // pressed look
    u8 Glow = 0;
    u8 Toggle = 0;
};

inline IDirectFBSurface* MultiSurface = nullptr; // the picture pack

// But[0..5] general buttons of the theme, 6 and 7 those of the dialogs. The counts say how many are live.
inline T_Button but[10], imenu[6], isub[10], ifn[10], ilist[64];
inline i32 DFB_Nb_Buttons = 0, DFB_Nb_imenu = 0, DFB_Nb_isub = 0, DFB_Nb_ifn = 0, DFB_Nb_ilist = 0;
template <class Use> void for_Rows(Use use) { // calls use(buttons, their number) for each of these arrays
    use(but, DFB_Nb_Buttons);
    use(imenu, DFB_Nb_imenu);
    use(isub, DFB_Nb_isub);
    use(ifn, DFB_Nb_ifn);
    use(ilist, DFB_Nb_ilist);
}

void dfb_init_button(T_TextCtx* ctx, T_Button* button);
void dfb_destroy_button(T_Button* button);

// These draw the button again when something visible has changed.
void dfb_button_show(T_Button* button, u8 show);
void dfb_button_enable(T_Button* button, u8 enable);
void dfb_button_set_state(T_Button* button, i32 state);
i32 dfb_button_get_state(const T_Button* button);
void dfb_button_set_position(T_Button* button, i32 x, i32 y);
void dfb_button_set_size(T_Button* button, u16 width, u16 height);
void dfb_button_set_imgpack(T_Button* button, u16 x, u16 y, u16 width, u16 total_height);
void dfb_button_set_image(T_Button* button, const char* file);
void dfb_button_set_icon(T_Button* button, u8 flag, u16 x, u16 y, u16 width, u16 height);
void dfb_button_set_text(T_Button* button, const char* text);
void dfb_button_set_text_position(T_Button* button, i16 x, i16 y);
void dfb_button_set_color(T_Button* button, const T_Rgb& background, const T_Rgb& text);
void dfb_button_set_colors(T_Button* button, const T_Rgb& background, const T_Rgb& active, const T_Rgb& glow,
                           const T_Rgb& normal, const T_Rgb& disabled);
// These draw nothing.
void dfb_button_animate(T_Button* button, u8 on);
void dfb_button_glow_effect(T_Button* button, u8 on);
void dfb_button_toggle(T_Button* button, u8 on);
void dfb_button_set_key(T_Button* button, u16 key);

bool is_Touched(const T_Button* button); // the last touch lies on it
i32 dfb_button_manage(T_Button* button); // takes the last touch when it lies on the button: 1, else 0
void release_Buttons();                  // draws every pressed button as released; no key follows

void dfb_load_image_pack(const char* file);
void dfb_destroy_image_pack();
// Draws a picture in another size: its edges and middle are stretched, its corners are not. Returns the library's
// results, or-ed.
i32 ResizeBlit(IDirectFBSurface* to, IDirectFBSurface* from, i32 sx, i32 sy, i32 sw, i32 sh, i32 x, i32 y,
               i32 w, i32 h, i32 corner_w, i32 corner_h);
inline i32 ResizeBlit(IDirectFBSurface* to, IDirectFBSurface* from, i32 sx, i32 sy, i32 sw, i32 sh, i32 x,
                      i32 y, i32 w, i32 h, i32 corner) {
    return ResizeBlit(to, from, sx, sy, sw, sh, x, y, w, h, corner, corner);
}

void set_button_field(i32 field); // shows general button k when bit k + 1 is set
i32 get_button_field();
void DFB_Fatal_Buttons(); // only OK, for the fatal-error page
i32 is_menu_active(i32 index);
i32 is_submenu_active(i32 index);
T_Button* dfb_get_menu_button(u16 key); // function key, null when it has no button

// ---- The key at the top right: green it starts a run, red it stops what moves.
constexpr i32 START_STOP = 8;        // its index in `isub`
void set_button_StartStop(u8 start); // 1 start picture, else stop picture
bool is_Stop_Shown();
// 1 = the red key was touched when other touches are dropped. Kept until the stop, or the question how to stop, has
// followed.
inline u8 Stop_Touched = 0;
inline T_TouchPause Start_Pause; // begins when the key turns green

// ---- Value selector: a number between two arrows
struct T_SelectVal {
    i32 Min = 0, Max = 0, Value = 0;
    const char* const* Labels = nullptr; // shown instead of the number, by value
    i16 Text_X = 0, Text_Y = 0;          // x 0 = centred
    u16 X = 0, Y = 0, Width = 0;
    u8 Compact = 0; // 1 = arrows left and right, 42 high; 0 = above and below, 110 high
    u8 Enable = 0;
    u8 Editor = 0; // touching the value opens the numeric entry
    u32 Editor_Title = 0;
    const char* Format = nullptr; // one int; from the program's own texts only. Null = "%i"
};
void SelectVal_Init(T_SelectVal* sel, i32 min, i32 max, i32 value, u8 enable);
void SelectVal_Format(T_SelectVal* sel, const char* format, const char* const* labels, i16 text_x,
                      u8 compact);
void SelectVal_Editor(T_SelectVal* sel, u32 title); // comment text, 0 = no editor
void SelectVal_Show(T_SelectVal* sel, u16 x, u16 y, u16 width);
void SelectVal_Display(T_SelectVal* sel);
void SelectVal_Display_Value(T_SelectVal* sel);
void SelectVal_Set_Value(T_SelectVal* sel, i32 value);
void SelectVal_SetMinMax(T_SelectVal* sel, i32 min, i32 max);
i32 SelectVal_Manage(T_SelectVal* sel); // at every key poll; 1 when the operator changed the value

struct T_CheckBox { // 40 x 40
    u8 Checked = 0, Enable = 0;
    u16 X = 0, Y = 0;
};
void CheckBox_Init(T_CheckBox* box, u8 checked, u8 enable);
void CheckBox_Show(T_CheckBox* box, u16 x, u16 y);
void CheckBox_Display(T_CheckBox* box);
void CheckBox_Check(T_CheckBox* box, u8 checked);
void CheckBox_Enable(T_CheckBox* box, u8 enable);
i32 CheckBox_Manage(T_CheckBox* box); // at every key poll; 1 when the operator toggled it
