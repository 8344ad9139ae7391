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
#include "devices/yarn/Brushes.h"
#include "devices/yarn/IntarsiaBlow.h"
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
    // With null here, run_MenuPath passes over the line and goes on to the menu that has this path
    // as its own.
    u16 (*Run)(u8* restart) = nullptr;
    // A hidden line still counts, so the numbers of the lines after it, and with them their paths,
    // stay the same on every machine.
    bool Shown = true;
    u32 Picture = 0;
};
using T_Lines = std::vector<T_Line>;

// For pages that move the needle bed or yarn guides. A panel saved at a power failure needs them where they are: the
// operator gives it up, or the page is not opened.
template <u16 (*Page)()> static u16 run_Moving(u8*) {
    // The page is a template argument, so the wrapper has the plain signature that the tables
    // need. If the page stays closed, it adds no prompt, and the call below supplies the one that
    // KEY_ESC takes away.
    if (hmi_manage_Saved_Panel(RUN_NONE)) return Page();
    cat_Prompt(MENU_PROGRAM);
    return KEY_ESC;
}

static bool has_TrapMotors() { return is_YT_Mot_R() || is_YT_Mot_L(); }
static bool has_LoadUpMotors() { return LoadUp.With_Motor && LoadUp.Enable; }

// Tests the same flag as the text of this line in inits(); the two must agree, or the line would
// name one device and initialise the other.
static u16 init_Feeders(u8*) { return YF_All.With ? hmi_Init_YarnFeeder_All() : hmi_Init_Brushes_All(); }

static u16 configure_Comb(u8* restart) {
    // The code is held back so that the comb variables are set up after the page, whatever way the
    // operator left it. Comb.With is read afterwards because the page may change it.
    const u16 code = ctrl_Conf_Comb(restart);
    if (Comb.With) init_Variables_PressOnWithComb(); // its type may have changed
    return code;
}

// Lists are built anew at each call, so their conditions follow the present state: relays and trap
// motors disappear while the machine runs. The empty entries keep the upper take-down at "4-1-7"
// and the trap motors at "4-1-14". The guide page is for solenoid guides; motorised ones have
// theirs under "4-2-4".
static T_Lines controls() {
    const bool works = is_Machine_Running();
    return {{MENU_YARN_GUIDE, run<hmi_Control_YarnGuides>, !YG_All.With_Motor},
            {MENU_STITCH_CAMS, run<hmi_Control_SystCams_General>, true, ICON_CAMS},
            {MENU_YARN_PICKERS, run<hmi_Control_YarnPick>, YarnPick.Enable != 0, ICON_PICKERS},
            {MENU_LOAD_UP, run<hmi_Control_LoadUp_Mot>, has_LoadUpMotors(), ICON_LOAD_UP},
            {},
            {},
            {MENU_UPPER_TAKE_DOWN, run<hmi_Control_TkDw_Up>, true, ICON_TAKE_DOWN},
            {MENU_LOWER_TAKE_DOWN, run<hmi_Control_TkDw_Low>, TkDw_Low.With != 0},
            {MENU_CARRIAGE, run<hmi_Control_Carriage>, true, ICON_CARRIAGE},
            {MENU_INTARSIA_BLOW, run<hmi_Control_IntarsiaBlow>, true, ICON_BLOW},
            {MENU_Z_RELAYS, run<hmi_Control_Relay_Z>, is_Relay_Z_active() && !works, ICON_RELAYS},
            {MENU_SINKERS, run<hmi_Control_Sinker>, is_Sinker_active() != 0, ICON_SINKERS},
            {},
            {MENU_TRAP_MOTORS, run<hmi_Control_YarnTrap_Mot>, !works && has_TrapMotors(), ICON_TRAPS}};
}

static T_Lines tests() {
    return {{MENU_SELECTORS, run<hmi_Test_Sel>, true, ICON_SELECTORS},
            {MENU_INPUTS, run<hmi_Test_IN>, true, ICON_BOARDS},
            {MENU_NEEDLE_SENSORS, run<hmi_ctrl_Sensor_SelCnt>, can_Boards_Count(), ICON_SENSOR},
            {MENU_MOTORS, nullptr, true, ICON_MOTOR},
            {},
            {MENU_YARN_LENGTH, run<hmi_Test_LFA>, LFA_allowed() != 0, ICON_YARN_LENGTH}};
}

