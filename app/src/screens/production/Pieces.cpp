// The counter screen of a single program: pieces, times, and how far the piece in hand has come.
#include "Clock.h"
#include "carriage/PieceClock.h"
#include "config/Sample.h"
#include "gui/DFB_Image.h"
#include "gui/DFB_Theme.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Slots.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "screens/production/Batches.h"
#include "screens/production/Counters.h"
#include "screens/production/Production.h"
#include "screens/run/Gauges.h"

// Rows of the page, from the top of the menu zone.
static constexpr i32 BOXES_Y = 55, TIMES_Y = 180, LINE_Y = 214, LINE_H = 27, RUNNING_Y = 336, BAR_X = 275,
                     BAR_Y = 520;
static constexpr i32 COLUMN_1 = 470, COLUMN_2 = 650; // right ends of the times

// With ends_at given, x is ignored and the text is set to end there. Its width is measured in the
// current font, so the caller must choose the font first.
static void put_Comment(i32 x, i32 y, i32 comment, i32 ends_at = 0) {
    char text[TEXT_SIZE];
    get_TextComment(comment, text);
    if (ends_at) x = ends_at - SGR_StrWidth(text);
    SGR_PutStr(static_cast<u16>(menu_X() + x), static_cast<u16>(menu_Y() + y), text, 1);
}

// Handed to ask_Reset as the action to carry out. It leaves the counters of a batch alone.
static void Reset_Pieces_Counters() {
    if (Package.Batch) return;
    reset_Counters();
    Work.Time_Start = 0;
}

// Draws what stays the same while the page is open. The heading for the running piece appears only
// if a piece is being calculated at that moment.
static void draw_Frame() {
    DisplayLock lock(mutex_Display);
    DFB_Set_XL_Context();
    put_Comment(25, 2, TXT_PIECES);
    put_Comment(25, TIMES_Y - 2, TXT_TIMES);
    if (Work.RunCalc) put_Comment(25, RUNNING_Y + 4, TXT_RUNNING);
    DFB_Set_L_Context();
    put_Comment(0, TIMES_Y, TXT_WITH_STOPS, COLUMN_1);
    put_Comment(0, TIMES_Y, TXT_WITHOUT_STOPS, COLUMN_2);
    static constexpr i32 LABELS[] = {TXT_TIME, TXT_AVERAGE_PIECE_TIME, TXT_LAST_PIECE, TXT_CURRENT_PIECE};
    for (i32 i = 0; i < 4; i++) put_Comment(40, LINE_Y + i * LINE_H, LABELS[i]);
    // Each font stays set until the next change, so the default one is restored for whatever draws
    // afterwards.
    DFB_Set_Default_Context();
    Show_H_Line(static_cast<u16>(menu_X() + 25), static_cast<u16>(menu_Y() + TIMES_Y - 8));
    Show_H_Line(static_cast<u16>(menu_X() + 25), static_cast<u16>(menu_Y() + RUNNING_Y - 8));
    Show_V_Line(static_cast<u16>(menu_X() + COLUMN_1 + 15), static_cast<u16>(menu_Y() + TIMES_Y),
                RUNNING_Y - TIMES_Y - 14);
}

// Stands for a time that is not known. put_Time writes 12 blanks for it, the least width of its
// format, so that an earlier value is painted over.
static constexpr i32 NONE = INT32_MAX;

static void put_Time(i32 line, i32 right, i32 seconds) {
    const std::string text = seconds == NONE ? std::string(12, ' ') : text_of_Time("%6i:%02i'%02i", seconds);
    SGR_PutStr(static_cast<u16>(menu_X() + right - SGR_StrWidth(text.c_str())),
               static_cast<u16>(menu_Y() + LINE_Y + line * LINE_H), text.c_str(), 1);
}

static i32 average_Time() {
    const i32 done = Work.Pieces_Done, time = Work.Time;
    // The test for zero pieces comes first and guards the division after it. An average below
    // Work.Minimum is not shown: 3600 seconds for 12 pieces give 300, and with a minimum of 320
    // the field stays blank.
    if (done == 0 || time == 0 || Work.Minimum > time / done) return NONE;
    return time / done;
}

static void draw_Times() {
    const bool running = Work.RunCalc;
    const i32 piece = piece_Time();
    DisplayFrame frame;
    DFB_Set_L_Context();
    // The piece in hand counts towards the total here, but not in the average, which uses finished
    // pieces only.
    put_Time(0, COLUMN_1, Work.Time + piece);
    put_Time(1, COLUMN_1, average_Time());
    put_Time(2, COLUMN_1, Work.Time_Last);
    // A negative value is shown as 0.
    put_Time(2, COLUMN_2, std::max<i32>(Work.Time_Last_UnStop, 0));
    put_Time(3, COLUMN_1, running ? piece : NONE);
    put_Time(3, COLUMN_2, running ? knitting_Time() : NONE);
    DFB_Set_Default_Context();
}

// The last piece's time without stops is the measure for the piece in hand.
static void draw_Progress(i32 bar) {
    put_Progress(bar, BAR_X, BAR_Y, knitting_Time(), Work.Time_Last_UnStop);
}

static u16 hmi_Pieces_Gui() {
    clear_Menu();
    clear_AllFunctions();
    if (!is_Machine_Running()) disp_Function_Nb(KEY_F1, FN_RESET, 0);
    draw_Frame();
    T_Counters counters;
    counters.show(menu_X() + 30, menu_Y() + BOXES_Y, 230,
                  {TXT_PIECES_DONE, TXT_PIECES_TO_DO, TXT_TOTAL_PIECES});
    i32 bar;
    {
        // The lock ends with this block. Kept any longer, it would be held throughout the key
        // loop.
        DisplayLock lock(mutex_Display);
        bar = Prepare_Progress_BarGraph(BAR_X, BAR_Y);
        if (Work.RunCalc) set_Progress_BarGraph(bar, 1, 100, 0);
    }

    u16 key;
    do {
        counters.refresh();
        draw_Times();
        draw_Progress(bar);
        key = KEY_NONE;
        // Up to 20 waits of 5 ms, so keys are looked at often while times and bar are redrawn only
        // about every 100 ms. A key, a reset or a changed counter ends the wait early.
        for (i32 i = 0; i < 20 && key == KEY_NONE && McState.Run; i++) {
            sleep_ms(5);
            key = get_Touch_Function(get_Keycode());
            // Tested again, as the machine may have started since the key was drawn; the counters
            // must not be reset during a run.
            if (key == KEY_F1 && !is_Machine_Running()) {
                ask_Reset(Reset_Pieces_Counters);
                break;
            }
            // manage runs only when follow reports nothing. Either one leads back to the outer
            // loop, which refreshes the counters at once.
            if (counters.follow() || counters.manage()) break;
        }
    } while (!ends_Page(key));
    DisplayLock lock(mutex_Display);
    // The bar was reserved when the page opened and must be given back on leaving.
    free_Index_BarGraph(bar);
    DFB_Set_Default_Context();
    return key;
}

u16 hmi_Pieces_Manage() { return Package.Batch ? hmi_Batches_Gui() : hmi_Pieces_Gui(); }
