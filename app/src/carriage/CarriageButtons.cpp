#include "carriage/CarriageButtons.h"
#include "carriage/Alarms.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/CarriageState.h"
#include "carriage/GuideStates.h"
#include "carriage/PieceClock.h"
#include "carriage/PowerInputs.h"
#include "carriage/TakeDownPull.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Delivery.h"
#include "comm/MT_Errors.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "records/Alarms.h"
#include "records/Fabric.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdlib>

static i32 manage_TkDwUp_Buttons(u64 Slaves, u16 ID_St, u16 Value,
                                 T_MsgRecord* pMsg); // they turn the rollers
static i32 set_Ready4Auto(u32);                      // delayed action: changes to automatic running

// ---- Which buttons count, and which module handles them

static Atomic<i32> Held_SinceStop; // MAN (1) and AUTO (2), while they are held and don't count

void forget_Buttons() {
    Held_SinceStop.fetch_or(Buttons.Man.exchange(0) | Buttons.Auto.exchange(0) << 1);
    cancel_Delay(Both_Held);
}

void note_Button(u16 ID_St, u16 Value) {
    const i32 Bit = ID_St == MAN_BUTTON ? 1 : 2;
    if (!Value)
        Held_SinceStop.fetch_and(~Bit);
    else if (Held_SinceStop)
        Held_SinceStop.fetch_or(Bit);
    (ID_St == MAN_BUTTON ? Buttons.Man : Buttons.Auto) = Value && !Held_SinceStop;
}

static void set_Owner(T_ComponentHandler pFn) {
    forget_Buttons();
    for (const u16 ID_St : {MAN_BUTTON, AUTO_BUTTON}) Component[ID_St].Callback = pFn;
}
static T_ComponentHandler get_Owner() {
    const T_ComponentHandler pFn = ManAuto_Handler;
    const bool TakeDown = Buttons.TkDw_Page || Buttons.TkDw_Close || Buttons.TkDw_Open;
    return TakeDown && pFn == manage_ManAuto_Buttons ? manage_TkDwUp_Buttons : pFn;
}
void release_ManAuto() { set_Owner(nullptr); }
void route_ManAuto() {
    if (Component[MAN_BUTTON].Callback.load()) set_Owner(get_Owner());
}

// ---- Watching

// The board reports once that the button has the given level. Call this after every report.
static void watch_Button(u16 ID_St, i32 Level, u8 Option = 0x80) {
    send_Now([=](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, ID_St, Level, Option)); });
}

void cmd_InsCtrl_ManAuto_Buttons(i32 buffer, T_Chain& chain) {
    Buttons.Pressed = 0;
    chain.add(cmd_Watch(buffer, AUTO_BUTTON, 0, 0x80));
    chain.add(cmd_Watch(buffer, MAN_BUTTON, 0, 0x80));
    set_Owner(get_Owner());
}

void watch_ManAuto() {
    send_Now([](i32 buffer, T_Chain& chain) {
        if (are_Inputs_Watched()) cmd_InsCtrl_ManAuto_Buttons(buffer, chain);
    });
}

bool refuse_HeldButton(u16 Value) {
    if (!Value || !Held_SinceStop || McState.CarMode != CAR_MODE_STOP) return false;
    watch_ManAuto();
    return true;
}

void cmd_InsCtrl_TkDwUp_Buttons(i32 buffer, T_Chain& chain) {
    if (!TkDw_Up.Button_With) return;
    if (component_exists(TKDW_UP_BUTTON_CLOSE) && component_exists(TKDW_UP_BUTTON_OPEN)) {
        Buttons.TkDw_Close = 0;
        Buttons.TkDw_Open = 0;
        Buttons.Pressed = 0;
        route_ManAuto();
        chain.add(cmd_Watch(buffer, TKDW_UP_BUTTON_CLOSE, 0, 0x80));
        chain.add(cmd_Watch(buffer, TKDW_UP_BUTTON_OPEN, 0, 0x80));
    }
    Component[TKDW_UP_BUTTON_CLOSE].Callback = manage_TkDwUp_Buttons;
    Component[TKDW_UP_BUTTON_OPEN].Callback = manage_TkDwUp_Buttons;
}

