// The counter screen of a batch: runs of the whole batch, the pieces and times of each panel, and how far the
// panel in hand has come. Five panels are shown at a time. A panel touched twice gets another number of
// pieces for this cycle.
#include "screens/production/Batches.h"
#include "Clock.h"
#include "carriage/PieceClock.h"
#include "gui/DFB_Image.h"
#include "gui/DFB_Theme.h"
#include "gui/Keycode.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "program/Package.h"
#include "records/Adapt.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "screens/production/Counters.h"
#include "screens/run/Gauges.h"
#include <algorithm>
#include <cstring>

// Places on the screen.
static constexpr i32 ROWS = 5, LIST_X = 110, LIST_X_END = 750, LIST_Y = 290, ROW_H = 34, NAME_X = 115,
                     COUNT_X = 380, LINE_X = 414, DATA_X = 420, FOOTER_Y = 466, BAR_X = 275, BAR_Y = 534,
                     TITLE_X = 440, TITLE_Y = 516, HEADINGS_Y = 272;
static constexpr u16 KEY_BUTTONS = 6; // the page buttons stand behind them in the button table

// First panel number of the last full page: with 7 panels it is 3, showing 3 to 7; with five or
// fewer it stays 1.
static i32 last_Page() { return std::max(Package.Nb - ROWS + 1, 1); }
static bool has_Pages() { return Package.Nb > ROWS; }
// Sample.Current behind the last panel stands for the passage from one panel to the next; there is
// then no piece to time, and draw_Title names both panels.
static bool in_Transition() { return Sample.Current > Package.Nb; }

static std::string base_Name(const char* name) { return {name, std::strcspn(name, ".")}; }

static void put(i32 x, i32 y, const std::string& text) {
    DFB_PutStr(current_ctx, static_cast<u16>(x), static_cast<u16>(y), 1, text.c_str(), -1);
}

// Blue for the panel in hand, else grey; lighter on the dark ground of the selected row.
static void set_Row_Color(i32 panel, i32 selected) {
    const bool in_hand = panel == Package.Current;
    const u8 dark = in_hand ? 0 : 80, light = in_hand ? 128 : 220, shade = panel == selected ? light : dark;
    DFB_Set_Text_Color(shade, shade, in_hand ? 255 : shade);
}

// Ground of a row from x1 to x2: dark when it is selected, else alternating.
static void fill_Row(i32 row, bool selected, i32 x1, i32 x2) {
    const i32 y = LIST_Y + row * ROW_H;
    const u8 ground = selected ? 1 : row % 2 ? 8 : 0;
    if (selected) DFB_Set_Text_Color(90, 90, 90);
    SGR_Fill(static_cast<u16>(x1), static_cast<u16>(y), static_cast<u16>(x2), static_cast<u16>(y + ROW_H - 1),
             ground);
}

// The names and counts left of the line, drawn only on demand. disp_Batch_Panel_Data draws the
// right part on each round of the page loop and starts at LINE_X + 3, so neither wipes the other
// or the line.
static void disp_Batch_Panel_List(i32 first, i32 selected) {
    DisplayFrame frame;
    DFB_Set_L_Context();
    for (i32 row = 0; row < ROWS; row++) {
        const i32 panel = first + row;
        fill_Row(row, panel == selected, LIST_X, LINE_X - 1);
        // Rows behind the last panel are filled first, then skipped, which wipes what an earlier
        // page left there.
        if (panel > Package.Nb) continue;
        const T_PackagePanel& p = Package.Panel[panel];
        char text[TEXT_SIZE];
        set_Row_Color(panel, selected);
        snprintf(text, sizeof text, "%2i %-28.28s", panel, base_Name(p.ModName).c_str());
        string_Trunc(text, COUNT_X - NAME_X - 4);
        put(NAME_X, LIST_Y + 7 + row * ROW_H, text);
        snprintf(text, sizeof text, "%2ix", p.Counter);
        put(COUNT_X, LIST_Y + 7 + row * ROW_H, text);
    }
    Show_V_Line(LINE_X, LIST_Y, 200);
    char label[TEXT_SIZE];
    get_TextMenu(MENU_BATCH, label);
    DFB_Set_Text_Color(0, 0, 0);
    SGR_PutStr(NAME_X, FOOTER_Y + 1, label, 1);
    DFB_Set_Default_Context();
}

