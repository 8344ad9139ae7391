// The menus, and the screens that their lines lead to. Line N of the menu "4-1" is the screen "4-1-N".
#include "carriage/BatteryRun.h"
#include "carriage/Calibration.h"
#include "carriage/CarriageConst.h"
#include "carriage/Rack.h"
#include "carriage/TakeDownPull.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "devices/Clean.h"
#include "devices/Greasing.h"
#include "devices/Relay_Z.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/hmi_Manual.h"
#include "devices/knitting/Selections.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/sequences/PressSettings.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/SlaveSoftware.h"
#include "network/Network.h"
#include "records/Fabric.h"
#include "records/KeyCodes.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/HMI_Dispatch.h"
#include "screens/production/LoadFile.h"
#include "screens/service/HMI_Const.h"
#include "screens/service/Service.h"
#include <cstdlib>
#include <cstring>
#include <vector>

// A line without a screen leads to another menu; an empty one keeps its number free.
struct T_Line {
    i32 Text = 0; // menu text
    u16 (*Run)(u8* restart) = nullptr;
    bool Shown = true;
    u32 Picture = 0;
};
using T_Lines = std::vector<T_Line>;

// For pages that move the needle bed or yarn guides. A panel saved at a power failure needs them where they are: the
// operator gives it up, or the page is not opened.
template <u16 (*Page)()> static u16 run_Moving(u8*) {
    if (hmi_manage_Saved_Panel(RUN_NONE)) return Page();
    cat_Prompt(163);
    return KEY_ESC;
}

static bool has_TrapMotors() { return is_YT_Mot_R() || is_YT_Mot_L(); }
static bool has_LoadUpMotors() { return LoadUp.With_Motor && LoadUp.Enable; }

static u16 init_Feeders(u8*) { return YF_All.With ? hmi_Init_YarnFeeder_All() : hmi_Init_Brushes_All(); }

static u16 configure_Comb(u8* restart) {
    const u16 code = ctrl_Conf_Comb(restart);
    if (Comb.With) init_Variables_PressOnWithComb(); // its type may have changed
    return code;
}

static T_Lines controls() {
    const bool works = is_Machine_Running();
    return {{66, run<hmi_Control_YarnGuides>, !YG_All.With_Motor},
            {73, run<hmi_Control_SystCams_General>, true, 40},
            {85, run<hmi_Control_YarnPick>, YarnPick.Enable != 0, 41},
            {110, run<hmi_Control_LoadUp_Mot>, has_LoadUpMotors(), 45},
            {},
            {},
            {117, run<hmi_Control_TkDw_Up>, true, 42},
            {151, run<hmi_Control_TkDw_Low>, TkDw_Low.With != 0},
            {27, run<hmi_Control_Carriage>, true, 43},
            {162, run<hmi_Control_IntarsiaBlow>, true, 44},
            {178, run<hmi_Control_Relay_Z>, is_Relay_Z_active() && !works, 47},
            {167, run<hmi_Control_Sinker>, is_Sinker_active() != 0, 46},
            {},
            {192, run<hmi_Control_YarnTrap_Mot>, !works && has_TrapMotors(), 48}};
}

static T_Lines tests() {
    return {{21, run<hmi_Test_Sel>, true, 58},
            {46, run<hmi_Test_IN>, true, 6},
            {187, run<hmi_ctrl_Sensor_SelCnt>, can_Boards_Count(), 60},
            {18, nullptr, true, 59},
            {},
            {194, run<hmi_Test_LFA>, LFA_allowed() != 0, 57}};
}

static T_Lines motors() {
    return {{22, run_Moving<hmi_Test_Mot_Racking>},
            {23, run<hmi_Test_Mot_Stitch>},
            {85, run<hmi_Test_Mot_YarnPick>, YarnPick.Enable != 0},
            {117, run<hmi_Test_Mot_TkDw_Up>},
            {89, run<hmi_Test_Mot_Comb>, Comb.With && component_exists(COMB_MOT_H1)},
            {66, run<hmi_Test_Mot_YarnGuides>, YG_All.With_Motor != 0},
            {151, run<hmi_Test_Mot_TkDw_Low>, TkDw_Low.With && component_exists(TKDW_LOW_MOT)},
            {110, run<hmi_Test_Mot_LoadUp>, has_LoadUpMotors()},
            {192, run<hmi_Test_Mot_YarnTrap>, has_TrapMotors()}};
}

