#include "screens/HMI_Icons.h"
#include "Files.h"
#include "Log.h"
#include "gui/DFB_Buttons.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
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
constexpr i32 START_STOP = 8; // index in `isub`
constexpr i32 STOP_ENTRY = 9; // paths "2-9" to "5-9"
constexpr i32 NB_SUB = 8;     // entries of a main menu

// ---- Knitting context

i32 find_Current_Knitting_Context() { return work_Mode(sub_Last(1)); }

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

void manage_Icons_Sub_Menu(u16 code, i32 settings_entry) {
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
    case 3: return entry > 4 || (entry == 3 && (!NC_Production_Enabled() || *Sample.Name == 0));
    case 4: return is_Machine_Running() && entry > 1;
    case 5: return entry == 6 && !Package.Batch && !NC_Production_Enabled();
    default: return false;
    }
}

static void open_MainMenu(i32 menu) {
    const i32 entry = sub_Last(menu);
    loop.Depth = 2;
    loop.Level[0] = menu;
    loop.Level[1] = loop.Main_Last == menu || is_EntryGone(menu, entry) ? 1 : entry;
}

void Manage_Icons_Menu(u16* code) {
    const u16 key = *code;
    const bool running = is_Machine_Running();
    *code = KEY_NONE;
    if (key >= KEY_ICON_MAIN && key < KEY_ICON_MAIN + 6) {
        const i32 menu = key - KEY_ICON_MAIN + 1;
        if (running && menu == 1)
            Update_MainPath(nullptr);
        else
            open_MainMenu(menu);
    } else if (key >= KEY_ICON_SUB && key < KEY_ICON_START) {
        // The settings that belong to a kind of work: the settings menu opens on them.
        static constexpr i32 SETTINGS[] = {1, 3, 3, 4, 0, 5, 0, 0};
        if (running && loop.Level[0] == 1)
            Update_MainPath(nullptr);
        else
            manage_Icons_Sub_Menu(key, SETTINGS[key - KEY_ICON_SUB]);
    } else if (key == KEY_ICON_START && !running && !Screen.GoRoot) {
        const i32 choice = loop.Level[1] == 7 ? get_Mode_Run_Std() : 1;
        *code = static_cast<u16>(NAV_ENTRY + (choice >= 2 && choice <= 4 ? choice : 1));
    }
}

// ---- Rows

void Refresh_Icon_Menus() {
    DisplayLock lock(mutex_Display);
    for (i32 i = 0; i < DFB_Nb_imenu + DFB_Nb_isub; i++) {
        T_Button* button = i < DFB_Nb_imenu ? &imenu[i] : &isub[i - DFB_Nb_imenu];
        const u8 shown = button->Show;
        dfb_button_show(button, 0);
        dfb_button_show(button, shown);
    }
}

void Update_Icon_Menu() {
    DisplayLock lock(mutex_Display);
    for (i32 i = 0; i < DFB_Nb_imenu; i++) dfb_button_set_state(&imenu[i], 0);
    loop.Main_Last = loop.Level[0];
    if (DFB_Nb_imenu < 6) return; // no icons on a terminal
    if (loop.Main_Last >= 1 && loop.Main_Last <= DFB_Nb_imenu)
        dfb_button_set_state(&imenu[loop.Main_Last - 1], 1);
    const u8 loaded = *Sample.Name != 0;
    dfb_button_enable(&imenu[1], loaded && ModDefParams.Nb != 0);
    dfb_button_enable(&imenu[2], loaded);
    dfb_button_enable(&imenu[5], !is_Machine_Running());
}

void set_button_StartStop(u8 start) {
    DisplayLock lock(mutex_Display);
    dfb_button_set_imgpack(&isub[START_STOP], start == 1 ? 606 : 688, 15, Theme.SubIcons.Img.W,
                           Theme.SubIcons.Img.H);
}

void Check_MDP_Displayed_Type(u8 type) {
    if (type >= 11 || ModDefParams.Nb_Type[type] == 0 || ModDefParams.Shown_Nb >= NB_SUB) return;
    ModDefParams.Shown[ModDefParams.Shown_Nb++] = type;
}

struct T_SubIcon {
    i32 Text; // 0 = hidden; -1 = shown without a caption
    bool Enabled = true;
};

static std::vector<T_SubIcon> work_Icons(bool special) {
    std::vector<T_SubIcon> icons{{7}, {43}, {9}, {10}, {35}, {11}, {12}, {special ? 55 : 0}};
    if (is_Machine_Running() || loop.Depth > 2)
        for (i32 i = 0; i < NB_SUB; i++) icons[static_cast<size_t>(i)].Enabled = loop.Level[1] == i + 1;
    return icons;
}

static std::vector<T_SubIcon> param_Icons() {
    static constexpr i32 CAPTIONS[11] = {0, 34, 39, 38, 40, 33, 36, 37, 38, 41, 52}; // by parameter type
    if (!ModDefParams.Counted) MDParam_Update_Nb_Types();
    ModDefParams.Shown_Nb = 0;
    for (const i32 type : {1, 6, 7, TkDw_Low.With ? 8 : 3, 2, 5, 4, 9, 10})
        Check_MDP_Displayed_Type(static_cast<u8>(type));
    std::vector<T_SubIcon> icons(NB_SUB, {-1, false});
    for (i32 i = 0; i < std::min<i32>(ModDefParams.Shown_Nb, NB_SUB); i++)
        icons[static_cast<size_t>(i)] = {CAPTIONS[ModDefParams.Shown[i]], true};
    return icons;
}

static std::vector<T_SubIcon> production_Icons() {
    return {{17},
            {26},
            {27, NC_Production_Enabled() && *Sample.Name != 0},
            {47},
            {49, FileExists("/var/kelvarn/sample.png") != 0},
            {54, Stats_enable() && ctrl_FilePresence(GetAlarmFilename()) == 1}};
}

static std::vector<T_SubIcon> sub_Icons(i32 menu, bool special) {
    const bool idle = !is_Machine_Running();
    switch (menu) {
    case 1: return work_Icons(special);
    case 2: return param_Icons();
    case 3: return production_Icons();
    case 4: return {{18}, {15, idle}, {23, idle}, {22, idle}};
    case 5: return {{21}, {14}, {9}, {10}, {11}, {8}};
    case 6: return {{29}, {20}, {30}, {16}, {24}, {19}};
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
    dfb_button_show(start, menu == 1 || running);
}

void Update_Icons() {
    DisplayLock lock(mutex_Display);
    if (loop.Level[0] != loop.Main_Last) {
        Update_Icon_Menu();
        loop.Sub_Selected = -1;
    }
    if (loop.Level[1] == STOP_ENTRY) {
        if (DFB_Nb_isub > START_STOP) dfb_button_set_state(&isub[START_STOP], 1);
    } else if (loop.Level[1] != loop.Sub_Selected) {
        loop.Sub_Selected = loop.Level[1];
        Update_Sub_Icon_Menu(loop.Level[0]);
        sub_Last(loop.Level[0]) = loop.Level[1];
    }
}
