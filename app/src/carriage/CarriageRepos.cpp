/*
 * Lets the operator drive the carriage with MAN to a sensor at an end of the bed. The main thread
 * reads the sensors, settles the direction, has the inputs watched and then waits for an event.
 * Meanwhile the handlers on the bus reader start the motor on a press and stop it on a release, a
 * fault or a sensor. Seeks_Sensor permits starts only during that wait, and EventManage tells the
 * main thread which sensor was reached. Every move that was armed ends in end_Move, which closes
 * the exchange and releases the motor.
 */
#include "carriage/CarriageRepos.h"
#include "Clock.h"
#include "carriage/Alarms.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/CarriageState.h"
#include "carriage/PowerInputs.h"
#include "carriage/ServiceMove.h"
#include "comm/CmdNow.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "comm/Delivery.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/fabric/LoadUp.h"
#include "devices/yarn/YarnGuides.h"
#include "gui/Keycode.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <iterator>

// ---- While the operator moves the carriage (bus reader)

// MAN moves the carriage, until it has reached a sensor or the operator gives up. Sent on from the sensor, it would run
// into the end of its rail.
static Atomic<u8> Seeks_Sensor;

// Each report asks for the opposite one: a release has the next press watched, a press the next
// release. The release is watched even when the start is refused, or the handler would never see
// another press.
static i32 manage_Reposition_Man_Button(u64, u16, u16 Value, T_MsgRecord*) {
    if (!Value) {
        stop_Now();
        send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, MAN_BUTTON, 1, 0x80)); });
        return 0;
    }
    repeat_Refused();
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Watch(buffer, MAN_BUTTON, 0, 0));
        if (Seeks_Sensor && set_Off(START_TO_SENSOR, CAR_MODE_MANUAL))
            chain.add(
                cmd_Car_Speed(buffer, CmdStruct[buffer].DirIndexMask, Car_Speed.Vel_Man, CAR_MOT_RAMP_INIT));
    });
    return 0;
}

// The flag falls before the stop, so that no press handled later can drive the carriage on from
// the sensor.
static i32 manage_Reposition_InitEnd(u64, u16 ID_St, u16 Value, T_MsgRecord* pMsg) {
    Seeks_Sensor = 0;
    stop_Now();
    return manage_Event(0, ID_St, Value, pMsg);
}

// Handles both edges of a safety input. At the fault level MAN loses its handler and the opposite
// level is watched, for instance 1 after a fault at 0. When that comes and the alarm can be
// removed, all inputs are watched again.
static i32 manage_Reposition_SecurityIn(u64, u16 ID_St, u16 Value, T_MsgRecord* pMsg) {
    stop_Now();
    if (Value == get_FaultLevel(ID_St)) {
        Component[MAN_BUTTON].Callback = nullptr;
        manage_Disp_Alarm_Ins_Msg(pMsg);
        send_Now([=](i32 buffer, T_Chain& chain) {
            chain.add(cmd_Watch(buffer, ID_St, Value ^ 1, 0x80, ANSWER_WANTED, POS_REVERSAL));
        });
        return 0;
    }
    if (manage_Disp_Alarm_Rm_Msg(pMsg) != 0) return 0;
    send_Now([](i32 buffer, T_Chain& chain) {
        cmd_InsSecurity_Service(buffer, chain, manage_Reposition_SecurityIn, true);
        // Waits for level 0 first: only the release branch of the handler asks for a press, so a
        // button held through the fault doesn't start the carriage.
        chain.add(cmd_Watch(buffer, MAN_BUTTON, 0, 0x80));
        Component[MAN_BUTTON].Callback = manage_Reposition_Man_Button;
    });
    return 0;
}

// ---- The procedure (main thread)

struct T_Place { // the sensors at the ends of the bed
    i32 Status = 0;
    bool Init = false, End = false;
};

