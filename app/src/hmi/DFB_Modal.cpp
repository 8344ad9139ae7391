#include "hmi/DFB_Modal.h"
#include "Clock.h"
#include "gui/DFB_Image.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Modal.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include <cstdio>
#include <cstring>
#include <utility>

// ---- Frame and placing

static struct T_Modal_Position {
    i32 X = 0, Y = 0;
    u32 Alpha = 255;
} Modal_Position;
void dfb_set_modal_position(i32 x, i32 y, u32 alpha) { Modal_Position = {x, y, alpha}; }

// Darkens the screen.
static void dfb_show_back_modal(IDirectFBWindow** window, IDirectFBSurface** surface) {
    DisplayLock lock(mutex_Display);
    *window = open_Window(0, 0, SCREEN_W, SCREEN_H, surface);
    (*surface)->Clear(*surface, 20, 20, 20, 85);
    flip_All(*surface);
    show_Window(*window, 255);
}

static void dfb_disable_back_modal(IDirectFBWindow* window, IDirectFBSurface* surface) {
    DisplayLock lock(mutex_Display);
    close_Window(window, surface);
}

void FillWindowThemeTo(IDirectFBSurface* to, u16 width, u16 height, u16 x, u16 y, u16 style) {
    struct {
        i32 X1, Y1, X2, Y2, CornerW, CornerH;
    } static constexpr PANELS[] = {
        {100, 1056, 140, 1098, 6, 10}, {141, 1056, 180, 1098, 5, 5}, {181, 1056, 220, 1098, 6, 6}};
    const T_ThemeWindow& w = style == 1 ? Theme.WindowAlarm : Theme.Window;
    auto frame = PANELS[0];
    if (style >= 2 && style <= 4)
        frame = PANELS[style - 2];
    else
        frame = {w.X1, w.Y1, w.X2, w.Y2, Theme.Window.CornerW, Theme.Window.CornerH};
    ResizeBlit(to, MultiSurface, frame.X1, frame.Y1, frame.X2 - frame.X1, frame.Y2 - frame.Y1, x, y, width,
               height, frame.CornerW, frame.CornerH);
}

void DFB_Align_Str_Center(T_TextCtx* ctx, u16 x, u16 y, const char* text) {
    u16 width;
    const i32 mixed = DFB_String_Size2(ctx, text, &width, nullptr);
    DFB_PutStr(ctx, static_cast<u16>(x - width / 2), y, static_cast<u8>(mixed), text, -1);
}
void DFB_Align_Str_Right(T_TextCtx* ctx, u16 x, u16 y, const char* text) {
    SGR_PutStr2(ctx, static_cast<u16>(x - width_of(*ctx, text)), y, text, 1);
}
void DFB_Align_Str_Left(T_TextCtx* ctx, u16 x, u16 y, const char* text) { SGR_PutStr2(ctx, x, y, text, 1); }

void DFB_Clear_Txt_Zone(u16 x, u16 y, i32 characters, i32 anchor) {
    char text[256];
    const std::size_t n = static_cast<std::size_t>(std::clamp<i32>(characters, 0, sizeof text - 1));
    std::memset(text, 'a', n);
    text[n] = 0;
    u16 width, height;
    DFB_String_Size(text, &width, &height);
    if (anchor != 0) x = static_cast<u16>(x - (anchor == 1 ? width : width / 2));
    T_ImageEntry zone;
    zone.Show = 1;
    dfb_Image_set_imgpack_Multi(&zone, x, y, width, height);
    zone.X = x;
    zone.Y = y;
    dfb_Clear_Image(&zone);
}

static void Show_Alarm_Icon(IDirectFBSurface* to, i32 alarm) {
    if (alarm == ALARM_GREASING_DUE)
        blit(to, MultiSurface, 773, 350, 44, 44, 20, 32);
    else
        blit(to, MultiSurface, 200, 165, 44, 44, 20, 32);
}

// ---- What dialogs share

