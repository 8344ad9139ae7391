// Walks through the menus with the real screens, and checks the path after the last key.
#include "Clock.h"
#include "Log.h"
#include "config/ConfigFile.h"
#include "hmi/Fixture.h"
#include "hmi/HMI_Busy.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "records/Work.h"
#include "records/YarnGuides.h"
#include "screens/HMI.h"
#include "screens/HMI_Dispatch.h"
#include "screens/HMI_Icons.h"
#include "screens/run/HMI_Run.h"
#include "screens/service/HMI_Const.h"
#include "screens/service/Service.h"
#include <cstring>
#include <thread>
#include <vector>

static std::string path_Reached;

static u16 type_AndLook() {
    if (keys_Typed.empty() && McState.Run) {
        path_Reached.clear();
        for (i32 i = 0; i < hmi_loop_str.Depth; i++)
            path_Reached += (i ? "-" : "") + std::to_string(hmi_loop_str.Level[i]);
    }
    return type_Key();
}

static std::string walk(const std::vector<u16>& keys) {
    keys_Typed.clear();
    for (u16 key : keys) { // every page drops what was typed before it opened
        keys_Typed.push_back(KEY_NONE);
        keys_Typed.push_back(key);
    }
    keys_Typed.push_back(KEY_NONE);
    get_Keycode = type_AndLook;
    McState.Run = 1;
    hmi_Manage_Loop();
    return path_Reached;
}

TEST_F(Hmi, WalksThroughTheMenus) {
    constexpr u16 PROGRAM = 10002, SERVICE = 10004, SETTINGS = 10005, MACHINE = 10006, SUB_2 = 10102,
                  SUB_5 = 10105;
    const struct {
        std::vector<u16> Keys;
        const char* Path;
    } cases[] = {
        {{}, "1-1"},
        {{KEY_ESC}, "1-1"},
        {{SERVICE}, "4-1"},
        {{SERVICE, SUB_2, '4'}, "4-2-4"},
        {{SERVICE, SUB_2, '4', SUB_2}, "4-2"}, // the icon of the open entry: one level back
        {{SERVICE, SUB_2, '4', KEY_ESC}, "4-2"},
        {{SERVICE, SUB_2, '4', KEY_ROOT}, "4-1"},
        {{SERVICE, SUB_2, SETTINGS, SERVICE}, "4-2"}, // remembered
        {{SERVICE, SUB_2, SERVICE}, "4-1"},           // touched again: its first entry
        {{SETTINGS, SUB_2, '1'}, "5-2-1"},
        {{MACHINE, SUB_5}, "6-5"},
        {{MACHINE, SUB_2, '9'}, "6-2"}, // no such line
        {{PROGRAM}, "1-1"},             // nothing is loaded: a menu without pages
    };
    static T_YG guides[YG_MAX];
    YG = guides;
    for (const auto& c : cases) EXPECT_EQ(walk(c.Keys), c.Path) << "after " << c.Keys.size() << " keys";
}

// Changes are stored when their page is left. A full disk is reported once.
TEST_F(Hmi, ChangesAreKept) {
    ASSERT_EQ(0, open_ConfigFile(&Config, CONFIG_FILE));
    const auto stored = [] {
        return read_File(CONFIG_FILE).find("mn_StopAlarm=\"77\"") != std::string::npos;
    };
    McState.StopAlarm_Delay = 77;
    update_Const_Machine();
    {
        const FullDisk full(1000);
        EXPECT_EQ("4-2", walk({10004, KEY_OK, 10102}));
    }
    EXPECT_FALSE(stored());
    walk({KEY_ESC});
    EXPECT_TRUE(stored());
}

TEST_F(Hmi, IconsMoveTheStack) {
    hmi_loop_str.Level[0] = 1;
    hmi_loop_str.Depth = 2;
    u16 code = 10102; // automatic start: the settings menu then opens with its settings
    Manage_Icons_Menu(&code);
    EXPECT_EQ(code, KEY_NONE);
    EXPECT_EQ(hmi_loop_str.Level[1], 2);
    code = 10005;
    Manage_Icons_Menu(&code);
    EXPECT_EQ(hmi_loop_str.Level[0], 5);
    EXPECT_EQ(hmi_loop_str.Level[1], 3);
    const struct {
        i32 Menu, Remembered, Entry;
    } gone[] = {{2, 5, 1}, {3, 4, 4}, {3, 5, 1}, {3, 3, 1}, {5, 6, 1}, {4, 3, 3}}; // not there now
    for (const auto& c : gone) {
        hmi_loop_str.Main_Last = 1;
        sub_Last(c.Menu) = c.Remembered;
        code = static_cast<u16>(10000 + c.Menu);
        Manage_Icons_Menu(&code);
        EXPECT_EQ(hmi_loop_str.Level[1], c.Entry) << c.Menu << " " << c.Remembered;
    }
    hmi_loop_str.Level[1] = 2;
    code = KEY_ICON_START;
    Manage_Icons_Menu(&code);
    EXPECT_EQ(code, 49);
    hmi_loop_str.Depth = 3;
    hmi_loop_str.Level[2] = 214; // the page to save
    code = KEY_ICON_START;
    Manage_Icons_Menu(&code);
    EXPECT_EQ(code, 49);
    EXPECT_EQ(2, hmi_loop_str.Depth);
    Work.RunCalc = 1;
    code = KEY_ICON_START;
    Manage_Icons_Menu(&code);
    EXPECT_EQ(code, KEY_NONE);
    // The run has ended while its page was open: the page is closed first, which restores the program.
    Work.RunCalc = 0;
    Screen.GoRoot = 1;
    hmi_loop_str.Level[0] = 1;
    hmi_loop_str.Level[1] = 2;
    hmi_loop_str.Depth = 4;
    for (const u16 icon : {u16{10001}, u16{10004}, u16{10102}, u16{KEY_ICON_START}}) {
        code = icon;
        Manage_Icons_Menu(&code);
        EXPECT_EQ(4, hmi_loop_str.Depth) << icon;
        EXPECT_EQ(icon < 10006 ? icon : 0, std::exchange(hmi_loop_str.Icon_Then, u16{0})); // opened then
    }
    Screen.GoRoot = 0;
}

