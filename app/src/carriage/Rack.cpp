/*
 * Converts racking values into motor steps, brings the racking bed to its reference and offers the
 * pages for settings, offset and motor test. The record Racking is shared by all of it:
 * init_Variables_Racking fills it from the configuration and derives the step factors, which the
 * conversions and moves then use, so it must run first. After that init_Rack makes the position
 * known, and Init_Needed stays 1 until this has succeeded. The pages change the same record, and
 * update_Variables_Racking writes it back and passes two of the speeds on to the motor's board.
 */
#include "carriage/Rack.h"
#include "Clock.h"
#include "Log.h"
#include "carriage/BatteryRun.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Download.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/NeedleBed.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "devices/Power.h"
#include "gui/Keycode.h"
#include "gui/utf8.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/SlaveSoftware.h"
#include "hmi/Zones.h"
#include "program/MDP.h"
#include "program/RackingMDP.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnGuides.h"
#include <algorithm>

// Motor steps from the middle to either end.
static i32 max_Steps() { return Racking.Mot_Steps * Racking.Pos_Max / Racking.Mot_Mm; }

// Value 100 is the middle and each unit is half a needle. Steps_HalfNeedle holds 16 times the
// steps of half a needle, so that less is lost by rounding: with 2322, value 103 gives 3 * 2322 /
// 16 = 435 steps, not 3 * 145.
static i32 steps_Of(i32 value) { return (value - 100) * Racking.Steps_HalfNeedle / 16; }

// Offset and corrections don't count here. With 400 steps per 5 mm and a travel of 30 mm the limit
// is 2400 steps: at 2322, value 116 gives 2322 and fits, 117 gives 2467 and doesn't.
bool can_Rack(i32 value) { return std::abs(steps_Of(value)) <= max_Steps(); }
bool check_Racking(i32 value, const std::string& name) {
    if (can_Rack(value)) return true;
    // Rounded up, so that the number shown is greater than the limit even when the racking exceeds
    // it by a single step: 2401 steps show as 31 > 30.
    const i32 mm = (std::abs(steps_Of(value)) * Racking.Mot_Mm + Racking.Mot_Steps - 1) / Racking.Mot_Steps;
    get_Str_Confirmation(((name.empty() ? "" : name + ": ") + comment_Text(TXT_LARGEST_RACKING) + " (" +
                          std::to_string(mm) + " > " + std::to_string(Racking.Pos_Max) + ")")
                             .c_str(),
                         TXT_PRESS_OK, ASK_OK);
    return false;
}

// Doesn't limit the result: the caller must know that the value fits, for instance from can_Rack.
i16 rack_MotPos(i32 value) { return static_cast<i16>(steps_Of(value) + Racking.Offset); }

// The correction and the extra steps may carry a valid racking beyond the travel, so the sum is
// clamped. Offset is added afterwards and isn't part of the limit: with 2400 steps and an offset
// of 20 the largest target is 2420.
i16 rack_MotPos(const T_CmdRacking& racking, i32 more) {
    const i32 steps = steps_Of(racking.Value) + get_ParamValue(static_cast<u16>(racking.Correction)) + more;
    return static_cast<i16>(Racking.Offset + std::clamp(steps, -max_Steps(), max_Steps()));
}

T_CmdEntry* cmd_Rack_Shock_Off(i32 buffer) {
    const u64 Boards = boards_of(Racking.Front ? CAR_BOARD_ENC_F : CAR_BOARD_ENC_B);
    return cmd_Enable_Shock(buffer, Boards, 0, POS_NOW, 0);
}
T_CmdEntry* cmd_Rack_Move(i32 buffer, u8 Function, i16 Target) {
    return cmd_Move(buffer, RACK_MOT, Target, static_cast<u16>(Racking.Vel), RACK_MOT_RAMP, 0, Function);
}

// ---- Settings

static const T_Setting CONF[] = {
    {"Pos_Max", &Racking.Pos_Max},
    {"Front", &Racking.Front, 0},
};
static const T_Setting CONST[] = {
    {"Offset", &Racking.Offset, 0},
    {"StopOn_NbHalfNeedle", SET_SHORT, &Racking.StopOn_NbHalfNeedle},
    {"Racking_Machine_Correction", SET_BOOL, &Racking.Racking_Machine_Correction, 0},
};
// Older files have the settings of the racking check here instead of under NeedleBed.
static const T_Setting OLD_CHECK[] = {
    {"Enable", SET_BOOL, &Racking.Check_Enable},
    {"Checking_Offset", &Racking.Checking_Offset},
    {"Checking_Den", &Racking.Checking_Den},
    {"Checking_Num", &Racking.Checking_Num},
    {"Checking_Hysteresis_LR", &Racking.Checking_Hysteresis_LR},
    {"Checking_Hysteresis_RL", &Racking.Checking_Hysteresis_RL},
};
// These speeds belong to the component RACK_MOT in the configuration, not to the Racking section,
// and so have their own table.
static const struct {
    u32 Param;
    T_Field Field;
    u16 Default;
} VELOCITIES[] = {
    {IDP::Vel, &Racking.Vel, 5000},
    {IDP::Vel_Init, &Racking.Vel_Init, 1000},
    {IDP::Vel_StartStop, &Racking.Vel_StartStop, 1000},
};

