// The parameters that a knitting program offers to the operator, one page for each type. In a batch each
// panel has its own choice of them; "*" marks those that several panels share.
#include "gui/utf8.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "program/MDP.h"
#include "program/Package.h"
#include "program/RackingMDP.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Params.h"
#include "records/Racking.h"
#include "records/Screen.h"
#include "screens/production/PanelChoice.h"
#include "screens/production/Production.h"
#include "screens/run/HMI_RunParams.h"
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

// Entry of the table that the panel uses at place i, -1 none.
static i32 entry_of_Panel(i32 panel, i32 i) {
    // A panel's map leads from its place i to an entry of the common parameter table; a value of
    // ModDefParams.Nb or more marks a place without a parameter. With 40 parameters, 12 gives
    // entry 12 and 40 gives -1.
    const u16* map = Package.Panel[panel].DefParams;
    if (!map) return panel == 0 ? i : -1; // a single program has them all
    return map[i] < ModDefParams.Nb ? map[i] : -1;
}

// Counts by the choice of panel 0, not by the panel shown. Types outside 1 to 10 are left out,
// which also keeps the index into Nb_Type within range. Counted then spares ctrl_ModelParam the
// work until it is cleared.
void MDParam_Update_Nb_Types() {
    for (u32& nb : ModDefParams.Nb_Type) nb = 0;
    for (i32 i = 0; i < ModDefParams.Nb; i++) {
        const i32 entry = entry_of_Panel(0, i);
        if (entry < 0) continue;
        const u8 type = ModDefParams.Param[entry].Type;
        if (type >= 1 && type <= 10) ModDefParams.Nb_Type[type]++;
    }
    ModDefParams.Counted = 1;
}

// Panel 0 is not counted, since it is the common program and no panel of its own. In a single
// program no other panel has a map, so nothing is marked there.
static bool is_Shared(i32 entry) {
    i32 references = 0;
    for (i32 panel = 1; panel <= Package.Nb; panel++)
        for (i32 i = 0; i < ModDefParams.Nb; i++) references += entry_of_Panel(panel, i) == entry;
    return references >= 2;
}

// The pointers lead into ModDefParams.Param itself, so an edit changes the table directly. They
// hold only as long as that table is not loaded anew.
static std::vector<T_ModDefParam*> list_Params(u8 type) {
    std::vector<T_ModDefParam*> list;
    const i32 panel = Package.Param_Panel;
    const bool two_articles = is_Sample_MultiArticle(panel) != 0;
    for (i32 i = 0; i < ModDefParams.Nb; i++) {
        const i32 entry = entry_of_Panel(panel, i);
        if (entry < 0) continue;
        T_ModDefParam& param = ModDefParams.Param[entry];
        const bool copy =
            two_articles && type == MDP_STITCH && param.Number >= SECOND_ARTICLE; // follows the first
        if (param.Type == type && !copy) list.push_back(&param);
    }
    // The stable sort keeps the order of equal numbers, so after the reversal the later entry
    // comes first: if entries 2 and 5 both have number 7, entry 5 is listed before entry 2.
    std::reverse(list.begin(), list.end());
    std::stable_sort(list.begin(), list.end(),
                     [](const T_ModDefParam* a, const T_ModDefParam* b) { return a->Number < b->Number; });
    return list;
}

static std::string line_of_Param(const T_ModDefParam& param) {
    // Pixels for code and description, with 32 characters kept free on the right for range and
    // value. That is why the text is cut before the numbers are added.
    const i32 width = Screen.Menu.Pos[0].X_End - 32 * Screen.CharWidth - Screen.Menu.Pos[0].X;
    char text[3 * TEXT_SIZE];
    // The entry number comes from the address, so param must be an element of the table and never
    // a copy.
    const char mark = is_Shared(static_cast<i32>(&param - ModDefParams.Param)) ? '*' : ' ';
    snprintf(text, sizeof text, "%c %-5.7s %.200s", mark, param.Code, param.Descr ? param.Descr : "");
    string_Trunc(text, width);
    std::string line = text;
    snprintf(text, sizeof text, " [%hd;%hd] : %hd", param.Min, param.Max, static_cast<i16>(param.Value));
    line += text;
    if (param.Racking_Loaded) {
        // Pads with blanks so that the mark stands in the same column on each line. A line longer
        // than 85 characters is not cut; its mark simply comes later.
        line.resize(std::max<size_t>(line.size(), 85), ' ');
        line += '*';
    }
    return line;
}

