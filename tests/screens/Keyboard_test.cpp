// Terminals on a pseudo-terminal, and the touch panel's housekeeping.
#include "Clock.h"
#include "carriage/Alarms.h"
#include "carriage/ServiceMove.h"
#include "comm/CanLink.h"
#include "comm/MsgPools.h"
#include "config/ConfigFile.h"
#include "gui/DFB_Buttons.h"
#include "hmi/Fixture.h"
#include "program/Order.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/Sample.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "screens/InterfacesInternal.h"
#include "screens/InterfacesTtys.h"
#include "screens/service/HMI_Const.h"
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <unistd.h>
#include <vector>

class Terminal : public testing::Test {
  protected:
    static constexpr i32 INTERFACE = 3;
    T_Slave boards[1];
    i32 master = -1;

    void SetUp() override {
        setenv("SIM_SPEED", "1", 1); // a terminal has a time of its own
        boards[0].Device = INTERFACE;
        Slave = boards;
        NbSlaves = 1;
        Keyboard_SlaveIndex = Screen_SlaveIndex = 0;
        McState.Run = 1;
        master = posix_openpt(O_RDWR | O_NOCTTY);
        ASSERT_GE(master, 0);
        grantpt(master);
        unlockpt(master);
        ASSERT_EQ(symlink(ptsname(master), "/dev/ttyS0"), 0);
    }
    void TearDown() override {
        Keyboard_Continue = 0;
        if (Device[INTERFACE].Thread) pthread_join(Device[INTERFACE].Thread, nullptr);
        Slave = nullptr;
    }
    void type(const char* bytes) { ASSERT_GT(write(master, bytes, std::strlen(bytes)), 0); }
    std::vector<u16> read_Keys(size_t nb) {
        std::vector<u16> keys;
        for (i64 end = clock_ms() + 3000; clock_ms() < end && keys.size() < nb;)
            if (const u16 key = get_Keycode_Buffer(); key != KEY_NONE) keys.push_back(key);
        return keys;
    }
    std::string received() {
        std::string text;
        char part[200];
        for (pollfd wait{master, POLLIN, 0}; poll(&wait, 1, 100) == 1;)
            text.append(part, static_cast<size_t>(read(master, part, sizeof part)));
        return text;
    }
};

TEST_F(Terminal, SequencesOfATerminalBecomeKeys) {
    ASSERT_EQ(init_Keyboard_ttyS(2), 0);
    type("a.-7\x1b[A\x1b[28~\x1b[X");
    for (const char* unknown : {"\x1b[15~", "\x1b[1;5B", "\x1b[[A", "\x1bOP", "\x1bx"}) type(unknown);
    sleep_ms(20); // an ESC that follows later is a key of its own
    type("\x1b\x1b[B\r");
    EXPECT_EQ(read_Keys(7), (std::vector<u16>{'A', '7', KEY_UP, KEY_PAGE_UP, KEY_ESC, KEY_DOWN, KEY_ENTER}));
    EXPECT_EQ(get_Keycode_Buffer(), KEY_NONE);

    type("12345678"); // the ring holds seven: the reader waits, but not for ever
    sleep_ms(50);
    Keyboard_Continue = 0;
    pthread_join(Device[INTERFACE].Thread, nullptr);
    EXPECT_EQ(KeyCode_Transf.Code[KeyCode_Transf.Read], '1');

    Device[INTERFACE].Thread = 0;
    ASSERT_EQ(init_Keyboard_ttyS(1), 0);
    type("./-=\xc7\x1bOC\x1bKW");
    EXPECT_EQ(read_Keys(7), (std::vector<u16>{'.', 271, '-', KEY_F1, KEY_ROOT, KEY_RIGHT, KEY_OK}));
    close(master); // the terminal is pulled out
    pthread_join(Device[INTERFACE].Thread, nullptr);
    Device[INTERFACE].Thread = 0;
    EXPECT_EQ(close_Keyboard_ttyS(), 0);
}

