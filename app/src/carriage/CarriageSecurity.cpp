/*
 * Keeps a table of the inputs that can stop the carriage and builds from it the watch commands for
 * runs, service movements and repositioning. In a run, a board's report reaches
 * manage_Run_SecurityIn, which treats it as a fault, as a return to normal, or as a cover opened
 * where that needs no stop. A fault stops the carriage and the devices concerned and raises an
 * alarm; once the last alarm has gone, the run's inputs are watched afresh. McState.SecIn_State
 * and Sec_Clear carry the state of the covers between reports, and ErrState.Motors_Stand holds the
 * motors back from a loss of power until resume_Motors. After a run, end_Alarms hands the inputs
 * that are still tripped to a simpler handler.
 */
#include "carriage/CarriageSecurity.h"
#include "Log.h"
#include "carriage/Alarms.h"
#include "carriage/BatteryRun.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageState.h"
#include "carriage/GuideStates.h"
#include "carriage/PowerInputs.h"
#include "carriage/Restart.h"
#include "carriage/SlaveErrors.h"
#include "carriage/TakeDownPull.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Delivery.h"
#include "comm/MT_Errors.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "devices/Clean.h"
#include "devices/Device.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "records/Alarms.h"
#include "records/Fabric.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <cstdlib>

// ---- The inputs that stop the carriage

enum T_When : u8 { // the movements in which the input is watched
    // The values must stay in this order, from the narrowest use to the widest:
    // cmd_InsSecurity_Service compares them with <.
    IN_RUNS,
    IN_SERVICE, // runs and service movements (ServiceMove.h)
    ALWAYS      // these, and while MAN moves the carriage to a sensor (CarriageRepos.h)
};
// The order matters here too: install_Handlers takes everything below OWN_HANDLER.
enum T_Next : u8 { // what a report of the input does in a run
    ARMED_AGAIN,   // stops the run; the input is watched at once for its return to normal
    ARMED_LATER,   // stops the run; the input is watched again by its own module or in the next run
    OWN_HANDLER,   // the same, but its module installs the handler
    NO_STOP
};
// An entry with this function gets no watch from cmd_InsSecurity_Run, but stays in the table so
// that input_Of finds its level and its T_Next.
static bool never() { return false; }
// An entry with three values is watched in each run if its component exists, and trips at level 1.
// POWER_CTRL trips at 0 instead, which is_Fault has to know as well.
static constexpr struct T_Input {
    u16 ID_St;
    T_When When;
    T_Next Next;
    bool (*Watched)() = nullptr; // at the start of a run; null: always, never: by its own module
    u8 Level = 1, Option = 0;
} Safety_Inputs[] = {
    {ALIM_FAULT, IN_RUNS, OWN_HANDLER, never},
    {ALIM_WARN, IN_RUNS, OWN_HANDLER, never},
    {CAR_MOT, IN_RUNS, ARMED_LATER, never},
    {LOAD_UP_SEC_R, IN_RUNS, ARMED_LATER, never},
    {LOAD_UP_SEC_L, IN_RUNS, ARMED_LATER, never},
    {LOAD_UP_MOT_SEC_0, IN_RUNS, ARMED_LATER, never},
    {LOAD_UP_MOT_SEC_1, IN_RUNS, ARMED_LATER, never},
    {POWER_FAULT, IN_RUNS, ARMED_AGAIN},
    {STOP_EM, ALWAYS, ARMED_AGAIN},
    {CAR_FAULT, ALWAYS, ARMED_AGAIN},
    {CAR_OVER_RUN, ALWAYS, ARMED_AGAIN},
    {RACK_SEC, IN_RUNS, ARMED_AGAIN},
    {COVER_SEC, IN_SERVICE, ARMED_AGAIN},
    {POWER_CTRL, ALWAYS, ARMED_AGAIN, nullptr, 0},
    {YARN_SEC_H1, IN_RUNS, ARMED_LATER},
    {YARN_KNOT_H1, IN_RUNS, NO_STOP, nullptr, 1, 0x80},
    {OPTICAL_UP_YARN_SEC, IN_SERVICE, ARMED_AGAIN},
    {AIR_SEC, IN_RUNS, ARMED_LATER, [] { return McState.Sec_Air != 0; }},
    {TKDW_UP_SEC_F_H1, IN_RUNS, ARMED_LATER},
    {TKDW_LOW_SEC, IN_RUNS, ARMED_LATER, [] { return TkDw_Low.With && TkDw_Low.Enable; }},
    {YARN_FEEDER_SEC_1, IN_RUNS, ARMED_LATER},
    {YARN_FEEDER_SEC_2, IN_RUNS, ARMED_LATER},
    {TKDW_UP_SEC_B_H1, IN_RUNS, ARMED_LATER},
};
// An input that isn't in the table, such as a cam or a sinker, gets level 1 and NO_STOP, so
// callers need no check of their own.
static T_Input input_Of(u16 ID_St) {
    for (const auto& input : Safety_Inputs)
        if (input.ID_St == ID_St) return input;
    return {ID_St, IN_RUNS, NO_STOP};
}
u8 get_FaultLevel(u16 ID_St) { return input_Of(ID_St).Level; }

