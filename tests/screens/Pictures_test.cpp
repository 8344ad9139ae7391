// What the pictures of the running screen and of the control pages show, and what a touch on them does.
#include "Clock.h"
#include "config/Vocabulary.h"
#include "devices/fabric/TakeDown.h"
#include "gui/DFB_Buttons.h"
#include "hmi/Slots.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"
#include "records/Knitting.h"
#include "records/Package.h"
#include "records/Params.h"
#include "screens/Fixture.h"
#include "screens/HMI_Stop.h"
#include "screens/InterfacesInternal.h"
#include "screens/run/BeforeKnit.h"
#include "screens/run/Gauges.h"
#include "screens/run/HMI_RunInfo.h"
#include "screens/run/NeedleBedPicture.h"
#include "screens/run/Running.h"

// Calls the drawing and touch functions of the running screen and the control pages, then reads
// the outcome from the shared tables Image and BarGraph or from the records behind them. An init
// call takes slots in those tables and keeps their numbers in index variables; drawing sets the
// slots' positions and source rows, while touches change codes, parameters or requests. The free
// calls return the slots, which is checked by comparing the number of free entries before and
// after.
static i32 nb_Free() {
    i32 nb = 0;
    for (u8 slot : flag_Image_Free) nb += slot;
    for (u8 slot : flag_BarGraph_Free) nb += slot;
    return nb;
}

// Every screen gives back what it took, also when the table is nearly full.
TEST_F(Screens, PicturesAreGivenBack) {
    T_Info_Panel info;
    init_Info_Panel(&info);
    info.Step_Kind = 1;
    info.Knit_R = info.Bound_R = 100;
    info.Knit_L = info.Bound_L = 500;
    const i32 free_Before = nb_Free();
    i32 slot;
    for (i32 taken = 0; taken <= 45; taken += 15) {
        init_Image_B4_Knit();
        disp_Infos_B4_Knit(info);
        free_Image_B4_Knit();
        init_Image_Infos_Knitting();
        disp_Infos_Knitting(info);
        free_Image_Infos_Knitting();
        init_Disp_Sinker_Ctrl();
        free_Image_Sinker_Ctrl();
        free_Image_SystCams();
        init_Disp_SystCams_Ctrl_NV2();
        free_Image_SystCams_NV2();
        EXPECT_EQ(free_Before - taken, nb_Free());
        // These slots are kept on purpose: each round starts with 15 fewer than the one before, so
        // the fourth runs with 45 gone. Hence the expected count is free_Before minus taken.
        for (i32 i = 0; i < 15; i++) get_Index_Image(&slot);
    }
}

// State of the front left, front right, back left, back right half by movement and direction; x unknown.
TEST_F(Screens, SinkersAreShownAsThePassSetsThem) {
    // Kind 4 shows 0100 in one direction and 1000 in the other, so the direction decides which
    // front half is set. Without a direction both front halves are x, while the back bed stays 00.
    const struct {
        i32 Kind;
        const char *Left, *Right, *None;
    } cases[] = {{0, "0000", "0000", "0000"}, {1, "1100", "1100", "1100"}, {2, "0011", "0011", "0011"},
                 {3, "1111", "1111", "1111"}, {4, "0100", "1000", "xx00"}, {5, "0001", "0010", "00xx"},
                 {6, "0101", "1010", "xxxx"}, {7, "1000", "0100", "xx00"}, {8, "0010", "0001", "00xx"},
                 {9, "1010", "0101", "xxxx"}};
    Sinker.With = Sinker.Enable = 1;
    init_Disp_Sinker(200, 200);
    T_CmdSystem systems[3];
    systems[0].Sel_First = 1; // system 1 selects needles, system 2 does not
    systems[0].Sel_Last = 100;
    // One past the last needle leaves system 2 without a selection, so it has to show 0000
    // whatever the kind.
    systems[1].Sel_First = static_cast<u16>(Mc.NbNeedles + 1);
    const auto shown = [](i32 system) {
        std::string text;
        for (i32 i = 0; i < 4; i++) {
            const u16 y = Image[*SINKER_SLOTS[4 * system + i]].Img_Y;
            text += y == 885 ? '0' : y == 970 ? '1' : 'x';
        }
        return text;
    };
    for (const auto& c : cases) {
        systems[0].Sinker_Kind = systems[1].Sinker_Kind = c.Kind;
        disp_Sinker_State_Traverse(systems, 1);
        EXPECT_EQ(c.Left, shown(0)) << c.Kind;
        EXPECT_EQ("0000", shown(1)) << c.Kind;
        disp_Sinker_State_Traverse(systems, 2);
        EXPECT_EQ(c.Right, shown(0)) << c.Kind;
        // 9 is neither of the two directions used above, so only kinds 0 to 3 still show a
        // definite state on both beds.
        disp_Sinker_State_Traverse(systems, 9);
        EXPECT_EQ(c.None, shown(0)) << c.Kind;
    }
}

