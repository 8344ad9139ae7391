/*
 * Keeps the function keys of a page and the buttons on the screen in step. A page holds a label
 * and an enable flag for each key; the _v0 function fills only these, while _v1 fills them first
 * and then labels the button. The functions that take a key code look its button up and do nothing
 * on the screen if there is none.
 */
#include "hmi/sgr2dfb_Menu.h"
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"

// ---- Function keys

void dfb_fn_enable_v0(T_menu_gen* menu, i32 text, u16 key) {
    // Signed, so that a code below KEY_F1 turns negative and is rejected like one past the page's
    // last key.
    const i32 k = key - KEY_F1;
    if (k < 0 || k >= menu->FnKey.Nb) return;
    get_TextFunction(text, menu->FnKey.Text[k].data(), FN_LABEL_SIZE);
    menu->FnKey.Enable[k] = 1;
}

static void dfb_fn_icon(T_Button* button, i32 icon) {
    static constexpr i32 WITH_PICTOGRAM[] = {FN_SWITCH_OFF, FN_SAVE, FN_LOAD, FN_EDIT,
                                             FN_APPLY,      FN_USER}; // function texts, in the strip's order
    if (icon == -1) return;
    const auto& strip = Theme.Functions.Icon;
    // The position in the table is the place in the strip: FN_EDIT is the fourth entry, so k = 3
    // and its picture starts at X + 3 * DX. Any other text removes the pictogram, whereas -1
    // leaves it alone.
    const auto* found = std::find(std::begin(WITH_PICTOGRAM), std::end(WITH_PICTOGRAM), icon);
    if (found == std::end(WITH_PICTOGRAM)) {
        dfb_button_set_icon(button, 0, 0, 0, 0, 0);
    } else {
        const i32 k = static_cast<i32>(found - WITH_PICTOGRAM);
        dfb_button_set_icon(button, 1, static_cast<u16>(strip.X + k * strip.DX), strip.Y, strip.W, strip.H);
    }
}

void dfb_fn_enable_v1(T_menu_gen* menu, i32 text, u16 key) {
    // Comes first, so the page has its label even when the key has no button. The button gets only
    // caption and pictogram here; dfb_fn_disp enables and shows it.
    dfb_fn_enable_v0(menu, text, key);
    T_Button* button = dfb_get_menu_button(key);
    if (button == nullptr) return;
    char label[FN_LABEL_SIZE];
    get_TextFunction(text, label);
    dfb_button_set_text(button, label);
    dfb_fn_icon(button, text);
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

void dfb_button_set_ntext(T_Button* b, i32 text) {
    char label[100];
    get_TextButton(text, label);
    dfb_button_set_text(b, label);
}
