// Settings of the yarn traps and pickers, and the state of the traps before a run.
#include "devices/yarn/YarnTraps.h"
#include "comm/Download.h"
#include "config/Components.h"
#include "config/NeedleBed.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/yarn/TrapUnits.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/HMI_Settings.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Work.h"
#include <algorithm>

// Loads the settings of traps and pickers, derives distances in counts from them, and lets the
// operator change them on two pages. Tables tie each stored name to its variable and serve
// defaults, reading and writing alike. The traps must be initialised before the pickers, whose
// offsets start from those of the first traps. In the trap records the right traps come first,
// from index 1, and the left ones follow. After a change the pages store the tables and calculate
// the counts anew, without touching the traps' requests or states.
constexpr i32 TRAPS_MAX = 16; // a side

// ---- Traps

static const T_Setting TRAPS_CONF[] = {
    {"With_OnBed", SET_BOOL, &YarnTrap.With_OnBed, 0},
    {"With_UnderBed", SET_BOOL, &YarnTrap.With_UnderBed, 0},
    {"Nb_R", SET_BYTE, &YarnTrap.Nb_R, 0},
    {"Nb_L", SET_BYTE, &YarnTrap.Nb_L, 0},
    {"Offset_First_R", SET_SHORT, &YarnTrap.Offset_First_R, 91},
    {"Offset_First_L", SET_SHORT, &YarnTrap.Offset_First_L, 50},
    {"Offset_Next", SET_SHORT, &YarnTrap.Offset_Next, 16},
    {"Sel_Length", SET_SHORT, &YarnTrap.Sel_Length, 3},
};
static const T_Setting TRAPS_CONST[] = {
    {"Car_Speed", &Car_Speed.Trap.Value, 25},
    {"Stitch_Hold", SET_SHORT, &YarnTrap.Stitch_Hold, 0},
    {"Stitch_Cut", SET_SHORT, &YarnTrap.Stitch_Cut, 0},
    {"OpenWithAir", SET_BOOL, &YarnTrap.OpenWithAir, 1},
};

// Calculates the distances in counts, and the zone in which each trap is selected. Leaves the traps' requests alone:
// the calculation thread may be reading them.
static void calc_TrapZones() {
    // Only fills in a lengthening that is still 0: half the trap distance, rounded up, so 15 and
    // 16 both give 8.
    if (YG_All.Lengthening == 0) {
        YG_All.Lengthening = (YarnTrap.Offset_Next + 1) / 2;
        YG_All.Lengthening_Cnt = static_cast<u16>(cnt_of_mm(YG_All.Lengthening));
    }
    YarnTrap.Offset_First_R_Cnt = static_cast<u16>(cnt_of_mm(YarnTrap.Offset_First_R));
    YarnTrap.Offset_First_L_Cnt = static_cast<u16>(cnt_of_mm(YarnTrap.Offset_First_L));
    YarnTrap.Offset_Next_Cnt = static_cast<u16>(cnt_of_mm(YarnTrap.Offset_Next));
    // TrapMot is null on a machine without traps. Index 0 belongs to neither side and gets no
    // zone.
    for (i32 i = 1; YarnTrap.TrapMot && YarnTrap.With_OnBed && i <= YarnTrap.Nb_R + YarnTrap.Nb_L; i++) {
        T_TrapMot& trap = YarnTrap.TrapMot[i];
        // With four right traps and the default distances, trap 2 lies at 91 + 16 = 107 mm, and
        // trap 6, the second on the left, at 50 + 16 = 66 mm.
        const i32 middle = i <= YarnTrap.Nb_R
                               ? YarnTrap.Offset_First_R + (i - 1) * YarnTrap.Offset_Next
                               : YarnTrap.Offset_First_L + (i - YarnTrap.Nb_R - 1) * YarnTrap.Offset_Next;
        // The division drops the half: a length of 3 gives 1 mm to each side, so a trap at 107 mm
        // is selected from 106 to 108.
        trap.Sel_Start_Cnt = static_cast<u16>(cnt_of_mm(middle - YarnTrap.Sel_Length / 2));
        trap.Sel_End_Cnt = static_cast<u16>(cnt_of_mm(middle + YarnTrap.Sel_Length / 2));
    }
}