TEST_F(Terminal, DrawingBecomesSequencesOfATerminal) {
    ASSERT_EQ(init_Screen_ttyS(2), 0);
    EXPECT_EQ(Screen.Lines, 25);
    EXPECT_EQ(received(), "\x1b[1;1H\x1b[J");
    const struct {
        u8 Function;
        std::string Data;
        i32 Status;
        std::string Sent;
    } cases[] = {
        {0, {5}, 0, "\x1b[K"},
        {1, {9, 5, 12}, 0, std::string("\x1b[05;12H\0", 9)},
        {1, {6, 2}, 0, "\x1b[1B\x1b[1B"},
        {2, std::string("\0\5ab", 5), 0, "\x1b[0mab   \x1b[0m"},
        {2, std::string("\x18\1ab", 4), 0, "\x1b[5;7ma\x1b[0m"}, // no end within the message
        {3, std::string("\0\1\2\x9\2xyz", 8), 0, std::string("\x1b[01;02H\0\x1b[7;1mxy\x1b[0m", 21)},
        {0, {3}, -898, ""},
        {7, {0}, -898, ""},
    };
    for (const auto& c : cases) {
        std::string data = c.Data;
        T_MsgRecord msg;
        msg.MT = 8;
        msg.Function = c.Function;
        msg.NbP = static_cast<i16>(data.size());
        msg.pP = reinterpret_cast<u8*>(data.data());
        EXPECT_EQ(send_Msg2TtyS(INTERFACE, &msg), c.Status);
        EXPECT_EQ(received(), c.Sent) << static_cast<i32>(c.Function);
    }
    EXPECT_EQ(close_Screen_ttyS(), 0);
}

// ---- Touch panel

class Panel : public Hmi {
  protected:
    void SetUp() override {
        Hmi::SetUp();
        McState.Run = 1;
        ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
        get_Keycode_Internal(); // reads the settings
    }
    static u16 press(u16 key) {
        push_Key_Fifo(key);
        return get_Keycode_Internal();
    }
};

TEST_F(Panel, ContrastKeysKeepTheCursorOfASearch) {
    const std::string text = read_File(CONFIG_FILE);
    set_Contrast(98);
    for (const char* place : {"<Machine", "<YarnGuides", "</CONFIG>"}) {
        const char* found = static_cast<char*>(
            memmem(Config.Data, static_cast<size_t>(Config.Length), place, std::strlen(place)));
        ASSERT_NE(found, nullptr) << place;
        Config.CurrentPos = static_cast<i32>(found - reinterpret_cast<char*>(Config.Data));
        EXPECT_EQ(press(KEY_CONTRAST_UP), KEY_NONE);
        EXPECT_EQ(std::memcmp(Config.Data + Config.CurrentPos, place, std::strlen(place)), 0) << place;
        McState.Contrast = 9; // one digit less, then three again
    }
    set_Contrast(12);
    press(KEY_CONTRAST_DOWN);
    EXPECT_EQ(McState.Contrast, 10);
}

TEST_F(Panel, AlarmsAreAcknowledgedByTheKeyAlone) {
    CmdManage.READ_BuildIndex = -1; // nothing for the boards
    ErrState.Displayed = 1;
    EXPECT_EQ(press(KEY_OK), KEY_OK); // pressed before the alarm could be read
    sleep_ms(600);
    EXPECT_EQ(press('5'), '5');
    EXPECT_TRUE(ErrState.Displayed);
    EXPECT_EQ(press(KEY_OK), KEY_NONE);
    EXPECT_FALSE(ErrState.Displayed);
    EXPECT_EQ(ErrState.Key, KEY_OK);
    EXPECT_EQ(press(KEY_OK), KEY_OK);
}

// The next alarm appears at once, and takes no answer before the fingers have rested.
TEST_F(Panel, ASecondAlarmWantsToBeReadToo) {
    CmdManage.READ_BuildIndex = -1;
    ErrState.Displayed = 1;
    press('5');
    sleep_ms(400);
    EXPECT_EQ(press(KEY_OK), KEY_NONE);
    ErrState.Displayed = 1;
    for (i32 i = 0; i < 4; i++) {
        EXPECT_EQ(press(KEY_OK), KEY_OK);
        EXPECT_TRUE(ErrState.Displayed);
        sleep_ms(200);
    }
    sleep_ms(200);
    EXPECT_EQ(press(KEY_OK), KEY_NONE);
    EXPECT_FALSE(ErrState.Displayed);
}

TEST_F(Panel, SwitchesItselfOff) {
    McState.AutoOff = 1;
    McState.AutoOff_Time = clock_Time() - 6;
    get_Keycode_Internal();
    EXPECT_STREQ(Screen.Comment.Text, "The machine switches off in 60 s");
    press('A'); // any key cancels
    EXPECT_EQ(McState.AutoOff, 0);
    McState.AutoOff = 1;
    McState.AutoOff_Time = clock_Time() - 60;
    McState.AutoOff_Count = 3;
    for (i32 i = 0; i < 9; i++) get_Keycode_Internal();
    EXPECT_EQ(McState.Run, 1);
    get_Keycode_Internal();
    EXPECT_EQ(McState.Run, 0);
}

