/*
 * Turns a selection set of the current program into one message for a selector, with its needle
 * range shifted to the counter of the selector's side.
 */
#include "comm/MT_Selection_Based.h"
#include "config/Vocabulary.h"
#include "records/Racking.h"
#include "records/Sample.h"

T_CmdEntry* cmd_Selection(i32 buffer, u8 Function, i32 Selector_Nb, i32 SelSet) {
    const T_Selector& selector = Selector[Selector_Nb];
    const T_SelSet& set = Sample.Data[Sample.Current].Sel.Set[SelSet];
    const bool front = (selector.Mask & boards_of(SEL_COUNT_F)) != 0;
    const i32 first = set.First + selector.SelCnt_Shift + (front ? Sel_All.Offset_F : Sel_All.Offset_B);
    // Both ends are inclusive: first 100 with 48 needles gives 100 and 147.
    return build_Cmd(buffer, selector.Mask, MT_SELECTION, static_cast<u8>(selector.Code | Function),
                     {W(first), W(first + set.NbNeedles - 1)}, set.pData, static_cast<i32>(set.NbBytes));
}
