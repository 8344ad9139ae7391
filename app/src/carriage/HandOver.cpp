#include "carriage/HandOver.h"
#include "Clock.h"
#include "Log.h"
#include "carriage/BatteryRun.h"
#include "carriage/CarriageManage.h"
#include "carriage/TakeDownPull.h"
#include "comm/CanDecode.h"
#include "comm/CmdNow.h"
#include "comm/MT_Generic_Manage.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MT_Specific_Carriage.h"
#include "config/Machine.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/TakeDown.h"
#include "hmi/HMI_Texts.h"
#include "hmi/HMI_v0.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <utility>

// Milliseconds until missing answers are reported, and until the application gives up on them.
constexpr i32 ANSWER_TIMEOUT = 1000, ANSWER_FATAL = 9000;
constexpr i32 STOP_TIMEOUT = 5000; // the carriage stands long before

// Time since the last call, for counting how long something has been waited for. A gap means that it was not
// waited for in between (or that the computer was busy elsewhere).
static i32 get_Elapsed(i64& Last) {
    const i64 Now = clock_ms(), Elapsed = Now - std::exchange(Last, Now);
    return Elapsed > 100 ? 1 : static_cast<i32>(Elapsed);
}

// ---- The finished pass is closed, the boards change direction

static void close_Pass() {
    T_CmdStruct& buffer = running_Pass();
    for (i32 s = 0; s < System.Nb; ++s) {
        T_CmdSystem& system = buffer.S[s];
        while (system.YG_Nb > 0) {
            const T_CmdYG_Knit& mvt = system.YG_List[system.YG_Nb - 1];
            T_YG& guide = YG[mvt.YG];
            guide.Pos_EndOfWork = buffer.DirIndexMask ? mvt.Pos_First : mvt.Pos_Last;
            guide.State_Copy = guide.State;
            guide.Pos_EndOfWork_Copy = guide.Pos_EndOfWork;
            guide.Pos_First_Copy = mvt.Pos_First;
            guide.Pos_Last_Copy = mvt.Pos_Last;
            --system.YG_Nb;
        }
    }
}

static void report_Timeout() {
    T_CmdStruct& buffer = running_Pass();
    LOG_ERROR("Timeout CAN  NbAns_Waited = %i\n", +buffer.NbAns_Waited);
    LOG_ERROR("Sample : %s , RowNum %u\n\n", Sample.Name, buffer.RowNum);
    for (i32 i = 0, Nb = 0; buffer.NbAns_Waited > 0 && i < buffer.NbCmd_Used && Nb < 6; ++i) {
        const T_CmdEntry& cmd = buffer.CmdTable[i];
        const T_MsgRecord* pMsg = msg_of(cmd.Msg_Cmd);
        if (!pMsg || !cmd.isSent || cmd.Slaves_Waited == 0) continue;
        const u32 Slaves = static_cast<u32>(cmd.Slaves_Waited);
        const i32 ID_St = pMsg->NbP > 3 ? pMsg->Word(2) : 0;
        LOG_ERROR("Msg %i : Slaves=%i  MT=%i  Fn=0x%02X  Idx=0x%04X  ID_St=%s", ++Nb,
                  static_cast<i32>(Slaves), pMsg->MT, pMsg->Function, pMsg->Word(0),
                  get_Component_Name(ID_St));
        error_Can_Decode(Slaves, pMsg);
    }
    stop_Carriage();
    manage_Disp_Alarm_Ins_Appl(APPL_NO_ANSWER);
}

i32 send_Cmd_setDir(T_CmdEntry*) {
    McState.WaitExtend = 1;
    my_assert(CmdManage.READ_NextIndex >= 0);
    my_assert(!CmdStruct[CmdManage.READ_NextIndex].Racking.NewPos);
    if (McState.CarMvt != CAR_MVT_STOP) return 0;
    {
        CmdLock lock;
        const i32 Current = CmdManage.READ_CurrentIndex;
        if (running_Pass().NbAns_Waited == 0) {
            send_pCmd(Current, cmd_setDir(CmdManage.READ_BuildIndex, Broadcast[CAN_A].Mask, 0, POS_NOW,
                                          next_Pass().DirIndexMask));
            McState.WaitExtend = 0;
            Can_Answer_Counter = 0;
            McState.WaitAccel = 1;
            CmdManage.READ_BuildIndex = CmdManage.READ_NextIndex.load();
            close_Pass();
            return 0;
        }
    }
    static i64 Last = 0;
    if (McState.CarMode != CAR_MODE_AUTO) return 0;
    Can_Answer_Counter += get_Elapsed(Last);
    if (Can_Answer_Counter >= ANSWER_TIMEOUT) report_Timeout();
    return 0;
}

// ---- The next pass begins

static bool is_Stop_Due(const T_CmdStruct& buffer) {
    return buffer.BreakPoint || McState.Break_Pending ||
           (McState.Break_Row != 0 && buffer.RowNum >= McState.Break_Row);
}

