/*
 * Keeps the operator's place in the menu tree as a stack of levels and turns it, cycle by cycle,
 * into the screen to show. hmi_Root prepares the display and then stays in hmi_Manage_Loop, which
 * renders the stack as a path, has the dispatcher run its screen, stores changes and hands the
 * returned code to navigate. Prompt levels must rise and fall with the stack. The loop ends when
 * McState.Run is 0.
 */
#include "screens/HMI.h"
#include "Log.h"
#include "comm/Component_Static.h"
#include "comm/Download.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "config/Vocabulary.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "program/Order.h"
#include "program/Save.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Work.h"
#include "screens/HMI_Dispatch.h"
#include "screens/HMI_Icons.h"
#include <algorithm>
#include <cstring>

// ---- Navigation

static auto& loop = hmi_loop_str;

i32& sub_Last(i32 menu) {
    // Menu 2 uses slot 3 and menu 6 slot 1, for example; clamp gives a number outside 1 to 6 the
    // slot of menu 1 or 6. The result is a reference, so callers can also store through it.
    static constexpr i32 ORDER[] = {0, 3, 2, 4, 5, 1}; // of main menus 1..6
    return loop.Sub_Last[ORDER[std::clamp(menu, 1, 6) - 1]];
}

void make_Path(char* path) {
    *path = 0;
    for (i32 i = 0; i < loop.Depth; i++) utf8_append(path, PATH_SIZE, i == 0 ? "%i" : "-%i", loop.Level[i]);
}

void go_Root() {
    Screen.GoRoot = 1;
    // A nonzero Icon_Then keeps end_Path from noting another main menu to reopen. KEY_ICON_MAIN
    // stands for menu 1 itself, so open_MainMenu goes on to its last entry.
    loop.Icon_Then = KEY_ICON_MAIN;
}

static void one_LevelBack() {
    prev_Prompt();
    if (loop.Depth <= 1) {
        // The first level stays on the stack; with it reached, both requests to go back are
        // fulfilled.
        Screen.GoRoot = 0;
        loop.Root_Request = 0;
        return;
    }
    if (loop.Depth > 2) prev_Prompt(); // the parent adds its level again
    loop.Depth--;
}

static void navigate(u16 code) {
    if (code == NAV_NO_SCREEN) {
        prev_Prompt();
        loop.Depth--;
    } else if (code == KEY_NONE) {
        prev_Prompt();
    } else if (code >= NAV_ENTRY && code < NAV_NO_SCREEN) {
        my_assert(loop.Depth < 20);
        loop.Level[loop.Depth++] = code - NAV_ENTRY;
    } else {
        one_LevelBack();
    }
}

void keep_Changes() {
    static i32 failure;
    const bool changed = Config.Modified == 1; // since the last write failed: report it again
    // The three stores all run, even if an earlier one fails. A lasting failure is shown again
    // only if Config.Modified was 1 on entry, so the flag is read before the write.
    const i32 before = failure, config = update_ConfigFile(), order = keep_Order(), program = save_Changes();
    failure = config ? TXT_COPYING_FAILED : order || program ? TXT_PROGRAM_NOT_SAVED : 0;
    if (failure && (!before || changed)) get_Confirmation(failure, ASK_OK);
    if (show_Refusal()) confirm_Alarm(); // a setting that a board refuses would end the next start
}

u16 hmi_Manage_Loop() {
    loop.Depth = 2;
    loop.Level[0] = loop.Level[1] = 1;
    loop.Main_Last = loop.Sub_Selected = 1;
    std::fill(std::begin(loop.Sub_Last), std::end(loop.Sub_Last), 1);
    Update_Icon_Menu();
    Update_Sub_Icon_Menu(loop.Level[0]);
    loop.Root_Request = 0;
    Screen.Conf_Unlocked = 0;

    u8 restart = 0;
    u16 code = KEY_NONE;
    while (McState.Run) {
        char path[PATH_SIZE];
        make_Path(path);
        if (*path != '6') Screen.Conf_Unlocked = 0;
        // A setting that needs a restart of the application waits for the end of the run.
        if (restart && *path != '5' && *path != '6' && !is_Machine_Running()) {
            restart = 0;
            get_Msg_Confirmation(TXT_SWITCHING_OFF, TXT_PRESS_OK, ASK_OK);
            McState.Run = 0;
        }
        if (loop.Depth > 1) Update_Icons(); // the main menu may have opened another entry than the last one
        code = hmi_Display_Menu_V1(path, &restart);
        keep_Changes();
        if (NC_Display_StopCode()) {
            code = KEY_NONE;
            continue;
        }
        if (is_IconKey(code)) Manage_Icons_Menu(&code);
        Update_Icons();
        if (loop.Depth <= 1 && code == KEY_ESC) code = KEY_NONE;
        // Must follow the test above. At depth 1 the KEY_ROOT of end_Path has to reach
        // one_LevelBack as KEY_ESC, because that clears Screen.GoRoot; turned into KEY_NONE, it
        // would leave the flag set and the unwinding would repeat without end.
        if (loop.Depth >= 1 && code == KEY_ROOT) {
            loop.Root_Request = 1;
            code = KEY_ESC;
        }
        navigate(code);
    }
    return code;
}

// ---- Entry

static void name_Param(T_ModDefParam& param, const std::string& text) {
    // The parameter gets its own copy, as the text belongs to the caller; a description already
    // there is kept.
    if (!param.Descr) param.Descr = strdup(text.c_str());
}

void hmi_Root() {
    Screen.Prompt.Level = 0;
    Screen.Conf_Unlocked = 0;
    drain_Keys();
    {
        DisplayLock lock(mutex_Display);
        SGR_Clear();
    }
    Refresh_Icon_Menus();
    disp_Header();
    name_Param(Car_Speed.Standard, comment_Text(TXT_CARRIAGE_SPEED));
    name_Param(Car_Speed.Trap, comment_Text(TXT_CARRIAGE_SPEED));
    name_Param(TkDw_Up.Standard, menu_Text(MENU_UPPER_TAKE_DOWN));
    name_Param(Comb.Torque, menu_Text(MENU_COMB_TORQUE));
    name_Param(TkDw_Low.Torque, menu_Text(MENU_LOWER_TORQUE));
    DisplayCurrentDate(1);
    if (ctrl_Date_ConfigFile(&Config) == -498) {
        root_Prompt();
        get_Msg_Confirmation(TXT_CONFIGURATION_FROM_FUTURE, TXT_PRESS_OK, ASK_OK);
    }
    NC_Net_Alarm_Display(1);
    NC_Set_State(0);

    hmi_Manage_Loop();

    NC_Net_Alarm_Display(0);
    NC_Set_State(0);
    if (component_exists(POWER_VAL)) set_Out_Static(POWER_VAL, 0);
    DisplayCurrentDate(0);
    Net_Manage_Thread(0);
}
