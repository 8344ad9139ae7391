// The three rows of picture buttons of the icon layout.
#include "Log.h"
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "screens/HMI_Icons.h"

void Set_Main_Icons_Text() {
    my_assert(Theme.MainIcons.Nb == 6);
    for (i32 i = 0; i < 6; i++) dfb_button_set_ntext(&imenu[i], i + 1);
}

static void init_Icon(T_Button* button, const T_ThemeIcons& theme, i32 i, i32 x, i32 y, bool animate,
                      u16 key) {
    static constexpr T_Rgb BLACK = {};
    dfb_init_button(get_dfb_button_ctx(), button);
    dfb_button_animate(button, animate);
    dfb_button_set_position(button, x, y);
    dfb_button_set_imgpack(button, static_cast<u16>(theme.Img.X + i * theme.Img.DX), theme.Img.Y, theme.Img.W,
                           theme.Img.H);
    dfb_button_set_colors(button, BLACK, theme.Color_Active, theme.Color_Glow, theme.Color_Normal,
                          theme.Color_Disabled);
    dfb_button_glow_effect(button, (theme.Flags & 2) != 0);
    dfb_button_set_key(button, key);
}

void Create_Main_Menu_icons() {
    DisplayLock lock(mutex_Display);
    const T_ThemeIcons& main = Theme.MainIcons;
    my_assert(Theme.MainIcons.Nb == 6);
    DFB_Nb_imenu = main.Nb;
    for (i32 i = 0; i < DFB_Nb_imenu; i++)
        init_Icon(&imenu[i], main, i, main.X, main.Y + i * main.Step, (main.Flags & 1) != 0,
                  static_cast<u16>(KEY_ICON_MAIN + i));
    Set_Main_Icons_Text();

    const T_ThemeSubIcons& sub = Theme.SubIcons;
    DFB_Nb_isub = std::min<i32>(sub.Nb, std::size(isub));
    for (i32 i = 0; i < DFB_Nb_isub; i++)
        init_Icon(&isub[i], sub, i, sub.X + i * sub.Step, sub.Y, (sub.Flags & 2) != 0,
                  static_cast<u16>(KEY_ICON_SUB + i));
    Update_Sub_Icon_Menu(1);

    my_assert(Screen.Functions.Lines == 1);
    my_assert(Screen.Functions.Nb <= 9);
    DFB_Nb_ifn = static_cast<i32>(Screen.Functions.Nb);
    const T_ThemeImg& img = Theme.Functions.Img;
    for (i32 i = 0; i < DFB_Nb_ifn; i++) {
        dfb_init_button(get_dfb_button_ctx(), &ifn[i]);
        dfb_button_set_position(&ifn[i], Screen.Functions.Pos[i].X, Screen.Functions.Pos[i].Y);
        dfb_button_set_imgpack(&ifn[i], static_cast<u16>(img.X + i * img.DX), img.Y, img.W, img.H);
        dfb_button_set_key(&ifn[i], static_cast<u16>(KEY_F1 + i));
    }

    for (i32 i = 0; i < DFB_Nb_imenu; i++) {
        dfb_button_show(&imenu[i], 1);
        dfb_button_enable(&imenu[i], 1);
        dfb_button_set_text_position(&imenu[i], static_cast<i16>(main.Text_X), static_cast<i16>(main.Text_Y));
    }
    for (i32 i = 0; i < DFB_Nb_isub; i++) {
        dfb_button_enable(&isub[i], 1);
        dfb_button_set_text_position(&isub[i], static_cast<i16>(sub.Text1_X), static_cast<i16>(sub.Text1_Y));
    }
}

// ---- Function keys

void dfb_fn_enable_v0(T_menu_gen* menu, i32 text, u16 key) {
    const i32 k = key - KEY_F1;
    if (k < 0 || k >= menu->FnKey.Nb) return;
    get_TextFunction(text, menu->FnKey.Text[k].data(), FN_LABEL_SIZE);
    menu->FnKey.Enable[k] = 1;
}

void dfb_fn_enable_v1(T_menu_gen* menu, i32 text, u16 key) {
    dfb_fn_enable_v0(menu, text, key);
    T_Button* button = dfb_get_menu_button(key);
    if (button == nullptr) return;
    char label[FN_LABEL_SIZE];
    get_TextFunction(text, label);
    dfb_button_set_text(button, label);
    dfb_fn_icon(button, text);
}

void dfb_fn_icon(T_Button* button, i32 icon) {
    static constexpr i32 WITH_PICTOGRAM[] = {1, 3, 2, 13, 9, 52}; // function texts, in the strip's order
    if (icon == -1) return;
    const auto& strip = Theme.Functions.Icon;
    const auto* found = std::find(std::begin(WITH_PICTOGRAM), std::end(WITH_PICTOGRAM), icon);
    if (found == std::end(WITH_PICTOGRAM)) {
        dfb_button_set_icon(button, 0, 0, 0, 0, 0);
    } else {
        const i32 k = static_cast<i32>(found - WITH_PICTOGRAM);
        dfb_button_set_icon(button, 1, static_cast<u16>(strip.X + k * strip.DX), strip.Y, strip.W, strip.H);
    }
}

void dfb_fn_disp(u16 key, i32 icon, const char* label, u8 active) {
    T_Button* button = dfb_get_menu_button(key);
    if (button == nullptr) return;
    dfb_fn_icon(button, icon);
    dfb_button_set_text(button, label);
    dfb_button_enable(button, 1);
    dfb_button_set_state(button, active != 0);
    dfb_button_show(button, 1);
}

void dfb_fn_disable() {
    for (i32 i = 0; i < DFB_Nb_ifn; i++) {
        dfb_button_enable(&ifn[i], 0);
        dfb_button_show(&ifn[i], 0);
    }
}

i32 dfb_fn_get_state(u16 key) {
    const T_Button* button = dfb_get_menu_button(key);
    return button ? dfb_button_get_state(button) : -1;
}
