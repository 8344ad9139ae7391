/*
 * Keeps the icon rows and the navigation levels in step. Icon keys go through Manage_Icons_Menu,
 * which changes loop.Level and loop.Depth and may hand back a navigation code; Update_Icons then
 * compares the levels with Main_Last and Sub_Selected and rebuilds the sub row if they differ.
 * Level[0] is the main menu, Level[1] its entry, Depth the number of levels in use, and sub_Last
 * the entry to resume. An entry's number is its place in the list from sub_Icons, so reordering
 * one also touches SETTINGS and is_EntryGone. Create_Main_Menu_icons has to run first, since it
 * sets the button counts.
 */
#include "screens/HMI_Icons.h"
#include "Clock.h"
#include "Files.h"
#include "Log.h"
#include "gui/DFB_Buttons.h"
#include "hmi/Prompt.h"
#include "hmi/sgr2dfb_Menu.h"
#include "network/Network.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Params.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/HMI.h"
#include "screens/production/Production.h"
#include "screens/run/HMI_Run.h"
#include <algorithm>
#include <vector>

static auto& loop = hmi_loop_str;
constexpr i32 STOP_ENTRY = 9; // paths "2-9" to "5-9"
constexpr i32 NB_SUB = 8;     // entries of a main menu

// ---- Knitting context

i32 find_Current_Knitting_Context() { return work_Mode(sub_Last(1)); }

// Builds the path of the running screen: eight levels for work entry 1 and four for the others,
// with 1 in every level but the second. Entry 3 gives 1-3-1-1. If the last entry is outside 1 to
// 8, only Level[0] changes and path is not written.
void Update_MainPath(char* path) {
    loop.Level[0] = 1;
    const i32 entry = sub_Last(1);
    if (entry < 1 || entry > 8) return;
    loop.Depth = entry == 1 ? 8 : 4;
    std::fill(loop.Level + 1, loop.Level + loop.Depth, 1);
    loop.Level[1] = entry;
    if (path) make_Path(path);
}

// ---- Keys

static void manage_Icons_Sub_Menu(u16 code, i32 settings_entry) {
    // A tap on the entry already open goes up one level, for example from Depth 4 to 3, until
    // Depth 2 is reached; another entry opens at Depth 2. The work menu, Level[0] == 1, does not
    // step up but opens its entry afresh.
    const i32 entry = code - KEY_ICON_SUB + 1;
    if (loop.Level[0] > 1 && loop.Depth > 2 && loop.Level[1] == entry) {
        loop.Depth--;
        return;
    }
    loop.Level[1] = entry;
    loop.Depth = 2;
    if (loop.Level[0] == 1 && settings_entry > 0) sub_Last(5) = settings_entry;
}

static bool is_EntryGone(i32 menu, i32 entry) {
    switch (menu) {
    case 2: return entry > ModDefParams.Shown_Nb; // another program may have fewer kinds of parameters
    // Entries 5 and 6 depend on files that may not be there, so the menu does not resume on them.
    case 3: return entry > 4 || (entry == 3 && (!NC_Production_Enabled() || *Sample.Name == 0));
    case 4: return is_Machine_Running() && entry > 1;
    case 5: return entry == 6 && !Package.Batch && !NC_Production_Enabled();
    default: return false;
    }
}

// Resumes the menu's last entry, but a tap on the menu already shown goes to entry 1, and so does
// an entry that is_EntryGone rejects: menu 4 left on entry 3 resumes there when the machine is
// idle, and on 1 while it runs.
static void open_MainMenu(i32 menu) {
    const i32 entry = sub_Last(menu);
    loop.Depth = 2;
    loop.Level[0] = menu;
    loop.Level[1] = loop.Main_Last == menu || is_EntryGone(menu, entry) ? 1 : entry;
}

