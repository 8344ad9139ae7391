/*
 * Lets the operator end a run at once or at a chosen point, from a list page or a touch window,
 * and draws header icons for what is pending. A later stop is recorded as a bit in Work.Stop or a
 * value in McState; the immediate one calls ctrl_Run_Stop. The list page runs one menu and passes
 * the choice to act_On_Line. The window lives across calls of manage_stop, which opens and closes
 * it, offers it touches and passes keys to Manage_Stop_Key. Both ways share request() and
 * ask_Later_Stop, and redraw the header so that its icons match.
 */
#include "screens/HMI_Stop.h"
#include "Clock.h"
#include "carriage/BatteryRun.h"
#include "carriage/Restart.h"
#include "devices/Greasing.h"
#include "exec/sequences/Sequences.h"
#include "gui/DFB_Buttons.h"
#include "gui/DFB_Image.h"
#include "gui/DFB_Theme.h"
#include "gui/Draw.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Modal.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/Knitting.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Screen.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "screens/HMI_Icons.h"

// ---- Requests

enum T_Request { // in the order of the window's buttons
    // The values index Buttons and TEXTS and are added to KEY_STOP_FIRST, so these must keep the
    // same order: END_OF_PIECE is 4 and its key KEY_STOP_FIRST + 4. AT_TIME and AT_ROW must come
    // last, as everything below AT_TIME is placed and shown as the main column.
    NOW,
    AND_RESTART,
    END_OF_REPEAT,
    END_OF_OUTER_REPEAT,
    END_OF_PIECE,
    END_OF_BATCH,
    END_OF_PRODUCTION,
    POWER_OFF,
    LATER, // shows the next two
    AT_TIME,
    AT_ROW,
    NB_REQUESTS
};

static void request_Now() {
    Buzzer.EndOfWork = 0;
    ctrl_Run_Stop();
    McState.AutoOff = 0;
}

// A repeat can only be left while it has runs to come. level: 0 the innermost, 1 the one around it.
static bool request_Repeat(i32 level) {
    // Without a current command, or with Repeat_Nb at 1 or less, nothing changes and the answer is
    // false. From 2 on the bit is flipped, so a second request takes the first one back.
    const i32 current = CmdManage.READ_CurrentIndex;
    if (current < 0 || CmdStruct[current].Repeats[level].Repeat_Nb <= 1) return false;
    Work.Stop.fetch_xor(level ? STOP_REPEAT_OUTER : STOP_REPEAT_INNER);
    McState.AutoOff = 0;
    return true;
}

// A second request withdraws the first, while set_Stop below leaves its bit set however often it
// is called. Both also clear AutoOff, the request to power off.
static void toggle_Stop(u8 bit) {
    Work.Stop.fetch_xor(bit);
    McState.AutoOff = 0;
}
static void set_Stop(u8 bit) {
    Work.Stop.fetch_or(bit);
    McState.AutoOff = 0;
}

// Requests that the list page and the window handle alike. False: there is no repeat to leave.
static bool request(T_Request what) {
    switch (what) {
    case END_OF_REPEAT: return request_Repeat(0);
    case END_OF_OUTER_REPEAT: return request_Repeat(1);
    case END_OF_PIECE: toggle_Stop(STOP_PIECE); return true;
    case END_OF_BATCH: set_Stop(STOP_BATCH); return true;
    case POWER_OFF: McState.AutoOff = !McState.AutoOff; return true;
    default: return true;
    }
}

static void clear_Later_Stops() {
    McState.AutoOff = 0;
    McState.Break_Time = 0;
    McState.Break_Row = 0;
    McState.Break_Pending = 0;
}

static i32 text_Later(T_Request what) { return what == AT_TIME ? TXT_STOP_AFTER : TXT_STOP_AT_ROW; }

