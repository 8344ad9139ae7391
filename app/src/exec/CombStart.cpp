// Before the first pass of a piece with comb: opens the take-down rollers, checks that the needle bed is free, and
// brings the comb home. Type 1 then rises over the bed and waits there. The calculation thread takes one step after the
// other and waits for the answers; every wait ends with the run.
#include "Clock.h"
#include "carriage/Alarms.h"
#include "carriage/CarriageSecurity.h"
#include "comm/MT_Generic_In.h"
#include "config/Components.h"
#include "devices/Buzzer.h"
#include "devices/fabric/Comb_Move.h"
#include "exec/Executer.h"
#include "exec/StartKnitting.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"

// Before the first pass of a run the power input isn't watched yet: start_Comb arms a watch of its own.
static i32 manage_Power_Gone(u64, u16, u16, T_MsgRecord*) {
    ErrState.Power_On = 0;
    rest_Comb();
    return 0;
}
static bool is_Cut_Off() { return Work.First_Run && !ErrState.Power_On; }

// Waits for ten seconds at most, without the time in which motors have no power. False also when the run ends.
template <class Condition> static bool wait_Until(Condition met) {
    for (i32 i = 0; i < 500 && is_Run_Going() && !is_Cut_Off(); i += !ErrState.Motors_Stand) {
        if (met()) return true;
        sleep_ms(20);
    }
    return false;
}
// Sends commands whose answers clear Comb.Wait, and waits for that.
template <class Build> static bool step(Build build) {
    Comb.Wait = 1;
    send_Now(build);
    return wait_Until([] { return !Comb.Wait; });
}

static i32 give_Up() {
    Comb.Mvt = 0;
    abort_Work();
    return -1;
}

// Switches the comb's torque off, in case something blocks it, shows an alarm until the operator has confirmed it, and
// ends the run.
template <class Show> static i32 fail_Showing(Show show, i32 comment = TXT_PRESS_OK) {
    if (!is_Run_Going()) return give_Up();
    send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_Comb_Torque(buffer, 0)); });
    show();
    if (comment) disp_Comment(comment);
    hold_OwnAlarm();
    give_Up();
    while (ErrState.Displayed && McState.Run) sleep_ms(20);
    clear_Alarm();
    clear_Comment();
    return -1;
}
static i32 fail(i32 alarm, i32 comment = TXT_PRESS_OK) {
    return fail_Showing([=] { disp_Alarm(is_Cut_Off() ? ALARM_POWER_OFF : alarm); }, comment);
}

// ---- The steps: 0, or -1 when the run cannot begin

static i32 manage_Comb_TkDw_Open(T_CmdEntry*) {
    TkDw_Up.Speed_State = -1;
    Comb.Wait = 0;
    return 0;
}
static i32 open_Rollers() {
    const bool open = step([](i32 buffer, T_Chain& chain) {
        T_CmdEntry* rollers = chain.add(cmd_Rollers_Open(buffer));
        rollers->pCmd_AnsErr = rollers->pCmd_AnsOK; // they may be open already, at their stop
        rollers->pCmd_AnsOK->pFn_AnsOK = rollers->pCmd_AnsOK->pFn_AnsErr = manage_Comb_TkDw_Open;
        if (Comb.Type >= 3) chain.add(cmd_Out(buffer, COMB_GRIP, 0));
    });
    return open ? 0 : fail(ALARM_TAKE_DOWN_NOT_OPEN);
}

static T_CmdEntry* cmd_Read(i32 buffer, u16 id, T_CmdHandler answered) {
    T_CmdEntry* read = cmd_getIn(buffer, boards_of(id), id, POS_NOW);
    read->pFn_AnsOK = read->pFn_AnsErr = answered;
    return read;
}

static i32 manage_Comb_Sec(T_CmdEntry* read) {
    const T_MsgRecord* answer = msg_of(read->Msg_Ans);
    Comb.Sec = answer->is_Error() || (answer->pP[2] & 1); // after an error answer the bed counts as not free
    Comb.Wait = 0;
    return 0;
}
static i32 confirm_Needlebed_Free(u16*, void*) { return !is_Run_Going(); }

// True when the operator wants the needle bed looked at again.
static bool ask_for_Free_Bed() {
    Buzzer.Armed = 1;
    set_Buzzer_On();
    send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_Out(buffer, STATE_LMP, 3)); });
    disp_Alarm(ALARM_BED_NOT_FREE);
    ErrState.Confirm_Fn = confirm_Needlebed_Free;
    const bool again = get_UserConfirmationChoice(TXT_CONTINUE) == 1;
    ErrState.Confirm_Fn = nullptr;
    clear_Alarm();
    clear_Comment();
    return again;
}

static i32 ctrl_NeedleBed_Free() {
    if (!component_exists(COMB_SEC_H1)) return Comb.Type == 1 ? 0 : fail(ALARM_BED_NOT_FREE);
    for (;;) {
        const auto read = [](i32 buffer, T_Chain& chain) {
            chain.add(cmd_Read(buffer, COMB_SEC_H1, manage_Comb_Sec));
        };
        if (!step(read)) return fail_Showing([] { disp_Alarm_Timeout(boards_of(COMB_SEC_H1)); });
        if (!Comb.Sec) return 0;
        if (!ask_for_Free_Bed() || !is_Run_Going()) return give_Up();
        send_Now([](i32 buffer, T_Chain& chain) {
            chain.add(cmd_Out(buffer, STATE_LMP, McState.CarMode != CAR_MODE_AUTO));
        });
    }
}

static i32 manage_Comb_Init(T_CmdEntry* read) {
    const T_MsgRecord* answer = msg_of(read->Msg_Ans);
    if (answer->is_Error()) return 0; // the place isn't known: step runs into its time limit
    if (answer->pP[2] & 1)
        manage_Comb_Pos_Down(0, COMB_INIT_H1, 1, nullptr);
    else
        send_Now(chain_Comb_Home);
    return 0;
}
static i32 find_Home() {
    Comb.State = -1;
    const auto read = [](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Read(buffer, COMB_INIT_H1, manage_Comb_Init));
    };
    return step(read) ? 0 : fail(ALARM_COMB_NOT_HOME, 0);
}

static i32 rise_Over_Bed() {
    TkDw_Up.Closed = 0;
    send_Now([](i32 buffer, T_Chain& chain) {
        chain_Comb_Up(buffer, chain);
        chain.add(cmd_Comb_Drive(buffer, 1, Comb.Tork_Rise));
    });
    if (!wait_Until([] { return Comb.State == COMB_OVER_BED; })) return fail(ALARM_COMB_MOVEMENT);
    Comb.Mvt = 2;
    LoadUp.Recalc = 1;
    return 0;
}

i32 start_Comb() {
    if (!ErrState.Power_On)
        return fail_Showing([] {
            if (Work.First_Run)
                disp_Alarm(ALARM_POWER_OFF); // later the watch of the input has shown it already
        });
    if (Work.First_Run) {
        Component[POWER_CTRL].Callback = manage_Power_Gone;
        send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_Watch(buffer, POWER_CTRL, 0, 0)); });
    }
    // The bed is checked before the rollers open, too: fabric that hangs there would fall out of them.
    if (ctrl_NeedleBed_Free() || open_Rollers() || ctrl_NeedleBed_Free() || find_Home()) return -1;
    if (Comb.Type == 1) return rise_Over_Bed();
    calc_Pass().pTkDw_Up = nullptr; // the rollers stay open in the first pass
    return 0;
}