TEST_F(Screens, ATouchSetsTheCodeOfASinker) {
    init_Disp_Sinker_Ctrl();
    i32 codes[3] = {0, 1, 11};
    u8 direction = 0;
    modify_Sinker_State_Ctrl(index_Sinker_S2_B_R, codes, &direction);
    // Read with the kinds of the case above, code 1 is the front bed alone. A touch on the back
    // makes it 3, both beds; the next one, on the front, leaves 2, the back.
    EXPECT_EQ(3, codes[1]);
    modify_Sinker_State_Ctrl(index_Sinker_S2_F_L, codes, &direction);
    EXPECT_EQ(2, codes[1]);
    modify_Sinker_State_Ctrl(index_Image_CAR_RL, codes, &direction);
    EXPECT_EQ(0x80, direction);
    modify_Sinker_State_Ctrl(-1, codes, &direction); // the third system has no pictures here
    EXPECT_EQ(0, codes[0]);
    EXPECT_EQ(11, codes[2]);
}

TEST_F(Screens, MarksStandOnTheirNeedles) {
    T_Info_Panel info;
    init_Info_Panel(&info);
    ASSERT_EQ(616, Mc.NbNeedles);
    info.Knit_R = 100;
    info.Knit_L = 500;
    ASSERT_EQ(1, init_Image_B4_Knit());
    disp_Infos_B4_Knit(info);
    const i32 x = Screen.Menu.Pos[0].X;
    // Needle numbers grow from right to left: needle 100 stands 301 pixels to the right of needle
    // 500, about three quarters of a pixel per needle. These offsets hold for 616 needles only,
    // hence the assertion above.
    EXPECT_EQ(x + 495, Image[index_Image_Mark_Up_R].X);
    EXPECT_EQ(x + 194, Image[index_Image_Mark_Up_L].X);
    EXPECT_EQ(400, BarGraph[index_BarGraph_NeedleBed].Value);
    free_Image_B4_Knit();
}

TEST_F(Screens, A_name_too_long_for_its_place_shows_its_beginning_and_its_end) {
    // This letter takes two bytes in UTF-8, so the name has 120 bytes but 60 letters, and its last
    // 16 bytes are eight whole letters.
    std::string cyrillic;
    for (i32 i = 0; i < 60; i++) cyrillic += "\u0436";
    for (const std::string& name :
         {std::string("Collection autumn and winter, cardigan, front.pms"), cyrillic}) {
        EXPECT_EQ(name, shorten_Name(name, SGR_StrWidth(name.c_str())));
        for (i32 width = 250; width < SGR_StrWidth(name.c_str()); width++) {
            const std::string shown = shorten_Name(name, width);
            const size_t dots = shown.find("...");
            ASSERT_LE(SGR_StrWidth(shown.c_str()), width);
            ASSERT_LT(0u, dots);
            EXPECT_EQ(0u, name.find(shown.substr(0, dots)));
            EXPECT_EQ(name.substr(name.size() - 16), shown.substr(dots + 3));
        }
    }
}

// Speed factors count tenths from 1000 on; a touch goes one step towards it, within the parameter's bounds.
TEST_F(Screens, GaugesFollowTouches) {
    init_Image_Infos_Knitting();
    CmdManage.READ_CurrentIndex = 1;
    T_ModDefParam speed, takeDown;
    CmdStruct[1].pCarSpeed = &speed;
    CmdStruct[1].pTkDw_Up = &takeDown;
    McState.BGraph = 1;
    speed.Min = 50;
    speed.Max = 130;
    speed.Value = 60;
    // Each row is the touched value and the speed afterwards, and starts from the speed the row
    // before left, at first 60. A touch above the speed adds 5; one at 65 while the speed is 65
    // takes 5 off. At Min the speed stays 50, yet the touch still returns 1.
    const i32 touches[][2] = {{80, 65}, {65, 60}, {10, 55}, {10, 50}, {10, 50}, {130, 55}};
    for (auto [at, value] : touches) {
        EXPECT_EQ(1, BarGraph_Knit_Running_Pressed(index_BarGraph_VCar.Bar, at));
        EXPECT_EQ(value, speed.Value);
    }
    takeDown.Type = 7;
    takeDown.Min = 1000;
    takeDown.Max = 2000;
    takeDown.Value = 1500;
    BarGraph_Knit_Running_Pressed(index_BarGraph_VTkDw.Bar, 60);
    EXPECT_EQ(1505, takeDown.Value);
    const T_Jauge& g = index_BarGraph_VTkDw;
    dfb_Jauge_set_state(g.Bar, g.Value, g.Low, g.High, &takeDown);
    // The gauge shows whole units counted from 1000: (1505 - 1000) / 10 is 50.5, of which 50
    // remains.
    EXPECT_EQ(50, BarGraph[g.Bar].Value);
    const i32 bottom = BarGraph[g.Bar].Y + BarGraph[g.Bar].Height;
    EXPECT_EQ(bottom - 6, Image[g.Low].Y);
    EXPECT_NEAR(BarGraph[g.Bar].Y - 6, Image[g.High].Y, 2);

    // The machine's own defaults stand in its settings; what the program fixes stays.
    TkDw_Low.With = 1;
    CmdStruct[1].pTkDw_Low = &TkDw_Low.Torque;
    TkDw_Low.Torque.Value = 50;
    ModDefParams.Modified = 0;
    BarGraph_Knit_Running_Pressed(index_BarGraph_TkMotLow.Bar, 90);
    EXPECT_EQ(0, ModDefParams.Modified);
    // Cleared first, so that the 70 below has to come from the init call and not from what the
    // touch left in memory.
    TkDw_Low.Torque.Value = 0;
    init_Variables_TkDw_Low();
    EXPECT_EQ(70, TkDw_Low.Torque.Value);
    T_ModDefParam fixed;
    fixed.Value = 40;
    CmdStruct[1].pTkDw_Low = &fixed;
    TkDw_Low.With = 1;
    BarGraph_Knit_Running_Pressed(index_BarGraph_TkMotLow.Bar, 90);
    EXPECT_EQ(40, fixed.Value);

    CmdStruct[1].TkDw_Open = 1; // the rollers are open
    BarGraph_Knit_Running_Pressed(index_BarGraph_VTkDw.Bar, 60);
    McState.BGraph = 0; // gauges are locked
    BarGraph_Knit_Running_Pressed(index_BarGraph_VCar.Bar, 130);
    EXPECT_EQ(1505, takeDown.Value);
    EXPECT_EQ(55, speed.Value);
    EXPECT_EQ(0, BarGraph_Knit_Running_Pressed(-1, 10));
}

