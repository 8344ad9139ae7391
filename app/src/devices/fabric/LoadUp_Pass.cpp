// Commands for the load-up in a pass. A device is mounted beside the carriage's reference point, so the commands for a
// place over the bed carry that place plus the device's distance. Calculations use place * way, `way` being the
// direction of the carriage (+1 to the left, -1 to the right): so they read the same for both directions.
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/MT_Generic_In.h"
#include "comm/PassCommands.h"
#include "config/Components.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "devices/fabric/LoadUp.h"
#include "hmi/HMI_Param.h"
#include "program/Image.h"
#include "program/MDP.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdio>
#include <utility>

i16 bound_Pos_LoadUp_Mot(i16 position, i16 offset) {
    return static_cast<i16>(
        std::min(std::max<i32>(position, LoadUp.Bound_Min - offset), LoadUp.Bound_Max - offset));
}

static void raise_Alarm(const T_CmdEntry* command, u8 fault) {
    stop_for_Fault();
    disp_Alarm_LoadUp_Mot(component_of(command), fault);
    manage_Disp_Alarm_Ins_Msg(msg_of(command->Msg_Cmd));
}

// ---- Motors that must move before the carriage goes on: a hand, a failure or a power cut has left them elsewhere

static constexpr i32 UNTOUCHED = 1 << 16, ANSWER_TIME = 3000; // ms
static struct {
    Atomic<i32> Place = UNTOUCHED; // where the motor must go
    Atomic<u8> Moved;              // by hand, since it was last sent back there
    T_DelaySlot Pending = -1;      // time limit of the answer that is awaited
} By_Hand[2];
static T_CmdHandler Go_On; // bus reader: what follows when all motors are back

static i32 motor_of(const T_CmdEntry* command) { return LoadUp_Motor(component_of(command)); }
static auto& by_Hand(const T_CmdEntry* command) { return By_Hand[motor_of(command)]; }

// The motor may stand in the way of a guide: restore_LoadUp will send it up.
static void raise_First(i32 motor) {
    By_Hand[motor].Place = bound_Pos_LoadUp_Mot(LoadUp.Up_NbSteps, LoadUp.Mot[motor].Offset);
}
void raise_LoadUp() {
    for (i32 k = 0; k < 2; k++)
        if (is_Usable(LoadUp.Mot[k])) raise_First(k);
}

static u8 fault_of(const T_CmdEntry* command) { return msg_of(command->Msg_Ans)->pP[2]; }
static i32 report_Fault(const T_CmdEntry* command) {
    raise_First(motor_of(command));
    raise_Alarm(command, fault_of(command));
    return 0;
}
i32 manage_Alarm_LoadUp_Mot(T_CmdEntry* command) {
    if (fault_of(command) != MOTOR_BUSY) return report_Fault(command);
    LOG_ERROR("LOAD_UP_MOT BUSY\n");
    return 0;
}

static i32 save_Place(T_CmdEntry* command) {
    const T_MsgRecord* answer = msg_of(command->Msg_Ans);
    auto& motor = by_Hand(command);
    cancel_Delay(motor.Pending);
    if (!answer->is_Error() && motor.Place != UNTOUCHED) motor.Place = static_cast<i16>(answer->Word(2));
    return 0;
}

static i32 note_Back(T_CmdEntry* command);
static i32 check_Foot(T_CmdEntry* command);

