/*
 * Moves the security settings between the configuration and the records McState, Shock and
 * StopAndRestart. Tables tie each attribute to its variable and, for many, a default; reading sets
 * the defaults first and then overlays what the configuration holds. The shock sensor goes its own
 * way, because its thresholds are one string that is valid for a single type. Writing stores the
 * sections, then sends the shock settings to the boards and finally adds a missing air input.
 */
#include "carriage/SecuritySettings.h"
#include "Log.h"
#include "carriage/BatteryRun.h"
#include "comm/Component_General.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Slaves.h"
#include "hmi/Questions.h"
#include "records/McState.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdio>

namespace {
constexpr u8 SHOCK_TYPE = 0; // the only one defined
constexpr u16 SHOCK_MAX = 127;

const T_Setting COVER[] = {{"Enable", SET_BOOL, &McState.Sec_Cover, 1}};
const T_Setting UP_COVER[] = {{"Enable", SET_BOOL, &McState.Sec_UpCover, 1}};
const T_Setting AIR[] = {{"Enable", SET_BOOL, &McState.Sec_Air, 0}};
const T_Setting DISPLAY[] = {{"Enable", SET_BOOL, &McState.Sec_Display, 0}};
const T_Setting MC_INIT[] = {
    {"Enable", SET_BOOL, &McState.Sec_McInit, 0},
    {"Control", SET_BOOL, &McState.Sec_McInit_Control, 1},
};
// With the default -1 the knot sensor requests no restart: manage_stop_and_restart_ext acts only
// on 0 rows or more.
const T_Setting YARN_KNOT[] = {{"Rows", &StopAndRestart.NbRowToWait, -1}};
const T_Setting BATTERY[] = {{"With", SET_BOOL, &McState.Battery_With, 1}};
// The default type 255 differs from SHOCK_TYPE, so a section without a type fails the check in
// read_ShockValues.
const T_Setting SHOCK[] = {
    {"Enable", SET_BOOL, &Shock.Enable, 1},
    {"SelCnt_Delay", &Shock.SelCnt_Delay},
    {"Type", &Shock.Type, 255},
};

struct T_Child {
    const char* Name;
    T_Settings Table;
};
const T_Child CHILDREN[] = {{"Cover", COVER},     {"UpCover", UP_COVER}, {"Air", AIR},
                            {"Display", DISPLAY}, {"Mc_Init", MC_INIT},  {"YarnKnot", YARN_KNOT},
                            {"Battery", BATTERY}};

// Reads the thresholds of the shock sensor. False for an unknown type: detection must be off then.
bool read_ShockValues() {
    // Only shows that the attribute exists; the type that is compared was read into Shock.Type
    // through the table.
    u8 type = 0;
    char text[200];
    if (read_AttributeContent_Byte(&Config, "Type", &type) ||
        read_AttributeContent_String(&Config, "Values", text) || Shock.Type != SHOCK_TYPE)
        return false;
    // Numbers missing from the text stay 0, and larger ones are cut to SHOCK_MAX: "200 5 60" gives
    // 127, 5, 60, 0.
    u16 value[4] = {};
    sscanf(text, "%hu %hu %hu %hu", &value[0], &value[1], &value[2], &value[3]);
    for (i32 i = 0; i < 4; ++i) Shock.Values[i] = static_cast<u8>(std::min(value[i], SHOCK_MAX));
    Shock.NbValues = 4;
    return true;
}

void write_Shock() {
    if (Shock.Type != SHOCK_TYPE) { // detection is off, and the thresholds of the unknown type are kept
        LOG_ERROR("Error : shock type %u not written", Shock.Type);
        return;
    }
    Shock.NbValues = 4; // set_Conf_Shock sends them
    const i32 Status = find_or_insert_Path({"Security", "Shock"});
    my_assert(Status == 0);
    write_Attributes(SHOCK);
    char text[200];
    snprintf(text, sizeof text, "%u %u %u %u", Shock.Values[0], Shock.Values[1], Shock.Values[2],
             Shock.Values[3]);
    write_Attribute("Values", text);
}

// Adds the air input, which older configurations lack. -1 when it was missing.
i32 insert_AirInput() {
    ConfigCursor cursor;
    // Only a definite "not found" leads to an insertion; any other result of the search leaves the
    // configuration as it is.
    if (is_Machine_Running() || find_Path({"Components"}) ||
        find_Path({"Components", "AIR_SEC"}) != XML_RET_MARKUP_NOT_FOUND)
        return 0;
    const i32 number = read_HwPcbNum("IO") == 707 ? 14 : 29;
    if (insert_Component(AIR_SEC, COVER_SEC, "IO", "IN", number) == -1) {
        const i32 _Status = find_or_insert_Path({"Components", "AIR_SEC", "Conf"});
        my_assert(_Status == 0);
        write_Attribute("Invert", SET_BYTE, 0);
    }
    return -1;
}
}

i32 init_Variables_Security() {
    for (const T_Child& child : CHILDREN) set_Defaults(child.Table);
    set_Defaults(SHOCK);
    // Depends on the needle gauge, so the table can't hold it: gauge 12 gives 24. Mc.Gauge must be
    // set before, and a value in the configuration replaces this one below.
    Shock.SelCnt_Delay = static_cast<u8>(Mc.Gauge * 2);
    Shock.NbValues = 0;

    ConfigCursor cursor;
    my_assert(Config.Length >= 0);
    for (const T_Child& child : CHILDREN) read_Settings({"Security", child.Name}, child.Table);
    const i32 status = find_Path({"Security", "Shock"});
    if (status == 0) {
        read_Attributes(SHOCK);
        if (!read_ShockValues()) Shock.Enable = 0;
    }
    // Tells only whether the Shock section was found; the results for the other sections are not
    // passed on.
    return status;
}

i32 update_Variables_Security() {
    {
        ConfigCursor cursor;
        const i32 Status = find_Path({"Security", "Cover"});
        my_assert(Status == 0);
        write_Attributes(COVER);
        if (component_exists(OPTICAL_UP_YARN_SEC)) write_Settings({"Security", "UpCover"}, UP_COVER);
        write_Settings({"Security", "Air"}, AIR);
        write_Settings({"Security", "Mc_Init"}, MC_INIT);
        write_Settings({"Security", "YarnKnot"}, YARN_KNOT);
        write_Settings({"Security", "Battery"}, BATTERY);
        // The table needs an address, so the value from the getter goes through a local copy.
        u8 battery_run = get_RunBattery_With();
        const T_Setting run[] = {{"With", &battery_run}};
        write_Settings({"Security", "BatteryRun"}, run);
        write_Shock();
    }
    // Not under the configuration's lock: this waits for answers, and the bus reader needs the lock, too.
    if (set_Conf_Shock() == ANS_ERR_TIMEOUT) confirm_Alarm();
    return insert_AirInput();
}
