// Settings of the load-up and their pages, its initialisation, and the test page of its motors.
#include "devices/fabric/LoadUp.h"
#include "Clock.h"
#include "Log.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "devices/Power.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Work.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

// ---- Settings. _MOT: written on machines with motors only.

static const T_Setting CONF[] = {
    {"Pos_R", &LoadUp.Pos_R},
    {"Pos_L", &LoadUp.Pos_L, 0},
    {"With_Motor", &LoadUp.With_Motor, 0},
};
// The bounds apply to a position plus the offset of its motor. With an offset of 300 and a
// Bound_Max of 2000, bound_Pos_LoadUp_Mot lets a target go up to 1700.
static const T_Setting CONF_MOT[] = {
    {"Bound_Max", &LoadUp.Bound_Max, 2000},
    {"Bound_Min", &LoadUp.Bound_Min, -2000},
};
// Disable_Length has no default here, like Pos_R above: both depend on the gauge or on the kind of
// drive, so init_Variables_LoadUp works them out before it reads the stored values.
static const T_Setting CONST[] = {
    {"Enable", SET_BOOL, &LoadUp.Enable, 1},
    {"Move", SET_BOOL, &LoadUp.Move, 0},
    {"Disable_Length", &LoadUp.Disable_Length}, // mm with motors, else needles
};
// Step values are motor positions before the offset is taken into account. Length_Min is in
// millimetres and becomes Min_Cnt, the shortest stretch between guides for which a foot is
// lowered.
static const T_Setting CONST_MOT[] = {
    {"Down_NbSteps", &LoadUp.Down_NbSteps, 20},
    {"Up_NbSteps", &LoadUp.Up_NbSteps, 0},
    {"Length_Min", &LoadUp.Length_Min, 5},
};
// One set of velocities serves both motors, although it is stored with the component of each.
static constexpr T_MotorParams VELOCITIES = {
    {IDP::Vel_StartStop, &LoadUp.Vel_StartStop, 1000, true},
    {IDP::Vel_Init, &LoadUp.Vel_Init, 1000, true},
    {IDP::Vel, &LoadUp.Vel, 2000, false},
};

// For each motor its table: run(table, path of its markup).
template <class Run> static void each_Motor(Run run) {
    static constexpr const char* MARKUPS[] = {"LOAD_UP_0", "LOAD_UP_1"};
    for (i32 k = 0; k < 2; k++) {
        T_LoadUpMot& motor = LoadUp.Mot[k];
        // The table points into this motor's own record and lives only for the length of the call,
        // so `run` must not keep it.
        const T_Setting table[] = {{"With", SET_BOOL, &motor.With},
                                   {"Enable", SET_BOOL, &motor.Enable},
                                   {"Pos", &motor.Pos},
                                   {"Type", &motor.Type},
                                   {"Name", &motor.Name}};
        run(T_MarkupPath{{"LoadUp", MARKUPS[k]}}, table);
    }
}

// Brings the values in counts and needles up to date with the settings. The commands of a pass use
// the derived values, so this must follow each change of a position, a length or the kind of
// drive.
static void derive_Counts() {
    LoadUp.Pos_R_Cnt = static_cast<i16>(cnt_of_mm(LoadUp.Pos_R));
    LoadUp.Pos_L_Cnt = static_cast<i16>(cnt_of_mm(LoadUp.Pos_L));
    const bool motors = LoadUp.With_Motor;
    // The unit of Disable_Length depends on With_Motor, so the two must change together (see
    // change_Unit).
    LoadUp.Disable_Cnt =
        static_cast<u16>(motors ? cnt_of_mm(LoadUp.Disable_Length) : LoadUp.Disable_Length * Cnt.Per_Needle);
    // Without motors the shortest stretch is half an inch of needles, rounded up: 4 needles at
    // gauge 7, 6 at gauge 12.
    LoadUp.Min_Cnt =
        static_cast<u16>(motors ? cnt_of_mm(LoadUp.Length_Min) : (Mc.Gauge + 1) / 2 * Cnt.Per_Needle);
    for (T_LoadUpMot& motor : LoadUp.Mot) {
        motor.Pos_Cnt = static_cast<i16>(cnt_of_mm(motor.Pos));
        // Gauge is needles per inch, and 127 / 5 is 25.4 mm. At gauge 12 a motor at 254 mm gets
        // 254 * 12 * 5 / 127 = 120 needles. The division cuts towards zero, also for negative
        // positions.
        motor.Pos_Needle = static_cast<i16>(motor.Pos * Mc.Gauge * 5 / 127);
    }
}

