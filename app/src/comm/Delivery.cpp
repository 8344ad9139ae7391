#include "comm/Delivery.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CanFraming.h"
#include "comm/CanLink.h"
#include "comm/CmdBuffers.h"
#include "comm/CmdLock.h"
#include "comm/CmdNow.h"
#include "comm/DelayedActions.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "comm/PassCommands.h"
#include "comm/StaticExchange.h"
#include "config/GuideMotors.h"
#include "config/Vocabulary.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <iterator>
#include <utility>

// ---- Which commands are repeated

constexpr u8 ANY = 0xFF, REPORT_POSITION = 6, HOME_MOTOR = 9, HOME_AND_MOVE = 13, FOLLOW_CARRIAGE = 19,
             GUIDE_STATE = 20, COUNT_AT_NEEDLE = 0, SHOCK_ZONE = 5, RESET_LENGTH = 6;
// Milliseconds. QUICK: some exchanges wait only 100 ms, and a yarn guide that misses its stop soon reaches the end of
// its rail. HOMING: a motor that looks for its sensor may seem to stand.
constexpr i32 NEVER = 0, QUICK = 50, NORMAL = 300, TRAVEL = 4000, HOMING = 10000;

// Conditions of the table below.
// Service movements and exchanges end with an error when an input isn't watched. A run that stands in the middle of a row
// goes on waiting: a take-down button that was released would count as held, and MAN would start nothing any more.
static bool is_InRun(const T_MsgRecord&) { return is_Machine_Running() && !is_Exchange(); }
// In service movements, too: without the report of its release the carriage would go on.
static bool is_Man(const T_MsgRecord& watch) { return watch.NbP >= 4 && watch.Word(2) == MAN_BUTTON; }
static bool is_Inverted(const T_MsgRecord& out) { return out.pP[6] == 2; }
static bool is_Air(const T_MsgRecord& out) {
    constexpr u16 AIR[] = {INTARSIA_BLOW, YARN_VAC_R, YARN_VAC_L, CLEAN, COMB_BLOW};
    return std::find(std::begin(AIR), std::end(AIR), out.Word(2)) != std::end(AIR);
}
// When the supply has returned, nothing else switches the power of the motors on again.
static bool is_Power(const T_MsgRecord& out) { return out.Word(2) == POWER_VAL; }
static bool is_Carriage(const T_MsgRecord& motor) { return motor.Word(2) == CAR_MOT; }
// A slow carriage stands within 50 ms. Without the command it would soon run from its sensor into the buffer behind.
static bool brakes_Long(const T_MsgRecord& stop) {
    return is_Carriage(stop) && Car_Speed.Current > Car_Speed.Vel_Man;
}
static bool is_Zero(const T_MsgRecord& speed) { return speed.Word(7) == 0; }
static bool is_Saved(const T_MsgRecord& state) { return state.pP[6] != 0; } // 0: the guide is moved back
static bool is_Absolute(const T_MsgRecord& move) { return !(move.pP[11] & 1); }
static bool may_Feed(const T_MsgRecord&) { return !is_Exchange(); } // the yarn may have run since
static bool turns_Rollers(const T_MsgRecord& move) { return move.Word(2) == TKDW_UP_MOT; } // up to their stop

enum : u8 {
    REPEAT_ALWAYS = 1,   // until it is answered; the others are repeated once
    STARTS_MOTION = 2,   // not repeated in a run that is stopped, nor in an exchange after the power went
    WAITS_FOR_POWER = 4, // cut off by the emergency stop, it is sent again when the operator presses MAN
    ENDS_MOTION = 8,     // the answer comes when the motor has arrived: repeated only while the motor stands
    USEFUL_LATE = 16     // one for a carriage position is repeated at the end of the pass
};