static void ask_Later_Stop(T_Request what) {
    // Runs before the question, so a cancelled question leaves no stop by time or row, and a new
    // one replaces both. The limits 30000 and 10000 fit the i16; an answer of 3600 sets Break_Time
    // one hour ahead.
    clear_Later_Stops();
    i16 value = 0; // seconds, or a row
    if (!get_Short_Value_FromHMI(text_Later(what), &value, 0, what == AT_TIME ? 30000 : 10000)) return;
    if (what == AT_TIME)
        McState.Break_Time = clock_Time() + value;
    else
        McState.Break_Row = static_cast<u16>(value);
}

// ---- The list page

static u16 key_return_Stop() {
    // Leads back to the page that was open before the stop page, through the key of its sub icon:
    // menu 3 with last entry 2 gives KEY_ICON_SUB + 1. An entry of 0 gives KEY_ICON_SUB - 1, fails
    // the range test and returns KEY_ESC.
    const i32 menu = hmi_loop_str.Main_Last;
    if (menu < 2 || menu > 5) return KEY_ESC;
    const i32 code = KEY_ICON_SUB - 1 + sub_Last(menu);
    return code > KEY_ICON_SUB - 1 && code < KEY_ICON_START ? static_cast<u16>(code) : u16(KEY_ESC);
}

// The place in this table is the line number on the page: line n is LINES[n - 1], is enabled by
// Menu_enable(n) and comes back as NAV_ENTRY + n. Moving a line means changing the numbers in
// fill_Stop_Page as well.
static constexpr struct {
    T_Request Request;
    i32 Text;
} LINES[] = {{NOW, MENU_STOP},           {END_OF_REPEAT, MENU_CYCLE}, {END_OF_OUTER_REPEAT, MENU_MAIN_CYCLE},
             {END_OF_PIECE, MENU_PIECE}, {END_OF_BATCH, MENU_BATCH},  {END_OF_PRODUCTION, MENU_PRODUCTION},
             {POWER_OFF, MENU_MACHINE},  {AT_TIME, MENU_TIME},        {AT_ROW, MENU_ROW}};
constexpr i32 NB_LINES = std::size(LINES);

static void fill_Stop_Page(u32 mode) {
    init_GenericMenu(&menu_gen, NB_LINES, 0);
    for (i32 i = 0; i < NB_LINES; i++) Menu_set_Text(i + 1, LINES[i].Text);
    const bool generated = mode == RUN_PRESSON || mode == RUN_PRESSON_COMB || mode == RUN_PRESSOFF_PROGRAM;
    const bool plain = mode == RUN_PRESSOFF || mode == RUN_STANDARD;
    const bool repeatOpen = !(Work.Stop & STOP_REPEAT_INNER);
    // Off in the plain modes. In the generated modes and RUN_KNIT it is on until the inner repeat
    // stop has been requested; in the modes left over it is on regardless.
    Menu_enable(2, !plain && ((!generated && mode != RUN_KNIT) || repeatOpen));
    Menu_enable(3, !plain && !generated);
    Menu_enable(4, !plain && !generated);
    Menu_enable(5, mode == RUN_KNIT && Package.Batch && !(Work.Stop & STOP_BATCH));
    Menu_enable(6, mode == RUN_KNIT && NC_Production_Enabled() && !NC_Production_Stop());
    Menu_enable(7, mode == RUN_KNIT);
}

// False: the choice had no effect, and the page returns the line's own code.
static bool act_On_Line(T_Request what) {
    switch (what) {
    case NOW:
        cat_Prompt(MENU_STOP);
        cancel_Panel_Saved();
        request_Now();
        prev_Prompt();
        return true;
    case END_OF_PRODUCTION: Work.Stop.fetch_or(STOP_PRODUCTION); return true;
    case AT_TIME:
    case AT_ROW:
        disp_Comment(text_Later(what));
        ask_Later_Stop(what);
        clear_Comment();
        return true;
    default: return request(what);
    }
}