// A command of this section whose answer is missing, and its pass.
static T_CmdEntry* find_Unanswered(u32 motor, T_CmdStruct** in) {
    CmdLock lock;
    for (const i32 s : {+CmdManage.READ_CurrentIndex, +CmdManage.READ_BuildIndex}) {
        if (s < 0) continue;
        T_CmdStruct& pass = CmdStruct[s];
        for (i32 i = 0; i < pass.NbCmd_Used; i++) {
            T_CmdEntry& cmd = pass.CmdTable[i];
            const bool ours =
                cmd.pFn_AnsOK == save_Place || cmd.pFn_AnsOK == note_Back || cmd.pFn_AnsOK == check_Foot;
            if (!ours || !cmd.Slaves_Waited || motor_of(&cmd) != static_cast<i32>(motor)) continue;
            *in = &pass;
            return &cmd;
        }
    }
    return nullptr;
}
// The answers are lost: without this the pass would wait for them for ever.
static void give_Up(u32 motor, bool tell) {
    T_CmdStruct* pass;
    while (T_CmdEntry* command = find_Unanswered(motor, &pass)) {
        if (tell) raise_Alarm(command, 0);
        std::lock_guard lock(mutex_NbAns_Waited);
        pass->NbAns_Waited -= static_cast<i16>(get_NbSlavesFromMask(command->Slaves_Waited.exchange(0)));
    }
}
static i32 miss_Answer(u32 motor) {
    give_Up(motor, true);
    return 0;
}

void note_LoadUp_Place(const T_LoadUpMot& motor) {
    if (!is_Machine_Running() || !component_exists(motor.ID_Cmd)) return;
    auto& hand = By_Hand[&motor - LoadUp.Mot];
    hand.Moved = 1;
    if (hand.Place != UNTOUCHED) return;
    hand.Place = bound_Pos_LoadUp_Mot(LoadUp.Up_NbSteps, motor.Offset); // up, unless the board answers
    send_Now([&](i32 buffer, T_Chain& chain) {
        T_CmdEntry* read =
            chain.add(cmd_getMot_Position(buffer, boards_of(motor.ID_Cmd), motor.ID_Cmd, POS_NOW));
        read->pFn_AnsOK = read->pFn_AnsErr = save_Place;
    });
    start_Delay(hand.Pending, ANSWER_TIME, miss_Answer, static_cast<u32>(&hand - By_Hand), true);
}

static void end_Wait(const T_CmdEntry* command) {
    auto& motor = by_Hand(command);
    cancel_Delay(motor.Pending);
    give_Up(static_cast<u32>(&motor - By_Hand), false); // an earlier answer may be missing still
}
static bool is_On_Its_Way(i32 motor) {
    CmdLock lock;
    const T_CmdEntry* last = Component[LoadUp.Mot[motor].ID_Cmd].Last;
    return last && last->pFn_AnsOK == note_Back && last->Slaves_Waited;
}
static i32 note_Back(T_CmdEntry* command) {
    if (is_On_Its_Way(motor_of(command))) return 0; // sent again meanwhile: that answer counts
    end_Wait(command);
    if (auto& motor = by_Hand(command); !motor.Moved) motor.Place = UNTOUCHED;
    return Go_On(command);
}
static i32 fail_Back(T_CmdEntry* command) {
    end_Wait(command);
    return report_Fault(command); // also when it is busy: the carriage would stand without a reason
}

static void send_Back(i32 motor) {
    By_Hand[motor].Moved = 0;
    send_Now([motor](i32 buffer, T_Chain& chain) {
        T_CmdEntry* back =
            chain.add(cmd_Move(buffer, LoadUp.Mot[motor].ID_Cmd, static_cast<i16>(By_Hand[motor].Place),
                               LoadUp.Vel, LOAD_UP_MOT_RAMP));
        back->pFn_AnsOK = note_Back;
        back->pFn_AnsErr = fail_Back;
    });
}

// The operator may switch off a motor that fails, and lift its foot by hand. Only the home input knows that it is up.
static void ask_Home(i32 motor) {
    const u16 home = LoadUp.Mot[motor].ID_Init;
    if (!component_exists(home)) return send_Back(motor);
    send_Now([=](i32 buffer, T_Chain& chain) {
        T_CmdEntry* ask = chain.add(cmd_getIn(buffer, boards_of(home), home, POS_NOW));
        ask->pFn_AnsOK = ask->pFn_AnsErr = check_Foot;
    });
}
static i32 check_Foot(T_CmdEntry* command) {
    const T_MsgRecord* answer = msg_of(command->Msg_Ans);
    const i32 motor = motor_of(command);
    if (By_Hand[motor].Place == UNTOUCHED || is_On_Its_Way(motor)) return 0; // MAN was pressed twice
    if (answer->is_Error() || !(answer->pP[2] & 1)) return send_Back(motor), 0;
    By_Hand[motor].Moved = 0;
    return note_Back(command);
}

