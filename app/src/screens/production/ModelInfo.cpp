// The information text that a knitting program carries, and the program's name in the configuration.
#include "Log.h"
#include "config/Settings.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "screens/production/PanelChoice.h"
#include "screens/production/Production.h"
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

// Shows the text stored with a program page by page, and writes the program's name to the
// settings. hmi_ModelInfo holds the first visible line, lets scroll work out the next one from the
// key, and has draw_Page redraw only when that line or the panel changed. In a batch, choose_Panel
// changes Package.Info_Panel, from which text_of_Panel takes the text on each call. The label and
// the panel list made here also serve the parameter pages.
void get_Panel_Label(i32 panel, char* label, size_t size) {
    get_TextFunction(panel == 0 ? FN_BATCH : FN_PANEL, label, size);
    if (panel != 0) utf8_append(label, size, " %i", panel);
}

// The list begins with panel 0, so the index of an entry is the panel number itself. *panel is
// both the entry preselected and the result, and stays unchanged when nothing is chosen.
u8 choose_Panel(i16* panel) {
    std::vector<std::string> labels;
    std::vector<const char*> items;
    for (i32 p = 0; p <= Package.Nb; p++) {
        char label[TEXT_SIZE];
        get_Panel_Label(p, label, sizeof label);
        labels.push_back(label);
    }
    // A second loop, because the pointers must be taken when labels no longer grows: a push_back
    // can move the strings and leave earlier pointers dangling.
    for (const std::string& label : labels) items.push_back(label.c_str());
    items.push_back(nullptr);
    const T_ZonePos& key = Screen.Functions.Pos[2];
    const u32 choice = dfb_show_listbox(items.data(), *panel, key.X + key.Width / 2, key.Y - 2);
    // The choice is unsigned, so a negative result turns into a huge number and is rejected here
    // too.
    if (choice > static_cast<u32>(Package.Nb)) return 0;
    *panel = static_cast<i16>(choice);
    return 1;
}

// The panel number is held within 0 to 11, so that it cannot index beyond those entries.
static const auto& text_of_Panel() { return Sample.Data[std::clamp<i32>(Package.Info_Panel, 0, 11)].ModInfo; }

static void draw_Page(i32 first) {
    const auto& info = text_of_Panel();
    const i32 lines = Screen.Menu.Lines;
    DisplayFrame frame;
    disp_Lift_V(first + 1, lines, info.NbLines);
    for (i32 i = 0; i < lines && first + i < info.NbLines; i++) {
        const T_ZonePos& pos = Screen.Menu.Pos[i];
        // The text is a table of slots of LineSize bytes. With first 3, i 2 and a LineSize of 80,
        // the line starts at byte 400 and ends at its first zero byte.
        std::string line(info.Text + static_cast<ptrdiff_t>(first + i) * info.LineSize);
        char text[TEXT_SIZE];
        utf8_copy(text, line.c_str(), std::min<size_t>(sizeof text, static_cast<size_t>(Screen.Columns)));
        SGR_Fill(pos.X, pos.Y, Screen_Menu_EndPos_X(), pos.Y_End, 0);
        SGR_PutStr(static_cast<u16>(pos.X + LIST_MARGIN), static_cast<u16>(pos.Y + 1), text, 1);
    }
}

// First line after a key; the same when the key moves nothing.
static i32 scroll(u16 key, i32 first, i32 total) {
    // last is the highest first line that still fills the page: 30 lines of text on 12 rows give
    // 18, and a text shorter than the page gives 0.
    const i32 lines = Screen.Menu.Lines, last = std::max(total - lines, 0);
    switch (key) {
    case KEY_UP: return std::max(first - 1, 0);
    case KEY_LEFT: return std::max(first - lines / 2, 0);
    case KEY_PAGE_UP: return std::max(first - lines, 0);
    default: break;
    }
    // At the end of the text the keys below move nothing. Before it they stop at last: from 15
    // with 12 rows, half a page leads to 18 and not to 21.
    if (first >= last) return first;
    switch (key) {
    case KEY_DOWN: return first + 1;
    case KEY_RIGHT: return std::min(first + lines / 2, last);
    case KEY_PAGE_DOWN: return std::min(first + lines, last);
    case KEY_END: return last;
    default: return first;
    }
}

u16 hmi_ModelInfo() {
    cat_Prompt(MENU_INFORMATION);
    clear_Menu();
    clear_AllFunctions();
    init_Lift();
    i32 first = 0;
    u16 key;
    bool redraw = true;
    do {
        if (redraw) {
            if (Package.Batch) {
                char label[TEXT_SIZE];
                get_Panel_Label(Package.Info_Panel, label, sizeof label);
                disp_Function_Str_N(KEY_F3, label, FN_BATCH, 0);
            }
            draw_Page(first);
            redraw = false;
        }
        key = get_Touch_LIFT(get_Touch_Function(get_Keycode()));
        if (key == KEY_F3 && Package.Batch) {
            if (choose_Panel(&Package.Info_Panel)) {
                first = std::min(first, std::max(text_of_Panel().NbLines - Screen.Menu.Lines, 0));
                // draw_Page clears only the rows it writes, so the rest of a longer text would
                // stay visible.
                clear_Menu();
                redraw = true;
            }
            continue;
        }
        const i32 next = scroll(key, first, text_of_Panel().NbLines);
        redraw = next != first;
        first = next;
    } while (!ends_Page(key));
    free_Lift();
    return is_IconKey(key) ? key : u16{KEY_ESC};
}

i32 update_Variables_Knit() {
    char name[sizeof Sample.Name];
    // During network production a fixed word is written in place of the file name.
    snprintf(name, sizeof name, "%s", NC_Production_Enabled() ? "NetControl" : Sample.Name);
    // With a program loaded, the name of the one left out no longer applies and is stored empty.
    if (Sample.Name[0]) Sample.Left_Out[0] = 0;
    const T_Setting table[] = {{"Name", &name, ""}, {"Left_Out", &Sample.Left_Out, ""}};
    const i32 status = write_Settings({"Sample"}, table);
    my_assert_Text(status == 0, "Sample");
    return 0;
}
