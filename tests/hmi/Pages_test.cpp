/*
 * Drives the operator's pages and checks the code they return, the cursor and the values they
 * change. Where keys are needed, type_Keys queues them behind a KEY_NONE; once the queue is empty,
 * type_Key sets McState.Run to 0, which ends a page that still waits. The list tests share
 * menu_gen, so a list is initialised before its lines are hidden and freed before the next one.
 * Stubs put into function pointers take the place of the number, text and touch entry.
 */
#include "Clock.h"
#include "Fixture.h"
#include "gui/utf8.h"
#include "hmi/AccessCodes.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include <ctime>
#include <iterator>
#include <vector>

// ---- List page

struct PageCase {
    const char* What;
    // Cursor at the start, from 0; a place beyond the list falls back to the first shown line.
    i32 Choice;
    // Line numbers from 1, as Menu_enable takes them.
    std::vector<i32> Hidden;
    std::vector<u16> Keys;
    u16 Result;
    i32 Line; // cursor at the end, from 1
    // Offers KEY_F1; Enter then returns KEY_F1 instead of the line's code.
    bool Edit = false;
};

TEST_F(Hmi, KeysMoveTheCursorOfAList) {
    const i32 lines = Screen.Menu.Lines;
    ASSERT_EQ(lines, 18);
    const PageCase cases[] = {
        {"cursor beyond the list", 99, {}, {KEY_ENTER}, 49, 1},
        {"first shown line", 0, {1, 2}, {KEY_ENTER}, 51, 3},
        {"down passes hidden lines", 0, {2, 3}, {KEY_DOWN, KEY_ENTER}, 52, 4},
        {"up at the top stays", 0, {1}, {KEY_UP, KEY_ENTER}, 50, 2},
        {"page down", 0, {}, {KEY_PAGE_DOWN, KEY_OK}, 67, 19},
        {"page down onto a hidden line", 0, {19}, {KEY_RIGHT, KEY_OK}, 68, 20},
        {"page down beyond the end", 15, {30}, {KEY_PAGE_DOWN, KEY_OK}, 77, 29},
        {"page up from the first page", 9, {1}, {KEY_PAGE_UP, KEY_OK}, 50, 2},
        {"end", 3, {29, 30}, {KEY_END, KEY_OK}, 76, 28},
        {"digit", 0, {2}, {'2', '3'}, 51, 3},
        {"letter", 0, {}, {'A'}, 58, 10},
        {"ESC", 4, {}, {KEY_ESC}, 27, 5},
        {"icon", 4, {}, {10003}, 10003, 5},
        {"function key that is not offered", 0, {}, {KEY_F1 + 4, KEY_F1, KEY_F1 + 1}, KEY_F1 + 1, 1},
        {"Enter edits", 0, {}, {KEY_DOWN, KEY_ENTER}, KEY_F1, 2, true},
        {"switched off", 0, {}, {}, KEY_ROOT, 1},
    };
    for (const PageCase& c : cases) {
        init_GenericMenu(&menu_gen, 30, 3);
        for (i32 line : c.Hidden) Menu_enable(line, 0);
        Menu_Fn_enable(KEY_F1 + 1, 1);
        Menu_Fn_enable(KEY_F1, c.Edit);
        // type_Keys takes only an initializer list, so it sets up the queue empty and the keys of
        // the case are appended.
        type_Keys({});
        keys_Typed.insert(keys_Typed.end(), c.Keys.begin(), c.Keys.end());
        i32 choice = c.Choice;
        EXPECT_EQ(Menu_manage(&choice), c.Result) << c.What;
        EXPECT_EQ(choice + 1, c.Line) << c.What;
        free_GenericMenu(&menu_gen);
    }
}

TEST_F(Hmi, ASecondTouchChoosesTheLine) {
    get_touch_lines = [](i32* key, i32* line) -> i32 { // always the fourth line
        *key = -1;
        *line = 3;
        return 1;
    };
    // A touch on another line just moves the cursor there, and the empty queue then ends the page
    // with KEY_ROOT. A touch on the cursor's own line chooses it: 48 + 4 = 52. In the last case
    // the cursor is there from the start, so one touch is enough.
    const struct {
        i32 Choice;
        std::vector<u16> Keys;
        u16 Result;
    } cases[] = {
        {1, {KEY_TOUCH_PRESS, KEY_TOUCH_RELEASE}, KEY_ROOT}, // moves the cursor only
        {1, {KEY_TOUCH_PRESS, KEY_TOUCH_RELEASE, KEY_TOUCH_PRESS, KEY_TOUCH_RELEASE}, 52},
        {3, {KEY_TOUCH_PRESS, KEY_TOUCH_RELEASE}, 52},
    };
    for (const auto& c : cases) {
        init_GenericMenu(&menu_gen, 5, 0);
        type_Keys({});
        keys_Typed.insert(keys_Typed.end(), c.Keys.begin(), c.Keys.end());
        i32 choice = c.Choice;
        EXPECT_EQ(Menu_manage(&choice), c.Result) << c.Keys.size();
        EXPECT_EQ(choice, 3);
        free_GenericMenu(&menu_gen);
    }
    init_GenericMenu(&menu_gen, 30, 0); // what is shown of a long list fits on one page
    for (i32 line = 4; line < 30; line++) Menu_enable(line, 0);
    type_Keys({KEY_TOUCH_PRESS, KEY_TOUCH_RELEASE, KEY_TOUCH_PRESS, KEY_TOUCH_RELEASE});
    i32 choice = 0;
    EXPECT_EQ(Menu_manage(&choice), 78);
    free_GenericMenu(&menu_gen);
}