// 125 seconds give "   2'05": seven characters, as wide as NO_TIME, so the columns behind keep
// their place.
static std::string minutes(i32 seconds) {
    char text[24];
    snprintf(text, sizeof text, "%4i'%02i", seconds / 60, seconds % 60);
    return text;
}
static std::string hours(const char* before, i32 seconds) {
    char text[40];
    snprintf(text, sizeof text, "%s%4i:%02i'", before, seconds / 3600, seconds % 3600 / 60);
    return text;
}
static const std::string NO_TIME(7, ' ');

// Mean time of a finished piece: a Total of 600 with 4 done gives 150. Takes a pointer because a
// negative mean sets Total to 0 in the batch itself, so drawing can change the record.
static i32 average_Time(T_PackagePanel* panel) {
    if (panel->Done <= 0) return 0; // below 0: a damaged file
    if (panel->Total / panel->Done < 0) panel->Total = 0;
    return panel->Total / panel->Done;
}

// Builds one line of fixed-width columns: pieces of the cycle, time of the piece in hand, average,
// pieces done and total time. Missing values become blanks of the same width, or the figures would
// slide out from under their headings.
static std::string data_of_Panel(i32 n, i64 now) {
    T_PackagePanel& panel = Package.Panel[n];
    const bool running = Work.RunCalc, current = n == Package.Current;
    char text[40];
    std::string line(4, ' ');
    if (!running || current) {
        // While a piece is being knitted it counts as begun: with Current 2 the line shows 3/. In
        // a transition nothing is added.
        const i32 in_hand = running && !in_Transition() ? 1 : 0;
        snprintf(text, sizeof text, "%3i/", panel.Current + in_hand);
        line = text;
    }
    snprintf(text, sizeof text, "%-3i", panel.Cycle);
    line += text;
    const i64 start = panel.Start_Time;
    // A start of 0 means that there is no time to show, and in the very second of the start the
    // column stays blank too.
    const bool knits = running && current && !in_Transition() && start != 0 && now != start;
    line += knits ? minutes(static_cast<i32>(now - start)) : NO_TIME;
    line += minutes(average_Time(&panel));
    snprintf(text, sizeof text, "%4i", +panel.Done);
    return line + hours(text, panel.Total);
}

static void disp_Batch_Panel_Data(i32 first, i32 selected, i64 now) {
    i32 cycle = 0;
    // All panels count here, also those off the page; one without a finished piece adds 0.
    // Averages of 120 and 90 seconds with counters 2 and 3 make 510, shown as 8'30.
    for (i32 n = 1; n <= Package.Nb; n++) cycle += average_Time(&Package.Panel[n]) * Package.Panel[n].Counter;
    const i32 piece = piece_Time();
    DisplayFrame frame;
    DFB_Set_L_Context();
    for (i32 row = 0; row < ROWS; row++) {
        const i32 panel = first + row;
        fill_Row(row, panel == selected, LINE_X + 3, has_Pages() ? LIST_X_END : LIST_X_END + 15);
        if (panel > Package.Nb) continue;
        set_Row_Color(panel, selected);
        put(DATA_X, LIST_Y + 7 + row * ROW_H, data_of_Panel(panel, now));
    }
    DFB_Set_Default_Color();
    DFB_Set_Text_Color(0, 0, 0);
    // The blanks at the front are as wide as the two piece counts, 4 + 3 characters, so the time
    // of the piece stands below its column; four more blanks pass the column of pieces done. The
    // total includes the piece still being knitted.
    const std::string footer = NO_TIME + (piece != 0 ? minutes(piece) : NO_TIME) +
                               (cycle >= 1 ? minutes(cycle) : NO_TIME) + hours("    ", Work.Time + piece);
    SGR_PutStr(DATA_X, FOOTER_Y + 1, footer.c_str(), 1);
    DFB_Set_Default_Context();
}

// 1 when the touch lies on the row that was selected before.
static u8 Select_Batch_Panel(i32 first, i32* selected) {
    if (!mousepos.Pressed || mousepos.X < LIST_X || mousepos.X > LIST_X_END || mousepos.Y < LIST_Y ||
        mousepos.Y >= LIST_Y + ROWS * ROW_H)
        return 0;
    // With first 3, a touch at y 325 gives 3 + 35 / 34 = 4.
    const i32 panel = first + (mousepos.Y - LIST_Y) / ROW_H;
    wait_Touch_Released(); // a touch counts once
    // Panel numbers begin at 1, so a selection of 0 never matches and the caller may use the
    // selection as an index after a result of 1. A touch on an empty row clears the selection.
    if (panel == *selected) return 1;
    *selected = panel <= Package.Nb ? panel : 0;
    return 0;
}

// ---- Page buttons

