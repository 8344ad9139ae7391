// Commands for the comb in a pass. They go out while the carriage stands at the reversal, and the carriage waits there
// until the comb has arrived.
#include "Log.h"
#include "comm/MT_Generic_In.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/fabric/Comb_Move.h"
#include "devices/fabric/TakeDown.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>

// The program has sent the comb over the needle bed, to stay there. Comb.State says so only when it has arrived; by then
// the next passes are calculated.
static bool Stays_Up;

void begin_Comb_Run() {
    Stays_Up = false;
    Comb.Mvt = 0;
    Comb.Move_OverNeedleBed = Comb.Move_UnderNeedleBed = 0;
    Comb.pCmd_UnderBed = nullptr;
    Comb_Pos_2.Active = 0;
    Comb_Pos_2.Cnt_Wait = 0;
    Comb.Loop_Left = 0;
    Comb.Loop_Active = 0;
    if (current_Sample().WithComb == 1) LoadUp.Recalc = 1; // it is over the bed in the first pass
}

// ---- Type 1 goes down with the first guide that knits

static void lower_with_First_Guide(T_CmdEntry** tail) {
    const T_CmdStruct& pass = calc_Pass();
    LoadUp.Recalc = 1;
    const auto knits = [](const T_CmdSystem& system) { return system.YG_Nb > 0; };
    if (std::none_of(pass.S, pass.S + System.Nb, knits)) return;
    const i16 end = pass.DirIndexMask ? pass.CarPos_R : pass.CarPos_L;
    append_Cmd(tail, cmd_Comb_Down(CmdManage.CALC_CurrentIndex, pass, static_cast<u16>(end)))->pFn_AnsOK =
        inc_NbAns_Waited; // the pass is finished when the comb has arrived
    Comb.Mvt = 0;
}

// ---- Types 2 to 4 move when the program says so

static void rise() {
    T_CmdStruct& pass = calc_Pass();
    Comb.Mvt = 1;
    const bool both = Comb.Move_UnderNeedleBed;
    Comb.Move_UnderNeedleBed = 0;
    Stays_Up = !both;
    TkDw_Up.Speed_State = -1;
    TkDw_Up.Closed = 0;
    pass.pTkDw_Up = nullptr;
    T_CmdEntry* stop = cmd_TkDw_Up_Speed(CmdManage.CALC_CurrentIndex, 0, 0, ANSWER_WANTED);
    wait_For(accel(stop))->pFn_AnsOK = both ? begin_Comb_Rise_Down : begin_Comb_Rise;
    // The carriage turns beyond the bed, by the distance of the load-up.
    if (pass.DirIndexMask)
        pass.CarPos_L = std::max(pass.CarPos_L, static_cast<i16>(Cnt.Pos_Last + LoadUp.Pos_R_Cnt));
    else
        pass.CarPos_R = std::min(pass.CarPos_R, static_cast<i16>(Cnt.Pos_First - LoadUp.Pos_L_Cnt));
}

// begin_Comb_Lowering builds the commands when the pass begins, not now: the comb may still have to rise in the pass
// before, and the reports of that move need the handler for the way up. The input is read only to get an answer.
static void lower() {
    Stays_Up = false;
    if (Comb.Type == 4) LOG_ERROR("calc_Comb_Mvt_V4: Comb.Move_UnderNeedleBed = 1\n");
    T_CmdEntry* ask = cmd_getIn(CmdManage.CALC_CurrentIndex, boards_of(COMB_POS_H1), COMB_POS_H1, POS_NOW);
    wait_For(accel(ask))->pFn_AnsOK = begin_Comb_Lowering;
}

// The rollers hold the fabric: after Comb_Pos_2.Nb_Wait rows the comb leaves it and goes home.
static void count_Wait() {
    if (!Comb_Pos_2.Active) return;
    T_CmdStruct& pass = calc_Pass();
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    const u16 row = get_Comb_Row();
    Comb_Pos_2.Cnt_Wait += row - Comb_Pos_2.Row_Last;
    Comb_Pos_2.Row_Last = row;
    const i32 rows = Comb_Pos_2.Cnt_Wait;
    if (Comb.Type >= 3 && rows >= std::max(Comb_Pos_2.Nb_Wait - System.Nb, 0))
        accel(cmd_Out(buffer, COMB_GRIP, 0));
    if (rows < Comb_Pos_2.Nb_Wait) {
        pass.pComb = &Comb_Pos_2.Torque;
        return;
    }
    Comb_Pos_2.Active = 0;
    Comb_Pos_2.Cnt_Wait = 0;
    pass.Comb_With = 0;
    accel(cmd_Comb_Torque(buffer, COMB_TORQUE_MAX));
    if (Comb.Type == 2) { // Loop_Left last: the bus reader acts on it
        Comb.Loop_Active = 0;
        Comb.Loop_Left = 1;
    }
}

static void dance() {
    if (Comb.Type != 2 || Comb.State != COMB_HOME || !Comb.Loop_Active) return;
    Comb.Loop_Active = 0;
    T_CmdEntry* unwatch = cmd_Unwatch(CmdManage.CALC_CurrentIndex, COMB_INIT_H1, ANSWER_WANTED);
    wait_For(accel(unwatch))->pFn_AnsOK = begin_Comb_Dance;
}

void calc_Comb_Mvt(T_CmdEntry** tail) {
    if (!Comb.With || Comb.Type > 4) return;
    if (Comb.Type == 1) {
        if (Comb.Mvt == 2) lower_with_First_Guide(tail);
    } else if (Comb.Move_OverNeedleBed.exchange(0)) {
        rise();
    } else if (Comb.Move_UnderNeedleBed.exchange(0)) {
        lower();
    } else {
        if (Comb.State > COMB_UNDER_BED) LoadUp.Recalc = 1;
        count_Wait();
        dance();
    }
    if (Stays_Up) LoadUp.Recalc = 1;
}

// ---- Air, when the fabric is pressed off

static i32 manage_Comb_Blow_On(T_CmdEntry*) {
    Comb.Blow_On = 1;
    return 0;
}
static i32 manage_Comb_Blow_Off(T_CmdEntry*) {
    Comb.Blow_On = 0;
    return 0;
}
void calc_Comb_Blow(T_CmdEntry** tail) {
    const u8 kind = current_Sample().WithComb;
    if (kind < 2 || kind > 4) return;
    append_Out(tail, COMB_BLOW, after_Reversal(cnt_per_Inch()), 1, manage_Comb_Blow_On);
    append_Out(tail, COMB_BLOW, Cnt.Pos_First, 0, manage_Comb_Blow_Off);
}
