// The upper take-down in a pass: its security inputs, and DIR_TAKEDOWN, which turns the rollers at another speed for
// some seconds while the carriage waits at the reversal. The normal speed of a pass is sent by carriage/HandOver.cpp.
//
//   the pass begins, or the last     the board has answered            the pass's own speed,
//   guide has left its trap ------>  the seconds begin ------------->  the carriage goes on
#include "comm/CmdNow.h"
#include "comm/DelayedActions.h"
#include "comm/PassCommands.h"
#include "config/Components.h"
#include "devices/fabric/TakeDown.h"
#include "records/McState.h"
#include "records/Work.h"

// ---- DIR_TAKEDOWN

static i32 set_D29_Done(u32) {
    const T_ModDefParam* own = running_Pass().pTkDw_Up;
    const i16 speed = own && McState.CarMode != CAR_MODE_STOP ? own->Value.load() : i16{0};
    TkDw_Up.Speed_State = update_TkDw_Up_State(speed);
    send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_TkDw_Up_Speed(buffer, 0, get_TkDw_Up_Speed(speed)));
    });
    release_Carriage();
    return 0;
}

static i32 set_DelayedAction_D29(T_CmdEntry*) {
    T_CmdStruct& pass = running_Pass();
    hold_Carriage();
    delay_or_Run(pass.D29_idxDelayedAction, pass.D29_Delay * 1000, set_D29_Done);
    return 0;
}

void cancel_DelayedAction_D29() {
    for (T_CmdStruct& pass : CmdStruct)
        if (cancel_Delay(pass.D29_idxDelayedAction) && CmdManage.READ_CurrentIndex >= 0) release_Carriage();
}

static T_CmdEntry* cmd_D29(i32 buffer, const T_CmdStruct& pass) {
    T_CmdEntry* speed = cmd_TkDw_Up_Speed(buffer, 0, get_TkDw_Up_Speed(pass.D29_Speed), ANSWER_WANTED);
    speed->pFn_AnsOK = set_DelayedAction_D29;
    return speed;
}

// The last guide has left its trap. The handler that its command had before comes last: it may let the carriage go on.
static i32 begin_after_Trap(T_CmdEntry* command, bool wanted) {
    T_CmdStruct& pass = running_Pass();
    if (wanted && pass.D29_Delay && TkDw_Up.Closed)
        send_Now([&](i32 buffer, T_Chain& chain) { wait_For_Now(chain.add(cmd_D29(buffer, pass))); });
    const T_CmdHandler own = pass.pFn_FromTrap_Last;
    pass.pFn_FromTrap_Last = nullptr;
    return own ? own(command) : 0;
}
static i32 manage_EndMvt_4_YGFromTrap(T_CmdEntry* command) {
    return begin_after_Trap(command, McState.CarMode != CAR_MODE_STOP);
}
// In the first pass of a run the operator has not started the carriage yet: McState.CarMode is still CAR_MODE_STOP.
static i32 manage_EndMvt_4_YGFromTrap_FirstPass(T_CmdEntry* command) {
    i16& seconds = running_Pass().D29_Delay;
    if (seconds) seconds = static_cast<i16>(seconds + 2);
    return begin_after_Trap(command, true);
}

// ---- The passes

void calc_TakeDown_Up_2(T_CmdEntry** tail) {
    T_CmdStruct& pass = calc_Pass();
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    if (!Work.First_Run) // the first pass of a run watches all security inputs (exec/FirstPass.cpp)
        for (u16 id : {TKDW_UP_SEC_F_H1, TKDW_UP_SEC_B_H1}) append_Cmd(tail, cmd_Watch(buffer, id, 1, 0, 0));
    if (!pass.D29_Delay || !TkDw_Up.Closed) return;
    if (pass.pCmd_FromTrap_Last)
        pass.pCmd_FromTrap_Last->pFn_AnsOK = Work.First_Run && Work.Nb_Pass == 1
                                                 ? manage_EndMvt_4_YGFromTrap_FirstPass
                                                 : manage_EndMvt_4_YGFromTrap;
    else if (!Work.First_Run || Work.Row_Count != 1)
        wait_For(accel(cmd_D29(buffer, pass)));
}

// ---- Security inputs of the rollers. Each pass arms their watch again.

void init_TkDw_Up_Sec() {
    TkDw_Up.Sec_F_Count = TkDw_Up.Sec_B_Count = 0;
    TkDw_Up.Sec_F_LastPass = TkDw_Up.Sec_B_LastPass = 0;
}

u8 is_TkDw_Up_Sec_In_Error(i32 component) {
    if (component != TKDW_UP_SEC_F_H1 && component != TKDW_UP_SEC_B_H1) return 0;
    const bool front = component == TKDW_UP_SEC_F_H1;
    Atomic<i32>& count = front ? TkDw_Up.Sec_F_Count : TkDw_Up.Sec_B_Count;
    Atomic<u32>& last = front ? TkDw_Up.Sec_F_LastPass : TkDw_Up.Sec_B_LastPass;
    const u32 pass = static_cast<u32>(+Work.Nb_Pass);
    if (last == 0 || last != pass) {
        count = last != 0 && last == pass - 1 ? count + 1 : 1;
        last = pass;
    }
    return count >= TkDw_Up.Sec_Threshold;
}
