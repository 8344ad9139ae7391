#include "comm/MsgPools.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CmdBuffers.h"
#include "comm/CmdLock.h"
#include "records/Work.h"
#include <array>

// One pool. Its free records lie in a ring that is taken from and given back to at both ends; one lock serves
// both. The last free record always stays.
template <i32 NB, i32 LENGTH> struct Pool {
    std::array<T_MsgRecord, NB> Record;
    std::array<std::array<u8, LENGTH>, NB> Data{};
    std::array<i16, NB> Free{};
};
static Pool<256, 768> Long;
static Pool<2048, 12> Short;
static std::mutex mutex_Pool[MSG_NB_TYPE];

template <i32 NB, i32 LENGTH> static void init_Pool(i32 Type, Pool<NB, LENGTH>& pool) {
    std::lock_guard lock(mutex_Pool[Type]);
    for (i32 i = 0; i < NB; ++i) {
        pool.Record[i] = {};
        pool.Record[i].pP = pool.Data[i].data();
        pool.Free[i] = static_cast<i16>(i);
    }
    MsgTable[Type] = pool.Record.data();
    MsgManage[Type] = {LENGTH, NB, 0, NB - 1, NB - 1, pool.Free.data()};
}

i32 init_MsgBuffers() {
    init_Pool(MSG_LONG, Long);
    init_Pool(MSG_SHORT, Short);
    return 0;
}
void exit_MsgBuffers() {
    for (T_MsgManage& manage : MsgManage) manage = {};
}

static i32 take_Index(i32 MsgType, bool Read) { // -1 when the pool is empty
    my_assert((MsgType >= 0) && (MsgType < MSG_NB_TYPE));
    std::lock_guard lock(mutex_Pool[MsgType]);
    T_MsgManage& manage = MsgManage[MsgType];
    if (manage.Send == manage.Read) return -1;
    const i32 Index = manage.pFree[Read ? manage.Read : manage.Send];
    if (Read)
        manage.Read = (manage.Read - 1) & manage.Mask;
    else
        manage.Send = (manage.Send + 1) & manage.Mask;
    return Index;
}

i32 get_MsgIndex_SEND(i32 MsgType) {
    i32 Index = take_Index(MsgType, false);
    if (Index >= 0) return Index;
    LOG_ERROR("Warning : Send - Plus de pointeur (MsgType = %i)", MsgType);
    for (i32 n = 0; Index < 0; ++n) {
        sleep_ms(10);
        // Whoever builds event-time commands holds the lock that the reader needs to take any back.
        if (n % 100 == 0) free_MsgIndex_Dynamic_READ(CmdManage.READ_BuildIndex);
        if (n > 500) {
            LOG_ERROR("Plus 5s d'attente !!!");
            return -1;
        }
        Index = take_Index(MsgType, false);
    }
    LOG_ERROR("Warning : Send - Finalement un pointeur (MsgType = %i)", MsgType);
    return Index;
}

i32 get_MsgIndex_READ(i32 MsgType) {
    i32 Index = take_Index(MsgType, true);
    if (Index >= 0) return Index;
    LOG_ERROR("Warning : Receive 1 - Plus de pointeur (MsgType = %i)", MsgType);
    for (i32 n = 0; Index < 0; ++n) {
        sleep_ms(10);
        if (n % 100 == 0) {
            LOG_ERROR("Warning : Receive 1 - %i free_MsgIndex_Dynamic_READ", n / 100);
            free_MsgIndex_Dynamic_READ(CmdManage.READ_BuildIndex);
        }
        if (n > 500) {
            LOG_ERROR("Plus 5s d'attente !!!");
            return -1;
        }
        Index = take_Index(MsgType, true);
    }
    return Index;
}

static void give_Back(T_MsgRef* pRef, i32 MsgIndex, bool Read) {
    std::lock_guard lock(mutex_Pool[pRef->Type]);
    T_MsgManage& manage = MsgManage[pRef->Type];
    T_MsgRecord& record = MsgTable[pRef->Type][MsgIndex];
    record.Slaves = 0;
    record.NbP = 0;
    if (Read)
        manage.pFree[manage.Read = (manage.Read + 1) & manage.Mask] = static_cast<i16>(MsgIndex);
    else
        manage.pFree[manage.Send = (manage.Send - 1) & manage.Mask] = static_cast<i16>(MsgIndex);
    pRef->Type = MSG_FREE;
}

i32 free_MsgIndex_SEND(T_MsgRef* pRef, i32 MsgIndex) {
    if (pRef->Type <= MSG_FREE || pRef->Type >= MSG_NB_TYPE) {
        LOG_ERROR("free_MsgIndex_SEND - *pMsgType = %i", pRef->Type);
        my_assert_Text(false, "(*pMsgType > MSG_FREE) && (*pMsgType < MSG_NB_TYPE)");
    }
    give_Back(pRef, MsgIndex, false);
    return 0;
}

i32 free_MsgIndex_READ(T_MsgRef* pRef, i32 MsgIndex) {
    my_assert_Text(pRef->Type >= MSG_FREE && pRef->Type < MSG_NB_TYPE,
                   "(*pMsgType >= MSG_FREE) && (*pMsgType < MSG_NB_TYPE)");
    if (pRef->Type != MSG_FREE) give_Back(pRef, MsgIndex, true);
    return 0;
}

T_MsgRecord* get_pMsg(i32 Pass, i32 StructIndex, i32 CmdIndex, i32 Length) {
    const i32 Type = Length > MsgManage[MSG_SHORT].BufLength ? MSG_LONG : MSG_SHORT;
    my_assert(Length <= MsgManage[Type].BufLength);
    const i32 Index = Pass == 2 ? get_MsgIndex_READ(Type) : get_MsgIndex_SEND(Type);
    my_assert_Text(Index >= 0, "MsgIndex >= 0");
    T_MsgRef& ref = CmdStruct[StructIndex].CmdTable[CmdIndex].Msg_Cmd;
    ref = {Type, static_cast<i16>(Index)};
    return msg_of(ref);
}

void free_MsgIndex_READ_Any() {
    CmdLock lock;
    if (CmdManage.READ_BuildIndex >= 0) reclaim_Cmds(CmdManage.READ_BuildIndex);
}

void free_MsgIndex_Dynamic_READ(i32 StructIndex) {
    CmdLock lock;
    if (StructIndex >= 0 && StructIndex == CmdManage.READ_BuildIndex && Work.RunCalc)
        reclaim_Cmds(StructIndex);
}
