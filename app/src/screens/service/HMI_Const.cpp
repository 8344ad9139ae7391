/*
 * Keeps the settings of the display and of general machine behaviour, offers their pages, and
 * switches the main light. Tables tie each attribute in "config.txt" to its variable;
 * init_Const_Display loads the display table at the start, and the pages write the tables back
 * through the update functions. The contrast can also be stored alone. The main light may follow
 * the screen: KVR_Light remembers its state when the screen goes dark and restores it afterwards.
 */
#include "screens/service/HMI_Const.h"
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "Process.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "gui/DFB_Image.h"
#include "hmi/AccessCodes.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/Knitting.h"
#include "records/McState.h"
#include "records/YarnGuides.h"
#include <algorithm>

// ---- Settings in "config.txt"

static const T_Setting DISPLAY[] = {
    {"Contrast", &McState.Contrast, 100},
    {"BackLight", &McState.BackLight, 15},
    {"LockTS", &McState.LockTS, 0},
    {"BGraph", SET_BOOL, &McState.BGraph, 1},
    {"TZ_Offset", &McState.TZ_Offset, 0},
    {"AO_Light", SET_BOOL, &McState.AO_Light, 1},
    {"LockTS_Code", &TouchLock_Code, 617, SET_READ_ONLY},
    {"Conf_Code_Factor", &Conf_Code_Factor, 3, SET_READ_ONLY},
    {"Conf_Code_Offset", &Conf_Code_Offset, 17, SET_READ_ONLY},
};
static const T_Setting MACHINE[] = {
    {"mn_Gr_Delay", &Greasing.Delay},
    {"mn_StopAlarm", &McState.StopAlarm_Delay},
};
static const T_Setting YARN_GUIDES[] = {{"ToTrap_End", SET_BOOL, &YG_All.ToTrap_End}};

void init_Const_Display() {
    // The defaults go in before the file is read, so that they do not overwrite what it holds.
    set_Defaults(DISPLAY);
    my_assert(read_Settings({"HMI", "Screen"}, DISPLAY) == 0);
    set_Contrast(McState.Contrast);
}

static i32 update_Const_Display() {
    my_assert(write_Settings({"HMI", "Screen"}, DISPLAY) == 0);
    return 0;
}

i32 update_Const_Machine() {
    my_assert(write_Settings({"Machine", "Stat"}, MACHINE) == 0);
    // The setting about the traps is offered and written only for guides with motors.
    if (YG_All.With_Motor) my_assert(write_Settings({"YarnGuides", "Const"}, YARN_GUIDES) == 0);
    return 0;
}

void set_Contrast(i32 percent) {
    // Limits values from the file as well as from the page: 0 becomes 10, so the screen stays
    // readable.
    McState.Contrast = static_cast<u16>(std::clamp(percent, 10, 100));
    SGR_Contrast(McState.Contrast);
}

void store_Contrast() {
    ConfigLock lock(mutex_Config);
    // A screen may poll keys in the middle of a search: the cursor of the search must move with the text.
    const i32 cursor = Config.CurrentPos, length = Config.Length;
    my_assert(find_Path({"HMI", "Screen"}) == 0);
    const i32 edited = Config.CurrentPos;
    write_Attribute("Contrast", SET_WORD, McState.Contrast);
    // The lookup and the write have moved the cursor, so the saved one is restored. If it lay
    // behind the edited place, it is shifted by the change in length: going from 99 to 100 adds
    // one character, and cursor 500 becomes 501. A cursor before that place stays as it was.
    Config.CurrentPos = cursor > edited ? cursor + Config.Length - length : cursor;
}

// ---- Pages

static i32 get_Contrast() { return McState.Contrast; }

static i32 ts_calibrate() {
    const char* own = "/home/user/ts_calibrate";
    return run_Program({FileExists(own) ? own : "/bin/ts_calibrate"});
}

// Called while the question is open. It turns true once the 15 seconds have passed, which ends a
// question that nobody could answer by touch.
static i32 confirm_Delay(u16*, void* deadline) { return clock_Time() > *static_cast<std::time_t*>(deadline); }

