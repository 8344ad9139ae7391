// Pictures and keys of the control pages: yarn pickers, carriage travel, intarsia blow, upper take-down, Z relays. The
// pages themselves stand with their devices. A page calls init_Disp_X, then disp_X_State in a loop under mutex_Display,
// and free_Image_X when it closes.
#include "devices/Pictures.h"
#include "gui/DFB_Theme.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Slots.h"
#include "records/Knitting.h"
#include "records/Screen.h"

// Slots of the pictures on the open page. A negative value means that there is no picture, and
// code that looks up or changes a slot has to allow for it.
static i32 index_YP_L = -1, index_YP_R = -1, index_CarLength = -1, index_Blow = -1;
static i32 index_Relay_Z[4] = {-1, -1, -1, -1}; // relays 1 to 3

void disp_Title_Ctrl(i32 text) {
    const u32 texts[] = {MENU_CONTROLS, static_cast<u32>(text)};
    Show_Title(texts, 2);
}

static void init_State_Picture(i32* slot, const T_PackRect& picture, i32 x, i32 y) {
    DisplayLock lock(mutex_Display);
    // Without a free slot the page opens all the same and lacks this picture. Otherwise content
    // and place are set before the picture becomes visible.
    if (!take_Picture(slot)) return;
    set_Picture(*slot, picture);
    move_Picture(*slot, x, y);
    show_Picture(*slot, 1);
}

// ---- Keys of the page. They send F1, F2 ... in the order in which they are added, unless `key` is given.

constexpr T_PackRect NO_ICON = {0, 0, 0, 0}, ICON_ON = {422, 224, 22, 22}, ICON_OFF = {444, 224, 22, 22};

static void set_Label(T_Button* button, i32 function_text) {
    char label[TEXT_SIZE];
    get_TextFunction(function_text, label);
    dfb_button_set_text(button, label);
}
// DFB_Nb_ilist is both the next free entry and the source of the key: the third key added stands
// in ilist[2] and sends F3. Pages address their keys by this position, so the order of the calls
// matters and the list must be empty when a page opens.
static void add_Key(i32 x, i32 y, i32 function_text, const T_PackRect& icon = NO_ICON, u16 key = 0) {
    DisplayLock lock(mutex_Display);
    T_Button* button = &ilist[DFB_Nb_ilist];
    dfb_init_button(get_dfb_button_ctx(), button);
    dfb_button_set_key(button, key ? key : static_cast<u16>(KEY_F1 + DFB_Nb_ilist));
    dfb_button_set_position(button, x, y);
    dfb_button_set_imgpack(button, 99, 1105, 104, 108);
    // Width 0, as in NO_ICON, means a key without an icon.
    if (icon.Width) dfb_button_set_icon(button, 1, icon.X, icon.Y, icon.Width, icon.Height);
    set_Label(button, function_text);
    dfb_button_enable(button, 1);
    dfb_button_show(button, 1);
    // Counted last, when the button is complete.
    DFB_Nb_ilist++;
}
static void free_Keys() {
    const i32 nb = DFB_Nb_ilist;
    // The list counts as empty before its buttons are destroyed, so code that goes by the count no
    // longer reaches them.
    DFB_Nb_ilist = 0;
    for (i32 i = 0; i < nb; i++) dfb_destroy_button(&ilist[i]);
}
// Must add the first two keys of a page, because show_OnOff expects "on" in ilist[0] and "off" in
// ilist[1].
static void add_OnOff(i32 x, i32 y) {
    add_Key(x, y, FN_ON, ICON_ON);
    add_Key(x + 208, y, FN_OFF, ICON_OFF);
}
static void show_OnOff(bool on) {
    dfb_button_set_state(&ilist[0], on);
    dfb_button_set_state(&ilist[1], !on);
}

// ---- Yarn pickers: arms that reach out of the machine

