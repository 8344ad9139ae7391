// Yarn pickers: arms on both sides of the bed that suck the yarn ends away.
#include "Clock.h"
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/knitting/Sinker.h"
#include "devices/yarn/YarnTraps.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/YarnDevices.h"

// Drives the two picker motors, records their vacuums and adapts the ends of a pass to them.
// During a run, commands are built into the pass being calculated; outside passes the static calls
// move the motors directly, for homing and for the test page. Requests to adapt a pass arrive as
// flags in YarnPick, which calc_CarPos_ForYarnPick turns into new values for CarPos_L and CarPos_R
// and then clears. Homing clears the same flags, so no old request reaches the next run.
T_CmdEntry* move_YarnPick(u16 motor, i16 target, i32 position) {
    T_CmdEntry* move = cmd_Move(CmdManage.CALC_CurrentIndex, motor, target, static_cast<u16>(YarnPick.Vel),
                                YPICK_MOT_RAMP, 0, ANSWER_WANTED, static_cast<u16>(position));
    move->pFn_AnsErr = manage_Alarm_Motor;
    return move;
}
T_CmdEntry* home_YarnPick(u16 motor, i32 position) {
    T_CmdEntry* home = cmd_Init_Mot(CmdManage.CALC_CurrentIndex, boards_of(motor), ANSWER_WANTED, motor,
                                    static_cast<u16>(position), 1);
    home->pFn_AnsErr = manage_Alarm_Motor;
    return home;
}

// The component in the answered command tells which side is meant, so one handler pair serves both
// vacuums. The command must belong to one of these two outputs.
static i32 set_Vacuum(const T_CmdEntry* pCmd, u8 On) {
    const u16 ID_St = component_of(pCmd);
    if (ID_St == YARN_VAC_R) {
        YarnPick.Vac_R = On;
        return 0;
    }
    my_assert(ID_St == YARN_VAC_L);
    YarnPick.Vac_L = On;
    return 0;
}
i32 manage_YarnPick_On(T_CmdEntry* pCmd) { return set_Vacuum(pCmd, 1); }
i32 manage_YarnPick_Off(T_CmdEntry* pCmd) { return set_Vacuum(pCmd, 0); }

// ---- Outside passes

static constexpr u16 MOTORS[] = {YPICK_MOT_R_H1, YPICK_MOT_L_H1};

// Side 0 is the right picker, 1 the left, as in MOTORS. A picker that is switched off or not
// fitted returns 0, so it counts as success and doesn't hold up the other side.
static i32 init_YarnPick(i32 side) {
    const u16 motor = MOTORS[side];
    if (!YarnPick.Enable || !component_exists(motor)) return 0;
    i32 status = init_Mot_Static(motor, 1, nullptr);
    if (status == 0) {
        sleep_ms(50);
        status = move_Mot_Static(motor, 0, YarnPick.Vel, YPICK_MOT_RAMP, 0);
    }
    // A timeout is left to show_Timeout; other failures get the alarm of the side, numbered from
    // the right one upwards.
    if (status != 0 && show_Timeout(status, boards_of(motor)) != ANS_ERR_TIMEOUT)
        disp_Alarm(ALARM_RIGHT_PICKER + side);
    return status;
}

// The left picker is homed only after the right one has succeeded.
i32 init_YarnPick_All() {
    i32 status = init_YarnPick(0);
    if (status == 0) status = init_YarnPick(1);
    // Status is also 0 when the pickers are off, because init_YarnPick skips them. Enable has to
    // be tested too, or pickers that never moved would count as homed.
    YarnPick.Homed = YarnPick.Enable && status == 0;
    YarnPick.CarPos_FromTrap_R = YarnPick.CarPos_ToTrap_R = 0;
    YarnPick.CarPos_FromTrap_L = YarnPick.CarPos_ToTrap_L = 0;
    return status;
}

u16 hmi_Init_YarnPick_All() { return hmi_Init_Device(MENU_YARN_PICKERS, init_YarnPick_All); }

u16 hmi_Test_Mot_YarnPick() {
    static i32 Choice;
    bool torque = true;
    const auto set_Torque = [&](bool on) {
        torque = on;
        dfb_fn_enable(&menu_gen, on ? FN_TORQUE_ON : FN_TORQUE_OFF, KEY_F6);
        menu_gen.FnKey.DispMode[KEY_F6 - KEY_F1] = on ? 0 : 8;
    };
    const auto fill = [&] {
        for (i32 side : {0, 1}) {
            Menu_set_Text(side + 1, MENU_RIGHT + side);
            Menu_enable(side + 1, component_exists(MOTORS[side]));
        }
    };
    // An absolute target runs from 0 to Pos_Max, a relative step from -Pos_Max to Pos_Max. An
    // entry of 0 moves nothing in either mode.
    const auto move = [&](i32 side, bool relative) {
        i16 value = 0;
        if (get_Short_Value_FromHMI(TXT_MOTOR_POSITION, &value, relative ? -YarnPick.Pos_Max : 0,
                                    YarnPick.Pos_Max) != 1 ||
            value == 0)
            return;
        confirm_Status(move_Mot_Static(MOTORS[side], value, YarnPick.Vel, YPICK_MOT_RAMP, relative),
                       MOTORS[side]);
        set_Torque(true);
    };
    return run_ListPage(
        MENU_YARN_PICKERS, &Choice, 2, fill,
        {{KEY_F1, FN_MOVE_TO, [&](i32 side) { move(side, false); }},
         {KEY_F2, FN_MOVE_BY, [&](i32 side) { move(side, true); }},
         {KEY_F4, FN_INITIALISE,
          [&](i32 side) {
              if (init_YarnPick(side) == ANS_ERR_TIMEOUT) confirm_Alarm();
              set_Torque(true);
          }},
         {KEY_F6, FN_TORQUE_ON, [&](i32) {
              set_Torque(!torque);
              for (const u16 motor : MOTORS)
                  if (component_exists(motor) &&
                      confirm_Timeout(set_Mot_EnableTorque_Static(motor, torque), boards_of(motor)) != 0)
                      break;
          }}});
}