// Clears the shared velocities, reads them from the components of the fitted motors, and then has
// default_MotorParams complete them. The offset is read in the same loop, but each motor keeps its
// own.
static void read_Velocities() {
    for (const auto& velocity : VELOCITIES) *velocity.Field = 0;
    for (i32 k = 1; k >= 0; k--) { // the second motor's values hold for both
        T_LoadUpMot& motor = LoadUp.Mot[k];
        if (!LoadUp.With_Motor || !motor.With) continue;
        read_Components_ConfigFile(motor.ID_Cmd, "Const", IDP::Offset, &motor.Offset);
        read_MotorParams(VELOCITIES, motor.ID_Cmd);
    }
    default_MotorParams(VELOCITIES);
}

// The order matters: defaults first, then the kind of drive, then the values that depend on it,
// and the counts last. The result is the status of reading the CONST table alone; the other reads
// don't affect it.
i32 init_Variables_LoadUp() {
    for (const T_Settings table :
         {T_Settings(CONF), T_Settings(CONF_MOT), T_Settings(CONST), T_Settings(CONST_MOT)})
        set_Defaults(table);
    // The reverse of the needle conversion in derive_Counts: a distance of 24 at gauge 12 gives 24
    // * 127 / 60 = 50 mm. It has to come after set_Defaults and before the stored value is read,
    // which takes precedence.
    LoadUp.Pos_R = static_cast<i16>(Sel_All.SelCnt_Dist * 127 / (Mc.Gauge * 5));
    read_Settings({"LoadUp", "Conf"}, CONF);
    // Only a stored 1 means motors; anything else counts as outputs.
    LoadUp.With_Motor = LoadUp.With_Motor == 1;
    // 20 mm with motors, else the needles of one inch. With_Motor must be final here, and the
    // stored Disable_Length is read afterwards.
    LoadUp.Disable_Length = static_cast<i16>(LoadUp.With_Motor ? 20 : Mc.Gauge);
    read_Settings({"LoadUp", "Const"}, CONST_MOT);
    const i32 status = read_Settings({"LoadUp", "Const"}, CONST);
    if (LoadUp.With_Motor) {
        read_Settings({"LoadUp", "Conf"}, CONF_MOT);
        each_Motor([](T_MarkupPath path, T_Settings table) { read_Settings(path, table); });
        // With motors this replaces the Enable just read from the settings: it then follows from
        // the motors' own flags, which have to be read first.
        update_LoadUp_Enable_Flag();
    }
    read_Velocities();
    derive_Counts();
    return status;
}

// A motor is named after the two systems that it stands between: "S12"; "L" and "R" outside of them.
static void name_Motor(T_LoadUpMot& motor) {
    if (!motor.With) return;
    // Counts the system centres that the motor has reached, taking them in ascending order. With
    // two systems, a motor at or past the first centre but before the second gets type 1 and the
    // name "S12".
    i16 type = 0;
    while (type < System.Nb && motor.Pos_Cnt >= System.Centre[type]) type++;
    // The passes rely on this number as well: is_Left derives the side from it, and follow_Program
    // uses it to find the motor for a block of the program.
    motor.Type = type;
    if (type == 0 || type == System.Nb)
        std::snprintf(motor.Name, sizeof motor.Name, type == 0 ? "L" : "R");
    else
        std::snprintf(motor.Name, sizeof motor.Name, "S%c%c", '0' + type, '1' + type);
}

// ---- Components: those of the other kind go, missing ones are inserted

// New components are inserted before the first transfer cam, or before a stitch motor where there are no such cams.
static u16 anchor(u16 cam) { return component_exists(cam) ? cam : u16{STITCH_RL_MOT_S1_B}; }

