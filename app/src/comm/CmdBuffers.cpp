#include "comm/CmdBuffers.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CanLink.h"
#include "comm/CmdLock.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Out.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "records/Bus.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include <optional>

i32 init_CmdBuffers() {
    CmdManage.NbStruct = 3;
    CmdManage.StopIdle = 0;
    CmdManage.CALC_CurrentIndex = -1;
    CmdManage.READ_NextIndex = NEXT_OPEN;
    CmdManage.READ_CurrentIndex = 0;
    CmdManage.READ_BuildIndex = 0;
    for (i32 s = 0; s < CmdManage.NbStruct; ++s) {
        CmdStruct[s].Dir = -1;
        CmdStruct[s].DirIndexMask = 0x80;
        CmdStruct[s].NbCmd_Used = 0;
        for (T_CmdSel& sel : CmdStruct[s].pCmdSel) sel = {};
        free_CmdStruct(s);
    }
    return 0;
}

i32 init_CmdStruct_All() {
    my_assert(CmdManage.CALC_CurrentIndex == -1);
    my_assert(CmdManage.READ_NextIndex == NEXT_OPEN);
    for (i32 s = 0; s < CmdManage.NbStruct; ++s) {
        for (T_CmdSystem& system : CmdStruct[s].S) system.YG_Nb = 64; // so that every entry is cleared
        free_CmdStruct(s);
    }
    CmdManage.CALC_CurrentIndex = 1;
    ExchangeLock lock;
    CmdStruct[0].DirIndexMask = 0x80;
    CmdStruct[0].Dir = -1;
    return 0;
}

// ---- Entries

static bool is_Finished(const T_CmdEntry& cmd) {
    if (!cmd.isSent || cmd.isSent == SENT_IN_VAIN || &cmd == pCmd_Matched) return false;
    return cmd.Slaves_Sent ? cmd.Slaves_Waited == 0 : !cmd.pCmd_AnsErr && !cmd.pFn_AnsErr;
}

// The command neither waits for an answer any more nor does one call its handlers.
static void forget_Answer(T_CmdEntry& cmd) {
    cmd.Slaves_Waited = 0;
    cmd.pCmd_AnsOK = cmd.pCmd_AnsErr = nullptr;
    cmd.pFn_AnsOK = cmd.pFn_AnsErr = nullptr;
}

static void free_Cmd(T_CmdEntry& cmd) {
    for (T_MsgRef* pRef : {&cmd.Msg_Cmd, &cmd.Msg_Ans})
        if (pRef->Type != MSG_FREE) free_MsgIndex_SEND(pRef);
    cmd.isSent = 0; // exchanges look at all entries up to their own, also at emptied ones
    forget_Answer(cmd);
}

static i32 first_Free(i32 buffer) { return buffer == 1 ? NbCmd_Kept.load() : 0; }

void reclaim_Cmds(i32 buffer) {
    T_CmdStruct& pass = CmdStruct[buffer];
    while (pass.NbCmd_Used > first_Free(buffer)) {
        T_CmdEntry& cmd = pass.CmdTable[pass.NbCmd_Used - 1];
        if (!is_Finished(cmd)) return;
        free_Cmd(cmd);
        --pass.NbCmd_Used;
    }
}

// Frees the lowest entry whose command is finished; -1 = there is none.
static i32 find_FinishedCmd(i32 buffer) {
    for (i32 i = first_Free(buffer); i < CmdStruct[buffer].NbCmd_Used; ++i) {
        T_CmdEntry& cmd = CmdStruct[buffer].CmdTable[i];
        if (!is_Finished(cmd) || is_Output_ofPass(cmd)) continue;
        free_Cmd(cmd);
        return i;
    }
    return -1;
}

i32 get_CmdIndex(i32 buffer) {
    my_assert(buffer != -1);
    CmdLock lock;
    T_CmdStruct& pass = CmdStruct[buffer];
    i32 i = -1;
    // Between runs the buffer for event-time commands is never emptied. reclaim_Cmds stops at the first command that
    // still waits for its answer; then a finished one below it is used again.
    if (buffer == CmdManage.READ_BuildIndex && pass.NbCmd_Used >= NB_CMD / 2) {
        reclaim_Cmds(buffer);
        if (pass.NbCmd_Used >= NB_CMD / 2) i = find_FinishedCmd(buffer);
    }
    if (i < 0 && pass.NbCmd_Used < NB_CMD) i = pass.NbCmd_Used++;
    my_assert_Text(i >= 0, "NbCmd_Used < CmdManage.NbCmd");
    T_CmdEntry& cmd = pass.CmdTable[i];
    cmd.isSent = 0;
    cmd.Slaves_Sent = 0;
    cmd.pCmd_Next = nullptr;
    forget_Answer(cmd);
    cmd.BeforeAccel = 0;
    return i;
}