bool restore_LoadUp(T_CmdHandler go_On) {
    for (i32 k = 0; k < 2; k++) {
        if (By_Hand[k].Place == UNTOUCHED) continue;
        Go_On = go_On;
        if (!is_On_Its_Way(k)) LoadUp.Mot[k].Enable ? send_Back(k) : ask_Home(k);
        cancel_Delay(By_Hand[k].Pending);
        start_Delay(By_Hand[k].Pending, ANSWER_TIME, miss_Answer, static_cast<u32>(k), true);
        return true;
    }
    return false;
}

void forget_LoadUp_Places() {
    for (auto& motor : By_Hand) motor.Place = UNTOUCHED;
}

// ---- Commands

static void move_Motor(T_CmdEntry** tail, const T_LoadUpMot& motor, i32 pos, i32 target) {
    const i16 bounded = bound_Pos_LoadUp_Mot(static_cast<i16>(target), motor.Offset);
    append_Move(tail, motor.ID_Cmd, pos, bounded, LoadUp.Vel, LOAD_UP_MOT_RAMP, 0, manage_Alarm_LoadUp_Mot);
}

// An input reports a fault only while its device is down.
static void watch(T_CmdEntry** tail, u16 input, i32 pos, bool on) {
    if (!component_exists(input)) return;
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    const u16 at = static_cast<u16>(pos);
    append_Cmd(tail, on ? cmd_Watch(buffer, input, 1, 0, 0, at) : cmd_Unwatch(buffer, input, 0, at));
}
// An answer is asked for only where the carriage certainly passes: with it, a refused command is repeated.
static void switch_Output(T_CmdEntry** tail, u16 output, i32 pos, u8 state) {
    if (!component_exists(output)) return;
    const T_CmdStruct& pass = calc_Pass();
    const bool answers = pos == POS_REVERSAL || (pos >= pass.CarPos_R && pos <= pass.CarPos_L);
    append_Cmd(tail, cmd_Out(CmdManage.CALC_CurrentIndex, output, state, answers ? ANSWER_WANTED : u8{0},
                             static_cast<u16>(pos)));
}

// The load-up stays raised in the whole pass, and its inputs aren't watched. outputs: false = these stay as they are.
static void rest(T_CmdEntry** tail, bool outputs = true) {
    if (LoadUp.With_Motor) {
        for (const T_LoadUpMot& motor : LoadUp.Mot) {
            if (motor.With) watch(tail, motor.ID_Sec, POS_REVERSAL, false);
            if (is_Usable(motor)) move_Motor(tail, motor, POS_REVERSAL, LoadUp.Up_NbSteps);
        }
        return;
    }
    for (u16 input : {LOAD_UP_SEC_R, LOAD_UP_SEC_L}) watch(tail, input, POS_REVERSAL, false);
    if (!outputs) return;
    for (u16 output : {LOAD_UP_CMD_R, LOAD_UP_CMD_L}) switch_Output(tail, output, POS_REVERSAL, 0);
}

T_CmdEntry* disable_LoadUp() {
    if (!YG_All.Enable || !(LoadUp.With_Motor || LoadUp.Enable)) return nullptr;
    T_CmdEntry head, *tail = &head;
    rest(&tail);
    return head.pCmd_Next;
}

// ---- Between the guides

namespace {
struct T_Worker {
    const T_LoadUpMot* Mot; // null: an output
    u16 Input, Output;
    i16 Place; // distance to the carriage's reference point, counts
};
struct T_Zone {
    i32 From, To;
};
} // namespace

