#include "carriage/HandOver.h"
#include "Clock.h"
#include "Log.h"
#include "carriage/Alarms.h"
#include "carriage/CarriageButtons.h"
#include "carriage/CarriageManage.h"
#include "carriage/CarriageState.h"
#include "carriage/GuideStates.h"
#include "carriage/Restart.h"
#include "carriage/ServiceMove.h"
#include "carriage/TakeDownPull.h"
#include "comm/CanDecode.h"
#include "comm/CmdNow.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Manage.h"
#include "config/Carriage.h"
#include "config/Machine.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "devices/Device.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/TakeDown.h"
#include "hmi/Zones.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <utility>

// ---- The finished pass ends, the boards change direction

static void send_Cmd_setDir() { // step 1 (HandOver.h)
    my_assert(CmdManage.READ_NextIndex >= 0);
    if (McState.CarMvt != CAR_MVT_STOP || next_Pass().Racking.NewPos) return;
    CmdLock lock;
    if (running_Pass().NbAns_Waited != 0) return;
    // With answers: a board that missed the new direction would not report the place where the carriage must stop.
    send_pCmd(CmdManage.READ_CurrentIndex, cmd_setDir(CmdManage.READ_BuildIndex, Broadcast[CAN_A].Mask,
                                                      ANSWER_WANTED, POS_NOW, next_Pass().DirIndexMask));
    set_Reversal(WaitAccel);
    CmdManage.READ_BuildIndex = CmdManage.READ_NextIndex.load();
    settle_Guides(running_Pass(), PASS_TURNED);
}

// ---- The next pass begins

static bool is_Stop_Due(const T_CmdStruct& pass) {
    return pass.BreakPoint || McState.Break_Pending ||
           (McState.Break_Row != 0 && pass.RowNum >= McState.Break_Row);
}

static void stop_BeforePass() {
    stop_Now(GENTLY, 3);
    set_Buzzer_On();
    disp_Comment(TXT_STOP_POINT_REACHED);
    McState.Break_Reached = 1;
}

// True while the machine stands at a break point: until the operator has answered its alarm (acknowledge_Alarm).
static bool wait_BreakPoint() {
    if (!McState.Break_Reached && is_Stop_Due(next_Pass())) {
        stop_BeforePass();
        hold_OwnAlarm();
    }
    return McState.Break_Reached;
}

static T_CmdEntry* cmd_TakeDown(const T_CmdStruct& pass, i32 buffer) {
    if (Comb.With && !TkDw_Up.Closed) return nullptr;
    if (pass.TkDw_Open) {
        if (TkDw_Up.Speed_State == -1) return nullptr;
        T_CmdEntry* pCmd = cmd_TkDw_Up_Speed(buffer, 0, 0, ANSWER_WANTED);
        after(pCmd, cmd_Move(buffer, TKDW_UP_MOT, static_cast<i16>(-get_TkDw_Up_Opening()), 100,
                             TKDW_UP_MOT_RAMP, 1, 0));
        TkDw_Up.Speed_State = -1;
        return pCmd;
    }
    if (McState.CarMode == CAR_MODE_STOP || !pass.pTkDw_Up) return nullptr;
    const i16 Value = pass.pTkDw_Up->Value;
    TkDw_Up.Speed_State = update_TkDw_Up_State(Value);
    return cmd_TkDw_Up_Speed(buffer, 0, get_TkDw_Up_Speed(Value));
}

static T_CmdEntry* cmd_CombTorque(T_CmdStruct& pass, i32 buffer) {
    if (!Comb.With || Comb.State == 0 || Comb.State == 5 || !pass.Comb_With) return nullptr;
    if (Comb_Pos_2.Active) pass.pComb = &Comb_Pos_2.Torque;
    return cmd_Comb_Torque(buffer, get_Comb_Torque(pass, *pass.pComb));
}

static void count_CombLoops(const T_CmdStruct& pass) {
    if (!Comb.With || Comb.State != 3 || !pass.Comb_With) return;
    for (i32 s = System.Nb - 1; s >= 0; --s)
        if (pass.S[s].YG_Nb > 0) --Comb.Loop_Nb;
}