static void take_Old_Check() {
    ConfigCursor cursor;
    if (find_Path({"Racking", "Const"})) return;
    // Exactly the values of a check that was never set. Anything else came from NeedleBed and wins
    // over the old place, so those settings must have been read before this runs.
    const bool none = !Racking.Check_Enable && Racking.Checking_Offset == -32768 &&
                      Racking.Checking_Den == 1 && Racking.Checking_Num == 1 &&
                      !Racking.Checking_Hysteresis_LR && !Racking.Checking_Hysteresis_RL;
    if (none) read_Attributes(OLD_CHECK);
    bool found = false;
    // The old attributes are removed even when their values aren't taken. The |= makes the loop go
    // through all of them instead of ending at the first one found.
    for (const T_Setting& setting : OLD_CHECK) found |= remove_Attribute(&Config, setting.Name) == 0;
    if (none && found) write_Settings({"NeedleBed", "Const"}, OLD_CHECK);
}

static void set_Pos_Max() {
    // 12.7 mm is half an inch, so this is the travel in half needles, rounded down: gauge 7 and 30
    // mm give 2100 / 127 = 16.
    Racking.Pos_Max_HalfNeedle = static_cast<u16>(Mc.Gauge * Racking.Pos_Max * 10 / 127);
}

i32 init_Variables_Racking() {
    // Defaults come before the files are read, so a setting that is missing there keeps its
    // default. Mc.Gauge, Cnt.Per_Needle and YG_All.With_Motor must be known by now.
    set_Defaults(CONF);
    set_Defaults(CONST);
    Racking.Mot_Mm = 5;
    Racking.Mot_Steps = 400;
    Racking.Pos_Max = YG_All.With_Motor ? 42 : 30;
    Racking.StopOn_NbHalfNeedle = static_cast<u16>(Mc.Gauge);
    // Neither number is a possible place of the bed: the position is unknown until init_Rack has
    // run.
    Racking.Pos = INT32_MIN;
    Racking.MotPos = -32768;
    Racking.Init_Needed = 1;
    const i32 status = read_Settings({"Racking", "Conf"}, CONF);
    read_Settings({"Racking", "Const"}, CONST);
    // Must come before Rack_Mul and Rack_Div are computed, because it may still change
    // Checking_Den and Checking_Num.
    take_Old_Check();
    for (const auto& velocity : VELOCITIES) {
        velocity.Field.set(velocity.Default);
        read_Components_ConfigFile(RACK_MOT, "Conf", velocity.Param, velocity.Field);
    }
    // Steps of half a needle times 16. Gauge 7 with 400 steps per 5 mm: 812800 / 7 / 5 / 10 =
    // 2322, which is 145 steps or 1.8 mm.
    Racking.Steps_HalfNeedle = Racking.Mot_Steps * 2032 / Mc.Gauge / Racking.Mot_Mm / 10;
    set_Pos_Max();
    Racking.Rack_Mul = Racking.Checking_Den * Racking.Steps_HalfNeedle;
    // The 16 cancels the one in Steps_HalfNeedle, so Mul / Div is motor steps per count, scaled by
    // Den / Num.
    Racking.Rack_Div = Racking.Checking_Num * (Cnt.Per_Needle / 2) * 16;
    Cnt.ID_Cnt = Racking.Front == 1 ? SEL_COUNT_B : SEL_COUNT_F;
    init_Variables_RackingCorrections();
    return status;
}

static i32 update_Variables_Racking() {
    my_assert_Text(write_Settings({"Racking", "Conf"}, CONF) == 0, "Status == 0");
    my_assert_Text(write_Settings({"Racking", "Const"}, CONST) == 0, "Status == 0");
    // Pos_Max may have been changed on the page, and the range of StopOn_NbHalfNeedle depends on
    // the derived value.
    set_Pos_Max();
    for (const auto& velocity : VELOCITIES) {
        update_Components_ConfigFile(RACK_MOT, "Conf", velocity.Param, velocity.Field);
        // Vel is sent with every move command, so the board needs only the other two.
        if (velocity.Param != IDP::Vel)
            update_Conf_OnSlave(RACK_MOT, velocity.Param, static_cast<u16>(velocity.Field.get()));
    }
    return 0;
}

