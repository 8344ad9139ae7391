// Every dialog, opened on a screen and answered by touches and keys.
#include "Clock.h"
#include "Process.h"
#include "carriage/Alarms.h"
#include "config/ConfigFile.h"
#include "gui/Operator.h"
#include "hmi/Modal.h"
#include "hmi/Questions.h"
#include "records/Alarms.h"
#include "records/McState.h"
#include "records/Work.h"
#include "screens/HMI_Icons.h"
#include "screens/HMI_Stop.h"
#include "screens/InterfacesInternal.h"
#include "screens/TouchPanel.h"
#include <gtest/gtest.h>
#include <set>

TEST(Dialogs, AConfirmationGivesTheAnswerThatWasChosen) {
    Operator op;
    const char* one[] = {"Switch the machine off?", nullptr};
    const char* four[] = {"The yarn of guide 3 is broken.", "Thread it again, then",
                          "draw it to the right end,", "and confirm.", nullptr};

    op.look("confirm").touch(but[6]);
    EXPECT_EQ(dfb_show_modal_confirmation(one, 3, 0), KEY_OK);
    op.look("alarm").touch(but[7]);
    EXPECT_EQ(dfb_show_modal_confirmation(four, 7, 26), KEY_ESC);
    op.look("yes_no").key("2"); // an answer by its number
    EXPECT_EQ(dfb_show_modal_confirmation(one, 8, 0), '2');
    op.key("Return");
    EXPECT_EQ(dfb_show_modal_confirmation(one, 1, 0), KEY_OK);
    EXPECT_EQ(dfb_show_modal_confirmation(nullptr, 1, 0), KEY_NONE);

    // Sets the place of the next dialog only.
    i32 x = 0;
    dfb_set_modal_position(-10, 0, 200);
    op.then([&] { x = but[6].Ctx->Origin.X; }).key("Escape");
    EXPECT_EQ(dfb_show_modal_confirmation(one, 1, 0), KEY_ESC);
    EXPECT_EQ(x, 800 - 350 - 10);
    op.then([&] { x = but[6].Ctx->Origin.X; }).key("Escape");
    dfb_show_modal_confirmation(one, 1, 0);
    EXPECT_EQ(x, (800 - 350) / 2);

    // A prompt with a callback ends when the callback says so.
    static i32 polls;
    polls = 0;
    ErrState.Confirm_Fn = [](u16* key, void*) {
        *key = 1234;
        return polls++ == 20 ? 1 : 0;
    };
    EXPECT_EQ(dfb_show_modal_confirmation(one, 3, 0), 1234);
    EXPECT_EQ(ErrState.Confirm_Fn, nullptr);
    ErrState.Confirm_Fn = [](u16*, void*) { return 0; };
    op.then([] { ErrState.Power_On = !ErrState.Power_On; });
    EXPECT_EQ(dfb_show_modal_confirmation(one, 3, 0), KEY_NONE);

    op.then([] { McState.Run = 0; });
    EXPECT_EQ(dfb_show_modal_confirmation(one, 3, 0), KEY_ESC);
}

// Touches from before a question appeared must not answer it, nor may a finger that is lifted only afterwards. A
// touch of the red stop key still counts, whatever was touched after it.
TEST(Dialogs, EarlierTouchesAreDropped) {
    Operator op;
    Create_Main_Menu_icons();
    set_button_StartStop(0);
    const char* question[] = {"Switch the machine off?", nullptr};
    run_Program({"xdotool", "mousemove", "762", "92", "click", "1", "mousemove", "346", "331", "click", "1",
                 "click", "1", "key", "Return", "mousedown", "1"});
    sleep_ms(300); // they are on their way to us
    op.release().touch(but[7]);
    EXPECT_EQ(dfb_show_modal_confirmation(question, 3, 0), KEY_ESC);
    EXPECT_TRUE(Stop_Touched);
}

// The red stop key turns into the green start key: a touch that was meant for the red one must not start. Menus react
// at once.
TEST(Dialogs, StartKeyIgnoresTouchesMeantForStop) {
    Operator op;
    Create_Main_Menu_icons();
    set_button_StartStop(0);
    const auto place = [](const T_Button& b) {
        return std::pair{std::to_string(b.X + b.Width / 2), std::to_string(b.Y + b.Height / 2)};
    };
    const auto [startX, startY] = place(isub[START_STOP]);
    const auto [menuX, menuY] = place(imenu[1]);
    run_Program(
        {"xdotool", "mousemove", startX, startY, "click", "1", "mousemove", menuX, menuY, "click", "1"});
    sleep_ms(300); // they are on their way to us
    set_button_StartStop(1);
    EXPECT_EQ(op.play(), std::vector<u16>{KEY_ICON_MAIN + 1});
    sleep_ms(400);
    EXPECT_EQ(op.touch(isub[START_STOP]).play(), std::vector<u16>{KEY_ICON_START});
}