// true when the page is to be built anew.
static bool edit_Param(T_ModDefParam* param) {
    const i32 panel = Package.Param_Panel;
    if (Package.Batch && panel == 0 && is_Sample_MultiArticle(0)) { // only its panels can be changed
        disp_Comment(TXT_CHANGE_NOT_POSSIBLE);
        return false;
    }
    // Only a result of 1 counts as a change. Otherwise the steps below are skipped and the page
    // stays as it is.
    if (get_MDP_Value_FromHMI(param) != 1) return false;
    note_Param_Change();
    modify_MDP_MA(param);
    // With the machine's racking correction in use, a changed racking value is handed on to that
    // correction as well.
    if (Racking.Racking_Machine_Correction && param->Type == MDP_RACKING) Modifiy_Racking_MDP(param);
    return true;
}

// One page; *again is set when it is to be shown anew.
static u16 run_Page(const std::vector<T_ModDefParam*>& list, i32* choice, bool* again) {
    init_GenericMenu(&menu_gen, static_cast<i32>(list.size()), Package.Batch ? 7 : 1);
    dfb_fn_enable(&menu_gen, FN_EDIT, KEY_F1);
    if (Package.Batch) {
        dfb_fn_enable(&menu_gen, FN_BATCH, KEY_F3);
        char label[TEXT_SIZE];
        get_Panel_Label(Package.Param_Panel, label, sizeof label);
        utf8_strncpy(menu_gen.FnKey.Text[KEY_F3 - KEY_F1].data(), label, 10);
    }
    for (size_t i = 0; i < list.size(); i++)
        Menu_set_Line(static_cast<i32>(i) + 1, line_of_Param(*list[i]).c_str());
    Menu_Effects(8, 1);
    u16 key;
    do {
        key = Menu_manage(choice);
        // Menu_Edit_Line gets the address of key and may change it, so F3 is tested on the key as
        // it was pressed.
        const u16 pressed = key;
        const i32 line = Menu_Edit_Line(&key, *choice);
        if (line >= 1 && line <= static_cast<i32>(list.size()))
            *again = edit_Param(list[line - 1]);
        else if (pressed == KEY_F3 && Package.Batch)
            *again = choose_Panel(&Package.Param_Panel) != 0;
    } while (!*again && !ends_Page(key));
    free_GenericMenu(&menu_gen);
    return key;
}

// Builds the list and runs the page again after each change, until a key ends it or the machine
// goes off. Returns that key, or KEY_ESC when there is nothing to show.
u16 ctrl_ModelParam(u8 type) {
    static constexpr i32 TITLES[] = {0,
                                     MENU_STITCH,
                                     MENU_CYCLE,
                                     MENU_COMB_TORQUE,
                                     MENU_RACKING,
                                     MENU_MAIN_CYCLE,
                                     MENU_CARRIAGE_SPEED,
                                     MENU_TAKE_DOWN_SPEED,
                                     MENU_LOWER_TORQUE,
                                     MENU_LOAD_UP_VALUES};
    // Lives on between calls and is shared by all types, so a page opens with the line chosen last
    // on whichever page that was.
    static i32 Choice;
    // The title table ends at 9, so type 10 gets its page without a title of its own.
    if (type >= 1 && type <= 9) cat_Prompt(TITLES[type]);
    if (ModDefParams.Nb == 0 || type < 1 || type > 10) return KEY_ESC;
    set_HMI_Menu_Lines(12);
    u16 key = KEY_ESC;
    bool again;
    do {
        again = false;
        if (!ModDefParams.Counted) MDParam_Update_Nb_Types();
        std::vector<T_ModDefParam*> list = list_Params(type);
        if (list.empty() && Package.Param_Panel != 0) { // the chosen panel has none: back to what they share
            Package.Param_Panel = 0;
            list = list_Params(type);
        }
        // The count comes from panel 0: a type that the common program does not have opens no
        // page, even if the list is not empty.
        if (ModDefParams.Nb_Type[type] == 0 || list.empty()) {
            key = KEY_ESC;
            break;
        }
        key = run_Page(list, &Choice, &again);
    } while (again && !Screen.GoRoot && McState.Run);
    reset_HMI_Menu_Lines();
    clear_Comment();
    return key;
}