// ---- The motor

static i32 move_Rack(i32 target, u8 relative) {
    // Leaves Racking.Pos and MotPos alone: callers that need them must set them.
    return move_Mot_Static(RACK_MOT, static_cast<i16>(target), Racking.Vel, RACK_MOT_RAMP, relative);
}

static void show_Failure(i32 status) {
    // A timeout has its own message from show_Timeout; the alarm of the initialisation is for the
    // other errors. Status 0 raises none.
    if (show_Timeout(status, boards_of(RACK_MOT)) != ANS_ERR_TIMEOUT && status) disp_Alarm_Rack_Init();
}

// After a battery run: tells the motor where the bed stands.
static i32 init_Rack_Restore() {
    Racking.Init_Needed = 1;
    if (!component_exists(RACK_MOT)) return 0;
    const i32 status = init_Mot_Restore_Static(RACK_MOT, Work.Saved_Racking.MotPos);
    if (status) {
        show_Failure(status);
    } else {
        // Taken over only once the motor has accepted the position. After a failure Init_Needed
        // stays 1.
        Racking.Pos = Work.Saved_Racking.Value;
        Racking.MotPos = Work.Saved_Racking.MotPos;
        Racking.Init_Needed = 0;
    }
    return status;
}

i32 init_Rack(i16* value) {
    // Needs both a saved panel and a saved position that is known. On this way *value isn't
    // written.
    if (get_SavedPanel_State() == 1 && Work.Saved_Racking.MotPos != -32768) return init_Rack_Restore();
    Racking.Init_Needed = 1;
    if (!component_exists(RACK_MOT)) return 0;
    i32 status = init_Mot_Static(RACK_MOT, 0, value);
    if (status == 0) {
        // The motor now counts from its reference. Racking 100 lies Offset steps away from it,
        // hence the move; if that fails, MotPos stays 0 and Init_Needed stays 1.
        Racking.Pos = 100;
        Racking.MotPos = 0;
        sleep_ms(50);
        status = move_Rack(Racking.Offset, 0);
    }
    if (status) {
        show_Failure(status);
    } else {
        Racking.MotPos = Racking.Offset;
        Racking.Init_Needed = 0;
    }
    return status;
}

// ---- Pages

u16 hmi_Init_Rack() {
    return hmi_Init_Device(MENU_RACKING, [] {
        // Checked first, so that the saved panel isn't given up when there is no power. It must be
        // cancelled before init_Rack, which would otherwise choose the restore.
        if (ctrl_Power() != 1) return -1;
        cancel_Panel_Saved();
        return init_Rack(nullptr);
    });
}

u16 ctrl_Conf_Racking(u8*) {
    static T_SettingsPage page{MENU_RACKING, update_Variables_Racking, CONFIGURATION};
    return page.run({
        line_YesNo(TXT_FRONT_BED_RACKS, Racking.Front).locked(),
        line_Value(TXT_RACKING_TRAVEL, Racking.Mot_Mm, 0, 0).locked(),
        line_Value(TXT_RACKING_STEPS, Racking.Mot_Steps, 0, 0).locked(),
        line_Value(TXT_LARGEST_RACKING, Racking.Pos_Max, 0, 50).locked(is_Machine_Running),
        line_Value(TXT_SPEED, Racking.Vel, 1000, 6000),
        line_Value(TXT_MOTOR_INIT_SPEED, Racking.Vel_Init, 1000, 6000),
        line_Value(TXT_START_STOP_SPEED, Racking.Vel_StartStop, 250, 6000),
    });
}

i32 rack_Aside() {
    i32 status = init_Rack(nullptr);
    if (status != 0) return status;
    Racking.Pos = 99;
    // Half a needle below racking 100, the same place as rack_MotPos(99): offset 20 and 145 steps
    // give -125.
    Racking.MotPos = static_cast<i16>(Racking.Offset - Racking.Steps_HalfNeedle / 16);
    sleep_ms(50);
    status = move_Rack(Racking.MotPos, 0);
    show_Failure(status);
    return status;
}

static bool moves_Or_Confirm(i32 status) {
    if (status != 0) confirm_Alarm();
    return status == 0;
}

