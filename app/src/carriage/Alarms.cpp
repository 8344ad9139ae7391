// The table below says for every alarm how it is shown and what happens after its acknowledgement. The first row has
// the highest priority.
#include "carriage/Alarms.h"
#include "Log.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/PowerInputs.h"
#include "comm/CmdNow.h"
#include "comm/MT_Errors.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/YarnTraps.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Alarm.h"
#include "network/Network.h"
#include "records/Bus.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <map>
#include <sched.h>

// ---- The table
enum : u8 { ERR_COMMON, ERR_INTERNAL, ERR_COMPONENT, ERR_APPL }; // T_AlarmRow::Type
// find_Row compares numbers literally, so this row is not found by itself.
// manage_Disp_Alarm_Ins_Msg looks it up with a second call after the first one has given -1.
constexpr u16 ERR_OTHER = 65535; // the row for all numbers of a type that have no row of their own
// The values are bit masks and several contain REARM_BUTTONS, so a test must compare the whole
// mask, as has() in rearm() does. A row with REARM_BUTTONS gives 1 & 3 = 1 for REARM_SECURITY,
// which isn't 3, so the safety inputs are left alone. A plain non-zero test would take it for a
// match.
enum T_Rearm : u8 {              // what the acknowledgement does
    REARM_NONE = 0,
    REARM_BUTTONS = 1,                  // the MAN and AUTO buttons are watched again
    REARM_SECURITY = 2 | REARM_BUTTONS, // the safety inputs of the run too
    REARM_CAMS = 4 | REARM_BUTTONS,     // the control inputs of the cams, then the buttons
    REARM_SINKERS = 8 | REARM_BUTTONS,
    REARM_BOARDS = 16,                 // the boards forget their internal errors
    REARM_ALL = 31,                    // after an error of unknown kind
    REARM_WARNING = 32,                // the supply warning is no longer watched
    REARM_SUPPLY = 64 | REARM_WARNING, // power on again, supply fault watched
    STOP_RUN = 128                     // the work ends
};
enum : u8 {
    PASSING = 1, // does not wait for an acknowledgement
    BY_MAN = 2   // the MAN button acknowledges it too
};

// Type and ID together identify a row. The same number may occur under two types: 3 is both an
// internal error and an application alarm.
struct T_AlarmRow {
    u8 Type;
    u16 ID;                          // number of the internal error, component, or T_ApplAlarm
    void (*Show)(i32 row, i32 text); // null = nothing more is shown
    i16 Text;                        // alarm text
    T_Rearm Rearm;
    u8 How = 0;
};

// For alarms whose text the device's module has written into the alarm line before it raised them.
static std::map<i32, T_AlarmLine> Written;
// Takes the line back from Written, because show_First clears the screen's alarm line before it
// calls Show and other alarms may have used that line since this one was raised.
static void show_Written(i32 row, i32) {
    static_cast<T_AlarmLine&>(Screen.Alarm) = Written[row];
    disp_AlarmText();
}
static void show_Text(i32, i32 text) { disp_Alarm(text); }
static void show_Board(i32 row, i32 text) { disp_Alarm_Board(text, Alarms.Slaves[row]); }
static void show_FB(i32 row, i32 text) { disp_Alarm_FB(text, Alarms.Slaves[row]); }
// Declared ahead because the table needs the addresses of these functions, while their bodies read
// the row's ID from the table and must follow it.
static void show_Internal(i32 row, i32);
static void show_Appl(i32 row, i32);
static void show_Shock(i32, i32) { disp_Alarm_Shock(); }
// Alarms.Value holds the component number of the faulty motor. note_Motor_Fault stores it before
// the row is shown.
static void show_YG_OverCurrent(i32 row, i32) { disp_Alarm_YG_OverCurrent(Alarms.Value[row]); }
static void show_YG_Sync(i32 row, i32) { disp_Alarm_YG_Sync(Alarms.Value[row]); }
static void show_YT_OverCurrent(i32 row, i32) { disp_Alarm_YT_OverCurrent(Alarms.Value[row]); }
static void show_YT_Sync(i32 row, i32) { disp_Alarm_YT_Sync(Alarms.Value[row]); }
static void show_OutOfBounds(i32, i32) { disp_Alarm_Car_OutOfBounds(); }
static void show_Datatag(i32, i32) { disp_Alarm_Datatag(); }
static void show_StopCode(i32, i32) { NC_Enable_StopCode_Menu(); }
static void show_Assertion(i32, i32) { disp_Assert_Error(); }
// The motor's Type is added to the base text, so the texts for the different types must stay
// numbered in the order of the types.
static void show_LoadUp_0(i32, i32 text) { disp_Alarm(text + LoadUp.Mot[0].Type); }
static void show_LoadUp_1(i32, i32 text) { disp_Alarm(text + LoadUp.Mot[1].Type); }
static void show_Cam(i32 row, i32);
static void show_Sinker(i32 row, i32);
// Besides showing the text it records that the power is gone. manage_Disp_Alarm_Rm_Msg sets
// Power_On again, either on the message for POWER_CTRL itself or through note_Power.
static void show_Power(i32, i32 text) {
    ErrState.Power_On = 0;
    disp_Alarm(text);
}
static void show_Comb(i32, i32 text) {
    disp_Alarm(text);
    LOG_ERROR("ALARME ACCOUSTIQUE ERREUR PEIGNE 2\n");
}