static void init_Page_Buttons() {
    static constexpr struct {
        u16 Picture, Y, Key;
    } buttons[] = {{604, LIST_Y + 1, KEY_PAGE_UP}, {640, LIST_Y + 129, KEY_PAGE_DOWN}};
    DisplayLock lock(mutex_Display);
    for (i32 i = 0; i < 2; i++) {
        T_Button* button = &but[KEY_BUTTONS + i];
        dfb_init_button(get_dfb_button_ctx(), button);
        dfb_button_set_key(button, buttons[i].Key);
        dfb_button_set_position(button, 760, buttons[i].Y);
        dfb_button_set_imgpack(button, buttons[i].Picture, 668, 30, 123);
    }
    DFB_Nb_Buttons = KEY_BUTTONS + 2;
}
static void show_Page_Buttons(i32 first) {
    DisplayLock lock(mutex_Display);
    for (i32 i = 0; i < 2; i++) {
        // One button at most is on: page down on the first page, page up on the others, and none
        // when five rows hold all panels.
        const u8 on = has_Pages() && (first == 1) == (i == 1);
        dfb_button_enable(&but[KEY_BUTTONS + i], on);
        dfb_button_show(&but[KEY_BUTTONS + i], on);
    }
}
static void free_Page_Buttons() {
    // The count drops before the buttons go, so that the table doesn't count a destroyed one.
    // Takes no lock itself; the caller holds mutex_Display.
    DFB_Nb_Buttons = KEY_BUTTONS;
    for (i32 i = 0; i < 2; i++) dfb_destroy_button(&but[KEY_BUTTONS + i]);
}

// ---- Page

static void put_Comment(i32 x, i32 y, i32 comment) {
    char text[TEXT_SIZE];
    get_TextComment(comment, text);
    SGR_PutStr(static_cast<u16>(x), static_cast<u16>(y), text, 1);
}

// Each stands over the middle of the figures that data_of_Panel writes.
static void draw_Headings() {
    const struct {
        std::string Text;
        u16 Middle;
    } headings[] = {{function_Text(FN_CYCLE), 455},
                    {comment_Text(TXT_TIME), 535},
                    {comment_Text(TXT_AVERAGE), 605},
                    {function_Text(FN_DONE), 665},
                    {function_Text(FN_TOTAL), 725}};
    DFB_Set_M_Context();
    put_Comment(NAME_X, HEADINGS_Y, TXT_PANELS);
    for (const auto& h : headings) DFB_Align_Str_Center(current_ctx, h.Middle, HEADINGS_Y, h.Text.c_str());
}

static void draw_Frame(i32 x, i32 y) {
    DisplayLock lock(mutex_Display);
    DFB_Set_M_Context();
    put_Comment(x + 25, y, TXT_BATCHES); // small enough to stand above the names of the boxes
    DFB_Set_L_Context();
    if (Work.RunCalc) put_Comment(x + 25, 498, TXT_RUNNING); // draw_Title clears what lies below
    draw_Headings();
    DFB_Set_Default_Context();
    Show_H_Line(static_cast<u16>(x + 25), LIST_Y - 2);
    Show_H_Line(static_cast<u16>(x + 25), FOOTER_Y + 26);
}

static void draw_Title() {
    if (!Work.RunCalc) return;
    const u16 left = Screen.Menu.Pos[0].X;
    DisplayFrame frame;
    std::string title;
    if (in_Transition()) {
        // The bar is not in use in a transition, so the ground is cleared past BAR_Y down to 562;
        // the other branch ends at BAR_Y - 1 to spare the bar.
        SGR_Fill(left, TITLE_Y, 780, 562, 0);
        title = base_Name(Adapt.Old_Panel.Name) + " -> " + base_Name(Adapt.New_Panel.Name);
        DFB_Set_L_Context();
        DFB_Set_Text_Color(0, 0, 255);
    } else {
        SGR_Fill(left, TITLE_Y, 780, BAR_Y - 1, 0);
        // A negative Sample.Current is read as 0, so the index stays inside the table.
        title = base_Name(Package.Panel[std::max<i32>(Sample.Current, 0)].ModName);
        DFB_Set_M_Context();
        DFB_Set_Text_Color(0, 0, 200);
    }
    DFB_Align_Str_Center(current_ctx, TITLE_X, TITLE_Y, title.c_str());
    DFB_Set_Default_Context();
}

static void draw_Progress(i32 bar) {
    if (!Work.RunCalc || in_Transition()) {
        DisplayLock lock(mutex_Display);
        set_Progress_BarGraph(bar, 0, 0, 0);
        return;
    }
    const T_PackagePanel& panel = Package.Panel[std::max<i32>(Sample.Current, 0)];
    put_Progress(bar, BAR_X, BAR_Y, knitting_Time(panel), panel.Last);
}

