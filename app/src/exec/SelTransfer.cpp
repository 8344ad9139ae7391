/*
 * Turns each selection of the calculated pass into one CAN message for the boards that carry its
 * selector. The CAN identifiers are worked out once, on the first call; after that every call
 * walks pCmdSel to its end mark, moves the positions by the offset of the bed, swaps in a
 * converted needle set if cutting needs one, and sends. Refused frames are checked once, after the
 * last selection.
 */
#include "exec/SelTransfer.h"
#include "Log.h"
#include "comm/CanFraming.h"
#include "comm/CmdBuffers.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "exec/Executer.h"
#include "program/Cut.h"
#include "records/Bus.h"
#include "records/Racking.h"
#include <algorithm>
#include <cstring>

constexpr u32 HEADER = 6; // command index, first and last position

// Selections go to all boards of the type that carries the selector.
static u32 get_CanId(const T_Selector& selector) {
    // The first board type whose mask shares a bit with the selector wins; without a match the
    // identifier is 0.
    for (i32 i = NB_INTERFACES; i < NbBroadcasts; ++i)
        if (Broadcast[i].Mask & selector.Mask)
            return u32{MT_SELECTION} << 24 | make_CanA_IdMask(0, Broadcast[i].AdFn, 0, 0) | Master[0];
    return 0;
}

static i32 get_NbSelectors() { return Sel_All.NbSelectors + Sel_All.NbSelectors_p; }

static i32 init_Transfer() { // returns how many selections a pass can have
    for (i32 i = 0; i < get_NbSelectors(); ++i)
        if (Selector[i].Mask) Selector[i].CanId = get_CanId(Selector[i]);
    return std::min(get_NbSelectors() / 2, NB_CMD_SEL);
}

static void send_Selection(const T_Selector& selector, i32 buffer, const T_CmdSel& sel, const T_SelSet& set) {
    u8 Data[NB_BYTES_MAX];
    put_CmdIndex(Data, buffer, get_CmdIndex(buffer));
    put_Word(Data + 2, sel.First);
    put_Word(Data + 4, sel.Last);
    // The needle bits start at byte 6, so a set of 10 bytes makes a message of 16.
    std::memcpy(Data + HEADER, set.pData, set.NbBytes);
    const T_MsgRecord Message{selector.Mask, MT_SELECTION, selector.Code,
                              static_cast<i16>(HEADER + set.NbBytes), Data};
    send_Frames(CAN_A, selector.CanId, &Message);
}

void send_Sel_2Can() {
    // Runs on the first call only, so the selector and broadcast tables must be filled before it;
    // later changes to them don't reach the identifiers.
    static const i32 NbSel_Max = init_Transfer();
    const i32 s = CmdManage.CALC_CurrentIndex;
    my_assert_Text(s >= 0 && s < 3,
                   "(CmdManage.CALC_CurrentIndex >= 0) && (CmdManage.CALC_CurrentIndex < 3)");
    T_CmdStruct& pass = CmdStruct[s];
    const bool Cut = is_cut_enabled_knitting() == 1 &&
                     pSelSet == current_Sample().Sel.Set; // a press-off counts the needles of the machine
    for (i32 i = 0; i < NbSel_Max && pass.pCmdSel[i].Sel != -1; ++i) {
        T_CmdSel& sel = pass.pCmdSel[i];
        const T_SelSet* pSet = &pSelSet[sel.Sel];
        my_assert_Text(pSet->NbNeedles != 0 && pSet->NbBytes != 0,
                       "(pSel->Length != 0) && (pSel->NbBytes != 0)");
        my_assert_Text(sel.Num >= 0 && sel.Num < get_NbSelectors(),
                       "(Num >= 0) && (Num < Sel_All.NbSelectors)");
        const T_Selector& selector = Selector[sel.Num];
        if (!selector.Mask) continue;
        const i32 Offset = selector.Mask & boards_of(SEL_COUNT_F) ? Sel_All.Offset_F : Sel_All.Offset_B;
        // The shifted positions are written back into the pass, so a second call for the same pass
        // would add the offset twice.
        sel.First = static_cast<i16>(sel.First + Offset);
        sel.Last = static_cast<i16>(sel.Last + Offset);

        // Both live until the end of this turn of the loop, because pSet may point to Copy while
        // the message is built.
        T_SelSet Copy;
        u8 Copy_Data[256];
        if (Cut && convert_sel_cut(pSet, &Copy, Copy_Data, sizeof Copy_Data, pass.WithComb) == 1)
            pSet = &Copy;
        my_assert_Text(pSet->NbBytes > 0 && pSet->NbBytes <= NB_BYTES_MAX - HEADER, "pSel->NbBytes <= 762");
        send_Selection(selector, s, sel, *pSet);
    }
    check_CanRefused();
}