// clang-format off
#define C(id, show, text, ...) {ERR_COMPONENT, id, show, text, __VA_ARGS__}
// The variable arguments are Rearm and, where given, How. A row without How gets 0: it waits for
// an acknowledgement and the MAN button can't give it.
#define I(id, show, text, ...) {ERR_INTERNAL, id, show, text, __VA_ARGS__}
#define A(id, show, text, ...) {ERR_APPL, id, show, text, __VA_ARGS__}
#define FEEDER(n) C(YARN_FEEDER_##n, show_Text, ALARM_YARN_FEEDER, REARM_BUTTONS)
#define CAM(id) C(id, show_Cam, 0, REARM_CAMS)
// Makes eight rows from one end of a name: CAMS(S1_F) gives CAM_1_CTRL_S1_F to CAM_8_CTRL_S1_F.
// Each text is 0 because show_Cam builds the display from the component number.
#define CAMS(end) CAM(CAM_1_CTRL_##end), CAM(CAM_2_CTRL_##end), CAM(CAM_3_CTRL_##end), CAM(CAM_4_CTRL_##end), \
                  CAM(CAM_5_CTRL_##end), CAM(CAM_6_CTRL_##end), CAM(CAM_7_CTRL_##end), CAM(CAM_8_CTRL_##end)
#define SINKER(end) C(SINKER_CTRL_##end, show_Sinker, 0, REARM_SINKERS)
// These rows take their text from Written, so it must stand in the alarm line when the message is
// entered. Otherwise the general text for the component is used.
#define MOTOR(id) C(id, show_Written, 0, REARM_BUTTONS)
#define STITCH(s) MOTOR(STITCH_RL_MOT_##s##_F), MOTOR(STITCH_RL_MOT_##s##_B), \
                  MOTOR(STITCH_LR_MOT_##s##_F), MOTOR(STITCH_LR_MOT_##s##_B)

// show_First takes the first active row, so moving a row changes which of two simultaneous alarms
// is seen first. The row index is also the index into the arrays of Alarms and into Written, so
// nothing outside should rely on a fixed row number.
static const T_AlarmRow Alarm_Priority[] = {
    C(GENERAL_ON, nullptr, 0, REARM_NONE), C(MACHINE_ON, nullptr, 0, REARM_NONE),
    C(ALIM_WARN, show_Text, ALARM_SUPPLY_WARNING, REARM_WARNING),
    C(ALIM_FAULT, show_Text, ALARM_SUPPLY_FAULT, REARM_SUPPLY),
    FEEDER(1), FEEDER(2), FEEDER(3), FEEDER(4), FEEDER(5), FEEDER(6),
    FEEDER(7), FEEDER(8), FEEDER(9), FEEDER(10), FEEDER(11), FEEDER(12),
    C(YARN_FEEDER_SEC_1, show_Text, ALARM_FEEDER_SECURITY, REARM_SECURITY, BY_MAN),
    C(YARN_FEEDER_SEC_2, show_Text, ALARM_FEEDER_SECURITY, REARM_SECURITY, BY_MAN),

    A(APPL_PROGRAM, show_Datatag, 0, STOP_RUN), A(APPL_RECEPTION, show_Text, ALARM_BUS_RECEPTION, STOP_RUN),
    A(APPL_NO_BUFFER, show_Appl, 0, STOP_RUN), A(3, show_Appl, 0, STOP_RUN),
    A(APPL_PASS, show_Text, ALARM_PASS_OR_RACKING, REARM_SECURITY),
    A(APPL_RACK_CARRIAGE, show_Text, ALARM_RACKING_AT_CARRIAGE, REARM_SECURITY),
    A(APPL_RACK_POSITION, show_Text, ALARM_RACKING_POSITION, REARM_SECURITY),
    A(APPL_OUT_OF_BOUNDS, show_OutOfBounds, 0, STOP_RUN),
    A(APPL_COMB_EARLY, show_Text, ALARM_COMB_DOWN_TOO_EARLY, STOP_RUN),
    A(APPL_SINKER_STATE, show_Text, ALARM_SINKERS_NOT_IN_POSITION, STOP_RUN),
    A(APPL_SINKER_RANGE, show_Text, ALARM_SINKER_OUT_OF_RANGE, STOP_RUN),
    A(APPL_GUIDE_WAIT, show_Text, ALARM_GUIDE_WAITS_OUTSIDE, STOP_RUN),
    A(APPL_YARN_CORRECTION, show_Text, ALARM_STITCH_CORRECTION, STOP_RUN),
    A(APPL_YARN_LENGTH, show_Text, ALARM_YARN_LENGTH, STOP_RUN),
    A(APPL_NO_ANSWER, show_Board, ALARM_BOARDS_SILENT, STOP_RUN),

    C(LOAD_UP_SEC_R, show_Text, ALARM_LOAD_UP_RIGHT, REARM_BUTTONS),
    C(LOAD_UP_SEC_L, show_Text, ALARM_LOAD_UP_LEFT, REARM_BUTTONS),
    C(LOAD_UP_MOT_SEC_0, show_LoadUp_0, ALARM_LOAD_UP_BEFORE_1, REARM_BUTTONS),
    C(LOAD_UP_MOT_SEC_1, show_LoadUp_1, ALARM_LOAD_UP_BEFORE_1, REARM_BUTTONS),
    C(CAR_MOT, show_Text, ALARM_CARRIAGE_MOTOR, REARM_BUTTONS),

    I(21, show_Internal, 0, STOP_RUN), I(19, show_Text, ALARM_YARN_FEEDER, REARM_BOARDS),
    I(INT_ERR_SHOCK, show_Shock, 0, REARM_BOARDS),
    I(INT_ERR_YG_OVERCURRENT, show_YG_OverCurrent, 0, REARM_BOARDS),
    I(INT_ERR_YG_SYNC, show_YG_Sync, 0, REARM_BOARDS),
    I(INT_ERR_YT_OVERCURRENT, show_YT_OverCurrent, 0, STOP_RUN), I(INT_ERR_YT_SYNC, show_YT_Sync, 0, STOP_RUN),
    I(0, show_Board, ALARM_BOARD_0, REARM_BOARDS),
    I(INT_ERR_SELECTOR, show_FB, ALARM_SELECTOR_BOARD, STOP_RUN),
    I(INT_ERR_SELECTOR_SHORT, show_FB, ALARM_SELECTOR_SHORT, STOP_RUN),
    I(14, show_Board, ALARM_BOARD_14, STOP_RUN), I(15, show_Board, ALARM_BOARD_15, STOP_RUN),
    I(INT_ERR_RESTARTED, show_Text, ALARM_BOARD_INTERNAL, STOP_RUN),
    I(INT_ERR_ANSWER, show_Board, ALARM_UNEXPECTED_ANSWER, STOP_RUN),
    I(7, show_Board, ALARM_BOARD_7, STOP_RUN), I(8, show_Text, ALARM_BOARD_INTERNAL, STOP_RUN),
    I(9, show_Text, ALARM_BOARD_INTERNAL, STOP_RUN),
    I(3, show_Internal, 0, STOP_RUN), I(4, show_Internal, 0, STOP_RUN), I(10, show_Internal, 0, STOP_RUN),
    I(11, show_Internal, 0, STOP_RUN), I(12, show_Internal, 0, STOP_RUN), I(13, show_Internal, 0, STOP_RUN),
    I(ERR_OTHER, show_Internal, 0, STOP_RUN),

    C(CAR_FAULT, show_Text, ALARM_CARRIAGE_DRIVE, REARM_NONE, PASSING),
    C(CAR_OVER_RUN, show_Text, ALARM_OVER_RUN, REARM_NONE, PASSING),
    C(STOP_EM, show_Text, ALARM_EMERGENCY_STOP, REARM_NONE, PASSING),
    C(RACK_SEC, show_Text, ALARM_RACKING_SECURITY, REARM_NONE, PASSING),
    C(POWER_FAULT, show_Text, ALARM_MOTOR_POWER, REARM_NONE, PASSING),
    C(POWER_CTRL, show_Power, ALARM_POWER_OFF, REARM_NONE, PASSING),
    C(AIR_SEC, show_Text, ALARM_AIR_PRESSURE, REARM_SECURITY),
    A(APPL_COMB, show_Text, ALARM_COMB_MOVEMENT, STOP_RUN),

    CAM(TRANSF_CTRL_S1_F), CAM(TRANSF_CTRL_S1_B), CAM(TRANSF_CTRL_S2_F), CAM(TRANSF_CTRL_S2_B),
    CAM(TRANSF_CTRL_S3_F), CAM(TRANSF_CTRL_S3_B), CAM(CAM_TRANSF_R_CTRL_S1_F), CAM(CAM_TRANSF_L_CTRL_S1_F),
    CAM(CAM_TRANSF_R_CTRL_S1_B), CAM(CAM_TRANSF_L_CTRL_S1_B), CAM(CAM_TRANSF_R_CTRL_S2_F),
    CAM(CAM_TRANSF_L_CTRL_S2_F), CAM(CAM_TRANSF_R_CTRL_S2_B), CAM(CAM_TRANSF_L_CTRL_S2_B),
    CAMS(S1_F), CAMS(S1_B), CAMS(S2_F), CAMS(S2_B),
    SINKER(S1_F), SINKER(S1_B), SINKER(S2_F), SINKER(S2_B), SINKER(S3_F), SINKER(S3_B),

    C(COMB_SEC_H1, show_Comb, ALARM_BED_NOT_FREE, REARM_NONE),
    C(YPICK_MOT_R_H1, show_Text, ALARM_RIGHT_PICKER, REARM_BUTTONS),
    C(YPICK_MOT_L_H1, show_Text, ALARM_LEFT_PICKER, REARM_BUTTONS),
    STITCH(S1), STITCH(S2), STITCH(S3),
    MOTOR(LOAD_UP_MOT_CMD_0), MOTOR(LOAD_UP_MOT_CMD_1),
    C(COMB_INIT_H1, show_Text, ALARM_COMB_MOVEMENT, REARM_SECURITY),
    C(COMB_POS_H1, show_Text, ALARM_COMB_MOVEMENT, REARM_SECURITY),
    C(COMB_POS_2_H1, show_Text, ALARM_COMB_MOVEMENT, REARM_SECURITY, BY_MAN),
    C(YARN_SEC_H1, show_Text, ALARM_YARN_BREAK, REARM_SECURITY, BY_MAN),
    C(YARN_KNOT_H1, nullptr, 0, REARM_NONE),
    C(TKDW_UP_SEC_F_H1, show_Text, ALARM_TAKE_DOWN_FRONT, REARM_SECURITY, BY_MAN),
    C(TKDW_UP_SEC_B_H1, show_Text, ALARM_TAKE_DOWN_BACK, REARM_SECURITY, BY_MAN),
    C(TKDW_LOW_SEC, show_Text, ALARM_LOWER_TAKE_DOWN, REARM_SECURITY, BY_MAN),
    C(COVER_SEC, show_Text, ALARM_COVER_OPEN, REARM_NONE, PASSING),
    // Waits while the carriage runs.
    C(OPTICAL_UP_YARN_SEC, show_Text, ALARM_UPPER_COVER_OPEN, REARM_NONE, PASSING | BY_MAN),

    A(ERR_OTHER, nullptr, 0, STOP_RUN), C(ERR_OTHER, show_Written, 0, REARM_ALL),
    A(APPL_NETWORK, show_Text, ALARM_NETWORK, REARM_NONE),
    {ERR_COMMON, ERR_OTHER, show_Board, ALARM_SLAVE_BOARD, STOP_RUN},
    A(APPL_STOP_CODE, show_StopCode, 0, REARM_SECURITY), A(APPL_ASSERTION, show_Assertion, 0, STOP_RUN),
    A(APPL_COMB_STATE, show_Text, ALARM_COMB_POSITION, STOP_RUN),
    A(APPL_COMB_UP, show_Text, ALARM_COMB_NOT_UP, STOP_RUN),
    A(APPL_COMB_DOWN, show_Text, ALARM_COMB_NOT_DOWN, STOP_RUN),
};
// clear_Table and the search limit Alarms.Nb use NB_ALARMS, not the size of the table. With a
// smaller constant the last rows would not be found; with a larger one the search would read past
// the end.
static_assert(sizeof Alarm_Priority / sizeof Alarm_Priority[0] == NB_ALARMS);
#undef C
#undef I
#undef A
// clang-format on

static void show_Internal(i32 row, i32) { disp_Alarm_Internal(Alarm_Priority[row].ID, Alarms.Slaves[row]); }
static void show_Appl(i32 row, i32) { disp_Alarm_Appl(Alarm_Priority[row].ID); }
// Also marks the cam as faulty in the cam display. The mark is taken away by rearm() after the
// acknowledgement, or by manage_Disp_Alarm_Rm_Msg when the input reports that it is in order
// again.
static void show_Cam(i32 row, i32) {
    const u16 id = Alarm_Priority[row].ID;
    disp_Alarm_SystCams(boards_of(id), id);
    hmi_Set_SystCams_Error(id);
}
static void show_Sinker(i32 row, i32) { disp_Alarm_Sinker(Alarm_Priority[row].ID); }

static i32 find_Row(u8 type, u16 id) { // -1 = none, and always before the machine start
    for (i32 row = 0; row < Alarms.Nb; row++)
        if (Alarm_Priority[row].Type == type && Alarm_Priority[row].ID == id) return row;
    return -1;
}

// Written is left as it is. keep_Alarms depends on that: it makes a row active again without a new
// message, and show_Written then still finds the text.
static void clear_Row(i32 row) {
    Alarms.Active[row] = Alarms.Logged[row] = Alarms.Over[row] = 0;
    Alarms.Slaves[row] = 0;
    Alarms.Value[row] = 0;
}

// The callers hold mutex_Display, since this changes both the table and the display state that the
// other functions read together.
static void clear_Table() {
    for (i32 row = 0; row < NB_ALARMS; row++) clear_Row(row);
    Alarms.Current = NO_ALARM;
    ErrState.Key = KEY_NONE;
    ErrState.Displayed = 0;
    clear_Alarm();
}

i32 manage_Disp_Alarm_Init_All() {
    const DisplayLock lock(mutex_Display);
    // From here on find_Row can find rows. While Alarms.Nb is 0 its loop doesn't run and every
    // search gives -1.
    Alarms.Nb = NB_ALARMS;
    clear_Table();
    ErrState.Power_On = 0;
    ErrState.Confirm_Fn = nullptr;
    return 0;
}

i32 manage_Disp_Alarm_Rm_All() {
    const DisplayLock lock(mutex_Display);
    clear_Table();
    hmi_Reset_SystCams_Error(-1);
    return 0;
}

// Answers only for components with a row of their own. One that was entered under the ERR_OTHER
// row gives false, even while that alarm is active.
bool is_Alarm_Raised(u16 component) {
    const DisplayLock lock(mutex_Display);
    const i32 row = find_Row(ERR_COMPONENT, component);
    return row >= 0 && Alarms.Active[row];
}

// Clears the whole table except for those of the given components whose alarm is active now. The
// functions called here lock mutex_Display again in the same thread, so the lock must allow
// nesting.
void keep_Alarms(std::vector<u16> components) {
    const DisplayLock lock(mutex_Display);
    const auto is_Over = [](u16 id) { return !is_Alarm_Raised(id); };
    // Must come before the table is cleared, because afterwards no alarm would count as raised. It
    // also ensures that find_Row below gives a valid row for each component that remains.
    components.erase(std::remove_if(components.begin(), components.end(), is_Over), components.end());
    const T_Alarms before = Alarms;
    manage_Disp_Alarm_Rm_All();
    for (const u16 id : components) {
        const i32 row = find_Row(ERR_COMPONENT, id);
        Alarms.Active[row] = 1;
        // Only the log mark is carried over, so that the alarm isn't logged a second time. The
        // mask of the boards, the value and the Over mark start again at 0.
        Alarms.Logged[row] = before.Logged[row];
    }
    if (!components.empty()) manage_Disp_Alarm();
}

// ---- Raising and removing
static bool is_Unit_Mot(const T_YarnTrapUnit& unit, u16 component) {
    return component == unit.ID_Mvt || component == unit.ID_Sel;
}
// Side of the yarn-trap unit that the motor belongs to, null = none.
static const char* get_Trap_Side(u16 component) {
    // A side is compared only if the machine has a motor there, so the numbers in an unused unit
    // can't match by chance.
    if (is_YT_Mot_L() && is_Unit_Mot(YarnTrap.Mot_L, component)) return "Left";
    if (is_YT_Mot_R() && is_Unit_Mot(YarnTrap.Mot_R, component)) return "Right";
    return nullptr;
}
u8 is_ID_St_YT_Mot(u16 component) { return get_Trap_Side(component) != nullptr; }

static const char* find_Guide_Name(u16 component) { // of its motor, null = none
    // The guides are numbered from 1 to Nb inclusive. If YG is null the loop ends at once and the
    // motor counts as unknown.
    for (i32 i = 1; YG && i <= YG_All.Nb; i++)
        if (YG[i].Mot.ID_St == component) return YG[i].Name;
    return nullptr;
}
// Never gives null, so note_Motor_Fault logs a guide motor even if no guide owns it. For a trap
// motor without a side it writes no line.
static const char* get_Guide_Name(u16 component) {
    const char* name = find_Guide_Name(component);
    return name ? name : "-";
}

// The codes are compared as whole values, not as bits: 1 and 2 have names, but a code of 3 gives
// "Unknown".
static const char* get_OverCurrent_Name(u16 code) {
    switch (code) {
    case 1: return "Over-current HW";
    case 2: return "Over-current SW";
    case 4: return "Over-current All Phases";
    case 8: return "Temperature";
    case 16: return "Over-current 1 Phase";
    default: return "Unknown";
    }
}

// Faults of guide and trap motors: which motor, and one log line.
static void note_Motor_Fault(i32 row, u16 error, const T_MsgRecord* msg) {
    const bool trap = error == INT_ERR_YT_OVERCURRENT || error == INT_ERR_YT_SYNC;
    const bool over_current = error == INT_ERR_YT_OVERCURRENT || error == INT_ERR_YG_OVERCURRENT;
    if (!trap && !over_current && error != INT_ERR_YG_SYNC) return;
    const u16 motor = msg->Word(6);
    // Stored before the search for the owner, so the alarm can show the motor's number even when
    // no log line is written.
    Alarms.Value[row] = motor;
    const char* owner = trap ? get_Trap_Side(motor) : get_Guide_Name(motor);
    if (!owner) return;
    if (over_current)
        LOG_ERROR("READ - ERR INTERNAL - %s OverCurrent - Value = %i (%s) on component %u (%s)\n",
                  trap ? "YT" : "YG", msg->Word(8), get_OverCurrent_Name(msg->Word(8)), motor, owner);
    else
        LOG_ERROR("READ - ERR INTERNAL - YG Synchro error - Component %u (%s)\n", motor, owner);
}

// Kind and number of the alarm that a message stands for.
static u8 read_Alarm(const T_MsgRecord* msg, u16* id) {
    // A missing message is treated as an unexpected answer, which has a row of its own. The caller
    // must still test the pointer before it reads boards or values from it.
    if (!msg) {
        LOG_ERROR("READ - manage_Disp_Alarm - pMsg == NULL");
        *id = INT_ERR_ANSWER;
        return ERR_INTERNAL;
    }
    if (msg->MT != MT_ERRORS && msg->MT != MT_GENERIC_IN && msg->MT != MT_GENERIC_OUT &&
        msg->MT != MT_YARN_FEEDER) {
        *id = msg->pP[2];
        // The only row of type ERR_COMMON is the one for ERR_OTHER, so such a message ends up
        // there and is shown with the boards that sent it.
        return ERR_COMMON;
    }
    *id = msg->Word(2);
    // What is left is a component number, except for messages of MT_ERRORS with the function for
    // internal errors. Only those go on to the shock and motor cases below.
    if (msg->MT != MT_ERRORS || msg->FunctionNb() != ERR_INTERNAL_FN) return ERR_COMPONENT;
    if (*id == INT_ERR_SHOCK) { // the alarm shows where the carriage has hit something
        Shock.Mask = static_cast<u32>(msg->Slaves);
        Shock.Pos = msg->Word(6);
        Shock.Info = msg->pP[8];
        Shock.Level = msg->pP[9];
    }
    // The boards report motors of yarn traps with the errors of guide motors; only the component differs.
    if (is_ID_St_YT_Mot(msg->Word(6))) {
        // The change matters beyond the text: the rows for guide motors only reset the boards'
        // errors after the acknowledgement, while those for trap motors end the run. It has to
        // happen before the caller searches the row.
        if (*id == INT_ERR_YG_OVERCURRENT) *id = INT_ERR_YT_OVERCURRENT;
        if (*id == INT_ERR_YG_SYNC) *id = INT_ERR_YT_SYNC;
    }
    return ERR_INTERNAL;
}

// Enters an alarm reported by a board: read_Alarm gives type and number, find_Row the row, and
// manage_Disp_Alarm decides what is shown. The new alarm appears at once only if none is being
// held and no active row stands before it.
i32 manage_Disp_Alarm_Ins_Msg(const T_MsgRecord* msg) {
    const DisplayLock lock(mutex_Display);
    u16 id;
    const u8 type = read_Alarm(msg, &id);
    i32 row = find_Row(type, id);
    if (row >= 0 && type == ERR_INTERNAL && msg) note_Motor_Fault(row, id, msg);
    if (row < 0) {
        // Without a row there is no fixed text, so it is written into the alarm line here. The
        // code for show_Written below then saves it under the common row.
        if (type == ERR_COMPONENT && find_Guide_Name(id))
            disp_Alarm_YarnGuides(id, msg ? static_cast<u8>(msg->Word(7)) : 0);
        else if (type == ERR_COMPONENT)
            disp_Alarm_Component(id);
        LOG_ERROR("manage_Disp_Alarm_Ins_Msg - Erreur non geree.");
        LOG_ERROR("Type = %s   ID_Err = %s",
                  type == ERR_INTERNAL    ? "ERR_INTERNAL"
                  : type == ERR_COMPONENT ? "ERR_COMPONENT"
                                          : "ERR_COMMON",
                  get_Component_Name(id));
        row = find_Row(type, ERR_OTHER);
    }
    if (row >= 0) {
        Alarms.Active[row] = 1;
        // The cause is back. If the alarm is still on the screen after its cause had gone, it must
        // no longer count as over, or an acknowledgement would treat it as finished.
        Alarms.Over[row] = 0;
        // Boards are collected, not replaced: if two boards report the same error one after the
        // other, the alarm names both.
        if (msg) Alarms.Slaves[row] |= msg->Slaves;
        if (Alarm_Priority[row].Show == show_Written) {
            // Pending tells that a text already waits in the alarm line. Only without one is the
            // general text for the component written, so a more exact text isn't overwritten.
            if (!Screen.Alarm.Pending) disp_Alarm_Component(id);
            // Components without a row share one row, so a later one replaces the text of an
            // earlier one that is still active.
            Written[row] = Screen.Alarm;
            Alarms.Logged[row] = 1;
        }
    }
    return manage_Disp_Alarm();
}

// Enters an alarm that the program itself raises. The boards are added to those already in the
// row; show_Board names them, for instance when boards don't answer.
i32 manage_Disp_Alarm_Ins_Appl(u16 number, u64 boards) {
    const DisplayLock lock(mutex_Display);
    const i32 row = find_Row(ERR_APPL, number);
    if (row >= 0) {
        Alarms.Active[row] = 1;
        Alarms.Slaves[row] |= boards;
    } else {
        disp_Alarm_Appl(ERR_OTHER);
        LOG_ERROR("READ - manage_Disp_Alarm_Ins_Appl (ID_Err  = %u)\n", number);
    }
    return manage_Disp_Alarm();
}

// After a short trip of the safety chain POWER_CTRL may not report the return of the power.
static void note_Power(u16 component) {
    // The result of find_Row is used as an index without a test, so each component in Power_Chain
    // must have a row in the table.
    const auto is_Tripped = [](u16 id) { return Alarms.Active[find_Row(ERR_COMPONENT, id)] != 0; };
    if (cuts_Power(component) && std::none_of(std::begin(Power_Chain), std::end(Power_Chain), is_Tripped))
        ErrState.Power_On = 1;
}

// Called when a watched input reports that its error is gone. The message must not be null, and
// components without a row change nothing in the table.
i32 manage_Disp_Alarm_Rm_Msg(const T_MsgRecord* msg) {
    const u16 component = msg->Word(2);
    set_Buzzer_Off();
    const DisplayLock lock(mutex_Display);
    if (component == POWER_CTRL) ErrState.Power_On = 1;
    const i32 row = find_Row(ERR_COMPONENT, component);
    if (row >= 0) {
        hmi_Reset_SystCams_Error(component);
        // An alarm that the operator is being asked to acknowledge stays active and is only marked
        // as over. Others are removed at once, so one that was waiting behind the displayed alarm
        // may never be seen.
        if (ErrState.Displayed && Alarms.Current == row) {
            Alarms.Over[row] = 1;
        } else {
            Alarms.Active[row] = Alarms.Logged[row] = 0;
            Alarms.Slaves[row] = 0;
        }
        // Must follow the removal, because note_Power looks at which rows of the power chain are
        // still active, this one included.
        note_Power(component);
    }
    return manage_Disp_Alarm();
}

// ---- Choosing and showing
static i32 show_None() {
    clear_Alarm();
    disp_SupplyFault();
    send_Out_Now(STATE_LMP, 1);
    set_Buzzer_Off();
    // Without a callback a press of the button would not be handled, so both are watched again as
    // soon as one of them has none.
    if (!Component[MAN_BUTTON].Callback.load() || !Component[AUTO_BUTTON].Callback.load()) watch_ManAuto();
    return 0;
}

// answered: a row that was just acknowledged while its cause lasts. It is shown again, but doesn't block.
static i32 show_First(i32 answered) {
    const DisplayLock lock(mutex_Display);
    // An alarm that is being held isn't replaced, not even by one of higher priority. The new one
    // stays active in the table and gets its turn at the next call after Displayed has been reset.
    if (ErrState.Displayed == 1) return 1;
    i32 current = 0;
    while (current < Alarms.Nb && !Alarms.Active[current]) current++;
    Alarms.Current = current < Alarms.Nb ? current : NO_ALARM;
    if (Alarms.Current == NO_ALARM) return show_None();

    const T_AlarmRow& row = Alarm_Priority[current];
    clear_Alarm();
    Screen.Alarm.Logged = Alarms.Logged[current]; // logged once, though shown after every change of the table
    if (row.Show) row.Show(current, row.Text);
    Screen.Alarm.Logged = 0;
    Alarms.Logged[current] = 1;
    bool passing = row.How & PASSING;
    // Lamp and buzzer stay on after this call. show_None sets the lamp back, and the buzzer is
    // already silenced when an input reports that its error is gone.
    if (row.Type == ERR_COMPONENT && row.ID == COMB_SEC_H1) {
        send_Out_Now(STATE_LMP, 3);
        set_Buzzer_On();
    }
    // Overrides the table's PASSING for this cover. In automatic mode with the carriage moving,
    // passing becomes false and the alarm is held; in manual mode or at a standstill it only shows
    // its text.
    if (row.Type == ERR_COMPONENT && row.ID == OPTICAL_UP_YARN_SEC)
        passing = McState.CarMode == CAR_MODE_MANUAL || McState.CarMvt == CAR_MVT_STOP ||
                  McState.CarMvt == CAR_MVT_INITIALIZED;
    // Without the exception for answered, an alarm whose cause lasts would be held again right
    // after each acknowledgement and the operator could not get past it.
    if (!passing && current != answered) hold_Alarm();
    return 1;
}
i32 manage_Disp_Alarm() { return show_First(NO_ALARM); }

// For an alarm that is on the screen but not in the table. With Current at NO_ALARM the
// acknowledgement finds no row, so it neither clears nor re-arms a table alarm that was shown
// before.
void hold_OwnAlarm() {
    const DisplayLock lock(mutex_Display);
    Alarms.Current = NO_ALARM;
    hold_Alarm();
}

// ---- Acknowledgement. The boards report a watched input only once, so it must be watched again.
static void rearm(const T_AlarmRow& row) {
    const auto has = [&](T_Rearm what) { return (row.Rearm & what) == what; };
    // The reset of the boards' errors stands before the test for watched inputs, so it is sent
    // even after the end of a run. Everything that watches an input again is dropped in that case.
    send_Now([&](i32 buffer, T_Chain& chain) {
        if (has(REARM_BOARDS)) chain.add(cmd_ResetErr_Internal(buffer, Broadcast[CAN_A].Mask, 0));
        if (!are_Inputs_Watched()) return; // the run has ended meanwhile
        if (has(REARM_CAMS)) cmd_InsSecurity_Run_SystCams(buffer, chain);
        if (has(REARM_SECURITY)) cmd_InsSecurity_Run(buffer, chain);
        if (has(REARM_SINKERS)) cmd_InsSecurity_Run_Sinker(buffer, chain);
        // REARM_SUPPLY is 96 and so contains the 32 of REARM_WARNING. Acknowledging a supply fault
        // therefore also runs the last two steps, which stop watching the warning.
        if (has(REARM_SUPPLY)) {
            cmd_InsSecurity_AlimCtrl(buffer, chain);
            chain.add(cmd_Out(buffer, POWER_VAL, 1, ANSWER_WANTED));
            ALIM_WARN_Ctrl = 0;
        }
        if (!has(REARM_WARNING)) return;
        Component[ALIM_WARN].Callback = nullptr;
        chain.add(cmd_Unwatch(buffer, ALIM_WARN));
    });
    if (has(REARM_CAMS)) hmi_Reset_SystCams_Error(row.ID);
    if (has(REARM_BUTTONS)) watch_ManAuto();
    // Only during a run: after it, MAN may still have to move the carriage to its place.
    if (has(STOP_RUN) && is_Machine_Running()) ctrl_Run_Stop();
}

// Acknowledges the alarm on the screen, re-arms what its row asks for and shows the next one.
// Nothing in this function resets ErrState.Displayed, and show_First chooses no further alarm
// while that is 1.
i32 manage_Disp_Alarm_Rm_Diplayed() {
    const T_AlarmRow* row = nullptr;
    i32 answered = NO_ALARM;
    {
        const DisplayLock lock(mutex_Display);
        const i32 current = Alarms.Current;
        // A passing alarm is kept as long as its cause lasts. Once it is marked as over it takes
        // the other branch and is cleared like an ordinary one.
        if (current >= 0 && (Alarm_Priority[current].How & PASSING) && !Alarms.Over[current]) {
            answered = current; // for instance an open cover: the text still says why AUTO does nothing
        } else if (current >= 0 && Alarms.Active[current]) {
            row = &Alarm_Priority[current];
            // The row must be cleared before rearm() has its inputs watched again. An input still
            // in error can report immediately, and clearing afterwards would wipe out that new
            // alarm.
            clear_Row(current);
        }
    }
    if (row) {
        // Runs without the lock, so that a message arriving meanwhile can enter its alarm. The
        // pointer stays valid because it points into the constant table.
        rearm(*row);
        sched_yield(); // an input that is still in error may report now
    }
    return show_First(answered);
}

// Gives 1 if the press has been used up as an acknowledgement, and 0 if it keeps its normal
// meaning. That needs a held alarm with BY_MAN, a stopped carriage and no stop code waiting.
i32 manage_Disp_Alarm_Rm_Diplayed_From_MAN_Button(u16 state) {
    {
        const DisplayLock lock(mutex_Display);
        const i32 row = Alarms.Current;
        if (state != 1 || ErrState.Displayed != 1 || McState.CarMode != CAR_MODE_STOP ||
            NC_Waiting_StopCode() || row < 0 || !Alarms.Active[row] || !(Alarm_Priority[row].How & BY_MAN))
            return 0;
        ErrState.Key = KEY_OK;
        // Has to be 0 before manage_Disp_Alarm is called below, because show_First returns at once
        // while an alarm counts as displayed.
        ErrState.Displayed = 0;
        clear_Row(row);
    }
    // Sent for every row with BY_MAN, without looking at its Rearm. A new row with this flag
    // therefore gets only the safety inputs and the buttons back, whatever else its Rearm names.
    send_Now(cmd_InsSecurity_Run);
    manage_Disp_Alarm();
    watch_ManAuto();
    return 1;
}

// Compares for equality, which works because no row combines STOP_RUN with another action. A
// combined value would need a mask test here, as in rearm().
bool ends_Run_Displayed() {
    const DisplayLock lock(mutex_Display);
    return Alarms.Current >= 0 && Alarm_Priority[Alarms.Current].Rearm == STOP_RUN && is_Machine_Running();
}

// Gives the number without its type, so internal error 3 and application alarm 3 look alike to the
// caller. NB_COMPONENT_NAMES stands for no table alarm, including one held by hold_OwnAlarm.
i32 get_IDSt_Alarm_Current_Display() {
    const DisplayLock lock(mutex_Display);
    return Alarms.Current >= 0 ? Alarm_Priority[Alarms.Current].ID : NB_COMPONENT_NAMES;
}