// Changes the configuration over to outputs. Returns true if at least one component had to be
// added.
static bool declare_Outputs() {
    const bool other_Place = has_Ten_Cams() || has_Eight_Cams();
    const i32 output = other_Place ? 17 : 0;
    // Runs through the ids as numbers, so the motor components must stay next to each other in the
    // enumeration, from LOAD_UP_MOT_SEC_0 to LOAD_UP_MOT_INIT_1. The loop in declare_Components
    // needs the same of the output components.
    for (u32 id = LOAD_UP_MOT_SEC_0; id <= LOAD_UP_MOT_INIT_1; id++) remove_Component(id);
    bool added = declare_Component(LOAD_UP_SEC_R, anchor(TRANSF_CMD_S1_F), "CAR_Front", "IN", 12, 0);
    added |= declare_Component(LOAD_UP_CMD_R, anchor(TRANSF_CMD_S1_F), "CAR_Front", "OUT", output, 1);
    added |= declare_Component(LOAD_UP_SEC_L, anchor(TRANSF_CMD_S1_B), "CAR_Back", "IN", 12, 0);
    // The call stands to the left of ||, so that it is made even when an earlier component was
    // added.
    return declare_Component(LOAD_UP_CMD_L, anchor(TRANSF_CMD_S1_B), "CAR_Back", "OUT", output, 1) || added;
}

// Declares a motor with its home input and its security input. With isn't looked at: a motor that
// isn't fitted gets its components too, and is_Usable keeps it out of the passes.
static bool declare_Motor(const T_LoadUpMot& motor) {
    const char* board = motor.Front ? "CAR_Front" : "CAR_Back";
    const char* name = COMPONENTS_TABLE_Names[motor.ID_Cmd];
    const bool added = declare_Component(motor.ID_Cmd, anchor(TRANSF_CMD_S1_F), board, "MOT_STP", 3, 1);
    // Only a new component gets these start values. One that exists keeps its stored offset and
    // parameters.
    if (added) {
        ConfigCursor cursor;
        find_or_insert_Path({"Components", name, "Const"});
        write_Attribute("Offset", SET_SHORT, 0);
        find_or_insert_Path({"Components", name, "Conf"});
        static constexpr struct {
            const char* Name;
            i32 Value;
        } NUMBERS[] = {{"Num", 1},     {"Den", 0},        {"Vel_Num", 1},
                       {"Vel_Den", 0}, {"TimeOut", 5000}, {"Init_Cond", 1}};
        for (const auto& number : NUMBERS) write_Attribute(number.Name, SET_WORD, number.Value);
        // A new component takes over the velocities now in use, so they must have been read or
        // defaulted before.
        for (const auto& velocity : VELOCITIES)
            write_Attribute(PARAM_COMP_TABLE_Names[velocity.Param], SET_WORD, *velocity.Field);
        for (const char* ramp : {"Ramp_Init", "Ramp"}) write_Attribute(ramp, "LOAD_UP_MOT_RAMP");
        write_Attribute("ID_St_Init", COMPONENTS_TABLE_Names[motor.ID_Init]);
    }
    // Kept in a variable because both inputs must be declared whatever the first call returns; a
    // chain of || would stop at the first true.
    const bool inputs = declare_Component(motor.ID_Init, anchor(TRANSF_CMD_S1_F), board, "IN", 20, 0);
    return declare_Component(motor.ID_Sec, anchor(TRANSF_CMD_S1_F), board, "IN", 12, 0) || inputs || added;
}

static bool declare_Components() {
    if (!LoadUp.With_Motor) return declare_Outputs();
    for (u32 id = LOAD_UP_SEC_R; id <= LOAD_UP_CMD_L; id++) remove_Component(id);
    // The second motor must be declared even if the first one added something, hence the separate
    // result.
    const bool first = declare_Motor(LoadUp.Mot[0]);
    return declare_Motor(LoadUp.Mot[1]) || first;
}

// Stores the settings after a page has changed them and adapts the components to the kind of
// drive. Returns -1 if components were added, else 0.
i32 update_Variables_LoadUp() {
    derive_Counts();
    write_Settings({"LoadUp", "Conf"}, CONF, "TkDw_Low");
    write_Settings({"LoadUp", "Const"}, CONST, "TkDw_Low");
    if (LoadUp.With_Motor) {
        // Needs the fresh Pos_Cnt from derive_Counts, and must come before each_Motor, which
        // stores Type and Name.
        for (T_LoadUpMot& motor : LoadUp.Mot) name_Motor(motor);
        write_Settings({"LoadUp", "Conf"}, CONF_MOT);
        write_Settings({"LoadUp", "Const"}, CONST_MOT);
        each_Motor([](T_MarkupPath path, T_Settings table) { write_Settings(path, table); });
    }
    const bool added = declare_Components();
    // Comes after declare_Components, because the velocities are stored with components that may
    // only just have been inserted.
    for (const T_LoadUpMot& motor : LoadUp.Mot)
        if (LoadUp.With_Motor && motor.With) write_MotorParams(VELOCITIES, motor.ID_Cmd);
    return added ? -1 : 0;
}

