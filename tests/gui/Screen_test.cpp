// Keys, touches, buttons, drawing and small widgets on an open screen.
#include "gui/DFB_Image.h"
#include "gui/Draw.h"
#include "gui/Operator.h"
#include "hmi/Zones.h"
#include "screens/HMI.h"
#include "screens/HMI_Icons.h"
#include <gtest/gtest.h>

using Keys = std::vector<u16>;

TEST(Screen, KeysAndIconsGiveTheirCodes) {
    Operator op;
    Create_Main_Menu_icons();
    EXPECT_EQ(op.key("Escape Return KP_Enter Insert Delete BackSpace Up Page_Down a 7 F1 F12").play(),
              (Keys{27, 10, 13, 275, 27, 127, 256, 278, 'A', '7', 260, 271}));
    EXPECT_EQ(op.dead_Key("shift+b").dead_Key("ctrl+alt+1").dead_Key("space").dead_Key("Home").play(),
              Keys{});

    // Main icons by number, and up and down past one that cannot be chosen.
    hmi_loop_str.Main_Last = 1;
    dfb_button_enable(&imenu[1], 0);
    EXPECT_EQ(op.key("ctrl+1 ctrl+Down alt+2").dead_Key("ctrl+2").dead_Key("ctrl+Up").play(),
              (Keys{KEY_ICON_MAIN, KEY_ICON_MAIN + 2, KEY_ICON_SUB + 1}));

    for (u16 key = KEY_F1; key < KEY_F1 + 6; key++)
        disp_Function_Nb_v1(key, key - KEY_F1 + 1, key == KEY_F1 + 2 ? 8 : 0);
    EXPECT_EQ(op.look("menus").touch(imenu[2]).touch(isub[0]).touch(ifn[1]).play(),
              (Keys{KEY_ICON_MAIN + 2, KEY_ICON_SUB, KEY_F1 + 1}));
    EXPECT_EQ(dfb_fn_get_state(KEY_F1 + 2), 1);
    EXPECT_EQ(dfb_fn_get_state(KEY_F1 + 9), -1);

    // Input of a device that is switched off is dropped, not kept for later.
    set_touchMode(2);
    op.dead_Key("5").play();
    set_touchMode(3);
    EXPECT_EQ(op.key("6").play(), Keys{'6'});
}

TEST(Screen, ATouchIsWhereThePanelReportsIt) {
    Operator op;
    const auto send = [](DFBInputEventType type, DFBInputEventFlags flags, i32 axis, i32 place) {
        DFBInputEvent event{};
        event.clazz = DFEC_INPUT;
        event.type = type;
        event.flags = flags;
        event.axis = static_cast<DFBInputDeviceAxisIdentifier>(axis);
        event.axisabs = place;
        event.max = 70000; // no flag names it: it may hold anything
        ms_buffer->PostEvent(ms_buffer, DFB_EVENT(&event));
    };
    send(DIET_AXISMOTION, DIEF_AXISABS, DIAI_X, 350);
    send(DIET_AXISMOTION, DIEF_AXISABS, DIAI_Y, 220);
    send(DIET_BUTTONPRESS, DIEF_NONE, 0, 0);
    EXPECT_EQ(KEY_TOUCH_PRESS, read_Touch());
    EXPECT_EQ(350, mousepos.X);
    EXPECT_EQ(220, mousepos.Y);
}

TEST(Screen, AButtonGivesItsKeyWhenItIsReleased) {
    Operator op;
    T_Button* b = &but[3];
    dfb_init_button(&dflt_ctx, b);
    dfb_button_set_position(b, 300, 200);
    dfb_button_set_size(b, 100, 40);
    dfb_button_set_color(b, {10, 100, 200}, {255, 255, 255});
    dfb_button_set_key(b, 7777);
    dfb_button_toggle(b, 1);
    dfb_button_show(b, 1);
    EXPECT_EQ(pixel(350, 220), 0x0A64C8u);

    // The border is outside; the key comes with the release, in the same poll.
    EXPECT_EQ(op.touch(300, 220).play(), (Keys{KEY_TOUCH_PRESS, KEY_TOUCH_RELEASE}));
    Keys held = op.press(301, 220).play();
    EXPECT_EQ(held, Keys{});
    EXPECT_EQ(b->Pressed, 1);
    EXPECT_EQ(op.release().play(), Keys{7777});
    EXPECT_EQ(pixel(350, 220), 0x0A54B8u) << "switched on: a darker shade";

    // A release elsewhere lets the button go.
    op.press(350, 220).then([] { mousepos.X = 0; }).play();
    dfb_button_enable(b, 0);
    EXPECT_EQ(op.release().touch(350, 220).play().size(), 3u) << "a disabled button takes no touch";

    for (i32 i = 0; i < 15; i++) push_Key_Fifo(static_cast<u16>(i));
    EXPECT_EQ(_key_fifo_nb, KEY_FIFO_SIZE);
    EXPECT_EQ(op.play(), (Keys{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}));

    // A long label is cut between two characters.
    dfb_button_set_text(b, "Übertragungsgeschwindigkeit");
    EXPECT_LE(b->Text_W, 80);
    EXPECT_GT(b->Text_Len, 0);
    EXPECT_NE(b->Text[b->Text_Len] & 0xC0, 0x80);
    dfb_button_show(b, 0);
    EXPECT_EQ(pixel(350, 220), 0xE8ECF0u) << "the background is back";
}