static bool is_Offset_Right() {
    char text[TEXT_SIZE];
    const i32 length = get_TextComment(TXT_RACKING_ADJUSTMENT, text);
    utf8_print(text + length, sizeof text - static_cast<size_t>(length), " %d", Racking.Offset);
    return get_Str_Confirmation(text, TXT_IS_RACKING_CORRECT, ASK_CHOICE) == 1;
}

// Moves the bed after every value that the operator enters, until he confirms that the racking is right. The old offset
// stays when he enters none, and when the bed doesn't get there.
static i32 edit_Offset() {
    const i32 limit = max_Steps();
    // Without the motor the number is just entered, and nothing moves.
    if (!component_exists(RACK_MOT))
        return get_Short_Value_FromHMI(TXT_RACKING_OFFSET, &Racking.Offset, -limit, limit);
    if (!get_Confirmation(TXT_BED_WILL_MOVE, ASK_CHOICE)) return 0;
    if (!wait_Power()) return 0;
    moves_Or_Confirm(rack_Aside()); // an old offset that the bed cannot reach can be corrected, too
    const i16 before = Racking.Offset;
    i32 offset = before;
    bool right = false;
    while (!right && get_Int_Value_FromHMI(TXT_RACKING_OFFSET, &offset, -limit, limit)) {
        // Set before the move, because both init_Rack and rack_Aside compute their targets from
        // it.
        Racking.Offset = static_cast<i16>(offset);
        if (!moves_Or_Confirm(rack_Aside())) break;
        right = is_Offset_Right();
    }
    if (!right) Racking.Offset = before;
    // Brings the bed from 99 back to 100, with the offset that is finally valid.
    moves_Or_Confirm(init_Rack(nullptr));
    // Confirming the old number again counts as no change.
    return Racking.Offset != before;
}

static i32 edit_Corrections() {
    if (FileManage.Keep_MDP_Mode) {
        get_UserConfirmation(TXT_NOT_WHILE_CARRIED_OVER);
        return 0;
    }
    // The answer is already in the setting when the branches below run. After a no, the operator
    // still chooses whether the stored corrections are deleted or only no longer used.
    if (!get_YesNo_Value_FromHMI(TXT_KEEP_RACKING_CORRECTIONS, &Racking.Racking_Machine_Correction)) return 0;
    if (Racking.Racking_Machine_Correction) {
        Open_Racking_MDP();
        Update_Racking_MDP(); // so that corrections of the loaded program are kept too
    } else if (get_Confirmation(TXT_DELETE_RACKING_CORRECTIONS, ASK_YES_NO)) {
        Delete_Racking_MDP();
    } else {
        exit_Variables_RackingCorrections();
    }
    return 1;
}

u16 ctrl_Const_Racking() {
    static T_SettingsPage page{MENU_RACKING, update_Variables_Racking, CONSTANTS, while_Knitting};
    return page.run({
        line_Value(TXT_RACKING_OFFSET, Racking.Offset, 0, 0).locked(is_Machine_Running).edit(edit_Offset),
        line_Value(TXT_RACKING_WAITED_FOR, Racking.StopOn_NbHalfNeedle, 0, Racking.Pos_Max_HalfNeedle),
        line_YesNo(TXT_KEEP_RACKING_CORRECTIONS, Racking.Racking_Machine_Correction).edit(edit_Corrections),
    });
}

// The boards must know the messages of the racking check.
static bool can_Boards_Check() {
    if (is_Model(MODEL_BASIC, MODEL_HUX)) return check_Slave_Software(4, "VLM_00.1.0.52", 1, 1) == 0;
    if (is_Model(MODEL_FOUR_CAMS, MODEL_QUILMO)) return check_Slave_Software(4, "VLM_00.1.0.53", 1, 1) == 0;
    if (Mc.DEZ_Type >= MODEL_ROTKA && Mc.DEZ_Type <= MODEL_VELKOR_WEAVING)
        return check_Slave_Software(3, "QDRT_03.1.0.16", 1, 1) == 0;
    // Other models need no particular software.
    return true;
}

static i32 edit_Check() {
    // Boards with too old software prevent switching the check on, but one that is on can still be
    // switched off.
    if (!can_Boards_Check() && !Racking.Check_Enable) return 0;
    if (!get_YesNo_Value_FromHMI(TXT_RACKING_CHECK, &Racking.Check_Enable)) return 0;
    LOG_USER(" Racking Check Security : %s", Racking.Check_Enable ? "Enable" : "Disable");
    return 1;
}

