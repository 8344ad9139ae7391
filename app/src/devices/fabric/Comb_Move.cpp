// Moves of the comb, followed by its inputs. A report consists of an input and its level; together with the direction
// and the place before (Comb.State) it gives the new place. What happens on arrival stands in the arrive_ functions.
// All of this runs on the bus reader, the time-outs too, so it needs no lock.
//
//        home input      marks of the position input                    over the bed: the comb settles, then gets
//   up   0 --------> 1 --------> 2 --------> 3 --------> 4 --------> 5  the balance torque, or goes down
//
//        full torque     waits Nb_Wait rows       hangs in the fabric
//   down 0 <-------- 1 <-------- 2 <-------- 3 <-------- 4 <-------- 5
//                          the rollers close
//
// Type 4 has an input for each mark, and is over the bed a second after the upper one.
#include "devices/fabric/Comb_Move.h"
#include "Log.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "records/Machine.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>

static constexpr struct {
    i32 Settle;             // ms that the comb stands over the bed before it goes on
    u8 Sinks;               // level of the position input when the comb has left the place over the bed
    u16 Late_Down, Late_Up; // alarms when it doesn't arrive in time
} TYPES[] = {{},
             {0, 1, APPL_COMB, APPL_COMB},
             {500, 1, APPL_COMB, APPL_COMB},
             {500, 1, APPL_COMB, APPL_COMB},
             {1500, 0, APPL_COMB_DOWN, APPL_COMB_UP}};

// The place after a report of the position input on the way up, [place before][level]. A level other than the expected
// one means that an edge was missed.
static constexpr u8 UP[5][2] = {{1, 2}, {3, 2}, {3, 4}, {5, 4}, {5, 5}};
static constexpr u8 UP_3[5][2] = {{2, 1}, {2, 3}, {4, 3}, {5, 5}, {5, 4}}; // type 3: a pulse is a place

static T_DelaySlot Comb_idxDelayedAction = -1; // what the comb does after it has settled
static T_DelaySlot Comb_idxTimeout = -1;
static bool Comb_DownAfterOut = false; // the rise under way is followed by the way down

static i32 manage_Comb_Pos_Up(u64, u16 id, u16 level, T_MsgRecord* msg);

// ---- Commands

T_CmdEntry* cmd_Comb_Torque(i32 buffer, i32 torque) {
    return cmd_setOut_Analog(buffer, boards_of(COMB_MOT_H1), 0, COMB_MOT_H1, POS_NOW,
                             static_cast<u16>(torque));
}
T_CmdEntry* cmd_Comb_Drive(i32 buffer, u8 up, i32 torque) {
    T_CmdEntry* drive = cmd_Out(buffer, COMB_DIR_H1, up, ANSWER_WANTED);
    after(drive, cmd_Comb_Torque(buffer, torque));
    return drive;
}

static T_CmdEntry* cmd_Rollers(i32 buffer, i32 way) {
    return cmd_Move(buffer, TKDW_UP_MOT, static_cast<i16>(way), 100, TKDW_UP_MOT_RAMP, 1);
}
T_CmdEntry* cmd_Rollers_Open(i32 buffer, T_CmdEntry* next) {
    T_CmdEntry* open = cmd_Rollers(buffer, -TkDw_Up.Open_Pos);
    after(after(open, cmd_setMot_EnableTorque(buffer, boards_of(TKDW_UP_MOT), ANSWER_WANTED, TKDW_UP_MOT,
                                              POS_NOW, 0)),
          next);
    return open;
}

// The last report of each input: index of the watch command, and level. The same report again, without a new watch, was
// delivered twice and is ignored.
constexpr i32 NO_REPORT = -1;
static Atomic<i32>& last_Report(u16 id) {
    static Atomic<i32> reports[] = {NO_REPORT, NO_REPORT, NO_REPORT};
    return reports[id - COMB_INIT_H1];
}
static bool is_Repeated(u16 id, u16 level, const T_MsgRecord* msg) {
    if (!msg) return false;
    const i32 report = msg->Word(0) << 1 | (level & 1);
    return last_Report(id).exchange(report) == report;
}