// Dark pixels in a rectangle: something is written there.
static i32 ink(i32 x, i32 y, i32 w, i32 h) {
    const std::vector<u32> colors = pixels(x, y, w, h);
    return static_cast<i32>(
        std::count_if(colors.begin(), colors.end(), [](u32 c) { return (c & 0xFF) < 0x80; }));
}

TEST(Screen, TextsOfAllLanguagesAreWritten) {
    Operator op;
    DFB_Set_Default_Context();
    i32 y = 140;
    // Latin, accented, Cyrillic and Chinese texts: each character writes, and the next one stands behind it.
    for (const char* text :
         {"Needle", "Längs éàç ßøå", "Żółć ěšč ğış", "Привет", "你好世界", "Yarn 纱线 3 €"}) {
        u16 width, height;
        const i32 cjk = DFB_String_Size(text, &width, &height);
        EXPECT_EQ(cjk, std::string(text).find("\xE4") != std::string::npos ||
                           std::string(text).find("\xE7") != std::string::npos)
            << text;
        SGR_PutStr(130, static_cast<u16>(y), text, 1);
        for (i32 x = 0; x + 16 < width; x += 24) EXPECT_GT(ink(130 + x, y, 24, 20), 3) << text << " at " << x;
        EXPECT_EQ(ink(130 + width + 2, y, 30, 20), 0) << text;
        y += 30;
    }
    op.look("texts").play();
    u16 width, height;
    EXPECT_EQ(DFB_String_Size("", &width, &height), 0);
    EXPECT_EQ(width, 0);
    EXPECT_GT(height, 10);
    DFB_String_Size("caf\xE9!", &width, nullptr); // an old text, in Latin-1
    EXPECT_EQ(width, 40);
    DFB_String_Size("\xE4\xBD", &width, nullptr); // ends inside a character

    // What is transparent in a picture leaves the ground as it is, however often it is drawn.
    for (i32 i = 0; i < 20; i++) Show_Img_Part(830, 708, 20, 20, 500, 300);
    EXPECT_EQ(pixel(502, 302), 0xE8ECF0u);

    // A part of a picture file looks as the same place of the whole one.
    IDirectFBSurface* part = nullptr;
    EXPECT_EQ(DFB_Load_Columns("/home/user/save/config/BIG.png", 830, 100, &part), 0);
    Show_Img_Part(830, 708, 100, 90, 300, 300);
    blit(primary, part, 0, 708, 100, 90, 600, 300);
    EXPECT_EQ(pixels(600, 300, 100, 90), pixels(300, 300, 100, 90));
    EXPECT_GT(ink(300, 300, 100, 90), 100);
    part->Release(part);

    SGR_Fill(200, 400, 209, 409, 1);
    EXPECT_EQ(pixel(200, 400), 0x15202Bu);
    EXPECT_EQ(pixel(209, 409), 0x15202Bu);
    EXPECT_EQ(pixel(210, 409), 0xE8ECF0u);
    SGR_Fill(200, 400, 209, 409, 8);
    EXPECT_EQ(pixel(205, 405), 0xDEDEDEu);
    SGR_Fill(200, 400, 209, 409, 0);
    EXPECT_EQ(pixel(205, 405), 0xE8ECF0u);
}

TEST(Screen, SelectorAndCheckBoxFollowTouches) {
    Operator op;
    T_SelectVal day, month;
    static const char* const MONTHS[] = {"", "January", "February", "March"};
    SelectVal_Init(&day, 1, 31, 99, 1);
    SelectVal_Show(&day, 200, 200, 80);
    SelectVal_Init(&month, 1, 3, 2, 1);
    SelectVal_Format(&month, nullptr, MONTHS, 0, 1);
    SelectVal_Show(&month, 320, 200, 220);
    T_CheckBox box;
    CheckBox_Init(&box, 0, 1);
    CheckBox_Show(&box, 600, 200);

    const auto manage = [&] { // as a page does at every poll
        i32 changes = 0;
        while (!op.done()) {
            poll_Operator();
            changes += SelectVal_Manage(&day) + SelectVal_Manage(&month) + CheckBox_Manage(&box);
        }
        return changes;
    };
    EXPECT_EQ(day.Value, 31);
    op.look("selectors").touch(240, 210);
    EXPECT_EQ(manage(), 0) << "already at the maximum";
    op.touch(240, 300);
    EXPECT_EQ(manage(), 1);
    EXPECT_EQ(day.Value, 30);
    op.touch(530, 220);
    EXPECT_EQ(manage(), 1);
    EXPECT_EQ(month.Value, 3);
    op.touch(620, 220);
    EXPECT_EQ(manage(), 1);
    EXPECT_EQ(box.Checked, 1);
    CheckBox_Enable(&box, 0);
    op.touch(620, 220);
    EXPECT_EQ(manage(), 0);
    SelectVal_SetMinMax(&day, 1, 28);
    EXPECT_EQ(day.Value, 28);
}
