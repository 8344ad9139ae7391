// Measures the motor positions of each yarn guide at the ends of the needle bed. There is a sensor at either end. Every
// guide runs past it, then slowly back and past it again. The mean of the four positions read at the edges is that of
// the sensor:
//
//   guide            sensor
//    |----- search ---->==--|      input 0, then 1: the guide has passed
//    |       |<--read--==<--|      0, 1
//            |--read-->==-->|      0, 1: the guide returns to its place
#include "carriage/Calibration.h"
#include "carriage/Rack.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/DelayedActions.h"
#include "comm/MT_Generic_Event.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "config/Settings.h"
#include "devices/Power.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/HMI_Busy.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/McState.h"

constexpr u32 WAIT_GUIDE = 40000000;                    // microseconds, enough for the far sensor
constexpr i32 SEARCH = 32500, RUN = 20000, ROOM = 1200; // steps
constexpr u16 VEL_RELEASE = 50, VEL_SEARCH = 30, VEL_RUN = 10;
constexpr u8 RELATIVE = 1;
constexpr i32 NOT_SEEN = -128; // the guide didn't pass the sensor: the same status as a failure of its motor

// ---- The scales of the boards

static i32 set_Measured_Scales() {
    return set_GuideScales([](i32 guide) {
        const T_GuideScale scale = calc_GuideScale(guide);
        store_GuideScale(guide, scale);
        return scale;
    });
}

static i32 restore_Scales() {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const std::string name = "YG" + std::to_string(i);
        const T_Setting ends[] = {{"Offset_R", &YG[i].Mot.Offset_R}, {"Offset_L", &YG[i].Mot.Offset_L}};
        read_Settings({"YarnGuides", name.c_str()}, ends);
    }
    return set_Measured_Scales();
}

// ---- One guide at one sensor

static struct { // written by the bus reader while the exchange is open, then read by the main thread
    i32 Guide;
    u16 Sensor;
    i32 Edge;                // edges seen
    const T_CmdEntry* Event; // the event that is awaited
    i32 Nb, Sum;             // positions read: their number and sum
    bool Failed;             // a position could not be read
} measure;

static i32 towards_Bed(i32 guide) { return YG[guide].Right ? 1 : -1; }

static i32 park_Place(i32 guide) {
    const i32 steps = is_Machine_With_Popup_YG() && get_yg_name_id(guide) % 2 == 0 ? 300 : 400;
    return towards_Bed(guide) * steps;
}

// Every command here asks for an answer: the exchange stays open until all answers have come.
static T_CmdEntry* awaited(T_CmdEntry* command) {
    command->pFn_AnsOK = command->pFn_AnsErr = send_CmdStruct_ToCalc_Static;
    return command;
}
static T_CmdEntry* move(i32 buffer, i32 guide, i32 target, u16 velocity, u8 mode) {
    return awaited(
        cmd_Move(buffer, YG[guide].Mot.ID_St, static_cast<i16>(target), velocity, YG_MOT_RAMP, mode));
}

static T_CmdEntry* stop(i32 buffer, i32 guide) {
    const u16 motor = YG[guide].Mot.ID_St;
    return awaited(cmd_StopMot(buffer, boards_of(motor), ANSWER_WANTED, motor, POS_NOW, YG_MOT_RAMP));
}

// A guide whose sensor isn't watched would not stop there. So it is stopped when the board hasn't confirmed the watch
// after ARMED_WITHIN.
constexpr i32 ARMED_WITHIN = 100; // ms
static T_DelaySlot pending_Watch = -1;
static i32 stop_Unwatched(u32) {
    CmdLock lock;
    if (!measure.Event || CmdManage.READ_BuildIndex != STATIC_BUFFER) return 0;
    measure.Event = nullptr;
    send_Now([](i32 buffer, T_Chain& chain) { chain.add(stop(buffer, measure.Guide)); });
    return 0;
}
static i32 note_Armed(T_CmdEntry* command) {
    cancel_Delay(pending_Watch);
    if (msg_of(command->Msg_Ans)->is_Error()) stop_Unwatched(0);
    return send_CmdStruct_ToCalc_Static(command);
}

static T_CmdEntry* arm(i32 buffer, u8 level, T_CmdHandler seen) {
    T_CmdEntry* event;
    T_CmdEntry* command = cmd_setEvent_In(buffer, boards_of(measure.Sensor), ANSWER_WANTED, measure.Sensor,
                                          POS_NOW, level, &event);
    command->pFn_AnsOK = command->pFn_AnsErr = note_Armed;
    event->pFn_AnsOK = seen;
    measure.Event = event;
    return command;
}
static T_CmdEntry* disarm(i32 buffer) {
    measure.Event = nullptr;
    return awaited(
        cmd_DisableEvent(buffer, boards_of(measure.Sensor), ANSWER_WANTED, measure.Sensor, POS_NOW));
}

