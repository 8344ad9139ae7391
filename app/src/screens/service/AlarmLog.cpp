// Shows the alarm log page by page, beginning with the newest entries.
#include "Log.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "screens/service/Service.h"
#include <algorithm>
#include <fstream>
#include <string>
#include <vector>

// Reads the whole alarm log once, splits it into pages and lets the operator leaf through them.
// The pages follow the order of the file and the last one opens first. Later entries do not appear
// until the screen is opened again. A log that cannot be opened gives one empty page.
static std::vector<std::string> read_Log() {
    std::ifstream file(GetAlarmFilename());
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
}

static void put_Line(i32 line, const std::string& text) {
    char shown[TEXT_SIZE];
    utf8_copy(shown, text.c_str(), sizeof shown);
    string_Trunc(shown, Screen_Menu_EndPos_X() - Screen.Menu.Pos[0].X);
    put_MenuLine(line, 0, shown);
}

static void draw_Page(const std::vector<std::string>& log, i32 page, i32 pages, i32 lines) {
    // The last page may be shorter: with 45 entries and 20 lines, page 2 shows entries 40 to 44.
    const i32 first = page * lines, last = std::min(first + lines, static_cast<i32>(log.size()));
    const DisplayFrame frame;
    clear_Menu();
    disp_Lift_V(page + 1, 1, pages);
    if (page > 0) put_MenuLine(0, 0, "...");
    for (i32 i = first; i < last; i++) put_Line(1 + i - first, log[static_cast<size_t>(i)]);
    if (page < pages - 1) put_MenuLine(1 + last - first, 0, "...");
}

u16 hmi_Display_LogsAlarm() {
    cat_Prompt(MENU_INFORMATION);
    clear_AllFunctions();
    init_Lift();
    const std::vector<std::string> log = read_Log();
    // Two lines are kept for the "..." above and below. Rounding up gives (45 + 19) / 20 = 3
    // pages, and an empty log still has one.
    const i32 lines = Screen.Menu.Lines - 2,
              pages = std::max((static_cast<i32>(log.size()) + lines - 1) / lines, 1);
    u16 key;
    i32 page = pages - 1;
    do {
        draw_Page(log, page, pages, lines);
        key = get_Touch_LIFT(wait_Key());
        // Paging stops at the first and last page instead of wrapping round.
        if (key == KEY_PAGE_UP || key == KEY_LEFT) page = std::max(page - 1, 0);
        if (key == KEY_PAGE_DOWN || key == KEY_RIGHT) page = std::min(page + 1, pages - 1);
    } while (!ends_Page(key));
    if (key == KEY_ROOT && !is_Machine_Running()) go_Root(); // in a run this would leave its screens
    free_Lift();
    return key;
}