// Racking and guide motors go through run_Moving, as their tests shift what a saved panel relies
// on. The comb and the lower take-down need both their setting and their motor component.
static T_Lines motors() {
    return {
        {MENU_RACKING, run_Moving<hmi_Test_Mot_Racking>},
        {MENU_STITCH, run<hmi_Test_Mot_Stitch>},
        {MENU_YARN_PICKERS, run<hmi_Test_Mot_YarnPick>, YarnPick.Enable != 0},
        {MENU_UPPER_TAKE_DOWN, run<hmi_Test_Mot_TkDw_Up>},
        {MENU_COMB, run<hmi_Test_Mot_Comb>, Comb.With && component_exists(COMB_MOT_H1)},
        {MENU_YARN_GUIDE, run_Moving<hmi_Test_Mot_YarnGuides>, YG_All.With_Motor != 0},
        {MENU_LOWER_TAKE_DOWN, run<hmi_Test_Mot_TkDw_Low>, TkDw_Low.With && component_exists(TKDW_LOW_MOT)},
        {MENU_LOAD_UP, run<hmi_Test_Mot_LoadUp>, has_LoadUpMotors()},
        {MENU_TRAP_MOTORS, run<hmi_Test_Mot_YarnTrap>, has_TrapMotors()}};
}

static T_Lines inits() {
    return {{MENU_STITCH_CAMS, run<hmi_Init_SystCams_All>},
            {MENU_STITCH, run<hmi_Init_Stitch_All>},
            {},
            {YF_All.With ? MENU_YARN_FEEDERS : MENU_BRUSHES, init_Feeders, YF_All.With || brushes_active()},
            {MENU_YARN_GUIDE, run_Moving<hmi_Init_YarnGuides_All>},
            {MENU_CARRIAGE, run<hmi_Init_Carriage>},
            {MENU_RACKING, run_Moving<hmi_Init_Rack>},
            {MENU_COMB, run<hmi_Init_Comb>, Comb.Enable != 0},
            {MENU_YARN_PICKERS, run<hmi_Init_YarnPick_All>, component_exists(YPICK_MOT_R_H1) != 0},
            {MENU_COUNTERS, run<hmi_Init_ActCnt>},
            {MENU_LOAD_UP, run<hmi_Init_LoadUp_All>},
            {MENU_SINKERS, run<hmi_Init_Sinker_All>, is_Sinker_with() != 0},
            {MENU_GREASING, run<hmi_Greasing>},
            {MENU_TRAP_MOTORS, run<hmi_Init_YT_MOT>, has_TrapMotors()}};
}

// Feeder calibration is offered with at least one feeder and type 2, guide calibration when
// Auto_Adjust is set. The latter moves guides and the racking check moves the bed, hence
// run_Moving for both.
static T_Lines calibrations() {
    return {
        {MENU_COUNTERS, run<hmi_Calibrate_SelCnt>, true, ICON_SELECTORS},
        {MENU_MOTOR_PHASING, run<hmi_Calibrate_CarResolver>, true, ICON_MOTOR},
        {},
        {MENU_RACKING_CHECK, run_Moving<hmi_Calibrate_Racking>, true, ICON_SENSOR},
        {MENU_YARN_FEEDERS, run<hmi_Calibrate_YarnFeeder>, YF_All.Nb > 0 && YF_All.Type == 2, ICON_FEEDER},
        {MENU_YARN_GUIDE, run_Moving<hmi_Calibrate_YarnGuides>, YG_All.Auto_Adjust != 0, ICON_GUIDE_ADJUST}};
}

static T_Lines constants() {
    return {{MENU_MACHINE, run<ctrl_Const_Machine>},
            {MENU_NEEDLE_BED, run<ctrl_Const_NeedleBed>},
            {MENU_CARRIAGE, run<ctrl_Const_Carriage>},
            {},
            {MENU_STITCH_CORRECTIONS, run<ctrl_Const_Stitch_Corrections>},
            {MENU_YARN_GUIDE},
            {MENU_LOAD_UP, run<ctrl_Const_LoadUp>},
            {MENU_COMB, run<ctrl_Const_Comb>, Comb.With != 0},
            {MENU_YARN_TRAP_SETTINGS, run<ctrl_Const_YarnTraps>,
             YarnTrap.With_OnBed || component_exists(YPICK_MOT_R_H1)},
            {MENU_RACKING, run<ctrl_Const_Racking>},
            {MENU_UPPER_TAKE_DOWN, run<ctrl_Const_TkDw_Up>},
            {MENU_SELECTORS, run<ctrl_Const_Selectors>},
            {MENU_SHOCK_SENSOR, run<ctrl_Const_Shock>},
            {MENU_CLEANING_SETTINGS, run<ctrl_Const_Clean>},
            {MENU_AIR_PRESSURE, run<ctrl_Const_AirCheck>},
            {MENU_LOWER_TAKE_DOWN, run<ctrl_Const_TkDw_Low>, TkDw_Low.With != 0},
            {MENU_PRODUCTION, run<ctrl_Const_Production>, NC_Enabled() != 0},
            {MENU_DISPLAY, run<ctrl_Const_Display>}};
}

