/*
 * Hands out and takes back message records from two fixed pools, each with a stack of free indices
 * under its own mutex. A sender asks get_pMsg, which chooses the pool by length and stores the
 * reference in the command entry; freeing that reference pushes the index back. When a pool runs
 * dry, the taker polls and reclaims finished commands under the command lock. init_MsgBuffers must
 * run before the first record is taken.
 */
#include "comm/MsgPools.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CmdBuffers.h"
#include "comm/CmdLock.h"
#include "records/Work.h"
#include <array>

// The free records of a pool are on a stack. The last one is never taken.
template <i32 NB, i32 LENGTH> struct Pool {
    std::array<T_MsgRecord, NB> Record;
    std::array<std::array<u8, LENGTH>, NB> Data{};
    std::array<i16, NB> Free{};
};
static Pool<256, 768> Long;
static Pool<2048, 12> Short;
static struct {
    u16 BufLength = 0; // longest message of the pool
    i16 NbFree = 0;
    i16* pFree = nullptr; // indices of the NbFree free records
} MsgManage[MSG_NB_TYPE]; // each under its mutex
static std::mutex mutex_Pool[MSG_NB_TYPE];

template <i32 NB, i32 LENGTH> static void init_Pool(i32 Type, Pool<NB, LENGTH>& pool) {
    std::lock_guard lock(mutex_Pool[Type]);
    for (i32 i = 0; i < NB; ++i) {
        pool.Record[i] = {};
        // The record is reset first, since that also clears pP; after this, pP keeps pointing to
        // the same data.
        pool.Record[i].pP = pool.Data[i].data();
        pool.Free[i] = static_cast<i16>(i);
    }
    MsgTable[Type] = pool.Record.data();
    MsgManage[Type] = {LENGTH, NB, pool.Free.data()};
}

i32 init_MsgBuffers() {
    init_Pool(MSG_LONG, Long);
    init_Pool(MSG_SHORT, Short);
    return 0;
}
void exit_MsgBuffers() {
    // With NbFree at 0, take_Index finds nothing more to hand out.
    for (auto& manage : MsgManage) manage = {};
}

static i32 take_Index(i32 MsgType) { // -1 when the pool is empty
    my_assert((MsgType >= 0) && (MsgType < MSG_NB_TYPE));
    std::lock_guard lock(mutex_Pool[MsgType]);
    auto& manage = MsgManage[MsgType];
    // The top of the stack goes first: of 256 free records the first taken is 255, and after 255
    // takes the pool counts as empty.
    return manage.NbFree > 1 ? manage.pFree[--manage.NbFree] : -1;
}

// While the pool is empty, waits and frees finished commands. The bus reader can't do that meanwhile: the caller may
// hold the command lock.
static i32 get_MsgIndex(i32 MsgType, bool Read) {
    i32 Index = take_Index(MsgType);
    if (Index >= 0) return Index;
    LOG_ERROR("Warning : %s - Plus de pointeur (MsgType = %i)", Read ? "Receive 1" : "Send", MsgType);
    for (i32 n = 0; Index < 0; ++n) {
        sleep_ms(10);
        // Reclaiming is tried after the first 10 ms and then about once a second. take_Index has
        // released the pool mutex by now, which give_Back needs to return a record.
        if (n % 100 == 0) {
            if (Read) LOG_ERROR("Warning : Receive 1 - %i free_MsgIndex_Dynamic_READ", n / 100);
            free_MsgIndex_Dynamic_READ(CmdManage.READ_BuildIndex);
        }
        if (n > 500) {
            LOG_ERROR("Plus 5s d'attente !!!");
            return -1;
        }
        Index = take_Index(MsgType);
    }
    if (!Read) LOG_ERROR("Warning : Send - Finalement un pointeur (MsgType = %i)", MsgType);
    return Index;
}
static i32 get_MsgIndex_SEND(i32 MsgType) { return get_MsgIndex(MsgType, false); }
i32 get_MsgIndex_READ(i32 MsgType) { return get_MsgIndex(MsgType, true); }

static void give_Back(T_MsgRef* pRef) {
    std::lock_guard lock(mutex_Pool[pRef->Type]);
    auto& manage = MsgManage[pRef->Type];
    // The record must be looked up before Type becomes MSG_FREE below, as msg_of then returns
    // null.
    T_MsgRecord& record = *msg_of(*pRef);
    record.Slaves = 0;
    record.NbP = 0;
    manage.pFree[manage.NbFree++] = pRef->Index;
    // The emptied reference makes a second free_MsgIndex_READ harmless, while free_MsgIndex_SEND
    // asserts on it.
    pRef->Type = MSG_FREE;
}

i32 free_MsgIndex_SEND(T_MsgRef* pRef) {
    if (pRef->Type <= MSG_FREE || pRef->Type >= MSG_NB_TYPE) {
        LOG_ERROR("free_MsgIndex_SEND - *pMsgType = %i", pRef->Type);
        my_assert_Text(false, "(*pMsgType > MSG_FREE) && (*pMsgType < MSG_NB_TYPE)");
    }
    give_Back(pRef);
    return 0;
}

i32 free_MsgIndex_READ(T_MsgRef* pRef) {
    my_assert_Text(pRef->Type >= MSG_FREE && pRef->Type < MSG_NB_TYPE,
                   "(*pMsgType >= MSG_FREE) && (*pMsgType < MSG_NB_TYPE)");
    if (pRef->Type != MSG_FREE) give_Back(pRef);
    return 0;
}

T_MsgRecord* get_pMsg(i32 buffer, i32 CmdIndex, i32 Length) {
    // 12 bytes still go into a short record, 13 need a long one.
    const i32 Type = Length > MsgManage[MSG_SHORT].BufLength ? MSG_LONG : MSG_SHORT;
    my_assert(Length <= MsgManage[Type].BufLength);
    const i32 Index = get_MsgIndex_SEND(Type);
    my_assert_Text(Index >= 0, "MsgIndex >= 0");
    T_MsgRef& ref = CmdStruct[buffer].CmdTable[CmdIndex].Msg_Cmd;
    // The old reference is overwritten, not freed, so the entry must hold no record at this point.
    ref = {Type, static_cast<i16>(Index)};
    return msg_of(ref);
}

void free_MsgIndex_READ_Any() {
    CmdLock lock;
    if (CmdManage.READ_BuildIndex >= 0) reclaim_Cmds(CmdManage.READ_BuildIndex);
}

void free_MsgIndex_Dynamic_READ(i32 buffer) {
    CmdLock lock;
    // The caller read the index before the lock was held, so it is compared again here.
    if (buffer >= 0 && buffer == CmdManage.READ_BuildIndex && is_Machine_Running()) reclaim_Cmds(buffer);
}