static void end_Turn() {
    CmdLock lock; // no stop from another thread between set_Off and the command
    const i32 s = CmdManage.READ_CurrentIndex;
    set_Reversal(NoReversal);
    overtake_Guides();
    if (set_Off(START_GO_ON)) send_pCmd(s, cmd_Car_Drive(s));
}

void send_BeforeAccel(i32 s) {
    CmdLock lock;
    send_pCmd(s, std::exchange(CmdStruct[s].pCmdAccel, nullptr));
    CmdStruct[s].pCmdAccel_Curr = nullptr;
    set_Reversal(WaitEvent2Accel);
}

static void begin_Pass() {
    CmdLock lock;
    my_assert(CmdManage.READ_BuildIndex == CmdManage.READ_NextIndex);
    const i32 s = CmdManage.READ_NextIndex;
    T_CmdStruct& pass = CmdStruct[s];
    CmdManage.READ_CurrentIndex = s;
    Idle_Reading = 0;
    CmdManage.READ_NextIndex = NEXT_TAKEN;
    McState.DirMask = pass.DirIndexMask;
    Pass_Begun = 0;
    count_Rows_ToKnot(pass);
    send_pCmd(s, cmd_TakeDown(pass, s));
    if (McState.CarMode != CAR_MODE_STOP && (pass.pTkDw_Low || !TkDw_Low.Enable)) send_Now(chain_Low);
    send_pCmd(s, cmd_CombTorque(pass, s));
    count_CombLoops(pass);
    if (Shock.Enable) send_pCmd(s, cmd_Car_Shock(s, 1));
    send_BeforeAccel(s);
}

static void ctrl_CmdStruct_BeforeAccel() { // steps 2 and 3, unless the machine stops before the next pass
    if (wait_BreakPoint()) return;
    if (running_Pass().NbAns_Waited == 0) begin_Pass();
}

// ---- The watch for silent boards. A board that fails sends no answer, no position event and no end of a stop, and the
// machine would wait for ever. When nothing goes on for longer than the present state may take, the carriage stops and
// an alarm names the boards that owe an answer.

constexpr i32 ANSWER_TIME = 8000, DEVICE_TIME = 30000; // ms

// Calls use(message, boards) for each unanswered command of the running pass, and returns the boards of all of them.
// AtOnce: commands to be done at once; else those for a carriage position, whose answer is due only after it.
template <class Use> static u64 find_Missing(bool AtOnce, Use use) {
    CmdLock lock;
    const T_CmdStruct& pass = running_Pass();
    u64 Missing = 0;
    for (i32 i = 0; i < pass.NbCmd_Used; ++i) {
        const T_CmdEntry& cmd = pass.CmdTable[i];
        const T_MsgRecord* pMsg = msg_of(cmd.Msg_Cmd);
        if (!pMsg || !cmd.isSent || cmd.Slaves_Waited == 0) continue;
        if ((pMsg->NbP > 5 && pMsg->Word(4) == POS_NOW) != AtOnce) continue;
        Missing |= cmd.Slaves_Waited;
        use(pMsg, static_cast<u32>(cmd.Slaves_Waited));
    }
    return Missing;
}

bool is_Device_Moving() {
    return find_Missing(true, [](const T_MsgRecord*, u32) {}) != 0;
}

static i32 get_LongestPass() { // ms for the whole travel at the present speed
    const i32 mm = (get_CarPos_Max() - get_CarPos_Min()) * 254 / 10 / cnt_per_Inch();
    return 10000 + std::max(mm, 0) * 100 / std::max<i32>(Car_Speed.Current, Car_Speed.Vel_Min);
}

// A reversal waits for an answer. Also after a stop during the reversal: the buttons start the carriage only when the
// reversal is complete.
static bool is_Turn_Held(const T_CmdStruct& pass) {
    if (McState.Reversal == WaitEvent2Accel) return pass.NbAns_BeforeAccel != 0;
    return McState.Reversal != NoReversal && !McState.Break_Reached && pass.NbAns_Waited != 0;
}