static void set_State_YarnPick_Ctrl(i32 slot, u8 state) {
    // The further the arm reaches out, the more rows of its picture are shown. A state without a
    // height gives 0 and leaves the picture as it is.
    const i32 height = state == 0 ? 60 : state == 1 ? 130 : state == 2 ? 230 : state == NOT_KNOWN ? 42 : 0;
    if (slot < 0 || height == 0) return;
    const bool left = slot == index_YP_L;
    set_Picture(slot, {static_cast<u16>(left ? 1200 : 1250), 260, 50, static_cast<u16>(height)});
    // Subtracting the height keeps the lower edge fixed at centre_Y(160) + 185. Height 60 starts
    // at +125 and height 230 at -45, so the arm grows upwards. The arms, 50 wide, touch the left
    // and right edges of the machine picture, which is 345 wide.
    move_Picture(slot, centre_X(345) + (left ? -50 : 345), centre_Y(160) + 185 - height);
}

void init_Disp_YarnPick_Ctrl() {
    const i32 x = centre_X(345), y = centre_Y(160);
    disp_Title_Ctrl(MENU_YARN_PICKERS);
    draw_Once({835, 260, 345, 160}, x, y);
    // The left side gets F1 to F3 and the right side F4 to F6, in the order initialise, down, up.
    // Changing the order of these calls changes what the keys send.
    for (i32 side : {x - 154, x + 395}) {
        add_Key(side, y + 145, FN_INITIALISE, {505, 224, 19, 22});
        add_Key(side, y + 55, FN_DOWN, {486, 224, 19, 22});
        add_Key(side, y - 45, FN_UP, {467, 224, 19, 22});
    }
    DisplayLock lock(mutex_Display);
    for (i32* slot : {&index_YP_L, &index_YP_R}) {
        take_Picture(slot);
        set_State_YarnPick_Ctrl(*slot, 1);
        show_Picture(*slot, 1);
    }
}
void disp_YarnPick_State(i8 left, i8 right) {
    // Hidden while height and position change, because these are two separate steps.
    show_Picture(index_YP_L, 0);
    set_State_YarnPick_Ctrl(index_YP_L, static_cast<u8>(left));
    show_Picture(index_YP_L, 1);
    show_Picture(index_YP_R, 0);
    set_State_YarnPick_Ctrl(index_YP_R, static_cast<u8>(right));
    show_Picture(index_YP_R, 1);
}
void free_Image_YarnPick() {
    free_Picture(&index_YP_L);
    free_Picture(&index_YP_R);
    free_Keys();
}

// ---- Carriage travel

static T_PackRect picture_of_CarLength(u8 long_travel) {
    // The two pictures, 150 high, lie directly below one another: short travel at 1292, long
    // travel at 1292 + 150 = 1442.
    return {823, static_cast<u16>(long_travel ? 1442 : 1292), 500, 150};
}
void init_Disp_CarLength_Ctrl() {
    disp_Title_Ctrl(MENU_CARRIAGE_TRAVEL);
    add_OnOff(centre_X(312), centre_Y(150) + 200);
    // Long travel is a first guess, until disp_CarLength_State sets picture and keys to the real
    // state.
    init_State_Picture(&index_CarLength, picture_of_CarLength(1), centre_X(500), centre_Y(150));
}
void disp_CarLength_State(u8 long_travel) {
    show_OnOff(long_travel);
    change_Picture(index_CarLength, picture_of_CarLength(long_travel));
}
void free_Image_CarLength() {
    free_Picture(&index_CarLength);
    free_Keys();
}

// ---- Intarsia blow

static T_PackRect picture_of_Blow(u8 on) { return {1400, static_cast<u16>(on ? 74 : 0), 98, 74}; }
void init_Disp_Blow_Ctrl() {
    disp_Title_Ctrl(MENU_INTARSIA_BLOW);
    draw_Once({823, 1126, 500, 166}, centre_X(500), centre_Y(166));
    add_OnOff(centre_X(312), centre_Y(166) + 216);
    // The small picture has its own slot, so it can change over the background, which is drawn
    // once.
    init_State_Picture(&index_Blow, picture_of_Blow(1), centre_X(98), centre_Y(74));
}
void disp_Blow_State(u8 on) {
    show_OnOff(on);
    change_Picture(index_Blow, picture_of_Blow(on));
}
void free_Image_Blow() {
    free_Picture(&index_Blow);
    free_Keys();
}

