/*
 * Finds the screen for a path and runs it, or takes one step of the way back to the root.
 * hmi_Display_Menu_V1 first serves a stop code, then a pending unwinding, and then tries main
 * menus, work paths, model parameters, the SCREENS table and at last run_MenuPath. Screens answer
 * with a navigation code, which the loop applies to the stack in hmi_loop_str; a few functions
 * here also change that stack themselves.
 */
#include "screens/HMI_Dispatch.h"
#include "carriage/CarriageRepos.h"
#include "exec/sequences/PressSettings.h"
#include "hmi/HMI_Pictures.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "network/Network.h"
#include "program/TransitionSettings.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "screens/HMI_Icons.h"
#include "screens/HMI_Stop.h"
#include "screens/production/Production.h"
#include "screens/run/HMI_Run.h"
#include "screens/run/HMI_RunScreens.h"
#include "screens/service/Service.h"
#include <cstring>
#include <utility>

static auto& loop = hmi_loop_str;

// ---- Tables

struct T_Screen_Path {
    const char* Path;
    // restart is null for the KNITTING and ENDS tables, so a screen that writes the flag belongs
    // in SCREENS or in a menu.
    u16 (*Run)(u8* restart);
};

template <size_t N> static u16 dispatch(const T_Screen_Path (&table)[N], const char* path, u8* restart) {
    for (const T_Screen_Path& entry : table)
        if (std::strcmp(entry.Path, path) == 0) return entry.Run(restart);
    return NAV_NO_SCREEN;
}

static u16 choose_User(u8*) {
    get_Name_Users_FromHMI_v1();
    Screen.Header_Refresh = 1;
    return KEY_ESC;
}

// "1-1-216-1": the page of production orders wants an order knitted.
static u16 start_Order(u8*) {
    if (is_Machine_Running()) return KEY_ESC;
    // Cuts the stack from "1-1-216-1" to "1-1"; the returned code then pushes 1, which gives
    // "1-1-1", the first production level.
    loop.Depth = 2;
    loop.Level[0] = loop.Level[1] = 1;
    return NAV_ENTRY + 1;
}

static u16 show_Production(u8*) {
    if (!NC_Production_Enabled() || *Sample.Name == 0) return KEY_ESC;
    if (is_Machine_Running()) return hmi_Production_Gui(2);
    const u16 code = hmi_Production_Gui(3);
    if (code == KEY_OK) NC_Start_Knit();
    return code;
}

// Work entry 1 knits the loaded program: four levels of network production lie before the run.
static const T_Screen_Path KNITTING[] = {
    {"1-1-1", run<work_Prod_Start>},
    {"1-1-1-1", run<work_Prod_NewProdStart>},
    {"1-1-1-1-1", run<work_Prod_ProdQty_Start>},
    {"1-1-1-1-1-1", run<work_Prod_Pannel_Start>},
    {"1-1-1-1-1-1-1", [](u8*) { return work_Run_Start(RUN_KNIT); }},
    {"1-1-1-1-1-1-1-1", [](u8*) { return hmi_Work_Run_V1(RUN_KNIT); }},
    {"1-1-1-1-1-1-1-1-1", [](u8*) { return hmi_Work_Run_Stop_V1(RUN_KNIT); }},
    {"1-1-213", [](u8*) { return hmi_Load_Knit(nullptr); }},
    {"1-1-214", run<hmi_Save_Knit>},
    {"1-1-216", [](u8*) { return NC_Prod_Display(3); }},
    {"1-1-216-1", start_Order},
    {"1-7-2", run<hmi_Car_Reposition>},
    {"1-7-3", run<hmi_Car_Reposition>},
    {"1-7-4", run<hmi_Car_Reposition>},
};

// Paths are compared whole, and a match here wins over run_MenuPath. "6-1-214" is what F3 pushes
// in the menu "6-1", since F1 pushes 212.
static const T_Screen_Path SCREENS[] = {
    {"2-9", run<hmi_Stopper_V1>},
    {"3-1", run<hmi_Pieces_Manage>},
    {"3-2", run<hmi_ModelInfo>},
    {"3-3", show_Production},
    {"3-4", run<hmi_Service_CarriageStatistics>},
    {"3-5", run<hmi_Display_Sample>},
    {"3-6", run<hmi_Display_LogsAlarm>},
    {"3-9", run<hmi_Stopper_V1>},
    {"4-5", run<hmi_Car_Reposition>},
    {"4-9", run<hmi_Stopper_V1>},
    {"5-1", run<hmi_Parametres>},
    {"5-3", run<hmi_Const_PressOn>},
    {"5-4", run<hmi_Const_PressOff>},
    {"5-5", run<hmi_Const_Autostart>},
    {"5-6", run<hmi_Adaptation>},
    {"5-9", run<hmi_Stopper_V1>},
    {"6-1-214", [](u8*) { return hmi_Save_Load_Config(0); }},
    {"6-4", run<hmi_Date>},
    {"6-5", run<hmi_Languages>},
};

// ---- Unwinding

// The work entry of a path "1-N...", 0 = another path. *tail = what follows it.
static i32 work_Entry(const char* path, const char** tail) {
    // "1-3-1-1" gives entry 3 and the tail "-1-1". The tests run from left to right, so a path as
    // short as "1" fails before its end is passed.
    if (path[0] != '1' || path[1] != '-' || path[2] < '1' || path[2] > '8') return 0;
    *tail = path + 3;
    return path[2] - '0';
}