// An alarm was answered, here by the MAN button. The next one waits its whole time before the machine switches off.
TEST_F(Panel, EveryAlarmWaitsItsWholeTime) {
    McState.AutoOff = 1;
    McState.StopAlarm_Delay = 1;
    for (i32 i = 0; i < 2; i++) {
        hold_Alarm();
        for (i32 n = 0; n < 3; n++) get_Keycode_Internal();
        EXPECT_EQ(McState.AutoOff_Time, 0);
        ErrState.Displayed = 0;
        get_Keycode_Internal();
        sleep_ms(62000);
    }
    // Also when it takes the place of the one that was answered.
    manage_Disp_Alarm_Init_All();
    hold_Alarm();
    get_Keycode_Internal();
    sleep_ms(62000);
    ErrState.Displayed = 0;
    manage_Disp_Alarm_Ins_Appl(APPL_NETWORK);
    for (i32 n = 0; n < 3; n++) get_Keycode_Internal();
    EXPECT_EQ(McState.AutoOff_Time, 0);
    // And when "switch off" is asked for while it stands.
    McState.AutoOff = 0;
    sleep_ms(62000);
    get_Keycode_Internal();
    McState.AutoOff = 1;
    for (i32 n = 0; n < 3; n++) get_Keycode_Internal();
    EXPECT_EQ(McState.AutoOff_Time, 0);
}

// Setting the clock must neither darken the screen nor lock it.
TEST_F(Panel, StaysOnWhenTheClockIsSet) {
    McState.BackLight = 15;
    McState.LockTS = 60;
    EXPECT_EQ(press('A'), 'A');
    for (const i64 seconds : {100000000, -200000000}) {
        ASSERT_EQ(0, set_Clock(clock_Time() + seconds));
        for (i32 i = 0; i < 3; i++) get_Keycode_Internal();
        EXPECT_EQ(press('A'), 'A') << seconds;
    }
    sleep_ms(62000);
    get_Keycode_Internal();
    EXPECT_EQ(press('A'), KEY_NONE);
}

// A touch that lights the screen does nothing else, neither where it begins nor where it ends.
TEST_F(Panel, ATouchInTheDarkOnlyLights) {
    McState.BackLight = 1;
    EXPECT_EQ(press('A'), 'A');
    sleep_ms(62000);
    get_Keycode_Internal();
    mousepos = {1, 400, 300};
    EXPECT_EQ(press(KEY_TOUCH_PRESS), KEY_NONE);
    EXPECT_FALSE(mousepos.Pressed);
    EXPECT_EQ(press('A'), 'A');
}

TEST_F(Panel, LocksAndUnlocks) {
    McState.LockTS = 1;
    McState.BackLight = 0;
    sleep_ms(2500);
    get_Keycode_Internal();
    const auto touch = [](u16 x, u16 y) {
        mousepos = {0, x, y};
        return press('A');
    };
    mousepos = {1, 400, 500};
    EXPECT_EQ(press(KEY_TOUCH_PRESS), KEY_NONE);
    EXPECT_FALSE(mousepos.Pressed);     // a page would take it for a finger on its buttons
    EXPECT_EQ(touch(5, 100), KEY_NONE); // upwards only
    EXPECT_EQ(touch(5, 500), KEY_NONE);
    EXPECT_EQ(touch(5, 100), KEY_NONE); // a slide upwards along the left edge
    EXPECT_EQ(touch(400, 500), 'A');
    const auto pass_Time = [] {
        for (i32 i = 0; i < 4; i++) {
            sleep_ms(1000);
            get_Keycode_Internal();
        }
    };
    Esc_Stops = true;
    pass_Time();
    EXPECT_EQ(touch(400, 500), 'A');
    Esc_Stops = false;
    mousepos = {1, 400, 500}; // held on a button
    pass_Time();
    EXPECT_EQ(touch(400, 500), 'A');
}

// A changed number of pieces is stored while its page stays open, since the power may fail.
TEST_F(Panel, KeepsWhatAStandingPageHasChanged) {
    hmi_loop_str.Depth = 1;
    snprintf(Sample.Name, sizeof Sample.Name, "scarf.pms");
    Work.Pieces_ToDo = 20;
    press('A');
    sleep_ms(4000);
    get_Keycode_Internal();
    EXPECT_NE(std::string::npos, read_File(ORDER_FILE).find("todo=20,"));
}