// With motors, Enable becomes 1 as soon as one fitted motor is switched on. Without motors both
// are marked as not fitted and switched off, and LoadUp.Enable keeps the operator's choice, since
// only zeros are added to it.
void update_LoadUp_Enable_Flag() {
    if (LoadUp.With_Motor) LoadUp.Enable = 0;
    for (T_LoadUpMot& motor : LoadUp.Mot) {
        if (!LoadUp.With_Motor) motor.With = 0;
        motor.Enable &= motor.With;
        LoadUp.Enable |= motor.Enable;
    }
}

// Not simply the opposite of Enable: with two fitted motors of which one is switched off, Enable
// is 1 and this still returns 1. Motors that aren't fitted don't count.
i32 is_LoadUp_Disabled() {
    const auto off = [](const T_LoadUpMot& motor) {
        return LoadUp.With_Motor && motor.With && !motor.Enable;
    };
    return !LoadUp.Enable || off(LoadUp.Mot[0]) || off(LoadUp.Mot[1]);
}

// Type runs from 0 to System.Nb, and the exact middle counts as left. With two systems, types 0
// and 1 are left and 2 is right; with three, 0 and 1 are left, 2 and 3 right.
bool is_Left(const T_LoadUpMot& motor) { return 2 * motor.Type <= System.Nb; }
bool is_Usable(const T_LoadUpMot& motor) {
    return motor.With && motor.Enable && component_exists(motor.ID_Cmd);
}
// While a motor lifts the foot, the carriage goes on: 13 mm with the usual settings.
i32 get_LoadUp_Foot() {
    i32 mm = LOAD_UP_FOOT;
    if (LoadUp.With_Motor) {
        // Only the distance between the two positions counts, whichever has the higher number.
        const i32 steps = std::abs(LoadUp.Down_NbSteps - LoadUp.Up_NbSteps);
        // Speed in mm/s times the duration of the move: 20 steps at 2000 steps/s take 10 ms, which
        // adds 1 mm for each 10 cm/s of Vel_Max. The lower limit of 1 prevents a division by zero.
        mm += 10 * Car_Speed.Vel_Max * steps / std::max<i32>(LoadUp.Vel, 1); // cm/s, steps/s
    }
    // Millimetres to needles, rounded up so that the foot never gets too little room: 13 mm at
    // gauge 12 is (780 + 126) / 127 = 7 needles.
    return (mm * 5 * Mc.Gauge + 126) / 127;
}

// ---- Initialisation

static i32 set_Outputs(u8 state) {
    // Outputs that aren't declared are skipped. Only a timeout ends the loop and is returned;
    // other results of the command are ignored.
    for (u16 output : {LOAD_UP_CMD_R, LOAD_UP_CMD_L})
        if (component_exists(output) && set_Out_Checked(output, state) == ANS_ERR_TIMEOUT)
            return ANS_ERR_TIMEOUT;
    return 0;
}

// The motor's own alarm is raised only when show_Timeout hasn't reported a timeout, so that one
// failure doesn't bring up two alarms.
static void show_Failure(i32 status, const T_LoadUpMot& motor) {
    if (show_Timeout(status, boards_of(motor.ID_Cmd)) != ANS_ERR_TIMEOUT)
        disp_Alarm_LoadUp_Mot_Init(boards_of(motor.ID_Cmd), motor.ID_Cmd);
}

// A motor that is in use then goes up, where the first row of a run needs it.
static i32 init_Motor(const T_LoadUpMot& motor) {
    // Home is position 0. When the bounded up position is 0 as well, the plain initialisation is
    // enough; otherwise the shifted one takes the motor on to `up`. A motor that is switched off
    // is only sent home.
    const i16 up = bound_Pos_LoadUp_Mot(LoadUp.Up_NbSteps, motor.Offset);
    const i32 status = motor.Enable && up != 0 ? init_Mot_Shifted_Static(motor.ID_Cmd, 1, up, nullptr)
                                               : init_Mot_Static(motor.ID_Cmd, 1, nullptr);
    if (status != 0) show_Failure(status, motor);
    return status;
}