// One step back to the root (`Screen.GoRoot`): ends what the screen of this path has begun.
static u16 end_Path(char* path) {
    if (loop.Level[0] != 1) { // the operator was in another main menu, which is opened again at the end
        // Menu 4, for example, gives KEY_ICON_MAIN + 3. An icon already asked for is kept, so
        // later steps of the same unwinding do not replace it.
        if (!loop.Icon_Then) loop.Icon_Then = static_cast<u16>(KEY_ICON_MAIN - 1 + loop.Level[0]);
        Update_MainPath(path);
    }
    // No screen has added a prompt in this cycle, yet one_LevelBack will remove one; this keeps
    // the two in balance.
    cat_Prompt(MENU_PROGRAM);
    static const T_Screen_Path ENDS[] = {
        {"1-1", run<work_Prod_End>},
        {"1-1-1", run<work_Prod_NewProd_End>},
        {"1-1-1-1", run<work_Prod_ProdQty_End>},
        {"1-1-1-1-1", run<work_Prod_Pannel_End>},
        {"1-1-1-1-1-1-1",
         [](u8*) -> u16 {
             work_Run_End(RUN_KNIT);
             return KEY_ROOT;
         }},
    };
    const u16 code = dispatch(ENDS, path, nullptr);
    if (code != NAV_NO_SCREEN) return code;

    const char* tail = "";
    // Takes one level per cycle: from "1-3-1-1" nothing is ended, at "1-3-1" the run is ended, at
    // "1-3" hmi_Travail_V1 is called, and at "1" one_LevelBack clears the request.
    const i32 entry = work_Entry(path, &tail);
    if (entry >= 2 && *tail == 0) {
        hmi_Travail_V1(work_Mode(entry));
    } else if (entry >= 2 && std::strcmp(tail, "-1") == 0) {
        const RunMode mode = work_Mode(entry);
        const bool generated = mode == RUN_AUTOSTART_5 || mode == RUN_YARNING;
        work_Run_End(generated ? RUN_AUTOSTART_7 : mode); // these end alike
    }
    return KEY_ROOT;
}

// Where going back to the root stops: a main menu, or the running screen.
static bool is_UnwindEnd(const char* path) {
    if (path[0] >= '0' && path[0] <= '6' && path[1] == 0) return true;
    const auto one_of = [path](std::initializer_list<const char*> list) {
        for (const char* p : list)
            if (std::strcmp(p, path) == 0) return true;
        return false;
    };
    // While the machine runs, a request from the stop screen "1-3-1-1-1" goes back one level and
    // ends at the run screen "1-3-1-1". The knitting run lies deeper, at eight levels, because of
    // the production levels before it.
    if (is_Machine_Running())
        return one_of({"1-1-1", "1-1-1-1", "1-1-1-1-1", "1-1-1-1-1-1-1-1", "1-2-1-1", "1-3-1-1", "1-4-1-1",
                       "1-5-1-1", "1-6-1-1", "1-7-1-1", "1-8-1-1"});
    return NC_Production_Enabled() && one_of({"1-1-1", "1-1-1-1", "1-1-1-1-1"});
}

// ---- Dispatcher

static u16 open_MainMenu(i32 menu) {
    if (!has_Pages(menu)) menu = loop.Level[0] = 1;
    if (menu != 1) return NAV_ENTRY + 1;
    if (is_Machine_Running()) {
        Update_MainPath(nullptr);
        return KEY_NONE;
    }
    Update_Icon_Menu();
    // exchange empties the request so that the icon opens once. KEY_ICON_MAIN itself means this
    // menu, hence the test for greater, and the last entry follows.
    if (const u16 icon = std::exchange(loop.Icon_Then, u16{0}); icon > KEY_ICON_MAIN) return icon;
    return static_cast<u16>(NAV_ENTRY + static_cast<u8>(sub_Last(1)));
}

static u16 run_Work(const char* path, i32 entry, const char* tail) {
    const RunMode mode = work_Mode(entry);
    if (*tail == 0) return hmi_Travail_V1(mode);
    if (std::strcmp(tail, "-215") == 0) return choose_User(nullptr);
    // Entry 1 is left out because its "-1" tails are production levels, which the KNITTING table
    // resolves.
    if (entry > 1) {
        if (std::strcmp(tail, "-1") == 0) return work_Run_Start(mode);
        if (std::strcmp(tail, "-1-1") == 0) return hmi_Work_Run_V1(mode);
        if (std::strcmp(tail, "-1-1-1") == 0) return hmi_Work_Run_Stop_V1(mode);
    }
    return dispatch(KNITTING, path, nullptr);
}

u16 hmi_Display_Menu_V1(char* path, u8* restart) {
    if (NC_Display_StopCode()) {
        NC_Select_StopCode();
        return KEY_NONE;
    }
    // Must come before the test of Root_Request. KEY_ROOT from end_Path sets that flag too, and if
    // it were served first, the levels would be dropped without ending the run.
    if (Screen.GoRoot) return end_Path(path);
    if (loop.Root_Request) {
        if (!is_UnwindEnd(path)) {
            cat_Prompt(MENU_PROGRAM);
            return KEY_ESC;
        }
        loop.Root_Request = 0;
    }

    if (path[0] >= '1' && path[0] <= '6' && path[1] == 0) return open_MainMenu(path[0] - '0');
    const char* tail = "";
    if (const i32 entry = work_Entry(path, &tail)) return run_Work(path, entry, tail);
    // "2-3" opens Shown[2]; "2-9" is outside the range and is found in SCREENS.
    if (path[0] == '2' && path[1] == '-' && path[2] >= '1' && path[2] <= '8' && path[3] == 0)
        return ctrl_ModelParam(ModDefParams.Shown[path[2] - '1']);
    const u16 code = dispatch(SCREENS, path, restart);
    return code != NAV_NO_SCREEN ? code : run_MenuPath(path, restart);
}
