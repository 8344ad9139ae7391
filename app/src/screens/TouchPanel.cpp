/*
 * Turns one key press or one touch into at most one key code per call. get_Keycode_DFB asks the
 * keyboard first and the touch only when no key came, then lets the virtual keyboard, the button
 * rows and the stop window change or take the result. The fifo is read only when nothing is left
 * after the buttons, so that order decides who wins when several have something to offer.
 */
#include "screens/TouchPanel.h"
#include "gui/DFB_Buttons.h"
#include "gui/Draw.h"
#include "hmi/DFB_Modal.h"
#include "screens/HMI.h"
#include "screens/HMI_Stop.h"

static u16 plain_Key(DFBInputDeviceKeyIdentifier id) {
    static const struct {
        DFBInputDeviceKeyIdentifier Id;
        u16 Key;
    } KEYS[] = {{DIKI_ESCAPE, KEY_ESC},         {DIKI_DELETE, KEY_ESC},      {DIKI_ENTER, KEY_ENTER},
                {DIKI_KP_ENTER, KEY_ENTER_PAD}, {DIKI_INSERT, KEY_OK},       {DIKI_BACKSPACE, KEY_DELETE},
                {DIKI_LEFT, KEY_LEFT},          {DIKI_RIGHT, KEY_RIGHT},     {DIKI_UP, KEY_UP},
                {DIKI_DOWN, KEY_DOWN},          {DIKI_PAGE_UP, KEY_PAGE_UP}, {DIKI_PAGE_DOWN, KEY_PAGE_DOWN}};
    for (const auto& k : KEYS)
        if (k.Id == id) return k.Key;
    // These ranges need identifiers without gaps: DIKI_C lies 2 behind DIKI_A and gives 'A' + 2 =
    // 'C'.
    if (id >= DIKI_A && id <= DIKI_Z) return static_cast<u16>('A' + id - DIKI_A);
    if (id >= DIKI_0 && id <= DIKI_9) return static_cast<u16>('0' + id - DIKI_0);
    if (id >= DIKI_F1 && id <= DIKI_F12) return static_cast<u16>(KEY_F1 + id - DIKI_F1);
    if (id == DIKI_PRINT) PrintScreen_ARM();
    return KEY_NONE;
}

// The next icon that may be chosen, from the current one on; KEY_NONE when there is none.
static u16 walk_Icons(i32 current, i32 step, i32 last_start, i32 last, i32 (*active)(i32), u16 first_key) {
    // current counts from 1, i from 0: with current 3 and step 1 the first icon tried is index 3.
    // A current of 0 starts at -1 and ends at once. last_start 6 with last 7 lets a step from 6
    // reach 7, where the walk stops.
    for (i32 i = current - 1; i >= 0 && i <= last_start;) {
        i += step;
        if (i >= 0 && i <= last && active(i)) return static_cast<u16>(first_key + i);
    }
    return KEY_NONE;
}

static u16 control_Key(DFBInputDeviceKeyIdentifier id) {
    if (id >= DIKI_1 && id <= DIKI_6)
        return is_menu_active(id - DIKI_1) ? static_cast<u16>(KEY_ICON_MAIN + id - DIKI_1) : KEY_NONE;
    if (id == DIKI_UP || id == DIKI_DOWN)
        return walk_Icons(hmi_loop_str.Main_Last, id == DIKI_UP ? -1 : 1, 5, 5, is_menu_active,
                          KEY_ICON_MAIN);
    if (id == DIKI_LEFT || id == DIKI_RIGHT)
        return walk_Icons(hmi_loop_str.Sub_Selected, id == DIKI_LEFT ? -1 : 1, 6, 7, is_submenu_active,
                          KEY_ICON_SUB);
    return KEY_NONE;
}

static u16 alt_Key(DFBInputDeviceKeyIdentifier id) {
    if (id >= DIKI_1 && id <= DIKI_9)
        return is_submenu_active(id - DIKI_1) ? static_cast<u16>(KEY_ICON_SUB + id - DIKI_1) : KEY_NONE;
    if (id < DIKI_F10 || id > DIKI_F12 || !dfb_modal_stop_enabled()) return KEY_NONE;
    u16 key = static_cast<u16>(KEY_STOP_FIRST + id - DIKI_F10);
    Manage_Stop_Key(&key);
    return key;
}

static u16 poll_Keys() {
    DFBInputEvent event;
    if (!next_Event(kb_buffer, true, &event) || event.type != DIET_KEYPRESS ||
        !is_touchMode_Mode_KEYBOARD() || Touch_Pause.refuses())
        return KEY_NONE;
    // The whole modifier set must match, so Control and Alt together give no key.
    switch (static_cast<i32>(event.modifiers)) {
    case 0: return plain_Key(event.key_id);
    case DIMM_CONTROL: return control_Key(event.key_id);
    case DIMM_ALT: return alt_Key(event.key_id);
    default: return KEY_NONE;
    }
}

static bool is_Touch(u16 key) { return key == KEY_TOUCH_PRESS || key == KEY_TOUCH_RELEASE; }

static bool offer_Touch(T_Button* buttons, i32 nb) {
    for (i32 i = 0; i < nb; i++)
        if (dfb_button_manage(&buttons[i])) return true;
    return false;
}

u16 get_Keycode_DFB(u8 no_buttons) {
    u16 key = poll_Keys();
    if (key == KEY_NONE) key = read_Touch();
    if (is_Touch(key) && !is_touchMode_Mode_TOUCHSCREEN()) key = KEY_NONE;
    if (no_buttons) {
        Stop_Touched = 0;
        dfb_remove_modal_stop();
        return key == KEY_NONE ? pop_Key_Fifo() : key;
    }
    manage_vkbd(&key);
    if (is_Touch(key)) {
        bool taken = false; // every row sees the touch, also after another row took it
        for_Rows([&](T_Button* row, i32 nb) { taken |= offer_Touch(row, nb); });
        if (taken) key = KEY_NONE;
    }
    // A touch taken by a button is KEY_NONE by now, so a waiting key can follow in the same poll.
    if (key == KEY_NONE) key = pop_Key_Fifo();
    // Checked behind the fifo, so that a start key from there passes here too; Start_Pause is
    // asked only while no stop is shown.
    if (key == KEY_ICON_START && !is_Stop_Shown() && Start_Pause.refuses()) key = KEY_NONE;
    manage_stop(&key);
    return key;
}