// The bit of a cover in McState.SecIn_State; 0 means that the input is no cover.
static i32 cover_Bit(u16 ID_St) { return ID_St == COVER_SEC ? 1 : ID_St == OPTICAL_UP_YARN_SEC ? 2 : 0; }
static bool is_Ignored(u16 ID_St) { // a cover whose check is switched off
    return (ID_St == COVER_SEC && !McState.Sec_Cover) ||
           (ID_St == OPTICAL_UP_YARN_SEC && !McState.Sec_UpCover);
}

void cmd_InsSecurity_Service(i32 buffer, T_Chain& chain, T_ComponentHandler pFn, bool by_Hand) {
    for (const auto& input : Safety_Inputs) {
        // By hand only the ALWAYS entries pass: COVER_SEC is IN_SERVICE, which is less than
        // ALWAYS, so an open cover doesn't hinder repositioning.
        if (input.When < (by_Hand ? ALWAYS : IN_SERVICE) || is_Ignored(input.ID_St)) continue;
        if (!component_exists(input.ID_St)) continue;
        const u16 Pos = by_Hand ? POS_REVERSAL : POS_NOW;
        chain.add(cmd_Watch(buffer, input.ID_St, input.Level, input.Option, ANSWER_WANTED, Pos));
        Component[input.ID_St].Callback = pFn;
    }
}

static void install_Handlers() {
    for (const auto& input : Safety_Inputs)
        if (input.Next < OWN_HANDLER) Component[input.ID_St].Callback = manage_Run_SecurityIn;
    // The table has this input as NO_STOP, so the loop above passes over it.
    Component[YARN_KNOT_H1].Callback = manage_stop_and_restart_ext;
}

void cmd_InsSecurity_Run(i32 buffer, T_Chain& chain) {
    chain.add(cmd_ResetErr_Internal(buffer, Broadcast[CAN_A].Mask, 0));
    // In the first pass of a run the watches begin with the pass. Later they begin at once: between two pieces the
    // buffer is emptied before the reversal.
    const u16 Pos = buffer == CmdManage.READ_BuildIndex ? POS_NOW : POS_REVERSAL;
    // Covers whose check is switched off are watched here too, unlike in cmd_InsSecurity_Service.
    // manage_Run_SecurityIn sorts out their reports, so the check can be switched during a run.
    for (const auto& watch : Safety_Inputs)
        if (component_exists(watch.ID_St) && (!watch.Watched || watch.Watched()))
            chain.add(cmd_Watch(buffer, watch.ID_St, watch.Level, watch.Option, ANSWER_WANTED, Pos));
    init_Slaves_IntErr_pFn();
    install_Handlers();
}