// The board also reports a level that the input has already: no edge gets lost, however fast the comb is.
static T_CmdEntry* watch(i32 buffer, u16 id, i32 level, T_ComponentHandler handler, u16 pos = POS_NOW) {
    if (!component_exists(id)) return nullptr;
    if ((last_Report(id) & 1) == level) last_Report(id) = NO_REPORT;
    Component[id].Callback = handler;
    return cmd_Watch(buffer, id, level, 0x80, ANSWER_WANTED, pos);
}
static void watch_Now(u16 id, i32 level, T_ComponentHandler handler) {
    send_Now([=](i32 buffer, T_Chain& chain) { chain.add(watch(buffer, id, level, handler)); });
}
void chain_Comb_Up(i32 buffer, T_Chain& chain) {
    chain.add(watch(buffer, COMB_INIT_H1, 0, manage_Comb_Pos_Up));
    chain.add(watch(buffer, COMB_POS_H1, 1, manage_Comb_Pos_Up));
    if (Comb.Type == 4) chain.add(watch(buffer, COMB_POS_2_H1, 1, manage_Comb_Pos_Up));
}
void chain_Comb_Home(i32 buffer, T_Chain& chain) {
    // The watch comes after the torque: the report switches the torque off, and it must stay off.
    T_CmdEntry* drive = chain.add(cmd_Comb_Drive(buffer, 0, Comb.Tork_Init));
    after(drive, watch(buffer, COMB_INIT_H1, 1, manage_Comb_Pos_Down));
}

static i32 width_Torque(const T_CmdStruct& pass, const T_ModDefParam& param) {
    return (pass.Needle_L - pass.Needle_R + 1) * param.Value / 100;
}
u16 get_Comb_Torque(const T_CmdStruct& pass, const T_ModDefParam& param) {
    return std::min<u16>(static_cast<u16>(width_Torque(pass, param)), COMB_TORQUE_MAX);
}

// ---- Without power

void rest_Comb() {
    if (!Comb.With) return;
    CmdLock lock;
    const u16 torque = Component[COMB_MOT_H1].Last_Order;
    send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_Comb_Torque(buffer, 0)); });
    Component[COMB_MOT_H1].Last_Order = torque;
}
void resume_Comb() {
    if (Comb.With)
        send_Now([](i32 buffer, T_Chain& chain) {
            chain.add(cmd_Comb_Torque(buffer, Component[COMB_MOT_H1].Last_Order));
        });
}

// ---- Delayed actions. All of them need the motor supply: their time stands while the power is gone.

static void later(T_DelaySlot& slot, i32 delay, T_DelayedFn action) {
    delay_or_Run(slot, delay, action, true);
}

void forget_Comb_Mvt() {
    cancel_Delay(Comb_idxDelayedAction);
    cancel_Delay(Comb_idxTimeout);
}

// The comb did not arrive. The carriage stays where it is and MAN and AUTO don't move it: the operator ends the run.
static i32 timeout_Comb_Mvt(u32 up) {
    cancel_Delay(Comb_idxDelayedAction);
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(up ? TYPES[Comb.Type].Late_Up : TYPES[Comb.Type].Late_Down);
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Comb_Torque(buffer, Comb.Tork_Balance));
        chain.add(cmd_Unwatch(buffer, COMB_POS_H1));
    });
    return 0;
}
// Starts the time limit of a move, before its first command: any answer may get lost.
static void limit_Way(u32 up) {
    cancel_Delay(Comb_idxTimeout);
    start_Delay(Comb_idxTimeout, 20000, timeout_Comb_Mvt, up, true);
}

// ---- Unexpected reports

static i32 ignore_Report(u16 id, u16 level) {
    LOG_ERROR("Comb : %s = %u at place %i", get_Component_Name(id), level, +Comb.State);
    return 0;
}
// Type 4 has an input for each mark, so a report that contradicts the direction is a fault. It is handled all the same.
static void manage_comb_state(u8 ok, const T_MsgRecord* msg, u8 quit) {
    if (ok) return;
    LOG_ERROR("manage_comb_state (quit = %i) pMsg->MT = %i, pMsg->Slaves = %llu\n", quit, msg->MT,
              static_cast<unsigned long long>(msg->Slaves));
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(APPL_COMB_STATE);
}

