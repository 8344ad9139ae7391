// The screen before a run: what will be knitted, on which needles and with which guides, and a warning of
// everything that is switched off or changed.
#include "screens/run/BeforeKnit.h"
#include "carriage/BatteryRun.h"
#include "devices/fabric/LoadUp.h"
#include "exec/sequences/Bounds.h"
#include "exec/sequences/PressSettings.h"
#include "gui/DFB_Theme.h"
#include "gui/utf8.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Slots.h"
#include "hmi/Zones.h"
#include "program/Cut.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "screens/production/Counters.h"
#include "screens/run/NeedleBedPicture.h"
#include <cstdlib>
#include <string>
#include <vector>

// ---- Slots

namespace {
// One picture of the screen: the variable that holds its slot, its rectangle in the common picture
// sheet and its place. init_Image_B4_Knit and free_Image_B4_Knit walk the same table, so a picture
// added to it is both taken and given back.
struct T_Part {
    i32* Slot;
    T_PackRect Picture; // {} = set up by NeedleBedPicture.cpp
    i32 X, Y;           // in the menu zone; 0, 0 = placed at each refresh
};
} // namespace

// The plain forms of the guide pictures. disp_YGSet moves X to the right in the sheet for groups
// with pop-up or weaving guides, so the other forms must lie at the same Y with the same size.
static constexpr T_PackRect GUIDES = {0, 1125, 71, 51}, GUIDES_R_ON_TRAP = {56, 1176, 39, 51},
                            GUIDES_L_ON_TRAP = {0, 1176, 39, 51}, GUIDES_BESIDE = {40, 1176, 15, 51};

static const T_Part PARTS[] = {
    {&index_Warning_L, {830, 708, 100, 90}, 18, 307},
    {&index_Warning_R, {830, 708, 100, 90}, 578, 307},
    {&index_Image_Mark_Up_R, {}, 0, 0},
    {&index_Image_Mark_Up_L, {}, 0, 0},
    {&index_Image_Mark_Down_R, {}, 0, 0},
    {&index_Image_Mark_Down_L, {}, 0, 0},
    {&index_Image_Mark_Down_R_Inner, {}, 0, 0},
    {&index_Image_Mark_Down_L_Inner, {}, 0, 0},
    {&index_Image_YG_R, GUIDES, 585, 121},
    {&index_Image_YG_R_OnTrap, GUIDES_R_ON_TRAP, 639, 121},
    {&index_Image_YG_R_NotOnTrap, GUIDES_BESIDE, 0, 0},
    {&index_Image_YG_L, GUIDES, 40, 121},
    {&index_Image_YG_L_OnTrap, GUIDES_L_ON_TRAP, 18, 121},
    {&index_Image_YG_L_NotOnTrap, GUIDES_BESIDE, 0, 0},
    {&index_Image_Comb, {0, 1000, 430, 55}, 133, 237},
    {&index_Image_Mode, {230, 1230, 115, 70}, 290, 237},
    {&index_Image_Context, {529, 1532, 32, 23}, 0, 0},
};

// Takes the slots of the needle bed and of all PARTS, then prepares the bound marks. With 0 the
// screen may still be used: a picture that got no slot keeps -1, and the drawing code here checks
// for that.
u8 init_Image_B4_Knit() {
    DisplayLock lock(mutex_Display);
    mode_Mode_Run = 0;
    index_BarGraph_NeedleBed = -1;
    // All are set to -1 before the first can fail, so that no slot number of an earlier screen
    // remains after an early return.
    for (const T_Part& part : PARTS) *part.Slot = -1;
    if (!get_Index_BarGraph(&index_BarGraph_NeedleBed)) {
        index_BarGraph_NeedleBed = -1;
        return 0;
    }
    init_Working_NeedleBed();
    u8 all = 1;
    for (const T_Part& part : PARTS) {
        if (!take_Picture(part.Slot)) {
            // The pictures after the one that failed aren't tried and keep -1.
            all = 0;
            break;
        }
        set_Picture(*part.Slot, part.Picture);
        // Y alone decides whether the place is fixed. Those with 0 are moved when the screen is
        // drawn.
        if (part.Y) move_Picture(*part.Slot, menu_X() + part.X, menu_Y() + part.Y);
    }
    init_BoundMark_Up();
    init_BoundMark_Lower(1);
    init_BoundMark_Lower(0);
    init_BoundMark_Lower_Inner();
    return all;
}