// Uses up the key it is given: the code becomes KEY_NONE, and only the start key puts a navigation
// code in its place.
void Manage_Icons_Menu(u16* code) {
    const u16 key = *code;
    const bool running = is_Machine_Running();
    *code = KEY_NONE;
    if (!running && Screen.GoRoot) { // a run has just ended: its pages are left first, which closes it
        // A main icon key is kept in Icon_Then until the run's pages have been left; keys from
        // KEY_ICON_MAIN + 6 on are dropped.
        if (key < KEY_ICON_MAIN + 6) loop.Icon_Then = key;
        return;
    }
    if (key >= KEY_ICON_MAIN && key < KEY_ICON_MAIN + 6) {
        const i32 menu = key - KEY_ICON_MAIN + 1;
        if (running && menu == 1)
            Update_MainPath(nullptr);
        else
            open_MainMenu(menu);
    } else if (key >= KEY_ICON_SUB && key < KEY_ICON_START) {
        // The settings that belong to a kind of work: the settings menu opens on them.
        static constexpr i32 SETTINGS[] = {1, 3, 3, 4, 0, 5, 0, 0};
        // During a run, a key of the work row leads back to the running screen, whichever entry it
        // names. SETTINGS is indexed by key - KEY_ICON_SUB and needs a value for each code below
        // KEY_ICON_START: work entry 4 sets settings entry 4, and a 0 leaves the remembered one
        // alone.
        if (running && loop.Level[0] == 1)
            Update_MainPath(nullptr);
        else
            manage_Icons_Sub_Menu(key, SETTINGS[key - KEY_ICON_SUB]);
    } else if (key == KEY_ICON_START && !running) {
        sleep_ms(TOUCH_PAUSE); // before the key turns red: a double tap must not stop the run at once
        if (loop.Depth == 3 && loop.Level[2] > 200) { // a page behind a function key, to load or save
            loop.Depth = 2;
            prev_Prompt();
        }
        // Only work entry 7 asks for a run mode. Values 2 to 4 are passed on, so 3 gives NAV_ENTRY
        // + 3; any other falls back to NAV_ENTRY + 1.
        const i32 choice = loop.Level[1] == 7 ? get_Mode_Run_Std() : 1;
        *code = static_cast<u16>(NAV_ENTRY + (choice >= 2 && choice <= 4 ? choice : 1));
    }
}

// ---- Rows

void Refresh_Icon_Menus() {
    DisplayLock lock(mutex_Display);
    // Hiding and showing again makes a visible button draw itself, and the saved Show keeps hidden
    // ones hidden. i runs through both arrays: with six main buttons, i = 8 is isub[2].
    for (i32 i = 0; i < DFB_Nb_imenu + DFB_Nb_isub; i++) {
        T_Button* button = i < DFB_Nb_imenu ? &imenu[i] : &isub[i - DFB_Nb_imenu];
        const u8 shown = button->Show;
        dfb_button_show(button, 0);
        dfb_button_show(button, shown);
    }
}

static void Check_MDP_Displayed_Type(u8 type) {
    if (type >= 11 || ModDefParams.Nb_Type[type] == 0 || ModDefParams.Shown_Nb >= NB_SUB) return;
    ModDefParams.Shown[ModDefParams.Shown_Nb++] = type;
}

// Types of parameters that have a page; their number.
static i32 list_Shown_Types() {
    if (!ModDefParams.Counted) MDParam_Update_Nb_Types();
    ModDefParams.Shown_Nb = 0;
    // This order is the order of the icons. Type 8 takes the place of 3 when TkDw_Low.With is set,
    // so the two never appear together. There are nine candidates for eight places: if all nine
    // have parameters, type 10 is left out.
    for (const i32 type : {1, 6, 7, TkDw_Low.With ? 8 : 3, 2, 5, 4, 9, 10})
        Check_MDP_Displayed_Type(static_cast<u8>(type));
    return ModDefParams.Shown_Nb;
}

bool has_Pages(i32 menu) {
    const bool loaded = *Sample.Name != 0;
    // The order of the tests matters: list_Shown_Types rewrites ModDefParams.Shown, and runs only
    // for a loaded program with parameters; otherwise the earlier list stays.
    if (menu == 2) return loaded && ModDefParams.Nb != 0 && list_Shown_Types() != 0;
    return menu != 3 || loaded;
}

void Update_Icon_Menu() {
    DisplayLock lock(mutex_Display);
    loop.Main_Last = loop.Level[0];
    if (DFB_Nb_imenu < 6) return; // no icons on a terminal
    for (i32 i = 0; i < DFB_Nb_imenu; i++) dfb_button_set_state(&imenu[i], i + 1 == loop.Main_Last);
    for (const i32 menu : {2, 3}) dfb_button_enable(&imenu[menu - 1], has_Pages(menu));
    dfb_button_enable(&imenu[5], !is_Machine_Running());
}

struct T_SubIcon {
    i32 Text; // 0 = hidden; -1 = shown without a caption
    bool Enabled = true;
};

static std::vector<T_SubIcon> work_Icons(bool special) {
    std::vector<T_SubIcon> icons{
        {BUTTON_KNIT},      {BUTTON_AUTO_START}, {BUTTON_PRESS_ON}, {BUTTON_PRESS_OFF},
        {BUTTON_PANEL_END}, {BUTTON_YARNING},    {BUTTON_CARRIAGE}, {special ? BUTTON_KNIT_OFF : 0}};
    // During a run, or at more than two levels, only the current entry stays enabled: with
    // Level[1] == 3, icon 3 alone.
    if (is_Machine_Running() || loop.Depth > 2)
        for (i32 i = 0; i < NB_SUB; i++) icons[static_cast<size_t>(i)].Enabled = loop.Level[1] == i + 1;
    return icons;
}

