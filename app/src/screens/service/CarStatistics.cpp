// Total operating time of the machine and of its carriage. A touch of the top right corner opens the page that
// corrects them.
#include "Clock.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "records/Work.h"
#include "screens/service/Service.h"
#include <algorithm>

constexpr u16 KEY_CORRECT = 283;

// The time comes in whole minutes and is split into hours and minutes, so 125 prints as 2:05. The
// hours have no upper split into days.
static void draw_Time(i32 line, i32 x, i64 minutes) {
    char text[30];
    utf8_print(text, sizeof text, " : %6li:%02li'", static_cast<long>(minutes / 60),
               static_cast<long>(minutes % 60));
    put_MenuLine(line, x, text);
}

static bool is_Corner() {
    u16 x, y;
    return get_TouchPos(&x, &y) && x >= 781 && y <= 9;
}

u16 hmi_Service_CarriageStatistics() {
    cat_Prompt(MENU_CARRIAGE);
    // The stored seconds plus those since the start give the total. The 30 added here turn the
    // later cut to whole minutes into rounding: 7175 s become 7205 and show as 2:00 instead of
    // 1:59.
    const i64 seconds = McState.Stat_TurnOn + clock_Time() - McState.Time_StartMc + 30;
    const std::string labels[] = {comment_Text(TXT_TIME_SWITCHED_ON), comment_Text(TXT_TIME_CARRIAGE_RUN)};
    const i32 middle = Screen.Menu.Lines / 2,
              x = 50 + std::max(SGR_StrWidth(labels[0].c_str()), SGR_StrWidth(labels[1].c_str()));
    {
        const DisplayFrame frame;
        clear_Menu();
        clear_AllFunctions();
        for (i32 i : {0, 1}) put_MenuLine(middle - 1 + 2 * i, 50, labels[i]);
        draw_Time(middle - 1, x, seconds / 60);
        draw_Time(middle + 1, x, CarMov_Minutes());
    }
    u16 key;
    do {
        key = wait_Key();
        // A corner touch becomes KEY_CORRECT only while the machine stands, since the correction
        // rewrites the operating times.
        if (key == KEY_TOUCH_PRESS && !is_Machine_Running() && is_Corner()) key = KEY_CORRECT;
        // The correction works in whole hours. Its result replaces the key, so the loop condition
        // below decides by it whether this page closes as well.
        if (key == KEY_CORRECT)
            key = ctrl_TimeStat_Modify(static_cast<i32>(seconds / 3600), (McState.Stat_CarMove + 30) / 3600);
    } while (!ends_Page(key));
    clear_Comment();
    return key;
}