static T_Lines inits() {
    return {{73, run<hmi_Init_SystCams_All>},
            {23, run<hmi_Init_Stitch_All>},
            {},
            {YF_All.With ? 182 : 25, init_Feeders, YF_All.With || brushes_active()},
            {66, run_Moving<hmi_Init_YarnGuides_All>},
            {27, run<hmi_Init_Carriage>},
            {22, run_Moving<hmi_Init_Rack>},
            {89, run<hmi_Init_Comb>, Comb.Enable != 0},
            {85, run<hmi_Init_YarnPick_All>, component_exists(YPICK_MOT_R_H1) != 0},
            {78, run<hmi_Init_ActCnt>},
            {110, run<hmi_Init_LoadUp_All>},
            {167, run<hmi_Init_Sinker_All>, is_Sinker_with() != 0},
            {181, run<hmi_Greasing>},
            {192, run<hmi_Init_YT_MOT>, has_TrapMotors()}};
}

static T_Lines calibrations() {
    return {{78, run<hmi_Calibrate_SelCnt>, true, 58},
            {118, run<hmi_Calibrate_CarResolver>, true, 59},
            {},
            {148, run_Moving<hmi_Calibrate_Racking>, true, 60},
            {182, run<hmi_Calibrate_YarnFeeder>, YF_All.Nb > 0 && YF_All.Type == 2, 56},
            {66, run_Moving<hmi_Calibrate_YarnGuides>, YG_All.Auto_Adjust != 0, 49}};
}

static T_Lines constants() {
    return {{112, run<ctrl_Const_Machine>},
            {115, run<ctrl_Const_NeedleBed>},
            {27, run<ctrl_Const_Carriage>},
            {},
            {176, run<ctrl_Const_Stitch_Corrections>},
            {66},
            {110, run<ctrl_Const_LoadUp>},
            {89, run<ctrl_Const_Comb>, Comb.With != 0},
            {174, run<ctrl_Const_YarnTraps>, YarnTrap.With_OnBed || component_exists(YPICK_MOT_R_H1)},
            {22, run<ctrl_Const_Racking>},
            {117, run<ctrl_Const_TkDw_Up>},
            {21, run<ctrl_Const_Selectors>},
            {55, run<ctrl_Const_Shock>},
            {175, run<ctrl_Const_Clean>},
            {147, run<ctrl_Const_AirCheck>},
            {151, run<ctrl_Const_TkDw_Low>, TkDw_Low.With != 0},
            {122, run<ctrl_Const_Production>, NC_Enabled() != 0},
            {166, run<ctrl_Const_Display>}};
}

static T_Lines guide_Constants() {
    const bool motors = YG_All.With_Motor, weaving = is_Machine_With_Weaving_YG();
    return {{133, run<ctrl_Const_YarnGuides_General>},
            {134, run<ctrl_Const_YarnGuides_Anticipations>, !motors},
            {136, run<ctrl_Const_YarnGuides_Offsets>},
            {146, run<ctrl_Const_YarnGuides_Type>},
            {182, nullptr, YF_All.With != 0},
            {161, run<ctrl_Const_YarnGuides_Mot_OffsetsYarnFeeding>, motors && weaving},
            {165, run<ctrl_Const_YarnGuides_Mot_OffsetsPlating>, motors && is_Sample_With_Plating_YG()},
            {183, run<ctrl_Const_YarnGuides_Mot_OffsetsWeawed>, motors && is_Sample_Weave_YG() && !weaving}};
}

static T_Lines feeder_Constants() {
    return {{185, run<ctrl_Const_YarnFeeder_Coupling>},
            {186, run<ctrl_Const_YarnFeeder_Tension>},
            {143, run<ctrl_Const_YarnFeeder_Offset>}};
}