i32 init_LoadUp_All() {
    if (!LoadUp.With_Motor) {
        // Without motors, initialising means lowering the feet for half a second and raising them
        // again; output state 0 is up.
        if (const i32 status = set_Outputs(1); status != 0) return status;
        sleep_ms(500);
        return set_Outputs(0);
    }
    for (const T_LoadUpMot& motor : LoadUp.Mot) {
        // A motor that is switched off or not declared is passed over without an error. The first
        // one that fails ends the initialisation, and its alarm is already on the screen.
        if (!is_Usable(motor)) continue;
        if (const i32 status = init_Motor(motor); status != 0) return status;
    }
    return 0;
}

static bool is_Up(const T_LoadUpMot& motor) {
    // The board of a motor that is switched off may count from anywhere: nothing has initialised the motor.
    if (!motor.Enable) return get_In_Static(motor.ID_Init) == 1;
    // Compared with the same bounded target that init_Motor uses, so a motor it has just raised
    // counts as up. If the position can't be read, the motor counts as not up and is initialised
    // again.
    i16 place = 0;
    return get_Mot_Position_Static(motor.ID_Cmd, &place) == 0 &&
           place == bound_Pos_LoadUp_Mot(LoadUp.Up_NbSteps, motor.Offset);
}
i32 raise_Feet() {
    if (!LoadUp.With_Motor) return set_Outputs(0);
    for (const T_LoadUpMot& motor : LoadUp.Mot) {
        // Unlike init_LoadUp_All this doesn't ask is_Usable, because the foot of a motor that is
        // switched off can be down too. Power is needed only when a motor really has to move.
        if (!motor.With || !component_exists(motor.ID_Cmd) || is_Up(motor)) continue;
        if (ctrl_Power() != 1) return -1;
        const i32 status = init_Motor(motor);
        if (status == 0) continue;
        // A motor that is switched off may be broken. The operator sees whether its foot is in the way.
        if (motor.Enable || !get_UserConfirmationChoice(TXT_CONTINUE)) return status;
        // The operator has chosen to go on, so the alarm from init_Motor is taken away and the
        // next motor gets its turn.
        clear_Alarm();
    }
    return 0;
}

u16 hmi_Init_LoadUp_All() { return hmi_Init_Device(MENU_LOAD_UP, init_LoadUp_All); }

// ---- Pages of settings

static void flags_Changed() {
    update_LoadUp_Enable_Flag();
    LOG_USER(" LoadUp Security  : %s", LoadUp.Enable ? "Enable" : "Disable");
}

// Disable_Length becomes millimetres with motors, else needles. Millimetres are rounded up and needles down, so that
// changing to and fro gives the same needles again.
static void change_Unit() {
    // With_Motor already has its new value here, while Disable_Cnt still comes from the old
    // setting; that is why the needles are taken from the counts. At gauge 12, 12 needles become
    // (12 * 127 + 59) / 60 = 26 mm, and 26 mm is 12.3 needles, cut to 12 on the way back.
    const i32 needles = LoadUp.Disable_Cnt / Cnt.Per_Needle, in_127_mm = 5 * Mc.Gauge;
    LoadUp.Disable_Length =
        static_cast<i16>(LoadUp.With_Motor ? (needles * 127 + in_127_mm - 1) / in_127_mm : needles);
}

