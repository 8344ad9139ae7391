/*
 * Sends the selections of the pass being calculated straight to the CAN bus, without message
 * records. For each listed selection it shifts the needle range to the selector's counter, adapts
 * the data when cutting is enabled, takes a command index and splits header and data into frames.
 * The list and the index come from the same command buffer, whose index must be valid before the
 * call.
 */
#include "comm/SelTransfer.h"
#include "Log.h"
#include "comm/CanFraming.h"
#include "comm/CmdBuffers.h"
#include "config/Vocabulary.h"
#include "exec/Cut.h"
#include "exec/Executer.h"
#include "records/Bus.h"
#include "records/Racking.h"
#include <algorithm>
#include <cstring>

constexpr i32 HEADER = 6; // command index, first and last position

// Selections go to all boards of the type that carries the selector.
static u32 get_CanId(const T_Selector& selector) {
    // The first broadcast group that shares a board with the selector wins.
    for (i32 i = 8; i < NbBroadcasts; ++i)
        if (Broadcast[i].Mask & selector.Mask)
            return 6u << 24 | make_CanA_IdMask(0, Broadcast[i].AdFn, 0, 0) | Master[0];
    return 0;
}

static i32 get_NbSelectors() { return Sel_All.NbSelectors + Sel_All.NbSelectors_p; }

static i32 init_Transfer() { // most selections of a pass
    for (i32 i = 0; i < get_NbSelectors(); ++i)
        if (Selector[i].Mask) Selector[i].CanId = get_CanId(Selector[i]);
    return std::min(get_NbSelectors() / 2, NB_CMD_SEL);
}

static void send_Selection(const T_Selector& selector, const u8* pHeader, const u8* pData, i32 Nb) {
    MSG_CAN frame{};
    frame.id = selector.CanId;
    frame.len = 8;
    frame.data[0] = selector.Code;
    // One data byte just fits: code, six header bytes and the byte make 8.
    if (Nb == 1) {
        std::memcpy(frame.data + 1, pHeader, HEADER);
        frame.data[7] = *pData;
        send_MsgCan(CAN_A, &frame);
        return;
    }
    frame.id |= CAN_ID_CHAINED;
    // Rounded up to frames of six bytes: 13 bytes give 3, so the first frame carries 0x83 and the
    // next ones 2, 1 and 0, the last with a single data byte. The largest size, 762, gives 127,
    // which just fits below bit 7.
    i32 Left = (Nb + 5) / 6;
    frame.data[1] = static_cast<u8>(0x80 | Left);
    std::memcpy(frame.data + 2, pHeader, HEADER);
    send_MsgCan(CAN_A, &frame);
    for (; Left > 0; pData += 6, Nb -= 6) {
        const i32 n = std::min(Nb, 6);
        frame.data[1] = static_cast<u8>(--Left);
        std::memcpy(frame.data + 2, pData, static_cast<size_t>(n));
        frame.len = static_cast<u8>(2 + n);
        send_MsgCan(CAN_A, &frame);
    }
}

void send_Sel_2Can() {
    // Runs on the first call only, so the selectors must be configured by then; later changes of a
    // mask don't renew its CAN id.
    static const i32 NbSel_Max = init_Transfer();
    const i32 s = CmdManage.CALC_CurrentIndex;
    my_assert_Text(s >= 0 && s < 3,
                   "(CmdManage.CALC_CurrentIndex >= 0) && (CmdManage.CALC_CurrentIndex < 3)");
    T_CmdStruct& buffer = CmdStruct[s];
    const bool Cut = is_cut_enabled_knitting() == 1;
    // The list ends at the first entry with Sel -1, or at the limit if it is full.
    for (i32 i = 0; i < NbSel_Max && buffer.pCmdSel[i].Sel != -1; ++i) {
        T_CmdSel& sel = buffer.pCmdSel[i];
        const T_SelSet* pSet = &pSelSet[sel.Sel];
        my_assert_Text(pSet->NbNeedles != 0 && pSet->NbBytes != 0,
                       "(pSel->Length != 0) && (pSel->NbBytes != 0)");
        my_assert_Text(sel.Num >= 0 && sel.Num < get_NbSelectors(),
                       "(Num >= 0) && (Num < Sel_All.NbSelectors)");
        const T_Selector& selector = Selector[sel.Num];
        // A selector without a board is skipped before an index is taken for it.
        if (!selector.Mask) continue;
        const i32 Offset = selector.Mask & Component[SEL_COUNT_F].Mask ? Sel_All.Offset_F : Sel_All.Offset_B;
        // The range is changed in the buffer itself, so a second call for the same filling would
        // add the offset twice.
        sel.First = static_cast<i16>(sel.First + Offset);
        sel.Last = static_cast<i16>(sel.Last + Offset);

        // The copy must live until send_Selection below, because pSet may point to it. Unless the
        // conversion returns 1, the program's own set is sent.
        T_SelSet Copy;
        u8 Copy_Data[256];
        if (Cut && convert_sel_cut(pSet, &Copy, Copy_Data, sizeof Copy_Data, buffer.WithComb) == 1)
            pSet = &Copy;
        const i32 Nb = static_cast<i32>(pSet->NbBytes);
        my_assert_Text(Nb > 0 && Nb <= NB_BYTES_MAX - HEADER, "pSel->NbBytes <= 762");

        // Drawn from the buffer's own numbering, as for built commands, so that a board can tell
        // them apart.
        const i32 Index = get_CmdIndex(s);
        const u8 Header[HEADER] = {
            static_cast<u8>(buffer.DirIndexMask | Index >> 8),
            static_cast<u8>(Index),
            static_cast<u8>(sel.First >> 8),
            static_cast<u8>(sel.First),
            static_cast<u8>(sel.Last >> 8),
            static_cast<u8>(sel.Last),
        };
        send_Selection(selector, Header, pSet->pData, Nb);
    }
    check_CanRefused();
}