// Repeats the calibration until the operator can touch the OK button: a wrong one could not be corrected by touch.
static i32 calibrate_Touch() {
    std::time_t deadline;
    do {
        // The touch that chose this line must be over, or it could be taken for the first point of
        // the calibration.
        wait_Touch_Released();
        ts_calibrate();
        deadline = clock_Time() + 15;
        ErrState.Confirm_Ctx = &deadline;
        ErrState.Confirm_Fn = confirm_Delay;
    } while (!get_Confirmation(TXT_PRESS_OK, ASK_OK) && McState.Run);
    // The context points to a local variable, so both entries must be cleared before returning; a
    // later question would otherwise use a dead address.
    ErrState.Confirm_Fn = nullptr;
    ErrState.Confirm_Ctx = nullptr;
    return 0;
}

static i32 edit_TouchLock() {
    constexpr u16 SHORTEST = 20; // s; with less the operator could not do anything
    u16 seconds = McState.LockTS;
    if (!ctrl_TS_PassWord() || !get_WORD_Value_FromHMI(TXT_PANEL_LOCKED_AFTER, &seconds, 0, 3600)) return 0;
    // 0 is kept as it is, while 1 to 19 are raised to 20. A refused password or an abandoned entry
    // has returned above without a change.
    McState.LockTS = seconds == 0 ? u16{0} : std::max(seconds, SHORTEST);
    return 1;
}

u16 ctrl_Const_Display() {
    static T_SettingsPage page{MENU_DISPLAY, update_Const_Display};
    return page.run({
        line_Value(TXT_SCREEN_OFF_AFTER, McState.BackLight, 0, 60),
        line_Value(TXT_PANEL_LOCKED_AFTER, McState.LockTS, 0, 3600).edit(edit_TouchLock),
        line_Empty(),
        line_Label("Touchscreen Calibration").edit(calibrate_Touch),
        line_YesNo(TXT_TOUCH_GAUGES, McState.BGraph),
        line_Value(TXT_CONTRAST, {get_Contrast, set_Contrast}, 10, 100).shown(Board_V2()),
        line_YesNo(TXT_LIGHT_FOLLOWS_SCREEN, McState.AO_Light).shown(component_exists(MAIN_LIGHT)),
    });
}

u16 ctrl_Const_Machine() {
    static T_SettingsPage page{MENU_MACHINE, update_Const_Machine};
    return page.run({
        line_YesNo(TXT_GUIDES_TO_TRAPS_AT_END, YG_All.ToTrap_End).shown(YG_All.With_Motor),
        line_Value(TXT_SWITCH_OFF_AFTER_ALARM, McState.StopAlarm_Delay, 0, 600),
        line_Value(TXT_GREASING_INTERVAL, Greasing.Delay, 1, 1000),
    });
}

// ---- Main light

void Show_MainLight() {
    constexpr u16 X = 14, Y = 5, WIDTH = 58, HEIGHT = 57;
    if (Theme.IconMode != 1 || !component_exists(MAIN_LIGHT)) return;
    DisplayLock lock(mutex_Display);
    SGR_Fill2(&hdr_ctx, X, Y, X + WIDTH - 1, Y + HEIGHT - 1, 0);
    Show_Img_Part(1310, McState.MainLight ? 267 : 324, WIDTH, HEIGHT, X, Y);
}

// With Idle_Reading set the output is switched directly, otherwise the command goes through
// send_Out_Now. If that cannot send it, MainLight keeps its old value, and so does the picture.
void manage_Control_MainLight(u8 on) {
    if (!component_exists(MAIN_LIGHT)) return;
    i32 status = 0;
    if (Idle_Reading) // no run uses the bus
        status = set_Out_Static(MAIN_LIGHT, on);
    else if (!send_Out_Now(MAIN_LIGHT, on))
        return;
    McState.MainLight = on;
    if (status == 0) Show_MainLight();
}

void KVR_Light(u8 on) {
    if (McState.AO_Light) {
        // The state must be saved before the next call overwrites MainLight with 0. A light that
        // was on gives a request of 1 and comes back with the screen; one that was off stays off.
        // The lamp of the screen is switched in either case.
        if (!on) McState.MainLight_Req = McState.MainLight.load();
        manage_Control_MainLight(on ? McState.MainLight_Req.load() : u8{0});
    }
    SGR_Lamp(on);
}