// Each slot goes back to -1, so that a later touch or drawing doesn't take a picture that now
// belongs to another screen for one of these.
i32 free_Image_B4_Knit() {
    DisplayLock lock(mutex_Display);
    free_Index_BarGraph(index_BarGraph_NeedleBed);
    index_BarGraph_NeedleBed = -1;
    i32 result = 0;
    for (const T_Part& part : PARTS) {
        result = free_Index_Image(*part.Slot);
        *part.Slot = -1;
    }
    return result;
}

// ---- Title box

static i32 title_of_Run(i32 mode) {
    switch (mode) {
    case RUN_PRESSON: return MENU_PRESS_ON;
    case RUN_PRESSOFF: return MENU_PRESS_OFF;
    case RUN_STANDARD: return MENU_CARRIAGE_RUN;
    case RUN_AUTOSTART_5: return MENU_END_OF_PANEL;
    case RUN_AUTOSTART_7: return MENU_AUTOMATIC_START;
    case RUN_YARNING: return MENU_YARNING;
    case RUN_PRESSOFF_PROGRAM: return MENU_KNIT_OFF;
    default: return MENU_KNITTING;
    }
}

// An empty text leaves the second line blank, as when press-on or press-off doesn't take its range
// from the program.
static std::string second_Line(const T_Info_Panel& info) {
    switch (info.Mode) {
    case RUN_PRESSON: return PressOn_SampleBased() ? comment_Text(TXT_RANGE_FROM_PROGRAM) : "";
    case RUN_PRESSOFF:
    case RUN_PRESSOFF_PROGRAM: {
        const u8 mode = PressOff_SampleBased_Mode();
        return PressOff_SampleBased() ? menu_Text(mode == 2   ? MENU_MULTI_ARTICLE
                                                  : mode == 1 ? MENU_LAST_PANEL
                                                              : MENU_NO)
                                      : "";
    }
    case RUN_STANDARD: return comment_Text(info.Mode_Run_Std == 1 ? TXT_STANDARD : TXT_CARRIAGE_MOVEMENT);
    default: return "";
    }
}

static void disp_Context(const T_Info_Panel& info) {
    // The rows lie one behind the other, 100 bytes apart. Show_Title_str gets the first row, the
    // number of rows and that distance, so both must stay in one array.
    char lines[2][100] = {};
    utf8_copy(lines[0], menu_Text(title_of_Run(info.Mode)).c_str(), sizeof lines[0]);
    if (info.Mode != RUN_KNIT) {
        utf8_copy(lines[1], second_Line(info).c_str(), sizeof lines[1]);
        Show_Title_str(lines[0], 2, sizeof lines[0]);
        show_Picture(index_Image_Context, 0);
        return;
    }
    // Pieces and the time of one, each behind its picture.
    const std::string pieces = std::to_string(info.Count_Done) + "/" + std::to_string(info.Count_Total);
    const i32 time = info.Ref_Time;
    // The 16 spaces keep a gap for the picture that stands between the pieces and the time.
    // Without a known time both gap and time are left out.
    const std::string each = time < 1 ? "" : std::string(16, ' ') + text_of_Time("%02i:%02i'%02i", time);
    utf8_copy(lines[1], (pieces + each).c_str(), sizeof lines[1]);
    // Before the widths are measured: SGR_StrWidth depends on the font that is set.
    DFB_Set_Default_Context();
    // `box` is the left edge of a box 389 wide in the middle of the menu zone. The text is taken
    // to start at box + 173 - width / 2, and the picture goes 16 pixels to the left of that, at
    // 157.
    const i32 box = (Screen.Menu.Pos[0].X_End + menu_X() - 389) / 2, width = SGR_StrWidth(lines[1]);
    show_Picture(index_Image_Context, 0);
    move_Picture(index_Image_Context, box + 157 - width / 2, menu_Y() + 32);
    Show_Title_str(lines[0], 2, sizeof lines[0]); // over the background where the picture was
    // `Image` is indexed directly here, so a picture without a slot must be left out.
    if (index_Image_Context >= 0) dfb_Image_set_clearMode(&Image[index_Image_Context], 0);
    show_Picture(index_Image_Context, 1);
    // Measured from the pieces and the gap, so the picture moves along when the counts get more
    // digits.
    if (time >= 1)
        draw_Once({529, 1509, 16, 20},
                  box + 173 - width / 2 + SGR_StrWidth((pieces + std::string(16, ' ')).c_str()),
                  menu_Y() + 35);
}

