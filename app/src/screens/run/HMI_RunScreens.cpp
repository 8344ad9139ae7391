/*
 * Runs the key loops of the two screens. Each loop fills its own static record, draws it as one
 * frame, then waits for a key or touch and acts on it. Before the run, a touch that was handled
 * ends the screen; while knitting, a touch only decides whether the pass fields are filled anew.
 * Both screens take their pictures on entry and free them after the loop, so a new way out has to
 * pass through that code.
 */
#include "screens/run/HMI_RunScreens.h"
#include "Clock.h"
#include "Log.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "gui/DFB_Image.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "screens/HMI_Icons.h"
#include "screens/run/BeforeKnit.h"
#include "screens/run/HMI_RunParams.h"
#include "screens/run/Running.h"
#include <algorithm>
#include <cstring>

// Draws a whole picture and shows it in one step.
static void draw(void (*picture)(const T_Info_Panel&), const T_Info_Panel& panel) {
    DisplayFrame frame;
    picture(panel);
}

static u16 stop_Machine() {
    disp_Function_Nb(KEY_F6, FN_SWITCH_OFF, 8);
    const bool off = get_Msg_Confirmation(TXT_SWITCHING_OFF, TXT_PRESS_OK, ASK_CHOICE) == 1;
    clear_Comment();
    // KEY_ESC is the result either way; only Run = 0 tells a real switch-off from a refused one.
    if (!off) return KEY_ESC;
    manage_CurrentDate(clock_Time());
    clear_Menu();
    if (component_exists(POWER_VAL)) set_Out_Static(POWER_VAL, 0);
    my_assert(McState.ExitStatus == 0); // so that the supervisor switches the power off
    McState.Run = 0;
    return KEY_ESC;
}

// True when a picture has handled the touch. The screen then ends, and is opened again with the new state.
static bool take_Touch_Before(const T_Info_Panel& panel) {
    i32 index = 0, value = 0;
    // A bar that was hit but did not use the touch leaves it to the pictures.
    if (get_Touch_Index_BarGraph(&index, &value) && BarGraph_B4_Knit_Pressed(index, value, panel))
        return true;
    return get_Touch_Index_Image(&index) && Image_B4_Knit_Pressed(index, panel);
}

u16 hmi_Travail_V1(u32 mode) {
    static T_Info_Panel panel; // large; one screen at a time
    init_Info_Panel(&panel);
    const u8 pictures = init_Image_B4_Knit();
    clear_Menu();
    clear_AllFunctions();
    if (mode == RUN_STANDARD) set_Mode_Run_Std(1);
    if (hmi_loop_str.Level[1] == 1) {
        disp_Function_Nb(KEY_F2, FN_LOAD, 0);
        if (Sample.Name[0] && !NC_Production_Enabled()) disp_Function_Nb(KEY_F3, FN_SAVE, 0);
    }
    if (NC_Enabled()) disp_Function_Nb(KEY_F4, FN_USER, 0);
    disp_Function_Nb(KEY_F6, FN_SWITCH_OFF, 0);
    Screen.GoRoot = 0;
    hmi_loop_str.Root_Request = 0;
    Update_Sub_Icon_Menu(1);
    cat_Prompt(MENU_KNITTING);

    u16 key = KEY_NONE;
    do {
        fill_Info_Panel(&panel, mode);
        fill_Info_Panel_Running(&panel, mode, 0);
        if (pictures) draw(disp_Infos_B4_Knit, panel);
        do key = get_Keycode();
        while (key == KEY_NONE && McState.Run);
        // The break leaves key at KEY_TOUCH_PRESS, which the caller receives as the result.
        if (key == KEY_TOUCH_PRESS && take_Touch_Before(panel)) break;
    } while (!is_FnKey(key) && !ends_Page(key));
    free_Image_B4_Knit();
    // Only a start keeps the choice made here; another exit goes back to choice 1.
    if (mode == RUN_STANDARD && key != KEY_ICON_START) set_Mode_Run_Std(1); // see hmi_Car_Reposition
    return key == KEY_F6 ? stop_Machine() : key;
}

// Half a second, or until a key or a new pass comes.
static u16 wait_Running(const T_Info_Panel& panel) {
    for (i32 i = 0; i < 10 && McState.Run; i++) {
        sleep_ms(50);
        const u16 key = get_Keycode();
        if (key != KEY_NONE) return key;
        const i32 index = CmdManage.READ_CurrentIndex;
        // Only buffers 0 to 2 count as a pass. A change of buffer ends the wait early, and the
        // KEY_NONE below lets the loop redraw.
        if (index >= 0 && index < 3 && index != panel.Last_Index) break;
    }
    return KEY_NONE;
}

static u8 take_Touch_Running(const T_Info_Panel& panel) {
    i32 index = 0, value = 0;
    if (get_Touch_Index_BarGraph(&index, &value)) return BarGraph_Knit_Running_Pressed(index, value);
    return get_Touch_Index_Image(&index) ? Image_Knit_Running_Pressed(index, panel) : u8(0);
}

u16 hmi_Work_Run_V1(u32 mode) {
    // Leaves before any picture is taken, so there is nothing to free.
    if (NC_Redisplay()) return KEY_NONE;
    static T_Info_Panel panel;
    init_Info_Panel(&panel);
    // Keys still waiting from the screen before must not act on the run.
    drain_Keys();
    clear_Menu();
    clear_AllFunctions();
    {
        DisplayLock lock(mutex_Display);
        init_Image_Infos_Knitting();
    }
    u8 force = 1;
    u16 key;
    do {
        // A forced fill stays requested until the pass fields have really been renewed.
        if (fill_Info_Panel_Running(&panel, mode, force)) force = 0;
        draw(disp_Infos_Knitting, panel); // touches during the drawing are kept
        key = wait_Running(panel);
        if (key == KEY_F1)
            key = change_Param_Dyn_V_CAR_Modal();
        else if (key == KEY_F2)
            key = change_Param_Dyn_V_TKDWUP_Modal();
        else if (key == KEY_F3)
            key = change_Param_Dyn_MOTLOW_TORK_Modal();
        else if (key == KEY_TOUCH_PRESS)
            force = take_Touch_Running(panel);
    } while (!ends_Page(key));
    // ESC is swallowed, and so is a root key unless GoRoot is set or Run is off.
    if (key == KEY_ESC || (key == KEY_ROOT && !Screen.GoRoot && McState.Run)) key = KEY_NONE;
    free_Image_Infos_Knitting();
    clear_Menu();
    DisplayLock lock(mutex_Display);
    // The rectangle spans from the first menu zone to the last function zone, so Functions.Nb has
    // to be at least 1.
    const T_ZonePos &from = Screen.Menu.Pos[0], &to = Screen.Functions.Pos[Screen.Functions.Nb - 1];
    SGR_Fill(from.X, from.Y, to.X_End, to.Y_End, 0);
    return key;
}
