#include "carriage/CarriageManage.h"
#include "Log.h"
#include "carriage/CarriageSecurity.h"
#include "carriage/CarriageState.h"
#include "carriage/Rack.h"
#include "carriage/TakeDownPull.h"
#include "comm/CmdLock.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Event.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/MsgPools.h"
#include "comm/PassCommands.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Clean.h"
#include "devices/Device.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <cstdlib>
#include <utility>

static bool is_ToInitSide() { return running_Pass().DirIndexMask != 0; }

static u8 get_Ramp_Auto() { // the ramp of automatic running
    return Car_Speed.RampType == -1 ? u8{CAR_MOT_RAMP_AUTO}
                                    : static_cast<u8>(Car_Speed.RampType + CAR_MOT_RAMP_AUTO);
}
u8 get_Ramp_Mode() {
    const i32 Mode = McState.CarMode;
    return Mode == CAR_MODE_AUTO ? get_Ramp_Auto()
                                 : u8{Mode == CAR_MODE_MANUAL ? CAR_MOT_RAMP_MAN : CAR_MOT_RAMP_INIT};
}
u8 get_Ramp_Stop() { return McState.CarMode == CAR_MODE_MANUAL ? u8{CAR_MOT_RAMP_MAN} : get_Ramp_Auto(); }

// ---- Pieces of chains

T_CmdEntry* cmd_Car_Speed(i32 buffer, u8 DirIndexMask, i16 Speed, u8 Ramp, u8 Function) {
    Speed = std::min(Speed, Car_Speed.Vel_Max); // it may have been lowered since the program was checked
    Car_Speed.Current = Speed;
    return cmd_setMot_Vel(buffer, boards_of(CAR_MOT), Function, CAR_MOT, POS_NOW, DirIndexMask >> 7,
                          static_cast<u16>(Speed), Ramp);
}
T_CmdEntry* cmd_Car_Shock(i32 buffer, u8 On) {
    const u64 Boards = boards_of(CAR_BOARD_ENC_F) | boards_of(CAR_BOARD_ENC_B);
    return cmd_Enable_Shock(buffer, Boards, 0, POS_NOW, On);
}

static T_CmdEntry* cmd_Speed(i32 buffer, i16 Speed, u8 Ramp) {
    return cmd_Car_Speed(buffer, running_Pass().DirIndexMask, Speed, Ramp);
}

// The caller holds the command lock from the moment it decides on the speed. Otherwise a stop from another thread could
// come in between, and this command would start the carriage again.
static void send_Speed(i16 Speed, u8 Ramp) {
    send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Car_Shock(buffer, 0));
        chain.add(cmd_Speed(buffer, Speed, Ramp));
    });
}

// ---- Slowing down

static i32 lower_Speed(i16 Speed) {
    CmdLock lock;
    const bool Runs =
        McState.CarMode == CAR_MODE_AUTO || McState.CarMvt == CAR_MVT_TO_INIT; // also after an abort
    if (!Runs || !is_Car_Moving() || Speed >= Car_Speed.Current) return 0;
    const bool Gently =
        McState.Decel_Reversal == 1 && !Work.Stop_Decel && Car_Speed.CarDecel_RampLimit > Car_Speed.Current;
    send_Speed(Speed, Gently ? u8{CAR_MOT_RAMP_MAN} : get_Ramp_Auto());
    return 0;
}
i32 set_CarVel_Decel(T_CmdEntry*) {
    return lower_Speed(!McState.Decel_Reversal || Work.Stop_Decel ? Car_Speed.Vel_Init
                                                                  : Car_Speed.CarDecel_Vel);
}
i32 set_CarVel_Decel_Battery(T_CmdEntry*) { return lower_Speed(Car_Speed.Vel_Man); }

i32 set_CarVel_Trap(T_CmdEntry*) {
    CmdLock lock;
    if (McState.CarMode == CAR_MODE_AUTO && is_Car_Moving())
        send_Speed(Car_Speed.Trap.Value, CAR_MOT_RAMP_MAN);
    return 0;
}