// The handler of STOP_EM serves as the mark of a run, because install_Handlers sets it.
// cmd_InsSecurity_Service puts its caller's handler there, hence the separate question about
// Service_Moving.
bool are_Inputs_Watched() { return Service_Moving || Component[STOP_EM].Callback == manage_Run_SecurityIn; }

// ---- Stops

void chain_Air(i32 buffer, T_Chain& chain, u8 State) {
    if (Comb.Blow_On) my_assert(component_exists(COMB_BLOW));
    // The records decide which outputs get a command, and State is only the value sent. A call
    // with 0 leaves the records as they are, so a later call with 1 switches the same outputs on
    // again.
    const struct {
        bool On;
        u16 ID_St;
    } Outputs[] = {{IntarsiaBlow.State[0] != 0, INTARSIA_BLOW},
                   {YarnPick.Vac_R != 0, YARN_VAC_R},
                   {YarnPick.Vac_L != 0, YARN_VAC_L},
                   {Clean_is_On() != 0, CLEAN},
                   {Comb.Blow_On != 0, COMB_BLOW}};
    for (const auto& output : Outputs)
        if (output.On) chain.add(cmd_Out(buffer, output.ID_St, State));
}

i32 stop_Air() {
    send_Now([](i32 buffer, T_Chain& chain) {
        chain_Air(buffer, chain, 0);
        for (u16 ID_St : {GREASING_FRONT, GREASING_BACK})
            if (component_exists(ID_St)) chain.add(cmd_Out(buffer, ID_St, 0));
    });
    return 0;
}

void stop_Carriage() {
    if (is_Machine_Running()) stop_Now();
}

void stop_Carriage_Appl_Error() {
    stop_for_Fault();
    release_ManAuto();
    manage_Clean_Off(nullptr);
    YarnPick.Vac_R = 0;
    YarnPick.Vac_L = 0;
    Comb.Blow_On = 0;
}

void abort_Work() {
    if (Is_Work_Thread) Work.Pass_Aborted = 1;
    // In AUTO this sends no stop to the motor, yet the mode becomes STOP all the same.
    stop_Now(IF_MANUAL, 1);
    set_Buzzer_Off();
}

// Unlike abort_Work alone, this also stops a carriage that runs by itself. stop_Carriage must come
// first: it sets the mode to STOP, after which stop_Now in abort_Work adds no motor stop.
void abort_Pass(const char* file, int line, const char* expression) {
    assert_Abort(file, line, expression);
    stop_Carriage();
    manage_Disp_Alarm_Ins_Appl(APPL_PROGRAM);
    abort_Work();
}

// ---- An input reports

static bool is_TkDw_Up_Sec(u16 ID_St) { return ID_St == TKDW_UP_SEC_F_H1 || ID_St == TKDW_UP_SEC_B_H1; }

static bool is_Fault(u16 ID_St, u16 Value) {
    if (ID_St == POWER_CTRL) return Value == 0;
    // Asked before the test for 0, because for a cam or a sinker either value can be the wrong
    // one.
    if (is_ID_St_SystCams_With_Diff_State(ID_St, static_cast<u8>(Value)) ||
        is_ID_St_Sinker_With_Diff_State(ID_St, static_cast<u8>(Value)))
        return true;
    if (Value == 0) return false;
    // If this finds no error, manage_Run_SecurityIn does nothing more with the report: it neither
    // removes an alarm nor sends a watch.
    if (is_TkDw_Up_Sec(ID_St)) return is_TkDw_Up_Sec_In_Error(ID_St);
    if (ID_St == AIR_SEC) return McState.Sec_Air != 0;
    return input_Of(ID_St).Next != NO_STOP;
}

// ---- Loss of power

static void halt_Motors() {
    // While this is set, may_Set_Off refuses every start except START_AUTO.
    ErrState.Motors_Stand = 1;
    rest_Comb();
}

