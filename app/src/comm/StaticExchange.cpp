#include "comm/StaticExchange.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CanLink.h"
#include "comm/CmdLock.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Manage.h"
#include "comm/MsgPools.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/Questions.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/McState.h"
#include "records/Work.h"
#include <algorithm>
#include <chrono>
#include <cstring>

static Atomic<u64> Silent; // boards that owed an answer when an exchange last timed out

i32 show_Timeout(i32 status, u64 boards) {
    if (status != ANS_ERR_TIMEOUT) return status;
    const u64 silent = boards & Silent; // of several boards, those that did not answer
    disp_Alarm_Timeout(silent ? silent : boards);
    return status;
}
i32 confirm_Timeout(i32 status, u64 boards) {
    if (show_Timeout(status, boards) == ANS_ERR_TIMEOUT) confirm_Alarm();
    return status;
}

bool may_Move() {
    while (Is_Work_Thread && ErrState.Motors_Stand && Work.RunCalc && McState.Run) sleep_ms(10);
    if (ErrState.Motors_Stand) return false;
    if (!ErrState.Power_Went) return true;
    get_Alarm_Confirmation(ErrState.Power_Went, TXT_PRESS_OK, ASK_OK);
    ErrState.Power_Went = 0;
    return McState.Run;
}

static std::recursive_timed_mutex mutex_Turn;

static bool take_Turn() {
    while (Is_Work_Thread || !is_Machine_Running()) {
        if (mutex_Turn.try_lock_until(std::chrono::system_clock::now() + std::chrono::milliseconds(20)))
            return true;
        if (!_assert_enabled) break;
    }
    LOG_ERROR("Echange refuse : la machine travaille");
    return false;
}

// Entry at which the next exchange begins. The entries, and so the numbers of the commands, run on from exchange to
// exchange: a late answer, or the second one to a repeated command, then matches none of the next commands. In the
// second half of the table they begin anew, so that the longest exchange has room.
static i16 First_Cmd = 0;

bool init_CmdStruct_Static(u8 DirIndexMask) {
    my_assert_Text(DirIndexMask == 0 || DirIndexMask == 0x80,
                   "(DirIndexMask == (BYTE) 0) || (DirIndexMask == (BYTE) 0x80)");
    if (!take_Turn()) {
        Silent = 0;
        return false;
    }
    my_assert(CmdManage.READ_CurrentIndex != 1);
    {
        const ExchangeLock lock; // the reader may be at a late answer of the run that has ended
        free_CmdStruct(STATIC_BUFFER);
    }
    CmdStruct[STATIC_BUFFER].NbCmd_Used = First_Cmd;
    CmdManage.CALC_CurrentIndex = STATIC_BUFFER;
    CmdStruct[STATIC_BUFFER].DirIndexMask = DirIndexMask;
    CmdStruct[STATIC_BUFFER].Dir = DirIndexMask ? -1 : 1;
    return true;
}

void end_CmdStruct_Static() {
    const i16 Used = CmdStruct[STATIC_BUFFER].NbCmd_Used;
    First_Cmd = Used < NB_CMD / 2 ? Used : i16{0};
    free_CmdStruct(STATIC_BUFFER);
    mutex_Turn.unlock();
}

// True after a handler has tried to end the exchange while other answers were still missing. Bus reader, exchange lock.
static bool Wants_End = false;

static bool is_Reading() { return CmdManage.READ_CurrentIndex >= 0; } // until the last answer's handler

void read_Pending() {
    const u32 Empty = Nb_Empty;
    for (i32 n = 0; n < 50 && Nb_Empty - Empty < 2 && is_Reading(); ++n) sleep_ms(1);
}

static void wait_End(u32 Timeout) {
    const u32 Looks = Timeout / 10000;
    if (Looks == 0) return;
    // Boards mostly answer at once, and a start makes hundreds of exchanges.
    for (i32 n = 0; n < 10 && is_Reading(); ++n) sleep_ms(1);
    // The time-out needs the time and half of the polls: when the processor was busy, the board isn't silent.
    i64 End = clock_us() + Timeout;
    for (u32 n = 0; n < Looks && (n < Looks / 2 || clock_us() < End) && is_Reading(); ++n) {
        sleep_ms(10);
        if (!is_CutOff()) continue;
        if (!Work.RunCalc || !McState.Run) fail_CutOff(); // the operator has stopped the run
        n = 0; // a motor without power has its whole time again when MAN has sent it on
        End = clock_us() + Timeout;
    }
    read_Pending();
}

bool open_Exchange(T_CmdEntry* pFirst) {
    my_assert(CmdManage.READ_CurrentIndex != 1);
    my_assert(CmdManage.CALC_CurrentIndex == 1);
    CmdManage.CALC_CurrentIndex = -1;
    stop_IdleMode();
    // The lock keeps the bus reader from the first answer until the whole chain has been sent and counted.
    ExchangeLock lock;
    NbCmd_Kept = CmdStruct[STATIC_BUFFER].NbCmd_Used;
    Wants_End = false;
    CmdManage.READ_BuildIndex = STATIC_BUFFER;
    CmdManage.READ_CurrentIndex = STATIC_BUFFER;
    send_pCmd(STATIC_BUFFER, pFirst);
    return CmdStruct[STATIC_BUFFER].NbAns_Waited > 0;
}
void close_Exchange() {
    stop_IdleMode();
    end_CmdStruct_Static();
    start_IdleMode();
}