i16 deceleration_length_carriage(i16 Speed) {
    i32 mm = Speed * Car_Speed.Decel_Coef / 100;
    if (McState.CarMode == CAR_MODE_AUTO) {
        if (Car_Speed.RampType == 2) mm = (13 * Speed * Speed + 3660 * Speed) / 10000;
        if (Car_Speed.RampType == 3) mm = 45 * Speed / 100;
    }
    return static_cast<i16>(cnt_of_mm(mm));
}

i16 carriage_anticipation_length(i16 Speed) {
    if (Car_Speed.Anticipate != 1 || Speed <= Car_Speed.Anticipate_Vel) return 0;
    return static_cast<i16>(deceleration_length_carriage(Speed) -
                            deceleration_length_carriage(Car_Speed.Anticipate_Vel));
}

// ---- The end of the travel

static T_CmdEntry* cmd_TravelStop(i32 buffer, i32 place) {
    return cmd_StopMot(buffer, boards_of(CAR_MOT), 0, CAR_MOT, static_cast<u16>(place), get_Ramp_Auto());
}

// cm/s at which the carriage stops within a few millimetres.
static i16 get_SlowSpeed() { return std::min<i16>(Car_Speed.CarDecel_Vel, Car_Speed.Anticipate_Vel); }

static void chain_Event(i32 buffer, T_Chain& chain, i32 place, T_CmdHandler passed) {
    T_CmdEntry* event = nullptr;
    chain.add(cmd_setEvent_Count(buffer, boards_of(CAR_MOT), 0, static_cast<u16>(place), &event));
    event->pFn_AnsOK = passed;
}

// The travel is that of the yarn guides: the sensor CAR_INIT may lie beyond it.
void chain_LastStop(i32 buffer, T_Chain& chain) {
    At_LastStop = 0;
    if (!Cnt.Adjusted) return;
    const i32 beyond = cnt_per_Inch() / 2;
    const i32 place = CmdStruct[buffer].DirIndexMask ? std::min(get_CarPos_Min(), Cnt.Pos_Parked) - beyond
                                                     : get_CarPos_Max() + beyond;
    chain_Event(buffer, chain, place, [](T_CmdEntry*) {
        At_LastStop = 1;
        return 0;
    });
    chain.add(cmd_TravelStop(buffer, place));
}

void note_Parked() {
    if (!Cnt.Adjusted || get_In_Static(CAR_INIT) != 1) return;
    if (const i32 count = get_In_Analog_Static(CAR_ENC); count >= 0) Cnt.Pos_Parked = static_cast<i16>(count);
}

// Position event: a fast carriage has come to where it must brake to stop at the end of its travel. If its pass ends
// further on, or it parks, it goes on slowly. If the next pass isn't calculated yet, it stops here.
static i32 manage_TravelStop(T_CmdEntry*) {
    send_Now([](i32 buffer, T_Chain& chain) {
        if (McState.Reversal == WaitNextBuffer) return chain_CarStop(buffer, chain, get_Ramp_Mode());
        if (!is_Car_Moving() || Car_Speed.Current == 0) return;
        chain.add(cmd_Speed(buffer, std::min<i16>(Car_Speed.Current, get_SlowSpeed()), get_Ramp_Auto()));
    });
    return 0;
}

void append_TravelStop(T_CmdEntry** tail) {
    const T_CmdStruct& pass = calc_Pass();
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    const i16 speed = pass.pCarSpeed ? pass.pCarSpeed->Value.load() : i16{0};
    if (speed <= get_SlowSpeed()) return; // chain_LastStop is enough
    const i32 length = deceleration_length_carriage(speed);
    const i32 place = pass.DirIndexMask ? get_CarPos_Min() + length : get_CarPos_Max() - length;
    T_Chain chain;
    // Two reports: when the only one got lost, the carriage would stay there.
    for (i32 i = 0; i < 2; i++) chain_Event(buffer, chain, place, manage_TravelStop);
    chain.add(cmd_TravelStop(buffer, place));
    append_Cmd(tail, chain.pFirst);
}