static u16 hmi_Work_Run_Stop(u32 mode) {
    static i32 Choice;
    cat_Prompt(MENU_STOP);
    fill_Stop_Page(mode);
    u16 code = Menu_manage(&Choice);
    // Codes NAV_ENTRY + 1 to NAV_ENTRY + 9 are lines: NAV_ENTRY + 4 picks LINES[3], END_OF_PIECE.
    // When act_On_Line returns false, because there is no repeat to leave, the code goes back to
    // the caller unchanged.
    if (code > NAV_ENTRY && code <= NAV_ENTRY + NB_LINES && act_On_Line(LINES[code - NAV_ENTRY - 1].Request))
        code = key_return_Stop();
    free_GenericMenu(&menu_gen);
    disp_Header();
    return code;
}

u16 hmi_Work_Run_Stop_V1(u32 mode) { return hmi_Work_Run_Stop(mode); }
u16 hmi_Stopper_V1() { return hmi_Work_Run_Stop(static_cast<u32>(find_Current_Knitting_Context())); }

// ---- The window
// A title, and a button for each request. The last two, time and row, lie beside the others and are hidden at first.

static struct {
    IDirectFBWindow* Window = nullptr;
    IDirectFBSurface* Surface = nullptr;
    T_TextCtx Ctx;
    T_Button Buttons[NB_REQUESTS];
    i32 Nb_Buttons = 0; // those that take touches
    u8 Shown = 0;
    T_TouchPause Pause; // ignores the second touch of a double tap, which would close the window
} StopModal;

u8 dfb_modal_stop_enabled() { return StopModal.Shown; }

static constexpr i32 TITLE_H = 18, COLUMN_X = 80, COLUMN_W = 80; // above the buttons, as wide as they are

static void draw_Stop_Title() {
    set_Color(StopModal.Surface, {20, 20, 20});
    StopModal.Surface->FillRectangle(StopModal.Surface, COLUMN_X, 0, COLUMN_W, TITLE_H);
    set_Color(StopModal.Surface, Theme.StopText.Color);
    DFB_Align_Str_Center(&StopModal.Ctx, COLUMN_X + COLUMN_W / 2, 2, menu_Text(MENU_STOP).c_str());
}

// Expects the buttons to be disabled beforehand and switches on what the mode allows; a mode
// without a case keeps just NOW. AT_TIME and AT_ROW stay off until show_Later_Buttons.
static void enable_Stop_Buttons(u32 mode) {
    const auto enable = [](T_Request what, bool on) { StopModal.Buttons[what].Enable = on; };
    enable(NOW, true);
    switch (mode) {
    case RUN_KNIT:
        enable(AND_RESTART, !Package.Synth_Panel); // a generated start cannot be restarted
        for (const T_Request what : {END_OF_REPEAT, END_OF_OUTER_REPEAT, END_OF_PIECE, LATER})
            enable(what, true);
        enable(END_OF_BATCH, Package.Batch && !(Work.Stop & STOP_BATCH));
        enable(END_OF_PRODUCTION, NC_Production_Enabled() && !NC_Production_Stop());
        enable(POWER_OFF, !McState.AutoOff); // looks disabled when it is armed
        break;
    case RUN_PRESSON:
    case RUN_PRESSON_COMB:
    case RUN_AUTOSTART_7:
    case RUN_YARNING:
    case RUN_PRESSOFF_PROGRAM: enable(END_OF_REPEAT, !(Work.Stop & STOP_REPEAT_INNER)); break;
    }
}