// ---- Down

T_CmdEntry* cmd_Comb_Down(i32 buffer, const T_CmdStruct& pass, u16 pos) {
    const i32 torque = std::max<i32>(width_Torque(pass, *pass.pComb), Comb.Tork_Min);
    T_CmdEntry* first = watch(buffer, COMB_POS_H1, TYPES[Comb.Type].Sinks, manage_Comb_Pos_Down, pos);
    after(first, cmd_Comb_Drive(buffer, 0, std::min<i32>(torque, COMB_TORQUE_MAX)));
    return first;
}

// The comb hangs in the fabric.
static void arrive_UnderBed() {
    Comb.State = COMB_UNDER_BED;
    Comb.Loop_Nb = Comb.PressOff_Nb;
    --Comb.Pulse_Count;
    send_Now([](i32 buffer, T_Chain& chain) {
        for (u16 id : {COMB_POS_H1, COMB_INIT_H1}) chain.add(watch(buffer, id, 1, manage_Comb_Pos_Down));
        if (Comb.Type == 4) chain.add(watch(buffer, COMB_POS_2_H1, 1, manage_Comb_Pos_Down));
    });
    if (Comb.Type == 1) { // the pass that lowered it waits for its arrival
        std::lock_guard lock(mutex_NbAns_Waited);
        T_CmdStruct& pass = running_Pass();
        if (pass.NbAns_Waited > 0) --pass.NbAns_Waited;
        return;
    }
    cancel_Delay(Comb_idxTimeout);
    {
        CmdLock lock;
        send_pCmd(CmdManage.READ_CurrentIndex, Comb.pCmd_UnderBed.exchange(nullptr));
    }
    Comb.Mvt = 0;
    release_Carriage();
}

u16 get_Comb_Row() {
    const i32 index = Work.Row_Index;
    return static_cast<u16>(index != -1 ? index + 1 : Work.Row_Count.load());
}
// The fabric reaches the take-down rollers; the comb holds it for Comb_Pos_2.Nb_Wait more rows.
static void begin_Wait() {
    Comb_Pos_2.Cnt_Wait = 0;
    Comb_Pos_2.Row_Last = get_Comb_Row();
    Comb_Pos_2.Active = 1; // last: the calculation counts from then on
}
// Type 2 has a second position input at that place.
static i32 manage_Comb_Pos_2(u64, u16, u16, T_MsgRecord*) {
    begin_Wait();
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Comb_Torque(buffer, get_Comb_Torque(running_Pass(), Comb_Pos_2.Torque)));
    });
    return 0;
}

static void arrive_LowerMark() {
    send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_Rollers(buffer, 2 * TkDw_Up.Open_Pos)); });
    TkDw_Up.Closed = 1;
    if (Comb.Type >= 3) begin_Wait();
    if (Comb.Loop_Nb <= 0) return;
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(APPL_COMB_EARLY);
}

static void arrive_Home() {
    Comb.State = COMB_HOME;
    Comb_Pos_2.Active = 0;
    Comb_Pos_2.Cnt_Wait = 0;
    Comb.Pulse_Count = 0;
    TkDw_Up.Closed = 1; // the rollers close with any forward turn
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Comb_Torque(buffer, 0));
        for (u16 id : {COMB_POS_H1, COMB_POS_2_H1}) chain.add(cmd_Unwatch(buffer, id));
        if (Comb.Type == 4)
            chain.add(cmd_Out(buffer, COMB_GRIP, 0));
        else
            chain.add(watch(buffer, COMB_INIT_H1, 0, manage_Comb_Pos_Up));
    });
    Comb.Wait = 0; // exec/CombStart.cpp waits for it
}

bool has_Third_Mark() { return Comb.Type == 3 && has_Short_Carriage(); }

