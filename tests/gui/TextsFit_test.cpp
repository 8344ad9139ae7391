// All texts of the machine, in its fonts and theme, fit into the places where they are shown.
#include "gui/DFB_Theme.h"
#include "gui/Draw.h"
#include "gui/Keycode.h"
#include "gui/Operator.h"
#include "gui/utf8.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "hmi/sgr2dfb_Menu.h"
#include "records/Adapt.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "records/YarnGuides.h"
#include "screens/HMI.h"
#include "screens/HMI_Dispatch.h"
#include "screens/HMI_Icons.h"
#include "screens/production/Batches.h"
#include <algorithm>
#include <cstring>
#include <directfb.h>
#include <gtest/gtest.h>

// The label is whole if Text_Len is -1 or the index of the final zero; a smaller number means that
// it was cut. An icon takes its width and 4 pixels more: one of 40 leaves 56 of 100 for the text.
static void expect_Whole(const T_Button& b) {
    EXPECT_TRUE(b.Text_Len == -1 || b.Text[b.Text_Len] == 0) << Text.Language << " " << b.Text;
    const i32 icon = b.Icon ? b.Icon_W + 4 : 0;
    EXPECT_LE(icon + b.Text_W, b.Width) << Text.Language << " " << b.Text;
}

static constexpr const char* MENUS[] = {"4-1",     "4-2", "4-2-4", "4-3", "4-4", "5-2", "5-2-6",
                                        "5-2-6-5", "6-1", "6-2",   "6-3", "6-5", "6-6"};

// Also the entries that this machine hides.
static void expect_InZone(const char* language) {
    const auto& menu = menu_gen.Menu;
    const i32 columns = menu.Grid[0], gaps = (columns - 1) * menu.Grid[3];
    const bool icons = std::any_of(menu.Icon_Nb.begin(), menu.Icon_Nb.end(), [](u32 n) { return n != 0; });
    // Grid[2] comes off for each entry as soon as one of them has an icon. A menu 680 wide with 2
    // columns, Grid[3] = 10 and Grid[2] = 40 gives (680 - 10) / 2 - 20 - 40 = 275.
    const i32 room = (Screen_Menu_Width() - gaps) / columns - 20 - (icons ? menu.Grid[2] : 0);
    for (const auto& text : menu.Text) {
        // In Graph_Mode 1 the first four bytes are not measured. An empty text is left alone, as
        // four bytes on would lie behind its terminator.
        const char* shown = text.data() + (menu.Graph_Mode == 1 && *text.data() ? 4 : 0);
        EXPECT_LE(width_of(L_ctx, shown), room) << language << " " << shown;
    }
    EXPECT_LE(width_of(XL_ctx, menu_Text(static_cast<i32>(menu.Title[0])).c_str()), 380) << language;
}

// Loads the text table of each language in turn, which needs Text.Language set first. Buttons and
// function keys are judged by their own layout, menu entries from inside the open menu, comments
// and alarms by width alone.
TEST(Screen, TextsFit) {
    Operator op;
    YG_All.Nb = 0; // no machine stands behind the menus
    Create_Main_Menu_icons();
    T_Button &main_Menu = imenu[0], &entry = isub[0], &stop = isub[1];
    dfb_button_set_size(&stop, Theme.StopImg.Img_W, Theme.StopImg.Img_H / 3);
    const i32 message = Screen.Comment.Pos.Width - 10,
              alarm = Screen.Alarm.Pos.Width - 55; // beside its picture
    for (const auto& [language, name, flag] : LANGUAGES) {
        utf8_copy(Text.Language, language, sizeof Text.Language);
        ASSERT_EQ(init_TextTable_All(), 0);
        for (i32 n = 1; n < static_cast<i32>(Text.Buttons.size()); n++) {
            // Three sample buttons serve for the whole table: 1 to 6 use a main icon, 32, 48 and
            // 56 the stop button, the rest a menu entry.
            const bool stops = n == 32 || n == 48 || n == 56;
            T_Button& button = n <= 6 ? main_Menu : stops ? stop : entry;
            dfb_button_set_ntext(&button, n);
            expect_Whole(button);
        }
        for (i32 n = 1; n < static_cast<i32>(Text.Function.size()); n++) {
            disp_Function_Nb_v1(KEY_F1, n, 0);
            expect_Whole(ifn[0]);
        }
        for (const char* menu : MENUS) {
            // Replaces poll_Operator for the menus. A menu keeps the thread until a key ends it,
            // so the measuring happens inside the poll, just before ESC is given. A plain function
            // pointer allows no captures, hence the global Text.Language.
            get_Keycode = [] {
                static bool idle = false; // pages drop what was typed before they opened
                if ((idle = !idle)) return u16{KEY_NONE};
                expect_InZone(Text.Language);
                return u16{KEY_ESC};
            };
            char path[PATH_SIZE];
            utf8_copy(path, menu, sizeof path);
            u8 restart = 0;
            hmi_Display_Menu_V1(path, &restart);
        }
        const auto expect_Widths = [&](const T_TextCtx& ctx, i32 width, const T_TextSection& section,
                                       auto text_Of) {
            for (i32 n = 0; n < static_cast<i32>(section.size()); n++)
                EXPECT_LE(width_of(ctx, text_Of(n).c_str()), width)
                    << language << " " << n << " " << text_Of(n);
        };
        expect_Widths(comment_ctx, message, Text.Comment, comment_Text);
        for (const i32 n : {740, 741, 751, 752}) // below an alarm
            EXPECT_LE(width_of(alarm_ctx, comment_Text(n).c_str()), alarm - 55) << language << " " << n;
        // As a line of a settings page, with its number and a value.
        expect_Widths(dflt_ctx, Screen_Menu_Width() - 14 * 8, Text.Comment, comment_Text);
        // build_AlarmString leaves its result in the one buffer Screen.Alarm.Text, so a copy is
        // returned before the next number replaces it.
        expect_Widths(alarm_ctx, alarm, Text.Alarm, [](i32 n) {
            build_AlarmString(n);
            return std::string(Screen.Alarm.Text);
        });
    }
}

