#include "carriage/ServiceMove.h"
#include "Clock.h"
#include "carriage/Alarms.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/CarriageState.h"
#include "carriage/PowerInputs.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/fabric/LoadUp.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <utility>

static Atomic<T_DelayedFn> DelayedAction_pFn; // starts the present leg
static Atomic<u8> Begun, Home;                // the carriage has moved; it has reached CAR_INIT
static Atomic<u64> Missing;                   // boards that didn't answer
static T_DelayedFn Start;                     // with Home_First: the first leg after that ...
static T_CmdEntry* pHeld;                     // ... and its commands, not yet sent

// ---- Legs

static i32 start_Leg(u32) {
    if (McState.CarMvt == CAR_MVT_STOPPING) { // may_Set_Off would refuse: try again when it stands
        start_Delay(Both_Held, 10, start_Leg);
        return 0;
    }
    repeat_Refused();
    if (Begun.exchange(1)) CalibrationAborted = 1;
    return DelayedAction_pFn.load()(0);
}

static void start_Now(i32 Mode, T_CmdEntry* (*drive)(i32 buffer)) {
    send_Now([=](i32 buffer, T_Chain& chain) {
        if (!set_Off(START_SERVICE, Mode)) return;
        chain.add(cmd_Out(buffer, AUTO_LMP, 1, ANSWER_WANTED));
        if (!carriage_Turns()) chain.add(drive(buffer));
    });
}

i32 delayed_Calibrate_CarMvt(u32) {
    start_Now(CAR_MODE_SERVICE, cmd_Car_Drive);
    return 0;
}
i32 delayed_Service_CarMvt(u32) {
    start_Now(CAR_MODE_AUTO, cmd_Car_Drive);
    return 0;
}

static i32 set_Calibrate_Completed(T_CmdEntry*) {
    end_Drive();
    McState.DirMask = 0;
    Home = 1;
    EventManage.Event = 1;
    return 0;
}

static T_CmdEntry* cmd_Home(i32 buffer) {
    T_CmdEntry* pCmd = cmd_Init_Mot(buffer, boards_of(CAR_MOT), ANSWER_WANTED, CAR_MOT, POS_NOW, 1);
    pCmd->pFn_AnsOK = set_Calibrate_Completed;
    return pCmd;
}
i32 delayed_Home_CarMvt(u32) {
    start_Now(CAR_MODE_AUTO, cmd_Home);
    return 0;
}

i32 begin_Home(T_CmdEntry*) {
    DelayedAction_pFn = delayed_Home_CarMvt;
    if (is_Car_Moving()) delayed_Home_CarMvt(0);
    return 0;
}

// ---- Home_First: to CAR_INIT before the way out

// The commands of homings that were stopped are never answered, and the reversal would wait for them.
static void forget_Answers(T_CmdStruct& pass) {
    std::lock_guard lock(mutex_NbAns_Waited);
    for (i32 i = 0; i < pass.NbCmd_Used; ++i) pass.CmdTable[i].Slaves_Waited = 0;
    pass.NbAns_Waited = 0;
}

static i32 set_Service_CarInitialized(T_CmdEntry*) {
    CmdLock lock;
    const i32 buffer = CmdManage.READ_BuildIndex;
    forget_Answers(CmdStruct[buffer]);
    DelayedAction_pFn = Start;
    CalibrationAborted = 0;
    send_pCmd(buffer, std::exchange(pHeld, nullptr));
    if (is_Car_Moving()) delayed_Service_CarMvt(0);
    return 0;
}
static i32 delayed_HomeFirst_CarMvt(u32) {
    start_Now(CAR_MODE_AUTO, [](i32 buffer) {
        T_CmdEntry* pCmd = cmd_Home(buffer);
        pCmd->pFn_AnsOK = set_Service_CarInitialized;
        return pCmd;
    });
    return 0;
}

// ---- Stops

static void stop_Leg() {
    forget_Buttons();
    if (McState.CarMode != CAR_MODE_STOP) stop_Now();
}

void fail_ServiceMove(u64 missing) {
    Missing = missing;
    CalibrationAborted = 1;
    stop_Leg();
    release_ManAuto();
    EventManage.Event = 1;
}

static i32 manage_Calibrate_SecurityIn(u64, u16 ID_St, u16 Value, T_MsgRecord* pMsg) {
    stop_Leg();
    const bool Fault = Value == get_FaultLevel(ID_St);
    if (Fault)
        manage_Disp_Alarm_Ins_Msg(pMsg);
    else
        manage_Disp_Alarm_Rm_Msg(pMsg);
    send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Watch(buffer, ID_St, Value ^ 1, Fault ? 0x80 : 0, ANSWER_WANTED));
    });
    return 0;
}

