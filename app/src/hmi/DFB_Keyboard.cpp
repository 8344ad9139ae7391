// The on-screen keyboard. Dialogs only switch it on and off; the key poll opens, serves and closes it (manage_vkbd).
#include "hmi/Modal.h"
#include <cstring>

struct T_Kbd_Key {
    const char* Caption;
    u16 Key;
    i32 Width = 1; // units
};
static constexpr i32 NUM_ROW = 4, ALPHA_ROW = 14, SHIFT = 26; // units in a row; index of the key
// clang-format off
static constexpr T_Kbd_Key kbd_num[] = {
    {"1", '1'}, {"2", '2'}, {"3", '3'}, {"ESC", KEY_ESC},
    {"4", '4'}, {"5", '5'}, {"6", '6'}, {"+", '+'},
    {"7", '7'}, {"8", '8'}, {"9", '9'}, {"-", '-'},
    {"0", '0'}, {".", '.'}, {"DEL", KEY_DELETE}, {"OK", KEY_ENTER_PAD}};
static constexpr T_Kbd_Key kbd_alpha[] = {
    {"ESC", KEY_ESC, 2}, {"1", '1'}, {"2", '2'}, {"3", '3'}, {"4", '4'}, {"5", '5'}, {"6", '6'}, {"7", '7'},
    {"8", '8'}, {"9", '9'}, {"0", '0'}, {"Back", KEY_DELETE, 2},
    {"A", 'A'}, {"B", 'B'}, {"C", 'C'}, {"D", 'D'}, {"E", 'E'}, {"F", 'F'}, {"G", 'G'}, {"H", 'H'}, {"I", 'I'},
    {"J", 'J'}, {"K", 'K'}, {"L", 'L'}, {"M", 'M'}, {"N", 'N'},
    {"Shift", KEY_NONE, 2}, {"O", 'O'}, {"P", 'P'}, {"Q", 'Q'}, {"R", 'R'}, {"S", 'S'}, {"T", 'T'}, {"U", 'U'},
    {"V", 'V'}, {"W", 'W'}, {"X", 'X'}, {"Y", 'Y'}, {"Z", 'Z'},
    {"-", '-'}, {"+", '+'}, {"/", '/'}, {".", '.'}, {" ", ' ', 5}, {"_", '_'}, {"\\", '\\'}, {"*", '*'},
    {"Enter", KEY_ENTER_PAD, 2}};
// clang-format on

// ---- Touch modes

void set_touchMode(u32 mode) { _touchMode = mode; }
static u8 is_touchMode_ModeX(u32 bits) { return (_touchMode & bits) == bits; }
u8 is_touchMode_Mode_KEYBOARD() { return is_touchMode_ModeX(1); }
u8 is_touchMode_Mode_TOUCHSCREEN() { return is_touchMode_ModeX(2); }
u8 is_touchMode_Mode_VIRTUAL_KBD() { return is_touchMode_ModeX(4); }

void enable_virtual_kbd(i32 x, i32 y, const char* kind) {
    KbdModal.Opacity = 255;
    KbdModal.Numeric = std::strcmp(kind, "alpha") != 0;
    KbdModal.X = x;
    KbdModal.Y = y;
    set_touchMode(7);
    drain_Keys(); // the first poll opens the keyboard
}

static void dfb_remove_vkeyboard() {
    DisplayLock lock(mutex_Display);
    for (i32 i = 0; i < KbdModal.Nb_Keys; i++) dfb_destroy_button(&KbdModal.Keys[i]);
    close_Window(KbdModal.Window, KbdModal.Surface);
    KbdModal.Nb_Keys = 0;
    KbdModal.Shown = 0;
}

void disable_virtual_kbd() {
    set_touchMode(3);
    drain_Keys();
    if (KbdModal.Shown) dfb_remove_vkeyboard(); // nothing is polled any more when the application stops
}

// ---- Window

