#include "carriage/PowerInputs.h"
#include "carriage/Alarms.h"
#include "carriage/BatteryRun.h"
#include "carriage/CarriageState.h"
#include "comm/CanLink.h"
#include "comm/CmdNow.h"
#include "comm/MT_Errors.h"
#include "comm/MT_Generic_Out.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/fabric/TakeDown.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/Fabric.h"
#include "records/Knitting.h"
#include "records/McState.h"
#include "records/Screen.h"
#include "records/Work.h"

// How long a supply fault may last outside a run before the application ends; shorter when a panel was saved.
constexpr i32 STOP_DELAY = 60000, STOP_DELAY_BATTERY = 10000; // ms
constexpr i32 WATCH_AGAIN = 5000; // ms between two watches of the supply outside a run
static T_DelaySlot pending_Stop = -1, pending_Watch = -1;

static void switch_Off(u16 component) {
    if (component_exists(component)) send_Out_Now(component, 0);
}

static void stop_TakeDown() {
    if (!component_exists(TKDW_UP_MOT)) return;
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_TkDw_Up_Speed(buffer, 0, 0));
        chain.add(cmd_setMot_EnableTorque(buffer, boards_of(TKDW_UP_MOT), 0, TKDW_UP_MOT, POS_NOW, 0));
    });
    TkDw_Up.Speed_State = 0;
}

i32 manage_MachineOff_SecurityIn(u64, u16 id, u16, T_MsgRecord*) {
    if (id == MACHINE_ON)
        disp_Alarm(ALARM_MACHINE_OFF);
    else if (id == ALIM_WARN)
        disp_Alarm(ALARM_SUPPLY_WARNING);
    else if (id == GENERAL_ON)
        disp_Alarm(ALARM_GENERAL_SWITCH_OFF);

    if (!carriage_Stands()) stop_Now(HARD);
    if (id == GENERAL_ON || id == MACHINE_ON) {
        // The carriage must stand before POWER_VAL is switched off. This is the bus reader, which can't receive the
        // answer to the stop here: it waits the whole second.
        await_CarStop(1000);
        switch_Off(POWER_VAL);
        switch_Off(AUTO_LMP);
        stop_TakeDown();
    } else if (id == ALIM_WARN) {
        RunRxCanA = 0;
    }
    Work.RunCalc = 0;
    McState.Run = 0;
    Component[POWER_VAL].Mask = 0; // prevents every later command from switching the power on again
    return 0;
}

static i32 stop_Machine_Auto(u32) {
    McState.Run = 0;
    return 0;
}

// Outside runs: watches for a supply fault (level 1) or for the return of the supply (0), again and again until the
// board accepts it. Bus reader, also as a delayed action. In a run BatteryRun watches the supply.
static i32 watch_Supply(u32 level) {
    if (Component[ALIM_FAULT].Callback != manage_AlimCtrl_Static) return 0;
    send_Now([=](i32 buffer, T_Chain& chain) {
        T_CmdEntry* watch = chain.add(cmd_Watch(buffer, ALIM_FAULT, static_cast<i32>(level), 0));
        watch->pFn_AnsOK = [](T_CmdEntry*) -> i32 { return cancel_Delay(pending_Watch); };
        watch->pFn_AnsErr = [](T_CmdEntry*) { return 0; }; // a refusal is no supply fault: it raises no alarm
    });
    cancel_Delay(pending_Watch);
    start_Delay(pending_Watch, WATCH_AGAIN, watch_Supply, level);
    return 0;
}

static void tell_SupplyFault() {
    disp_Alarm(ALARM_SUPPLY_FAULT);
    disp_Comment(TXT_SWITCHING_OFF);
}
void disp_SupplyFault() {
    const DisplayLock lock(mutex_Display);
    if (pending_Stop == -1) return;
    Screen.Alarm.Logged = 1;
    tell_SupplyFault();
    Screen.Alarm.Logged = 0;
}

// Both alarms are over when the supply returns. Any other stays: it may tell which device the fault kept from its
// initialisation.
static void clear_SupplyFault() {
    const DisplayLock lock(mutex_Display);
    if (Screen.Alarm.Number == ALARM_SUPPLY_FAULT || Screen.Alarm.Number == ALARM_POWER_OFF) clear_Alarm();
}

// Otherwise these motors would pull by themselves as soon as the power is back.
static void end_Torques(i32 buffer, T_Chain& chain) {
    for (const u16 motor : {COMB_MOT_H1, TKDW_LOW_MOT})
        if (component_exists(motor))
            chain.add(cmd_setOut_Analog(buffer, boards_of(motor), 0, motor, POS_NOW, 0));
}