static T_CmdEntry* get_RowEnd(T_CmdEntry* pCmd) {
    while (pCmd->pCmd_Next) pCmd = pCmd->pCmd_Next;
    return pCmd;
}
T_CmdEntry* together(T_CmdEntry* pWith, T_CmdEntry* pCmd) {
    get_RowEnd(pWith)->pCmd_Next = pCmd;
    return pCmd;
}
T_CmdEntry* after(T_CmdEntry* pBefore, T_CmdEntry* pCmd) {
    if (pBefore->pCmd_AnsOK) return together(pBefore->pCmd_AnsOK, pCmd);
    return pBefore->pCmd_AnsOK = pCmd;
}

T_CmdEntry* after_Any(T_CmdEntry* pBefore, T_CmdEntry* pCmd) {
    after(pBefore, pCmd);
    pBefore->pCmd_AnsErr = pBefore->pCmd_AnsOK;
    return pCmd;
}

void chain_Cmd(T_CmdEntry** pFirst, T_CmdEntry** pLast, T_CmdEntry* pCmd) {
    if (!pCmd) return;
    if (*pLast)
        together(*pLast, pCmd);
    else
        *pFirst = pCmd;
    *pLast = get_RowEnd(pCmd);
}

// ---- Sending

i32 get_Order(const T_MsgRecord& msg) {
    if (msg.MT != MT_GENERIC_OUT || msg.NbP < 7 || msg.Word(4) != POS_NOW) return -1;
    switch (msg.FunctionNb()) {
    case SET_OUT: return msg.pP[6];
    case SET_ANALOG: return msg.Word(6);
    case SET_SPEED: return msg.Word(7);
    case STOP_MOTOR: return 0;
    default: return -1;
    }
}

T_Component* get_Commanded(const T_MsgRecord& msg) {
    const bool has_Component =
        msg.MT == MT_ERRORS || (msg.MT == MT_GENERIC_OUT && msg.FunctionNb() != GET_POSITION);
    const bool now = msg.NbP >= 6 && msg.Word(4) == POS_NOW && msg.Word(2) < NB_COMPONENT_NAMES;
    return has_Component && now ? &Component[msg.Word(2)] : nullptr;
}

i32 send_pCmd(i32 buffer, T_CmdEntry* pCmd) {
    while (pCmd) {
        pCmd->Sent_Twice = 0;
        pCmd->Late = 0;
        pCmd->Overtaken = pCmd->Asked = false;
        pCmd->Place = NO_PLACE;
        pCmd->Nb_Places = 0;
        const T_MsgRecord* pMsg = msg_of(pCmd->Msg_Cmd);
        my_assert_Text(pMsg != nullptr, "pMsg != ((void *)0)");
        T_CmdEntry* pNext = pCmd->pCmd_Next; // read it now: once sent, the entry may be taken back and reused
        if (pMsg->Slaves == 0) {
            pCmd->isSent = SENT_NOWHERE;
        } else {
            if (pMsg->Function & ANSWER_WANTED) {
                // A follow-up row is sent after each board's answer, so this command may go out several times. A board
                // that owes an answer already is not counted twice.
                const u64 New = pMsg->Slaves & ~pCmd->Slaves_Waited.fetch_or(pMsg->Slaves);
                pCmd->Slaves_Sent = pMsg->Slaves;
                std::lock_guard lock(mutex_NbAns_Waited);
                CmdStruct[buffer].NbAns_Waited += static_cast<i16>(get_NbSlavesFromMask(New));
            }
            if (i32 Status = send_Msg(pMsg); Status != 0) return Status;
            pCmd->isSent = 1;
            if (T_Component* component = get_Commanded(*pMsg)) component->Last = pCmd;
            if (const i32 order = get_Order(*pMsg); order >= 0)
                Component[pMsg->Word(2)].Last_Order = static_cast<u16>(order);
        }
        pCmd = pNext;
    }
    return 0;
}

// ---- Emptying

static void free_Stitch(T_CmdStitch& stitch) {
    stitch.Set = stitch.Next_Set = 0;
    stitch.Value = stitch.Next_Value = 0;
    stitch.Dyn_Nb = 0;
}

static void free_System(T_CmdSystem& system) {
    system.Sel_First = static_cast<u16>(Mc.NbNeedles + 1);
    system.Sel_Last = 0;
    system.SystCams_F = system.SystCams_B = system.Brush_F = system.Brush_B = 0;
    free_Stitch(system.Stitch_F);
    free_Stitch(system.Stitch_B);
    system.Sinker_Kind = 0;
    while (system.YG_Nb > 0) system.YG_List[--system.YG_Nb].YG = 0;
    system.LoadUp_Name[0] = 0;
    system.LoadUp_Value = 0;
}

static void free_Guide(T_CmdStruct& pass, i32 g) {
    pass.YG_Trap_Speed[g] = pass.YG_Out_Trap[g] = 0;
    pass.YG_Pos_StartOfPass[g] = pass.YG_Pos_EndOfPass[g] = pass.YG_Pos_EndOfKnit[g] = -32768;
    pass.YGSync[g].Dyn_Nb = pass.YGSync[g].Zone_Nb = 0;
    for (auto& zone : pass.YGSync[g].Zone) zone.Valid = 0;
}