// Wait: how long an answer may take before the command is repeated. The first row that fits holds. Commands without a
// row are repeated only when they are refused.
static constexpr struct T_Rule {
    u8 MT, Function;
    i32 Wait;
    u8 Flags = 0;
    bool (*Fits)(const T_MsgRecord&) = nullptr;
} Rules[] = {
    {MT_ERRORS, ANY, NORMAL, REPEAT_ALWAYS | USEFUL_LATE, is_InRun},
    {MT_ERRORS, ANY, NORMAL, REPEAT_ALWAYS | USEFUL_LATE, is_Man},
    {MT_ERRORS, ANY, NORMAL, USEFUL_LATE},
    {MT_GENERIC_IN, ANY, QUICK},
    {MT_GENERIC_EVENT, REPORT_POSITION, QUICK, REPEAT_ALWAYS | USEFUL_LATE},
    {MT_GENERIC_OUT, SET_OUT, NEVER, 0, is_Inverted},
    {MT_GENERIC_OUT, SET_OUT, NORMAL, USEFUL_LATE, is_Air},
    {MT_GENERIC_OUT, SET_OUT, NORMAL, REPEAT_ALWAYS, is_Power},
    {MT_GENERIC_OUT, STOP_MOTOR, NORMAL, REPEAT_ALWAYS, brakes_Long},
    {MT_GENERIC_OUT, STOP_MOTOR, QUICK, REPEAT_ALWAYS},
    {MT_GENERIC_OUT, SET_SPEED, QUICK, 0, is_Zero},
    {MT_GENERIC_OUT, SET_SPEED, QUICK, STARTS_MOTION},
    {MT_GENERIC_OUT, GUIDE_STATE, NORMAL, 0, is_Saved},
    {MT_GENERIC_OUT, GUIDE_STATE, TRAVEL, ENDS_MOTION},
    {MT_GENERIC_OUT, MOVE_MOTOR, TRAVEL, STARTS_MOTION | ENDS_MOTION | WAITS_FOR_POWER, is_Absolute},
    {MT_GENERIC_OUT, MOVE_MOTOR, NEVER, WAITS_FOR_POWER, turns_Rollers},
    {MT_GENERIC_OUT, MOVE_MOTOR, NEVER},
    {MT_GENERIC_OUT, HOME_MOTOR, QUICK, STARTS_MOTION,
     is_Carriage}, // already running, it would miss its sensor
    {MT_GENERIC_OUT, HOME_MOTOR, HOMING, STARTS_MOTION | ENDS_MOTION | WAITS_FOR_POWER},
    {MT_GENERIC_OUT, HOME_AND_MOVE, HOMING, STARTS_MOTION | ENDS_MOTION},
    {MT_GENERIC_OUT, PHASE_MOTOR, HOMING, STARTS_MOTION | ENDS_MOTION},
    {MT_GENERIC_OUT, FOLLOW_CARRIAGE, NEVER},
    {MT_GENERIC_OUT, GET_POSITION, NORMAL, REPEAT_ALWAYS}, // a late move is sent again only after it
    {MT_GENERIC_OUT, ANY, NORMAL},
    {MT_GENERIC_MANAGE, ANY, QUICK},
    {MT_CARRIAGE, COUNT_AT_NEEDLE, NORMAL}, // asked long before the carriage gets there
    {MT_CARRIAGE, SHOCK_ZONE, NORMAL},
    {MT_YARN_FEEDER, RESET_LENGTH, NEVER, 0, may_Feed},
    {MT_YARN_FEEDER, ANY, TRAVEL, USEFUL_LATE},
    {MT_CONF, ANY, NORMAL},
};

// The carriage has passed every place that the commands of the running pass name.
static bool is_Pass_Over() {
    const T_Reversal step = McState.Reversal;
    return step == WaitNextBuffer || (step == WaitExtend && McState.CarMvt == CAR_MVT_STOP) ||
           (step == NoReversal && At_LastStop && is_Car_Moving());
}

