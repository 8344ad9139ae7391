// Settings of both take-downs and their pages; conversion of speeds and torques for the motors.
#include "devices/fabric/TakeDown.h"
#include "comm/CmdNow.h"
#include "config/Components.h"
#include "config/Settings.h"
#include "config/Slaves.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Questions.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

// ---- Upper

static const T_Setting UP_CONF[] = {
    {"Freq", &TkDw_Up.Freq, 125},
    {"Vel_Fast", &TkDw_Up.Fast.Value, 80},
    {"Fast_Time", &TkDw_Up.Fast_Time, 5},
    {"Open_Pos", &TkDw_Up.Open_Pos, 25},
    {"Button_With", SET_BOOL, &TkDw_Up.Button_With, 0},
    {"TkDw_Up_Sec_Threshold", &TkDw_Up.Sec_Threshold, 1},
};
static const T_Setting UP_CONST[] = {
    {"Vel_Slow", &TkDw_Up.Speed.Value, 2},
    {"Slow_Time", &TkDw_Up.Slow_Time, 60},
    {"Open_Pos", &TkDw_Up.Open_Pos_Eff},
    {"Manual_Speed", &TkDw_Up.Manual_Speed, 20},
};

// Only the status of the last read, that of the Const section, is returned.
i32 init_Variables_TkDw_Up() {
    set_Defaults(UP_CONF);
    set_Defaults(UP_CONST);
    TkDw_Up.Standard.Max = 100;
    init_TkDw_Up_Sec();
    read_Settings({"TkDw_Up", "Conf"}, UP_CONF);
    // This copy has to stand between the two reads: Open_Pos must already come from Conf, and
    // after the read of Const it would overwrite the opening stored there.
    TkDw_Up.Open_Pos_Eff = TkDw_Up.Open_Pos;
    return read_Settings({"TkDw_Up", "Const"}, UP_CONST);
}

// The minimum is taken at each call, so a smaller Open_Pos limits the opening at once, while
// Open_Pos_Eff keeps its value: 25 and 40 give 25.
i16 get_TkDw_Up_Opening() { return std::min(TkDw_Up.Open_Pos, TkDw_Up.Open_Pos_Eff); }

static i32 update_Variables_TkDw_Up() {
    static constexpr T_IO_Component BUTTONS[] = {{TKDW_UP_BUTTON_CLOSE, "IN", 30, 0},
                                                 {TKDW_UP_BUTTON_OPEN, "IN", 31, 0}};
    write_Settings({"TkDw_Up", "Conf"}, UP_CONF, "Carriage");
    write_Settings({"TkDw_Up", "Const"}, UP_CONST, "Carriage");
    return TkDw_Up.Button_With && insert_Components(TKDW_UP_MOT, BUTTONS) ? -1 : 0;
}

// With Freq at 125, a Value of 20 gives 125 * 20 / 10 = 250, and 1080 gives 125 * 80 / 100 = 100.
// The division drops the remainder: 1 gives 12.
u16 get_TkDw_Up_Speed(i16 Value) {
    return static_cast<u16>(Value < 1000 ? TkDw_Up.Freq * Value / 10 : TkDw_Up.Freq * (Value - 1000) / 100);
}
// With the default limits 2 and 80, values 1 and 2 are slow, 3 to 79 medium, 80 and more fast:
// each limit belongs to its own class.
i32 update_TkDw_Up_State(i32 Value) {
    return Value <= 0 ? 0 : Value <= TkDw_Up.Speed.Value ? 1 : Value < TkDw_Up.Fast.Value ? 2 : 3;
}
// Only a parameter with a Max above 1000 takes both notations; for it 101 to 999 are refused,
// while 100 and 1000 pass. Max is not compared with value, so this is no range check.
u8 check_HD_TkDn_value(T_ModDefParam* param, i16 value) {
    return param->Max <= 1000 || value <= 100 || value >= 1000;
}