static bool is_AlarmPending() { return ErrState.Displayed || get_Nb_Alarms_Display() > 0; }

static i32 manage_Service_ManAuto_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg) {
    manage_Buttons(Slaves, ID_St, Value, pMsg);
    note_Button(ID_St, Value);
    if (McState.CarMode == CAR_MODE_STOP)
        cancel_Delay(Both_Held); // the second begins again
    else if (Value)
        stop_Leg();
    if (refuse_HeldButton(Value)) return 0;
    const u8 Option = McState.CarMode == CAR_MODE_STOP ? 0x80 : 0; // the next press stops the carriage
    send_Now([=](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, ID_St, Value ^ 1, Option)); });
    if (Buttons.Man && Buttons.Auto && !is_AlarmPending()) start_Delay(Both_Held, 1000, start_Leg);
    return 0;
}

// ---- The movement (main thread)

static void init_Pass(T_CmdStruct& pass, u8 DirIndexMask) {
    pass.DirIndexMask = DirIndexMask;
    pass.Dir = DirIndexMask ? -1 : 1;
    pass.pCarSpeed = &Car_Speed.Service;
    pass.Racking.NewPos = 0; // no racking, and no torque for comb and lower take-down
    pass.Racking.Value = 100;
    pass.Comb_With = 0;
    pass.pTkDw_Low = nullptr;
}

// The carriage has reached the sensor behind the end of its way: a board didn't report the position event there.
static i32 stop_AtSensor(u64, u16, u16, T_MsgRecord*) {
    if (DelayedAction_pFn == delayed_Home_CarMvt) return 0; // homing ends at this sensor
    u64 missing = 0;
    const T_CmdStruct& pass = running_Pass();
    for (i32 i = 0; i < pass.NbCmd_Used; ++i) missing |= pass.CmdTable[i].Slaves_Waited;
    fail_ServiceMove(missing);
    return 0;
}

// Before the counter is adjusted there is no last stop (CarriageManage.h): the sensors at the ends of the bed stop the
// carriage instead.
static void watch_Ends(i32 buffer, T_Chain& chain) {
    const bool back = CmdStruct[buffer].DirIndexMask;
    const u16 sensor = back ? CAR_INIT : CAR_END;
    if (Cnt.Adjusted || !component_exists(sensor)) return;
    chain.add(cmd_Watch(buffer, sensor, 1, 0, ANSWER_WANTED, back ? POS_REVERSAL : POS_NOW));
    Component[sensor].Callback = stop_AtSensor;
}

T_CmdEntry* cmd_reset_Counters(i32 buffer) {
    return cmd_reset_SelCnt(buffer, boards_of(SEL_COUNT_F) | boards_of(SEL_COUNT_B), 0, POS_NOW);
}

void add_ServicePass(void (*build)(i32 buffer, T_Chain& chain)) {
    CmdLock lock;
    const i32 Next = (CmdManage.READ_CurrentIndex + 1) % CmdManage.NbStruct;
    free_CmdStruct(Next);
    init_Pass(CmdStruct[Next], running_Pass().DirIndexMask ^ 0x80);
    T_Chain chain;
    build(Next, chain);
    watch_Ends(Next, chain);
    send_pCmd(Next, chain.pFirst);
    CmdManage.READ_NextIndex = Next;
}

static void prepare(const T_ServiceMove& move) {
    Car_Speed.Service = T_ModDefParam();
    Car_Speed.Service.Min = Car_Speed.Vel_Min;
    Car_Speed.Service.Max = Car_Speed.Vel_Max;
    Car_Speed.Service.Value = move.Speed;
    manage_Disp_Alarm_Rm_All();
    ManAuto_Handler = manage_Service_ManAuto_Buttons;
    for (auto& pFn : Slaves_IntErr) pFn = nullptr; // internal errors of the boards stop the machine
    Begun = Home = CalibrationAborted = 0;
    Missing = 0;
    EventManage.Event = 0;
    Start = move.Start;
    DelayedAction_pFn = move.Home_First ? delayed_HomeFirst_CarMvt : move.Start;
    if (move.Start != delayed_Home_CarMvt) McState.DirMask = 0; // the way out leads to the left

    stop_IdleMode();
    CmdManage.CALC_CurrentIndex = -1;
    init_CmdStruct_All();
    init_Pass(CmdStruct[1], 0);
    init_Pass(CmdStruct[2], 0x80);
}