// Passed to ask_Reset. Both positions go back to 1 along with the counters, so that the batch
// begins again at its first panel.
static void reset_Batch() {
    Reset_Batch_Counters();
    Package.Current = 1;
    Sample.Current = 1;
}

namespace {
struct T_View {
    i32 First = 1, Selected = 0, Current = 0; // Current: the panel in hand when the list was drawn
    void follow_Current() {                   // keeps the panel in hand on the page
        // Compared with the panel at the last drawing, so pages turned by hand stay until the
        // panel in hand changes.
        const i32 now = Package.Current;
        if (now == Current) return;
        if (First == 1 && now > ROWS) First = last_Page();
        if (First != 1 && now < ROWS) First = 1;
    }
};
} // namespace

// One look at keys and touches. true when something is to be drawn anew.
static bool poll(T_View* view, T_Counters* counters, u16* key) {
    *key = get_Touch_Function(get_Keycode());
    const i32 selected = view->Selected;
    if (Select_Batch_Panel(view->First, &view->Selected)) {
        T_PackagePanel& panel = Package.Panel[view->Selected];
        i32 cycle = panel.Cycle;
        // The second touch on a row asks for 0 to 99 pieces; with any result but 1 Cycle keeps its
        // value.
        if (get_Int_Value_FromHMI(TXT_PIECES, &cycle, 0, 99) == 1) panel.Cycle = static_cast<i16>(cycle);
        *key = KEY_NONE;
        return true;
    }
    if (selected != view->Selected) return true;
    if (*key == KEY_F1 && !is_Machine_Running()) {
        ask_Reset(reset_Batch);
        *key = KEY_ESC;
    } else if (*key == KEY_PAGE_UP) {
        view->First = 1;
    } else if (*key == KEY_PAGE_DOWN) {
        // With 7 panels, 1 + 5 = 6 is cut to 3, so the last page is full.
        view->First = std::clamp(view->First + ROWS, 1, last_Page());
    } else {
        // A key not handled here stays in key and ends the wait in hmi_Batches_Gui. manage is
        // asked only when follow reports nothing.
        return counters->follow() || counters->manage() || Package.Current != view->Current;
    }
    return true;
}

// Sets up the page, then draws and polls in turns until ends_Page accepts a key. Title, bar and
// times are drawn on each round, the list only when poll asked for it.
u16 hmi_Batches_Gui() {
    const i32 x = Screen.Menu.Pos[0].X, y = Screen.Menu.Pos[0].Y;
    clear_Menu();
    clear_AllFunctions();
    T_View view;
    if (Package.Current > ROWS) view.First = last_Page();
    view.Current = Package.Current;
    init_Page_Buttons();
    draw_Frame(x, y);
    T_Counters counters;
    counters.show(x + 25, y + 40, 235, {TXT_BATCHES_DONE, TXT_BATCHES_TO_DO, TXT_TOTAL_BATCHES});
    i32 bar;
    {
        DisplayLock lock(mutex_Display);
        bar = Prepare_Progress_BarGraph(BAR_X, BAR_Y);
    }
    if (!Work.RunCalc) disp_Function_Nb(KEY_F1, FN_RESET, 0);
    bool redraw = true;
    u16 key;
    do {
        draw_Title();
        draw_Progress(bar);
        if (redraw) disp_Batch_Panel_List(view.First, view.Selected);
        disp_Batch_Panel_Data(view.First, view.Selected, clock_Time());
        show_Page_Buttons(view.First);
        redraw = false;
        key = KEY_NONE;
        // 50 looks 5 ms apart make a round of about a quarter second, after which the running
        // times are drawn again; a key, a change or the end of McState.Run cuts it short.
        for (i32 i = 0; i < 50 && key == KEY_NONE && !redraw && McState.Run; i++) {
            sleep_ms(5);
            redraw = poll(&view, &counters, &key);
        }
        // Must come before Current is renewed, or follow_Current would see no change.
        view.follow_Current();
        view.Current = Package.Current;
        counters.refresh();
    } while (!ends_Page(key));
    {
        DisplayLock lock(mutex_Display);
        free_Page_Buttons();
        free_Index_BarGraph(bar);
        DFB_Set_Default_Context();
    }
    // The edited counts may have made it another one. Behind a generated program it is chosen when that goes.
    if (!is_Machine_Running() && !Package.Synth_Panel) choose_Panel_Left();
    return key;
}