// Anticipations concern the outputs of solenoid guides, so they vanish with motorised guides. The
// offsets page stays for both kinds, but with motors it first asks about a saved panel. Weaving
// offsets and weave knitting exclude each other, since one needs weaving guides and the other
// their absence.
static T_Lines guide_Constants() {
    const bool motors = YG_All.With_Motor, weaving = is_Machine_With_Weaving_YG();
    return {{MENU_GENERAL, run<ctrl_Const_YarnGuides_General>},
            {MENU_ANTICIPATIONS, run<ctrl_Const_YarnGuides_Anticipations>, !motors},
            {MENU_OFFSETS,
             motors ? run_Moving<ctrl_Const_YarnGuides_Offsets> : run<ctrl_Const_YarnGuides_Offsets>},
            {MENU_TYPES, run<ctrl_Const_YarnGuides_Type>},
            {MENU_YARN_FEEDERS, nullptr, YF_All.With != 0},
            {MENU_WEAVING_OFFSETS, run<ctrl_Const_YarnGuides_Mot_OffsetsYarnFeeding>, motors && weaving},
            {MENU_PLATING_OFFSETS, run<ctrl_Const_YarnGuides_Mot_OffsetsPlating>,
             motors && is_Sample_With_Plating_YG()},
            {MENU_WEAVE_KNITTING, run<ctrl_Const_YarnGuides_Mot_OffsetsWeawed>,
             motors && is_Sample_Weave_YG() && !weaving}};
}

// Reached as "5-2-6-5" through the feeder line of guide_Constants, which is shown when the machine
// has feeders.
static T_Lines feeder_Constants() {
    return {{MENU_GUIDE_COUPLING, run<ctrl_Const_YarnFeeder_Coupling>},
            {MENU_TENSIONS, run<ctrl_Const_YarnFeeder_Tension>},
            {MENU_TENSION_OFFSETS, run<ctrl_Const_YarnFeeder_Offset>}};
}

// Pages that take the restart flag receive it through run<>; the loop acts on it once the operator
// has left menus 5 and 6 and the machine stands. The comb goes through configure_Comb because
// other variables depend on its settings.
static T_Lines configurations() {
    return {{MENU_MACHINE, run<ctrl_Conf_Machine>},
            {MENU_NEEDLE_BED, run<ctrl_Conf_NeedleBed>},
            {MENU_CARRIAGE, run<ctrl_Conf_Carriage>},
            {MENU_SYSTEM, run<ctrl_Conf_System>},
            {MENU_STITCH, run<ctrl_Conf_Stitch>},
            {MENU_YARN_GUIDE, run<ctrl_Conf_YarnGuides>},
            {MENU_LOAD_UP, run<ctrl_Conf_LoadUp>},
            {MENU_COMB, configure_Comb},
            {MENU_YARN_TRAP_SETTINGS, run<ctrl_Conf_YarnTraps>},
            {MENU_RACKING, run<ctrl_Conf_Racking>},
            {MENU_UPPER_TAKE_DOWN, run<ctrl_Conf_TkDw_Up>},
            {MENU_SELECTORS, run<ctrl_Conf_Selectors>},
            {MENU_SECURITY, run<ctrl_Conf_Security>},
            {MENU_BUZZER, run<ctrl_Conf_Buzzer>},
            {MENU_LOWER_TAKE_DOWN, run<ctrl_Conf_TkDw_Low>},
            {MENU_BATTERY, run<hmi_Conf_Battery>},
            {MENU_COMPONENTS, run<hmi_Conf_Components>},
            {}};
}

static T_Lines states() {
    return {{MENU_MASTER_ELECTRONICS, run<hmi_Service_MasterState>, true, ICON_PROCESSOR},
            {MENU_SLAVE_BOARDS, run<hmi_Service_SlavesState>, true, ICON_BOARDS},
            {MENU_CARRIAGE_STATISTICS, run<hmi_Service_CarriageStatistics>, true, ICON_STATISTICS}};
}