T_TextCtx make_Ctx(const T_Rgb& text, const T_Rgb& back, u8 back_mode) {
    T_TextCtx ctx;
    ctx.Font = dflt_font;
    ctx.Font_CJK = chinese;
    ctx.Color_Text = ctx.Dflt_Text = text;
    ctx.Color_Back = ctx.Dflt_Back = back;
    ctx.Back_Mode = ctx.Dflt_Mode = back_mode;
    return ctx;
}

IDirectFBWindow* open_Window(i32 x, i32 y, i32 width, i32 height, T_TextCtx* ctx) {
    IDirectFBWindow* window = open_Window(x, y, width, height, &ctx->Surface);
    ctx->Back_Surface = ctx->Surface;
    ctx->Origin = {x, y}; // for is_Touched: touches come in screen coordinates
    return window;
}

i32 widest_of(const T_TextCtx& ctx, const char* const* texts, i32* nb) {
    i32 widest = 0;
    for (*nb = 0; texts[*nb] != nullptr; ++*nb) widest = std::max(widest, width_of(ctx, texts[*nb]));
    return widest;
}

// Moves live buttons into `to`, with their labels and pictures, and leaves empty ones.
static void set_Aside(T_Button* buttons, i32 nb, std::vector<T_Button>* to) {
    to->assign(buttons, buttons + std::max(nb, 0));
    std::fill_n(buttons, to->size(), T_Button());
}

void take_Touches(T_TouchState* before) {
    DisplayLock lock(mutex_Display);
    set_Aside(but + DIALOG_BUTTONS, DFB_Nb_Buttons - DIALOG_BUTTONS, &before->Buttons);
    set_Aside(ilist, DFB_Nb_ilist, &before->List);
    DFB_Nb_Buttons = std::min(DFB_Nb_Buttons, DIALOG_BUTTONS);
    DFB_Nb_ilist = 0;
    before->Keyboard = std::exchange(KbdModal, T_KbdModal());
    before->Mode = std::exchange(_touchMode, 3);
    before->Stop = std::exchange(Stop_Allowed, 0);
    begin_TouchPause();
}

void give_Back_Touches(T_TouchState* before) {
    DisplayLock lock(mutex_Display);
    std::copy(before->Buttons.begin(), before->Buttons.end(), but + DIALOG_BUTTONS);
    std::copy(before->List.begin(), before->List.end(), ilist);
    DFB_Nb_Buttons = std::min(DFB_Nb_Buttons, DIALOG_BUTTONS) + static_cast<i32>(before->Buttons.size());
    DFB_Nb_ilist = static_cast<i32>(before->List.size());
    KbdModal = before->Keyboard;
    _touchMode = before->Mode;
    Stop_Allowed = before->Stop;
    begin_TouchPause();
}

void open_Dialog(T_Dialog* dialog, const T_Rgb& text, const T_Rgb& back, u8 back_mode) {
    take_Touches(&dialog->Before);
    dfb_show_back_modal(&dialog->Back, &dialog->Back_Surface);
    dialog->Ctx = make_Ctx(text, back, back_mode);
}

void open_Dialog_Window(T_Dialog* dialog, i32 x, i32 y, i32 width, i32 height, u16 frame) {
    dialog->Window = open_Window(x, y, width, height, &dialog->Ctx);
    FillWindowThemeTo(dialog->Ctx.Surface, static_cast<u16>(width), static_cast<u16>(height), 0, 0, frame);
}

void show_Dialog_Window(T_Dialog* dialog, u8 opacity) {
    flip_All(dialog->Ctx.Surface);
    show_Window(dialog->Window, opacity);
    Touch_Pause.begin(); // anew: drawing has taken some time
}

void close_Dialog(T_Dialog* dialog) {
    {
        DisplayLock lock(mutex_Display);
        close_Window(dialog->Window, dialog->Ctx.Surface);
    }
    dfb_disable_back_modal(dialog->Back, dialog->Back_Surface);
    give_Back_Touches(&dialog->Before);
}

void put_Cell(T_TextCtx* ctx, i32 x, i32 y, const char* text) {
    DisplayLock lock(mutex_Display);
    SGR_PutStr2(ctx, static_cast<u16>(x), static_cast<u16>(y), text, 1);
}

