/*
 * Works through the settings pages as an operator would, with scripted keys and scripted answers.
 * The table pairs a page with the functions that read its settings again, so a test can compare
 * what is shown before and after a read. open_Pages comes first, as it installs the key source and
 * the answers that look and edit depend on. While a page runs, it polls press, which copies the
 * menu to shown and returns key. Both are shared, so one page is driven at a time.
 */
#pragma once
// A table of all settings pages, and functions that change their lines. A new page is a line of PAGES.
#include "machine/Machine_Fixture.h"

#include "carriage/CarriageConst.h"
#include "carriage/Rack.h"
#include "carriage/SecuritySettings.h"
#include "config/Carriage.h"
#include "config/NeedleBed.h"
#include "config/Systems.h"
#include "devices/Buzzer.h"
#include "devices/Clean.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Selections.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/Brushes.h"
#include "devices/yarn/YarnFeeder.h"
#include "exec/sequences/PressSettings.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "records/Adapt.h"
#include "screens/service/HMI_Const.h"
#include "screens/service/Service.h"
#include <cstring>
#include <optional>
#include <sys/stat.h>

namespace pages {
inline u8 restart_Asked; // set by pages whose changes need a restart
// As Page is a template argument, each instance is a plain function without parameters and fits
// the table. The flag is not cleared here: a test that checks it resets it first.
template <auto Page> u16 run() {
    if constexpr (std::is_invocable_v<decltype(Page), u8*>)
        return Page(&restart_Asked);
    else
        return Page();
}
// The comma fold calls the readers from left to right. The cast drops their results, whatever the
// type.
template <auto... Readers> void read() { (static_cast<void>(Readers()), ...); }

inline void read_Guides() {
    exit_Variables_YarnGuides();
    init_Variables_YarnGuides();
    init_Variables_YarnFeeders();
}

// A page may stand here twice, for different machines, but names must be unique: KnitOn takes the
// first match.
inline const struct {
    const char* Name;
    u16 (*Page)();
    void (*Read)();
    // The character is '1' plus the line counted from 0, so past '9' it follows ASCII: "=" is 61 =
    // 49 + 12, the 13th line. These are not the keys that edit presses.
    const char* Skipped = ""; // lines that have an editor of their own, as "13"
    // SettingsPages takes the rows that match its machine; "one_system" takes those left empty.
    // KnitOn ignores this field.
    const char* Machine = "";
} PAGES[] = {
    {"air", run<ctrl_Const_AirCheck>, read<init_Variables_Security>},
    {"battery", run<hmi_Conf_Battery>, read<init_Variables_Security, init_Variables_BatteryRun>},
    {"buzzer", run<ctrl_Conf_Buzzer>, read<init_Variables_Buzzer>},
    {"carriage", run<ctrl_Const_Carriage>, read<init_Variables_Carriage>},
    {"cleaning", run<ctrl_Const_Clean>, read<init_Variables_Clean>},
    {"comb", run<ctrl_Conf_Comb>, read<init_Variables_Comb>},
    {"comb in use", run<ctrl_Const_Comb>, read<init_Variables_Comb>},
    {"covers", run<ctrl_Conf_Security>, read<init_Variables_Security>},
    {"display", run<ctrl_Const_Display>, read<init_Const_Display>, "24"},
    {"load-up", run<ctrl_Conf_LoadUp>, read<init_Variables_LoadUp>},
    {"load-up in use", run<ctrl_Const_LoadUp>, read<init_Variables_LoadUp>},
    {"lower take-down in use", run<ctrl_Const_TkDw_Low>, read<init_Variables_TkDw_Low>, "1"},
    {"lower take-down", run<ctrl_Conf_TkDw_Low>, read<init_Variables_TkDw_Low>, "", "solenoid_guides"},
    {"machine", run<ctrl_Conf_Machine>, read<init_Variables_Machine>},
    {"parameters", run<hmi_Parametres>, read<init_Variables_Security, init_Variables_Stitch>},
    {"press-off", run<hmi_Const_PressOff>, read<init_Variables_PressOff>},
    {"press-on", run<hmi_Const_PressOn>, read<init_Variables_PressOn>, "4C"}, // C is not stored
    {"automatic start", run<hmi_Const_Autostart>, read<init_Variables_PressOn>},
    {"yarning", run<hmi_Const_Autostart>, read<init_Variables_PressOn>, "", "solenoid_guides"},
    {"program files", run<ctrl_FileManage_Pref>, read<init_Variables_FileManage>},
    {"racking", run<ctrl_Conf_Racking>, read<init_Variables_Racking>},
    {"selectors", run<ctrl_Conf_Selectors>, read<init_Variables_Selector>},
    {"selectors in use", run<ctrl_Const_Selectors>, read<init_Variables_Selector>},
    {"shock sensor", run<ctrl_Const_Shock>, read<init_Variables_Security>},
    {"speeds", run<ctrl_Conf_Carriage>, read<init_Variables_Carriage>},
    {"stitch", run<ctrl_Conf_Stitch>, read<init_Variables_Stitch>},
    {"stitch corrections", run<ctrl_Const_Stitch_Corrections>, read<init_Variables_Stitch>},
    {"systems", run<ctrl_Conf_System>,
     read<init_Variables_SystCams, init_Variables_System, init_Variables_Brushes, init_Variables_Sinker>,
     "="},
    {"sinkers", run<ctrl_Conf_System>, read<init_Variables_System, init_Variables_Sinker>, "",
     "solenoid_guides"},
    {"upper take-down", run<ctrl_Conf_TkDw_Up>, read<init_Variables_TkDw_Up>},
    {"upper take-down in use", run<ctrl_Const_TkDw_Up>, read<init_Variables_TkDw_Up>},
    {"yarn guides", run<ctrl_Conf_YarnGuides>, read_Guides, "B"}, // value 18 is not stored
    {"yarn guides in use", run<ctrl_Const_YarnGuides_General>, read_Guides},
    {"solenoid guides", run<ctrl_Conf_YarnGuides>, read_Guides, "B", "solenoid_guides"},
    {"anticipations", run<ctrl_Const_YarnGuides_Anticipations>, read_Guides, "", "solenoid_guides"},
    {"guide offsets", run<ctrl_Const_YarnGuides_Offsets>, read_Guides, "", "solenoid_guides"},
    {"guide types", run<ctrl_Const_YarnGuides_Type>, read_Guides, "", "solenoid_guides"},
    {"plating", run<ctrl_Const_YarnGuides_Mot_OffsetsPlating>, read_Guides},
    {"weaving", run<ctrl_Const_YarnGuides_Mot_OffsetsWeawed>, read_Guides},
    {"needle bed", run<ctrl_Conf_NeedleBed>,
     read<init_Variables_NeedleBed>}, // last, since it makes another machine
};

inline std::vector<std::string> shown; // the lines of the page, hidden ones empty
inline u16 key;
// The next key of the list. Every second poll gives none, since pages drop keys pressed before they opened.
inline u16 press() {
    static bool idle = false;
    if (!menu_gen.Menu.Text.empty()) shown.clear(); // else it is a question of the page
    // A hidden line keeps its place, so an index in shown is also the line number for edit.
    for (size_t i = 0; i < menu_gen.Menu.Text.size(); i++)
        shown.push_back(menu_gen.Menu.Enable[i] ? menu_gen.Menu.Text[i].data() : "");
    // The key is not used up: it comes again at every second poll until the page returns.
    return (idle = !idle) ? KEY_NONE : key;
}
inline std::vector<std::string> look(u16 (*page)()) {
    key = KEY_ESC;
    page();
    return shown;
}
// Lines count from 0: 0 gives '1', 8 gives '9', 9 gives 'A' and 23 gives 'O'. The page must return
// after each key and remember its cursor.
inline void edit(u16 (*page)(), size_t line) {
    key = static_cast<u16>(line < 9 ? '1' + line : 'A' + line - 9);
    page(); // places the cursor
    key = KEY_F1;
    page();
}
// Replaces all five input functions, so a test installs its own afterwards, and sets poll_Operator
// again before the machine is operated.
inline void open_Pages() {
    // The result is ignored, since the directory may exist already.
    mkdir("/home/user/kelvarn/config", 0755);
    open_TextFile(1);
    init_HMI_v0();
    get_Keycode = press;
    // Goes to max, or to min if already there: with 0 to 9, 3 becomes 9, then 0. A second edit
    // need not restore the old value.
    get_Int_Value_FromHMI = [](i32, i32* value, i32 min, i32 max) {
        *value = *value == max ? min : max;
        return 1;
    };
    get_YesNo_Value_FromHMI = [](i32, u8* value) {
        *value = !*value;
        return 1;
    };
    // Steps to the next choice and wraps: of 3, index 2 becomes 0. count must not be 0.
    get_Choice_Value_FromHMI = [](i32, i32* index, const i32*, i32 count) {
        *index = (*index + 1) % count;
        return 1;
    };
    get_String_Value_FromHMI = [](i32 comment, char* text, i32, u8, u8) {
        // The length is not checked: text needs room for nine bytes.
        strcpy(text, comment == 510 ? "-2.55" : "20 40 60");
        return 1;
    };
}
}