static T_Lines configurations() {
    return {{112, run<ctrl_Conf_Machine>},   {115, run<ctrl_Conf_NeedleBed>},
            {27, run<ctrl_Conf_Carriage>},   {74, run<ctrl_Conf_System>},
            {23, run<ctrl_Conf_Stitch>},     {66, run<ctrl_Conf_YarnGuides>},
            {110, run<ctrl_Conf_LoadUp>},    {89, configure_Comb},
            {174, run<ctrl_Conf_YarnTraps>}, {22, run<ctrl_Conf_Racking>},
            {117, run<ctrl_Conf_TkDw_Up>},   {21, run<ctrl_Conf_Selectors>},
            {125, run<ctrl_Conf_Security>},  {142, run<ctrl_Conf_Buzzer>},
            {151, run<ctrl_Conf_TkDw_Low>},  {184, run<hmi_Conf_Battery>},
            {152, run<hmi_Conf_Components>}, {}};
}

static T_Lines states() {
    return {{105, run<hmi_Service_MasterState>, true, 10},
            {106, run<hmi_Service_SlavesState>, true, 6},
            {127, run<hmi_Service_CarriageStatistics>, true, 7}};
}

static T_Lines files() {
    return {{132, run<ctrl_FileManage_Pref>, true, 13}, {131, run<ctrl_Clear_AllDEZ>, true, 11}};
}

static T_Lines network() {
    return {{112, run<hmi_Admin_Master>, true, 1},
            {114, run<hmi_Admin_Server>, true, 3},
            {29, run<hmi_Admin_InitNet>, true, 11},
            {104, run<hmi_Net_Status>, true, 12},
            {191, run<hmi_Net_Auto>, true, 16}};
}

// What needs configured boards: nothing, the menu itself, or only its lines.
enum T_Boards : u8 { NO_BOARDS, BOARDS_FIRST, BOARDS_FOR_LINES };
static struct {
    const char* Path;
    T_MenuLook Look;
    T_Lines (*Lines)();
    T_Boards Needs = NO_BOARDS;
    u16 Key = 0; // a function key, if any
    i32 Function = 0;
    i32 Choice = 0; // line of the cursor, kept between two visits
} MENUS[] = {
    {"4-1", {1, 2, 155, 65, 45, 15, {75, 0}}, controls, BOARDS_FOR_LINES},
    {"4-2", {1, 1, 400, 60, 25, 15, {37, 0}}, tests, BOARDS_FIRST},
    {"4-2-4", {1, 2, 220, 65, 45, 15, {37, 18}}, motors},
    {"4-3", {1, 3, 180, 60, 20, 15, {29, 0}}, inits, BOARDS_FIRST},
    {"4-4", {1, 1, 400, 60, 25, 15, {30, 0}}, calibrations, BOARDS_FIRST},
    {"5-2", {1, 3, 190, 49, 12, 12, {36, 0}}, constants},
    {"5-2-6", {1, 2, 200, 65, 15, 15, {36, 66}}, guide_Constants},
    {"5-2-6-5", {1, 1, 200, 65, 15, 15, {36, 182}}, feeder_Constants},
    {"6-1", {1, 3, 190, 45, 12, 12, {43, 0}}, configurations, NO_BOARDS, KEY_F3, 3},
    {"6-2", {0, 1, 335, 65, 30, 15, {104, 0}}, states},
    {"6-3", {0, 1, 335, 65, 30, 15, {130, 0}}, files},
    {"6-6", {0, 1, 335, 61, 12, 12, {81, 0}}, network},
};

u16 run_MenuPath(const char* path, u8* restart) {
    const char* number = std::strrchr(path, '-');
    const std::string parent(path, number ? number : path);
    for (auto& menu : MENUS) {
        if (std::strcmp(menu.Path, path) == 0) {
            cat_Prompt(static_cast<i32>(menu.Look.Titles[menu.Look.Titles[1] != 0]));
            if (menu.Needs == BOARDS_FIRST && NoComponents()) return KEY_ESC;
            std::vector<T_MenuEntry> entries;
            for (const T_Line& line : menu.Lines()) entries.push_back({line.Text, line.Shown, line.Picture});
            return run_Menu(menu.Look, &menu.Choice, entries, menu.Key, menu.Function);
        }
        if (parent != menu.Path) continue;
        const T_Lines lines = menu.Lines();
        const size_t line = static_cast<size_t>(std::atoi(number + 1)) - 1;
        if (line >= lines.size() || !lines[line].Run) continue;
        return menu.Needs == BOARDS_FOR_LINES && NoComponents() ? u16{KEY_ESC} : lines[line].Run(restart);
    }
    return NAV_NO_SCREEN;
}