i32 carriage_Awaits() {
    const T_ComponentHandler served = ManAuto_Handler;
    if (McState.CarMode != CAR_MODE_STOP || !(is_Machine_Running() || Service_Moving) || ErrState.Displayed ||
        ErrState.Displayed_Esc || get_Nb_Alarms_Display() > 0)
        return 0;
    if (Buttons.TkDw_Close || Buttons.TkDw_Open) // held or stuck: MAN and AUTO turn the rollers meanwhile
        return Buttons.TkDw_Close ? TXT_BUTTON_TAKES_FORWARD : TXT_BUTTON_TAKES_BACKWARD;
    if (Component[MAN_BUTTON].Callback != served || Component[AUTO_BUTTON].Callback != served) return 0;
    return Held_SinceStop ? TXT_LET_GO_FIRST : TXT_HOLD_MAN_AND_AUTO;
}

// ---- From stop to manual

// Delayed action: the outputs that were put back have taken effect. If the carriage has been stopped again, they are put
// back once more before it goes on.
static i32 watch_Restored(u32) {
    CmdLock lock;
    if (carriage_Stands()) return 0;
    for (auto& mark : Switched_By_Hand) mark = 0;
    send_Now([](i32 buffer, T_Chain& chain) {
        cmd_InsSecurity_Run_SystCams(buffer, chain);
        cmd_InsSecurity_Run_Sinker(buffer, chain);
    });
    return 0;
}

// What the operator has switched in the stopped row gets the state that the row needs. The inputs of these cams and
// sinkers raise no alarm until they have had time to move.
static void restore_Outputs() {
    static T_DelaySlot watch = -1;
    if (!std::count(std::begin(Switched_By_Hand), std::end(Switched_By_Hand), 1)) return;
    restore_YarnGuides_Out();
    restore_SystCams();
    restore_Sinkers();
    delay_or_Run(watch, TIME_TO_MOVE, watch_Restored);
}

static T_CmdEntry* cmd_Car_Move_Man(i32 buffer) {
    if (!set_Off(START_MANUAL, CAR_MODE_MANUAL)) return nullptr; // an alarm may have come from another thread
    restore_Outputs();
    T_Chain chain;
    chain.add(cmd_Car_Drive(buffer));
    chain_Air(buffer, chain, 1);
    chain_Pull(buffer, chain);
    NC_Reset_StopCode();
    return chain.pFirst;
}

static i32 go_On_Restored(T_CmdEntry*) {
    go_On_Manual(false);
    return 0;
}

void go_On_Manual(bool ask_Guides) {
    CmdLock lock;
    if (!may_Set_Off(START_MANUAL) || (ask_Guides && !are_Guides_Ready()) || restore_LoadUp(go_On_Restored))
        return;
    send_Now([](i32 buffer, T_Chain& chain) {
        cmd_Supply_SetOff(buffer, chain);
        chain.add(cmd_Car_Move_Man(buffer));
    });
    repeat_Refused(); // after cmd_Car_Move_Man, which has put back what was switched by hand
    if (Buttons.Auto && may_Set_Off(START_AUTO)) start_Delay(Both_Held, 1000, set_Ready4Auto);
}

static void press_MAN_InStop() {
    watch_Button(MAN_BUTTON, 0, 0);
    if (McState.Reversal == WaitExtend) rack_Next(); // only due when the motor has failed
    go_On_Manual();
}

static void press_AUTO_InStop() {
    if (Buttons.Man) { // the carriage is about to start, after guides and load-up have moved
        watch_Button(AUTO_BUTTON, 0, 0x80);
        return;
    }
    const bool Pulls = TkDw_Up.Tir_On, Begins = !Pulls && can_Pull();
    send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Watch(buffer, AUTO_BUTTON, 0, 0x80));
        if (Begins) chain.add(cmd_TkDw_Up_Speed(buffer, 0, get_TkDw_Up_Speed(TkDw_Up.Fast.Value)));
    });
    TkDw_Up.Tir_On = Begins;
    if (Begins) note_Turned();
    if (Pulls) set_TirSlow(0);
    if (Begins) delay_or_Run(TkDw_Up.idxDelayedAction, TkDw_Up.Fast_Time * 1000, set_TirSlow);
}

// ---- From manual to automatic

static i32 set_Ready4Auto(u32) {
    {
        CmdLock lock; // no stop from another thread in between
        if (!set_Off(START_AUTO, CAR_MODE_AUTO)) return 0;
        run_PieceClock();
    }
    NC_Set_CarMode(CAR_MODE_AUTO);
    Buzzer.Armed = 1;
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Out(buffer, AUTO_LMP, 1, ANSWER_WANTED));
        chain.add(cmd_Out(buffer, STATE_LMP, 0));
        if (!Shock.Enable) return;
        chain.add(cmd_ResetErr_Internal(buffer, Broadcast[CAN_A].Mask, 0));
        chain.add(cmd_Car_Shock(buffer, 1));
    });
    return 0;
}