// ---- Slowing down early, unless the next pass begins beyond the end of this one

// Where the next pass begins, for the direction of the running one.
static i16 get_NextStart() {
    const i16 R = next_Pass().CarPos_R, L = next_Pass().CarPos_L;
    if (is_ToInitSide()) return R == NO_POS_R && L != NO_POS_L ? static_cast<i16>(L - 2 * cnt_per_Inch()) : R;
    if (L == NO_POS_L && R != NO_POS_R)
        return std::max(static_cast<i16>(R + 2 * cnt_per_Inch()),
                        static_cast<i16>(Cnt.Pos_First + LoadUp.Pos_R_Cnt));
    return L;
}
static bool is_BeyondEnd(i16 Pos) {
    return is_ToInitSide() ? Pos < running_Pass().CarPos_R : Pos > running_Pass().CarPos_L;
}

static i32 can_CarDecel_Anticipated(u8 Extended, i16 Speed, i16* Extended_Bound) {
    my_assert_Text(Extended_Bound != nullptr, "Extended_Bound");
    *Extended_Bound = 0;
    if (Car_Speed.Anticipate != 1 || McState.CarMode != CAR_MODE_AUTO || !is_Car_Moving() ||
        Speed >= Car_Speed.Current)
        return 0;
    if (Car_Extend.Lengthening_Cnt != 0 || Car_Extend.Off) return 0;
    if (Extended) return 1;
    if (CmdManage.READ_NextIndex < 0) return 0;
    if (const i16 Start = get_NextStart(); is_BeyondEnd(Start)) {
        *Extended_Bound = Start;
        return 0;
    }
    return 1;
}
static i32 can_CarDecel_Anticipated_Extended(i16 Speed) {
    i16 Bound;
    return can_CarDecel_Anticipated(1, Speed, &Bound);
}

static i32 manage_CarDecel_Anticipate_Extended(T_CmdEntry*) {
    CmdLock lock;
    if (can_CarDecel_Anticipated_Extended(Car_Speed.Anticipate_Vel))
        send_Speed(Car_Speed.Anticipate_Vel, get_Ramp_Auto());
    return 0;
}
i32 manage_CarDecel_Anticipate(T_CmdEntry*) {
    CmdLock lock;
    i16 Bound;
    if (can_CarDecel_Anticipated(0, Car_Speed.Anticipate_Vel, &Bound)) {
        send_Speed(Car_Speed.Anticipate_Vel, get_Ramp_Auto());
        return 0;
    }
    if (Bound == 0 || !running_Pass().pCarSpeed) return 0;
    const i16 Length = carriage_anticipation_length(running_Pass().pCarSpeed->Value);
    if (Length == 0) return 0;
    const i32 buffer = CmdManage.READ_BuildIndex;
    send_pCmd(buffer, cmd_Position(buffer, is_ToInitSide() ? Bound + Length : Bound - Length,
                                   manage_CarDecel_Anticipate_Extended));
    return 0;
}

// ---- Beyond the end of the pass

// Moves the end of the running pass to Pos. When the pass now reaches the deceleration point for the first time,
// returns the event for it, not yet sent; else null.
static T_CmdEntry* move_End(i16 Pos) {
    T_CmdStruct& pass = running_Pass();
    (is_ToInitSide() ? pass.CarPos_R : pass.CarPos_L) = Pos;
    const i16 Decel = is_ToInitSide() ? Car_Speed.CarDecel_Cnt_R : Car_Speed.CarDecel_Cnt_L;
    if (pass.Decel_Set || (is_ToInitSide() ? Pos >= Decel : Pos <= Decel)) return nullptr;
    pass.Decel_Set = 1;
    return cmd_Position(CmdManage.READ_BuildIndex, Decel, nullptr);
}