void dfb_show_modal_stop() {
    static constexpr i32 TEXTS[NB_REQUESTS] = {
        BUTTON_STOP_NOW, BUTTON_RESTART,    BUTTON_CYCLE, BUTTON_MAIN_CYCLE, BUTTON_PIECE, BUTTON_BATCH,
        BUTTON_ORDER,    BUTTON_SWITCH_OFF, BUTTON_MORE,  BUTTON_TIME,       BUTTON_ROW};
    if (StopModal.Shown) return;
    const u32 mode = static_cast<u32>(find_Current_Knitting_Context());
    const bool knit = mode == RUN_KNIT;
    DisplayLock lock(mutex_Display);
    // Shifts the window by the left column and the title, so that the first button lands on the
    // theme's position.
    const i32 x = Theme.StopImg.X - COLUMN_X, y = Theme.StopImg.Y - TITLE_H;
    StopModal.Ctx = make_Ctx(Theme.StopText.Color, Theme.StopText.Color, 1);
    StopModal.Ctx.Font = but_font;
    StopModal.Ctx.Font_CJK = but_chi;
    StopModal.Window = open_Window(x, y, COLUMN_X + COLUMN_W, TITLE_H + (knit ? 380 : 240), &StopModal.Ctx);
    StopModal.Surface = StopModal.Ctx.Surface;
    for (i32 i = 0; i < NB_REQUESTS; i++) {
        T_Button& button = StopModal.Buttons[i];
        dfb_init_button(&StopModal.Ctx, &button);
        dfb_button_set_imgpack(&button, Theme.StopImg.Img_X, Theme.StopImg.Img_Y, Theme.StopImg.Img_W,
                               Theme.StopImg.Img_H);
        dfb_button_set_key(&button, static_cast<u16>(KEY_STOP_FIRST + i));
        // The main buttons lie 40 apart from y = 18, which puts LATER at 18 + 320 = 338; time and
        // row stand to the left at 278 and 318. Outside RUN_KNIT the window is 18 + 240 = 258
        // high, so button 6 would begin just below it and only 0 to 5 take touches.
        dfb_button_set_position(&button, i < AT_TIME ? COLUMN_X : 0,
                                TITLE_H + (i < AT_TIME ? 40 * i : 260 + 40 * (i - AT_TIME)));
        dfb_button_set_text_position(&button, static_cast<i16>(Theme.StopText.X),
                                     static_cast<i16>(Theme.StopText.Y));
        dfb_button_set_ntext(&button, TEXTS[i]);
        button.Enable = 0;
    }
    enable_Stop_Buttons(mode);
    draw_Stop_Title();
    for (i32 i = 0; i < AT_TIME; i++) dfb_button_show(&StopModal.Buttons[i], 1);
    show_Window(StopModal.Window, 255);
    flip_All(StopModal.Surface);
    StopModal.Nb_Buttons = knit ? NB_REQUESTS : 6; // what lies inside the window
    StopModal.Shown = 1;
    StopModal.Pause.begin();
}

void dfb_remove_modal_stop() {
    if (!StopModal.Shown) return;
    DisplayLock lock(mutex_Display);
    // The buttons go before the window they were drawn in. Clearing Shown and Nb_Buttons makes a
    // further call return at once and leaves no button to offer a touch to.
    for (T_Button& button : StopModal.Buttons) dfb_destroy_button(&button);
    close_Window(StopModal.Window, StopModal.Surface);
    StopModal.Window = nullptr;
    StopModal.Surface = nullptr;
    StopModal.Nb_Buttons = 0;
    StopModal.Shown = 0;
}

static void show_Later_Buttons() {
    DisplayLock lock(mutex_Display);
    for (const T_Request i : {AT_TIME, AT_ROW}) {
        dfb_button_enable(&StopModal.Buttons[i], 1);
        dfb_button_show(&StopModal.Buttons[i], 1);
    }
}

void Manage_Stop_Key(u16* key) {
    if (*key < KEY_STOP_FIRST || *key > KEY_STOP_LAST) return;
    const T_Request what = static_cast<T_Request>(*key - KEY_STOP_FIRST);
    *key = KEY_NONE;
    switch (what) {
    case NOW:
        request_Now();
        clear_Alarm();
        break;
    case AND_RESTART:
        // A restart gives the piece up: accepted only when the next one can begin.
        if ((Work.Stop & STOP_AND_RESTART) || (has_Start_Guides() && has_Start_Room()))
            toggle_Stop_And_Restart();
        McState.AutoOff = 0;
        break;
    case END_OF_PRODUCTION: set_Stop(STOP_PRODUCTION); break;
    case LATER: show_Later_Buttons(); break;
    case AT_TIME:
    case AT_ROW:
        Disallow_Stop();
        dfb_remove_modal_stop();
        ask_Later_Stop(what);
        Allow_Stop();
        break;
    // The answer is not needed: with no repeat to leave, the window closes all the same.
    default: request(what);
    }
    disp_Header();
    if (what != LATER) dfb_remove_modal_stop();
}