// ---- MAN and AUTO

static void manage_Manual(u16 ID_St, u16 Value) {
    u8 Option = 0x80;
    if (ID_St == MAN_BUTTON) {
        if (!Value) stop_Now();
    } else if (Value) {
        if (may_Set_Off(START_AUTO)) start_Delay(Both_Held, 1000, set_Ready4Auto);
    } else if (!cancel_Delay(Both_Held)) {
        Option = 0;
    }
    watch_Button(ID_St, Value ^ 1, Option);
}

i32 manage_ManAuto_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg) {
    note_Button(ID_St, Value);
    manage_Buttons(Slaves, ID_St, Value, pMsg);
    if (manage_Disp_Alarm_Rm_Diplayed_From_MAN_Button(Value) == 1) return 0;
    if (carriage_Stands()) {
        const bool Man = Value && ID_St == MAN_BUTTON;
        if (Man && !ErrState.Power_On) repeat_Refused(true); // perhaps the watch for the power was refused
        if (refuse_HeldButton(Value)) return 0;
        if (ErrState.Displayed || !ErrState.Power_On)
            forget_Buttons(); // otherwise the answer, or the return of the power, could start the carriage
        else if (Man)
            resume_Motors();
        // The other button may be held, too, and its report lost: ask for it.
        if (Value && !(Man ? Buttons.Auto : Buttons.Man)) watch_Button(Man ? AUTO_BUTTON : MAN_BUTTON, 1);
        // A carriage that still comes to rest sets off again after that, if MAN counts and is held until then.
        const bool Sets_Off = Man && Buttons.Man && McState.CarMvt == CAR_MVT_STOPPING;
        if (Value == 0 || !obeys_Buttons())
            watch_Button(ID_St, Value ^ 1, Sets_Off ? 0 : 0x80);
        else
            Man ? press_MAN_InStop() : press_AUTO_InStop();
    } else if (McState.CarMode == CAR_MODE_MANUAL) {
        manage_Manual(ID_St, Value);
    } else {
        if (Value) stop_Now(GENTLY, 1);
        watch_Button(ID_St, Value ^ 1);
    }
    return 0;
}

// ---- Take-down buttons

static bool is_TkDw_Button(u16 ID_St) {
    return ID_St == TKDW_UP_BUTTON_CLOSE || ID_St == TKDW_UP_BUTTON_OPEN;
}

// Turns the rollers while the button is held.
static void jog_TakeDown(u16 Value, u8 Dir) {
    if (TkDw_Up.idxDelayedAction >= 0) return;
    if (can_Pull())
        clear_Comment();
    else if (Value)
        disp_Comment(TXT_ROLLERS_OPEN);
    const u16 Speed = can_Pull() && Value ? get_TkDw_Up_Speed(TkDw_Up.Manual_Speed) : u16{0};
    if (Speed && !Dir) note_Turned();
    send_Now([=](i32 buffer, T_Chain& chain) { chain.add(cmd_TkDw_Up_Speed(buffer, Dir, Speed)); });
}

static i32 manage_TkDwUp_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg) {
    manage_Buttons(Slaves, ID_St, Value, pMsg);
    const bool TakeDown = is_TkDw_Button(ID_St);
    if (TakeDown)
        (ID_St == TKDW_UP_BUTTON_CLOSE ? Buttons.TkDw_Close : Buttons.TkDw_Open) = Value;
    else
        note_Button(ID_St, Value);
    // The report of a released button may have got lost. As long as one counts as held, MAN doesn't start the carriage.
    if (Value && !TakeDown) {
        if (Buttons.TkDw_Close) watch_Button(TKDW_UP_BUTTON_CLOSE, 0);
        if (Buttons.TkDw_Open) watch_Button(TKDW_UP_BUTTON_OPEN, 0);
    }
    route_ManAuto();
    if (carriage_Stands()) {
        if (Buttons.TkDw_Page && Value) {
            Buttons.TkDw_Driven = 1;
            cancel_Tir(); // the slow pull after a stop would keep the buttons from the rollers
        }
        if (TakeDown || Buttons.TkDw_Page)
            jog_TakeDown(Value, ID_St == TKDW_UP_BUTTON_OPEN || ID_St == MAN_BUTTON);
    } else if (Value || !TakeDown) { // a release of MAN, too: the page may have opened while it was held
        stop_Now(GENTLY, 1);
    }
    watch_Button(ID_St, Value ^ 1);
    return 0;
}