// Sends the chain and waits. 0 or ANS_ERR_TIMEOUT.
static i32 send_CmdStruct_Static(T_CmdEntry* pFirst, u32 Timeout) {
    if (Device[CAN_A].File < 0) return ANS_ERR_TIMEOUT;
    const bool Wait = open_Exchange(pFirst);
    if (Wait) wait_End(Timeout);

    ExchangeLock lock; // waits for a handler under way, which may yet end the exchange in time
    const i32 Status = Wait && is_Reading() ? ANS_ERR_TIMEOUT : 0;
    if (Status != 0) LOG_ERROR("send_CmdStruct_Static - Timeout");
    start_IdleMode();
    return Status;
}

// ---- The whole exchange in one call

static void set_Handlers(T_CmdEntry* pCmd) {
    for (; pCmd; pCmd = pCmd->pCmd_Next) {
        const T_MsgRecord* pMsg = msg_of(pCmd->Msg_Cmd);
        if (pMsg && pMsg->Function & ANSWER_WANTED) {
            if (!pCmd->pFn_AnsOK) pCmd->pFn_AnsOK = send_CmdStruct_ToCalc_Static;
            if (!pCmd->pFn_AnsErr) pCmd->pFn_AnsErr = send_CmdStruct_ToCalc_Static;
        }
        set_Handlers(pCmd->pCmd_AnsOK);
        if (pCmd->pCmd_AnsErr != pCmd->pCmd_AnsOK)
            set_Handlers(pCmd->pCmd_AnsErr); // not twice: the effort would double with every row
    }
}

// First command of the tree for which `test` holds: a command, its follow-ups, the next one.
template <class Test> static const T_CmdEntry* find_Cmd(const T_CmdEntry* pCmd, const Test& test) {
    for (; pCmd; pCmd = pCmd->pCmd_Next) {
        if (test(*pCmd)) return pCmd;
        if (const T_CmdEntry* pFound = find_Cmd(pCmd->pCmd_AnsOK, test)) return pFound;
    }
    return nullptr;
}
static bool has_Error(const T_CmdEntry& cmd) {
    const T_MsgRecord* pAns = msg_of(cmd.Msg_Ans);
    return pAns && (pAns->is_Error() || cmd.Sent_Twice); // another board may have answered later
}

u64 get_Missing(const T_CmdEntry* pCmd) {
    u64 Mask = 0;
    find_Cmd(pCmd, [&](const T_CmdEntry& cmd) {
        Mask |= cmd.Slaves_Waited;
        return false;
    });
    return Mask;
}

i32 run_Exchange(T_CmdEntry* pFirst, u32 Timeout, T_StaticAnswer* pAnswer) {
    if (!pFirst) {
        CmdManage.CALC_CurrentIndex = -1;
        return 0;
    }
    set_Handlers(pFirst);
    i32 Status = send_CmdStruct_Static(pFirst, Timeout);
    if (Status == ANS_ERR_TIMEOUT) Silent = get_Missing(pFirst);
    const T_CmdEntry* pCmd = Status == 0 ? find_Cmd(pFirst, has_Error) : nullptr;
    if (pCmd) {
        const T_MsgRecord& answer = *msg_of(pCmd->Msg_Ans);
        Status = answer.is_Error() ? -std::max<i32>(answer.pP[2], 1) : -1;
    }
    if (!pAnswer) return Status;
    if (!pCmd) pCmd = find_Cmd(pFirst, [](const T_CmdEntry& cmd) { return cmd.Msg_Ans.Type != MSG_FREE; });
    if (const T_MsgRecord* pAns = pCmd ? msg_of(pCmd->Msg_Ans) : nullptr) {
        pAnswer->Slaves = pAns->Slaves;
        pAnswer->NbP = pAns->NbP;
        std::memcpy(pAnswer->P, pAns->pP, static_cast<size_t>(std::min<i32>(pAns->NbP, sizeof pAnswer->P)));
    }
    if (Status == ANS_ERR_TIMEOUT) {
        pAnswer->Slaves = get_Missing(pFirst);
        if (!pAnswer->Slaves) pAnswer->Slaves = msg_of(pFirst->Msg_Cmd)->Slaves; // not even sent
    }
    return Status;
}

i32 clear_CmdStruct_Static() {
    const u64 All = Broadcast[CAN_A].Mask;
    const i32 Status = exchange_Static(WAIT_CONF, [=](i32 buffer) {
        T_Chain chain;
        chain.add(cmd_CancelCmdBuffer(buffer, All, 0, 0));
        chain.add(cmd_CancelCmdBuffer(buffer, All, 0, 0x80));
        chain.add(cmd_setDir(buffer, All, ANSWER_WANTED, POS_NOW, 0));
        return chain.pFirst;
    });
    free_CmdStruct(0);
    free_CmdStruct(2);
    return missing_Only(Status);
}

// ---- Handlers

i32 send_CmdStruct_ToCalc_Static(T_CmdEntry*) {
    const i32 s = CmdManage.READ_CurrentIndex;
    if (s < 0) return 1; // ended already
    my_assert_Text(CmdStruct[s].NbAns_Waited >= 0,
                   "CmdStruct[CmdManage.READ_CurrentIndex].NbAns_Waited >= 0");
    Wants_End = true;
    if (CmdStruct[s].NbAns_Waited != 0) return 0;
    CmdManage.READ_BuildIndex = -1;
    CmdManage.READ_CurrentIndex = -1;
    return 1;
}

void end_Exchange_AfterOthers() {
    if (Wants_End && CmdManage.READ_CurrentIndex == STATIC_BUFFER) send_CmdStruct_ToCalc_Static(nullptr);
}