TEST(Dialogs, AListGivesTheEntryThatWasChosen) {
    Operator op;
    const char* modes[] = {"Direction", "To the left", "To the right", "Both", nullptr};
    op.look("list").touch(ilist[2]);
    EXPECT_EQ(dfb_show_modal_confirmation(modes, 16, 1), 2);

    std::vector<std::string> names;
    for (i32 i = 1; i <= 13; i++) names.push_back("Entry number " + std::to_string(i));
    std::vector<const char*> items;
    for (const std::string& name : names) items.push_back(name.c_str());
    items.push_back(nullptr);
    i32 top = 0, state = 0;
    op.look("list_long").then([&] {
        top = ilist[11].Y; // the second column begins at the top
        state = ilist[0].State;
    });
    op.touch(ilist[12]);
    EXPECT_EQ(dfb_show_listbox(items.data(), 99, 400, 560), 12u); // a wrong preselection is the first item
    EXPECT_EQ(top, 0);
    EXPECT_EQ(state, 1);
    op.key("Escape");
    EXPECT_EQ(dfb_show_listbox(items.data(), 0, 400, 560), KEY_ESC);
    EXPECT_EQ(static_cast<u16>(dfb_show_listbox(items.data() + 13, 0, 400, 560)), KEY_NONE);
}

TEST(Dialogs, ATextIsTypedWithKeysAndTouches) {
    Operator op;
    char text[41] = "Anna";
    // Small and capital letters, a correction, then the name stands.
    op.look("text").touch_Keyboard("M A Shift r i Shift 5 Back").look("text_typed").touch_Keyboard("Enter");
    EXPECT_EQ(dfb_show_modal_Txt(21, text, sizeof text, 0, 0), 1);
    EXPECT_STREQ(text, "MAri");
    EXPECT_EQ(_touchMode, 3u);
    EXPECT_FALSE(KbdModal.Shown);

    char code[7] = "";
    op.key("1 2 3 4 5 6").dead_Key("7").look("password").key("Return"); // no room for a seventh
    EXPECT_EQ(dfb_show_modal_Txt(21, code, sizeof code, 1, 0), 1);
    EXPECT_STREQ(code, "123456");

    char host[17] = "old";
    op.touch_Keyboard("K . 1 + 7 Enter"); // no point and no plus in a host name
    EXPECT_EQ(dfb_show_modal_Txt(21, host, sizeof host, 2, 0), 1);
    EXPECT_STREQ(host, "K17");
    op.key("a Escape");
    EXPECT_EQ(dfb_show_modal_Txt(21, host, sizeof host, 2, 0), 0);
    EXPECT_STREQ(host, "");

    op.then([] { McState.Run = 0; });
    EXPECT_EQ(dfb_show_modal_Txt(21, host, sizeof host, 2, 0), 0);
    EXPECT_FALSE(KbdModal.Shown) << "nobody polls keys any more";
}

// The panel locks itself while a name is entered. Touches then write nothing, and the unlocking slide can begin on the
// keyboard.
TEST(Dialogs, ALockedPanelTakesNoTextUntilItIsUnlocked) {
    Operator op;
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    get_Keycode_Internal(); // reads the settings
    McState.LockTS = 1;
    op.read = get_Keycode_Internal;
    const auto slide = [](const char* x, const char* to_Y) {
        run_Program({"xdotool", "mousemove", x, "460", "mousedown", "1", "sleep", "0.1", "mousemove", x, to_Y,
                     "mouseup", "1"});
    };
    char name[17] = "";
    op.then([] { sleep_ms(2500); });
    op.then([=] { slide("200", "460"); }).look("locked");
    op.then([=] { slide("20", "100"); });
    op.touch_Keyboard("K 7").look("unlocked").touch_Keyboard("Enter");
    EXPECT_EQ(dfb_show_modal_Txt(21, name, sizeof name, 0, 0), 1);
    EXPECT_STREQ(name, "K7");
}

TEST(Dialogs, AValueOutsideItsRangeIsRefused) {
    Operator op;
    const struct {
        i32 Min, Max;
        const char* Typed;
        i32 Result, Value;                    // 7 stands before
    } CASES[] = {{0, 400, "5 0 0 OK", 1, 50}, // the digit too many is not taken
                 {-50, 50, "- 6 0 OK", 1, -6},    {0, 50, "- 6 OK", 1, 6},
                 {10, 400, "5 OK", 0, 7},         {0, 400, "OK", 0, 7},
                 {0, 400, "1 2 DEL 3 OK", 1, 13}, {0, 2000000000, "9 9 9 9 9 9 9 9 9 9 OK", 1, 999999999},
                 {0, 400, "8 ESC", 0, 7}};
    for (const auto& c : CASES) {
        T_ValueRequest request{c.Min, 7, nullptr, c.Max,
                               "Speed of the upper take-down in the last rows of a piece"};
        op.look("value").touch_Keyboard(c.Typed);
        EXPECT_EQ(dfb_show_modal_MDP(&request, 0), c.Result) << c.Typed;
        EXPECT_EQ(request.Value, c.Value) << c.Typed;
    }
    T_ValueRequest large{0, 7, nullptr, 2000000000, nullptr};
    op.key("9 9 9 9 9 9 9 9 9 9 Return"); // nine digits are taken
    EXPECT_EQ(dfb_show_modal_MDP(&large, 0), 1);
    EXPECT_EQ(large.Value, 999999999);

    u16 address[4] = {10, 1, 20, 3};
    op.touch_Keyboard("2 5 6 OK").look("address"); // no such address: the dialog stays
    op.key("Left Left Left Left").touch_Keyboard("1 9 2 OK");
    EXPECT_EQ(get_IP(address, 21), 1);
    EXPECT_EQ(address[0], 192);
    EXPECT_EQ(address[3], 3);
    op.touch_Keyboard("OK");
    EXPECT_EQ(get_IP(address, 21), 0) << "nothing changed";
}