// Only for the start, when no calculation can be using the requests that are cleared here.
static void init_Variables_YarnTrap_Pos() {
    calc_TrapZones();
    init_YarnTraps_All();
}

i32 init_Variables_YarnTrap() {
    // The defaults must come before the reading, or they would overwrite what was read.
    set_Defaults(TRAPS_CONF);
    set_Defaults(TRAPS_CONST);
    read_Settings({"YarnTraps", "Conf"}, TRAPS_CONF);
    read_Settings({"YarnTraps", "Const"}, TRAPS_CONST);
    T_ModDefParam& speed = Car_Speed.Trap;
    // Three characters, because the terminating zero is copied too.
    std::copy_n("BT", 3, speed.Code);
    speed.Type = 6;
    speed.Min = Car_Speed.Vel_Min;
    speed.Max = Car_Speed.Vel_Max;

    // Static, since YarnTrap.TrapMot keeps pointing at it after the return. The extra element
    // makes room for indices up to 32.
    static T_TrapMot traps[2 * TRAPS_MAX + 1];
    // Both numbers are limited before anything loops over the traps; a larger one from the
    // settings would run past the end of the array.
    YarnTrap.Nb_R = std::min(YarnTrap.Nb_R, TRAPS_MAX);
    YarnTrap.Nb_L = std::min(YarnTrap.Nb_L, TRAPS_MAX);
    YarnTrap.TrapMot = YarnTrap.Nb_R + YarnTrap.Nb_L > 0 ? traps : nullptr;
    // The limit above also keeps this number within a byte: four left traps give 132, sixteen give
    // 144.
    if (is_Model(MODEL_BASIC) && YG_All.Nb >= 8 && YarnTrap.Nb_L > 0)
        YG[8].Trap.Num = static_cast<u8>(128 + YarnTrap.Nb_L);
    // Needs TrapMot and the limited numbers, as the loops in it do nothing while the pointer is
    // null.
    init_Variables_YarnTrap_Pos();
    if (YarnTrap.TrapMot) init_YT_Mot_Var();
    return 0;
}
// The array is static, so there is nothing to free; the loops that test the pointer do nothing
// from here on.
void exit_Variables_YarnTrap() { YarnTrap.TrapMot = nullptr; }

// Looks at each request before clearing it. Without traps the loop is skipped and the result is 1
// as well.
i32 init_YarnTraps_All() {
    i32 unused = 1;
    for (i32 i = 0; YarnTrap.TrapMot && i <= YarnTrap.Nb_R + YarnTrap.Nb_L; i++) {
        T_TrapMot& trap = YarnTrap.TrapMot[i];
        if (trap.Request) unused = 0;
        trap.State = TRAP_IDLE;
        trap.Request = 0;
        trap.Sel_Choice = 1;
    }
    return unused;
}

// Direction 0x80 counts the right traps, any other the left ones. With four right and three left
// traps these are indices 1 to 4 and 5 to 7. The test of the state relies on the order of the
// enumeration from TRAP_HOLDS to TRAP_TO_OPEN.
i32 nb_StateYarnTrap_NotReady_4_YarnPickInit(u8 direction) {
    // Without traps TrapMot is null and must not be used for the range below.
    if (!machine_has_traps()) return 0;
    const T_TrapMot* first = YarnTrap.TrapMot + 1 + (direction == 0x80 ? 0 : YarnTrap.Nb_R);
    return static_cast<i32>(
        std::count_if(first, first + (direction == 0x80 ? YarnTrap.Nb_R : YarnTrap.Nb_L),
                      [](const T_TrapMot& t) { return t.State >= TRAP_HOLDS && t.State <= TRAP_TO_OPEN; }));
}

// ---- Pickers

static const T_Setting PICKS_CONF[] = {
    {"Offset_R", SET_SHORT, &YarnPick.Offset_R},
    {"Offset_L", SET_SHORT, &YarnPick.Offset_L},
    {"Pos_Max", &YarnPick.Pos_Max, 2000},
};
static const T_Setting PICKS_CONST[] = {
    {"Enable", SET_BOOL, &YarnPick.Enable, 0},
    {"Pos_1", &YarnPick.Pos_1, 0},
    {"Pos_2", &YarnPick.Pos_2, 0},
    {"Pos_3", &YarnPick.Pos_3, 240},
};