// Where the running pass ends with the lengthening of the settings; its present end when there is no room for that.
static i16 get_LengthenedEnd_R() {
    const i16 R = running_Pass().CarPos_R, Limit = static_cast<i16>(get_CarPos_Min() + 1);
    if (Car_Extend.Off) return McState.CarMode != CAR_MODE_AUTO ? Limit : R;
    const i16 End =
        std::max(static_cast<i16>(std::min(R, next_Pass().CarPos_R) - Car_Extend.Lengthening_Cnt), Limit);
    return End > static_cast<i16>(Cnt.Pos_First) ? End : R;
}
static i16 get_LengthenedEnd_L() {
    const i16 L = running_Pass().CarPos_L, Limit = static_cast<i16>(get_CarPos_Max() - 1);
    if (Car_Extend.Off) return McState.CarMode != CAR_MODE_AUTO ? Limit : L;
    const i16 End =
        std::min(static_cast<i16>(std::max(L, next_Pass().CarPos_L) + Car_Extend.Lengthening_Cnt), Limit);
    return End < static_cast<i16>(Cnt.Pos_Sel_End) ? End : L;
}

// The lengthening of the settings. 1 = the end of the running pass was moved; may return an event to be sent.
static i32 extend_CarMvt_Offset(T_CmdEntry** pDecelEvent) {
    *pDecelEvent = nullptr;
    const bool Lengthen = Car_Extend.Lengthening_Cnt > 0 && !running_Pass().Extended;
    if (CmdManage.READ_NextIndex < 0 || (!Lengthen && Car_Extend.Off != 1)) return 0;
    const bool Both = is_ToInitSide()
                          ? running_Pass().CarPos_R != NO_POS_R && next_Pass().CarPos_R != NO_POS_R
                          : running_Pass().CarPos_L != NO_POS_L && next_Pass().CarPos_L != NO_POS_L;
    if (!Both) return 0;
    const i16 End = is_ToInitSide() ? get_LengthenedEnd_R() : get_LengthenedEnd_L();
    if (!is_BeyondEnd(End)) return 0;
    running_Pass().Extended = 1;
    *pDecelEvent = move_End(End);
    return 1;
}

// 1 = the running pass goes on to a new end.
static i32 manage_CarMvt_Extended() {
    my_assert(CmdManage.READ_NextIndex >= 0);
    CmdLock lock;
    T_CmdEntry* pDecel = nullptr;
    i32 Extended = extend_CarMvt_Offset(&pDecel);
    if (const i16 Start = get_NextStart(); is_BeyondEnd(Start)) {
        Extended = 1;
        if (T_CmdEntry* pCmd = move_End(Start)) pDecel = pCmd;
    }
    if (!Extended) return 0;

    const i32 buffer = CmdManage.READ_BuildIndex;
    T_Chain chain;
    if (chain.add(pDecel)) pDecel->pFn_AnsOK = pDecel->pFn_AnsErr = set_CarVel_Decel;
    chain.add(cmd_Position(buffer, is_ToInitSide() ? running_Pass().CarPos_R : running_Pass().CarPos_L,
                           is_ToInitSide() ? manage_CarDecel_InitSide : manage_CarDecel_OtherSide));
    if (McState.CarMvt == CAR_MVT_STOP && set_Off(START_GO_ON)) // it has waited for the next pass
        chain.add(cmd_Speed(buffer, Car_Speed.Vel_Man, CAR_MOT_RAMP_MAN));
    send_pCmd(buffer, chain.pFirst);
    return 1;
}

// ---- The reversal