static void stop_BeforePass() {
    stop_Carriage();
    send_Now([](i32 Build, T_Chain& chain) { chain.add(cmd_Out(Build, STATE_LMP, 3)); });
    set_Buzzer_On();
    disp_Comment(278);
    McState.Break_Reached = 1;
}

// True while the machine stands before the next pass until the operator has seen why.
static bool wait_BreakPoint() {
    if (!is_Stop_Due(next_Pass())) return false;
    if (!McState.Break_Reached) {
        stop_BeforePass();
        ErrState.Key = 65535;
        ErrState.Displayed = 1;
    } else if (!ErrState.Displayed) {
        McState.Break_Reached = 0;
        next_Pass().BreakPoint = 0;
        McState.Break_Pending = 0;
        McState.Break_Row = 0;
        clear_Comment();
    }
    return true;
}

static i32 NbLoops = 0; // ms that the next pass has been held up by missing answers

static void wait_Answers() {
    static i64 Last = 0;
    const i32 Before = NbLoops;
    NbLoops = std::min(NbLoops + get_Elapsed(Last), ANSWER_FATAL);
    if (NbLoops < ANSWER_FATAL) return;
    if (Before == ANSWER_FATAL) {
        if (!ErrState.Displayed) McState.Run = 0;
        return;
    }
    LOG_ERROR("\nREAD - ctrl_CmdStruct_BeforeAccel : trop d'attente (NbLoops = %i)\n", NbLoops);
    LOG_ERROR("  McState.CarMode = %i    McState.CarMvt = %i\n", +McState.CarMode, +McState.CarMvt);
    LOG_ERROR("  CALC_Current = %i    READ_Next = %i    READ_Current = %i\n", +CmdManage.CALC_CurrentIndex,
              +CmdManage.READ_NextIndex, +CmdManage.READ_CurrentIndex);
    LOG_ERROR("                       READ_Build = %i\n", +CmdManage.READ_BuildIndex);
    LOG_ERROR("  NbAns_Waited = %i\n\n", +running_Pass().NbAns_Waited);
    disp_Alarm(32);
    clear_Menu();
    char Line[TEXT_SIZE];
    get_TextComment(220, Line);
    disp_Menu_Msg(Line);
    ErrState.Key = 65535;
    ErrState.Displayed = 1;
    disp_Comment(21);
}

static void count_StopAndRestart(const T_CmdStruct& buffer) {
    if (!StopAndRestart.Requested) return;
    for (i32 s = 0; s < System.Nb; ++s) {
        const i32 Nb = buffer.S[s].YG_Nb;
        if (!is_Weaving_Machine()) {
            if (Nb > 0) --StopAndRestart.Rows_Left;
            continue;
        }
        for (i32 i = 0; i < Nb; ++i)
            if (YG[buffer.S[s].YG_List[i].YG].Type == 2) --StopAndRestart.Rows_Left;
    }
}

static T_CmdEntry* cmd_TakeDown(const T_CmdStruct& buffer, i32 Build) {
    if (Comb.With && !TkDw_Up.Closed) return nullptr;
    if (buffer.TkDw_Open) {
        if (TkDw_Up.Speed_State == -1) return nullptr;
        T_CmdEntry* pCmd = cmd_setMot_Vel(Build, boards_of(TKDW_UP_MOT), ANSWER_WANTED, TKDW_UP_MOT, POS_NOW,
                                          0, 0, TKDW_UP_MOT_RAMP);
        after(pCmd, cmd_Move(Build, TKDW_UP_MOT, static_cast<i16>(-TkDw_Up.Open_Pos_Eff), 100,
                             TKDW_UP_MOT_RAMP, 1, 0));
        TkDw_Up.Speed_State = -1;
        return pCmd;
    }
    if (McState.CarMode == CAR_MODE_STOP || !buffer.pTkDw_Up) return nullptr;
    const i16 Value = buffer.pTkDw_Up->Value;
    TkDw_Up.Speed_State = update_TkDw_Up_State(Value);
    return cmd_TkDw_Up_Speed(Build, 0, get_TkDw_Up_Speed(Value));
}

static T_CmdEntry* cmd_CombTorque(T_CmdStruct& buffer, i32 Build) {
    if (!Comb.With || Comb.State == 0 || Comb.State == 5 || !buffer.Comb_With) return nullptr;
    if (Comb_Pos_2.Active) buffer.pComb = &Comb_Pos_2.Torque;
    return cmd_setOut_Analog(Build, boards_of(COMB_MOT_H1), 0, COMB_MOT_H1, POS_NOW,
                             get_Comb_Torque(buffer, *buffer.pComb));
}

static void count_CombLoops(const T_CmdStruct& buffer) {
    if (!Comb.With || Comb.State != 3 || !buffer.Comb_With) return;
    for (i32 s = System.Nb - 1; s >= 0; --s)
        if (buffer.S[s].YG_Nb > 0) --Comb.Loop_Nb;
}