static void offer_Touch_To_Window(u16* key) {
    DisplayLock lock(mutex_Display);
    T_Button& powerOff = StopModal.Buttons[POWER_OFF];
    const u8 enabled = powerOff.Enable;
    // An armed power-off looks disabled but must still take a touch, so Enable is raised for the
    // search and then put back. Outside RUN_KNIT Nb_Buttons is 6, and index 7 is left alone.
    if (StopModal.Nb_Buttons > POWER_OFF) powerOff.Enable = 1; // so that it can be disarmed
    for (i32 i = 0; i < StopModal.Nb_Buttons; i++) {
        if (!dfb_button_manage(&StopModal.Buttons[i])) continue;
        *key = KEY_NONE;
        break;
    }
    powerOff.Enable = enabled;
}

void manage_stop(u16* key) {
    if (!Stop_Allowed) dfb_remove_modal_stop(); // a dialog has opened over it
    const bool running = is_Machine_Running();
    if (*key == KEY_ICON_START && is_Stop_Shown()) {
        Stop_Touched = 1;
        // When the machine is idle the key passes on, since the same icon then means start.
        if (running) *key = KEY_NONE;
    }
    if (NC_Waiting_StopCode() || !running) {
        dfb_remove_modal_stop();
    } else if (Stop_Touched && Stop_Allowed) { // while a dialog is open, the touch waits
        // Cleared on use, so one touch opens or closes the window once. A touch that Pause refuses
        // is used up without closing it.
        Stop_Touched = 0;
        if (!StopModal.Shown)
            dfb_show_modal_stop();
        else if (!StopModal.Pause.refuses())
            dfb_remove_modal_stop();
    } else if (StopModal.Shown && *key != KEY_NONE) {
        const bool touch = *key == KEY_TOUCH_PRESS || *key == KEY_TOUCH_RELEASE;
        if (touch)
            offer_Touch_To_Window(key);
        else if (*key < KEY_STOP_FIRST || *key > KEY_STOP_LAST)
            dfb_remove_modal_stop();
    }
    // A touch taken by a button leaves KEY_NONE, so the next key in the queue is fetched, and if
    // it is a stop key it is carried out in the same call.
    if (*key == KEY_NONE) *key = pop_Key_Fifo();
    Manage_Stop_Key(key);
}

// ---- Header icons

i32 Header_Top_Icons() {
    // Read once, so that the icons show one state even if Work.Stop changes meanwhile.
    const u8 stop = Work.Stop;
    const struct {
        bool On;
        i32 Picture_Y;
    } icons[] = {
        {McState.AutoOff != 0, 306},
        {get_SavedPanel_State() == 1, 435},
        {(stop & STOP_PIECE) != 0, 460},
        {(stop & STOP_AND_RESTART) != 0, 435},
        {(stop & STOP_REPEAT_OUTER) != 0, 485},
        {(stop & STOP_REPEAT_INNER) != 0, 485},
        {McState.Break_Time || McState.Break_Row, 360},
        {Greasing_Delay_Overpassed() != 0, 386},
    };
    // Icons that are on are packed from the right, 30 pixels apart, in table order. x ends as the
    // next free place and x + 24 is its right edge: 699 with no icon, 675 - 60 + 24 = 639 with
    // two. disp_Header_Panel cuts the title there.
    i32 x = 675;
    for (const auto& icon : icons) {
        if (!icon.On) continue;
        Show_Img_Part(565, icon.Picture_Y, 24, 24, x, 11);
        x -= 30;
    }
    flip_Region(primary, 565, 0, 699, 69, DSFLIP_NONE);
    return x + 24;
}