void resume_Motors() {
    // The exchange reads and clears the flag in one step, so of two callers only one sends the
    // interrupted moves again.
    if (!ErrState.Motors_Stand.exchange(0)) return;
    raise_LoadUp();
    resume_Moves();
    resume_Comb();
}

// Adds the commands that stop the devices concerned by a tripped input.
static void chain_Devices(i32 buffer, T_Chain& chain, u16 ID_St) {
    const auto watch_Supply = [&](T_ComponentHandler pFn) {
        Component[ALIM_WARN].Callback = pFn;
        chain.add(cmd_Watch(buffer, ALIM_WARN, 1, 0)); // at once, as in cmd_InsSecurity_AlimCtrl
    };
    if (get_Battery_With() && ID_St != ALIM_FAULT && ID_St != ALIM_WARN && ID_St != POWER_CTRL &&
        !ALIM_WARN_Ctrl && ALIM_FAULT_Ctrl)
        watch_Supply(get_RunBattery_Activated() ? manage_MachineOff_SecurityIn : manage_Run_SecurityIn);
    if (ID_St == ALIM_FAULT) {
        chain.add(cmd_Out(buffer, POWER_VAL, 0));
        if (get_Battery_With()) watch_Supply(manage_MachineOff_SecurityIn);
        // As long as this stays set, the block above doesn't watch ALIM_WARN a second time when
        // another input trips.
        ALIM_WARN_Ctrl = 1;
    }
    const bool Up = ErrState.Motors_Stand || is_TkDw_Up_Sec(ID_St);
    const bool Held = Buttons.TkDw_Close || Buttons.TkDw_Open;
    // A held take-down button keeps the upper take-down moving unless the motors must stand. If
    // TKDW_UP_SEC_F_H1 trips while TkDw_Open is held, Up and Held are both true and the speed
    // stays, but the torque of the lower take-down still goes to 0.
    if (ErrState.Motors_Stand || (Up && !Held)) {
        chain.add(cmd_TkDw_Up_Speed(buffer, 0, 0));
        cancel_Tir();
    }
    if ((Up || ID_St == TKDW_LOW_SEC) && TkDw_Low.With) chain.add(cmd_TkDw_Low_Torque(buffer, 0));
}

static void manage_Fault(u16 ID_St, u16 Value, const T_MsgRecord* pMsg) {
    stop_Now();
    set_Buzzer_On();
    if (YG_All.Mot.State.idxDelayedAction == -1) delay_Save_YarnGuides();
    if (const i32 Bit = cover_Bit(ID_St)) {
        McState.SecIn_State.fetch_or(Bit);
        // Bars the change to automatic running until manage_Normal finds no cover bit left.
        McState.Sec_Clear = 0;
        route_ManAuto();
    }
    if (cuts_Power(ID_St)) {
        ErrState.Power_On = 0;
        confirm_CutOff();
    }
    // Must come before send_Now below, because chain_Devices reads Motors_Stand to decide whether
    // the take-downs stop.
    if (cuts_Power(ID_St) || ID_St == ALIM_FAULT) halt_Motors();
    manage_Disp_Alarm_Ins_Msg(pMsg);
    send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Out(buffer, STATE_LMP, 3));
        chain_Devices(buffer, chain, ID_St);
        // Waits for the opposite value: COVER_SEC reported 1 and is watched for 0, POWER_CTRL
        // reported 0 and is watched for 1.
        if (input_Of(ID_St).Next == ARMED_AGAIN) chain.add(cmd_Watch(buffer, ID_St, Value ^ 1, 0x80));
    });
}