// Builds and sends the commands. Returns those that watch the safety inputs.
static const T_CmdEntry* send(const T_ServiceMove& move) {
    T_Chain watches, out, back;
    watches.add(cmd_ResetErr_Internal(1, Broadcast[CAN_A].Mask, 0));
    cmd_InsSecurity_Service(1, watches, manage_Calibrate_SecurityIn);
    cmd_InsCtrl_ManAuto_Buttons(1, watches);
    CmdManage.CALC_CurrentIndex = 1;
    if (move.Out) move.Out(1, out);
    watch_Ends(1, out);
    CmdManage.CALC_CurrentIndex = 2;
    if (move.Back) {
        move.Back(2, back);
        watch_Ends(2, back);
    }
    pHeld = move.Home_First ? out.pFirst : nullptr;
    ExchangeLock lock; // the bus reader handles no answer before everything is set
    CmdManage.CALC_CurrentIndex = -1;
    CmdManage.READ_BuildIndex = 1;
    CmdManage.READ_CurrentIndex = 1;
    send_pCmd(1, watches.pFirst);
    if (!move.Home_First) send_pCmd(1, out.pFirst);
    send_pCmd(2, back.pFirst);
    if (move.Back) CmdManage.READ_NextIndex = 2;
    Service_Moving = 1;
    return watches.pFirst;
}

u64 await_Watches(const T_CmdEntry* pFirst) {
    for (i32 n = 0; n < 90 && get_Missing(pFirst); ++n) sleep_ms(10);
    return get_Missing(pFirst);
}

i32 tell(i32 comment) {
    disp_Menu_Msg(comment_Text(comment).c_str());
    return -1;
}

static i32 text_Now(i32 comment) {
    if (is_AlarmPending()) return TXT_ALARM_ESC_CANCELS;
    if (comment == 0) comment = carriage_Awaits();
    return comment ? comment : TXT_ESC_STOPS_CARRIAGE;
}

struct T_Shown { // the dialog of wait_Event; it is replaced when text_Now gives another text
    i32 Comment, Text;
};
static i32 confirm_EventManage_Event(u16* pKey, void* pShown) {
    const T_Shown& shown = *static_cast<T_Shown*>(pShown);
    if (*pKey != KEY_ICON_START && !Stop_Touched)
        return EventManage.Event || text_Now(shown.Comment) != shown.Text;
    Stop_Touched = 0;
    *pKey = KEY_ESC;
    return 1;
}

void wait_Event(i32 comment) {
    const u8 start = !is_Stop_Shown();
    set_button_StartStop(0);
    Esc_Stops = true;
    bool cancelled = false;
    while (!EventManage.Event && !cancelled && McState.Run) {
        T_Shown shown{comment, text_Now(comment)};
        ErrState.Confirm_Fn = confirm_EventManage_Event;
        ErrState.Confirm_Ctx = &shown;
        cancelled = get_UserCancel(shown.Text);
    }
    ErrState.Confirm_Fn = nullptr;
    ErrState.Confirm_Ctx = nullptr;
    Esc_Stops = false;
    set_button_StartStop(start);
}

static i32 end_Move(bool* pCompleted) {
    stop_Leg(); // if the carriage still moves: the operator gave up, or the application ends
    await_CarStop();
    if (McState.CarMvt != CAR_MVT_STOP) {
        Missing.fetch_or(boards_of(CAR_MOT));
        set_CarStopped(nullptr);
    }
    const i32 Status = Missing ? show_Timeout(ANS_ERR_TIMEOUT, Missing) : 0;
    Service_Moving = 0;
    *pCompleted = Home;
    ManAuto_Handler = manage_ManAuto_Buttons;
    end_Drive();
    stop_IdleMode();
    end_CmdStruct_Static();
    const u64 All = Broadcast[CAN_A].Mask;
    i32 Ended = clear_CmdStruct_Static();
    if (Ended == 0) Ended = send_DisabledError_All(All);
    if (show_Timeout(Ended, All) == 0)
        Ended = show_Timeout(set_Mot_EnableTorque_Static(CAR_MOT, 0), boards_of(CAR_MOT));
    set_Out_Static(AUTO_LMP, 0);
    return Status ? Status : Ended;
}

T_ServiceEnd run_ServiceMove(const T_ServiceMove& move) {
    T_ServiceEnd result;
    end_init();
    note_Parked();
    cmd_YarnGuides_Out_All(0); // the carriage would take the guides along
    result.Status = raise_Feet();
    if (result.Status != 0) return result;
    // Also clears the commands that boards keep for carriage positions.
    result.Status = show_Timeout(clear_CmdStruct_Static(), Broadcast[CAN_A].Mask);
    if (result.Status != 0 || !init_CmdStruct_Static(0)) return result; // no other exchange from here on
    prepare(move);
    if (const u64 missing = await_Watches(send(move))) fail_ServiceMove(missing);
    wait_Event(0);
    clear_Comment();
    result.Status = end_Move(&result.Completed);
    if (result.Status == 0) end_Alarms(); // otherwise the operator must read the alarm
    return result;
}