TEST_F(Hmi, AListWithoutShownLinesChoosesNone) {
    init_GenericMenu(&menu_gen, 3, 0);
    for (i32 line = 1; line <= 3; line++) Menu_enable(line, 0);
    type_Keys({KEY_LEFT, KEY_RIGHT, KEY_PAGE_UP, KEY_PAGE_DOWN, KEY_END, KEY_UP, KEY_DOWN, KEY_ENTER});
    i32 choice = 1;
    // No key finds a line to stand on: Enter gives 48 + 0, and the cursor ends at -1.
    EXPECT_EQ(Menu_manage(&choice), 48);
    EXPECT_EQ(choice, -1);
    free_GenericMenu(&menu_gen);
}

TEST_F(Hmi, OnlyAPageThatEditsGivesALineToEdit) {
    init_GenericMenu(&menu_gen, 5, 1);
    const struct {
        u8 Edit;
        u16 Code;
        i32 Line;
        u16 After;
    } cases[] = {{0, 52, 4, KEY_NONE}, {1, 52, 0, KEY_NONE}, {1, KEY_F1, 3, KEY_NONE}, {1, 27, 0, 27}};
    for (const auto& c : cases) {
        Menu_Fn_enable(KEY_F1, c.Edit);
        u16 code = c.Code;
        EXPECT_EQ(Menu_Edit_Line(&code, 2), c.Line);
        EXPECT_EQ(code, c.After);
    }
    free_GenericMenu(&menu_gen);
}

// ---- Settings page

static i32 next_Value; // what the operator enters
static i32 enter_Value(i32, i32* value, i32 min, i32 max) {
    // A value outside the limits counts as no entry: 0 is returned and the value stays.
    if (next_Value < min || next_Value > max) return 0;
    *value = next_Value;
    return 1;
}

static i32 written;
// The first call after written is set to 0 succeeds; later ones return -1, which the page takes as
// a wish to restart.
static i32 write_Back() { return written++ == 0 ? 0 : -1; }

TEST_F(Hmi, ASettingIsStoredOnlyWhenItChanges) {
    get_Int_Value_FromHMI = enter_Value;
    i16 speed = 40;
    Atomic<u16> counts = 17; // shown in units of 8
    i32 square = 9;
    u8 restart = 0;
    bool refused = false;
    T_SettingsPage page{112, write_Back, CONSTANTS, [&] { return refused; }, &restart};
    const auto root = [&] { return square == 9 ? 3 : 4; };
    // The result tells whether the value was taken: 5 is refused and leaves square alone, 4 stores
    // 16.
    const auto set_Root = [&](i32 value) { return value != 5 && (square = value * value); };
    const auto run = [&](i32 line, i32 value) {
        next_Value = value;
        // KEY_F1 edits the line of the cursor, which counts from 0. The old comment is cleared
        // first, so that one found afterwards comes from this run.
        page.Choice = line - 1;
        type_Keys({KEY_F1});
        clear_Comment();
        return page.run({line_Value(228, speed, 20, 130), line_Value(227, counts, 1, 9, 8),
                         line_Value(229, speed, 0, 9).locked(), line_Label("Now").edit([&] { return 0; }),
                         line_Value(230, {root, set_Root}, 0, 9).restarts(),
                         line_Value(231, speed, 0, 200).locked([&] { return speed == 61; }, 177)});
    };
    EXPECT_EQ(run(1, 60), KEY_NONE);
    EXPECT_EQ(speed, 60);
    EXPECT_EQ(written, 1);
    EXPECT_EQ(restart, 0);
    run(1, 60); // the same again
    run(1, 131);
    run(3, 5);
    EXPECT_STREQ(Screen.Comment.Text, comment_Text(TXT_CHANGE_NOT_POSSIBLE).c_str());
    run(4, 5);
    run(5, 5); // refused by the setter
    run(2, 2); // 17 / 8: the rest of a unit stays
    EXPECT_EQ(counts, 17);
    EXPECT_EQ(written, 1);
    run(2, 3);
    EXPECT_EQ(counts, 24);
    EXPECT_EQ(restart, 1); // asked for by the writer
    restart = 0;
    written = 0;
    run(5, 4); // asked for by the line
    EXPECT_EQ(square, 16);
    EXPECT_EQ(restart, 1);
    run(6, 61);
    EXPECT_EQ(speed, 61);
    // The lock is asked at each run: 61 could still be entered at speed 60, but now the line is
    // closed.
    run(6, 62);
    EXPECT_STREQ(Screen.Comment.Text, comment_Text(TXT_CARRIAGE_MOVES).c_str());
    refused = true;
    run(1, 70);
    EXPECT_EQ(speed, 61);
}