static i32 save_YG_Mot_Pos(T_CmdEntry* command) {
    const T_MsgRecord* answer = msg_of(command->Msg_Ans);
    if (measure.Nb < 4) {
        measure.Nb++;
        measure.Sum += static_cast<i16>(answer->Word(2));
        measure.Failed |= answer->is_Error();
    }
    return send_CmdStruct_ToCalc_Static(command);
}
static T_CmdEntry* read_Place(i32 buffer) {
    const u16 motor = YG[measure.Guide].Mot.ID_St;
    T_CmdEntry* command = cmd_getMot_Position(buffer, boards_of(motor), motor, POS_NOW);
    command->pFn_AnsOK = command->pFn_AnsErr = save_YG_Mot_Pos;
    return command;
}

static i32 manage_Edge(T_CmdEntry* event) {
    if (event != measure.Event) return 0; // delivered twice
    const i32 edge = measure.Edge++, guide = measure.Guide, on = towards_Bed(guide);
    send_Now([=](i32 buffer, T_Chain& chain) {
        if (edge >= 2) chain.add(read_Place(buffer));
        const auto arm_Next = [=] { return arm(buffer, static_cast<u8>((edge + 1) % 2), manage_Edge); };
        if (edge % 2 == 0) {
            chain.add(arm_Next());
            start_Delay(pending_Watch, ARMED_WITHIN, stop_Unwatched);
            return;
        }
        if (edge == 5) chain.add(disarm(buffer));
        T_CmdEntry* stopped = chain.add(stop(buffer, guide));
        if (edge < 5) {
            after(after(stopped, arm_Next()),
                  move(buffer, guide, edge == 1 ? -on * RUN : on * RUN, VEL_RUN, RELATIVE));
            return;
        }
        after(stopped, move(buffer, guide, park_Place(guide), YG_All.Mot.Vel_Init, 0));
        if (const i32 partner = YG[guide].Linked; is_YG_type_cam(YG[guide].Type) && partner)
            after(stopped, move(buffer, partner, park_Place(partner), YG_All.Mot.Vel_Init, 0));
    });
    return 0;
}

static i32 run_Past(i32 guide, u16 velocity, u8 level, T_CmdHandler seen) {
    const auto build = [=](i32 buffer) {
        T_CmdEntry* armed = arm(buffer, level, seen); // first, because the event stops the guide
        after(armed, move(buffer, guide, towards_Bed(guide) * SEARCH, velocity, RELATIVE));
        return armed;
    };
    return exchange_Static_Read(WAIT_GUIDE, build, [](i32) {
        CmdLock lock; // the buffer is emptied next
        measure.Event = nullptr;
    });
}

static i32 stop_Released(T_CmdEntry* event) {
    if (event != measure.Event) return 0;
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(disarm(buffer));
        chain.add(stop(buffer, measure.Guide));
    });
    return 0;
}

// The sensors don't see a cam guide, only the arm of its partner, which the cam lifts when it passes. So the partner is
// moved to the sensor first, and the cam guide runs past once to let its arm down.
static i32 bring_Partner(i32 guide, bool left) {
    const auto& partner = YG[YG[guide].Linked].Mot;
    const i32 status = move_Mot_Static(partner.ID_St, left ? partner.Offset_L : partner.Offset_R,
                                       static_cast<i16>(YG_All.Mot.Speed_2), YG_MOT_RAMP, 0);
    if (status != 0) return status;
    if (get_In_Static(measure.Sensor) != 0) return NOT_SEEN;
    run_Past(guide, VEL_RELEASE, 1, stop_Released);
    return 0;
}

// At the far sensor stand the guides that share a rail with `guide` or its partner. Moves them away from it by `aside`
// steps; 0 moves them back.
static i32 place_Neighbours(i32 guide, bool left, i32 aside) {
    if ((YG[guide].Right != 0) != left) return 0;
    const i32 partner = is_YG_type_cam(YG[guide].Type) ? YG[guide].Linked : 0;
    for (const i32 other : {YG[guide].SameTrack, YG[partner].SameTrack}) {
        if (!other || !is_Guide_Fitted(other)) continue;
        const i32 status = move_Mot_Static(YG[other].Mot.ID_St,
                                           static_cast<i16>(park_Place(other) - towards_Bed(other) * aside),
                                           static_cast<i16>(YG_All.Mot.Vel_Init), YG_MOT_RAMP, 0);
        if (status != 0) return status;
    }
    return 0;
}

static i32 measure_Guide(i32 guide, bool left) {
    measure = {};
    measure.Guide = guide;
    measure.Sensor = left ? YGS_ADJUSTEMENT_SENSOR_LAST : YGS_ADJUSTEMENT_SENSOR_FIRST;
    const auto is_Free = [] {
        if (get_In_Static(measure.Sensor) != 0) return true;
        get_Alarm_Confirmation(ALARM_GUIDE_SENSOR_COVERED, TXT_PRESS_OK_TO_GO_ON, ASK_OK);
        return false;
    };
    if (!is_Free()) return -1;
    if (is_YG_type_cam(YG[guide].Type)) {
        if (const i32 status = bring_Partner(guide, left); status != 0) return status;
        if (!is_Free()) return -1;
    }
    if (const i32 status = run_Past(guide, VEL_SEARCH, 0, manage_Edge); status != 0) return status;
    if (measure.Failed) return ANS_ERR_TIMEOUT; // otherwise correct_Ends would correct the old values again
    if (measure.Nb < 4) return NOT_SEEN;
    (left ? YG[guide].Mot.Offset_L : YG[guide].Mot.Offset_R) = static_cast<i16>(measure.Sum / 4);
    return 0;
}