static T_Place read_Place() {
    T_Place place;
    i32 Level = get_In_Static(CAR_INIT);
    if (Level < 0) {
        disp_Alarm_Timeout(boards_of(CAR_INIT));
        place.Status = Level;
        return place;
    }
    place.Init = Level == 1;
    // At CAR_INIT the other sensor isn't read; End stays false, as it does on machines without
    // CAR_END.
    if (place.Init || !component_exists(CAR_END)) return place;
    Level = get_In_Static(CAR_END);
    if (Level < 0) {
        disp_Alarm_Timeout(boards_of(CAR_END));
        place.Status = Level;
    }
    place.End = Level == 1;
    return place;
}

static bool confirm_Direction(u8 DirIndexMask) {
    return get_Msg_Confirmation(DirIndexMask ? TXT_MOVE_CARRIAGE_RIGHT : TXT_MOVE_CARRIAGE_LEFT, TXT_PRESS_OK,
                                ASK_CHOICE) == 1;
}

// Returns the first command of the chain, by which the caller checks that the watches were
// confirmed, or null when the static buffer couldn't be prepared.
static const T_CmdEntry* arm_Move(u8 DirIndexMask, const T_Place& place) {
    if (!init_CmdStruct_Static(DirIndexMask)) return nullptr;
    CmdStruct[STATIC_BUFFER].Racking.NewPos = 0;
    T_Chain chain;
    cmd_InsSecurity_Service(STATIC_BUFFER, chain, manage_Reposition_SecurityIn, true);
    chain.add(cmd_Watch(STATIC_BUFFER, MAN_BUTTON, 0, 0x80, 0, POS_REVERSAL));
    Component[MAN_BUTTON].Callback = manage_Reposition_Man_Button;
    Seeks_Sensor = 1;
    const auto arm_Sensor = [&](u16 ID_St) {
        chain.add(cmd_Watch(STATIC_BUFFER, ID_St, 1, 0, ANSWER_WANTED, POS_REVERSAL));
        Component[ID_St].Callback = manage_Reposition_InitEnd;
    };
    // A sensor on which the carriage already stands is left out, because its level 1 would end the
    // move at once.
    if (!place.Init) arm_Sensor(CAR_INIT);
    if (!place.End && component_exists(CAR_END)) arm_Sensor(CAR_END);
    open_Exchange(chain.pFirst);
    return chain.pFirst;
}

// Waits for all answers, among them that to the stop of the carriage, 5 s at most.
static void wait_Answers() {
    for (i32 n = 0; CmdStruct[STATIC_BUFFER].NbAns_Waited > 0 && McState.Run; ++n) {
        if (n == 500) {
            u64 Slaves = 0;
            // Gathers the boards that still owe an answer to any command, so that the message
            // names them all.
            for (i32 i = 0; i < CmdStruct[STATIC_BUFFER].NbCmd_Used; ++i)
                Slaves |= CmdStruct[STATIC_BUFFER].CmdTable[i].Slaves_Waited;
            show_Timeout(ANS_ERR_TIMEOUT, Slaves);
            break;
        }
        sleep_ms(10);
    }
}

static i32 end_Move() {
    close_Exchange();
    const u64 All = Broadcast[CAN_A].Mask;
    i32 Status = send_DisabledError_All(All);
    if (Status == 0) Status = clear_CmdStruct_Static();
    if (Status != 0) return show_Timeout(Status, All);
    // Remembers the way back for the next move: 0, to the left, from CAR_INIT, and 0x80 from the
    // other end. Without an event the direction just used stays.
    if (EventManage.Event) McState.DirMask = EventManage.ID_St == CAR_INIT ? 0 : 0x80;
    if ((Status = set_Dir_Static(0)) != 0) return Status;
    Status = set_Mot_EnableTorque_Static(CAR_MOT, 0);
    if (Status != 0) return show_Timeout(Status, boards_of(CAR_MOT));
    if (McState.CarMvt == CAR_MVT_STOPPING) set_CarStopped(nullptr); // the answer to the stop is missing
    return 0;
}