static void init_Key(T_Button* b, const T_Kbd_Key& key, i32 x, i32 y) {
    static constexpr T_Rgb RED = {255, 125, 115}, GREEN = {95, 225, 125};
    dfb_init_button(&KbdModal.Ctx, b);
    if (KbdModal.Numeric)
        dfb_button_set_imgpack(b, 605, 159, 45, 135);
    else if (key.Width == 1)
        dfb_button_set_imgpack(b, 654, 159, 55, 120);
    else if (key.Width == 2)
        dfb_button_set_imgpack(b, 712, 159, 110, 120);
    else
        dfb_button_set_imgpack(b, 521, 1322, 275, 120);
    dfb_button_set_text_position(b, static_cast<i16>(Theme.Kbd.Text_X), static_cast<i16>(Theme.Kbd.Text_Y));
    const T_Rgb& color = key.Key == KEY_ESC ? RED : key.Key == KEY_ENTER_PAD ? GREEN : Theme.Kbd.Text;
    dfb_button_set_color(b, color, color);
    dfb_button_set_position(b, x, y);
    dfb_button_set_text(b, key.Caption);
    dfb_button_set_key(b, key.Key);
    dfb_button_show(b, 1);
}

static void dfb_show_vkeyboard() {
    DisplayLock lock(mutex_Display);
    T_KbdModal& k = KbdModal;
    const i32 width = k.Numeric ? 180 : 800, height = k.Numeric ? 180 : 160;
    const i32 x = std::min(k.X, k.Numeric ? 620 : 1), y = std::min(k.Y, k.Numeric ? 420 : 440);
    k.Caps = 0;
    k.Ctx = make_Ctx(Theme.Color[0], k.Numeric ? Theme.Param.Color_Back : Theme.Kbd.Back, 0);
    k.Ctx.Font_CJK = but_chi;
    k.Window = open_Window(x, y, width, height, &k.Ctx);
    k.Surface = k.Ctx.Surface;
    k.Surface->Clear(k.Surface, Theme.Kbd.Back[0], Theme.Kbd.Back[1], Theme.Kbd.Back[2],
                     k.Numeric ? 0 : static_cast<u8>(Theme.Kbd.Alpha)); // the keypad lies on the dialog

    const T_Kbd_Key* keys = k.Numeric ? kbd_num : kbd_alpha;
    k.Nb_Keys = static_cast<i32>(k.Numeric ? std::size(kbd_num) : std::size(kbd_alpha));
    for (i32 i = 0, row = 0, units = 0; i < k.Nb_Keys; i++) {
        if (k.Numeric)
            init_Key(&k.Keys[i], keys[i], units * 45, row * 45);
        else
            init_Key(&k.Keys[i], keys[i], units * 55 + (row % 2 ? 29 : 2), row * 40);
        units += keys[i].Width;
        if (units < (k.Numeric ? NUM_ROW : ALPHA_ROW)) continue;
        units = 0;
        row++;
    }
    flip_All(k.Surface);
    show_Window(k.Window, k.Opacity);
    k.Shown = 1;
}

static void dfb_vkbd_caps() {
    if (KbdModal.Numeric) return;
    KbdModal.Caps = !KbdModal.Caps;
    for (i32 i = 0; i < KbdModal.Nb_Keys; i++) {
        u16 key = kbd_alpha[i].Key;
        if (key < 'A' || key > 'Z') continue;
        if (KbdModal.Caps) key = static_cast<u16>(key + 'a' - 'A');
        const char caption[] = {static_cast<char>(key), 0};
        dfb_button_set_key(&KbdModal.Keys[i], key);
        dfb_button_set_text(&KbdModal.Keys[i], caption);
    }
}

void manage_vkbd(u16* key) {
    const bool wanted = is_touchMode_Mode_VIRTUAL_KBD();
    if (wanted && !KbdModal.Shown) dfb_show_vkeyboard();
    if (!wanted && KbdModal.Shown) dfb_remove_vkeyboard();
    if (!KbdModal.Shown || (*key != KEY_TOUCH_PRESS && *key != KEY_TOUCH_RELEASE)) return;
    for (i32 i = 0; i < KbdModal.Nb_Keys; i++) {
        if (!dfb_button_manage(&KbdModal.Keys[i])) continue;
        if (i == SHIFT && !KbdModal.Numeric && *key == KEY_TOUCH_PRESS) dfb_vkbd_caps();
        *key = KEY_NONE;
        return;
    }
}
