/*
 * Checks the theme reader, bar graphs, the scroll bar and the lamp contrast by their numbers,
 * without opening a screen. Theme, the text contexts, the BarGraph slots and mousepos are globals
 * that outlive a test, so the theme tests first restore the defaults and the bar tests first reset
 * the slots. Touches are made by writing mousepos directly.
 */
#include "Files.h"
#include "Platform.h"
#include "gui/DFB_Image.h"
#include "hmi/DFB_Modal.h"
#include <cstdio>
#include <cstring>
#include <gtest/gtest.h>

static void read_Theme(const std::string& lines) {
    std::FILE* file = std::fopen("/tmp/theme.txt", "w");
    std::fputs(lines.c_str(), file);
    // Closing flushes the text to the file; the reader opens it by name and could otherwise find
    // it empty.
    std::fclose(file);
    init_Theme_Values();
    init_DFB_Theme_From_File("/tmp/theme.txt");
}
static std::string rgb(const T_Rgb& c) {
    return std::to_string(c[0]) + "," + std::to_string(c[1]) + "," + std::to_string(c[2]);
}

TEST(Theme, ReadsItsFile) {
    read_Theme("BACK=1,2,3\n"    // colours need no blanks
               "TEXT = 4 ,5,6\n" // but a comma follows its number
               "BACK_ALARM = 0x10,300,7\n"
               "HEADER_POS=1 2 3 4\n" // places need theirs
               "PROMPT_POS =   5 6 7 8\n"
               "ALARM_POS = 9 9 9\n"
               "MENU_LINES = 14 6\n"
               "FUNCTIONS-IMG = 1 2 3 4 5 6\n"
               "DATE_POS = 1 10 20 30\n"
               "ICONS-MAIN-COL = 1,1,1 2,2,2 3,3,3 4,4,4\n"
               "ICONS-SUB-COL = 1,1,1 2,2,2 3,3,3 4,4,4 3\n"
               "ICONS-SUB-TXT = 7 8\n"
               "BUTTON 2 = 100,200,275 confirm OK\n"
               "BUTTON 3 = 1,2,3 none \"\"\n"
               "BUTTON 7 = 1,2,3 none Far\n"
               "BUTTON 0 = 1,2,3 none Far\n"
               "BUTTON-IMG 2 = 11,12,13,14\n"
               "STOP-TEXT = 1,2,3 100,5\n"
               "WINDOW-THEME = 1,2 3,4 5 6\n"
               "MACHINE-NAME = 1,2 3,4,5\n"
               "KBD-BACK = 1,2,3\n" +
               std::string(99, 'x') +
               "WARNING-TXT = 9,8,7\n"); // the rest of a long line is a line of its own
    EXPECT_EQ(rgb(Theme.Color[0]), "1,2,3");
    // The blank before the comma spoils the TEXT line, so the colour keeps its default.
    EXPECT_EQ(rgb(Theme.Color[1]), "255,255,255");
    // Hexadecimal is understood, and a part above 255 keeps its low byte: 300 - 256 = 44.
    EXPECT_EQ(rgb(Theme.Color[6]), "16,44,7");
    // HEADER_POS has no blank around its equals sign and is ignored, so the default width stays;
    // extra blanks, as in PROMPT_POS, do no harm.
    EXPECT_EQ(Theme.Header.Width, 800);
    EXPECT_EQ(Theme.Prompt.Height, 8);
    // Three numbers instead of four leave the whole default place.
    EXPECT_EQ(Theme.Alarm.Width, 650);
    EXPECT_EQ(Theme.Menu.Lines, 14u);
    EXPECT_EQ(Theme.Functions.Img.W, 3);
    EXPECT_EQ(Theme.Functions.Img.H, 4);
    EXPECT_EQ(Theme.Date.Mode, 1);
    EXPECT_EQ(Theme.Date.Y1, 20);
    EXPECT_EQ(Theme.Date.X2, 0);
    EXPECT_EQ(rgb(Theme.MainIcons.Color_Glow), "4,4,4");
    // The number after the four colours may be missing and then counts as 0.
    EXPECT_EQ(Theme.MainIcons.Flags, 0);
    EXPECT_EQ(Theme.SubIcons.Flags, 3);
    EXPECT_EQ(Theme.SubIcons.Text1_Y, 8);
    EXPECT_EQ(Theme.SubIcons.Text_X, 7);
    // The file counts buttons from 1, the array from 0: BUTTON 2 is Buttons[1].
    EXPECT_STREQ(Theme.Buttons[1].Text, "OK");
    EXPECT_EQ(Theme.Buttons[1].Key, 275);
    EXPECT_EQ(Theme.Buttons[1].Img_H, 14);
    EXPECT_STREQ(Theme.Buttons[2].Text, "");
    EXPECT_EQ(Theme.StopText.X, 102);
    EXPECT_EQ(Theme.Window.X1, 1);
    EXPECT_EQ(Theme.Window.X2, 3);
    EXPECT_EQ(Theme.Window.CornerH, 6);
    EXPECT_EQ(Theme.MachineName.Y, 2);
    EXPECT_EQ(Theme.MachineName.Width, 88);
    EXPECT_EQ(Theme.Kbd.Alpha, 255);
    // The reader takes 99 characters at a time, so the 99 x's use up one read and the key begins
    // the next.
    EXPECT_EQ(rgb(Theme.WarningTxt), "9,8,7");

    // A second file starts from the defaults; only buttons and background stay.
    read_Theme("S-COLORS = 200,100,0\nM-COLORS = 1,2,3 4,5,6 0\n");
    EXPECT_EQ(Theme.Menu.Lines, 18u);
    EXPECT_EQ(Theme.Buttons[1].X, 100);
    EXPECT_EQ(Theme.Buttons[1].Img_X, 600);
    // With one colour given, the background is its complement: 255 - 200, 255 - 100, 255 - 0.
    EXPECT_EQ(rgb(S_ctx.Color_Back), "55,155,255");
    EXPECT_EQ(S_ctx.Back_Mode, 1);
    EXPECT_EQ(rgb(M_ctx.Dflt_Back), "4,5,6");
    EXPECT_EQ(M_ctx.Back_Mode, 0);

    DFB_Set_M_Context();
    DFB_Set_Text_Color(255, 0, 0);
    // Choosing the context again brings back its theme colour; the red set in between is dropped.
    DFB_Set_M_Context();
    EXPECT_EQ(rgb(current_ctx->Color_Text), "1,2,3");
}