static bool find_Worker(i32 side, T_Worker* worker) {
    if (!LoadUp.With_Motor) {
        *worker = side == RIGHT ? T_Worker{nullptr, LOAD_UP_SEC_R, LOAD_UP_CMD_R, LoadUp.Pos_R_Cnt}
                                : T_Worker{nullptr, LOAD_UP_SEC_L, LOAD_UP_CMD_L, LoadUp.Pos_L_Cnt};
        return true;
    }
    for (const T_LoadUpMot& motor : LoadUp.Mot) {
        if (!is_Usable(motor) || is_Left(motor) == (side == RIGHT)) continue;
        *worker = {&motor, motor.ID_Sec, motor.ID_Cmd, motor.Pos_Cnt};
        return true;
    }
    return false;
}

// The device works from `from` to `to` (places over the bed).
static void work(T_CmdEntry** tail, const T_Worker& worker, i32 from, i32 to) {
    from += worker.Place;
    to += worker.Place;
    if (worker.Mot) {
        watch(tail, worker.Input, from, true);
        move_Motor(tail, *worker.Mot, from, LoadUp.Down_NbSteps);
        watch(tail, worker.Input, to, false);
        move_Motor(tail, *worker.Mot, to, LoadUp.Up_NbSteps);
        return;
    }
    if (LoadUp.Move) {
        switch_Output(tail, worker.Output, from, 1);
        switch_Output(tail, worker.Output, to, 0);
    }
    watch(tail, worker.Input, from, true);
    watch(tail, worker.Input, to, false);
}

// The device works between the guides. The one ahead of the systems meets the guides where they stand at the start of
// the pass, the one behind where the systems leave them; a motor between two systems may meet them at either place.
static void work_Side(T_CmdEntry** tail, i32 side) {
    const T_CmdStruct& pass = calc_Pass();
    const i32 way = pass.Dir;
    T_Worker worker;
    if (!find_Worker(side, &worker)) return;
    const i32 low = std::max<i32>(LoadUp.Range.First, pass.CarPos_R - worker.Place);
    const i32 high = std::min<i32>(LoadUp.Range.Last, pass.CarPos_L - worker.Place);
    const i32 from = std::max(way * (way > 0 ? low : high) + LoadUp.Disable_Cnt, way * end_Of(-way).Bed);
    const i32 to = std::min(way * (way > 0 ? high : low), way * end_Of(way).Bed);
    if (to <= from) return;

    T_Zone zones[5 * YG_MAX + 1]; // of the guides, and the end
    i32 nb = 0;
    const i32 before = std::max<i32>(YG_All.Selvedge_First, get_LoadUp_Foot()) * Cnt.Per_Needle;
    const i32 behind = std::max<i32>(LoadUp.Disable_Cnt, cnt_of_mm(LOAD_UP_FOOT));
    const auto avoid = [&](i32 guide) {
        const i32 first = way * guide - before, last = way * guide + behind;
        if (first < to && last > from) zones[nb++] = {std::max(first, from), std::min(last, to)};
    };
    const bool between = worker.Mot && worker.Mot->Type % System.Nb;
    for (i32 i = 1; i <= YG_All.Nb && LoadUp.Range.Set; i++) {
        if (side == way || between) avoid(YG[i].Pos_StartOfPass);
        if (side != way || between) avoid(YG[i].Pos_EndOfKnit);
        for (const auto& zone : pass.YGSync[i].Zone) // one system leaves it there for the next one
            if (between && zone.Valid) avoid(way > 0 ? zone.Pos_Last : zone.Pos_First);
    }
    // When the program gives a range and no guide stands in it, the device works however short it is.
    const i32 shortest = nb == 0 && LoadUp.Range.Set ? 1 : std::max<i32>(LoadUp.Min_Cnt, 1);
    std::sort(zones, zones + nb, [](const T_Zone& a, const T_Zone& b) { return a.From < b.From; });
    zones[nb++] = {to, to};
    i32 free = from;
    for (const T_Zone* zone = zones; zone < zones + nb; zone++) {
        if (zone->From - free >= shortest) work(tail, worker, way * free, way * zone->From);
        free = std::max(free, zone->To);
    }
}