i32 manage_AlimCtrl_Static(u64, u16, u16 state, T_MsgRecord*) {
    if (!McState.Run) return 0; // the application ends, perhaps because of this fault
    const u8 power = state == 0;
    if (!power) {
        if (pending_Stop == -1) tell_SupplyFault(); // once: the report may come twice
        const bool battery = get_SavedPanel_State() == 1 || get_RunBattery_Activated();
        start_Delay(pending_Stop, battery ? STOP_DELAY_BATTERY : STOP_DELAY, stop_Machine_Auto);
        ErrState.Power_Went = ALARM_SUPPLY_FAULT;
    } else {
        cancel_Delay(pending_Stop);
        clear_SupplyFault();
        if (get_Nb_Alarms_Display() > 0) manage_Disp_Alarm(); // an alarm that the supply fault had covered
        get_SavedPanel_State() ? disp_Comment(TXT_POWER_FAILURE) : clear_Comment();
    }
    send_Now([=](i32 buffer, T_Chain& chain) {
        if (!power && !is_Machine_Running()) end_Torques(buffer, chain);
        chain.add(cmd_Out(buffer, POWER_VAL, power, ANSWER_WANTED));
    });
    return watch_Supply(power);
}

i32 manage_Stop_Static(u64, u16 id, u16 pressed, T_MsgRecord*) {
    // Also when it is pressed: torques sent before its release is reported would take effect with the power.
    ErrState.Power_Went = ALARM_EMERGENCY_STOP;
    send_Now([=](i32 buffer, T_Chain& chain) {
        end_Torques(buffer, chain);
        chain.add(cmd_Watch(buffer, id, !pressed, pressed ? 0x80 : 0));
    });
    return 0;
}

void cmd_InsSecurity_AlimCtrl(i32 buffer, T_Chain& chain) {
    Component[ALIM_FAULT].Callback = manage_Run_RunBatteryMode;
    // At once, not from the next reversal on: between two programs the buffer is emptied before that.
    chain.add(cmd_Watch(buffer, ALIM_FAULT, 1, 0));
}

void cmd_Supply_SetOff(i32 buffer, T_Chain& chain) {
    if (pending_Stop == -1 && Component[ALIM_FAULT].Callback == manage_AlimCtrl_Static)
        cmd_InsSecurity_AlimCtrl(buffer, chain);
}

// The handlers go first: one that ran after the boards have got the command would make them watch inputs again.
static void remove_Handlers(u64 Slaves) {
    ExchangeLock lock_Exchange; // waits for the handler under way
    CmdLock lock;
    Watches_Kept = 1;
    for (i32 ID_St = 0; ID_St < NbComponents; ++ID_St)
        if (boards_of(ID_St) & Slaves) Component[ID_St].Callback = nullptr;
}

i32 send_DisabledError_All(u64 Slaves) {
    remove_Handlers(Slaves);
    i32 Status = exchange_Static(
        WAIT_OUTPUT, [&](i32 buffer) { return cmd_DisableErr_All(buffer, Slaves, ANSWER_WANTED); });
    Watches_Kept = Status != 0;
    Status = missing_Only(Status);
    for (i32 i = 0; i < SystCams.Nb; ++i) SystCams.State[i] = NOT_KNOWN;

    // These inputs must always be watched, even if another board didn't answer. The handler is installed first, because
    // an input that has the level already is reported at once.
    const struct {
        u16 ID_St;
        u8 With;
        bool Level;
        T_ComponentHandler Handler;
    } Watches[] = {{GENERAL_ON, 1, 0, manage_MachineOff_SecurityIn},
                   {MACHINE_ON, 1, 0, manage_MachineOff_SecurityIn},
                   {STOP_EM, 1, 1, manage_Stop_Static},
                   {ALIM_FAULT, ALIM_FAULT_Ctrl, pending_Stop == -1, manage_AlimCtrl_Static}};
    for (const auto& Watch : Watches) {
        if (!Watch.With || !component_exists(Watch.ID_St)) continue;
        Component[Watch.ID_St].Callback = Watch.Handler;
        const i32 Armed = exchange_Static(WAIT_OUTPUT, [&](i32 buffer) {
            return cmd_Watch(buffer, Watch.ID_St, Watch.Level, 0, ANSWER_WANTED);
        });
        if (Armed != 0 && Watch.ID_St == ALIM_FAULT)
            start_Delay(pending_Watch, WATCH_AGAIN, watch_Supply, Watch.Level);
        if (Status == 0) Status = missing_Only(Armed);
    }
    return Status;
}
