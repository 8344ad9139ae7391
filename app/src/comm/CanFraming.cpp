/*
 * Cuts outgoing message records into CAN frames and builds records from incoming ones. To send,
 * send_Msg2Can turns the board mask into as few identifiers as its tables allow, send_Frames or
 * send_Chain lays out the bytes, and send_MsgCan offers each frame to the controller. A refusal is
 * only noted per thread there, and reported by check_CanRefused once the chain mutex is free. To
 * receive, manage_MsgCan returns a single frame as a message at once, but gathers a chain in
 * MsgIncomplete, keyed by sender mask, type and function. That table has no lock, so reception
 * must stay on one thread.
 */
#include "comm/CanFraming.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CmdLock.h"
#include "comm/MsgPools.h"
#include "config/ConfigFile.h"
#include "records/Bus.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <mutex>
#include <sched.h>

u32 make_CanA_IdMask(u32 BN_Dest, u32 AdFn_Dest, u32 BN_Src, u32 AdFn_Src) {
    // A field is 5 bits wide, so arguments must not exceed 31, or they run into the field above.
    // Example: BN_Dest 1 and AdFn_Dest 2 give 0x80000 | 0x8000 = 0x88000.
    return (BN_Dest & 0xFF) << 19 | (AdFn_Dest & 0xFF) << 14 | (BN_Src & 0xFF) << 9 | (AdFn_Src & 0xFF) << 4;
}

// ---- Sending

static thread_local bool CanRefused = false;

void check_CanRefused() {
    if (!CanRefused || holds_BusLock()) return;
    // Cleared before the report, so that one refusal isn't reported again by the next call on this
    // thread.
    CanRefused = false;
    Bus_Refuses = 1;
    if (Config_On_Trial) return; // the start of the application reports it (Bus_Refuses)
    if (_assert_enabled) my_assert_Text(false, "t");
}

static i32 send_MsgCan(i32 DeviceIndex, MSG_CAN* pMsgCan) {
    pMsgCan->rtr = 0;
    pMsgCan->eff = 1;
    const i32 File = Device[DeviceIndex].File;
    // A fast processor makes its 1000 tries before the controller has sent a single frame: allow it 20 ms.
    const i64 Limit = clock_us() + 20000;
    // Gives up only when both limits are passed: 1000 tries and 20 ms.
    for (i32 t = 1; t <= 1000 || clock_us() < Limit; ++t) {
        if (can_SendNoBlock(File, pMsgCan) == 0) return 0;
        if (t % 10 == 0) sched_yield();
    }
    if (_assert_enabled) LOG_ERROR("Erreur : can_Send");
    // Only noted here, because the caller may still hold the chain mutex or a bus lock.
    CanRefused = true;
    return CAN_ERR_TIMEOUT;
}

static i32 send_Chain(i32 DeviceIndex, u32 CanId, const T_MsgRecord* pMsg) {
    MSG_CAN frame{};
    frame.id = CanId | CAN_ID_CHAINED;
    frame.data[0] = pMsg->Function;
    // Frames after the first, rounded up: 8 to 12 bytes give 1, 13 give 2. NB_BYTES_MAX gives 127,
    // the most that fits below the 0x80 flag.
    i32 Left = (pMsg->NbP - 1) / 6;
    frame.data[1] = static_cast<u8>(0x80 | Left);
    // 13 bytes go out as counts 0x82, 1, 0 with 6, 6 and 1 data bytes. Only the first frame
    // carries 0x80; the receiver relies on that to see where a chain begins.
    for (i32 Pos = 0;; Pos += 6) {
        const i32 Nb = std::min(6, pMsg->NbP - Pos);
        std::memcpy(frame.data + 2, pMsg->pP + Pos, static_cast<size_t>(Nb));
        frame.len = static_cast<u8>(2 + Nb);
        if (i32 Status = send_MsgCan(DeviceIndex, &frame); Status != 0) return Status;
        if (Left-- == 0) return 0;
        frame.data[1] = static_cast<u8>(Left);
    }
}

i32 send_Frames(i32 DeviceIndex, u32 CanId, const T_MsgRecord* pMsg) {
    if (pMsg->NbP > 7) return send_Chain(DeviceIndex, CanId, pMsg);
    MSG_CAN frame{};
    frame.id = CanId;
    frame.len = static_cast<u8>(pMsg->NbP + 1);
    frame.data[0] = pMsg->Function;
    if (pMsg->NbP > 0) std::memcpy(frame.data + 1, pMsg->pP, static_cast<size_t>(pMsg->NbP));
    return send_MsgCan(DeviceIndex, &frame);
}