// The motors go up when they pass the traps; `beyond`: that much earlier, counts.
static void raise_Motors(T_CmdEntry** tail, i32 beyond) {
    const T_End end = end_Of(calc_Pass().Dir);
    for (const T_LoadUpMot& motor : LoadUp.Mot)
        if (is_Usable(motor))
            move_Motor(tail, motor, end.at(end.Traps - beyond) + motor.Pos_Cnt, LoadUp.Up_NbSteps);
}

// Where the carriage leaves the bed the watches end; then the motors go up, or the outputs are switched.
static void finish(T_CmdEntry** tail) {
    const i32 way = calc_Pass().Dir, trap = YarnTrap.Offset_Next_Cnt;
    const T_End start = end_Of(-way), end = end_Of(way);
    if (LoadUp.With_Motor) {
        for (const T_LoadUpMot& motor : LoadUp.Mot)
            if (is_Usable(motor)) watch(tail, motor.ID_Sec, end.Bed + motor.Pos_Cnt, false);
        raise_Motors(tail, trap);
        return;
    }
    T_Worker worker;
    for (i32 side : {way, -way})
        if (find_Worker(side, &worker)) watch(tail, worker.Input, end.Bed + worker.Place, false);
    for (i32 side : {way, -way}) {
        if (!find_Worker(side, &worker)) continue;
        if (!LoadUp.Move) switch_Output(tail, worker.Output, start.at(start.Traps - trap) + worker.Place, 1);
        if (side != RIGHT) continue; // the left one stays on
        const i32 picks = end.Pick + (way == RIGHT ? Cnt.Per_Needle : 0);
        switch_Output(tail, worker.Output, end.at(LoadUp.Move ? picks : Cnt.Per_Needle) + worker.Place, 0);
    }
}

static bool is_Knitted(i32 kind) { return kind == STEP_LEFT || kind == STEP_RIGHT; }
static bool has_Bounds(const T_CmdStruct& pass) {
    return pass.CarPos_R != NO_POS_R && pass.CarPos_L != NO_POS_L;
}

static void avoid_Guides(i32 kind, T_CmdEntry** tail) {
    if (LoadUp.Recalc || LoadUp.Range.Last - LoadUp.Range.First <= LoadUp.Disable_Cnt ||
        !has_Bounds(calc_Pass())) {
        rest(tail);
        LoadUp.Recalc = 0;
        return;
    }
    const i32 way = calc_Pass().Dir;
    if (is_Knitted(kind))
        for (i32 side : {way, -way}) work_Side(tail, side);
    else
        rest(tail, false);
    finish(tail);
}

// ---- Motors driven by the program: a start value for the pass, and in the step a block for each motor that lists
// needles and the value from there on

static constexpr i32 MAX_ENTRIES = 199;

static void show_Value(const T_LoadUpMot& motor, u16 value) {
    if (motor.Type < 0 || motor.Type > 2) return;
    T_CmdSystem& system = calc_Pass().S[motor.Type];
    char name[20];
    build_ParamString_Name_Bis(value, name);
    std::snprintf(system.LoadUp_Name, sizeof system.LoadUp_Name, "%s", name);
    system.LoadUp_Value = static_cast<i16>(value);
}