// A request goes out once, when the page is drawn, and only while the carriage stands.
TEST_F(Screens, CamGridRemembersRequests) {
    init_Disp_SystCams_Ctrl_NV2();
    const auto strip_Row = [](i32 slot) {
        return (Image[slot].Img_Y - Image[slot].Img0_Y) / Image[slot].Height;
    };
    disp_SystCams_NV2(0);
    // The page's slot numbers are not at hand, so they are found by the order of taking: the first
    // taken slot is a cam, the last a tab. This needs the page to be the only user of these 50
    // slots.
    i32 cam = -1, tab = -1; // pictures are taken row by row, then the lamps, then the tabs
    for (i32 i = 0; i < 50; i++) {
        if (flag_Image_Free[i]) continue;
        if (cam < 0) cam = i;
        tab = i; // the last one: system 2, back bed
    }
    EXPECT_EQ(0, Set_Image_Cam_State_NV2(cam, 0));
    disp_SystCams_NV2(0);
    EXPECT_EQ(2, strip_Row(cam));
    McState.CarMode = CAR_MODE_AUTO;
    Set_Image_Cam_State_NV2(cam, 0);
    disp_SystCams_NV2(0);
    EXPECT_EQ(2, strip_Row(cam));
    EXPECT_EQ(3, Set_Image_Cam_State_NV2(tab, 0));
    disp_SystCams_NV2(3);
    // The same slot now stands for a cam of another tab, where nothing was requested. The request
    // of tab 0 must not show here.
    EXPECT_EQ(0, strip_Row(cam));
    free_Image_SystCams_NV2();
}

// A touch of the red stop key on a dark screen lights it and opens the stop window.
TEST_F(Screens, TheStopKeyLightsTheScreen) {
    const auto press = [](u16 key) {
        push_Key_Fifo(key);
        return get_Keycode_Internal();
    };
    get_Keycode_Internal();
    set_button_StartStop(0);
    T_Button& red = isub[START_STOP];
    red.Ctx = get_dfb_button_ctx();
    red.Show = 1;
    red.Width = red.Height = 60;
    Work.RunCalc = 1;
    McState.BackLight = 1;
    // The second round begins with the stop window that the first one opened, so its EXPECT_FALSE
    // also proves that the window is gone again after the wait of 62 seconds.
    for (i32 i = 0; i < 2; i++) {
        sleep_ms(62000);
        for (i32 n = 0; n < 2; n++) get_Keycode_Internal();
        EXPECT_FALSE(dfb_modal_stop_enabled()) << i;
        mousepos = {1, u16(red.X + 30), u16(red.Y + 30)};
        EXPECT_EQ(KEY_NONE, press(KEY_TOUCH_PRESS));
        get_Keycode_Internal();
        EXPECT_TRUE(dfb_modal_stop_enabled()) << i;
        EXPECT_EQ('A', press('A')) << i; // on a dark screen a key only lights it
        EXPECT_EQ(KEY_NONE, press(KEY_ICON_START));
        EXPECT_TRUE(dfb_modal_stop_enabled()) << i;
    }
}