// ---- Choice of the standard run, comb

static void disp_Mode(const T_Info_Panel& info) {
    // X in the picture sheet for the modes 1 to 4, in steps of the width 115: mode 1 is at 230,
    // mode 4 at 0. Entry 0 isn't used, since mode 0 shows no picture.
    static constexpr u16 PICTURES[] = {0, 230, 115, 345, 0};
    const i32 mode = info.Mode_Run_Std;
    // Hidden first, so that a mode outside 1 to 4 leaves nothing of the previous picture, and a
    // new one isn't swapped in while the old is showing.
    show_Picture(index_Image_Mode, 0);
    if (mode < 1 || mode > 4) return;
    set_Picture(index_Image_Mode, {PICTURES[mode], 1230, 115, 70});
    show_Picture(index_Image_Mode, 1);
}

// ---- Warnings

namespace {
// A heading with the warnings below it. disp_Warning skips a group without lines, heading
// included.
struct T_Group {
    std::string Header;
    std::vector<std::string> Lines;
    // The text is built by the caller even when `holds` is false, so it must be valid in both
    // cases.
    void add(bool holds, const std::string& line) {
        if (holds) Lines.push_back(line);
    }
};
} // namespace

// Writes the sign for positive values and zero too: ": " with 3 gives ": +3", with -3 ": -3" and
// with 0 ": +0".
static std::string with_Sign(const char* before, i32 value) {
    return before + std::string(value < 0 ? "-" : "+") + std::to_string(std::abs(value));
}

static T_Group security_Off() {
    T_Group group{comment_Text(TXT_SECURITY_OFF), {}};
    group.add(is_LoadUp_Disabled(), comment_Text(TXT_LOAD_UP_OFF));
    group.add(!Shock.Enable, comment_Text(TXT_SHOCK_SENSOR_OFF));
    // One line for both covers: it appears as soon as either of them is off.
    group.add(!McState.Sec_Cover || !McState.Sec_UpCover, comment_Text(TXT_COVER_SECURITY_OFF));
    group.add(!Racking.Check_Enable, comment_Text(TXT_RACKING_CHECK_OFF));
    group.add(!McState.Sec_Air, comment_Text(TXT_AIR_SECURITY_OFF));
    return group;
}

static T_Group program_Changed() {
    T_Group group{menu_Text(MENU_KNITTING_SETTINGS), {}};
    // Applies only while no program is loaded: once Sample.Name is set, an old reason in Left_Out
    // is no longer shown.
    group.add(Sample.Left_Out[0] && !Sample.Name[0],
              comment_Text(TXT_LOAD_PROGRAM_AGAIN) + ": " + Sample.Left_Out);
    group.add(get_SavedPanel_State(), comment_Text(TXT_POWER_FAILURE));
    const i32 all = Stitch.Offset_Stitch_Global, left = Stitch.Offset_L, right = Stitch.Offset_R;
    // With several articles the left and right offsets count as well, and any of the three brings
    // up the line. Global 2, left 0 and right -1 read ": +2 (+0 -1)". Otherwise only the global
    // offset is looked at.
    if (is_Sample_MultiArticle(Sample.Current))
        group.add(all || left || right, comment_Text(TXT_STITCH_CORRECTIONS) + with_Sign(": ", all) +
                                            with_Sign(" (", left) + with_Sign(" ", right) + ")");
    else
        group.add(all != 0, comment_Text(TXT_STITCH_CORRECTION) + with_Sign(": ", all));
    // Start and length of both zones: 10, 5, 200 and 8 give " 10 5 - 200 8". The text is formatted
    // in any case and used only if cutting is enabled.
    char zones[40];
    snprintf(zones, sizeof zones, " %i %i - %i %i", Sample.Cut_Start_1, Sample.Cut_Length_1,
             Sample.Cut_Start_2, Sample.Cut_Length_2);
    group.add(is_cut_enabled() != 0, comment_Text(TXT_CUT_ZONE) + zones);
    group.add(Sample.Option != 0, comment_Text(TXT_STOP_AT_BREAK_POINTS));
    return group;
}