// The calculation of the pass ends uses only the counts, so this must follow every change of the
// offsets in mm.
static void calc_PickOffsets() {
    YarnPick.Offset_R_Cnt = static_cast<i16>(cnt_of_mm(YarnPick.Offset_R));
    YarnPick.Offset_L_Cnt = static_cast<i16>(cnt_of_mm(YarnPick.Offset_L));
}

i32 init_Variables_YarnPick() {
    set_Defaults(PICKS_CONF);
    set_Defaults(PICKS_CONST);
    // Half the distance to the first trap, until the settings say otherwise: 91 gives 45 and 50
    // gives 25.
    YarnPick.Offset_R = YarnTrap.Offset_First_R / 2;
    YarnPick.Offset_L = YarnTrap.Offset_First_L / 2;
    YarnPick.Vel = 1000;
    if (read_Settings({"YarnPicks", "Conf"}, PICKS_CONF) == 0)
        read_Components_ConfigFile(YPICK_MOT_R_H1, "Conf", IDP::Vel, &YarnPick.Vel);
    read_Settings({"YarnPicks", "Const"}, PICKS_CONST);
    // Must follow the reading, which could bring back a different third position. For these combs
    // the page doesn't offer it either.
    if (Comb.Type > 2) YarnPick.Pos_3 = YarnPick.Pos_2;
    calc_PickOffsets();
    return 0;
}

// ---- Pages

static i32 update_Variables_YarnTraps() {
    write_Settings({"YarnTraps", "Conf"}, TRAPS_CONF, "YarnGuides");
    write_Settings({"YarnTraps", "Const"}, TRAPS_CONST);
    calc_TrapZones();
    if (Cnt.Adjusted) calc_YG_PosPark(); // the guides belong where the traps are
    return 0;
}

// Returns 0 on both ways, also when the pickers are switched off here and nothing is stored.
static i32 update_Variables_YarnPicks() {
    {
        // The inner block ends the life of the cursor before the settings are written.
        ConfigCursor cursor;
        if (find_Path({"YarnPicks"})) {
            YarnPick.Enable = 0;
            return 0;
        }
    }
    if (Comb.Type > 2) YarnPick.Pos_3 = YarnPick.Pos_2;
    write_Settings({"YarnPicks", "Conf"}, PICKS_CONF);
    write_Settings({"YarnPicks", "Const"}, PICKS_CONST);
    // The speed goes to each fitted motor, while init_Variables_YarnPick reads it back from the
    // right one alone.
    for (const u16 motor : {YPICK_MOT_R_H1, YPICK_MOT_L_H1})
        if (component_exists(motor)) update_Components_ConfigFile(motor, "Conf", IDP::Vel, &YarnPick.Vel);
    calc_PickOffsets();
    return 0;
}

// Settings line of a speed that only the boards of the picker motors use: stored with the components, not in YarnPick.
static T_PageLine line_PickSpeed(i32 comment, u32 parameter) {
    // Both functions capture the parameter by value, because the line they belong to outlives this
    // call.
    const auto get = [parameter] {
        u16 value = 0;
        read_Components_ConfigFile(YPICK_MOT_R_H1, "Conf", parameter, &value);
        return i32{value};
    };
    // Stores the speed and also sends it to the board, for each fitted motor.
    const auto set = [parameter](i32 value) {
        u16 speed = static_cast<u16>(value);
        for (const u16 motor : {YPICK_MOT_R_H1, YPICK_MOT_L_H1}) {
            if (!component_exists(motor)) continue;
            update_Components_ConfigFile(motor, "Conf", parameter, &speed);
            update_Conf_OnSlave(motor, parameter, speed);
        }
    };
    return line_Value(comment, T_LineValue(get, set), 100, 2000);
}