TEST(Theme, DeliveredThemesAreComplete) {
    for (const char* path : {"/home/user/save/config/theme_V2.txt", "/home/user/save/config/theme2_V2.txt"}) {
        init_Theme_Values();
        init_DFB_Theme_From_File(path);
        EXPECT_TRUE(FileExists(Theme.BG_Image)) << path;
        std::FILE* file = std::fopen(path, "r");
        for (char line[300]; std::fgets(line, sizeof line, file);) EXPECT_LT(std::strlen(line), 100u) << line;
        std::fclose(file);
    }
    // These counts are checked after the loop, so they concern the second theme.
    EXPECT_EQ(Theme.MainIcons.Nb, 6);
    EXPECT_EQ(Theme.SubIcons.Nb, 9);
    EXPECT_EQ(Theme.Functions.Lines, 1u);
    EXPECT_LE(Theme.Functions.Nb, 9u);
}

TEST(Widgets, ABarBeginsAtItsEndOrInTheMiddle) {
    init_Index_BarGraph();
    T_BarGraphEntry bar;
    dfb_init_BarGraph(nullptr, &bar);
    dfb_BarGraph_set_imgpack_Multi_Hori(&bar, 0, 0, 200, 60);
    dfb_BarGraph_set_offset(&bar, 10);
    dfb_BarGraph_set_state(&bar, 50);
    const struct {
        i32 Begin;
        u8 Sens;
        i32 Start, Length;
    } CASES[] = {{0, 0, 10, 90}, {0, 1, 100, 90}, {-7, 0, 55, 90}, {25, 0, 55, 90}};
    // Offset 10 at both ends leaves 180 of 200 pixels, and 50 of 100 fills 90. Sens 1 starts at
    // 200 - 10 - 90 = 100. A negative Begin centres the bar, 10 + (180 - 90) / 2 = 55; Begin 25
    // starts at a quarter, 10 + 45 = 55.
    for (const auto& c : CASES) {
        i32 start, length;
        dfb_BarGraph_set_begin(&bar, c.Begin);
        dfb_BarGraph_set_sens(&bar, c.Sens);
        dfb_BarGraph_get_part(&bar, &start, &length);
        EXPECT_EQ(start, c.Start);
        EXPECT_EQ(length, c.Length);
    }
    dfb_BarGraph_set_state(&bar, 150);
    EXPECT_EQ(bar.Value, 100);
    // A denominator of 0 becomes 1, and the value is cut down to it.
    dfb_BarGraph_set_den(&bar, 0);
    EXPECT_EQ(bar.Den, 1);
    EXPECT_EQ(bar.Value, 1);

    i32 slot = -1, value;
    for (i32 i = 0; i < 7; i++) EXPECT_TRUE(get_Index_BarGraph(&slot));
    // Seven slots can be taken, the eighth request fails. The next line still uses slot as an
    // index, so it relies on a valid number being left there.
    EXPECT_FALSE(get_Index_BarGraph(&slot));
    T_BarGraphEntry& touched = BarGraph[slot];
    dfb_init_BarGraph(nullptr, &touched);
    dfb_BarGraph_set_imgpack_Multi_Vert(&touched, 0, 0, 90, 200);
    dfb_BarGraph_set_position(&touched, 50, 100);
    dfb_BarGraph_set_offset(&touched, 20);
    dfb_BarGraph_set_den(&touched, 10);
    touched.Show = 1;
    // The scale runs from 100 + 20 = 120 to 300 - 20 = 280. So y = 200 gives (200 - 120) / 160 *
    // 10 = 5, and touches in the margins count as the nearer end.
    for (const auto& [y, wanted] : {std::pair{110, 0}, {200, 5}, {295, 10}}) {
        mousepos = {1, 60, static_cast<u16>(y)};
        EXPECT_TRUE(get_Touch_Index_BarGraph(&slot, &value));
        EXPECT_EQ(value, wanted);
    }
    mousepos = {1, 49, 200};
    EXPECT_FALSE(get_Touch_Index_BarGraph(&slot, &value));
    EXPECT_EQ(slot, -1);
    EXPECT_FALSE(free_Index_Image(50));
}