static T_Group functions_Off() {
    T_Group group{menu_Text(MENU_DEVICE_SETTINGS), {}};
    group.add(!Sel_All.Enable, comment_Text(TXT_SELECTION_OFF));
    group.add(!YG_All.Enable, comment_Text(TXT_GUIDES_OFF));
    return group;
}

// Two columns between the warning signs: what protects the machine, and the rest.
static void disp_Warning(const T_Info_Panel& info) {
    if (info.Mode != RUN_KNIT) return;
    // The order matters: the first group is recognised by its address below and gets the left
    // column, while the other two share the right one.
    const T_Group groups[] = {security_Off(), program_Changed(), functions_Off()};
    if (groups[0].Lines.empty() && groups[1].Lines.empty() && groups[2].Lines.empty()) return;
    // Right of the left warning sign, which starts at 18 and is 100 wide, and level with its top
    // edge.
    const i32 left = menu_X() + 118, top = menu_Y() + 307;
    i32 x = left, y = top, width = 0, lowest = top;
    // Draws one line and moves `y` below it. `x` is captured by reference, so a line of the second
    // column is shortened to the smaller space left there. `width` is the widest line of the
    // column, `lowest` the bottom of both columns.
    const auto put = [&](const std::string& line) {
        const std::string text = shorten_Name(line, Screen.Menu.Pos[0].X_End - x);
        SGR_PutStr(static_cast<u16>(x), static_cast<u16>(y), text.c_str(), 1);
        u16 w = 0, h = 0;
        DFB_String_Size(text.c_str(), &w, &h);
        y += h;
        width = std::max<i32>(width, w);
        lowest = std::max(lowest, y);
    };
    bool covers_Right = false;
    for (const T_Group& group : groups) {
        if (group.Lines.empty()) continue;
        const bool security = &group == groups;
        DFB_Set_Warning_L_Context();
        put(group.Header);
        DFB_Set_Warning_M_Context();
        for (const std::string& line : group.Lines) put(line);
        if (!security) {
            // 578 is where the right warning sign stands. Text that reaches it takes precedence,
            // and the sign is hidden. `width` isn't reset between the last two groups, so it
            // covers both.
            covers_Right |= x + width >= menu_X() + 578;
            continue;
        }
        // The separating line is drawn only when a second column follows, 12 pixels after the
        // widest line; the new column begins at 25.
        if (!groups[1].Lines.empty() || !groups[2].Lines.empty())
            Show_V_Line(static_cast<u16>(left + width + 12), static_cast<u16>(top), 85);
        // Must use `width` before it is cleared. Without security warnings this isn't reached, and
        // the other groups start at the left edge.
        x = left + width + 25;
        y = top;
        width = 0;
    }
    DFB_Set_Default_Context();
    show_Picture(index_Warning_L, 1);
    Show_H_Line(static_cast<u16>(menu_X() + 33), static_cast<u16>(menu_Y() + 300));
    show_Picture(index_Warning_R, !covers_Right);
    // The lower line closes the frame just below the signs, which end at 307 + 90 = 397. It is
    // left out when text runs down to it or the right sign is missing.
    if (!covers_Right && lowest < menu_Y() + 399)
        Show_H_Line(static_cast<u16>(menu_X() + 33), static_cast<u16>(menu_Y() + 399));
}

// ---- Yarn guides: a picture of the group, the numbers above it in up to four lines

static void set_Guide_Color(const T_YG& guide, i32 number) {
    // The first match wins, so a guide that is switched off is red whatever its type, and the type
    // comes before the use as plating guide.
    if (!guide.Enabled)
        DFB_Set_Text_Color(255, 0, 0);
    else if (guide.Type == GUIDE_POPUP_ALONE || guide.Type == GUIDE_POPUP)
        DFB_Set_Text_Color(0, 0, 255);
    else if (guide.Type == GUIDE_WEAVING || is_YG_Weave_Knit(number))
        DFB_Set_Text_Color(199, 127, 38);
    else if (is_YG_Plating_Knit(number))
        DFB_Set_Text_Color(0, 180, 0);
    else
        DFB_Cpy_Text_ButtonColor();
}