u16 ctrl_Conf_YarnTraps(u8* restart) {
    static T_SettingsPage page{
        MENU_YARN_TRAPS,
        write_All<update_Variables_YarnTraps, update_Variables_YarnPicks, update_Variables_NeedleBed>,
        CONFIGURATION};
    // The page is static and built in the first call only, so the pointer of the present caller
    // has to be set each time.
    page.Restart = restart;
    const bool on_Bed = YarnTrap.With_OnBed, picks = component_exists(YPICK_MOT_R_H1);
    // The selection length stays below the trap distance: 16 allows up to 15, and a distance of 0
    // gives 0 instead of -1.
    return page.run({
        line_YesNo(TXT_TRAPS_ON_BED, YarnTrap.With_OnBed).locked(),
        line_YesNo(TXT_TRAPS_UNDER_BED, YarnTrap.With_UnderBed).shown(false),
        line_Value(TXT_NB_LEFT_TRAPS, YarnTrap.Nb_L, 0, TRAPS_MAX)
            .shown(on_Bed)
            .locked(is_Machine_Running)
            .restarts(),
        line_Value(TXT_FIRST_LEFT_TRAP, YarnTrap.Offset_First_L, 0, 500).shown(on_Bed && YarnTrap.Nb_L),
        line_Value(TXT_NB_RIGHT_TRAPS, YarnTrap.Nb_R, 0, TRAPS_MAX)
            .shown(on_Bed)
            .locked(is_Machine_Running)
            .restarts(),
        line_Value(TXT_FIRST_RIGHT_TRAP, YarnTrap.Offset_First_R, 0, 500).shown(on_Bed && YarnTrap.Nb_R),
        line_Value(TXT_TRAP_DISTANCE, YarnTrap.Offset_Next, 0, 50).shown(on_Bed),
        line_Value(TXT_TRAP_SELECTION_LENGTH, YarnTrap.Sel_Length, 0, std::max(YarnTrap.Offset_Next - 1, 0))
            .shown(on_Bed),
        line_Value(TXT_RIGHT_PICKER_DISTANCE, YarnPick.Offset_R, 0, YarnTrap.Offset_First_R).shown(picks),
        line_Value(TXT_LEFT_PICKER_DISTANCE, YarnPick.Offset_L, 0, YarnTrap.Offset_First_L).shown(picks),
        line_Value(TXT_LARGEST_PICKER_POSITION, YarnPick.Pos_Max, 0, 2000).shown(picks),
        line_Value(TXT_PICKER_SPEED, YarnPick.Vel, 100, 2000).shown(picks),
        line_PickSpeed(TXT_MOTOR_INIT_SPEED, IDP::Vel_Init).shown(picks),
        line_PickSpeed(TXT_START_STOP_SPEED, IDP::Vel_StartStop).shown(picks),
    });
}

// Pickers that were off when the run began can only join in the next one, which homes them first.
static bool wait_For_Homing() { return !YarnPick.Enable && !YarnPick.Homed && is_Machine_Running(); }

u16 ctrl_Const_YarnTraps() {
    static T_SettingsPage page{MENU_YARN_TRAPS,
                               write_All<update_Variables_YarnTraps, update_Variables_YarnPicks>};
    // Taken when the page opens; the position lines appear only if the pickers were in use then.
    const bool on_Bed = YarnTrap.With_OnBed, picks = component_exists(YPICK_MOT_R_H1),
               used = picks && YarnPick.Enable;
    return page.run({
        line_Car_Speed(TXT_CARRIAGE_SPEED, Car_Speed.Trap.Value).shown(on_Bed),
        line_Stitch(TXT_STITCH_TRAP_HOLDS, YarnTrap.Stitch_Hold).shown(on_Bed),
        line_Stitch(TXT_STITCH_TRAP_CUTS, YarnTrap.Stitch_Cut).shown(on_Bed),
        line_YesNo(TXT_PICKERS_IN_USE, YarnPick.Enable).shown(on_Bed && picks).locked(wait_For_Homing),
        line_Value(TXT_PICKER_POSITION_2, YarnPick.Pos_2, 0, YarnPick.Pos_Max).shown(used),
        line_Value(TXT_PICKER_POSITION_3, YarnPick.Pos_3, 0, YarnPick.Pos_Max)
            .shown(used && Comb.KeepOnNeedleBed && Comb.Type <= 2),
        line_Value(TXT_PICKER_POSITION_1, YarnPick.Pos_1, 0, YarnPick.Pos_Max).shown(used),
        line_YesNo(TXT_OPEN_TRAPS_WITH_AIR, YarnTrap.OpenWithAir).shown(on_Bed),
    });
}