TEST_F(Hmi, RunningMachineKeepsItsScreen) {
    char path[PATH_SIZE] = "6-2-99";
    u8 restart = 0;
    EXPECT_EQ(hmi_Display_Menu_V1(path, &restart), NAV_NO_SCREEN);
    // A running machine: the work menu leads to the running screen, going back to the root stops there.
    Work.RunCalc = 1;
    const struct {
        i32 Entry;
        const char* Path;
        i32 Mode;
    } works[] = {
        {1, "1-1-1-1-1-1-1-1", RUN_KNIT}, {3, "1-3-1-1", RUN_PRESSON}, {8, "1-8-1-1", RUN_PRESSOFF_PROGRAM}};
    for (const auto& work : works) {
        sub_Last(1) = work.Entry;
        EXPECT_EQ(find_Current_Knitting_Context(), work.Mode);
        std::strcpy(path, "1");
        EXPECT_EQ(hmi_Display_Menu_V1(path, &restart), KEY_NONE);
        Update_MainPath(path);
        EXPECT_STREQ(path, work.Path);
        hmi_loop_str.Root_Request = 1;
        std::strcpy(path, "5-2");
        EXPECT_EQ(hmi_Display_Menu_V1(path, &restart), KEY_ESC);
        EXPECT_EQ(hmi_loop_str.Root_Request, 1);
        hmi_loop_str.Root_Request = 0;
    }
    sub_Last(1) = 9;
    EXPECT_EQ(find_Current_Knitting_Context(), RUN_NONE);

    // The page of the alarm log also leads back there, and does not end the run.
    AlarmInit("/tmp/alarm.log");
    keys_Typed = {KEY_ROOT};
    get_Keycode = type_Key;
    EXPECT_EQ(KEY_ROOT, hmi_Display_LogsAlarm());
    EXPECT_EQ(0, Screen.GoRoot);
    std::remove("/tmp/alarm.log");
    keys_Typed = {KEY_ESC};
    EXPECT_EQ(KEY_ESC, hmi_Display_LogsAlarm());
}

// The clock is set, the operating time stays; a day that no month has is refused.
TEST_F(Hmi, TheClockIsSet) {
    McState.Time_StartMc = clock_Time() - 1000;
    static const char* entered;
    get_String_Value_FromHMI = [](i32, char* text, i32, u8, u8) {
        std::strcpy(text, entered);
        return 1;
    };
    const auto edit = [](u16 line, const char* text) {
        entered = text;
        type_Keys({line, KEY_NONE, KEY_F1});
        hmi_Date(); // the cursor goes there
        hmi_Date();
        const std::time_t now = clock_Time();
        char shown[20];
        std::strftime(shown, sizeof shown, "%d.%m.%Y %H.%M", std::localtime(&now));
        return std::string(shown);
    };
    edit('1', "29.02.2028");
    for (const char* wrong : {"31.06.2028", "29.02.2027", "1.2", "x", "01.01.1999"}) edit('1', wrong);
    EXPECT_EQ("29.02.2028 07.05", edit('2', "7.05"));
    EXPECT_EQ("29.02.2028 07.05", edit('2', "24.00"));
    EXPECT_NEAR(1000, clock_Time() - McState.Time_StartMc, 3);
}

TEST_F(Hmi, ThePathLineFollowsTheLevels) {
    Theme.PromptPath = 1;
    root_Prompt();
    const std::string root = Screen.Prompt.Text;
    cat_Prompt(37);
    cat_Prompt(18);
    EXPECT_EQ(Screen.Prompt.Text, root.substr(0, root.size() - 1) + "Tests Motors >");
    cat_Prompt(17); // no text: a level all the same
    EXPECT_EQ(Screen.Prompt.Text, root.substr(0, root.size() - 1) + "Tests Motors >");
    prev_Prompt();
    prev_Prompt();
    EXPECT_EQ(Screen.Prompt.Text, root.substr(0, root.size() - 1) + "Tests >");
    for (i32 i = 0; i < 20; i++) cat_Prompt(37);
    EXPECT_EQ(Screen.Prompt.Level, 12);
}

TEST_F(Hmi, TheTimeOfTheCarriageCountsWhileItRuns) {
    McState.Run = 1;
    McState.Stat_CarMove = 0;
    DisplayCurrentDate(1);
    const i64 now = clock_Time();
    McState.CarMode = CAR_MODE_AUTO;
    manage_CurrentDate(now - 150);
    EXPECT_EQ(manage_CurrentDate(0), now - 150);
    EXPECT_EQ(CarMov_Minutes(), 2);
    manage_CurrentDate(now - 90);
    EXPECT_EQ(McState.Stat_CarMove, 60); // while it moves
    McState.CarMode = CAR_MODE_STOP;
    manage_CurrentDate(now - 60);
    EXPECT_EQ(McState.Stat_CarMove, 90);
    EXPECT_EQ(manage_CurrentDate(0), 0);
    DisplayCurrentDate(0);

    std::thread spinner(disp_SignalProcessing);
    i32 line = 3;
    show_init(&line, 493);
    EXPECT_EQ(line, 4);
    while (DispProcess.Ack) sleep_ms(1); // it turns
    end_init();
    EXPECT_TRUE(DispProcess.Ack);
    McState.Run = 0;
    spinner.join();
}