// A stop is always answered, and so repeated when it gets lost: else the rollers would pull at fabric that stands.
T_CmdEntry* cmd_TkDw_Up_Speed(i32 buffer, u8 Dir, u16 Speed, u8 Function, u16 Pos) {
    // Only a stop for POS_NOW is changed; a stop at another position keeps the Function that the
    // caller chose.
    if (Speed == 0 && Pos == POS_NOW) Function = ANSWER_WANTED;
    return cmd_setMot_Vel(buffer, boards_of(TKDW_UP_MOT), Function, TKDW_UP_MOT, Pos, Dir, Speed,
                          TKDW_UP_MOT_RAMP);
}

u16 ctrl_Conf_TkDw_Up(u8* restart) {
    static T_SettingsPage page{MENU_UPPER_TAKE_DOWN, update_Variables_TkDw_Up, CONFIGURATION};
    // The page is static and built on the first call only, so the pointer of the present caller
    // has to be set each time.
    page.Restart = restart;
    return page.run({
        line_Value(TXT_SPEED_FACTOR, TkDw_Up.Freq, 50, 160),
        line_Value(TXT_FAST_SPEED, TkDw_Up.Fast.Value, 0, 100),
        line_Value(TXT_FAST_PULL_TIME, TkDw_Up.Fast_Time, 1, 30),
        line_Value(TXT_ROLLER_OPENING, TkDw_Up.Open_Pos, 0, 500),
        line_YesNo(TXT_TAKE_DOWN_BUTTONS_FITTED, TkDw_Up.Button_With).changed([] {
            if (read_HwPcbNum("IO") == 707) TkDw_Up.Button_With = 0; // that board has no inputs for them
        }),
        line_Value(TXT_SECURITY_TRIP_PASSES, TkDw_Up.Sec_Threshold, 1, 20),
    });
}

u16 ctrl_Const_TkDw_Up() {
    static T_SettingsPage page{MENU_UPPER_TAKE_DOWN, update_Variables_TkDw_Up};
    // Reads the smaller of both openings but writes Open_Pos_Eff alone, so the line shows what
    // get_TkDw_Up_Opening gives.
    const T_LineValue opening = {get_TkDw_Up_Opening,
                                 [](i32 value) { TkDw_Up.Open_Pos_Eff = static_cast<i16>(value); }};
    return page.run({
        line_Value(TXT_SLOW_SPEED, TkDw_Up.Speed.Value, 0, 100).changed([] {
            TkDw_Up.Standard.Value = TkDw_Up.Speed.Value; // also for the run under way
        }),
        line_Value(TXT_SLOW_PULL_TIME, TkDw_Up.Slow_Time, 1, 300),
        line_Value(TXT_ROLLER_OPENING_IN_USE, opening, 0, TkDw_Up.Open_Pos).bounded(),
        line_Value(TXT_TAKE_DOWN_MANUAL_SPEED, TkDw_Up.Manual_Speed, 0, 100).shown(TkDw_Up.Button_With),
    });
}

// ---- Lower

static const T_Setting LOW_CONF[] = {
    {"With", SET_BOOL, &TkDw_Low.With, 0},
    {"Torque_Max", &TkDw_Low.Torque_Max, TKDW_LOW_MAX},
};
static const T_Setting LOW_CONST[] = {
    {"Enable", SET_BOOL, &TkDw_Low.Enable, 0},
    {"Tork_Balance", &TkDw_Low.Tork_Balance, 2},
    {"Torque_Default", &TkDw_Low.Torque.Value, 50},
};

i32 init_Variables_TkDw_Low() {
    set_Defaults(LOW_CONF);
    set_Defaults(LOW_CONST);
    std::strcpy(TkDw_Low.Torque.Code, "D");
    TkDw_Low.Torque.Type = MDP_TAKEDOWN_LOW;
    TkDw_Low.Torque.Max = 100;
    read_Settings({"TkDw_Low", "Conf"}, LOW_CONF);
    const i32 status = read_Settings({"TkDw_Low", "Const"}, LOW_CONST);
    // Done after the reads, or a stored With would undo it. Comb.With must have its value before
    // this runs.
    if (Comb.With) TkDw_Low.With = 0;
    return status;
}