TEST(Widgets, TheScrollBarShowsThePageAndTurnsIt) {
    for (u16 i = 0; i < 18; i++) Screen.Menu.Pos[i] = {110, static_cast<u16>(120 + 24 * i), 789, 0, 680, 24};
    init_Index_BarGraph();
    init_Lift();
    disp_Lift_V(1, 18, 18);
    EXPECT_EQ(Screen_Menu_EndPos_X(), 789) << "all is visible";
    // The rows are 18 * 24 = 432 high; without 18 at each end 396 remain. One entry of three gets
    // 132, and the second begins at 18 + 132.
    disp_Lift_V(2, 1, 3);
    EXPECT_EQ(Screen_Menu_EndPos_X(), 763);
    i32 start, length;
    dfb_BarGraph_get_part(&BarGraph[index_BarGraph_Lift_V], &start, &length);
    EXPECT_EQ(start, 18 + 132);
    EXPECT_EQ(length, 132);

    const u16 x = 789 - 25 + 10;
    // The slider covers 150 to 282 from the top of the bar: 400 lies below it and turns forward,
    // 30 lies above it and turns back.
    mousepos = {1, x, 120 + 400};
    EXPECT_EQ(get_Touch_LIFT(KEY_TOUCH_PRESS), KEY_PAGE_DOWN);
    mousepos = {1, x, 120 + 30};
    EXPECT_EQ(get_Touch_LIFT(KEY_TOUCH_PRESS), KEY_PAGE_UP);
    EXPECT_EQ(get_Touch_LIFT(KEY_F1), KEY_F1);
    free_Lift();
    EXPECT_EQ(get_Touch_LIFT(KEY_TOUCH_PRESS), KEY_TOUCH_PRESS);
}

TEST(Widgets, ContrastSetsTheDutyOfTheLamp) {
    u32 registers[4];
    // The duty falls by 10 per level, 1000 - 10 * 10 = 900, and stays at 0 from level 100 on.
    for (const auto& [level, duty] : {std::pair{10, 900u}, {100, 0u}, {150, 0u}, {0, 1000u}}) {
        SGR_Contrast(level);
        ASSERT_EQ(platform_Contrast_Read(registers), 0);
        EXPECT_EQ(registers[1], duty);
        EXPECT_EQ(registers[2], 1000u);
        EXPECT_EQ(registers[3] & 3, 3u);
    }
}
