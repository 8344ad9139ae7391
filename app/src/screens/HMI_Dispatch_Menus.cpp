// The fixed menus: a table of entries each (hmi/HMI_Pages.h).
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Relay_Z.h"
#include "devices/knitting/Sinker.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnTraps.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_v0.h"
#include "hmi/Prompt.h"
#include "hmi/SlaveSoftware.h"
#include "network/Network.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/HMI_Dispatch.h"
#include "screens/service/Service.h"

static bool has_TrapMotors() { return is_YT_Mot_R() || is_YT_Mot_L(); }
static bool has_LoadUpMotors() { return LoadUp.With_Motor && LoadUp.Enable; }

u16 hmi_Controls() {
    static i32 Choice;
    cat_Prompt(75);
    return run_Menu({1, 2, 155, 65, 45, 15, {75, 0}}, &Choice,
                    {{66, !YG_All.With_Motor},
                     {73, true, 40},
                     {85, YarnPick.Enable != 0, 41},
                     {110, has_LoadUpMotors(), 45},
                     {0},
                     {0},
                     {117, true, 42},
                     {151, TkDw_Low.With != 0},
                     {27, true, 43},
                     {162, true, 44},
                     {178, is_Relay_Z_active() && !is_Machine_Running(), 47},
                     {167, is_Sinker_active() != 0, 46},
                     {0},
                     {192, !is_Machine_Running() && has_TrapMotors(), 48}});
}

u16 hmi_Test() {
    static i32 Choice;
    cat_Prompt(37);
    if (NoComponents()) return KEY_ESC;
    return run_Menu({1, 1, 400, 60, 25, 15, {37, 0}}, &Choice,
                    {{21, true, 58},
                     {46},
                     {187, can_Boards_Count(), 60},
                     {18, true, 59},
                     {0},
                     {194, LFA_allowed() != 0, 57}});
}

u16 hmi_Test_Motors() {
    static i32 Choice;
    cat_Prompt(18);
    return run_Menu({1, 2, 220, 65, 45, 15, {37, 18}}, &Choice,
                    {{22},
                     {23},
                     {85, YarnPick.Enable != 0},
                     {117},
                     {89, Comb.With && component_exists(COMB_MOT_H1)},
                     {66, YG_All.With_Motor != 0},
                     {151, TkDw_Low.With && component_exists(TKDW_LOW_MOT)},
                     {110, has_LoadUpMotors()},
                     {192, has_TrapMotors()}});
}

u16 hmi_Init() {
    static i32 Choice;
    cat_Prompt(29);
    if (NoComponents()) return KEY_ESC;
    return run_Menu({1, 3, 180, 60, 20, 15, {29, 0}}, &Choice,
                    {{73},
                     {23},
                     {0},
                     {YF_All.With ? 182 : 25, YF_All.With || brushes_active()},
                     {66},
                     {27},
                     {22},
                     {89, Comb.Enable != 0},
                     {85, component_exists(YPICK_MOT_R_H1) != 0},
                     {78},
                     {110},
                     {167, is_Sinker_with() != 0},
                     {181},
                     {192, has_TrapMotors()}});
}

u16 hmi_Calibrate() {
    static i32 Choice;
    cat_Prompt(30);
    if (NoComponents()) return KEY_ESC;
    return run_Menu({1, 1, 400, 60, 25, 15, {30, 0}}, &Choice,
                    {{78, true, 58},
                     {118, true, 59},
                     {0},
                     {148, true, 60},
                     {182, YF_All.Nb > 0 && YF_All.Type == 2, 56},
                     {66, YG_All.Auto_Adjust != 0, 49}});
}

u16 hmi_State() {
    static i32 Choice;
    cat_Prompt(104);
    return run_Menu({0, 1, 335, 65, 30, 15, {104, 0}}, &Choice,
                    {{105, true, 10}, {106, true, 6}, {127, true, 7}});
}

u16 hmi_Admin_Net() {
    static i32 Choice;
    cat_Prompt(81);
    return run_Menu({0, 1, 335, 61, 12, 12, {81, 0}}, &Choice,
                    {{112, true, 1}, {114, true, 3}, {29, true, 11}, {104, true, 12}, {191, true, 16}});
}

u16 hmi_Constants() {
    static i32 Choice;
    cat_Prompt(36);
    return run_Menu({1, 3, 190, 49, 12, 12, {36, 0}}, &Choice,
                    {{112},
                     {115},
                     {27},
                     {0},
                     {176},
                     {66},
                     {110},
                     {89, Comb.With != 0},
                     {174, YarnTrap.With_OnBed || component_exists(YPICK_MOT_R_H1)},
                     {22},
                     {117},
                     {21},
                     {55},
                     {175},
                     {147},
                     {151, TkDw_Low.With != 0},
                     {122, NC_Enabled() != 0},
                     {166}});
}

u16 hmi_Configurations() {
    static i32 Choice;
    cat_Prompt(43);
    return run_Menu({1, 3, 190, 45, 12, 12, {43, 0}}, &Choice,
                    {{112},
                     {115},
                     {27},
                     {74},
                     {23},
                     {66},
                     {110},
                     {89},
                     {174},
                     {22},
                     {117},
                     {21},
                     {125},
                     {142},
                     {151},
                     {184},
                     {152},
                     {0}},
                    KEY_F3, 3);
}

u16 hmi_FileManage() {
    static i32 Choice;
    cat_Prompt(130);
    return run_Menu({0, 1, 335, 65, 30, 15, {130, 0}}, &Choice, {{132, true, 13}, {131, true, 11}});
}