static void follow_Block(T_CmdEntry** tail, const T_LoadUpMot& motor, T_ImageReader block, i32 nb,
                         const T_ModDefParam& start) {
    if (nb > MAX_ENTRIES) {
        LOG_ERROR("Load-up: %i entries in a step\n", nb);
        return;
    }
    const T_CmdStruct& pass = calc_Pass();
    const i32 way = pass.Dir;
    const i32 low = std::max<i32>(Cnt.Pos_First + motor.Pos_Cnt, pass.CarPos_R);
    const i32 high = std::min<i32>(Cnt.Pos_Last + motor.Pos_Cnt, pass.CarPos_L);
    const i32 from = way > 0 ? low : -high, to = way > 0 ? high : -low;
    if (to - from < 2) return;

    struct {
        i32 Place;
        u16 Value;
        bool Back; // to the start value
    } entry[MAX_ENTRIES];
    i32 first = 0, last = nb - 1; // the last one before the way begins, the first one behind its end
    for (i32 i = 0; i < nb; i++) {
        const i32 needle = static_cast<i16>(block.word()) + current_Sample().Bed_Offset + motor.Pos_Needle;
        const u16 value = block.word();
        entry[i] = {way * needle_Pos(needle), value, get_p_ParamValue(value) == &start};
        if (entry[i].Place <= from) first = i;
        if (entry[i].Place >= to) last = std::min(last, i);
    }
    if (first >= last) return;
    entry[first].Place = std::max(entry[first].Place, from + 1);
    if (entry[last].Place >= to) {
        entry[last].Place = to - 1;
        entry[last].Back = true;
    }
    if (entry[first + 1].Place - entry[first].Place < LoadUp.Min_Cnt) first++;
    if (entry[last].Place - entry[last - 1].Place < LoadUp.Min_Cnt) entry[--last].Back = true;
    if (first >= last) return;

    for (i32 i = first; i <= last; i++) {
        const i32 pos = way * entry[i].Place;
        watch(tail, motor.ID_Sec, pos, !entry[i].Back);
        if (!entry[i].Back) show_Value(motor, entry[i].Value);
        move_Motor(tail, motor, pos, entry[i].Back ? +start.Value : get_ParamValue(entry[i].Value));
    }
}

static void follow_Program(i32 kind, T_CmdEntry** tail, const T_ModDefParam& start) {
    const i32 way = calc_Pass().Dir;
    const T_End begin = end_Of(-way);
    for (const T_LoadUpMot& motor : LoadUp.Mot)
        if (is_Usable(motor)) move_Motor(tail, motor, begin.at(begin.Pick) + motor.Pos_Cnt, start.Value);

    T_Step step;
    if (is_Knitted(kind) && has_Bounds(calc_Pass()) &&
        read_Step(Work.Level[Work.CurrentLevel].Step_Pos, &step) == 1) {
        for (i32 i = 0; i < 10; i++) {
            if (step.Bour_Nb[i] == 0) continue;
            const i32 ahead = i == 9 ? System.Nb : i, place = way > 0 ? ahead : System.Nb - ahead;
            const auto motor =
                std::find_if(std::begin(LoadUp.Mot), std::end(LoadUp.Mot),
                             [=](const T_LoadUpMot& m) { return is_Usable(m) && m.Type == place; });
            if (motor != std::end(LoadUp.Mot))
                follow_Block(tail, *motor, {step.Bour_Pos[i], step.Next}, step.Bour_Nb[i], start);
        }
    }
    raise_Motors(tail, YarnTrap.Offset_Next_Cnt + YarnTrap.Offset_Next_Cnt / 2);
}

void calc_LoadUp(i32 kind, T_CmdEntry** tail) {
    static bool worked;
    const bool before = std::exchange(worked, LoadUp.Enable != 0);
    // Outputs keep their state from pass to pass: after the operator has switched the load-up off it is raised once.
    if (!LoadUp.Enable) {
        if (before && !Work.First_Run) rest(tail);
        return;
    }
    const T_ModDefParam* start = current_Sample().Param_Type9;
    if (LoadUp.With_Motor && start)
        follow_Program(kind, tail, *start);
    else
        avoid_Guides(kind, tail);
}