// On machines with ten cams per system, switches off the cams that must be in before the reversal. Their control inputs
// are no longer watched, because they would report a fault; the next pass sets and watches the cams again.
static void send_Cams_In() {
    if (!has_Ten_Cams()) return;
    static constexpr u16 Outputs[] = {CAM_4_CMD_S1_F, CAM_3_CMD_S1_F, CAM_5_CMD_S1_F, CAM_4_CMD_S1_B,
                                      CAM_5_CMD_S1_B, CAM_7_CMD_S1_B, CAM_4_CMD_S2_F, CAM_5_CMD_S2_F,
                                      CAM_7_CMD_S2_F, CAM_4_CMD_S2_B, CAM_3_CMD_S2_B, CAM_5_CMD_S2_B};
    static constexpr u16 Fitted[] = {CAM_9_CMD_S1_F, CAM_10_CMD_S1_F, CAM_9_CMD_S1_B, CAM_10_CMD_S1_B,
                                     CAM_9_CMD_S2_F, CAM_10_CMD_S2_F, CAM_9_CMD_S2_B, CAM_10_CMD_S2_B};
    send_Now([](i32 buffer, T_Chain& chain) {
        for (u16 ID_St : Outputs) {
            const i64 Cam =
                std::find(SystCams.ID_St_Cmd, SystCams.ID_St_Cmd + SystCams.Nb, ID_St) - SystCams.ID_St_Cmd;
            if (Cam < SystCams.Nb && component_exists(SystCams.ID_St_Ctrl[Cam])) {
                const u16 Input = SystCams.ID_St_Ctrl[Cam];
                chain.add(cmd_Unwatch(buffer, Input));
                SystCams.State[Cam] = NOT_KNOWN;
            }
            chain.add(cmd_Out(buffer, ID_St, 0));
        }
        for (u16 ID_St : Fitted)
            if (component_exists(ID_St)) chain.add(cmd_Out(buffer, ID_St, 0));
    });
}

// The racking motor has failed, and the position of the bed is unknown. Racking.MotPos -32768 makes sure that the next
// reversal racks again. When the motor fails during a reversal, the move is due again before the next pass (rack_Next).
static i32 manage_Alarm_Racking(T_CmdEntry* command) {
    manage_Alarm_Motor(command);
    Racking.MotPos = -32768;
    const T_CmdEntry* table = running_Pass().CmdTable;
    const bool turns = command >= table && command < table + NB_CMD;
    if (turns && CmdManage.READ_NextIndex >= 0) next_Pass().Racking.NewPos = 1;
    return 0;
}

static void move_Racking() {
    T_CmdRacking& to = next_Pass().Racking;
    to.MotPos = rack_MotPos(to);
    if (Racking.MotPos == to.MotPos && to.Overshoot == 0) return;
    if (!is_Sinker_StateOFF()) {
        stop_Carriage_Appl_Error();
        manage_Disp_Alarm_Ins_Appl(APPL_SINKER_STATE);
    }
    Racking.Pos = to.Value;
    const bool known = Racking.MotPos.exchange(to.MotPos) != -32768;

    // The carriage needn't wait for the end of a small move.
    const bool OnTheWay = known &&
                          std::abs(running_Pass().Racking.Value - to.Value) < Racking.StopOn_NbHalfNeedle &&
                          to.Overshoot == 0 && !is_Sinker_used(CmdManage.READ_NextIndex);
    const i16 Target = rack_MotPos(to, to.Value < 100 ? -to.Overshoot : to.Overshoot);
    send_Now([&](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Rack_Shock_Off(buffer));
        T_CmdEntry* pCmd = chain.add(cmd_Rack_Move(buffer, OnTheWay ? u8{0} : ANSWER_WANTED, Target));
        pCmd->pFn_AnsErr = manage_Alarm_Racking;
        if (to.Overshoot != 0)
            after(pCmd, cmd_Rack_Move(buffer, ANSWER_WANTED, to.MotPos))->pFn_AnsErr = manage_Alarm_Racking;
    });
}

void rack_Next() {
    if (CmdManage.READ_NextIndex >= 0 && std::exchange(next_Pass().Racking.NewPos, 0)) move_Racking();
}

static void stop_AtReversal() {
    send_Now([](i32 buffer, T_Chain& chain) { chain_CarStop(buffer, chain, get_Ramp_Mode()); });
    stop_Air();
    manage_Clean_Off(nullptr);
    IntarsiaBlow.State[0] = 0;
    YarnPick.Vac_R = 0;
    YarnPick.Vac_L = 0;
}

static void send_DecelChain() {
    T_CmdStruct& pass = running_Pass();
    if (!pass.pCmdDecel) return;
    CmdLock lock;
    send_pCmd(CmdManage.READ_BuildIndex, pass.pCmdDecel);
    pass.pCmdDecel = pass.pCmdDecel_Curr = nullptr;
}