// The cursor is a bar below the text. A character of the font could reach beyond its cell and leave a rest behind.
static void put_Cursor(const T_TextCtx* ctx, i32 x, i32 y, bool on) {
    IDirectFBSurface* to = surface_of(ctx);
    if (to == nullptr) return;
    DisplayLock lock(mutex_Display);
    u16 width, height;
    DFB_String_Size2(ctx, "0", &width, &height);
    set_Color(to, on ? ctx->Color_Text : ctx->Color_Back);
    to->FillRectangle(to, x, y + height - 3, width, 2);
    flip_Region(to, x, y, x + width, y + height, DSFLIP_NONE);
}

u16 wait_Key_At_Cursor(T_TextCtx* ctx, i32 x, i32 y) {
    i64 last = clock_ms();
    bool on = false;
    u16 key;
    while ((key = get_Keycode()) == KEY_NONE && McState.Run && !Screen.GoRoot) {
        if (clock_ms() - last <= 500) continue;
        last = clock_ms();
        on = !on;
        put_Cursor(ctx, x, y, on);
    }
    put_Cursor(ctx, x, y, false);
    return McState.Run && !Screen.GoRoot ? key : KEY_NONE;
}

// ---- Confirmation

struct T_Alarm_State { // a dialog with a callback (ErrState.Confirm_Fn) closes when any of these changes
    i32 Nb = get_Nb_Alarms_Display();
    u8 Displayed = ErrState.Displayed, Displayed_Esc = ErrState.Displayed_Esc, Power_On = ErrState.Power_On;
    bool operator!=(const T_Alarm_State& o) const {
        return Nb != o.Nb || Displayed != o.Displayed || Displayed_Esc != o.Displayed_Esc ||
               Power_On != o.Power_On;
    }
};

static i32 place(i32 wanted, i32 size, i32 room) {
    return wanted == 0 ? (room - size) / 2 : wanted > 0 ? wanted : room - size + wanted;
}

// The dialog's keys: entries 6 and 7 of the general buttons, live while it is open.
static void show_Dialog_Buttons(T_TextCtx* ctx, u16 kind, bool alarm, i32 width, i32 height) {
    const bool yes_no = kind == 8, one = kind == 1 || kind == 2;
    const i32 nb = kind == 16 ? 0 : one ? 1 : 2;
    for (i32 i = 0; i < 2; i++) {
        T_Button* b = &but[6 + i];
        const bool ok = i == 0 && kind != 2;
        char caption[TEXT_SIZE] = "";
        if (yes_no) get_TextMenu(ok ? MENU_YES : MENU_NO, caption);
        dfb_init_button(ctx, b);
        dfb_button_set_imgpack(b, alarm ? 172 : 88, 251, 79, 117);
        dfb_button_set_key(b, ok ? KEY_OK : KEY_ESC);
        dfb_button_set_text_position(b, 0, 8);
        dfb_button_set_text(b, yes_no ? caption : ok ? "OK" : "ESC");
        dfb_button_set_position(b, one ? (width - 78) / 2 : (width - 186) / 2 + 108 * i, height - 56);
        dfb_button_enable(b, i < nb);
        dfb_button_show(b, i < nb);
    }
    DFB_Nb_Buttons = 8;
}

static u16 wait_Answer(const T_Alarm_State& before, i32 (*confirm)(u16*, void*), void* context) {
    for (;;) {
        u16 key = get_Keycode();
        if (!McState.Run) return KEY_ESC;
        if (confirm != nullptr && (T_Alarm_State() != before || confirm(&key, context) == 1)) return key;
        if (key == KEY_ENTER || key == KEY_ENTER_PAD) key = KEY_OK;
        if (key == KEY_OK || key == KEY_ESC || key == '1' || key == '2') return key;
    }
}