TEST_F(Hmi, AJerseyLineSetsWhetherAndOnWhichSide) {
    // One choice stands for both variables: 0 is without, 1 with and in front, 2 with and not in
    // front.
    u8 with = 0, front = 1;
    T_PageLine jersey = line_Jersey(146, with, front);
    const struct {
        i32 Choice;
        u8 With, Front;
    } choices[] = {{2, 1, 0}, {0, 0, 0}, {1, 1, 1}, {0, 0, 1}}; // none keeps the side
    for (const auto& c : choices) {
        jersey.Field.Set(c.Choice);
        EXPECT_EQ(with, c.With);
        EXPECT_EQ(front, c.Front);
        EXPECT_EQ(jersey.Field.Get(), c.Choice);
    }
    i32 value = 0;
    EXPECT_EQ(line_Value(1, value, -5, 70).bounded().Behind, "[-5; 70]");
}

// ---- Control and test pages

TEST_F(Hmi, FunctionKeysActOnTheLineOfTheCursor) {
    std::string done;
    const auto note = [&](const char* what) {
        // what is copied because the parameter is gone when the action runs; done is shared by the
        // actions and records their order.
        return [&done, what](i32 line) { done += what + std::to_string(line) + ' '; };
    };
    i32 choice = 1;
    const auto run = [&](std::initializer_list<u16> keys) {
        type_Keys({});
        for (u16 key : keys) keys_Typed.insert(keys_Typed.end(), {key, KEY_NONE}); // the page opens again
        return run_ListPage(
            85, &choice, 3, [] { Menu_enable(1, 0); },
            {{KEY_F2, 15, note("move")}, {KEY_F4, 18, note("home")}, {KEY_ENTER, 0, note("")}});
    };
    // Actions get the line from 0. F2 acts on 1, F3 is not offered, Down leads to 2, where F4 and
    // Enter act, and the digit 2 chooses the second line, 1, through the action of Enter.
    EXPECT_EQ(run({KEY_F2, KEY_F3, KEY_DOWN, KEY_F4, KEY_ENTER, '2', KEY_ESC}), KEY_ESC);
    EXPECT_EQ(done, "move1 home2 2 1 ");
    EXPECT_EQ(run({10003}), 10003);
}

// Counts pictures that are open; 0 at the end shows that each opening was matched by a closing.
static i32 pictures;

TEST_F(Hmi, APicturePageIsDrawnAnewAfterAChange) {
    i32 drawn = 0, polls = 0;
    std::vector<u16> pressed;
    T_PicturePage page{27, [] { pictures++; }, [] { pictures--; }, [&] { drawn++; }};
    type_Keys({KEY_F2, KEY_ESC});
    EXPECT_EQ(run_PicturePage(page), KEY_F2); // a key that the page does not handle
    // With a handler the key goes to it and the page stays open; without one, as above, the key
    // ends the page.
    page.Pressed = [&](u16 key) { pressed.push_back(key); };
    page.Idle = [&] { return ++polls == 2; };
    type_Keys({KEY_F2, KEY_NONE, KEY_F3, KEY_ESC});
    drawn = 0;
    EXPECT_EQ(run_PicturePage(page), KEY_ESC);
    EXPECT_EQ(pressed, (std::vector<u16>{KEY_F2, KEY_F3}));
    EXPECT_EQ(drawn, 4); // at first, after two keys, and once when something changed by itself
    EXPECT_EQ(pictures, 0);
}

// ---- Access codes

static std::string typed_Text;
static i32 enter_Text(i32, char* text, i32 max_length, u8, u8) {
    // An empty text plays the operator who presses ESC.
    if (typed_Text.empty()) return 0;
    utf8_copy(text, typed_Text.c_str(), static_cast<size_t>(max_length) + 1);
    return 1;
}

TEST_F(Hmi, PagesOpenWithTheirCodeOnly) {
    get_String_Value_FromHMI = enter_Text;
    char today[9];
    const std::time_t now = clock_Time();
    std::strftime(today, sizeof today, "%Y%m%d", std::localtime(&now));
    const std::string right = std::to_string((std::stoll(today) * 3 + 17) % 10000000);
    // The empty text must come first: a wrong code leaves its comment pending, which would spoil
    // the check for ESC.
    for (const char* wrong : {"", "---", "1"}) {
        typed_Text = wrong;
        EXPECT_FALSE(ctrl_Conf_PassWord());
        EXPECT_FALSE(ctrl_TS_PassWord());
        EXPECT_EQ(Screen.Comment.Pending, !typed_Text.empty()); // ESC is not a wrong code
    }
    typed_Text = right;
    EXPECT_TRUE(ctrl_Conf_PassWord());
    typed_Text = "617";
    EXPECT_TRUE(ctrl_Conf_PassWord()); // still open
    EXPECT_TRUE(ctrl_TS_PassWord());
    // Unlike the other page this one does not stay open: the typed text is compared again and no
    // longer matches.
    TouchLock_Code = 618;
    EXPECT_FALSE(ctrl_TS_PassWord());
}