void start_Carriage() {
    CmdLock lock; // a stop from another thread comes before or after, never in between
    const i32 Mode = McState.CarMode;
    if (Mode == CAR_MODE_STOP) return;
    const T_CmdStruct& buffer = running_Pass();
    const i32 Build = CmdManage.READ_BuildIndex;
    const bool Slow = Mode == CAR_MODE_MANUAL || (Mode == CAR_MODE_AUTO && get_RunBattery_Activated());
    const i16 Vel = Slow || !buffer.pCarSpeed ? Car_Speed.Vel_Man.load() : buffer.pCarSpeed->Value.load();
    McState.CarMvt = CAR_MVT_MOVING;
    send_pCmd(Build, cmd_Car_Speed(Build, buffer.DirIndexMask, Vel, get_Ramp_Mode()));
}

static void begin_Pass() {
    CmdLock lock;
    my_assert(CmdManage.READ_BuildIndex == CmdManage.READ_NextIndex);
    const i32 s = CmdManage.READ_NextIndex;
    T_CmdStruct& buffer = CmdStruct[s];
    CmdManage.READ_CurrentIndex = s;
    Idle_Reading = 0;
    CmdManage.READ_NextIndex = -2;
    McState.DirMask = buffer.DirIndexMask;
    count_StopAndRestart(buffer);
    send_pCmd(s, cmd_TakeDown(buffer, s));
    send_pCmd(s, cmd_CombTorque(buffer, s));
    count_CombLoops(buffer);
    if (Shock.Enable) send_pCmd(s, cmd_Car_Shock(s, 1));
    T_CmdEntry* pAccel = std::exchange(buffer.pCmdAccel, nullptr);
    buffer.pCmdAccel_Curr = nullptr;
    send_pCmd(s, pAccel);
    if (buffer.NbAns_BeforeAccel > 0)
        McState.WaitEvent2Accel = 1;
    else
        start_Carriage();
    McState.WaitAccel = 0;
    NbLoops = 0;
}

void ctrl_CmdStruct_BeforeAccel() {
    if (wait_BreakPoint()) return;
    if (running_Pass().NbAns_Waited != 0) {
        wait_Answers();
        return;
    }
    begin_Pass();
}

// ---- The loop of the reader

// The answer to a stop got lost: without it the carriage would count as stopping for ever, and no button
// could start it again. It is told once more.
static void watch_CarStop() {
    static i64 Last = 0;
    static i32 Waited = 0;
    Waited = Work.RunCalc && McState.CarMvt == CAR_MVT_STOPPING ? Waited + get_Elapsed(Last) : 0;
    if (Waited < STOP_TIMEOUT) return;
    Waited = 0;
    LOG_ERROR("Timeout CAN : arret du chariot");
    if (McState.CarMode != CAR_MODE_STOP) stop_Carriage();
    McState.CarMvt = CAR_MVT_MOVING;
    send_Now([](i32 Build, T_Chain& chain) { chain_CarStop(Build, chain, get_Ramp_Stop()); });
    manage_Disp_Alarm_Ins_Appl(APPL_NO_ANSWER);
}

void manage_HandOver() {
    watch_CarStop();
    if (!McState.WaitNextBuffer && !McState.WaitExtend && !McState.WaitAccel && !McState.WaitEvent2Accel)
        return;
    ExchangeLock lock; // the end of a run takes the buffers away
    if (CmdManage.READ_CurrentIndex < 0 || CmdManage.READ_BuildIndex < 0) return;
    const bool Next = CmdManage.READ_NextIndex >= 0;
    if (McState.WaitNextBuffer && Next && (McState.CarMvt == CAR_MVT_STOP || McState.Decel_OtherSide)) {
        McState.WaitNextBuffer = 0;
        running_Pass().DirIndexMask ? manage_CarDecel_InitSide(nullptr) : manage_CarDecel_OtherSide(nullptr);
    }
    if (McState.WaitNextBuffer && !Next && !Work.RunCalc && !McState.Decel_Reversal && is_Car_Moving() &&
        running_Pass().DirIndexMask) {
        // Stopped while it ran on for a late pass: none will come, the carriage parks.
        McState.WaitNextBuffer = 0;
        McState.Decel_OtherSide = 0;
        manage_CarDecel_InitSide(nullptr);
    }
    if (McState.WaitExtend && Next) send_Cmd_setDir(nullptr);
    if (McState.WaitAccel && Next) ctrl_CmdStruct_BeforeAccel();
    if (McState.WaitEvent2Accel && running_Pass().NbAns_BeforeAccel == 0) {
        start_Carriage();
        McState.WaitEvent2Accel = 0;
    }
}

i32 send_NextCmdStruct(T_CmdEntry*) {
    my_assert(CmdManage.READ_NextIndex == -2);
    CmdManage.READ_NextIndex = -1;
    return 0;
}
