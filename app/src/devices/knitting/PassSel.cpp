/*
 * Answers questions about a pass from its list of needle selections and the cam codes of its
 * systems. The lookups build a selector number and search the list for it, and Get_Selection_Stock
 * derives from the entry found a selection for another selector. Other functions take selector
 * numbers apart again to tell bed and stitch, or weigh the comb state and punch codes before yarn
 * guides may move.
 */
#include "devices/knitting/PassSel.h"
#include "program/Cut.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Trouble.h"

template <class Fn> static void for_Selections(const T_CmdStruct& pass, Fn fn) {
    // The list ends at the first entry with Sel -1, or after NB_CMD_SEL entries when it is full.
    for (i32 i = 0; i < NB_CMD_SEL && pass.pCmdSel[i].Sel != -1; i++) fn(pass.pCmdSel[i]);
}

i32 Get_Selection_index_Status(i32 system, u8 front, u8 direction, i32 kind) {
    // Transfer selectors are shared by the systems and numbered like those of a system 3: kind 3,
    // back bed, direction 0x80 gives 24 + 4 + 2 + 1 = 31.
    const i32 selector = kind == 2 || kind == 3 ? selector_Of(3, front, direction, kind == 3)
                                                : selector_Of(system, front, direction, kind == 1);
    const T_CmdStruct& pass = calc_Pass();
    for (i32 i = 0; i < NB_CMD_SEL && pass.pCmdSel[i].Sel != -1; i++)
        if (pass.pCmdSel[i].Num == selector) return i;
    return -1;
}

i32 Get_Selection_index(i32 system, u8 front, u8 direction, i32 kind) {
    const i32 index = Get_Selection_index_Status(system, front, direction, kind);
    // When needles may be left out, -1 goes back to the caller, who must test it before using it
    // as an index.
    my_assert_Abort(index >= 0 || is_cut_enabled_knitting(), "ret_Val >= 0");
    return index;
}

bool Get_Selection_Stock(T_CmdSel* copy, i32 system, u8 front, u8 direction, u8 knit, i32 selector,
                         u8 racking) {
    const i32 index = Get_Selection_index(system, front, direction, knit ? 0 : 1);
    if (index < 0) return false;
    // Taken by value, so that copy may point at the very entry read.
    const T_CmdSel from = calc_Pass().pCmdSel[index];
    const i32 shift = Selector[selector].SelCnt_Shift - Selector[from.Num].SelCnt_Shift;
    // Two steps of Value make one needle: 103 gives 2 for the front bed and -2 for the back. The
    // division cuts toward zero, so 102 gives 1 and -1.
    const i32 racked = racking ? (calc_Pass().Racking.Value - 99) * (front ? 1 : -1) / 2 : 0;
    *copy = from;
    copy->Num = selector;
    copy->First = i16(from.First + shift + racked);
    copy->Last = i16(from.Last + shift + racked);
    // These two follow the racking only; the shift between the selectors does not enter.
    copy->First_Mac = i16(from.First_Mac + racked);
    copy->Last_Mac = i16(from.Last_Mac + racked);
    return true;
}

i32 Get_Selection_Type(i32 system) {
    i32 beds = 0;
    if (calc_Pass().S[system].Sel_First >= calc_Pass().S[system].Sel_Last) return 0;
    for_Selections(calc_Pass(), [&](const T_CmdSel& selection) {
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
    // Without a fixed code the stitches decide. For system 1, selectors 8 and 13 leave front at 1
    // and back at 2, so the result is 2. A bed that both knits and tucks reaches 3.
    i32 front = 0, back = 0; // 1 knit, 2 tuck
    for_Selections(CmdStruct[buffer], [&](const T_CmdSel& selection) {
        if (selection.Num / 8 == system) (selection.Num % 8 < 4 ? front : back) |= selection.Num % 2 ? 2 : 1;
    });
    if (front == 1 && back == 2) return 2;
    if (front == 2 && back == 1) return 1;
    return front == 3 && back == 3 ? 3 : 0;
}

i32 yg_output_possible() {
    const i32 kind = current_Sample().WithComb, state = Comb.State;
    if (Comb.KeepOnNeedleBed) { // away from home the comb holds the fabric: guides stay in their traps
        if (kind == 1 && state != 0) return 0;
        // Kind 2 still lets guides move in state 1 while Comb_Pos_2 has a wait count; kinds 3 and
        // 4 block positive states only.
        if (kind == 2 && state != 0 && !(state == 1 && Comb_Pos_2.Cnt_Wait > 0)) return 0;
        if ((kind == 3 || kind == 4) && state > 0) return 0;
        if (kind > 4) return 0;
    }
    return !is_pass_with_poinc(CmdManage.CALC_CurrentIndex);
}

static i32 is_P1(u8 code) { return code == 9 || code == 10 || code == 13 || code == 14; }

i32 is_pass_with_poinc(i32 buffer) {
    if (!has_TwinSystems()) return 0;
    for (i32 s = 0; s < System.Nb; s++)
        if (is_P1(CmdStruct[buffer].S[s].SystCams_F) || is_P1(CmdStruct[buffer].S[s].SystCams_B)) return 1;
    return 0;
}