// ---- Upper take-down

void init_Disp_TkDwUp_Ctrl() {
    disp_Title_Ctrl(MENU_UPPER_TAKE_DOWN);
    const T_ZonePos& zone = Screen.Menu.Pos[0];
    // The two pictures, 318 wide, share the width with gaps of q, 2q and q. A zone 1000 wide gives
    // q = (1000 - 636) / 4 = 91: the pictures start at 91 and 591, and 91 remain at the right. The
    // keys stand right below the third picture, as 122 + 105 = 227.
    const i32 x = zone.X, y = zone.Y + 16, q = (zone.X_End - x - 636) / 4, keys_Y = y + 9 * q + 227;
    draw_Once({840, 571, 318, 122}, x + q, y + 5 * q);
    draw_Once({840, 449, 318, 122}, x + 3 * q + 318, y + 5 * q);
    draw_Once({1020, 700, 140, 105}, centre_X(140), y + 9 * q + 122);
    add_Key(centre_X(104), keys_Y, FN_OPEN);
    add_Key(x + 104, keys_Y, FN_SPEED);
    // As the third key it would send F3, so F6 is given explicitly. Its place in ilist[2] is what
    // disp_TkDwUp_State relies on.
    add_Key(zone.X_End - 208, keys_Y, FN_TORQUE_OFF, NO_ICON, KEY_F6);
}
void disp_TkDwUp_State(u8 released) {
    // The label names what a press will do, not the present state: with the rollers released it
    // offers to switch the torque on.
    set_Label(&ilist[2], released == 1 ? FN_TORQUE_ON : FN_TORQUE_OFF);
    dfb_button_set_state(&ilist[2], released);
}
void free_Image_TkDwUp() { free_Keys(); }

// ---- Z relays

static T_PackRect picture_of_Relay(u8 state) {
    // Three pictures, 85 high, one below the other: unknown at 495, off at 580, on at 665. Any
    // value other than 0 and NOT_KNOWN is drawn as on.
    return {1370, static_cast<u16>(state == 0 ? 580 : state == NOT_KNOWN ? 495 : 665), 86, 85};
}
void init_Disp_Relay_Z_Ctrl() {
    disp_Title_Ctrl(MENU_Z_RELAYS);
    // Three pictures 86 wide at steps of 172 take 2 * 172 + 86 = 430.
    const i32 x = centre_X(430), y = centre_Y(85);
    for (i32 i = 0; i < 3; i++) {
        // Shown as unknown until the page passes the real states to disp_Relay_Z_State. Slot i + 1
        // makes the index equal to the relay number.
        init_State_Picture(&index_Relay_Z[i + 1], picture_of_Relay(NOT_KNOWN), x + 172 * i, y);
        const char label[] = {' ', ' ', ' ', ' ', ' ', static_cast<char>('1' + i), 0};
        DisplayLock lock(mutex_Display);
        SGR_PutStr2(current_ctx, static_cast<u16>(x + 172 * i), static_cast<u16>(y + 85), label, 1);
    }
}
void disp_Relay_Z_State(const u8* states) { // entries 1 to 3
    for (i32 n = 1; n <= 3; n++) change_Picture(index_Relay_Z[n], picture_of_Relay(states[n]));
}
// A negative picture number must not match the slot of a picture that was not loaded, which is -1
// too.
i32 get_IDSt_Relay_Z(i32 picture) {
    for (i32 n = 1; n <= 3; n++)
        if (picture >= 0 && index_Relay_Z[n] == picture) return Relay_Z.ID[n];
    return 0;
}
void free_Image_Relay_Z() {
    // This page adds no keys, so there are none to free.
    for (i32 n = 1; n <= 3; n++) free_Picture(&index_Relay_Z[n]);
}