// Returns 1 when the carriage has reached CAR_INIT, 0 when it has reached the other end or the
// operator gave up, and an error status otherwise.
static i32 move_Carriage(u8 DirIndexMask, const T_Place& place) {
    drain_Keys();
    McState.DirMask = DirIndexMask;
    if (i32 Status = set_Dir_Static(DirIndexMask); Status != 0) return Status;
    manage_Disp_Alarm_Rm_All();
    // Must be cleared before the sensors are watched, or an early report would be wiped out.
    EventManage.Event = 0;
    const T_CmdEntry* pWatches = arm_Move(DirIndexMask, place);
    if (!pWatches) return ANS_ERR_TIMEOUT;
    // If boards haven't confirmed their watches, the wait for the operator is skipped, but the
    // stop and the cleaning up below still run before the timeout is returned.
    const u64 missing = await_Watches(pWatches);
    if (!missing) wait_Event(TXT_HOLD_MAN); // until a sensor is reached
    {
        CmdLock lock; // waits for a press of MAN that is being handled
        Seeks_Sensor = 0;
    }
    if (McState.CarMode != CAR_MODE_STOP) stop_Now(); // the operator gave up while holding MAN
    clear_Menu();
    clear_Comment();
    wait_Answers();
    if (i32 Status = end_Move(); Status != 0) return Status;
    if (missing) return ANS_ERR_TIMEOUT;
    if (!ErrState.Displayed) end_Alarms(); // a blocking alarm stays until the operator has read it
    const bool AtInit = EventManage.Event && EventManage.ID_St == CAR_INIT;
    EventManage.Event = 0;
    return AtInit;
}

i32 ctrl_Car_Reposition() {
    const T_Place place = read_Place();
    if (place.Status < 0) return place.Status;
    // 255 stands for an unknown direction; the proposal is then to the right. A sensor that is
    // reached overrules it, since only the way back is open.
    u8 Dir = McState.DirMask == 255 ? u8{0x80} : McState.DirMask.load();
    if (place.Init) Dir = 0;
    if (place.End) Dir = 0x80;
    if (!confirm_Direction(Dir)) {
        Dir ^= 0x80;
        if (!confirm_Direction(Dir)) return 0;
    }
    // The operator may refuse the proposal and choose the end where the carriage already stands:
    // at CAR_INIT, 0 is refused and 0x80 accepted. Nothing moves then.
    if ((place.Init && Dir) || (place.End && !Dir)) return 1;
    return move_Carriage(Dir, place);
}

i32 ctrl_Car_RL_LR(u8 DirIndexMask) {
    const T_Place place = read_Place();
    if (place.Init && DirIndexMask) return 0;
    if (place.End && !DirIndexMask) return -1;
    // Asks only when the direction differs from a known earlier one; a refusal gives -1.
    if (McState.DirMask != 255 && McState.DirMask != DirIndexMask && !confirm_Direction(DirIndexMask))
        return -1;
    return move_Carriage(DirIndexMask, place);
}

i32 hmi_Car_Reposition() {
    cat_Prompt(MENU_START_UP);
    if (NoComponents()) return KEY_ESC;
    clear_Comment();
    clear_Alarm();
    clear_Menu();
    // The yarn guides and the feet must be out of the way before the carriage moves; if either
    // step fails, the move is skipped.
    i32 Status = cmd_YarnGuides_Out_All(0);
    if (Status == 0) Status = raise_Feet();
    if (Status == 0) {
        const i32 Mode = get_Mode_Run_Std();
        set_Mode_Run_Std(1); // it holds once: the carriage's service page reads it, too
        Status = Mode == 3 ? ctrl_Car_RL_LR(0) : Mode == 4 ? ctrl_Car_RL_LR(0x80) : ctrl_Car_Reposition();
    }
    if (Status < 0) confirm_Alarm();
    return KEY_ROOT;
}
