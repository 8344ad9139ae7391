// Every input of the machine with its live value, page by page.
#include "comm/MT_Generic_In.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "screens/service/Service.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

struct T_TesterInLine {
    u16 ID_St;
    bool Analog;
    T_CmdEntry* pCmd = nullptr; // that asks for its value
    std::string Shown = "";
};

static std::vector<T_TesterInLine> find_Inputs() {
    std::vector<T_TesterInLine> inputs;
    for (u8 group : {3, 4}) // digital, analog
        for (i32 id = get_ID_St_in_Group(0, group, 1, nullptr); id <= NbComponents;
             id = get_ID_St_in_Group(id + 1, group, 1, nullptr))
            inputs.push_back({static_cast<u16>(id), group == 4});
    std::sort(inputs.begin(), inputs.end(), [](const auto& a, const auto& b) { return a.ID_St < b.ID_St; });
    return inputs;
}

std::string format_Input(u16 ID_St, u16 value) {
    const char* name = COMPONENTS_TABLE_Names[ID_St];
    char text[40];
    if (std::strncmp(name, "TEMP_", 5) == 0 && ID_St != TEMP_SEC) {
        utf8_print(text, sizeof text, "%u.%u °C", value / 10, value % 10);
    } else if (std::strstr(name, "_ENC") && std::strncmp(name, "TRAP_", 5) != 0) { // needles from needle 0
        const i32 d = static_cast<i16>(value - Cnt.Offset), n = std::abs(d);
        utf8_print(text, sizeof text, "%c%i.%02i", d < 0 ? '-' : ' ', n / Cnt.Per_Needle,
                   (n & Cnt.Mask) * 100 / Cnt.Per_Needle);
    } else {
        utf8_print(text, sizeof text, "%u", value);
    }
    return text;
}

static void show_Value(T_TesterInLine& input, const T_ZonePos& line) {
    const T_MsgRecord* pAns = input.pCmd ? msg_of(input.pCmd->Msg_Ans) : nullptr;
    if (!pAns) return;
    const std::string text =
        pAns->is_Error() ? "---" : format_Input(input.ID_St, input.Analog ? pAns->Word(2) : pAns->pP[2]);
    if (text == input.Shown) return;
    input.Shown = text;
    const u16 x = static_cast<u16>((Screen_Menu_EndPos_X() + line.X) / 2);
    const DisplayFrame frame;
    SGR_Fill(x, line.Y, Screen_Menu_EndPos_X(), line.Y_End, 0);
    SGR_PutStr(x, line.Y, text.c_str(), 1);
}

// The inputs from first to last stand on the lines from 1 on.
static i32 poll_Page(T_TesterInLine* first, T_TesterInLine* last) {
    T_StaticAnswer answer;
    const i32 status = exchange_Static_Read(
        WAIT_OUTPUT,
        [=](i32 buffer) {
            T_Chain chain;
            for (T_TesterInLine* i = first; i < last; i++)
                i->pCmd = chain.add((i->Analog ? cmd_getIn_Analog : cmd_getIn)(buffer, boards_of(i->ID_St),
                                                                               i->ID_St, POS_NOW));
            return chain.pFirst;
        },
        [=](i32) {
            for (T_TesterInLine* i = first; i < last; i++) show_Value(*i, Screen.Menu.Pos[1 + i - first]);
        },
        &answer);
    return confirm_Timeout(status, answer.Slaves);
}

static void draw_Page(const T_TesterInLine* first, const T_TesterInLine* last, bool more_before, bool more) {
    const DisplayFrame frame;
    clear_Menu();
    if (more_before) put_MenuLine(0, LIST_MARGIN, "...");
    for (const T_TesterInLine* i = first; i < last; i++)
        put_MenuLine(static_cast<i32>(1 + i - first), LIST_MARGIN, COMPONENTS_TABLE_Names[i->ID_St]);
    if (more) put_MenuLine(static_cast<i32>(1 + last - first), LIST_MARGIN, "...");
}

u16 hmi_Test_IN() {
    cat_Prompt(MENU_INPUTS);
    std::vector<T_TesterInLine> inputs = find_Inputs();
    if (inputs.empty()) {
        get_Alarm_Confirmation(ALARM_NO_COMPONENT, TXT_PRESS_OK, ASK_OK);
        return KEY_ESC;
    }
    const i32 total = static_cast<i32>(inputs.size()), lines = Screen.Menu.Lines - 2;
    const i32 pages = (total + lines - 1) / lines;
    clear_AllFunctions();
    init_Lift();
    u16 key = KEY_NONE;
    for (i32 page = 0, shown = -1; !ends_Page(key);) {
        T_TesterInLine *first = &inputs[static_cast<size_t>(page * lines)],
                       *last = first + std::min(lines, total - page * lines);
        if (page != shown) {
            for (T_TesterInLine* i = first; i < last; i++) i->Shown.clear();
            draw_Page(first, last, page > 0, page < pages - 1);
            disp_Lift_V(page + 1, 1, pages);
            shown = page;
        }
        if (poll_Page(first, last) == ANS_ERR_TIMEOUT) {
            key = KEY_ESC;
            break;
        }
        key = get_Touch_LIFT(get_Touch_Function(get_Keycode()));
        if ((key == KEY_PAGE_UP || key == KEY_LEFT) && page > 0) page--;
        if ((key == KEY_PAGE_DOWN || key == KEY_RIGHT) && page < pages - 1) page++;
    }
    free_Lift();
    clear_Menu();
    return key;
}