// Places of all texts of a page: they must not overlap.
static std::vector<std::pair<std::string, DFBRegion>> written;
// The surface's function table from before the hook. write_Down draws through it, as a call
// through the hooked surface would come back to itself.
static IDirectFBSurface plain;

static DFBResult write_Down(IDirectFBSurface* to, const char* text, int bytes, int x, int y,
                            DFBSurfaceTextFlags flags) {
    IDirectFBFont* font;
    DFBRectangle ink;
    int up;
    to->GetFont(to, &font);
    font->GetAscender(font, &up);
    font->GetStringExtents(font, text, bytes, nullptr, &ink);
    // Without DSTF_TOP, y is the baseline and the ascender comes off: y = 100, ink.y = 3 and up =
    // 16 give a top of 87, with the flag 103.
    const int left = x + ink.x, top = y + ink.y - (flags & DSTF_TOP ? 0 : up);
    const DFBRegion place = {left, top, left + ink.w, top + ink.h};
    const std::string shown(text, bytes < 0 ? std::strlen(text) : static_cast<std::size_t>(bytes));
    // Right and bottom edges are exclusive, so texts may touch. A text may also be drawn again
    // over itself, as a redraw does.
    for (const auto& [other, p] : written)
        EXPECT_TRUE(other == shown || place.x1 >= p.x2 || p.x1 >= place.x2 || place.y1 >= p.y2 ||
                    p.y1 >= place.y2)
            << Text.Language << ": " << shown << " lies on " << other;
    if (ink.w > 0) written.emplace_back(shown, place);
    return plain.DrawString(to, text, bytes, x, y, flags);
}

TEST(Screen, TextsOfTheBatchPageStandApart) {
    Operator op;
    Package.Batch = 1;
    Package.Nb = 3;
    Work.RunCalc = 1;
    get_Keycode = [] { return u16{KEY_ESC}; };
    plain = *primary;
    primary->DrawString = write_Down;
    for (const auto& [language, name, flag] : LANGUAGES) {
        utf8_copy(Text.Language, language, sizeof Text.Language);
        ASSERT_EQ(init_TextTable_All(), 0);
        // Places of the language before would count as overlaps.
        written.clear();
        hmi_Batches_Gui();
        EXPECT_GT(written.size(), 10u);
    }
}

// The panel's name is smaller: it doesn't cover the other one.
TEST(Screen, ThePanelsNameReplacesThatOfTheTransition) {
    Operator op;
    Package.Batch = Work.RunCalc = 1;
    Package.Nb = 2;
    Package.Panel[1].Last = 100; // it has a progress bar
    utf8_copy(Adapt.Old_Panel.Name, "gypsy_jumper_front_large", sizeof Adapt.Old_Panel.Name);
    utf8_copy(Adapt.New_Panel.Name, "gypsy_jumper_sleeve_large", sizeof Adapt.New_Panel.Name);
    // Starting from slot 3, the 50th poll switches to slot 1 and the 100th gives ESC; starting
    // from slot 1, the 50th already does. ESC falls on a multiple of 50, so the static counter
    // needs no reset between the two runs.
    get_Keycode = [] { // the page is drawn anew after many polls without a key
        static i32 polls = 0;
        if (++polls % 50 != 0) return u16{KEY_NONE};
        const bool drawn = Sample.Current == 1;
        Sample.Current = 1;
        return drawn ? u16{KEY_ESC} : u16{KEY_NONE};
    };
    const auto show_from = [](i16 slot) {
        Sample.Current = slot;
        hmi_Batches_Gui();
        return pixels(100, 510, 690, 50);
    };
    const std::vector<u32> panel = show_from(1);
    EXPECT_TRUE(panel == show_from(3));
}