// How many milliseconds the present state may last; 0 = any time.
static i32 get_Patience() {
    const i32 Mode = McState.CarMode, Mvt = McState.CarMvt, Current = CmdManage.READ_CurrentIndex;
    if ((!is_Machine_Running() && !Service_Moving) || Current < 0 || ErrState.Motors_Stand) return 0;
    if (Mvt == CAR_MVT_STOPPING) return STOP_TIME;
    if (Mode == CAR_MODE_MANUAL) return 0; // the operator watches it and holds MAN
    const bool Late = Mode != CAR_MODE_STOP && McState.Reversal == WaitNextBuffer;
    if (is_Car_Moving() || Late) return get_LongestPass();
    const bool Turns = (Mode != CAR_MODE_STOP && carriage_Turns()) || is_Turn_Held(CmdStruct[Current]);
    return Turns || are_Guides_Asked() ? ANSWER_TIME : 0;
}

// Before the carriage starts, a device may take longer than other commands, DEVICE_TIME at most.
static bool is_Device_Busy(i32 Waited) {
    ExchangeLock lock;
    return McState.Reversal == WaitEvent2Accel && CmdManage.READ_CurrentIndex >= 0 &&
           Waited < DEVICE_TIME + running_Pass().D29_Delay * 1000 &&
           !find_Missing(true, [](const T_MsgRecord*, u32) {});
}

struct T_Progress { // changes whenever something goes on
    i32 Reversal = 0, Mode = 0, Mvt = 0, Buffer = 0, NbBefore = 0;
    u32 NbMoves = 0, NbAns = 0;
    i32 Owed = 0; // answers; only a smaller number is progress
    bool is_Further(const T_Progress& p) const {
        return Reversal != p.Reversal || Mode != p.Mode || Mvt != p.Mvt || Buffer != p.Buffer ||
               NbMoves != p.NbMoves || NbAns != p.NbAns || NbBefore != p.NbBefore || Owed < p.Owed;
    }
};
static T_Progress get_Progress() {
    if (McState.CarMvt == CAR_MVT_STOPPING) return {0, 0, CAR_MVT_STOPPING}; // only its end is progress
    const i32 s = std::max<i32>(CmdManage.READ_CurrentIndex, 0);
    T_Progress Now{McState.Reversal, McState.CarMode, McState.CarMvt, s, CmdStruct[s].NbAns_BeforeAccel,
                   Nb_Moves};
    if (Now.Mode == CAR_MODE_STOP && is_Turn_Held(CmdStruct[s]))
        Now.Owed = CmdStruct[s].NbAns_Waited; // Nb_Answers would also count those to presses of MAN and AUTO
    else
        Now.NbAns = Nb_Answers;
    return Now;
}

static u64 report_Missing() {
    LOG_ERROR("Timeout CAN  NbAns_Waited = %i\n", +running_Pass().NbAns_Waited);
    LOG_ERROR("Sample : %s , RowNum %u\n\n", Sample.Name, running_Pass().RowNum);
    i32 Nb = 0;
    const auto log = [&](const T_MsgRecord* pMsg, u32 Slaves) {
        if (++Nb > 6) return;
        const i32 ID_St = pMsg->NbP > 3 ? pMsg->Word(2) : 0;
        LOG_ERROR("Msg %i : Slaves=%i  MT=%i  Fn=0x%02X  Idx=0x%04X  ID_St=%s", Nb, static_cast<i32>(Slaves),
                  pMsg->MT, pMsg->Function, pMsg->Word(0), get_Component_Name(ID_St));
        error_Can_Decode(Slaves, pMsg);
    };
    const u64 Missing = find_Missing(true, log);
    return Missing ? Missing : find_Missing(false, log);
}

