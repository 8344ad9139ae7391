// The components as "config.txt" declares them. The boards learn a change at the next start.
#include "config/Components.h"
#include "config/Settings.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "screens/service/Service.h"

namespace {
// Name only points into the table of component names, while the other fields are the component's
// own copies. Number and Invert are what the page edits; Board and SubGroup are shown as read.
struct T_Declared {
    const char* Name;
    char Board[81] = "", SubGroup[81] = "";
    u8 Number = 0, Invert = 0;
};

std::vector<T_Declared> declared_Components() {
    std::vector<T_Declared> list;
    for (const char* name : COMPONENTS_TABLE_Names) {
        T_Declared component{name};
        // These tables hold addresses of fields in the local component, so both reads must be
        // finished before push_back copies it into the list.
        const T_Setting place[] = {{"BoardMnemo", &component.Board},
                                   {"ID_SubGroup", &component.SubGroup},
                                   {"ID_Si", &component.Number}};
        const T_Setting conf[] = {{"Invert", &component.Invert}};
        // A component whose place cannot be read is not declared and stays out of the list. The
        // result of the second read is not tested, so a missing "Conf" section does not drop the
        // component.
        if (read_Settings({"Components", name}, place) != 0) continue;
        read_Settings({"Components", name, "Conf"}, conf);
        list.push_back(component);
    }
    return list;
}

u16 ctrl_Conf_Comp(T_Declared& component, u8* restart) {
    // The page outlives the call but the restart flag belongs to the caller, hence the pointer is
    // set anew each time.
    static T_SettingsPage page{0, nullptr, CONFIGURATION};
    page.Restart = restart;
    u16 key;
    do {
        key = page.run({
            line_Text(TXT_COMPONENT, component.Name),
            line_Text(TXT_BOARD, component.Board),
            line_Text(TXT_TYPE, component.SubGroup),
            line_Value(TXT_INDEX, component.Number, 0, 255).any_answer().restarts(),
            line_Value(TXT_INVERTED, component.Invert, 0, 1).any_answer().restarts(),
        });
    } while (!ends_Page(key));
    // The flag is shared by all components of the list. Once one edit has set it, leaving any
    // further component writes its values too, changed or not.
    if (*restart) {
        const T_Setting number[] = {{"ID_Si", &component.Number}}, invert[] = {{"Invert", &component.Invert}};
        write_Settings({"Components", component.Name}, number);
        write_Settings({"Components", component.Name, "Conf"}, invert);
    }
    return key;
}
}

u16 hmi_Conf_Components(u8* restart) {
    cat_Prompt(MENU_COMPONENTS);
    std::vector<T_Declared> components = declared_Components();
    if (components.empty()) {
        get_Alarm_Confirmation(ALARM_NO_COMPONENT, TXT_PRESS_OK, ASK_OK);
        return KEY_ESC;
    }
    // Static, so that the list opens again on the line chosen last.
    static i32 Choice;
    u16 key;
    do {
        // The menu is built and freed in each turn, because the settings page of a component takes
        // the screen in between.
        init_GenericMenu(&menu_gen, static_cast<i32>(components.size()), 1);
        dfb_fn_enable(&menu_gen, FN_EDIT, KEY_F1);
        for (size_t i = 0; i < components.size(); i++) {
            const T_Declared& c = components[i];
            char line[TEXT_SIZE];
            snprintf(line, sizeof line, "%2zu)  %-25s %-10s %s", i + 1, c.Name, c.Board, c.SubGroup);
            Menu_set_Line(static_cast<i32>(i + 1), line);
        }
        key = Menu_manage(&Choice);
        const i32 line = Menu_Edit_Line(&key, Choice);
        free_GenericMenu(&menu_gen);
        if (line == 0) continue;
        key = ctrl_Conf_Comp(components[static_cast<size_t>(line - 1)], restart);
        if (key == KEY_ESC || key == KEY_ICON_SUB) key = KEY_NONE; // back to the list
    } while (!ends_Page(key));
    return key;
}
