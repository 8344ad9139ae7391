#include "carriage/Matching.h"
#include "Clock.h"
#include "Log.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/CarriageStop.h"
#include "carriage/ServiceMove.h"
#include "carriage/SlaveErrors.h"
#include "comm/CanFraming.h"
#include "comm/CanLink.h"
#include "comm/CmdNow.h"
#include "comm/DelayedActions.h"
#include "comm/MT_Generic_Out.h"
#include "comm/PassCommands.h"
#include "comm/StaticExchange.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "records/Alarms.h"
#include "records/Knitting.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <iterator>
#include <utility>

constexpr u8 ANSWER = 0x80, ANS_ERROR = 0x40;

// What the message at hand says, for the log.
struct T_Received {
    u64 Slaves;
    u8 MT, Function, Dir;
    u16 Index;
};

static void log_Received(const T_Received& rx) {
    LOG_ERROR("    MT=%i  Fn=%02X   Index (sans Dir)=%04X", rx.MT, rx.Function, rx.Index);
}

static bool is_Exchange() { return NbCmd_Kept > 0 && CmdManage.READ_CurrentIndex == 1; }

static bool is_Idle() { return Idle_Reading && CmdManage.READ_CurrentIndex == 0; }

// Told once more, or no longer waited for: a board that was only late answers when nobody knows the command any more.
static struct T_Late {
    u64 Slaves;
    u16 Index; // with the direction
    u8 MT, FunctionNb;
} Late[16]; // the last ones; under the command lock

static void expect_Late(const T_MsgRecord& msg) {
    std::copy_backward(Late, std::end(Late) - 1, std::end(Late));
    Late[0] = {msg.Slaves, msg.Word(0), msg.MT, msg.FunctionNb()};
}

static bool is_Late(const T_Received& rx) {
    CmdLock lock;
    return std::any_of(Late, std::end(Late), [&](const T_Late& told) {
        return told.Slaves & rx.Slaves && told.Index == (rx.Dir << 8 | rx.Index) && told.MT == rx.MT &&
               told.FunctionNb == (rx.Function & 0x3F);
    });
}

// Buffer for the direction of the message, -1 = none.
static i32 choose_Buffer(const T_Received& rx, const MSG_CAN* pMsgCan) {
    const i32 Current = CmdManage.READ_CurrentIndex;
    if (Current < 0) return -1;
    if (CmdStruct[Current].DirIndexMask == rx.Dir) return Current;
    const i32 Next = CmdManage.READ_NextIndex;
    if (Next >= 0) {
        my_assert_Text(rx.Dir == CmdStruct[Next].DirIndexMask,
                       "MsgDirIndexMask == CmdStruct[StructIndex].DirIndexMask");
        return Next;
    }
    if (Next == -2) {
        LOG_ERROR("Buffer perdu après la rotation\n");
        log_Received(rx);
        return -1;
    }
    // Event-time commands that went out before an exchange are answered during it.
    if (is_Exchange() && CmdStruct[0].DirIndexMask == rx.Dir) return 0;
    // The late answer of an exchange that gave up; a run makes some before its first pass.
    if (Work.RunCalc != 1 || is_Exchange() || is_Idle() || is_Late(rx)) return -1;
    LOG_ERROR("FCL_ Work.RunCalc = %i McState.isWorking = %i\n", +Work.RunCalc, +McState.isWorking);
    LOG_ERROR("FCL_ Work.Stop = %i McState.isWorking = %i\n", +Work.Stop, +McState.isWorking);
    LOG_ERROR(
        "FCL_ CmdManage.READ_CurrentIndex = %i CmdManage.READ_NextIndex = %i CmdManage.READ_BuildIndex=%i\n",
        Current, Next, +CmdManage.READ_BuildIndex);
    LOG_ERROR("Pas de buffer (Next = %i) sous controle (Current = %i  Dir = %02X)!!!\n", Next, Current,
              CmdStruct[Current].DirIndexMask);
    LOG_ERROR("    Slave=%08llX  MT=%i   Fn=%02X   Index = %02X %04X\n",
              static_cast<unsigned long long>(rx.Slaves), rx.MT, rx.Function, rx.Dir, rx.Index);
    Error_Disp_Can_Msg(pMsgCan);
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(APPL_NO_BUFFER);
    return -1;
}