i32 update_Variables_TkDw_Low() {
    static constexpr T_IO_Component OWN[] = {{TKDW_LOW_MOT, "DAC", 1, 0, 2, 0},
                                             {TKDW_LOW_VAL, "OUT", 8, 1, 24, 0},
                                             {TKDW_LOW_SEC, "IN", 33, 1, 15, 0},
                                             {TKDW_LOW_FAULT, "IN", 8, 0, 55, 0}};
    write_Settings({"TkDw_Low", "Conf"}, LOW_CONF, "TkDw_Up");
    write_Settings({"TkDw_Low", "Const"}, LOW_CONST, "TkDw_Up");
    // The settings are written even when nothing is fitted. With a comb the removal below must not
    // be reached, as it would take out the comb's own components.
    if (!TkDw_Low.With || Comb.With) return 0;
    // The loop takes each id from first to last, so the comb's ids have to follow each other with
    // no foreign one between them. It runs before the insertion, which needs the pins.
    for (u32 id = COMB_MOT_H1; id <= COMB_SEC_H1; id++) remove_Component(id); // on the same pins
    return insert_Components(TKDW_UP_MOT, OWN) ? -1 : 0;
}

// The sign is dropped: with Torque_Max at 200, both 50 and -50 give 200 * 50 / 100 = 100, and the
// direction has to be set elsewhere. The minimum also holds a Percent above 100 to TKDW_LOW_MAX.
T_CmdEntry* cmd_TkDw_Low_Torque(i32 buffer, i32 Percent, u8 Function) {
    if (Percent == 0) Function = ANSWER_WANTED;
    const i32 torque = std::min(TkDw_Low.Torque_Max * std::abs(Percent) / 100, TKDW_LOW_MAX);
    return cmd_setOut_Analog(buffer, boards_of(TKDW_LOW_MOT), Function, TKDW_LOW_MOT, POS_NOW,
                             static_cast<u16>(torque));
}

u16 ctrl_Conf_TkDw_Low(u8* restart) {
    static T_SettingsPage page{MENU_LOWER_TAKE_DOWN, update_Variables_TkDw_Low, CONFIGURATION};
    page.Restart = restart;
    T_PageLine fitted = line_YesNo(TXT_LOWER_TAKE_DOWN_FITTED, TkDw_Low.With);
    // With a comb, a message replaces the choice. The exchange clears With and returns what it
    // was: 0 means nothing changed, 1 that a setting was just taken back.
    if (Comb.With)
        fitted.edit([] {
            get_Confirmation(TXT_COMB_OR_LOWER_TAKE_DOWN, ASK_OK);
            return i32{std::exchange(TkDw_Low.With, u8{0})}; // unchanged, it needs no restart
        });
    return page.run({
        fitted.restarts().locked(is_Machine_Running), // it may hold the fabric
        line_Value(TXT_LOWER_HIGHEST_TORQUE, TkDw_Low.Torque_Max, 0, TKDW_LOW_MAX)
            .restarts()
            .shown(TkDw_Low.With),
    });
}

u16 ctrl_Const_TkDw_Low() {
    static T_SettingsPage page{MENU_LOWER_TAKE_DOWN, update_Variables_TkDw_Low};
    return page.run({
        line_YesNo(TXT_LOWER_TAKE_DOWN_IN_USE, TkDw_Low.Enable),
        line_Value(TXT_LOWER_HOLDING_TORQUE, TkDw_Low.Tork_Balance, 1, 100),
        line_Value(TXT_LOWER_TORQUE, TkDw_Low.Torque.Value, 1, 100),
    });
}