// guides: from entry 1 on
static void disp_YGSet(i32 nb, const i32* guides, i32 x, i32 y, i32 slot, T_PackRect picture, bool to_right) {
    if (slot < 0) return;
    // The place can come from a bound mark. If that puts it off the screen, the whole group is
    // hidden, numbers included.
    if (!is_inside_screen(x)) return show_Picture(slot, 0);
    if (nb == 0) return;
    DFB_Set_S_Context();
    // Rounded up, so that four lines are enough: 9 guides give 3 per line in three lines, 5 give
    // 2, 2 and 1.
    const i32 per_line = (nb + 3) / 4;
    // With `to_right` a full line ends at the right edge of the picture and extends to the left,
    // which keeps the numbers of the left guides off the fabric. Each number is reckoned as wide
    // as "00,".
    const i32 start = to_right ? x + picture.Width - per_line * SGR_StrWidth("00,") : x;
    i32 shift = 0;
    for (i32 i = 0, at_X = start; i < nb; i++) {
        const i32 guide = guides[i + 1];
        if (guide < 1 || guide > YG_All.Nb) continue;
        // The last number of a line, or of the group, has no comma.
        const bool ends = i == nb - 1 || i % per_line == per_line - 1;
        if (i % per_line == 0) at_X = start;
        char text[12];
        snprintf(text, sizeof text, ends ? "%2i" : "%2i,", get_yg_name_id(guide));
        set_Guide_Color(YG[guide], guide);
        // The first line is 14 pixels above the picture and each further one 14 higher: with 3 per
        // line, entry 4 is in the second line, at y - 28.
        SGR_PutStr(static_cast<u16>(at_X), static_cast<u16>(y - 14 * (i / per_line + 1)), text, 1);
        at_X += SGR_StrWidth(text);
        // One picture stands for the whole group: the last pop-up or weaving guide in the list
        // decides which form is shown. Without one the plain form stays.
        if (YG[guide].Type == GUIDE_POPUP_ALONE || YG[guide].Type == GUIDE_POPUP) shift = 1327;
        if (YG[guide].Type == GUIDE_WEAVING) shift = 1427;
    }
    DFB_Set_Default_Context();
    // `picture` is a copy, so the constants keep the plain form for the next refresh.
    picture.X = static_cast<u16>(picture.X + shift);
    place_Picture(slot, picture, x, y); // overlaps the needle bed: erased only when it changes
}

static i32 image_X(i32 slot) { return slot < 0 ? 0 : Image[slot].X; }

static void disp_YGs(const T_Info_Panel& info) {
    if (!YG_All.Enable) return;
    const i32 x = menu_X(), y = menu_Y() + 121;
    const bool two_articles = (info.Mode == RUN_KNIT && is_Sample_MultiArticle(Sample.Current)) ||
                              (info.Mode == RUN_PRESSON && is_PressOn_MultiArticle());
    // The left guides beside the fabric follow the left bound mark: 15 wide and placed 18 before
    // it, they leave 3 pixels free. With two articles they stand after the inner mark instead.
    const i32 left_X =
        two_articles ? image_X(index_Image_Mark_Down_L_Inner) + 40 : image_X(index_Image_Mark_Up_L) - 18;
    disp_YGSet(info.YG_L_Nb, info.YG_L, x + 40, y, index_Image_YG_L, GUIDES, false);
    disp_YGSet(info.YG_R_Nb, info.YG_R, x + 585, y, index_Image_YG_R, GUIDES, false);
    disp_YGSet(info.Prog_L_Flag_Nb, info.Prog_L_Flag, x + 18, y, index_Image_YG_L_OnTrap, GUIDES_L_ON_TRAP,
               false);
    disp_YGSet(info.Prog_R_Flag_Nb, info.Prog_R_Flag, x + 639, y, index_Image_YG_R_OnTrap, GUIDES_R_ON_TRAP,
               true);
    disp_YGSet(info.Prog_L_Plain_Nb, info.Prog_L_Plain, left_X, y, index_Image_YG_L_NotOnTrap, GUIDES_BESIDE,
               true);
    disp_YGSet(info.Prog_R_Plain_Nb, info.Prog_R_Plain, image_X(index_Image_Mark_Up_R) + 23, y,
               index_Image_YG_R_NotOnTrap, GUIDES_BESIDE, false);
}

// The needle bed must be drawn before the guides: disp_YGs reads the places of the bound marks
// from `Image`, and the guide pictures overlap the bed.
void disp_Infos_B4_Knit(const T_Info_Panel& info) {
    disp_Context(info);
    disp_Mode(info);
    disp_Warning(info);
    disp_NeedleBed(info);
    show_Picture(index_Image_Comb, info.Comb_Type != 0);
    disp_YGs(info);
}
