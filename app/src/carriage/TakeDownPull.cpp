/*
 * Builds the take-down commands that go with the starts and stops of the carriage. chain_Pull
 * starts both take-downs for a pass and chain_PullStop lets the upper one pull on slowly, until
 * the delayed set_TirStop ends it. They share TkDw_Up.idxDelayedAction, so a new pull first
 * cancels the old one. Speed_State, set at the start of a pass, later decides whether there is a
 * slow pull at all.
 */
#include "carriage/TakeDownPull.h"
#include "comm/CmdNow.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "records/Fabric.h"
#include "records/Work.h"
#include <algorithm>

bool can_Pull() { return !Comb.With || TkDw_Up.Closed; }

void note_Turned() {
    if (TkDw_Up.Speed_State == -1) TkDw_Up.Speed_State = 0;
}

void cancel_Tir() {
    cancel_Delay(TkDw_Up.idxDelayedAction);
    TkDw_Up.Tir_On = 0;
}

void chain_Pull(i32 buffer, T_Chain& chain) {
    // A set_TirStop still pending from the last stop would otherwise halt the rollers in the
    // middle of the new pass.
    cancel_Tir();
    const i32 Current = CmdManage.READ_CurrentIndex;
    const T_ModDefParam* pUp = Current >= 0 ? CmdStruct[Current].pTkDw_Up : nullptr;
    if (can_Pull() && pUp) {
        TkDw_Up.Speed_State = update_TkDw_Up_State(pUp->Value);
        chain.add(cmd_TkDw_Up_Speed(buffer, 0, get_TkDw_Up_Speed(pUp->Value)));
    }
    chain_Low(buffer, chain);
}

void chain_Low(i32 buffer, T_Chain& chain) {
    if (!TkDw_Low.With) return;
    const i32 Current = CmdManage.READ_CurrentIndex;
    const T_ModDefParam* pPass = Current >= 0 ? CmdStruct[Current].pTkDw_Low : nullptr;
    // Switched off means 0; otherwise the value of the pass counts, and without one that of the
    // settings. A value of -20 sends 0 to TKDW_LOW_VAL, while 0 and above send 1.
    const i16 Value = !TkDw_Low.Enable ? i16{0} : pPass ? pPass->Value.load() : TkDw_Low.Torque.Value.load();
    chain.add(cmd_Out(buffer, TKDW_LOW_VAL, Value >= 0, ANSWER_WANTED));
    chain.add(cmd_TkDw_Low_Torque(buffer, Value, ANSWER_WANTED));
    chain.add(TkDw_Low.Enable ? cmd_Watch(buffer, TKDW_LOW_SEC, 1, 0, ANSWER_WANTED)
                              : cmd_Unwatch(buffer, TKDW_LOW_SEC));
}

void chain_Balance(i32 buffer, T_Chain& chain) {
    // Torque 0 when the operator has switched it off during this pass.
    const i32 Percent = TkDw_Low.Enable ? +TkDw_Low.Tork_Balance : 0;
    if (TkDw_Low.With) chain.add(cmd_TkDw_Low_Torque(buffer, Percent, ANSWER_WANTED));
}

static i32 set_TirStop(u32) {
    if (is_Machine_Running())
        send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_TkDw_Up_Speed(buffer, 0, 0)); });
    TkDw_Up.Tir_On = 0;
    return 0;
}

// Pulls with the slow speed of the settings, or with that of the pass if it is lower, for Slow_Time seconds.
static void chain_Slow(i32 buffer, T_Chain& chain) {
    cancel_Tir();
    if (TkDw_Up.Speed_State < 1) {
        chain.add(cmd_TkDw_Up_Speed(buffer, 0, 0));
        return;
    }
    const i32 Current = CmdManage.READ_CurrentIndex;
    const T_ModDefParam* pPass = Current >= 0 ? CmdStruct[Current].pTkDw_Up : nullptr;
    // With a setting of 20, a pass value of 12 pulls with 12 and one of 35 with 20.
    const i16 Slow = TkDw_Up.Speed.Value, Value = pPass ? std::min(pPass->Value.load(), Slow) : Slow;
    chain.add(cmd_TkDw_Up_Speed(buffer, 0, get_TkDw_Up_Speed(Value)));
    start_Delay(TkDw_Up.idxDelayedAction, TkDw_Up.Slow_Time * 1000, set_TirStop);
}

void chain_PullStop(i32 buffer, T_Chain& chain) {
    if (!is_Machine_Running()) return;
    if (can_Pull())
        chain_Slow(buffer, chain);
    else if (Component[TKDW_UP_MOT].Last_Order) // the rollers still turn, and open in the next pass
        chain.add(cmd_TkDw_Up_Speed(buffer, 0, 0));
    chain_Balance(buffer, chain);
}

i32 set_TirSlow(u32) {
    send_Now(chain_Slow);
    return 0;
}