// On a text terminal: the whole question in the comment line, the answer with the keys; lists count from 1.
static u16 ask_Terminal(const char* const* lines, bool list) {
    std::string text;
    i32 nb = 0;
    for (; lines[nb] != nullptr; nb++) text += (text.empty() ? "" : " ") + std::string(lines[nb]);
    utf8_copy(Screen.Comment.Text, text.c_str(), TEXT_SIZE);
    disp_CommentText();
    drain_Keys();
    u16 key;
    do {
        key = get_Keycode();
        if (ErrState.Confirm_Fn && ErrState.Confirm_Fn(&key, ErrState.Confirm_Ctx) == 1) break;
        if (key == KEY_ENTER || key == KEY_ENTER_PAD) key = KEY_OK;
        if (list && key > '0' && key < '0' + nb) key = static_cast<u16>(key - '1');
    } while (key != KEY_ESC && key != KEY_OK && key >= nb && McState.Run);
    ErrState.Confirm_Fn = nullptr;
    clear_Comment();
    return McState.Run ? key : u16{KEY_ESC};
}

u16 dfb_show_modal_confirmation(const char* const* lines, u16 flags, i32 parameter) {
    if (lines == nullptr) return KEY_NONE;
    const bool alarm = (flags & 4) != 0, list = flags == 16;
    if (!dlayer) return ask_Terminal(lines, list);
    // Callback and position are for this dialog only, not for another one that opens over it.
    const auto confirm = std::exchange(ErrState.Confirm_Fn, nullptr);
    void* const context = ErrState.Confirm_Ctx;
    const T_Modal_Position wanted = std::exchange(Modal_Position, T_Modal_Position());
    T_Dialog dialog;
    open_Dialog(&dialog, Theme.Color[0], Theme.Color[1], 1);
    const T_Alarm_State before;

    i32 n;
    const i32 widest = widest_of(dialog.Ctx, lines, &n);
    const i32 indent = alarm ? 50 : 0, inner = std::max(widest, 300) + indent;
    i32 width = std::min(inner + 50, SCREEN_W), height = 140;
    if (n > 2 && list) {
        const i32 columns = (n - 2) / 11 + 1;
        height = std::min(36 * n + 68, 504);
        width = std::min(SCREEN_W, std::max(columns * (widest + 50) + 30, inner));
    } else if (n > 2) {
        height = std::min(27 * n + 86, SCREEN_H);
    }
    const i32 x = place(wanted.X, width, SCREEN_W), y = place(wanted.Y, height, SCREEN_H);
    {
        DisplayLock lock(mutex_Display);
        open_Dialog_Window(&dialog, x, y, width, height, alarm ? 1 : 0);
        if (alarm) Show_Alarm_Icon(dialog.Ctx.Surface, parameter);
        set_Color(dialog.Ctx.Surface, alarm ? Theme.WindowAlarm.Color : Theme.Param.Color_Label);
        for (i32 i = 0; i < (list ? std::min(n, 1) : n); i++)
            DFB_Align_Str_Center(&dialog.Ctx, static_cast<u16>((width + indent) / 2),
                                 static_cast<u16>(n == 1 ? 40 : 28 + 27 * i), lines[i]);
        show_Dialog_Buttons(&dialog.Ctx, flags & 27, alarm, width, height);
        show_Dialog_Window(&dialog, static_cast<u8>(wanted.Alpha));
    }
    drain_Keys();

    u16 key = list && n > 0
                  ? static_cast<u16>(dfb_show_listbox(lines + 1, parameter, x + width / 2, y + height - 35))
                  : wait_Answer(before, confirm, context);
    if (!McState.Run) key = KEY_ESC;
    {
        DisplayLock lock(mutex_Display); // the fatal page of another thread may read the buttons
        dfb_destroy_button(&but[6]);
        dfb_destroy_button(&but[7]);
        DFB_Nb_Buttons = DIALOG_BUTTONS;
    }
    close_Dialog(&dialog);
    return key;
}

// ---- Text entry