u16 ctrl_Conf_LoadUp(u8* restart) {
    static T_SettingsPage page{MENU_LOAD_UP, update_Variables_LoadUp, CONFIGURATION};
    page.Restart = restart;
    // A copy from the moment the page is built: lines are shown according to it, even if the
    // operator changes With_Motor meanwhile.
    const bool motors = LoadUp.With_Motor;
    std::vector<T_PageLine> lines = {
        line_YesNo(TXT_LOAD_UP_WITH_MOTORS, LoadUp.With_Motor)
            .shown(YG_All.With_Motor)
            .locked(is_Machine_Running)
            .changed([] {
                // flags_Changed is left out when changing to outputs, as it would clear With for
                // both motors.
                change_Unit();
                if (LoadUp.With_Motor) flags_Changed();
            }),
        line_Value(TXT_LOAD_UP_EXTENSION_LEFT, LoadUp.Pos_L, -100, 100)
            .any_answer()
            .shown(!motors)
            .locked(is_Machine_Running),
        line_Value(TXT_LOAD_UP_EXTENSION_RIGHT, LoadUp.Pos_R, 0, 1000)
            .any_answer()
            .shown(!motors)
            .locked(is_Machine_Running),
        motors ? line_Value(TXT_SPEED, LoadUp.Vel, 500, 2000)
               : line_Value(TXT_LOAD_UP_DISABLE_NEEDLES, LoadUp.Disable_Length, Mc.Gauge / 2, 6 * Mc.Gauge),
        line_Value(TXT_MOTOR_INIT_SPEED, LoadUp.Vel_Init, 500, 2000).shown(motors),
        line_Value(TXT_START_STOP_SPEED, LoadUp.Vel_StartStop, 500, 2000).shown(motors),
        line_Value(TXT_LOWEST_MOTOR_POSITION, LoadUp.Bound_Min, -2000, 2000).shown(motors).changed([] {
            // Keeps Bound_Min at or below Bound_Max by moving the other bound along: a minimum of
            // 500 with a maximum of 300 makes both 500. The next line does the same the other way
            // round.
            LoadUp.Bound_Max = std::max(LoadUp.Bound_Max, LoadUp.Bound_Min);
        }),
        line_Value(TXT_HIGHEST_MOTOR_POSITION, LoadUp.Bound_Max, 0, 2000).shown(motors).changed([] {
            LoadUp.Bound_Min = std::min(LoadUp.Bound_Min, LoadUp.Bound_Max);
        }),
    };
    for (i32 k : {0, 1}) {
        T_LoadUpMot& motor = LoadUp.Mot[k];
        lines.push_back(line_YesNo(TXT_WITH_LOAD_UP_MOTOR, motor.With)
                            .param(k + 1)
                            .shown(motors)
                            .locked(is_Machine_Running)
                            .changed(flags_Changed));
        lines.push_back(line_Value(TXT_LOAD_UP_MOTOR_MM, motor.Pos, -1000, 10000)
                            .param(k + 1)
                            .shown(motors && motor.With)
                            .locked(is_Machine_Running));
    }
    lines.push_back(line_Value(TXT_LOAD_UP_DISABLE_MM, LoadUp.Disable_Length, 0, 200).shown(motors));
    lines.push_back(line_Value(TXT_SHORTEST_LOAD_UP, LoadUp.Length_Min, 0, 200).shown(motors));
    return page.run(lines);
}

// Asks for a new offset and has the motor take it over at once. Cancelling changes nothing.
static i32 edit_Offset(T_LoadUpMot& motor) {
    i32 offset = motor.Offset;
    if (!get_Int_Value_FromHMI(TXT_LOAD_UP_MOTOR_OFFSET, &offset, -2000, 2000)) return 0;
    motor.Offset = static_cast<i16>(offset);
    // Position 0 under the new offset, unless the bounds forbid it: with Bound_Min 500 and an
    // offset of 100, the motor goes to 400.
    const i16 zero = bound_Pos_LoadUp_Mot(0, motor.Offset);
    const i32 status = change_Motor_Offset(motor.ID_Cmd, motor.Offset, zero, LoadUp.Vel, LOAD_UP_MOT_RAMP);
    if (status == 0) return 0;
    show_Failure(status, motor);
    confirm_Alarm();
    return 0; // nothing for the page to write: the offset is stored with the component
}

u16 ctrl_Const_LoadUp() {
    static T_SettingsPage page{MENU_LOAD_UP, update_Variables_LoadUp, CONSTANTS, while_Knitting};
    if (!LoadUp.With_Motor)
        return page.run({
            line_YesNo(TXT_LOAD_UP_IN_USE, LoadUp.Enable).changed(flags_Changed),
            line_YesNo(TXT_LOAD_UP_FOLLOWS_FABRIC, LoadUp.Move).shown(LoadUp.Enable),
        });
    std::vector<T_PageLine> lines;
    for (T_LoadUpMot& motor : LoadUp.Mot) {
        const std::string side = comment_Text(is_Left(motor) ? TXT_TO_LEFT : TXT_TO_RIGHT);
        lines.push_back(line_YesNo(TXT_USE_THIS_LOAD_UP_MOTOR, motor.Enable)
                            .asked(TXT_USE_LOAD_UP_MOTOR)
                            .param(side)
                            .shown(motor.With)
                            .changed(flags_Changed));
        // The offset has its own editor because a new value also moves the motor. The lambda may
        // hold a reference, since `motor` is an element of LoadUp and outlives the page.
        lines.push_back(line_Value(TXT_THIS_LOAD_UP_MOTOR_OFFSET, motor.Offset, -2000, 2000)
                            .param(side)
                            .shown(motor.With && motor.Enable)
                            .edit([&motor] { return edit_Offset(motor); }));
    }
    lines.push_back(line_Value(TXT_DOWN_POSITION, LoadUp.Down_NbSteps, -2000, 2000));
    lines.push_back(line_Value(TXT_UP_POSITION, LoadUp.Up_NbSteps, -2000, 2000));
    return page.run(lines);
}