// The row of the table that fits the command.
static T_Rule find_Rule(const T_MsgRecord& msg) {
    for (const T_Rule& rule : Rules)
        if (rule.MT == msg.MT && (rule.Function == ANY || rule.Function == msg.FunctionNb()) &&
            (!rule.Fits || rule.Fits(msg)))
            return rule;
    return {};
}

// The rule that holds now for a command without an answer. One for a carriage position isn't repeated during the pass,
// because the position may have been passed.
static T_Rule rule_Now(const T_MsgRecord& msg) {
    const bool at_Once = is_Exchange() || msg.MT == MT_CONF || msg.NbP < 6 || msg.Word(4) == POS_NOW;
    if (!at_Once && !is_Pass_Over()) return {};
    const T_Rule rule = find_Rule(msg);
    return at_Once || rule.Flags & USEFUL_LATE ? rule : T_Rule{};
}

// ---- Other commands to the same component

constexpr u8 FEEDER_TENSION = 3, FEEDER_MODE = 4;

// The command sets a cam, sinker, stitch motor, load-up foot or yarn feeder, which must stay like that during the pass.
static bool is_Setting(const T_MsgRecord& msg) {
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

static bool is_SamePart(const T_CmdEntry& a, const T_CmdEntry& b) {
    const T_MsgRecord *one = msg_of(a.Msg_Cmd), *other = msg_of(b.Msg_Cmd);
    if (!one || !other || one->MT != other->MT || one->Word(2) != other->Word(2)) return false;
    if (one->NbP < 4 || other->NbP < 4) return false; // they name no component
    if (one->MT != MT_YARN_FEEDER) return true; // a feeder's mode and each of its tensions count separately
    return one->FunctionNb() == other->FunctionNb() &&
           (one->FunctionNb() != FEEDER_TENSION || one->pP[8] == other->pP[8]);
}

template <class Use> static void for_All(i32 buffer, Use use) {
    if (buffer < 0) return;
    T_CmdStruct& pass = CmdStruct[buffer];
    for (i32 i = 0; i < pass.NbCmd_Used; i++) use(pass.CmdTable[i]);
}

// Calls use(later) for each newer command to the same component that was sent and owes no answer.
template <class Use> static void for_Later(i32 buffer, const T_CmdEntry& cmd, Use use) {
    for_All(buffer, [&](const T_CmdEntry& later) {
        if (&later > &cmd && later.isSent == 1 && !later.Slaves_Waited && is_SamePart(later, cmd)) use(later);
    });
}
// Repeats the newer commands, too, so that the component ends with their value and not with that of `cmd`.
static void send_Later(i32 buffer, const T_CmdEntry& cmd) {
    for_Later(buffer, cmd, [](const T_CmdEntry& later) { send_Msg(msg_of(later.Msg_Cmd)); });
}

// ---- Refused

static bool send_Again(T_CmdEntry& cmd, u64 boards) {
    T_MsgRecord again = *msg_of(cmd.Msg_Cmd);
    again.Slaves = boards;
    cmd.Sent_Twice |= boards;
    return send_Msg(&again) == 0;
}

// The sender accepts a refusal (one handler for both outcomes), or it is an exchange, which returns the error.
static bool sender_Handles_Error(const T_CmdEntry& cmd) {
    return cmd.pFn_AnsErr && (is_Exchange() || cmd.pFn_AnsErr == cmd.pFn_AnsOK);
}

// False when the refusal counts as a failure: a motor has failed, the command was repeated before, or a newer order
// holds (a stop after a speed). Nor is the end of a watch repeated whose refusal the sender accepts: until the second
// answer the input could report the next movement.
static bool repeat_AtOnce(i32 buffer, T_CmdEntry& cmd, const T_MsgRecord& answer) {
    const T_MsgRecord& command = *msg_of(cmd.Msg_Cmd);
    if (answer.NbP < 3 || answer.pP[2] >= MOTOR_FAILS || cmd.Sent_Twice & answer.Slaves ||
        (command.MT == MT_ERRORS && !is_Exchange() && sender_Handles_Error(cmd)))
        return false;
    CmdLock lock;
    if (const i32 order = get_Order(command); order >= 0 && order != Component[command.Word(2)].Last_Order)
        return false;
    if (!send_Again(cmd, answer.Slaves)) return false;
    // The carriage may have passed the place of the next stitch size of this row meanwhile.
    if (is_Setting(command) && command.Word(4) != POS_NOW) send_Later(buffer, cmd);
    return true;
}

// Marks a command that was refused twice, for repeat_Refused. Only the last one of each component stays marked.
static void keep_Refused(i32 buffer, T_CmdEntry& cmd) {
    const T_MsgRecord* command = msg_of(cmd.Msg_Cmd);
    if (!command || sender_Handles_Error(cmd) || (command->MT != MT_ERRORS && !is_Setting(*command))) return;
    CmdLock lock;
    for_All(buffer, [&](T_CmdEntry& before) {
        if (before.isSent == SENT_IN_VAIN && is_SamePart(before, cmd)) before.isSent = 1;
    });
    cmd.isSent = SENT_IN_VAIN;
}

void repeat_Refused(bool watches_Only) {
    CmdLock lock;
    const i32 s = CmdManage.READ_CurrentIndex;
    for_All(s, [=](T_CmdEntry& cmd) {
        if (cmd.isSent != SENT_IN_VAIN || (watches_Only && msg_of(cmd.Msg_Cmd)->MT != MT_ERRORS)) return;
        bool obeyed = false;
        for_Later(s, cmd, [&](const T_CmdEntry& later) { obeyed |= later.Slaves_Sent != 0; });
        cmd.isSent = 1;
        if (obeyed) return;
        T_CmdEntry* next = std::exchange(cmd.pCmd_Next, nullptr); // the rest of its row was sent already
        send_pCmd(s, &cmd);
        cmd.pCmd_Next = next;
        send_Later(s, cmd);
    });
}

// ---- Done or failed

static void log_NotAwaited(i32 Nb, const T_CmdEntry& cmd, u64 boards, const T_MsgRecord* rx) {
    LOG_ERROR("Message non attendu %i: Slave=%08llX  Slave_RX=%08llX\n", Nb,
              static_cast<unsigned long long>(boards), static_cast<unsigned long long>(cmd.Slaves_Waited));
    if (rx)
        LOG_ERROR("    MT=%i  Fn=%02X   Index (sans Dir)=%04X", rx->MT, rx->Function, rx->Word(0) & 0x7FFF);
}

static i32 take_Place(T_CmdEntry* question);

static void count_Answer(i32 buffer, T_CmdEntry& cmd, u64 boards) {
    if (!(cmd.Slaves_Waited & boards)) return;
    cmd.Slaves_Waited.fetch_xor(boards);
    if (cmd.pFn_AnsOK != take_Place) ++Nb_Answers;
    if (const T_MsgRecord* msg = msg_of(cmd.Msg_Cmd); msg && rule_Now(*msg).Flags & ENDS_MOTION) ++Nb_Moves;
    std::lock_guard lock(mutex_NbAns_Waited);
    Atomic<i16>& NbAns = CmdStruct[buffer].NbAns_Waited;
    if (NbAns > 0) {
        --NbAns;
        return;
    }
    log_NotAwaited(4, cmd, boards, msg_of(cmd.Msg_Ans));
    LOG_ERROR("    StructIndex = %i     NbAns_Waited = %i\n", buffer, +NbAns);
}

// Whether the entries of a chain still hold their commands. When the bus delivers an answer twice, the chain behind it
// may have been sent, answered and taken back.
static bool is_There(const T_CmdEntry* pCmd) {
    while (pCmd && msg_of(pCmd->Msg_Cmd)) pCmd = pCmd->pCmd_Next;
    return !pCmd;
}

void take_Outcome(i32 buffer, T_CmdEntry& cmd, u64 boards, bool failed) {
    pCmd_Matched = &cmd;
    count_Answer(buffer, cmd, boards);
    if (failed)
        keep_Refused(buffer, cmd);
    else
        cmd.Sent_Twice &= ~boards;
    T_CmdEntry* pChain = failed ? cmd.pCmd_AnsErr : cmd.pCmd_AnsOK;
    const T_CmdHandler pFn = failed ? cmd.pFn_AnsErr : cmd.pFn_AnsOK;
    if (pChain) {
        CmdLock lock;
        if (is_There(pChain)) send_pCmd(buffer, pChain);
        free_MsgIndex_Dynamic_READ(buffer);
    }
    if (pFn) pFn(&cmd);
    if (failed && !pChain && !pFn) react_Error(cmd);
    answered_BeforeAccel(cmd, failed);
    pCmd_Matched = nullptr;
}

// ---- No answer

constexpr i32 ROUND = 25; // ms between two checks

// Answers that may still come when the entry of their command holds another one: to commands that were repeated or are
// no longer waited for, and the second copies of the last answers. The newest first; under the command lock.
struct T_Told {
    u64 Slaves;
    u16 Index; // with the direction
    u8 MT, FunctionNb;
};
static T_Told Late[16], Answered[16];

static void note(T_Told (&list)[16], const T_MsgRecord& msg) {
    std::copy_backward(list, std::end(list) - 1, std::end(list));
    list[0] = {msg.Slaves, msg.Word(0), msg.MT, msg.FunctionNb()};
}

bool is_Late(const T_MsgRecord& answer) {
    CmdLock lock;
    const auto fits = [&](const T_Told& told) {
        return told.Slaves & answer.Slaves && told.Index == answer.Word(0) && told.MT == answer.MT &&
               told.FunctionNb == answer.FunctionNb();
    };
    return std::any_of(Late, std::end(Late), fits) || std::any_of(Answered, std::end(Answered), fits);
}

void overtake_Guides() {
    CmdLock lock;
    for_All(CmdManage.READ_CurrentIndex, [](T_CmdEntry& cmd) {
        const T_MsgRecord* msg = msg_of(cmd.Msg_Cmd);
        if (msg && cmd.Slaves_Waited && rule_Now(*msg).Flags & ENDS_MOTION && motor_Guide(msg->Word(2)))
            cmd.Overtaken = true;
    });
}

static bool is_Overtaken(i32 buffer, const T_CmdEntry& cmd, const T_MsgRecord& msg) {
    if (cmd.Overtaken) return true;
    if (const T_Component* component = get_Commanded(msg)) return component->Last != &cmd;
    if (msg.MT != MT_ERRORS && msg.MT != MT_YARN_FEEDER) return false;
    bool later = false;
    for_Later(buffer, cmd, [&](const T_CmdEntry&) { later = true; });
    return later;
}

// Whether the command would set something in motion that has to stand. At the end of a pass, also of the last one, the
// devices finish their moves although the carriage has been stopped, but nothing begins to move while an alarm is shown.
static bool must_Stand(const T_Rule& rule) {
    if (!(rule.Flags & STARTS_MOTION)) return false;
    if (is_Exchange()) return ErrState.Power_Went != 0;
    const bool at_End = carriage_Turns() || is_Car_Parked();
    const bool finishes = rule.Flags & ENDS_MOTION && at_End && !ErrState.Displayed;
    return ErrState.Motors_Stand || (McState.CarMode == CAR_MODE_STOP && !finishes);
}

static void repeat(T_CmdEntry& cmd, u64 boards) {
    note(Late, *msg_of(cmd.Msg_Cmd));
    send_Again(cmd, boards);
}

// ---- Motors under way. Only its board knows how long a motor needs. Sent again on its way, a move would count as done
// too early. So when the answer is late, the board is asked where the motor is. The command is sent again only when the
// motor is still at the same place half a second later.

constexpr i32 ASK_AGAIN = 500; // ms
constexpr i32 LONGEST = 15000; // ms that a moving motor counts as progress; then it needs an alarm
constexpr i32 PLAY = 8;        // steps or counts by which a motor may swing while it holds its place

static i32 take_Place(T_CmdEntry* question) {
    CmdLock lock;
    const T_MsgRecord& answer = *msg_of(question->Msg_Ans);
    const u16 motor = msg_of(question->Msg_Cmd)->Word(2);
    T_CmdEntry* last = Component[motor].Last;
    const T_MsgRecord* command = last ? msg_of(last->Msg_Cmd) : nullptr;
    if (!command || command->Word(2) != motor || !last->Slaves_Waited || !last->Asked)
        return 0; // it has arrived meanwhile, or got a newer command
    T_CmdEntry& move = *last;
    move.Asked = false;
    if (answer.is_Error() || move.Overtaken) return 0;
    const T_Rule rule = rule_Now(*command);
    const i32 place = static_cast<i16>(answer.Word(2)), before = std::exchange(move.Place, place);
    if (std::abs(place - before) > PLAY) {
        if (++move.Nb_Places * ASK_AGAIN <= LONGEST) ++Nb_Moves;
        move.Late = (rule.Wait - ASK_AGAIN) / ROUND;
    } else if (const u64 silent = move.Slaves_Waited & ~move.Sent_Twice; silent && !must_Stand(rule)) {
        repeat(move, silent);
    }
    return 0;
}

static void ask_Place(T_CmdEntry& move) {
    const u16 motor = msg_of(move.Msg_Cmd)->Word(2);
    if (move.Asked) return;
    move.Asked = send_Now([=](i32 buffer, T_Chain& chain) {
        T_CmdEntry* question = chain.add(cmd_getMot_Position(buffer, boards_of(motor), motor, POS_NOW));
        question->pFn_AnsOK = question->pFn_AnsErr = take_Place;
    });
}

// ---- Looking for missing answers

static void look_For_Answer(i32 buffer, T_CmdEntry& cmd) {
    T_MsgRecord* msg = msg_of(cmd.Msg_Cmd);
    if (!msg || cmd.isSent != 1 || !cmd.Slaves_Waited) return;
    const T_Rule rule = rule_Now(*msg);
    const bool always = rule.Flags & REPEAT_ALWAYS, asks = rule.Flags & ENDS_MOTION;
    const u64 silent = cmd.Slaves_Waited & ~(always ? 0 : cmd.Sent_Twice);
    if (rule.Wait == NEVER || (!asks && (!silent || must_Stand(rule))) || ++cmd.Late * ROUND <= rule.Wait)
        return;
    // The first repetition can get lost, too: a stop that is urgent is sent a third time at the next check already. So a
    // slow carriage stands before it gets from its sensor to the buffer behind.
    cmd.Late = rule.Wait == QUICK && !cmd.Sent_Twice ? QUICK / ROUND : 0;
    // Air of a pass that is over is only switched off. Switched on, it would blow through the next pass.
    if (is_Output_ofPass(cmd) && msg->pP[6] != 0) {
        msg->pP[6] = 0;
        cmd.pFn_AnsOK = nullptr; // it would note that the air is on
    }
    if (!is_Overtaken(buffer, cmd, *msg)) {
        asks ? ask_Place(cmd) : repeat(cmd, silent);
    } else if ((!cmd.pFn_AnsOK || msg->Word(4) != POS_NOW || always) && !cmd.pCmd_AnsOK && !cmd.BeforeAccel) {
        note(Late, *msg); // a newer command holds: stop waiting for this one
        for (u64 boards = cmd.Slaves_Waited; boards; boards &= boards - 1)
            count_Answer(buffer, cmd, boards & ~(boards - 1));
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
    for (i32 s = current;; s = build) {
        for_All(s, [=](T_CmdEntry& cmd) {
            if (CmdStruct[s].NbAns_Waited > 0) look_For_Answer(s, cmd);
        });
        if (s == build) break;
    }
}

// ---- Outputs switched by hand

bool is_Output_ofPass(const T_CmdEntry& cmd) {
    const T_MsgRecord* msg = msg_of(cmd.Msg_Cmd);
    return msg && msg->MT == MT_GENERIC_OUT && msg->FunctionNb() == SET_OUT && msg->Word(4) != POS_NOW;
}

void restore_Output(u16 ID_St, u8 before) {
    if (!is_Switched_By_Hand(ID_St)) return;
    const i32 s = CmdManage.READ_CurrentIndex;
    if (before != NOT_KNOWN) send_pCmd(s, cmd_Out(s, ID_St, before));
    // In the order in which the carriage meets their places. One is counted from the reversal at most: it comes first.
    // Two guides may share the output in one row.
    using T_Place = std::pair<i32, const T_CmdEntry*>;
    for (T_Place last = {INT32_MIN, nullptr};;) {
        T_Place next = {INT32_MAX, nullptr};
        for_All(s, [&](const T_CmdEntry& cmd) {
            if (!cmd.isSent || !is_Output_ofPass(cmd)) return;
            const T_MsgRecord& msg = *msg_of(cmd.Msg_Cmd);
            if (msg.Word(2) != ID_St) return;
            const i32 at = static_cast<i16>(msg.Word(4));
            const T_Place place = {at >= POS_REVERSAL ? INT16_MIN : at * CmdStruct[s].Dir, &cmd};
            if (place > last && place < next) next = place;
        });
        if (!next.second) return;
        last = next;
        T_MsgRecord again = *msg_of(next.second->Msg_Cmd);
        again.Function &= ~ANSWER_WANTED; // the first answer counts
        send_Msg(&again);
    }
}

// ---- Cut off: commands of the running pass to motors without power

template <class Use> static void for_CutOff(Use use) {
    for_All(CmdManage.READ_CurrentIndex, [=](T_CmdEntry& cmd) {
        if (cmd.isSent >= CUT_OFF) use(cmd);
    });
}

void confirm_CutOff() {
    CmdLock lock;
    for_CutOff([](T_CmdEntry& cmd) { cmd.isSent = CUT_OFF; });
}

static void fail(T_CmdEntry& cmd) {
    cmd.isSent = 1;
    take_Outcome(CmdManage.READ_CurrentIndex, cmd, msg_of(cmd.Msg_Ans)->Slaves, true);
}
void fail_CutOff() {
    ExchangeLock lock;
    for_CutOff(fail);
}

// Delayed action: by now the safety chain would have reported a loss of power. Without one the motors have failed.
static i32 judge_CutOff(u32) {
    ExchangeLock lock;
    const bool power = ErrState.Power_On;
    for_CutOff([=](T_CmdEntry& cmd) {
        if (cmd.isSent == CUT_OFF) return;
        if (power)
            fail(cmd);
        else
            cmd.isSent = CUT_OFF;
    });
    return 0;
}

// Whether a command is sent again when the power is back, also one for a carriage position: the board does it there, or
// at once when the carriage is past it. Yarn guides and load-up that move while the carriage runs are left out:
// GuideStates.h and LoadUp.h bring them back.
static bool is_Resumed(const T_MsgRecord& command) {
    if (!(find_Rule(command).Flags & WAITS_FOR_POWER)) return false;
    const u16 motor = command.Word(2);
    const bool carriage_Waits = command.Function & ANSWER_WANTED && command.Word(4) == POS_NOW;
    return carriage_Waits ||
           !(motor_Guide(motor) || motor == LOAD_UP_MOT_CMD_0 || motor == LOAD_UP_MOT_CMD_1);
}

// Whether a failed command may have been cut off. The motor may report before the safety chain does: this is decided
// 100 ms later. Before the first pass of a run the safety chain is not watched, and the command of an exchange fails.
static bool waits_For_Power(i32 buffer, T_CmdEntry& cmd) {
    static T_DelaySlot judgement = -1;
    const T_MsgRecord& command = *msg_of(cmd.Msg_Cmd);
    if (!is_Machine_Running() || (is_Exchange() && Work.First_Run) || buffer != CmdManage.READ_CurrentIndex ||
        !(command.Function & ANSWER_WANTED) || !is_Resumed(command))
        return false;
    cmd.isSent = ErrState.Power_On ? MAYBE_CUT_OFF : CUT_OFF;
    if (ErrState.Power_On) delay_or_Run(judgement, 100, judge_CutOff);
    return true;
}

bool is_CutOff() {
    CmdLock lock;
    bool any = false;
    for_CutOff([&any](T_CmdEntry&) { any = true; });
    return any;
}

bool forget_CutOff() {
    CmdLock lock;
    const bool any = is_CutOff();
    for_CutOff([](T_CmdEntry& cmd) {
        cmd.isSent = 1;
        cmd.Slaves_Waited = 0;
    });
    return any;
}

// A move that asks for no answer, and may have been due while the power was off, for instance at a position that the
// carriage passed while it came to rest.
static bool may_Be_Lost(const T_CmdEntry& cmd) {
    const T_MsgRecord* msg = msg_of(cmd.Msg_Cmd);
    return msg && cmd.isSent && msg->Slaves && msg->MT == MT_GENERIC_OUT && msg->Function == MOVE_MOTOR &&
           is_Resumed(*msg);
}

void resume_Moves() {
    CmdLock lock;
    for_CutOff([](T_CmdEntry& cmd) {
        cmd.isSent = 1;
        send_Msg(msg_of(cmd.Msg_Cmd));
    });
    if (CmdManage.READ_CurrentIndex < 0) return;
    // The build buffer: during a reversal the boards may already have the direction of the next pass.
    for_All(CmdManage.READ_BuildIndex, [](const T_CmdEntry& cmd) {
        if (may_Be_Lost(cmd)) send_Msg(msg_of(cmd.Msg_Cmd));
    });
}

// ---- Answers

// Whether nobody waits for this answer. The board has answered before, because the bus may deliver a frame twice; or
// the command hasn't been sent yet, and a very late answer to an earlier pass has the same number. Events, and refusals
// of commands that ask for no answer, always count.
static bool is_Stray(const T_CmdEntry& cmd, const T_MsgRecord& rx) {
    const T_MsgRecord* command = msg_of(cmd.Msg_Cmd);
    const bool is_Answer = rx.Function & 0x80 && (!command || command->Function & ANSWER_WANTED);
    return is_Answer && !(cmd.Slaves_Waited & rx.Slaves);
}

void take_Answer(i32 buffer, T_CmdEntry& cmd, T_MsgRef answer) {
    const T_MsgRecord& rx = *msg_of(answer);
    {
        CmdLock lock;
        if (is_Stray(cmd, rx)) {
            log_NotAwaited(3, cmd, rx.Slaves, &rx);
            Error_Disp_Bytes("P :", rx.pP, rx.NbP);
            free_MsgIndex_READ(&answer);
            return;
        }
        note(Answered, rx);
        free_MsgIndex_READ(&cmd.Msg_Ans);
        cmd.Msg_Ans = answer;
    }
    if (rx.is_Error() && msg_of(cmd.Msg_Cmd) &&
        (repeat_AtOnce(buffer, cmd, rx) || waits_For_Power(buffer, cmd)))
        return; // the answer is still awaited
    take_Outcome(buffer, cmd, rx.Slaves, rx.is_Error());
}