// The colours of a surface, each once.
static std::set<u32> colors_of(IDirectFBSurface* surface, i32 w, i32 h) {
    std::set<u32> colors;
    void* data;
    int pitch;
    if (surface->Lock(surface, DSLF_READ, &data, &pitch) != DFB_OK) return colors;
    for (i32 y = 0; y < h; y++)
        for (i32 x = 0; x < w; x++)
            colors.insert(reinterpret_cast<u32*>(static_cast<char*>(data) + y * pitch)[x] & 0xFFFFFF);
    surface->Unlock(surface);
    return colors;
}

TEST(Dialogs, CursorLeavesNoTraces) {
    Operator op;
    T_TextCtx ctx = make_Ctx({0, 0, 0}, {255, 255, 255}, 0);
    IDirectFBWindow* window = open_Window(100, 100, 60, 40, &ctx);
    ctx.Surface->Clear(ctx.Surface, 255, 255, 255, 255);
    show_Window(window, 255);
    static i64 end;
    end = clock_ms() + 1300; // two blinks
    get_Keycode = [] {
        sleep_ms(5);
        return clock_ms() < end ? KEY_NONE : u16{'a'};
    };
    wait_Key_At_Cursor(&ctx, 20, 10);
    EXPECT_EQ(colors_of(ctx.Surface, 60, 40).size(), 1u);
    close_Window(window, ctx.Surface);
}

// A question of another thread opens over a dialog. Once it is answered, the dialog goes on unchanged.
TEST(Dialogs, AQuestionLeavesTheDialogBeneathAlone) {
    Operator op;
    const char* question[] = {"The yarn of guide 3 is broken.", nullptr};
    const char* items[] = {"one", "two", "three", nullptr};
    const auto ask = [&] { EXPECT_EQ(dfb_show_modal_confirmation(question, 3, 0), KEY_OK); };
    const auto choose = [&] { EXPECT_EQ(dfb_show_listbox(items, 0, 400, 500), 1u); };

    T_ValueRequest value{0, 7, nullptr, 400, "Speed"};
    op.touch_Keyboard("1").then(ask).touch(but[6]).look("after_question").touch_Keyboard("2 OK");
    EXPECT_EQ(dfb_show_modal_MDP(&value, 0), 1);
    EXPECT_EQ(value.Value, 12);

    op.then(ask).touch(but[6]).touch(but[7]);
    EXPECT_EQ(dfb_show_modal_confirmation(question, 3, 0), KEY_ESC);
    op.then(choose).touch(ilist[1]).touch(ilist[2]);
    EXPECT_EQ(dfb_show_listbox(items, 0, 400, 560), 2u);

    // The callback of one dialog must not end the other one.
    static i32 polls;
    polls = 0;
    ErrState.Confirm_Fn = [](u16* key, void*) {
        *key = 1234;
        return polls++ > 40 ? 1 : 0;
    };
    op.then([&] {
        polls = 0;
        ask();
        EXPECT_EQ(polls, 0);
    });
    op.touch(but[6]);
    EXPECT_EQ(dfb_show_modal_confirmation(question, 3, 0), 1234);
    EXPECT_TRUE(Stop_Allowed);
}

// A dialog closes the open stop window, which cannot be opened over it, nor on a locked panel.
TEST(Dialogs, StopWindowMakesRoom) {
    Operator op;
    Work.RunCalc = 1;
    dfb_show_modal_stop();
    u16 key = KEY_NONE;
    manage_stop(&key);
    EXPECT_TRUE(dfb_modal_stop_enabled());
    T_ValueRequest value{0, 7, nullptr, 400, "Speed"};
    bool open = true;
    op.then([&] {
        u16 start = KEY_ICON_START;
        manage_stop(&start);
        open = dfb_modal_stop_enabled();
    });
    op.touch_Keyboard("1 OK");
    EXPECT_EQ(dfb_show_modal_MDP(&value, 0), 1);
    EXPECT_FALSE(open);
    for (const i64 later : {0, 0, 400}) { // a double tap opens the window, a later touch closes it
        sleep_ms(later);
        Stop_Touched = 1;
        manage_stop(&key);
        EXPECT_EQ(later < 400, dfb_modal_stop_enabled());
    }
    dfb_show_modal_stop();
    Stop_Touched = 1; // set by wiping over the locked panel
    get_Keycode_DFB(1);
    EXPECT_FALSE(dfb_modal_stop_enabled());
    EXPECT_FALSE(Stop_Touched);
    Work.RunCalc = 0;
}
