/*
 * Works on the command buffer of the pass being computed, which CALC_CurrentIndex picks; only
 * Report_Dir and abort_Work take a buffer number instead. The lookups turn system, bed, direction
 * and kind into a selector number and search pCmdSel, whose used entries end at the first Sel of
 * -1. A required selection that is missing goes through my_assert_Abort to abort_Pass, which ends
 * the work but returns, so callers still have to handle the -1.
 */
#include "exec/PassSel.h"
#include "Log.h"
#include "comm/CmdBuffers.h"
#include "comm/CmdLock.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "core/Alarms.h"
#include "devices/Buzzer.h"
#include "exec/CarriageConst.h"
#include "exec/CarriageSecurity.h"
#include "exec/Executer.h"
#include "exec/KnitDir.h"
#include "network/Network.h"
#include "records/Bus.h"
#include "records/Fabric.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Sample.h"

// Number of a selector: 8 * system, + 4 back bed, + 2 left to right, + 1 tuck. From 24 on: transfer.

static T_CmdStruct& pass() { return CmdStruct[CmdManage.CALC_CurrentIndex]; }

template <class Fn> static void for_Selections(const T_CmdStruct& buffer, Fn fn) {
    for (i32 i = 0; i < NB_CMD_SEL && buffer.pCmdSel[i].Sel != -1; i++) fn(buffer.pCmdSel[i]);
}

// System 1, back bed, left to right, tuck gives 8 + 1 + 4 + 2 = 15; kind 3 on the front bed with
// direction 0 gives 25. The system must be a valid index for transfers too, because its selection
// range is tested first.
i32 Get_Selection_index_Status(i32 system, u8 front, u8 direction, i32 kind) {
    const bool transfer = kind == 2 || kind == 3;
    const i32 selector =
        (transfer ? 22 + kind : 8 * system + (kind == 1)) + (front ? 0 : 4) + (direction ? 2 : 0);
    const T_CmdStruct& buffer = pass();
    if (buffer.S[system].Sel_First > buffer.S[system].Sel_Last) return -1;
    for (i32 i = 0; i < NB_CMD_SEL && buffer.pCmdSel[i].Sel != -1; i++)
        if (buffer.pCmdSel[i].Num == selector) return i;
    return -1;
}

i32 Get_Selection_index(i32 system, u8 front, u8 direction, i32 kind) {
    const i32 index = Get_Selection_index_Status(system, front, direction, kind);
    my_assert_Abort(index >= 0, "ret_Val >= 0");
    return index;
}

bool Get_Selection_Stock(T_CmdSel* copy, i32 system, u8 front, u8 direction, u8 knit, i32 selector,
                         u8 racking) {
    const i32 index = Get_Selection_index(system, front, direction, knit ? 0 : 1);
    if (index < 0) return false;
    // Taken by value, so that `copy` may even point to the entry it is made from.
    const T_CmdSel from = pass().pCmdSel[index];
    const i32 shift = Selector[selector].SelCnt_Shift - Selector[from.Num].SelCnt_Shift;
    // A Value of 99 means no shift. 103 moves the front bed by 4 / 2 = 2 and the back bed by -2;
    // the division drops halves, so 100 still gives 0.
    const i32 racked = racking ? (pass().Racking.Value - 99) * (front ? 1 : -1) / 2 : 0;
    *copy = from;
    copy->Num = selector;
    // The distance between the two selectors counts only for First and Last; the _Mac positions
    // follow the racking alone.
    copy->First = i16(from.First + shift + racked);
    copy->Last = i16(from.Last + shift + racked);
    copy->First_Mac = i16(from.First_Mac + racked);
    copy->Last_Mac = i16(from.Last_Mac + racked);
    return true;
}

i32 Get_Selection_Type(i32 system) {
    i32 beds = 0;
    if (pass().S[system].Sel_First >= pass().S[system].Sel_Last) return 0;
    // Selector 13 has 13 / 8 = 1 and 13 % 8 = 5, so it marks the back bed of system 1.
    for_Selections(pass(), [&](const T_CmdSel& selection) {
        if (selection.Num / 8 == system) beds |= selection.Num % 8 < 4 ? 1 : 2;
    });
    return beds;
}

i32 Report_Dir(i32 buffer, i32 system) {
    const T_CmdSystem& cams = CmdStruct[buffer].S[system];
    if (!cams.SystCams_F || !cams.SystCams_B) return 0;
    switch (cams.SystCams_F) {
    case 9: return 4;
    case 10: return 6;
    case 11: return 5;
    case 12: return 7;
    case 20: return 8;
    case 21: return 11;
    case 22: return 9;
    case 23: return 10;
    }
    // With other cam codes the selections decide: front only knitting and back only tucking gives
    // 2, the reverse 1, both kinds on both beds 3, and other mixtures 0.
    i32 front = 0, back = 0; // 1 knit, 2 tuck
    for_Selections(CmdStruct[buffer], [&](const T_CmdSel& selection) {
        if (selection.Num / 8 == system) (selection.Num % 8 < 4 ? front : back) |= selection.Num % 2 ? 2 : 1;
    });
    if (front == 1 && back == 2) return 2;
    if (front == 2 && back == 1) return 1;
    return front == 3 && back == 3 ? 3 : 0;
}

i32 yg_output_possible() {
    const i32 kind = Sample.Data[Sample.Current].WithComb, state = Comb.State;
    if (Comb.KeepOnNeedleBed) { // the comb holds the fabric away from its home
        if (kind == 1 && state != 0) return 0;
        if (kind == 2 && state != 0 && !(state == 1 && Comb_Pos_2.Cnt_Wait > 0)) return 0;
        if ((kind == 3 || kind == 4) && state > 0) return 0;
        if (kind > 4) return 0;
    }
    return !is_pass_with_poinc(CmdManage.CALC_CurrentIndex);
}

i32 abort_Work(i32 side, i32 buffer) {
    McState.CarMode = 0;
    McState.CarMvt = CAR_MVT_STOP;
    set_Buzzer_Off(u8(side));
    // A buffer out of range, such as -1, skips just the lamps and the release; the rest of the
    // stop still happens. The lock is held to the end of this block.
    if (buffer >= 0 && buffer < CmdManage.NbStruct) {
        CmdLock lock;
        T_Chain lamps;
        lamps.add(cmd_setOut(side, buffer, Component[AUTO_LMP].Mask, 0, AUTO_LMP, POS_NOW, 0, 0));
        lamps.add(cmd_setOut(side, buffer, Component[STATE_LMP].Mask, 0, STATE_LMP, POS_NOW, 1, 0));
        send_pCmd(CmdManage.READ_BuildIndex, lamps.pFirst);
        if (side == 2) free_MsgIndex_Dynamic_READ(buffer);
    }
    NC_Set_CarMode(0);
    Time_Stop_Panel_Manage(0);
    return 0;
}

void abort_Pass(const char* file, int line, const char* expression) {
    assert_Abort(file, line, expression);
    stop_Carriage();
    manage_Disp_Alarm_Ins_Appl(APPL_PROGRAM);
    abort_Work(0, CmdManage.CALC_CurrentIndex);
}