static void report_IndexError(const T_Received& rx, const MSG_CAN* pMsgCan, const T_MsgRecord* pCommand) {
    // Outside runs it is the late answer of an exchange, whose caller knows that it was missing, or that of a motor
    // that was on its way when the last run was stopped.
    if (!is_Exchange() && !is_Idle() && !Service_Moving && !is_Late(rx))
        manage_ErrInternal(rx.Slaves, 6, 0, nullptr);
    LOG_ERROR("Erreur d'index : Index (sans Dir)=%04X", rx.Index);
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

static void log_NotAwaited(const char* Text, const T_CmdEntry& cmd, const T_Received& rx) {
    LOG_ERROR("%s: Slave=%08llX  Slave_RX=%08llX\n", Text, static_cast<unsigned long long>(rx.Slaves),
              static_cast<unsigned long long>(cmd.Slaves_Waited.load()));
    log_Received(rx);
}

// The bus may deliver an answer twice: a command takes one from each board that it asked. What a board tells
// without having been asked, events above all, is always taken.
static bool is_Repeated(const T_CmdEntry& cmd, const T_Received& rx) {
    return rx.Function & ANSWER && cmd.Slaves_Sent && !(cmd.Slaves_Waited & rx.Slaves);
}

static void count_Answer(i32 StructIndex, T_CmdEntry& cmd, const T_Received& rx) {
    if (!(cmd.Slaves_Waited & rx.Slaves)) return;
    cmd.Slaves_Waited.fetch_xor(rx.Slaves);
    ++Nb_Answers;
    std::lock_guard lock(mutex_NbAns_Waited);
    Atomic<i16>& NbAns = CmdStruct[StructIndex].NbAns_Waited;
    if (NbAns > 0) {
        --NbAns;
        return;
    }
    log_NotAwaited("Message non attendu 4", cmd, rx);
    LOG_ERROR("    StructIndex = %i     NbAns_Waited = %i\n", StructIndex, +NbAns);
}

// ---- Refused

constexpr u8 FEEDER_TENSION = 3, FEEDER_MODE = 4;

// A cam, a sinker, a stitch motor, a load-up foot, a yarn feeder: what it was told last is what the pass needs.
static bool stays_AsTold(const T_MsgRecord& msg) {
    if (msg.MT == MT_YARN_FEEDER)
        return msg.FunctionNb() == FEEDER_TENSION || msg.FunctionNb() == FEEDER_MODE;
    if (msg.MT != MT_GENERIC_OUT) return false;
    const u16 ID_St = msg.Word(2);
    const auto is_In = [=](const auto& list) {
        return std::find(std::begin(list), std::end(list), ID_St) != std::end(list);
    };
    return is_In(SystCams.ID_St_Cmd) || is_In(Sinker.ID_St_Cmd) || ID_St == LOAD_UP_CMD_R ||
           ID_St == LOAD_UP_CMD_L ||
           std::any_of(std::begin(Stitch.Mot), std::end(Stitch.Mot),
                       [=](const T_StitchMot& motor) { return motor.ID_St == ID_St; });
}

// Its sender takes any answer, or is an exchange, whose caller hears of it.
static bool is_Provided(const T_CmdEntry& cmd) {
    return cmd.pFn_AnsErr && (is_Exchange() || cmd.pFn_AnsErr == cmd.pFn_AnsOK);
}

static bool is_SamePart(const T_CmdEntry& a, const T_CmdEntry& b) {
    const T_MsgRecord *one = msg_of(a.Msg_Cmd), *other = msg_of(b.Msg_Cmd);
    if (!one || !other || one->MT != other->MT || one->Word(2) != other->Word(2)) return false;
    if (one->MT != MT_YARN_FEEDER) return true; // of a feeder its mode, and the tension of each slot
    return one->FunctionNb() == other->FunctionNb() &&
           (one->FunctionNb() != FEEDER_TENSION || one->pP[8] == other->pP[8]);
}

// What the same part has been told since.
template <class Use> static void for_Later(const T_CmdStruct& pass, const T_CmdEntry& cmd, Use use) {
    for (const T_CmdEntry* later = &cmd + 1; later < pass.CmdTable + pass.NbCmd_Used; ++later)
        if (later->isSent == 1 && !later->Slaves_Waited && is_SamePart(*later, cmd)) use(*later);
}
static void send_Later(const T_CmdStruct& pass, const T_CmdEntry& cmd) { // it holds after all
    for_Later(pass, cmd, [](const T_CmdEntry& later) { send_Msg(msg_of(later.Msg_Cmd)); });
}

// A board that refuses a command is told once more at once, before anybody hears of it. Not a motor that fails, not what
// another order has overtaken, as a speed by a stop, and not the end of a watch that may be refused: before the second
// answer the input would report what moves now.
static bool tell_Again(const T_CmdStruct& pass, T_CmdEntry& cmd, const T_Received& rx) {
    constexpr u8 MOTOR_FAILS = 128;
    const T_MsgRecord *command = msg_of(cmd.Msg_Cmd), &answer = *msg_of(cmd.Msg_Ans);
    if (!(rx.Function & ANS_ERROR) || !command || answer.NbP < 3 || answer.pP[2] >= MOTOR_FAILS ||
        cmd.Told_Twice & rx.Slaves || (command->MT == MT_ERRORS && !is_Exchange() && is_Provided(cmd)))
        return false;
    CmdLock lock;
    if (const i32 order = get_Order(*command); order >= 0 && order != Component[command->Word(2)].Told)
        return false;
    cmd.Told_Twice |= rx.Slaves;
    T_MsgRecord again = *command;
    again.Slaves = rx.Slaves;
    if (send_Msg(&again) != 0) return false;
    // Meanwhile the carriage may have come to the next stitch size of the row.
    if (stays_AsTold(*command) && command->Word(4) != POS_NOW) send_Later(pass, cmd);
    return true; // it still counts as not answered
}

// ---- Not answered

constexpr i32 ROUND = 100; // ms between two looks

// How long the answer to a command that may be given any number of times is waited for, ms; 0 = for ever.
static i32 get_Patience(const T_MsgRecord& msg) {
    constexpr u8 SET_DIRECTION = 0, GET_POSITION = 10, GUIDE_STATE = 20, INVERTED = 2, RELATIVE = 1;
    constexpr i32 AT_ONCE = 300, ON_ITS_WAY = 4000; // a guide that was pushed has a long one
    if (msg.NbP < 6) return 0;
    // What was lost of a row's cams and motors has spoilt it; what was to be watched can be so from its end on.
    const bool ended = McState.Reversal == WaitExtend && McState.CarMvt == CAR_MVT_STOP;
    if (msg.Word(4) != POS_NOW) return msg.MT == MT_ERRORS && ended ? AT_ONCE : 0;
    const u8 fn = msg.FunctionNb();
    if (msg.MT == MT_ERRORS || (msg.MT == MT_GENERIC_MANAGE && fn == SET_DIRECTION)) return AT_ONCE;
    if (msg.MT != MT_GENERIC_OUT) return 0;
    const bool sets_Off = fn == MOVE_MOTOR || (fn == SET_SPEED && msg.Word(7) != 0);
    if (sets_Off && (McState.CarMode == CAR_MODE_STOP || ErrState.Motors_Stand)) return 0; // not by itself
    switch (fn) {
    case SET_OUT: return msg.pP[6] != INVERTED ? AT_ONCE : 0;
    case SET_ANALOG:
    case GET_POSITION:
    case SET_SPEED:
    case STOP_MOTOR: return AT_ONCE;
    case GUIDE_STATE: return msg.pP[6] ? AT_ONCE : ON_ITS_WAY;
    case MOVE_MOTOR: return msg.pP[11] & RELATIVE ? 0 : ON_ITS_WAY;
    default: return 0;
    }
}

// Once, but a stop of the carriage until it is answered.
static u64 get_Silent(const T_CmdEntry& cmd, const T_MsgRecord& msg) {
    return is_CarStop(msg) ? cmd.Slaves_Waited.load() : cmd.Slaves_Waited & ~cmd.Told_Twice;
}

static bool is_Overtaken(const T_CmdStruct& pass, const T_CmdEntry& cmd, const T_MsgRecord& msg) {
    if (msg.MT == MT_GENERIC_MANAGE) return false;
    if (msg.Word(4) == POS_NOW) return Component[msg.Word(2)].Last != &cmd;
    bool later = false;
    for_Later(pass, cmd, [&](const T_CmdEntry&) { later = true; });
    return later;
}

static void look_For_Answer(i32 s, T_CmdEntry& cmd, bool stops_Only) {
    const T_MsgRecord* msg = msg_of(cmd.Msg_Cmd);
    if (!msg || cmd.isSent != 1 || cmd.CutOff || (stops_Only && !is_CarStop(*msg))) return;
    const u64 silent = get_Silent(cmd, *msg);
    if (!silent || !get_Patience(*msg) || ++cmd.Late * ROUND <= get_Patience(*msg)) return;
    cmd.Late = 0;
    if (!is_Overtaken(CmdStruct[s], cmd, *msg)) {
        expect_Late(*msg);
        T_MsgRecord again = *msg;
        again.Slaves = silent;
        cmd.Told_Twice |= silent;
        send_Msg(&again);
    } else if ((!cmd.pFn_AnsOK || msg->Word(4) != POS_NOW || is_CarStop(*msg)) && !cmd.pCmd_AnsOK &&
               !cmd.BeforeAccel) { // it doesn't hold any more
        expect_Late(*msg);
        for (u64 boards = cmd.Slaves_Waited; boards; boards &= boards - 1)
            count_Answer(s, cmd, {boards & ~(boards - 1), msg->MT, msg->Function, 0, msg->Word(0)});
    }
}

void repeat_Unanswered() {
    static Atomic<i64> next;
    if (clock_ms() < next) return;
    ExchangeLock lock_Exchange;
    CmdLock lock;
    next = clock_ms() + ROUND;
    const i32 current = CmdManage.READ_CurrentIndex, build = CmdManage.READ_BuildIndex;
    if (current < 0 || build < 0) return;
    const bool stops_Only = is_Exchange() || !(is_Machine_Running() || Service_Moving);
    for (i32 s = current;; s = build) {
        T_CmdStruct& pass = CmdStruct[s];
        for (i32 i = 0; pass.NbAns_Waited > 0 && i < pass.NbCmd_Used; i++)
            look_For_Answer(s, pass.CmdTable[i], stops_Only);
        if (s == build) break;
    }
}

// For repeat_Refused.
static void keep_Refused(T_CmdStruct& buffer, T_CmdEntry& cmd) {
    const T_MsgRecord* command = msg_of(cmd.Msg_Cmd);
    if (!command || is_Provided(cmd)) return;
    if (command->MT != MT_ERRORS && !stays_AsTold(*command)) return;
    CmdLock lock;
    for (i32 i = 0; i < buffer.NbCmd_Used; i++) {
        T_CmdEntry& before = buffer.CmdTable[i];
        if (before.isSent == SENT_IN_VAIN && is_SamePart(before, cmd)) before.isSent = 1;
    }
    cmd.isSent = SENT_IN_VAIN;
}

void repeat_Refused(bool watches_Only) {
    CmdLock lock;
    const i32 current = CmdManage.READ_CurrentIndex;
    if (current < 0) return;
    T_CmdStruct& pass = CmdStruct[current];
    for (i32 i = 0; i < pass.NbCmd_Used; i++) {
        T_CmdEntry& cmd = pass.CmdTable[i];
        if (cmd.isSent != SENT_IN_VAIN || (watches_Only && msg_of(cmd.Msg_Cmd)->MT != MT_ERRORS)) continue;
        bool obeyed = false;
        for_Later(pass, cmd, [&](const T_CmdEntry& later) { obeyed |= later.Slaves_Sent != 0; });
        cmd.isSent = 1;
        if (obeyed) continue;
        T_CmdEntry* next = std::exchange(cmd.pCmd_Next, nullptr); // has gone out with it
        send_pCmd(current, &cmd);
        cmd.pCmd_Next = next;
        send_Later(pass, cmd);
    }
}

// A command failed that nobody has made provision for: everything stops and says so.
static void react_Error(const T_CmdEntry& cmd) {
    const T_MsgRecord* command = msg_of(cmd.Msg_Cmd);
    if (McState.CarMvt == CAR_MVT_STOP || (command && is_CarStop(*command)))
        McState.CarMvt = CAR_MVT_MOVING; // it may run on, and is told again
    stop_Now(HARD, 3);
    set_Buzzer_On();
    manage_Disp_Alarm_Ins_Msg(command);
}

// A frame that the bus delivers twice may find the follow-up done and its entries taken back.
static bool is_There(const T_CmdEntry* pCmd) {
    while (pCmd && msg_of(pCmd->Msg_Cmd)) pCmd = pCmd->pCmd_Next;
    return !pCmd;
}

static void run_Outcome(i32 StructIndex, T_CmdEntry& cmd, bool Error) {
    T_CmdEntry* pChain = Error ? cmd.pCmd_AnsErr : cmd.pCmd_AnsOK;
    const T_CmdHandler pFn = Error ? cmd.pFn_AnsErr : cmd.pFn_AnsOK;
    if (pChain) {
        CmdLock lock;
        if (is_There(pChain)) send_pCmd(StructIndex, pChain);
        free_MsgIndex_Dynamic_READ(StructIndex);
    }
    if (pFn) pFn(&cmd);
    if (Error && !pChain && !pFn) react_Error(cmd);
    answered_BeforeAccel(cmd, Error);
}

static void take_Answer(i32 StructIndex, T_CmdEntry& cmd, const T_Received& rx) {
    const bool Error = rx.Function & ANS_ERROR;
    pCmd_Matched = &cmd;
    count_Answer(StructIndex, cmd, rx);
    if (Error)
        keep_Refused(CmdStruct[StructIndex], cmd);
    else
        cmd.Told_Twice &= ~rx.Slaves;
    run_Outcome(StructIndex, cmd, Error);
    pCmd_Matched = nullptr;
}

void match_Report(const T_MsgRecord& report) {
    if (is_Exchange()) return;
    for (const i32 s : {+CmdManage.READ_CurrentIndex, +CmdManage.READ_BuildIndex}) {
        const u16 index = report.Word(0) & 0x7FFF;
        if (s < 0 || CmdStruct[s].DirIndexMask != (report.pP[0] & 0x80) || index >= NB_CMD) continue;
        T_CmdEntry& cmd = CmdStruct[s].CmdTable[index];
        const T_MsgRecord* watch = msg_of(cmd.Msg_Cmd);
        if (watch && watch->MT == MT_ERRORS && watch->NbP >= 4 && watch->Word(2) == report.Word(2) &&
            cmd.Slaves_Waited & report.Slaves)
            return take_Answer(s, cmd, {report.Slaves, MT_ERRORS, ANSWER, 0, index});
    }
}

// ---- Cut off

enum : u8 { NOT_CUT_OFF, PERHAPS_CUT_OFF, CUT_OFF }; // T_CmdEntry::CutOff
static Atomic<i32> Nb_CutOff, Judgement = -1;        // commands, of the pass under way; pending action

bool is_CutOff() { return Nb_CutOff > 0; }

// A relative move would lead too far, but for the rollers, which turn against a stop.
static bool can_Go_Again(const T_MsgRecord& msg) {
    const bool homes = msg.FunctionNb() == 9, moves = msg.FunctionNb() == MOVE_MOTOR,
               relative = moves && msg.pP[11] & 1;
    return msg.MT == MT_GENERIC_OUT && (homes || moves) && msg.Function & ANSWER_WANTED &&
           msg.Word(4) == POS_NOW && (!relative || msg.Word(2) == TKDW_UP_MOT);
}

template <class Use> static void for_CutOff(Use use) {
    if (!is_CutOff() || CmdManage.READ_CurrentIndex < 0) return;
    T_CmdStruct& pass = running_Pass();
    for (i32 i = 0; i < pass.NbCmd_Used; i++)
        if (pass.CmdTable[i].CutOff) use(pass.CmdTable[i]);
}

static void end_CutOff(T_CmdEntry& cmd) {
    cmd.CutOff = NOT_CUT_OFF;
    --Nb_CutOff;
}

void confirm_CutOff() {
    for_CutOff([](T_CmdEntry& cmd) { cmd.CutOff = CUT_OFF; });
}

// By now the safety chain has reported. With the power still there they are ordinary failures.
static i32 judge_CutOff(u32) {
    ExchangeLock lock;
    const bool power = ErrState.Power_On;
    for_CutOff([=](T_CmdEntry& cmd) {
        if (cmd.CutOff == CUT_OFF) return;
        cmd.CutOff = CUT_OFF;
        if (!power) return;
        end_CutOff(cmd);
        const T_MsgRecord& answer = *msg_of(cmd.Msg_Ans);
        take_Answer(CmdManage.READ_CurrentIndex, cmd,
                    {answer.Slaves, answer.MT, answer.Function, 0, answer.Word(0)});
    });
    return 0;
}

static bool may_Be_CutOff(i32 StructIndex, T_CmdEntry& cmd) {
    if (!is_Machine_Running() || is_Exchange() || StructIndex != CmdManage.READ_CurrentIndex ||
        !can_Go_Again(*msg_of(cmd.Msg_Cmd)))
        return false;
    if (!cmd.CutOff) ++Nb_CutOff;
    cmd.CutOff = ErrState.Power_On ? PERHAPS_CUT_OFF : CUT_OFF;
    if (ErrState.Power_On) delay_or_Run(Judgement, 100, judge_CutOff);
    return true;
}

void resume_CutOff() {
    CmdLock lock;
    for_CutOff([](T_CmdEntry& cmd) {
        end_CutOff(cmd);
        send_Msg(msg_of(cmd.Msg_Cmd)); // it is still counted as not answered
    });
}

bool forget_CutOff() {
    CmdLock lock;
    const bool any = is_CutOff();
    for_CutOff([](T_CmdEntry& cmd) {
        end_CutOff(cmd);
        cmd.Slaves_Waited = 0;
    });
    Nb_CutOff = 0;
    return any;
}

// ----

i32 match_Answer(T_MsgRef MsgLocation, const MSG_CAN* pMsgCan) {
    const T_MsgRecord* pMsg = msg_of(MsgLocation);
    if (pMsg->NbP < 2) { // too short to name its command
        free_MsgIndex_READ(&MsgLocation);
        return 0;
    }
    const T_Received rx{pMsg->Slaves, pMsg->MT, pMsg->Function, static_cast<u8>(pMsg->pP[0] & 0x80),
                        static_cast<u16>((pMsg->pP[0] & 0x7F) << 8 | pMsg->pP[1])};

    ExchangeLock lock_Exchange; // until the handler has run: nobody takes the buffer away
    const i32 StructIndex = choose_Buffer(rx, pMsgCan);
    if (StructIndex < 0) {
        free_MsgIndex_READ(&MsgLocation);
        return 1;
    }
    T_CmdStruct& buffer = CmdStruct[StructIndex];
    T_CmdEntry* pCmd_RX = rx.Index < NB_CMD ? &buffer.CmdTable[rx.Index] : nullptr;
    bool Fits;
    {
        CmdLock lock;
        const T_MsgRecord* pCommand = pCmd_RX ? msg_of(pCmd_RX->Msg_Cmd) : nullptr;
        if (rx.MT == MT_GENERIC_EVENT &&
            (rx.Index >= buffer.NbCmd_Used || (pCommand && pCommand->MT != MT_GENERIC_EVENT))) {
            // An event of an earlier pass: the entry is free, still with that pass's handlers, or has become
            // another command.
            LOG_ERROR("Evenement sans commande : Slave=%08llX", static_cast<unsigned long long>(rx.Slaves));
            log_Received(rx);
            free_MsgIndex_READ(&MsgLocation);
            return 0;
        }
        Fits = rx.MT == MT_GENERIC_EVENT ||
               (pCommand && pCommand->MT == rx.MT && pCommand->FunctionNb() == pMsg->FunctionNb());
        if (Fits && is_Repeated(*pCmd_RX, rx)) {
            log_NotAwaited("Message non attendu 3", *pCmd_RX, rx);
            Error_Disp_Bytes("P :", pMsg->pP, pMsg->NbP);
            free_MsgIndex_READ(&MsgLocation);
            return 0;
        }
        if (Fits) {
            free_MsgIndex_READ(&pCmd_RX->Msg_Ans);
            pCmd_RX->Msg_Ans = MsgLocation;
            pCmd_Matched = pCmd_RX;
        }
    }
    if (!Fits) {
        report_IndexError(rx, pMsgCan, pCmd_RX ? msg_of(pCmd_RX->Msg_Cmd) : nullptr);
        free_MsgIndex_READ(&MsgLocation);
        return 0;
    }
    if (tell_Again(buffer, *pCmd_RX, rx)) {
        pCmd_Matched = nullptr;
        return 0;
    }
    if (rx.Function & ANS_ERROR && may_Be_CutOff(StructIndex, *pCmd_RX)) {
        pCmd_Matched = nullptr;
        return 0;
    }
    take_Answer(StructIndex, *pCmd_RX, rx);
    if (is_Exchange()) end_Exchange_AfterOthers();
    return 0;
}