// All commands that the reversal waits for have their places beyond the end of the pass, where the carriage doesn't come.
// Then the boards work: some length in the configuration is wrong, such as the centre of a system.
static bool is_End_Too_Near() {
    const T_CmdStruct& pass = running_Pass();
    const i32 end = pass.DirIndexMask ? pass.CarPos_R : pass.CarPos_L;
    // A carriage that parks goes on beyond the end.
    if (McState.Reversal != WaitExtend || end == NO_POS_R || end == NO_POS_L || is_Device_Moving())
        return false;
    bool beyond = true;
    const u64 missing = find_Missing(false, [&](const T_MsgRecord* pMsg, u32) {
        const i32 place = pMsg->NbP > 5 ? static_cast<i16>(pMsg->Word(4)) : i32{POS_REVERSAL};
        beyond &= place < POS_REVERSAL && is_Past(pass.Dir, place, end);
    });
    return missing && beyond;
}

static void stop_Waiting() {
    ExchangeLock lock;
    if (CmdManage.READ_CurrentIndex < 0 || CmdManage.READ_BuildIndex < 0) return;
    const u64 Missing = report_Missing();
    const T_ApplAlarm Alarm = is_End_Too_Near() ? APPL_OUT_OF_BOUNDS : APPL_NO_ANSWER;
    if (McState.CarMvt == CAR_MVT_STOPPING) set_CarStopped(nullptr); // the stop was repeated in vain
    give_Up_Guides();
    if (Service_Moving) return fail_ServiceMove(Missing);
    stop_for_Fault();
    manage_Disp_Alarm_Ins_Appl(Alarm, Missing);
}

static void watch_Progress() {
    static T_Progress Last;
    static i64 Looked = 0;
    static i32 Waited = 0;
    const i64 Now = clock_ms(), Elapsed = Now - std::exchange(Looked, Now);
    const i32 Patience = get_Patience();
    const T_Progress Progress = get_Progress();
    if (Patience == 0 || Progress.is_Further(Last)) {
        Last = Progress;
        Waited = 0;
        return;
    }
    Waited += Elapsed > 100 ? 1 : static_cast<i32>(Elapsed); // longer gaps: this thread got no processor time
    if (Waited < Patience || is_Device_Busy(Waited)) return;
    Waited = 0;
    stop_Waiting();
}

// ---- The loop of the reader

void manage_HandOver() {
    repeat_Unanswered();
    watch_Progress();
    if (McState.Reversal == NoReversal || ErrState.Motors_Stand) return;
    ExchangeLock lock; // against the end of a run, which frees the buffers
    if (CmdManage.READ_CurrentIndex < 0 || CmdManage.READ_BuildIndex < 0) return;
    const bool Next = CmdManage.READ_NextIndex >= 0;
    if (McState.Reversal == WaitNextBuffer) {
        const bool ToInitSide = running_Pass().DirIndexMask != 0;
        // The run was stopped while the carriage waited for the next pass: none will come, it parks.
        const bool Parks = !Next && !Work.RunCalc && !McState.Decel_Reversal && is_Car_Moving() && ToInitSide;
        if (Next || Parks) {
            set_Reversal(NoReversal);
            ToInitSide ? manage_CarDecel_InitSide(nullptr) : manage_CarDecel_OtherSide(nullptr);
            go_On_Manual(); // MAN may have been pressed meanwhile
        }
    }
    if (McState.Reversal == WaitExtend && Next) send_Cmd_setDir();
    if (McState.Reversal == WaitAccel && Next) ctrl_CmdStruct_BeforeAccel();
    if (McState.Reversal == WaitEvent2Accel && running_Pass().NbAns_BeforeAccel == 0) {
        end_Turn();
        go_On_Manual(); // MAN may have been pressed during the reversal
    }
}

i32 send_NextCmdStruct(T_CmdEntry*) {
    if (CmdManage.READ_NextIndex == NEXT_TAKEN)
        CmdManage.READ_NextIndex = NEXT_OPEN;
    else // the event came twice, or before the pass had begun
        LOG_ERROR("Evenement inattendu : READ_NextIndex = %i", +CmdManage.READ_NextIndex);
    return 0;
}