static std::vector<T_SubIcon> param_Icons() {
    static constexpr i32 CAPTIONS[11] = {0,
                                         BUTTON_STITCH,
                                         BUTTON_CYCLE,
                                         BUTTON_TORQUE,
                                         BUTTON_RACKING,
                                         BUTTON_MAIN_CYCLE,
                                         BUTTON_SPEED,
                                         BUTTON_TAKE_DOWN,
                                         BUTTON_TORQUE,
                                         BUTTON_LOAD_UP,
                                         BUTTON_OTHERS}; // by parameter type
    // Starts with eight blank, disabled icons and fills them from the left. Three types leave five
    // blank ones in view, where a text of 0 would hide them.
    std::vector<T_SubIcon> icons(NB_SUB, {-1, false});
    const i32 types = list_Shown_Types();
    for (i32 i = 0; i < types; i++) icons[static_cast<size_t>(i)] = {CAPTIONS[ModDefParams.Shown[i]], true};
    return icons;
}

static std::vector<T_SubIcon> production_Icons() {
    return {{BUTTON_PIECE},
            {BUTTON_INFO},
            {BUTTON_ORDER, NC_Production_Enabled() && *Sample.Name != 0},
            {BUTTON_TIME},
            {BUTTON_PICTURE, FileExists("/var/kelvarn/sample.png") != 0},
            {BUTTON_ALARMS, Stats_enable() && ctrl_FilePresence(GetAlarmFilename()) == 1}};
}

static std::vector<T_SubIcon> sub_Icons(i32 menu, bool special) {
    const bool idle = !is_Machine_Running();
    switch (menu) {
    case 1: return work_Icons(special);
    case 2: return param_Icons();
    case 3: return production_Icons();
    case 4:
        return {{BUTTON_CONTROLS}, {BUTTON_TESTS, idle}, {BUTTON_INITIALISE, idle}, {BUTTON_CALIBRATE, idle}};
    case 5:
        return {{BUTTON_KNITTING_SETTINGS}, {BUTTON_DEVICES}, {BUTTON_PRESS_ON},
                {BUTTON_PRESS_OFF},         {BUTTON_YARNING}, {BUTTON_TRANSITION}};
    case 6:
        return {{BUTTON_CONFIGURE}, {BUTTON_STATE},    {BUTTON_FILES},
                {BUTTON_DATE},      {BUTTON_LANGUAGE}, {BUTTON_NETWORK, NC_Enabled() != 0}};
    default: return {};
    }
}

void Update_Sub_Icon_Menu(i32 menu) {
    DisplayLock lock(mutex_Display);
    if (DFB_Nb_isub <= START_STOP) return; // no icons on a terminal
    const auto& theme = Theme.SubIcons;
    const auto& img = theme.Img;
    const bool special = has_Ten_Cams(), running = is_Machine_Running();
    std::vector<T_SubIcon> icons = sub_Icons(menu, special);
    icons.resize(NB_SUB, {0, false});
    for (i32 i = 0; i < NB_SUB; i++) {
        T_Button* button = &isub[i];
        const T_SubIcon& icon = icons[static_cast<size_t>(i)];
        // The work menu has one picture per entry, side by side; in another menu the entries share
        // one, a row further down per menu. For i = 3 the picture is at X + 3 * DX, Y in menu 1,
        // and at X, Y + 3 * DY in menu 4.
        const i32 x = img.X + (menu == 1 ? i * img.DX : 0), y = img.Y + (menu - 1) * img.DY;
        if (menu == 1 && i == 7 && special)
            dfb_button_set_imgpack(button, 1433, 1465, img.W, img.H);
        else
            dfb_button_set_imgpack(button, static_cast<u16>(x), static_cast<u16>(y), img.W, img.H);
        dfb_button_set_text_position(button, static_cast<i16>(menu == 1 ? theme.Text1_X : theme.Text_X),
                                     static_cast<i16>(menu == 1 ? theme.Text1_Y : theme.Text_Y));
        if (icon.Text > 0)
            dfb_button_set_ntext(button, icon.Text);
        else
            dfb_button_set_text(button, "");
        dfb_button_set_state(button, i + 1 == loop.Sub_Selected);
        dfb_button_enable(button, icon.Enabled && icon.Text != 0);
        dfb_button_show(button, icon.Text != 0);
    }
    T_Button* start = &isub[START_STOP];
    if (menu == 1) {
        const bool stop = running || loop.Depth > 2;
        set_button_StartStop(!stop);
        if (!stop) dfb_button_set_text(start, "");
        dfb_button_set_state(start, 0);
    }
    dfb_button_enable(start, 1);
    // Outside the work menu the button appears only during a run, so that the run can be stopped
    // from there.
    dfb_button_show(start, menu == 1 || running);
}