static i32 get_String_Value_OnModal(T_TextCtx* ctx, u16 x0, u16 y, char* text, i32 size, u8 mode, u8) {
    char typed[80] = "", blanks[81];
    const i32 cell = Screen.CharWidth, max = std::min<i32>(size, sizeof typed) - 1;
    i32 pos = 0, result = 0;
    if (size > 0) *text = 0;
    std::snprintf(blanks, sizeof blanks, "%*s", std::max(max + 2, 1), "");
    put_Cell(ctx, x0 + 1, y, blanks);
    const i32 x = x0 + cell;
    for (;;) {
        const i32 cursor = pos * cell + x + 1;
        const u16 key = wait_Key_At_Cursor(ctx, cursor, y);
        if (key == KEY_NONE || key == KEY_ESC) break;
        if (key == KEY_ENTER || key == KEY_ENTER_PAD) {
            if (pos == 0) break;
            std::memcpy(text, typed, static_cast<std::size_t>(pos) + 1);
            result = 1;
            break;
        }
        if (key == 8 || key == KEY_DELETE) {
            if (pos == 0) continue;
            typed[--pos] = 0;
            put_Cell(ctx, pos * cell + x, y, "  ");
        } else if (key >= ' ' && key < KEY_DELETE && pos < max && !(mode == 2 && std::strchr("+. /", key))) {
            typed[pos++] = static_cast<char>(key);
            typed[pos] = 0;
            if (mode == 1)
                put_Cell(ctx, (pos - 1) * cell + x, y, "*");
            else
                put_Cell(ctx, x, y, typed);
        }
    }
    disp_Prompt();
    return result;
}

i32 dfb_show_modal_Txt(i32 title_text, char* text, i32 size, u8 mode, u8 option) {
    const auto& layout = Theme.Param;
    T_Dialog dialog;
    open_Dialog(&dialog, layout.Color_Text, layout.Color_Back, 0);
    char title[TEXT_SIZE], label[TEXT_SIZE], line[2 * TEXT_SIZE];
    get_TextComment(title_text, title);
    const bool current = mode != 1 && std::strcmp(text, "---") != 0; // shows the text that is there
    size = std::min(size, 40);

    u16 title_height;
    utf8_sprintf(line, "%s :", title);
    DFB_String_Size2(&dialog.Ctx, line, nullptr, &title_height);
    const i32 field = (size + 1) * width_of(dialog.Ctx, "*");
    i32 inner = width_of(dialog.Ctx, line), entry_x;
    if (current) {
        for (i32 comment = TXT_CURRENT_VALUE; comment <= TXT_NEW_VALUE; comment++) {
            get_TextComment(comment, label);
            utf8_sprintf(line, "%s : ", label);
            inner = std::max(inner, field + width_of(dialog.Ctx, line));
        }
        entry_x = layout.Text_X + width_of(dialog.Ctx, line); // behind TXT_NEW_VALUE
    } else {
        inner = std::max(inner, field);
        entry_x = (inner - field + 50) / 2;
    }
    const i32 corner = Theme.Window.CornerH, block = layout.LineHeight * (current ? 2 : 1);
    const i32 width = std::min(inner + 50, SCREEN_W), height = 2 * corner + 88;
    const i32 top = (2 * corner - block - title_height + 88) / 2, entry_y = top + block;
    {
        DisplayLock lock(mutex_Display);
        open_Dialog_Window(&dialog, (SCREEN_W - width) / 2, (SCREEN_H - height) / 2, width, height, 0);
        set_Color(dialog.Ctx.Surface, layout.Color_Label);
        const auto put = [&](i32 y, const char* s) {
            DFB_PutStr(&dialog.Ctx, layout.Text_X, static_cast<u16>(y), 1, s, -1);
        };
        if (current) {
            put(top, title);
            get_TextComment(TXT_CURRENT_VALUE, label);
            utf8_sprintf(line, "%s : %s", label, text);
            put(top + layout.LineHeight, line);
            get_TextComment(TXT_NEW_VALUE, label);
            utf8_sprintf(line, "%s : ", label);
            put(entry_y, line);
        } else {
            utf8_sprintf(line, "%s :", title);
            put(top, line);
        }
        show_Dialog_Window(&dialog);
    }
    drain_Keys();
    enable_virtual_kbd(0, 500, "alpha");
    const i32 result = get_String_Value_OnModal(&dialog.Ctx, static_cast<u16>(entry_x),
                                                static_cast<u16>(entry_y), text, size, mode, option);
    disable_virtual_kbd();
    close_Dialog(&dialog);
    return result;
}