// ---- Where the carriage turns
// When a guide goes into its trap or leaves it, the pass must end where the picker can take the yarn. For an end beyond
// the bed that place depends on the type of carriage, within the bed on the distance of the load-up.

namespace {
enum T_Carriage { WITH_SINKER_VALVES, WIDE, SHORT, PLAIN };

// The order of the tests decides when several are true: the sinker valves win over a short
// carriage, and a short carriage over ten cams.
T_Carriage kind_of_Carriage() {
    if (is_Machine_uses_sinker_with_EV1() && is_Model(MODEL_ROTKA)) return WITH_SINKER_VALVES;
    if (has_Short_Carriage()) return SHORT;
    return has_Wide_Carriage() || has_Ten_Cams() ? WIDE : PLAIN;
}

// Set the left and the right end of the pass to `place`, when it has none or one between `from` and `to`.
void set_Max(i32 from, i32 to, i32 place) { // from <= bound < to
    // The bound is a reference into the pass, so assigning it changes the pass. With from 100, to
    // 150 and place 130, a bound of 100 or 149 becomes 130, while 150 stays.
    i16& bound = calc_Pass().CarPos_L;
    if (bound == NO_POS_L || (bound >= from && bound < to)) bound = static_cast<i16>(place);
}
void set_Min(i32 from, i32 to, i32 place) { // from < bound <= to
    // Mirror of set_Max: here the upper limit belongs to the range and the lower one doesn't. With
    // from 100 and to 150, 150 is replaced and 100 stays.
    i16& bound = calc_Pass().CarPos_R;
    if (bound == NO_POS_R || (bound > from && bound <= to)) bound = static_cast<i16>(place);
}

// Counts grow towards the left, so places beyond the last needle are added to it. With Pos_Last
// 5000, Offset_L_Cnt 400 and LoadUp.Pos_R_Cnt 300, pick is 5700; a wide carriage goes 5 mm
// further, one with sinker valves stops an inch earlier.
void beyond_Left() {
    const i32 last = Cnt.Pos_Last, nearest = last + LoadUp.Pos_L_Cnt,
              farthest = Cnt.Pos_Sel_End + YG_All.Extend_L_Cnt;
    const i32 pick = last + YarnPick.Offset_L_Cnt + LoadUp.Pos_R_Cnt;
    switch (kind_of_Carriage()) {
    case WITH_SINKER_VALVES: return set_Max(nearest, farthest, pick - cnt_per_Inch());
    case WIDE: return set_Max(nearest, farthest, pick + cnt_of_mm(5));
    default: return set_Max(nearest, last + LoadUp.Pos_R_Cnt, last + LoadUp.Pos_R_Cnt);
    }
}
void beyond_Right() {
    const i32 first = Cnt.Pos_First, nearest = first + LoadUp.Pos_R_Cnt,
              farthest = first - YG_All.Extend_R_Cnt;
    const i32 pick = first - YarnPick.Offset_R_Cnt + LoadUp.Pos_L_Cnt;
    switch (kind_of_Carriage()) {
    case WITH_SINKER_VALVES: return set_Min(farthest, nearest, pick + cnt_per_Inch());
    case WIDE: return set_Min(farthest, nearest, pick - cnt_of_mm(5));
    // On this side a short carriage keeps the end it has, whereas on the left it is treated like a
    // plain one.
    case SHORT: return;
    case PLAIN: return set_Min(first + LoadUp.Pos_L_Cnt, nearest, first + LoadUp.Pos_L_Cnt);
    }
}
// Changes the right end of the pass although the trap is on the left: an end inside the load-up
// range of the last needle moves to the lower limit of that range.
void within_Left() {
    set_Min(Cnt.Pos_Last + LoadUp.Pos_L_Cnt, Cnt.Pos_Last + LoadUp.Pos_R_Cnt,
            Cnt.Pos_Last + LoadUp.Pos_L_Cnt);
}
void within_Right() {
    set_Max(Cnt.Pos_First + LoadUp.Pos_L_Cnt, Cnt.Pos_First + LoadUp.Pos_R_Cnt,
            Cnt.Pos_First + LoadUp.Pos_R_Cnt);
}
}

void calc_CarPos_ForYarnPick() {
    // Requests stay set while the carriage is parked, and are served by a later call.
    if (is_Car_Parked()) return;
    struct T_Request {
        u8& Asked;
        void (*Act)();
    };
    const auto serve = [](std::initializer_list<T_Request> requests) {
        for (const T_Request& request : requests) {
            if (request.Asked) request.Act();
            request.Asked = 0;
        }
    };
    // A nonzero mask is a pass to the right. The order of each list matters: two requests can
    // change the same end, as beyond_Left and within_Right do with CarPos_L, and the second then
    // tests what the first has set.
    if (calc_Pass().DirIndexMask)
        serve({{YarnPick.CarPos_FromTrap_L, beyond_Left},
               {YarnPick.CarPos_ToTrap_L, within_Left},
               {YarnPick.CarPos_FromTrap_R, within_Right},
               {YarnPick.CarPos_ToTrap_R, beyond_Right}});
    else
        serve({{YarnPick.CarPos_FromTrap_R, beyond_Right},
               {YarnPick.CarPos_ToTrap_R, within_Right},
               {YarnPick.CarPos_FromTrap_L, within_Left},
               {YarnPick.CarPos_ToTrap_L, beyond_Left}});
}