void Update_Icons() {
    DisplayLock lock(mutex_Display);
    // Has to come before Update_Icon_Menu, which overwrites Main_Last. Without the reset, a move
    // from 1-3 to 4-3 would find Sub_Selected already at 3 and keep the row of menu 1.
    if (loop.Level[0] != loop.Main_Last) loop.Sub_Selected = -1;
    Update_Icon_Menu(); // the page just left may have closed the program
    // The stop entry is not written to sub_Last, so the entry that was open before it stays
    // remembered; key_return_Stop builds on this.
    if (loop.Level[1] == STOP_ENTRY) {
        if (DFB_Nb_isub > START_STOP) dfb_button_set_state(&isub[START_STOP], 1);
    } else if (loop.Level[1] != loop.Sub_Selected) {
        loop.Sub_Selected = loop.Level[1];
        Update_Sub_Icon_Menu(loop.Level[0]);
        sub_Last(loop.Level[0]) = loop.Level[1];
    }
}

void Set_Main_Icons_Text() {
    for (i32 i = 0; i < DFB_Nb_imenu; i++) dfb_button_set_ntext(&imenu[i], i + 1);
}

static void init_Icon(T_Button* button, const T_ThemeIcons& theme, i32 i, i32 x, i32 y, bool animate,
                      u16 key) {
    static constexpr T_Rgb BLACK = {};
    dfb_init_button(get_dfb_button_ctx(), button);
    dfb_button_animate(button, animate);
    dfb_button_set_position(button, x, y);
    dfb_button_set_imgpack(button, static_cast<u16>(theme.Img.X + i * theme.Img.DX), theme.Img.Y, theme.Img.W,
                           theme.Img.H);
    dfb_button_set_colors(button, BLACK, theme.Color_Active, theme.Color_Glow, theme.Color_Normal,
                          theme.Color_Disabled);
    dfb_button_glow_effect(button, (theme.Flags & 2) != 0);
    dfb_button_set_key(button, key);
}

void Create_Main_Menu_icons() {
    DisplayLock lock(mutex_Display);
    const T_ThemeIcons& main = Theme.MainIcons;
    my_assert(Theme.MainIcons.Nb == 6);
    DFB_Nb_imenu = main.Nb;
    for (i32 i = 0; i < DFB_Nb_imenu; i++)
        init_Icon(&imenu[i], main, i, main.X, main.Y + i * main.Step, (main.Flags & 1) != 0,
                  static_cast<u16>(KEY_ICON_MAIN + i));
    Set_Main_Icons_Text();

    const T_ThemeSubIcons& sub = Theme.SubIcons;
    DFB_Nb_isub = std::min<i32>(sub.Nb, std::size(isub));
    for (i32 i = 0; i < DFB_Nb_isub; i++)
        init_Icon(&isub[i], sub, i, sub.X + i * sub.Step, sub.Y, (sub.Flags & 2) != 0,
                  static_cast<u16>(KEY_ICON_SUB + i));
    // Needs DFB_Nb_isub and the initialised buttons: with a count of START_STOP or less it returns
    // at once.
    Update_Sub_Icon_Menu(1);

    my_assert(Screen.Functions.Lines == 1);
    my_assert(Screen.Functions.Nb <= 9);
    DFB_Nb_ifn = static_cast<i32>(Screen.Functions.Nb);
    const T_ThemeImg& img = Theme.Functions.Img;
    for (i32 i = 0; i < DFB_Nb_ifn; i++) {
        dfb_init_button(get_dfb_button_ctx(), &ifn[i]);
        dfb_button_set_position(&ifn[i], Screen.Functions.Pos[i].X, Screen.Functions.Pos[i].Y);
        dfb_button_set_imgpack(&ifn[i], static_cast<u16>(img.X + i * img.DX), img.Y, img.W, img.H);
        dfb_button_set_key(&ifn[i], static_cast<u16>(KEY_F1 + i));
    }

    for (i32 i = 0; i < DFB_Nb_imenu; i++) {
        dfb_button_show(&imenu[i], 1);
        dfb_button_enable(&imenu[i], 1);
        dfb_button_set_text_position(&imenu[i], static_cast<i16>(main.Text_X), static_cast<i16>(main.Text_Y));
    }
    for (i32 i = 0; i < DFB_Nb_isub; i++) {
        dfb_button_enable(&isub[i], 1);
        dfb_button_set_text_position(&isub[i], static_cast<i16>(sub.Text1_X), static_cast<i16>(sub.Text1_Y));
    }
}