i32 manage_CarDecel_OtherSide(T_CmdEntry*) {
    if (CmdManage.READ_NextIndex < 0) {
        set_Reversal(WaitNextBuffer); // manage_HandOver calls this function again when the next pass is there
        send_DecelChain();
        return 0;
    }
    set_Reversal(NoReversal);
    if (next_Pass().CarPos_L > get_CarPos_Max() || next_Pass().CarPos_R < get_CarPos_Min()) {
        stop_Carriage_Appl_Error();
        manage_Disp_Alarm_Ins_Appl(APPL_OUT_OF_BOUNDS);
        return 0;
    }
    send_Cams_In();
    rack_Next();
    const i32 Extended = manage_CarMvt_Extended();
    if (!Extended) {
        set_Reversal(WaitExtend);
        stop_AtReversal();
    }
    send_DecelChain();
    return 0;
}

// ---- The end of the work

static i32 set_CarInitialized(T_CmdEntry*) {
    if (!(Work.Stop & STOP_NOW)) send_DecelChain();
    manage_Clean_Off(nullptr);
    note_AtInit();
    return 0;
}

// The commands to send when the carriage reaches CAR_INIT: the carriage, the take-downs and the air stop.
static T_CmdEntry* build_InitStop(i32 buffer) {
    T_Chain chain;
    T_CmdEntry* pStop =
        chain.add(cmd_StopMot(buffer, boards_of(CAR_MOT), ANSWER_WANTED, CAR_MOT, POS_NOW, get_Ramp_Auto()));
    pStop->pFn_AnsOK = set_CarInitialized;
    // Otherwise the event would come at the end of the next piece, too.
    chain.add(cmd_DisableEvent(buffer, boards_of(CAR_INIT), 0, CAR_INIT, POS_NOW));
    if (TkDw_Low.With) {
        chain.add(cmd_TkDw_Low_Torque(buffer, 0));
        chain.add(cmd_Unwatch(buffer, TKDW_LOW_SEC));
    }
    if (TkDw_Up.Closed) chain.add(cmd_TkDw_Up_Speed(buffer, 0, 0));
    chain_Air(buffer, chain, 0);
    return chain.pFirst;
}

i32 manage_CarDecel_InitSide(T_CmdEntry* pCmd) {
    if (McState.Decel_Reversal) return manage_CarDecel_OtherSide(pCmd);
    my_assert_Text(McState.Reversal != WaitNextBuffer, "McState.WaitNextBuffer == (BOOLEAN)0");
    if (McState.CarMvt == CAR_MVT_TO_INIT) return 0;

    CmdLock lock;
    const i32 buffer = CmdManage.READ_BuildIndex;
    T_Chain chain;
    T_CmdEntry* pEvent = nullptr;
    chain.add(cmd_setEvent_In(buffer, boards_of(CAR_INIT), ANSWER_WANTED, CAR_INIT, POS_NOW, 1, &pEvent));
    pEvent->pCmd_AnsOK = pEvent->pCmd_AnsErr = build_InitStop(buffer);
    pEvent->pFn_AnsOK = pEvent->pFn_AnsErr = [](T_CmdEntry*) {
        Car_Speed.Current = 0; // no later event may send it a new speed
        return 0;
    };
    if (TkDw_Up.Closed) TkDw_Up.Speed_State = 0;
    if (McState.CarMode == CAR_MODE_AUTO && is_Car_Moving() && !running_Pass().Decel_Set) {
        running_Pass().Decel_Set = 1;
        chain.add(cmd_Position(buffer, Car_Speed.CarDecel_Cnt_R, set_CarVel_Decel));
    }
    send_pCmd(buffer, chain.pFirst);
    free_MsgIndex_Dynamic_READ(buffer);
    go_Park();
    return 0;
}

i32 manage_CarDecel_EndOfWork(T_CmdEntry* pCmd) {
    park_AtEnd(true);
    return manage_CarDecel_InitSide(pCmd);
}