static void manage_Normal(u16 ID_St, u16 Value, const T_MsgRecord* pMsg) {
    if (input_Of(ID_St).Next == NO_STOP && !is_Alarm_Raised(ID_St)) { // a cam or sinker moves as it should
        send_Now([=](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, ID_St, Value ^ 1, 0)); });
        return;
    }
    if (ErrState.Motors_Stand) rest_Comb(); // the handler of a late answer may have driven the comb meanwhile
    const i32 Bit = cover_Bit(ID_St);
    // fetch_and returns the old value, so the bit is masked out once more. With both covers open
    // the state is 3: when COVER_SEC closes, 3 & ~1 leaves 2 and Sec_Clear stays 0; when the other
    // closes, 2 & ~2 gives 0 and Sec_Clear becomes 1.
    if (Bit && (McState.SecIn_State.fetch_and(~Bit) & ~Bit) == 0) McState.Sec_Clear = 1;
    if (manage_Disp_Alarm_Rm_Msg(pMsg) != 0) {
        // Another alarm is shown, and its acknowledgement may not watch this input again.
        if (const T_Input input = input_Of(ID_St); input.Next == ARMED_AGAIN)
            send_Now(
                [=](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, ID_St, input.Level, 0)); });
        return;
    }
    // No other alarm is left. ARMED_LATER inputs got no new watch when they tripped; those that
    // the table lets a run watch get it here.
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_ResetErr_Internal(buffer, Broadcast[CAN_A].Mask, 0));
        cmd_InsSecurity_Run(buffer, chain);
        cmd_InsSecurity_Run_SystCams(buffer, chain);
        cmd_InsSecurity_Run_Sinker(buffer, chain);
    });
    watch_ManAuto();
}

i32 manage_Run_SecurityIn(u64, u16 ID_St, u16 Value, T_MsgRecord* pMsg) {
    const i32 Bit = cover_Bit(ID_St);
    const bool Ignored = is_Ignored(ID_St);
    // Opening a cover while the carriage stands or MAN drives it raises the alarm but sends no
    // stop. In automatic running the same report goes on to is_Fault and stops the carriage.
    // Closing reports 0, so it never counts as Opened.
    const bool Opened = Bit && Value && (carriage_Stands() || McState.CarMode == CAR_MODE_MANUAL);
    if (Ignored && (McState.SecIn_State & Bit)) { // the check was switched off while the cover was open
        manage_Normal(ID_St, Value, pMsg);
    } else if (Ignored || Opened) {
        // A cover that is ignored is watched for its next change as well, so that its reports go
        // on if the check is switched on later.
        send_Now([=](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, ID_St, Value ^ 1, 0x80)); });
        if (Ignored) return 0;
        McState.Sec_Clear = 0;
        McState.SecIn_State.fetch_or(Bit);
        manage_Disp_Alarm_Ins_Msg(pMsg);
    } else if (is_Fault(ID_St, Value)) {
        manage_Fault(ID_St, Value, pMsg);
    } else if (!is_TkDw_Up_Sec(ID_St)) {
        manage_Normal(ID_St, Value, pMsg);
    }
    return 0;
}

// ---- After a run

static i32 manage_Return(u64 slaves, u16 id, u16 value, T_MsgRecord* pMsg) {
    if (id == STOP_EM) manage_Stop_Static(slaves, id, value, pMsg); // watches the emergency stop again
    return manage_Disp_Alarm_Rm_Msg(pMsg);
}

void end_Alarms() {
    std::vector<u16> lasting;
    for (const auto& input : Safety_Inputs) {
        if (input.Next != ARMED_AGAIN || !is_Alarm_Raised(input.ID_St)) continue;
        // Asks the board for the present value, since the input may have returned to normal after
        // the alarm was raised.
        if (get_In_Static(input.ID_St) != input.Level) continue;
        lasting.push_back(input.ID_St);
        // Replaces the run's handler before the watch is sent. Otherwise the return to normal
        // could reach manage_Normal, which would watch all the inputs of a run again although the
        // run is over.
        Component[input.ID_St].Callback = manage_Return;
        exchange_Static(WAIT_OUTPUT, [&](i32 buffer) {
            return cmd_Watch(buffer, input.ID_St, !input.Level, 0x80, ANSWER_WANTED);
        });
    }
    keep_Alarms(lasting);
}