static i32 split_Msg2MsgCan(i32 DeviceIndex, u32 CanId, const T_MsgRecord* pMsg) {
    static std::mutex mutex_SendChain_CanA; // keeps the frames of one message together
    i32 Status;
    {
        std::unique_lock lock(mutex_SendChain_CanA, std::defer_lock);
        // A message of one frame needs no lock: its identifier lacks CAN_ID_CHAINED, so the
        // receiving side here doesn't mistake it for part of a chain.
        if (pMsg->NbP > 7) lock.lock();
        Status = send_Frames(DeviceIndex, CanId, pMsg);
    }
    // Must stay outside the block above: the report may end in the fatal page, and the mutex has
    // to be free by then.
    check_CanRefused();
    return Status;
}

// Covers the mask from wide to narrow: the whole bus, then board types, then single boards. With
// boards 0b0111 wanted, a type of mask 0b0011 and a board of mask 0b0100, the message goes out
// twice. The first failure ends it, and the remaining boards get nothing.
i32 send_Msg2Can(i32 DeviceIndex, u64 Slaves, const T_MsgRecord* pMsg) {
    my_assert((DeviceIndex >= CAN_A) && (DeviceIndex < NB_CAN));
    const u32 Id = static_cast<u32>(pMsg->MT) << 24 | Master[0];
    i32 Status;
    if (Slaves == Broadcast[DeviceIndex].Mask) {
        if ((Status = split_Msg2MsgCan(DeviceIndex, Id, pMsg)) != 0)
            LOG_ERROR("Msg broadcast vers l'interface");
        return Status;
    }
    for (i32 i = NB_INTERFACES; i < NbBroadcasts && Slaves; ++i) {
        const T_Broadcast& group = Broadcast[i];
        // A type is addressed only if all its boards are wanted. The test for an empty mask is
        // needed because 0 would pass the second condition.
        if (!group.Mask || (group.Mask & ~Slaves)) continue;
        if ((Status = split_Msg2MsgCan(DeviceIndex, Id | make_CanA_IdMask(0, group.AdFn, 0, 0), pMsg)) != 0) {
            LOG_ERROR("Msg broadcast vers un type de carte");
            return Status;
        }
        // Boards served by the type are taken out, so that the loop below doesn't send to them
        // again.
        Slaves &= ~group.Mask;
    }
    for (i32 i = 0; i < NbSlaves && Slaves; ++i) {
        const T_Slave& board = Slave[i];
        if (!board.Mask || (board.Mask & ~Slaves)) continue;
        if ((Status = split_Msg2MsgCan(DeviceIndex, Id | make_CanA_IdMask(board.AdFnBN, board.AdFn, 0, 0),
                                       pMsg)) != 0) {
            LOG_ERROR("Msg individuelle");
            return Status;
        }
        Slaves &= ~board.Mask;
    }
    return 0;
}

// ---- Receiving

u64 Id2Mask(i32 DeviceIndex, u32 CanId) {
    my_assert((DeviceIndex >= CAN_A) && (DeviceIndex < NB_CAN));
    const u32 BN = CanId >> 9 & 31, AdFn = CanId >> 4 & 31;
    if (BN) {
        for (i32 i = NbSlaves - 1; i >= 0; --i)
            if (Slave[i].Device == DeviceIndex && Slave[i].AdFn == AdFn && Slave[i].AdFnBN == BN)
                return Slave[i].Mask;
        return 0;
    }
    if (AdFn) {
        for (i32 i = NbBroadcasts - 1; i >= NB_INTERFACES; --i)
            if (Broadcast[i].Device == DeviceIndex && Broadcast[i].AdFn == AdFn) return Broadcast[i].Mask;
        return 0;
    }
    return Broadcast[DeviceIndex].Mask;
}

// Messages of which frames are still missing. When a frame was lost, the incomplete message stays in the table, and the
// rest of its frames are dropped, until the board begins such a message anew or the place is needed. A frame that
// arrives twice counts once.
struct T_MsgIncomplete {
    // The entry owns this record until the message is complete; then it passes to the caller of
    // manage_MsgCan.
    T_MsgRef Msg;
    u8 WaitedMsgLength; // frames still to come
    bool Broken;        // one was lost
    i64 Time;           // of the last frame, ms
};
constexpr i32 NB_MSG_INCOMPLETE_MAX = 64;
static T_MsgIncomplete MsgIncomplete[NB_MSG_INCOMPLETE_MAX];
static i32 NbMsgIncomplete = 0;

