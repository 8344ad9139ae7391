/*
 * Loads, checks and stores the transition settings. Tables pair each setting's name in the
 * configuration with its field, and GROUPS lets the defaults, the reading and the writing run over
 * the same tables. Loading sets the defaults before it reads the file, then repairs the number of
 * systems and the guides. While a batch is loaded, of_Machine holds the machine's own values, so
 * keep_Machine_Transition has to run before restore_Machine_Transition.
 */
#include "program/TransitionSettings.h"
#include "config/Settings.h"
#include "program/Guides.h"
#include "program/ParkPos.h"
#include "records/Adapt.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/Screen.h"
#include <algorithm>

namespace {
auto& Param = Adapt.Param;
// The key names differ from what they fill: "Interlock" sets the carriage speed and "ProtLock" the
// take-down speed.
const T_Setting SPEED[] = {{"Interlock", &Param.Speed_Car, 65}, {"ProtLock", &Param.Speed_TkDw, 30}};
const T_Setting CYCLES[] = {{"Interlock", &Param.Cycles_Interlock, 40},
                            {"ProtLock", &Param.Cycles_ProtLock, 5},
                            {"Jersey", &Param.Cycles_Jersey, 5}};
const T_Setting STITCHES[] = {{"Adaptation", &Param.Stitch_Adaptation, 230},
                              {"Jersey", &Param.Stitch_Jersey, 370},
                              {"Reception", &Param.Stitch_Reception, 100},
                              {"Transmission", &Param.Stitch_Transmission, 350},
                              {"PressOff", &Param.Stitch_PressOff, 400}};
const T_Setting TYPE[] = {{"Mode", &Param.Mode, 0},
                          {"Nb_Systems", &Param.Nb_Systems, 1},
                          {"YG_Adapt_1", &Param.YGs[0], 1},
                          {"YG_Adapt_2", &Param.YGs[1], 0},
                          {"YG_Adapt_3", &Param.YGs[2], 0},
                          {"With_Jersey", SET_BOOL, &Param.With_Jersey, 1},
                          {"Jersey_Front", SET_BOOL, &Param.Jersey_Front, 1},
                          {"Edge", &Param.Edge}};
// These two belong to the machine; a batch doesn't have them.
const T_Setting BIG_CYCLES[] = {{"ShortInterlock", &Param.Cycles_ShortInterlock, 40}};
const T_Setting BIG_TYPE[] = {{"BigAdaptOffset", &Adapt.BigAdaptOffset, 0}};
// "Cycles" and "Type" occur twice because a group is written whole: the fields that a batch
// doesn't have sit in tables of their own, so that they can be written without the rest.
const struct {
    const char* Name;
    T_Settings Table;
    bool of_Batch = true; // a batch has its own
} GROUPS[] = {{"Speed", SPEED},
              {"Cycles", CYCLES},
              {"Stitches", STITCHES},
              {"Type", TYPE},
              {"Cycles", BIG_CYCLES, false},
              {"Type", BIG_TYPE, false}};

void set_Defaults() {
    for (const auto& group : GROUPS) ::set_Defaults(group.Table);
    // TYPE gives no default for Edge, so it is derived here: Gauge 12 gives 30, and 7 gives 210 /
    // 12 = 17. The values for the model below must also come after the loop, which would overwrite
    // them.
    Param.Edge = static_cast<i16>(Mc.Gauge * 30 / 12);
    if (!is_Model(MODEL_PELV_2P)) return; // it knits with smaller stitches
    Param.Stitch_Jersey = 140;
    Param.Stitch_Adaptation = 85;
    Param.Stitch_Transmission = 170;
    Param.Stitch_PressOff = 200;
}

// The records that generated programs refer to; the transition and the sequences give them names and values.
template <size_t N>
void set_Bounds(T_ModDefParam (&records)[N], char (&texts)[N][TEXT_SIZE], i32 min, i32 max) {
    for (size_t i = 0; i < N; i++) {
        records[i].Min = static_cast<i16>(min);
        records[i].Max = static_cast<i16>(max);
        records[i].Descr = texts[i];
    }
}
}

// No panel has been knitted yet.
static void init_OldPanel() {
    Adapt.Old_Panel = T_AdaptPanel();
    Adapt.Old_Valid = 0;
}

void set_StdParam_Bounds() {
    // Static, because the records get these texts as Descr and stay in use after this call.
    static char speeds[5][TEXT_SIZE], take_downs[5][TEXT_SIZE], stitches[7][TEXT_SIZE];
    set_Bounds(Adapt.Std_Params.Speed, speeds, 20, Car_Speed.Vel_Max);
    set_Bounds(Adapt.Std_Params.TkDw, take_downs, 0, 100);
    set_Bounds(Adapt.Std_Params.Stitch, stitches, Stitch.Bound_Min, Stitch.Bound_Max);
}

i32 init_Adapt_Config() {
    set_StdParam_Bounds();
    set_Right_YGs();
    init_OldPanel();
    load_Adaptation_Config();
    return 0;
}

i32 load_Adaptation_Config() {
    set_Defaults();
    for (const auto& group : GROUPS) read_Settings({"Adaptation", "Const", group.Name}, group.Table);
    Param.Nb_Systems = std::clamp<i16>(Param.Nb_Systems, 1, 3);
    for (i32 i = 0; i < 3; i++)
        if (!can_be_Adapt_YG(Param.YGs[i], i)) Param.YGs[i] = i == 0; // there is always a first one
    // Closes gaps but keeps the order: 1, 0, 4 becomes 1, 4, 0, so the guides in use come first.
    std::stable_partition(std::begin(Param.YGs), std::end(Param.YGs), [](i16 guide) { return guide != 0; });
    if (is_Machine_With_Weaving_YG()) {
        Param.Mode = 0;
        return 1;
    }
    const ConfigCursor cursor;
    return find_Path({"Adaptation", "Const"});
}

// A group that fails doesn't stop the rest; the result is the status of the last one that failed,
// or 0.
i32 update_Adaptation_Config(bool all) {
    i32 status = 0;
    for (const auto& group : GROUPS)
        if (group.of_Batch && !all)
            continue;
        else if (const i32 failed =
                     write_Settings({"Adaptation", "Const", group.Name}, group.Table, "Sample"))
            status = failed;
    return status;
}

static auto of_Machine = Param; // the machine's settings, kept while a batch is loaded

void keep_Machine_Transition() { of_Machine = Param; }

void restore_Machine_Transition() {
    // These cycles may have been edited while the batch was loaded, so the current value is saved
    // first, or the next line would undo the edit. BigAdaptOffset lies outside Param and isn't
    // affected.
    of_Machine.Cycles_ShortInterlock = Param.Cycles_ShortInterlock; // no batch has its own
    Param = of_Machine;
}

void set_Right_YGs() {
    for (i32 guide = 0; guide < YG_MAX; guide++) Adapt.Right_YGs[guide] = guide >= 1 && guide <= YG_All.Nb_R;
}
