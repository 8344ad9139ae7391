#include "carriage/Matching.h"
#include "Log.h"
#include "carriage/CarriageState.h"
#include "comm/CanFraming.h"
#include "comm/CmdLock.h"
#include "comm/Delivery.h"
#include "comm/MT_Errors.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "devices/Buzzer.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"

static u8 dir_of(const T_MsgRecord& rx) { return rx.pP[0] & 0x80; }
static u16 index_of(const T_MsgRecord& rx) { return rx.Word(0) & 0x7FFF; }

static void log_Received(const T_MsgRecord& rx) {
    LOG_ERROR("    MT=%i  Fn=%02X   Index (sans Dir)=%04X", rx.MT, rx.Function, index_of(rx));
}

bool is_Idle() { return Idle_Reading && CmdManage.READ_CurrentIndex == 0; }

// Buffer for the direction of the message, -1 = none.
static i32 choose_Buffer(const T_MsgRecord& rx, const MSG_CAN* pMsgCan) {
    const i32 Current = CmdManage.READ_CurrentIndex;
    if (Current < 0) return -1;
    if (CmdStruct[Current].DirIndexMask == dir_of(rx)) return Current;
    const i32 Next = CmdManage.READ_NextIndex;
    if (Next >= 0) {
        my_assert_Text(dir_of(rx) == CmdStruct[Next].DirIndexMask,
                       "MsgDirIndexMask == CmdStruct[StructIndex].DirIndexMask");
        return Next;
    }
    if (Next == NEXT_TAKEN) {
        LOG_ERROR("Buffer perdu après la rotation\n");
        log_Received(rx);
        return -1;
    }
    // Commands that were sent to buffer 0 before an exchange may be answered during it.
    if (is_Exchange() && CmdStruct[0].DirIndexMask == dir_of(rx)) return 0;
    // A late answer to an exchange that has timed out is no fault.
    if (Work.RunCalc != 1 || is_Exchange() || is_Idle() || is_Late(rx)) return -1;
    LOG_ERROR("FCL_ Work.RunCalc = %i McState.isWorking = %i\n", +Work.RunCalc, +McState.isWorking);
    LOG_ERROR("FCL_ Work.Stop = %i McState.isWorking = %i\n", +Work.Stop, +McState.isWorking);
    LOG_ERROR(
        "FCL_ CmdManage.READ_CurrentIndex = %i CmdManage.READ_NextIndex = %i CmdManage.READ_BuildIndex=%i\n",
        Current, Next, +CmdManage.READ_BuildIndex);
    LOG_ERROR("Pas de buffer (Next = %i) sous controle (Current = %i  Dir = %02X)!!!\n", Next, Current,
              CmdStruct[Current].DirIndexMask);
    LOG_ERROR("    Slave=%08llX  MT=%i   Fn=%02X   Index = %02X %04X\n",
              static_cast<unsigned long long>(rx.Slaves), rx.MT, rx.Function, dir_of(rx), index_of(rx));
    Error_Disp_Can_Msg(pMsgCan);
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(APPL_NO_BUFFER);
    return -1;
}

static void report_IndexError(const T_MsgRecord& rx, const MSG_CAN* pMsgCan, const T_MsgRecord* pCommand) {
    // Outside runs this is no fault: a late answer to an exchange, whose caller has got a time-out, or that of a motor
    // that was moving when the last run was stopped.
    if (!is_Exchange() && !is_Idle() && !Service_Moving && !is_Late(rx))
        manage_ErrInternal(rx.Slaves, INT_ERR_ANSWER, 0, nullptr);
    LOG_ERROR("Erreur d'index : Index (sans Dir)=%04X", index_of(rx));
    LOG_ERROR("Recu    : Slave=%08llX  MT=%02i  Fn=%02X", static_cast<unsigned long long>(rx.Slaves), rx.MT,
              rx.Function);
    Error_Disp_Can_Msg(pMsgCan);
    if (!pCommand) {
        LOG_ERROR("Attendu : read_CanA - Attendu : Commande d'origine introuvable\n");
        return;
    }
    LOG_ERROR("Attendu : Slave=%08llX  MT=%02i  Fn=%02X", static_cast<unsigned long long>(pCommand->Slaves),
              pCommand->MT, pCommand->Function);
    Error_Disp_Msg(pCommand);
}

// A command has failed that has neither a chain nor a handler for this: stops the machine and raises an alarm.
void react_Error(const T_CmdEntry& cmd) {
    const T_MsgRecord* command = msg_of(cmd.Msg_Cmd);
    if (McState.CarMvt == CAR_MVT_STOP || (command && is_CarStop(*command))) assume_CarMoving();
    stop_Now(HARD, 3);
    set_Buzzer_On();
    manage_Disp_Alarm_Ins_Msg(command);
}

void match_Report(const T_MsgRecord& report) {
    if (is_Exchange()) return;
    for (const i32 s : {+CmdManage.READ_CurrentIndex, +CmdManage.READ_BuildIndex}) {
        if (s < 0 || CmdStruct[s].DirIndexMask != dir_of(report) || index_of(report) >= NB_CMD) continue;
        T_CmdEntry& cmd = CmdStruct[s].CmdTable[index_of(report)];
        const T_MsgRecord* watch = msg_of(cmd.Msg_Cmd);
        if (watch && watch->MT == MT_ERRORS && watch->NbP >= 4 && watch->Word(2) == report.Word(2) &&
            cmd.Slaves_Waited & report.Slaves)
            return take_Outcome(s, cmd, report.Slaves, false);
    }
}

i32 match_Answer(T_MsgRef MsgLocation, const MSG_CAN* pMsgCan) {
    const T_MsgRecord& rx = *msg_of(MsgLocation);
    if (rx.NbP < 2) { // too short to name its command
        free_MsgIndex_READ(&MsgLocation);
        return 0;
    }

    ExchangeLock lock_Exchange; // keeps the buffer until the handler has run
    const i32 buffer = choose_Buffer(rx, pMsgCan);
    if (buffer < 0) {
        free_MsgIndex_READ(&MsgLocation);
        return 1;
    }
    T_CmdStruct& pass = CmdStruct[buffer];
    T_CmdEntry* pCmd_RX = index_of(rx) < NB_CMD ? &pass.CmdTable[index_of(rx)] : nullptr;
    bool Fits;
    {
        CmdLock lock;
        const T_MsgRecord* pCommand = pCmd_RX ? msg_of(pCmd_RX->Msg_Cmd) : nullptr;
        if (rx.MT == MT_GENERIC_EVENT &&
            (index_of(rx) >= pass.NbCmd_Used || (pCommand && pCommand->MT != MT_GENERIC_EVENT))) {
            // An event of an earlier pass. Its entry is free, or holds another command.
            LOG_ERROR("Evenement sans commande : Slave=%08llX", static_cast<unsigned long long>(rx.Slaves));
            log_Received(rx);
            free_MsgIndex_READ(&MsgLocation);
            return 0;
        }
        Fits = rx.MT == MT_GENERIC_EVENT ||
               (pCommand && pCommand->MT == rx.MT && pCommand->FunctionNb() == rx.FunctionNb());
        if (Fits) pCmd_Matched = pCmd_RX;
    }
    if (!Fits) {
        report_IndexError(rx, pMsgCan, pCmd_RX ? msg_of(pCmd_RX->Msg_Cmd) : nullptr);
        free_MsgIndex_READ(&MsgLocation);
        return 0;
    }
    take_Answer(buffer, *pCmd_RX, MsgLocation);
    pCmd_Matched = nullptr;
    if (is_Exchange()) end_Exchange_AfterOthers();
    return 0;
}