u16 ctrl_Const_NeedleBed() {
    static T_SettingsPage page{MENU_NEEDLE_BED, update_Variables_NeedleBed, CONSTANTS, while_Knitting};
    // -32768 means that no offset has been determined: the check can't be edited then, and the
    // page shows a dash.
    const bool calibrated = Racking.Checking_Offset != -32768;
    return page.run({
        line_YesNo(TXT_RACKING_CHECK, Racking.Check_Enable)
            .locked([=] { return !calibrated; })
            .edit(edit_Check),
        line_Text(TXT_RACKING_CHECK_OFFSET, calibrated ? std::to_string(Racking.Checking_Offset) : "-"),
    });
}

// ---- Motor test

static i32 hmi_Rack_Loop(i16 distance, u16 stopKey) {
    // Otherwise a key pressed earlier could end the cycle at once.
    drain_Keys();
    i32 status = init_Rack(nullptr);
    if (status == 0) {
        status = move_Rack(distance, 1);
        sleep_ms(2000);
    }
    // The first move goes from the middle to one side, each later one across to the other: with
    // 300 the bed goes to +300, then by -600 to -300, then by +600 back, all relative to Offset.
    i32 step = -2 * distance;
    u16 key = KEY_NONE;
    while (status == 0 && !ErrState.Displayed && !ErrState.Displayed_Esc && McState.Run && key != stopKey &&
           key != KEY_ESC && key != KEY_ROOT && !is_IconKey(key)) {
        status = move_Rack(step, 1);
        step = -step;
        sleep_ms(2000);
        // Read once per stroke, after the pause, so a stop key takes effect only when the stroke
        // is over.
        if (status == 0) key = get_Touch_Function(get_Keycode());
    }
    // Ends in the middle again, at racking 100. After a failure the bed isn't moved any more.
    return status ? status : init_Rack(nullptr);
}

static i32 test_Reference() {
    i16 value = 0;
    const i32 status = init_Rack(&value);
    if (status == 0) confirm_Lost_Steps(value);
    return status;
}

u16 hmi_Test_Mot_Racking() {
    cat_Prompt(MENU_RACKING);
    cancel_Panel_Saved();
    if (!component_exists(RACK_MOT) || !has_Power()) return KEY_ESC;
    const auto build = [] {
        static constexpr u32 TITLES[] = {MENU_MOTORS, MENU_RACKING};
        Show_Title(TITLES, 2);
        disp_Function_Nb(KEY_F1, FN_MOVE_TO, 0);
        disp_Function_Nb(KEY_F2, FN_MOVE_BY, 0);
        disp_Function_Nb(KEY_F3, FN_CYCLE, 0);
        disp_Function_Nb(KEY_F4, FN_INITIALISE, 0);
    };
    // Follows the torque of the motor for the label of F6 and for leaving the page; every action
    // that moves the bed sets it.
    bool torque = false;
    i32 status = 0;
    const auto pressed = [&](u16 key) {
        if (key == KEY_F4) {
            torque = true;
            status = test_Reference();
        } else if (key == KEY_F6) {
            torque = !torque;
            status = set_Mot_EnableTorque_Static(RACK_MOT, torque);
        } else if (key <= KEY_F3) {
            // F2 goes on from where the bed stands, F3 as far to either side of racking 100.
            const i32 limit = key == KEY_F3 ? max_Steps() - std::abs(Racking.Offset) : max_Steps();
            i16 place = 0;
            // F2 enters a distance, so its range is shifted by the present place: limit 2400 at
            // place 500 allows -2900 to 1900. For F1 and F3 place stays 0.
            if (key == KEY_F2) get_Mot_Position_Static(RACK_MOT, &place);
            i32 distance = 0;
            if (!get_Int_Value_FromHMI(TXT_RACKING, &distance, -limit - place, limit - place) || !distance)
                return;
            // Reached only with a number other than 0; leaving the entry or entering 0 changes
            // nothing.
            torque = true;
            status = key == KEY_F3 ? hmi_Rack_Loop(static_cast<i16>(distance), KEY_F3)
                                   : move_Rack(distance, key == KEY_F2);
        } else {
            return;
        }
        if (status == 0) return;
        show_Failure(status);
        confirm_Alarm();
    };
    const auto show_Torque = [&] {
        disp_Function_Nb(KEY_F6, torque ? FN_TORQUE_ON : FN_TORQUE_OFF, !torque);
    };
    const u16 key = run_PicturePage({0, build, nullptr, show_Torque, nullptr, pressed});
    // Not after a failed last action: no further command is sent to the motor then.
    if (torque && status == 0) set_Mot_EnableTorque_Static(RACK_MOT, 0);
    return key;
}