static i32 measure_Guides(bool cams, bool left) {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!is_Guide_Fitted(i) || (is_YG_type_cam(YG[i].Type) != 0) != cams) continue;
        if (!McState.Run) return -1;
        i32 status = place_Neighbours(i, left, ROOM);
        if (status == 0) status = measure_Guide(i, left);
        if (status == 0) status = place_Neighbours(i, left, 0);
        if (status == 0) continue;
        if (status == -1) return -1; // the alarm was shown and confirmed
        show_Guide_Status(status, YG[i].Mot.ID_St);
        confirm_Alarm();
        return -1;
    }
    return 0;
}

// ---- All guides

// On some machines the sensors aren't exactly at the first and the last needle.
static void correct_Ends() {
    const i32 needles = Mc.NbNeedles, gauge = Mc.Gauge;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!is_Guide_Fitted(i)) continue;
        auto& mot = YG[i].Mot;
        if (has_Ten_Cams()) { // the sensors are two inches beyond the bed
            const i32 inwards = 2 * gauge * (mot.Offset_L - mot.Offset_R) / (needles + 4 * gauge - 1);
            mot.Offset_R = static_cast<i16>(mot.Offset_R + inwards);
            mot.Offset_L = static_cast<i16>(mot.Offset_L - inwards);
        }
        if (YG_All.Popup && is_YG_Popup_cam(i)) { // 9.3 mm aside
            const i32 aside =
                towards_Bed(i) * (93 * gauge * (mot.Offset_L - mot.Offset_R) / (254 * needles - 254));
            mot.Offset_R = static_cast<i16>(mot.Offset_R - aside);
            mot.Offset_L = static_cast<i16>(mot.Offset_L - aside);
        }
    }
}

static bool is_Confirmed(i32 comment, i32 second) {
    end_init();
    return get_Msg_Confirmation(comment, second, ASK_CHOICE) != 0;
}

// The motors count in steps meanwhile, not in counts of the carriage.
static i32 measure_Ends(i32* line) {
    const T_RawSteps raw;
    const auto step = [&](i32 comment, const std::function<i32()>& act) {
        show_init(line, comment);
        const i32 status = act();
        end_init();
        return status;
    };
    i32 status = set_GuideScales([](i32) { return T_GuideScale(); });
    if (status == 0) status = step(TXT_INIT_GUIDES, [] { return phase_Guides(park_Place); });
    if (status != 0) return status;
    const bool cams = is_Machine_With_Weaving_YG() || is_Machine_With_Popup_YG();
    for (const bool cam : {false, true}) {
        if (cam && !cams) break;
        for (const bool left : {false, true}) {
            if (cam == left && !is_Confirmed(TXT_CAN_GUIDES_MOVE, TXT_PRESS_OK_TO_GO_ON)) return -1;
            status =
                step(TXT_MEASURING_GUIDES_RIGHT + 2 * cam + left, [=] { return measure_Guides(cam, left); });
            if (status != 0) return status;
        }
    }
    correct_Ends();
    step(TXT_SAVING_GUIDE_POSITIONS, update_Variables_YarnGuides);
    status = set_Measured_Scales();
    update_ConfigFile(); // the power may fail while the guides are initialised
    return status;
}

static i32 ygs_needles_adjustement() {
    if (!component_exists(YGS_ADJUSTEMENT_SENSOR_FIRST) && !component_exists(YGS_ADJUSTEMENT_SENSOR_LAST))
        return 0;
    if (!component_exists(RACK_MOT)) {
        get_Msg_Confirmation(TXT_MOTOR_NOT_FITTED, TXT_PRESS_OK, ASK_OK);
        return -1;
    }
    if (!YG_All.Enable || !has_Power() || !is_Counter_Adjusted() ||
        !is_Confirmed(TXT_BED_WILL_MOVE, TXT_PRESS_OK))
        return -1;
    i32 line = 0;
    show_init(&line, TXT_RACKING_ADJUSTMENT);
    rack_Aside(); // shows its own alarm; the guides can be measured without it
    if (!is_Confirmed(TXT_IS_RACKING_CORRECT, TXT_PRESS_OK)) return -1;
    if (const i32 status = measure_Ends(&line); status != 0) {
        YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0; // their positions are unknown
        return status;
    }
    show_init(&line, TXT_INIT_GUIDES);
    const i32 status = init_YarnGuides_All(4);
    end_init();
    return status;
}

u16 hmi_Calibrate_YarnGuides() {
    cat_Prompt(MENU_YARN_GUIDE);
    clear_Menu();
    clear_Comment();
    if (const i32 status = ygs_needles_adjustement(); status != 0) {
        if (status != -1) {
            disp_Alarm_Timeout(0);
            confirm_Alarm();
        }
        restore_Scales();
    }
    clear_Menu();
    clear_Comment();
    return KEY_ESC;
}
