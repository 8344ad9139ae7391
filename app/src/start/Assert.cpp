#include "start/Assert.h"
#include "Clock.h"
#include "Log.h"
#include "Process.h"
#include "carriage/CarriageState.h"
#include "carriage/SlaveErrors.h"
#include "comm/CanFraming.h"
#include "comm/CanLink.h"
#include "config/ConfigFile.h"
#include "gui/DFB_Buttons.h"
#include "gui/DFB_Theme.h"
#include "gui/Draw.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/McState.h"
#include "records/Screen.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "screens/HMI_Stop.h"
#include "screens/InterfacesTtys.h"
#include "screens/TouchPanel.h"
#include "start/Binding.h"
#include "start/Start.h"
#include <thread>
#include <utility>

[[noreturn]] static void end_Page() {
    _assert_finished = 1;
    end_Process(EXIT_ASSERTION);
}

// The drawing lock, and with it the screen, stays ours until the process ends: no other thread draws over the
// page, and the main thread cannot start a shut-down of its own. A thread that hangs keeps it for ever; then
// we draw without.
static bool take_Screen() {
    for (i32 i = 0; i < 100; i++) {
        if (mutex_Display.try_lock()) return true;
        sleep_ms(10);
    }
    return false;
}

void halt_Machine() {
    if (!RunRxCanA) return; // nothing has moved yet
    if (Work.RunCalc) stop_Carriage_Appl_Error();
    stop_Everything(); // the rollers too: no thread may be left to end their slow pull
    await_CarStop();   // the bus reader may be the one that has failed
}

i32 raise_AssertAlarm() {
    static bool halted; // that may be what has failed
    if (!std::exchange(halted, true)) halt_Machine();
    static bool tried; // the display of an alarm may be what failed
    if (!tried && Screen_Started && take_Screen()) {
        tried = true;
        manage_Disp_Alarm_Ins_Appl(APPL_ASSERTION); // opens the page
    }
    disp_Assert_Error(); // another alarm was shown, or there is no alarm table yet
}

static void draw_Centred(i32 line, const char* text) {
    u16 width = 0;
    DFB_String_Size(text, &width, nullptr);
    const u16 y = line < Screen.Menu.Lines ? Screen.Menu.Pos[line].Y : static_cast<u16>(100 + 30 * line);
    SGR_PutStr(static_cast<u16>(width < 800 ? (800 - width) / 2 : 0), y, text, 1);
}

// Reads a key and nothing else. The usual polls also switch lights, acknowledge alarms and serve questions: for that
// they talk to boards and threads that may wait for this one.
static u16 get_BareKey() {
    const u16 key = close_Keyboard == close_Keyboard_ttyS ? read_Ring() : get_Keycode_DFB(0);
    if (key == KEY_NONE) sleep_ms(10);
    return key;
}

static void wait_Operator() {
    // From here on only this thread reads keys; others that poll get none.
    if (get_Keycode.exchange(get_NoKey) == get_NoKey) {
        sleep_ms(10000); // there is no keyboard yet: the operator can only read the page
        return;
    }
    begin_TouchPause();
    while (get_BareKey() != KEY_NONE) {
    }
    while (McState.Run) {
        const u16 key = get_BareKey();
        if (key == KEY_ESC || key == KEY_OK) break;
    }
}

static void show_Page(bool owns_screen, bool config_back) {
    if (owns_screen) { // both take the drawing lock
        dfb_remove_modal_stop();
        init_HMI_From_Theme(START_THEME);
    }
    SGR_Lamp(1);
    if (mwindow) show_Window(mwindow, 255); // brings the main window in front of an open dialog
    SGR_Clear();
    draw_Centred(6, "FATAL INTERNAL APPLICATION ERROR");
    draw_Centred(7, Bus_Refuses
                        ? CHECK_CABLE
                        : "Please send the file config.txt to the support of your machine's supplier");
    if (config_back) draw_Centred(8, CONFIG_IS_BACK);
    draw_Centred(9, "PRESS OK TO SHUTDOWN ...");
    DFB_Fatal_Buttons();
    dfb_button_set_key(&but[1], KEY_OK); // also when the theme could not be read
    wait_Operator();
    const T_ZonePos& pos = Screen.Menu.Pos[9];
    if (Screen.Menu.Lines > 9) SGR_Fill(pos.X, pos.Y, pos.X_End, pos.Y_End, 0);
    draw_Centred(9, "SHUTDOWN please wait");
}

void disp_Assert_Error() {
    NC_Set_State(9);
    Work.RunCalc = 0;
    if (DispProcess.Active) {
        DispProcess.Active = 0;
        for (i32 i = 0; i < 100 && !DispProcess.Ack && McState.Run == 1; i++) sleep_ms(10);
    }
    const bool config_back = Config_On_Trial && replace_DamagedConfig();
    if (Config_On_Trial) open_AnyScreen();
    if (Screen_Started) show_Page(take_Screen(), config_back);

    // Whatever this thread or another one still holds, the process ends.
    std::thread([] {
        sleep_ms(10000);
        end_Page();
    }).detach();
    RunRxCanA = 0;
    Work.RunCalc = 0;
    McState.Run = 0;
    sleep_ms(2000);
    exit_Variables();
    end_Page();
}