static void free_Feeder(T_YF_Pass& feeder) {
    feeder.Nb = 0;
    for (T_YF_Setting& setting : feeder.Set) setting = {4, -1, -1, -1, -1, -1, -1, 0};
    feeder.LFA_Mode = -1;
    feeder.LFA_Expected = feeder.LFA_Measured = -1;
}

static void free_Pass(T_CmdStruct& pass) {
    static_cast<T_PassRequests&>(pass) = {};
    pass.Kind = 0;
    pass.pCarSpeed = nullptr;
    pass.D29_idxDelayedAction = pass.Greasing_Index = -1;
    pass.pTkDw_Up = nullptr;
    pass.TkDw_Open = 0;
    pass.pComb = &Comb.Torque;
    pass.pTkDw_Low = &TkDw_Low.Torque;
    pass.Comb_With = Comb.With;
    pass.WithComb = 0;
    pass.Racking = {};
    for (i32 g = 1; g <= YG_All.Nb; ++g) free_Guide(pass, g);
    for (i32 s = 0; s < System.Nb; ++s) free_System(pass.S[s]);
    for (T_YF_Pass& feeder : pass.YF) free_Feeder(feeder);
    pass.Elem_Nb = 0;
    pass.Needle_R = pass.Needle_L = -1;
    pass.RowNum = 0;
    pass.Row_Max = 0;
    pass.MultiArticle = 0;
    for (i32 i = 0; i < (Sel_All.NbSelectors + Sel_All.NbSelectors_p) / 2 && i < NB_CMD_SEL; ++i) {
        pass.pCmdSel[i].Used = 0;
        pass.pCmdSel[i].Sel = -1;
    }
    pass.CarPos_R = pass.SelPos_R = NO_POS_R;
    pass.CarPos_L = pass.SelPos_L = NO_POS_L;
    pass.Decel_Set = 0;
    pass.Extended = 0;
    pass.NbAns_BeforeAccel = 0;
    pass.pCmdAccel = pass.pCmdAccel_Curr = nullptr;
    pass.pCmd_FromTrap_Last = nullptr;
    pass.pFn_FromTrap_Last = nullptr;
    pass.pCmdDecel = pass.pCmdDecel_Curr = nullptr;
}

i32 free_CmdStruct(i32 buffer) {
    T_CmdStruct& pass = CmdStruct[buffer];
    std::optional<ExchangeLock> lock_Reader; // buffer 0 may be emptied while the reader works with it
    if (buffer == CmdManage.READ_CurrentIndex || buffer == CmdManage.READ_BuildIndex) lock_Reader.emplace();
    CmdLock lock;
    for (i32 i = pass.NbCmd_Used - 1; i >= 0; --i) free_Cmd(pass.CmdTable[i]);
    free_Pass(pass);
    {
        std::lock_guard lock_Nb(mutex_NbAns_Waited);
        pass.NbAns_Waited = 0;
    }
    pass.NbCmd_Used = 0;
    if (buffer == 1) NbCmd_Kept = 0;
    return 0;
}

// ---- Which buffer the bus reader uses

// After a run: late answers to its commands may still come, and position events when the operator pushes the carriage
// by hand. None of them may continue the run, and no command is repeated.
static void forget_Answers(T_CmdStruct& pass) {
    CmdLock lock;
    for (i32 i = 0; i < pass.NbCmd_Used; ++i) forget_Answer(pass.CmdTable[i]);
}

void stop_IdleMode() {
    if (CmdManage.READ_CurrentIndex >= 0) {
        CmdManage.StopIdle = 1;
        while (CmdManage.READ_CurrentIndex >= 0 && McState.Run && RunRxCanA) sleep_us(100);
    }
    ExchangeLock lock; // waits for a handler that may still build commands into the old buffer
    CmdManage.StopIdle = 0;
    if (!Idle_Reading) forget_Answers(CmdStruct[0]);
    Idle_Reading = 0;
    CmdManage.READ_CurrentIndex = -1;
    CmdManage.READ_NextIndex = NEXT_OPEN;
    CmdManage.READ_BuildIndex = -1;
}

void start_IdleMode() {
    ExchangeLock lock;
    // Late answers to an exchange have direction 0 in their index: with 0x80 here they match no buffer and are dropped.
    CmdStruct[0].DirIndexMask = 0x80;
    CmdStruct[0].Dir = -1;
    CmdStruct[0].Kind = 0; // so that the screen of the next run doesn't show the last pass of this one
    CmdManage.READ_BuildIndex = 0;
    CmdManage.READ_CurrentIndex = 0;
    Idle_Reading = 1;
}

i32 inc_NbAns_Waited(T_CmdEntry*) {
    std::lock_guard lock(mutex_NbAns_Waited);
    ++CmdStruct[CmdManage.READ_CurrentIndex].NbAns_Waited;
    return 0;
}

i32 manage_Event(u64, u16 ID_St, u16 Value, T_MsgRecord*) {
    EventManage.Slaves = boards_of(ID_St);
    EventManage.ID_St = ID_St;
    EventManage.Value = Value;
    EventManage.Event = 1;
    return 0;
}