// The place after a report of a mark below the bed.
static i32 place_Down(i32 before, u16 level) {
    if (Comb.Type == 3) {
        if (!level) --Comb.Pulse_Count;
        const i32 pulses = Comb.Pulse_Count;
        if (has_Third_Mark() && pulses > 0 && !(pulses == 1 && level)) return before;
    }
    if (level && before == COMB_UNDER_BED) return COMB_LOWER_MARK;
    return level && Comb.Type == 4 ? before : 1;
}

i32 manage_Comb_Pos_Down(u64, u16 id, u16 level, T_MsgRecord* msg) {
    if (is_Repeated(id, level, msg)) return ignore_Report(id, level);
    const i32 before = Comb.State;
    if (id == COMB_INIT_H1) {
        if (level) arrive_Home();
    } else if (before == COMB_HOME) {
        ignore_Report(id, level);
    } else if (before > COMB_UNDER_BED && !level) {
        arrive_UnderBed();
    } else if (before > COMB_UNDER_BED) {
        Comb.State = COMB_UPPER_MARK;
        watch_Now(id, 0, manage_Comb_Pos_Down);
    } else if (Comb.Type == 4 && id == COMB_POS_H1) {
        manage_comb_state(!level, msg, 1);
    } else {
        if (Comb.Type == 4) manage_comb_state(before > 0, msg, 1);
        const i32 place = place_Down(before, level);
        Comb.State = Comb.Type == 3 && place == COMB_LOWER_MARK ? 1 : place;
        if (place == COMB_UNDER_BED) Comb.Loop_Nb = Comb.PressOff_Nb;
        if (place > 1) watch_Now(id, !level, manage_Comb_Pos_Down);
        if (place == COMB_LOWER_MARK && place != before) arrive_LowerMark();
    }
    if (Comb.Loop_Left > 0 && !Comb.Loop_Active) { // the next pass makes the dance (Comb_Pass.cpp)
        --Comb.Loop_Left;
        Comb.Loop_Active = 1;
    }
    return 0;
}

// ---- Up

static i32 set_BalanceTorque(u32) {
    send_Now([](i32 buffer, T_Chain& chain) { chain.add(cmd_Comb_Torque(buffer, Comb.Tork_Balance)); });
    return 0;
}
static i32 wait_Comb_OverBed(u32) {
    cancel_Delay(Comb_idxDelayedAction);
    limit_Way(0);
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(
            cmd_Comb_Torque(buffer, Comb.Tork_Balance)); // in case a later command gets lost: no push upwards
        chain.add(cmd_Comb_Down(buffer, running_Pass()));
    });
    return 0;
}

static void arrive_OverBed() {
    Comb.State = COMB_OVER_BED;
    TkDw_Up.Closed = 0; // arrive_Home may have set it after the calculation of this rise had cleared it
    if (Comb.Type == 1) {
        set_BalanceTorque(0);
        return;
    }
    cancel_Delay(Comb_idxTimeout);
    send_Now([](i32 buffer, T_Chain& chain) {
        if (Comb.Type == 2)
            chain.add(watch(buffer, COMB_POS_2_H1, 1, manage_Comb_Pos_2));
        else
            chain.add(cmd_Out(buffer, COMB_GRIP, 1));
    });
    const i32 settle = TYPES[Comb.Type].Settle;
    if (Comb_DownAfterOut) {
        later(Comb_idxDelayedAction, settle, wait_Comb_OverBed);
    } else {
        later(Comb_idxDelayedAction, settle, set_BalanceTorque);
        release_Carriage();
    }
}
static i32 wait_End_Comb_Rise(u32) {
    arrive_OverBed();
    return 0;
}

static i32 place_Up(i32 before, u16 id, u16 level) {
    if (Comb.Type == 4) return id == COMB_POS_2_H1 ? (level ? 2 : 3) : level ? 4 : before;
    if (Comb.Type != 3) return UP[before][level];
    Comb.Pulse_Skip = has_Third_Mark();
    if (level) ++Comb.Pulse_Count;
    return Comb.Pulse_Count > Comb.Pulse_Skip ? UP_3[before][level] : before;
}