// ---- Test page of the motors

namespace {
// State and actions of the test page. Moving and homing set Torque before they send anything, so
// that the label of F6 is right when report redraws it.
struct T_LoadUpTest {
    bool Torque = true; // the motors hold their position

    void show_Torque() const {
        dfb_fn_enable(&menu_gen, Torque ? FN_TORQUE_ON : FN_TORQUE_OFF, KEY_F6);
        menu_gen.FnKey.DispMode[KEY_F6 - KEY_F1] = Torque ? 0 : 8;
    }
    void report(i32 status, const T_LoadUpMot& motor) const {
        if (status != 0) {
            show_Failure(status, motor);
            confirm_Alarm();
        }
        show_Torque();
    }
    static i32 move(const T_LoadUpMot& motor, i16 target, u8 relative) {
        return move_Mot_Static(motor.ID_Cmd, target, static_cast<i16>(LoadUp.Vel), LOAD_UP_MOT_RAMP,
                               relative);
    }
    // An input of 0 sends nothing, whether the value is a target or a distance; `home` is what
    // brings a motor to its zero.
    void ask_Move(const T_LoadUpMot& motor, u8 relative) {
        i32 value = 0;
        if (!component_exists(motor.ID_Cmd) ||
            !get_Int_Value_FromHMI(TXT_LOAD_UP_MOTOR_STEPS, &value, -2000, 2000) || value == 0)
            return;
        Torque = true;
        report(move(motor, static_cast<i16>(value), relative), motor);
    }
    // Initialises the motor, waits for half a second and moves to position 0 within the bounds.
    // Steps lost during the initialisation are shown before the result of that move.
    void home(const T_LoadUpMot& motor) {
        if (!component_exists(motor.ID_Cmd)) return;
        Torque = true;
        i16 lost = 0;
        if (const i32 status = init_Mot_Static(motor.ID_Cmd, 1, &lost); status != 0)
            return report(status, motor);
        sleep_ms(500);
        const i32 status = move(motor, bound_Pos_LoadUp_Mot(0, motor.Offset), 0);
        confirm_Lost_Steps(lost);
        report(status, motor);
    }
    void switch_Torque() { // of all motors, until one fails
        Torque = !Torque;
        for (const T_LoadUpMot& motor : LoadUp.Mot) {
            if (!is_Usable(motor)) continue;
            const i32 status = set_Mot_EnableTorque_Static(motor.ID_Cmd, Torque);
            if (status != 0) return report(status, motor);
        }
        show_Torque();
    }
};
}

u16 hmi_Test_Mot_LoadUp() {
    static i32 Choice;
    // Made anew for each visit, so the page starts with the torque taken as on, while the static
    // Choice remembers the selected line.
    T_LoadUpTest test;
    const auto fill = [&] {
        for (i32 k = 0; k < 2; k++) {
            Menu_set_Text(k + 1, is_Left(LoadUp.Mot[k]) ? MENU_LEFT : MENU_RIGHT);
            // Enable isn't required, so a motor that is switched off can still be tested. Menu
            // lines count from 1, motors from 0.
            Menu_enable(k + 1, LoadUp.Mot[k].With && component_exists(LoadUp.Mot[k].ID_Cmd));
        }
        test.show_Torque();
    };
    // Shared by F2 and Enter: both move the motor by a number of steps, while F1 moves it to a
    // position.
    const auto move_By = [&](i32 k) { test.ask_Move(LoadUp.Mot[k], 1); };
    return run_ListPage(MENU_LOAD_UP, &Choice, 2, fill,
                        {{KEY_F1, FN_MOVE_TO, [&](i32 k) { test.ask_Move(LoadUp.Mot[k], 0); }},
                         {KEY_F2, FN_MOVE_BY, move_By},
                         {KEY_F4, FN_INITIALISE, [&](i32 k) { test.home(LoadUp.Mot[k]); }},
                         {KEY_F6, FN_TORQUE_ON, [&](i32) { test.switch_Torque(); }},
                         {KEY_ENTER, 0, move_By}});
}