static T_Lines files() {
    return {{MENU_PREFERENCES, run<ctrl_FileManage_Pref>, true, ICON_SETTINGS},
            {MENU_DELETE_PROGRAMS, run<ctrl_Clear_AllDEZ>, true, ICON_TRASH}};
}

static T_Lines network() {
    return {{MENU_MACHINE, run<hmi_Admin_Master>, true, ICON_STORAGE},
            {MENU_SERVER, run<hmi_Admin_Server>, true, ICON_SERVER},
            {MENU_INITIALISATION, run<hmi_Admin_InitNet>, true, ICON_TRASH},
            {MENU_STATE, run<hmi_Net_Status>, true, ICON_NETWORK},
            {MENU_NETWORK_SET_UP, run<hmi_Net_Auto>, true, ICON_NETWORK_SETUP}};
}

// What needs configured boards: nothing, the menu itself, or only its lines.
enum T_Boards : u8 { NO_BOARDS, BOARDS_FIRST, BOARDS_FOR_LINES };
// Not constant, because Choice changes at run time. Paths are compared whole, so the order of the
// entries does not matter, and a submenu such as "4-2-4" needs its own entry beside its parent.
static struct {
    const char* Path;
    T_MenuLook Look;
    // A function instead of a list, so that texts and visibility are worked out at each visit and
    // not once at the program start.
    T_Lines (*Lines)();
    // BOARDS_FIRST is tested when the menu opens and not again for its lines; BOARDS_FOR_LINES
    // lets the menu open and is tested when a line is run.
    T_Boards Needs = NO_BOARDS;
    // The screen behind the key is no line of the menu: F3 of "6-1" leads to "6-1-214", which the
    // SCREENS table holds.
    u16 Key = 0; // a function key, if any
    i32 Function = 0;
    i32 Choice = 0; // line of the cursor, kept between two visits
} MENUS[] = {
    {"4-1", {1, 2, 155, 65, 45, 15, {MENU_CONTROLS, 0}}, controls, BOARDS_FOR_LINES},
    {"4-2", {1, 1, 400, 60, 25, 15, {MENU_TESTS, 0}}, tests, BOARDS_FIRST},
    {"4-2-4", {1, 2, 220, 65, 45, 15, {MENU_TESTS, MENU_MOTORS}}, motors},
    {"4-3", {1, 3, 180, 60, 20, 15, {MENU_INITIALISATION, 0}}, inits, BOARDS_FIRST},
    {"4-4", {1, 1, 400, 60, 25, 15, {MENU_CALIBRATION, 0}}, calibrations, BOARDS_FIRST},
    {"5-2", {1, 3, 190, 49, 12, 12, {MENU_DEVICE_SETTINGS, 0}}, constants},
    {"5-2-6", {1, 2, 200, 65, 15, 15, {MENU_DEVICE_SETTINGS, MENU_YARN_GUIDE}}, guide_Constants},
    {"5-2-6-5", {1, 1, 200, 65, 15, 15, {MENU_DEVICE_SETTINGS, MENU_YARN_FEEDERS}}, feeder_Constants},
    {"6-1", {1, 3, 190, 45, 12, 12, {MENU_CONFIGURATION, 0}}, configurations, NO_BOARDS, KEY_F3, FN_SAVE},
    {"6-2", {0, 1, 335, 65, 30, 15, {MENU_STATE, 0}}, states},
    {"6-3", {0, 1, 335, 65, 30, 15, {MENU_FILE_MANAGEMENT, 0}}, files},
    {"6-6", {0, 1, 335, 61, 12, 12, {MENU_NETWORK, 0}}, network},
};

u16 run_MenuPath(const char* path, u8* restart) {
    const char* number = std::strrchr(path, '-');
    // "4-1-7" gives the parent "4-1". Without a dash both ends are the same pointer and the parent
    // is empty; it then equals no menu path, so number is not used while it is null.
    const std::string parent(path, number ? number : path);
    for (auto& menu : MENUS) {
        if (std::strcmp(menu.Path, path) == 0) {
            // The comparison serves as the index: the second title is taken if there is one, so
            // "4-2-4" adds MENU_MOTORS and "4-2" adds MENU_TESTS. It comes before the test of the
            // boards because KEY_ESC removes a prompt.
            cat_Prompt(static_cast<i32>(menu.Look.Titles[menu.Look.Titles[1] != 0]));
            if (menu.Needs == BOARDS_FIRST && NoComponents()) return KEY_ESC;
            std::vector<T_MenuEntry> entries;
            // Hidden and empty lines are passed on as well, so that the position in the list
            // remains the line number used in the path.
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