static i32 manage_Comb_Pos_Up(u64, u16 id, u16 level, T_MsgRecord* msg) {
    if (is_Repeated(id, level, msg)) return ignore_Report(id, level);
    const i32 before = std::max<i32>(Comb.State, COMB_HOME);
    if (before == COMB_OVER_BED) {
        if (Comb.Type != 4) return ignore_Report(id, level);
        manage_comb_state(0, msg, 1);
    }
    if (id == COMB_INIT_H1) {
        if (level) return ignore_Report(id, level);
        // When the comb rises from under the bed this report comes at once, and its place is higher already.
        if (Comb.Type != 3) Comb.State = std::max(before, 1);
        if (Comb.Type != 4) watch_Now(id, 1, manage_Comb_Pos_Down); // the comb may fall back
        return 0;
    }
    const i32 place = place_Up(std::min(before, COMB_UPPER_MARK), id, level);
    Comb.State = place;
    if (place == COMB_OVER_BED) {
        arrive_OverBed();
    } else if (Comb.Type == 4 && id == COMB_POS_H1) {
        cancel_Delay(Comb_idxTimeout);
        later(Comb_idxDelayedAction, 1000, wait_End_Comb_Rise);
    } else {
        watch_Now(id, !level, manage_Comb_Pos_Up);
    }
    return 0;
}

static i32 begin_Rise(bool andDown) {
    hold_Carriage(); // until the comb is over the bed, or back under it
    Comb_DownAfterOut = andDown;
    if (Comb.State == COMB_OVER_BED) { // the pass before has raised it
        arrive_OverBed();
        return 0;
    }
    Comb.Pulse_Count = 0;
    limit_Way(1);
    send_Now([](i32 buffer, T_Chain& chain) {
        chain_Comb_Up(buffer, chain);
        chain.add(cmd_Rollers_Open(buffer, cmd_Comb_Drive(buffer, 1, Comb.Tork_Rise)));
    });
    return 0;
}
i32 begin_Comb_Rise(T_CmdEntry*) { return begin_Rise(false); }
i32 begin_Comb_Rise_Down(T_CmdEntry*) { return begin_Rise(true); }
i32 begin_Comb_Lowering(T_CmdEntry*) {
    if (Comb.State <= COMB_UNDER_BED) return 0; // it is down already
    hold_Carriage();
    return wait_Comb_OverBed(0);
}

// ---- The dance of type 2: after it has left the fabric the comb rises once more from home, stops for a moment, and
// goes back, to shake off yarn that still hangs on it. Comb.State stays COMB_HOME meanwhile.

static i32 wait_dance_with_comb_down(u32) {
    send_Now(chain_Comb_Home);
    release_Carriage();
    return 0;
}
static i32 set_WaitUp_Comb_Dance_Mvt(T_CmdEntry*) {
    later(Comb_idxDelayedAction, 250, wait_dance_with_comb_down);
    return 0;
}
static void dance_with_comb_wait_up() {
    cancel_Delay(Comb_idxTimeout);
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Comb_Torque(buffer, Comb.Tork_Balance)); // it must not rise into the rollers
        chain.add(cmd_Out(buffer, COMB_DIR_H1, 1, ANSWER_WANTED))->pFn_AnsOK = set_WaitUp_Comb_Dance_Mvt;
    });
}
static i32 timeout_Comb_Dance_Mvt(u32) { // without a report of the second position the time ends the rise
    dance_with_comb_wait_up();
    return 0;
}
static i32 set_Timeout_Comb_Dance_Mvt(T_CmdEntry*) { // the comb gets its torque now
    later(Comb_idxTimeout, 1200, timeout_Comb_Dance_Mvt);
    return 0;
}
static i32 manage_dance_with_comb_wait_up(u64, u16, u16, T_MsgRecord*) {
    if (Comb_idxTimeout >= 0) dance_with_comb_wait_up();
    return 0;
}
i32 begin_Comb_Dance(T_CmdEntry*) {
    hold_Carriage();
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(watch(buffer, COMB_POS_2_H1, 1, manage_dance_with_comb_wait_up));
        chain.add(cmd_Comb_Drive(buffer, 1, Comb.Tork_Rise))->pFn_AnsOK = set_Timeout_Comb_Dance_Mvt;
    });
    return 0;
}