// The last entry moves into the gap, so order isn't kept, and an index or reference to an entry is
// stale afterwards.
static void remove_MsgIncomplete(i32 i) { MsgIncomplete[i] = MsgIncomplete[--NbMsgIncomplete]; }

static void drop_MsgIncomplete(i32 i) {
    // Free first: the next call overwrites the entry that holds the reference.
    free_MsgIndex_READ(&MsgIncomplete[i].Msg);
    remove_MsgIncomplete(i);
}

void init_MsgIncomplete() {
    while (NbMsgIncomplete > 0) drop_MsgIncomplete(0);
}

// At most one entry has a given key, since begin_Chain drops the old one before it adds another.
static i32 find_IndexMsgIncomplete(u64 Slaves, u8 MT, u8 Function) {
    for (i32 i = NbMsgIncomplete - 1; i >= 0; --i) {
        const T_MsgRecord* pMsg = msg_of(MsgIncomplete[i].Msg);
        if (pMsg->Slaves == Slaves && pMsg->MT == MT && pMsg->Function == Function) return i;
    }
    return -1;
}

// A record with `Length` bytes of 0 as its data. False when the pool stayed empty: the frame is lost.
static bool take_Record(T_MsgRef* pRef, i32 Type, i32 Length, u64 Slaves, u8 MT, u8 Function) {
    const i32 Index = get_MsgIndex_READ(Type);
    if (Index < 0) {
        LOG_ERROR("Plus de place pour un msg recu : MT = %i   Function = %i", MT, Function);
        return false;
    }
    *pRef = {Type, static_cast<i16>(Index)};
    T_MsgRecord* pMsg = msg_of(*pRef);
    pMsg->Slaves = Slaves;
    pMsg->MT = MT;
    pMsg->Function = Function;
    pMsg->NbP = 0;
    std::memset(pMsg->pP, 0, static_cast<size_t>(Length));
    return true;
}

static void append_Bytes(T_MsgRecord* pMsg, const MSG_CAN* pMsgCan, i32 From) {
    // Checks no capacity: the record must have been taken large enough for all frames of the
    // message. `From` skips the header bytes, 1 in a single frame and 2 in a chain.
    const i32 Nb = std::min<i32>(pMsgCan->len, 8) - From;
    if (Nb <= 0) return;
    std::memcpy(pMsg->pP + pMsg->NbP, pMsgCan->data + From, static_cast<size_t>(Nb));
    pMsg->NbP = static_cast<i16>(pMsg->NbP + Nb);
}

static void log_Key(u64 Slaves, u8 MT, u8 Function) {
    LOG_ERROR("MT = %i   Slaves = %li   Function = %i", MT, static_cast<long>(Slaves & 0xFFFFFFFF), Function);
}

// Whether this frame has the same data as the last one that was appended.
static bool is_Repeated(const T_MsgIncomplete& whole, const MSG_CAN* pMsgCan) {
    const T_MsgRecord* pMsg = msg_of(whole.Msg);
    const i32 Nb = pMsgCan->len - 2;
    // Stepping back 6 bytes stays inside the record, because begin_Chain accepts only a full first
    // frame.
    return !whole.Broken && Nb == 6 && std::memcmp(pMsg->pP + pMsg->NbP - Nb, pMsgCan->data + 2, 6) == 0;
}

static void begin_Chain(u64 Slaves, u8 MT, const MSG_CAN* pMsgCan) {
    const u8 Function = pMsgCan->data[0];
    const i32 n = pMsgCan->data[1] & 0x7F, i = find_IndexMsgIncomplete(Slaves, MT, Function);
    if (pMsgCan->len != 8 || n == 0) {
        if (i >= 0) drop_MsgIncomplete(i); // else the next frames would be appended to the old message
        LOG_ERROR("Debut de chaine incorrect (%i octets, reste %i)", pMsgCan->len, n);
        log_Key(Slaves, MT, Function);
        return;
    }
    if (i >= 0) {
        // The count still equals n only while no further frame has come, so the bytes compared are
        // those of the first frame.
        if (MsgIncomplete[i].WaitedMsgLength == n && is_Repeated(MsgIncomplete[i], pMsgCan)) return;
        LOG_ERROR("Il existe deja un msg dans la queue avec ces parametres");
        log_Key(Slaves, MT, Function);
        drop_MsgIncomplete(i); // the old message: its missing frames won't come any more
    }
    if (NbMsgIncomplete == NB_MSG_INCOMPLETE_MAX) {
        LOG_ERROR("Plus de place dans la queue des messages incomplets");
        const auto older = [](const T_MsgIncomplete& a, const T_MsgIncomplete& b) { return a.Time < b.Time; };
        const T_MsgIncomplete* pOldest =
            std::min_element(std::begin(MsgIncomplete), std::end(MsgIncomplete), older);
        drop_MsgIncomplete(static_cast<i32>(pOldest - MsgIncomplete));
    }
    T_MsgRef Ref;
    // n = 1 needs 12 bytes, the size also taken for a single frame; n = 2 needs 18 and so a long
    // record. If the pool is empty, no entry is made, and the rest of the chain is rejected as
    // unknown.
    if (!take_Record(&Ref, n > 1 ? MSG_LONG : MSG_SHORT, 6 + 6 * n, Slaves, MT, Function)) return;
    append_Bytes(msg_of(Ref), pMsgCan, 2);
    MsgIncomplete[NbMsgIncomplete++] = {Ref, static_cast<u8>(n), false, clock_ms()};
}

