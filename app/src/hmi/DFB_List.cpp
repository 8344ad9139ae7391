// The list box, and the scroll bar of list pages.
#include "Log.h"
#include "gui/DFB_Image.h"
#include "hmi/Modal.h"

u32 dfb_show_listbox(const char* const* items, i32 preselected, i32 anchor_x, i32 anchor_y) {
    static constexpr i32 ROWS = 11, ROW_H = 36, GAP = 30, MAX_W = 740;
    T_TextCtx ctx = make_Ctx(Theme.Color[1], Theme.Color[0], 1);
    i32 nb_buttons;
    const i32 widest = widest_of(ctx, items, &nb_buttons);
    my_assert(nb_buttons < 22);
    if (nb_buttons == 0) return static_cast<u32>(-1);
    if (preselected >= nb_buttons) preselected = 0;

    const i32 columns = (nb_buttons - 1) / ROWS + 1;
    i32 item_w = widest + 20, width = columns * (item_w + GAP) - GAP;
    if (width > MAX_W) {
        width = MAX_W;
        item_w = (MAX_W + GAP - GAP * columns) / columns;
    }
    const i32 height = ROW_H * std::min(nb_buttons, ROWS), x = anchor_x - width / 2, y = anchor_y - height;
    T_TouchState before;
    take_Touches(&before);
    IDirectFBWindow* window;
    {
        DisplayLock lock(mutex_Display);
        window = open_Window(x, y, width, height, &ctx);
        for (i32 i = 0; i < nb_buttons; i++) {
            T_Button* b = &ilist[i];
            dfb_init_button(&ctx, b);
            dfb_button_set_imgpack(b, 99, 1105, 104, 108);
            dfb_button_set_key(b, static_cast<u16>('0' + i));
            dfb_button_set_text(b, items[i]);
            dfb_button_set_position(b, i / ROWS * (item_w + GAP), i % ROWS * ROW_H);
            dfb_button_set_size(b, static_cast<u16>(item_w), ROW_H);
            dfb_button_set_state(b, i == preselected);
            dfb_button_show(b, 1);
        }
        show_Window(window, 255);
        DFB_Nb_ilist = nb_buttons;
    }
    drain_Keys();

    u32 result;
    for (;;) {
        const u16 key = get_Keycode();
        result = key;
        if (key >= '0' && key <= '0' + 22) result = key - u32{'0'};
        if (result != key || is_IconKey(key) || key == KEY_ESC || key == KEY_OK || !McState.Run ||
            Screen.GoRoot)
            break;
    }
    DisplayLock lock(mutex_Display);
    for (i32 i = 0; i < nb_buttons; i++) dfb_destroy_button(&ilist[i]);
    close_Window(window, ctx.Surface);
    give_Back_Touches(&before);
    return result;
}

// ---- Scroll bar

static T_BarGraphEntry* lift() {
    return index_BarGraph_Lift_V < 0 ? nullptr : &BarGraph[index_BarGraph_Lift_V];
}

void init_Lift() {
    index_BarGraph_Lift_V = -1;
    if (!get_Index_BarGraph(&index_BarGraph_Lift_V)) return;
    const T_ZonePos& line = Screen.Menu.Pos[0];
    dfb_init_BarGraph(primary, lift());
    dfb_BarGraph_set_imgpack_Multi_Vert(lift(), 717, 556, 90, 432);
    dfb_BarGraph_set_position(lift(), line.X_End - 25, line.Y);
    dfb_BarGraph_set_offset(lift(), 18);
}

void free_Lift() {
    free_Index_BarGraph(index_BarGraph_Lift_V);
    index_BarGraph_Lift_V = -1;
}

static void set_Lift(i32 index, i32 first, i32 visible, i32 total) {
    if (index < 0) return;
    dfb_BarGraph_set_den(&BarGraph[index], total);
    dfb_BarGraph_set_state(&BarGraph[index], visible);
    dfb_BarGraph_set_begin(&BarGraph[index], first - 1);
}

void disp_Lift_V(i32 first, i32 visible, i32 total) {
    if (lift() == nullptr) return;
    dfb_BarGraph_show(lift(), 0);
    if (total <= 1 || first < 1 || first > total || visible <= 0 || visible >= total ||
        first + visible - 1 > total)
        return;
    set_Lift(index_BarGraph_Lift_V, first, visible, total);
    dfb_BarGraph_show(lift(), 1);
}

u16 Screen_Menu_EndPos_X() {
    const u16 end = Screen.Menu.Pos[0].X_End;
    if (lift() != nullptr && lift()->Show) return static_cast<u16>(end - 26);
    return Theme.IconMode == 1 && (get_button_field() & 8) ? static_cast<u16>(end - 30) : end;
}

static u16 manage_Lift_Pressed(i32 index, i32 value) {
    if (index != index_BarGraph_Lift_V || lift() == nullptr || value == lift()->Begin) return KEY_NONE;
    return value > lift()->Begin ? KEY_PAGE_DOWN : KEY_PAGE_UP;
}

u16 get_Touch_LIFT(u16 key) {
    i32 index, value;
    if (key != KEY_TOUCH_PRESS || !get_Touch_Index_BarGraph(&index, &value)) return key;
    return manage_Lift_Pressed(index, value);
}