i32 manage_MsgCan(T_MsgRef* pMsgLocation, u64 Slaves, const MSG_CAN* pMsgCan) {
    const u8 MT = pMsgCan->id >> 24 & 31, Function = pMsgCan->data[0];
    *pMsgLocation = {};
    if (pMsgCan->len == 0) return 0;
    if (!(pMsgCan->id & CAN_ID_CHAINED)) {
        if (!take_Record(pMsgLocation, MSG_SHORT, 12, Slaves, MT, Function)) return 0;
        append_Bytes(msg_of(*pMsgLocation), pMsgCan, 1);
        return 1;
    }
    if (pMsgCan->len >= 2 && pMsgCan->data[1] & 0x80) {
        begin_Chain(Slaves, MT, pMsgCan);
        return 0;
    }
    const i32 i = find_IndexMsgIncomplete(Slaves, MT, Function);
    // A broken message can count down to 0 and stay in the table. Another decrement would wrap the
    // u8 to 255.
    if (i < 0 || MsgIncomplete[i].WaitedMsgLength == 0) {
        LOG_ERROR("Msg ne faisant pas partie de la queue de message incomplet");
        log_Key(Slaves, MT, Function);
        return 0;
    }
    T_MsgIncomplete& whole = MsgIncomplete[i];
    // The next genuine frame carries a count one lower, so equal data alone doesn't make a repeat.
    // This must come before the decrement.
    if (pMsgCan->data[1] == whole.WaitedMsgLength && is_Repeated(whole, pMsgCan)) return 0;
    const i32 Left = --whole.WaitedMsgLength;
    if (clock_ms() - whole.Time > 1000) whole.Broken = true; // of a later message whose first frame was lost
    whole.Time = clock_ms();
    // Example: 2 frames are awaited and the one with count 1 is lost. The frame with count 0 then
    // meets Left = 1, and the message is marked broken.
    if (pMsgCan->len < 2 || pMsgCan->data[1] != Left || whole.Broken) {
        whole.Broken = true;
        LOG_ERROR("Erreur de reception de chaine");
        log_Key(Slaves, MT, Function);
        LOG_ERROR("Nb restant = %i   Valeur attendue = %i", pMsgCan->data[1] & 0x7F, Left);
        return 0;
    }
    append_Bytes(msg_of(whole.Msg), pMsgCan, 2);
    if (Left > 0) return 0;
    *pMsgLocation = whole.Msg;
    // Removed, not dropped: the record now belongs to the caller and must not be freed here.
    remove_MsgIncomplete(i);
    return 1;
}

// ---- Dumps

void Error_Disp_Bytes(const char* pPrefix, const u8* pData, i32 Nb, const char* pEnd) {
    constexpr i32 LINE = 119; // longest message of the log
    char Line[LINE + 1];
    i32 Length = std::snprintf(Line, sizeof Line, "%s", pPrefix);
    for (i32 i = 0; i < Nb; ++i) {
        if (Length + 4 + 1 > LINE) {
            LOG_ERROR("%s,", Line);
            Length = std::snprintf(Line, sizeof Line, "   ");
        }
        Length += std::snprintf(Line + Length, sizeof Line - static_cast<size_t>(Length), "  %02X", pData[i]);
    }
    LOG_ERROR("%s%s", Line, pEnd);
}

void Error_Disp_Can_Msg(const MSG_CAN* pMsgCan) {
    Error_Disp_Bytes("Can Msg Data : ", pMsgCan->data, std::min<i32>(pMsgCan->len, 8));
}
void Error_Disp_Msg(const T_MsgRecord* pMsg) { Error_Disp_Bytes("Msg Data : ", pMsg->pP, pMsg->NbP); }
