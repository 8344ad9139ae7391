// Measures how many counts of the carriage's encoder there are from needle to needle, and where the bed begins. A
// selection counter counts the needles as the carriage passes. At needles A and B its board reports the count of the
// encoder, on the way out and on the way back:
//
//    init   needle 1     A                                      B      needle N
//     |--------|---------|======================================|---------|
//                       [0] ------------------------------->   [1]  turn
//     home <------------[3] <-------------------------------   [2]
//
// The time between these readings gives the speed factor of the carriage motor. For the racking check the counter of
// the other bed is read too, at A on the way out and at B on the way back.
#include "Clock.h"
#include "Log.h"
#include "carriage/Calibration.h"
#include "carriage/CarriageManage.h"
#include "carriage/ServiceMove.h"
#include "comm/Download.h"
#include "comm/MT_Conf.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/SlaveSoftware.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include <algorithm>
#include <cstdlib>
#include <iterator>

// The readings. Written by the bus reader during the movement, then read by the main thread.
static struct {
    T_CmdEntry* Asked[4]; // their commands
    i32 Value[4];         // counts of the encoder
    i64 Time[4];          // ms
    i32 Other[2];         // the counter of the other bed: out, back
    bool Other_Came[2];
    i32 Error;      // error code of the first reading that failed
    bool NoNeedles; // the selection counter doesn't count
} AdjCnt;

// ---- Readings (bus reader)

// The carriage count in an answer. For an error answer 0; AdjCnt.Error keeps the first one.
static i32 read_Answer(const T_CmdEntry* pCmd) {
    const T_MsgRecord* pAns = msg_of(pCmd->Msg_Ans);
    if (!pAns->is_Error()) return pAns->Word(2);
    if (AdjCnt.Error == 0) AdjCnt.Error = pAns->pP[2];
    return 0;
}

static i32 get_Value_ActCnt(T_CmdEntry* pCmd) {
    const i64 i = std::find(std::begin(AdjCnt.Asked), std::end(AdjCnt.Asked), pCmd) - AdjCnt.Asked;
    if (i == 4) return 0;
    AdjCnt.Asked[i] = nullptr; // ignores an answer that the bus delivers twice
    AdjCnt.Value[i] = read_Answer(pCmd);
    AdjCnt.Time[i] = clock_ms();
    if (i == 1 && !is_Model(MODEL_PELV_2P)) manage_CarDecel_OtherSide(pCmd);
    if (i == 3) begin_Home(pCmd);
    return 0;
}

static i32 get_Value_Encoder(T_CmdEntry* pCmd) {
    const bool back = CmdManage.READ_CurrentIndex == 2;
    const T_MsgRecord* pAns = msg_of(pCmd->Msg_Ans);
    read_Answer(pCmd);
    if (!pAns->is_Error()) AdjCnt.Other[back] = pAns->Word(4);
    AdjCnt.Other_Came[back] = true;
    return 0;
}

static i32 get_InitSelCnt(T_CmdEntry* pCmd) {
    const T_MsgRecord* pAns = msg_of(pCmd->Msg_Ans);
    if (pAns->is_Error() || pAns->Word(2) != 0) return 0;
    AdjCnt.NoNeedles = true;
    fail_ServiceMove();
    return 0;
}

// ---- The two ways

static i32 get_Offset(u16 counter) {
    return boards_of(counter) == boards_of(SEL_COUNT_F) ? Sel_All.Offset_F : Sel_All.Offset_B;
}

static T_CmdEntry* cmd_Reading(i32 buffer, u16 counter, i32 needle, T_CmdHandler pFn, u16 Pos = POS_NOW) {
    T_CmdEntry* pCmd = cmd_getActCnt_OnSelCnt(buffer, boards_of(counter), counter, Pos,
                                              static_cast<u16>(needle + get_Offset(counter)));
    pCmd->pFn_AnsOK = pCmd->pFn_AnsErr = pFn;
    return pCmd;
}
static i32 needle_A() { return 2 * Mc.Gauge; }
static i32 needle_B() { return Mc.NbNeedles - 2 * Mc.Gauge; }
static u16 other_Counter() { return Cnt.ID_Cnt == SEL_COUNT_F ? SEL_COUNT_B : SEL_COUNT_F; }

// Early on the way out, checks whether the selection counter counts at all.
static void chain_Counting(i32 buffer, T_Chain& chain) {
    if (!can_Boards_Count()) return;
    chain.add(cmd_reset_Counters(buffer));
    T_CmdEntry* pCmd = chain.add(cmd_get_SelCnt(buffer, boards_of(SEL_COUNT_F), SEL_COUNT_F, 0, 3000));
    pCmd->pFn_AnsOK = pCmd->pFn_AnsErr = get_InitSelCnt;
}

// Sends the scale twice, because boards don't answer this command. A board that missed it would execute every command
// at a wrong carriage position.
static void chain_Scale(i32 buffer, T_Chain& chain, u16 ref, u16 factor, u16 shift) {
    for (i32 i = 0; i < 2; i++)
        chain.add(cmd_setActCnt_Ref_Value(buffer, Broadcast[CAN_A].Mask, ref, factor, shift));
}

static void chain_Out(i32 buffer, T_Chain& chain, i32 mode) {
    if (mode != 1) {
        chain_Scale(buffer, chain, 200, 1, 0); // the encoder's own counts
        Cnt.Adjusted = 0;
        SelCnt_Calibrated = false;
    }
    AdjCnt.Asked[0] = chain.add(cmd_Reading(buffer, Cnt.ID_Cnt, needle_A(), get_Value_ActCnt));
    chain_Counting(buffer, chain);
    if (mode == 2) chain.add(cmd_Reading(buffer, other_Counter(), needle_A(), get_Value_Encoder));
    AdjCnt.Asked[1] = cmd_Reading(buffer, Cnt.ID_Cnt, needle_B(), get_Value_ActCnt);
    after_Any(AdjCnt.Asked[0], AdjCnt.Asked[1]);
    if (is_Model(MODEL_PELV_2P)) // the carriage turns at the last needle that the counter reaches
        after_Any(AdjCnt.Asked[1],
                  cmd_Reading(buffer, Cnt.ID_Cnt,
                              Mc.NbNeedles + Sel_All.SelCnt_Dist - 1 - get_Offset(Cnt.ID_Cnt),
                              manage_CarDecel_OtherSide));
}

static void chain_Back(i32 buffer, T_Chain& chain, i32 mode) {
    AdjCnt.Asked[2] = chain.add(cmd_Reading(buffer, Cnt.ID_Cnt, needle_B(), get_Value_ActCnt, POS_REVERSAL));
    if (mode == 2)
        chain.add(cmd_Reading(buffer, other_Counter(), needle_B(), get_Value_Encoder, POS_REVERSAL));
    AdjCnt.Asked[3] = cmd_Reading(buffer, Cnt.ID_Cnt, needle_A(), get_Value_ActCnt);
    after_Any(AdjCnt.Asked[2], AdjCnt.Asked[3]);
}

// ---- The counter

static void set_Positions() {
    const i32 needle = Cnt.Per_Needle;
    const auto at = [=](i32 n) { return static_cast<u16>(Cnt.Offset + n * needle); };
    Cnt.Offset = static_cast<u16>(25 * cnt_per_Inch());
    Cnt.Pos_First = at(1);
    Cnt.Pos_Last = at(Mc.NbNeedles);
    Cnt.Pos_Sel_End = at(Mc.NbNeedles + Sel_All.SelCnt_Dist);
    Car_Speed.CarDecel_Cnt_R = static_cast<i16>(at(Car_Speed.CarDecel_Pos_R));
    Car_Speed.CarDecel_Cnt_L = static_cast<i16>(at(Car_Speed.CarDecel_Pos_L));
    calc_YG_PosPark();
}

// Values that the racking check compares with. num: encoder counts per carriage count, times 512; middle: the encoder
// at A, relative to where the carriage stands now; ref: the carriage count where it stands now.
static void set_RackingCheck(i32 num, i32 middle, i32 ref) {
    const i32 needle = Cnt.Per_Needle, play = (AdjCnt.Value[3] - AdjCnt.Value[0]) / 2;
    const i32 origin = static_cast<i32>(static_cast<u32>((Cnt.Offset + 2 * cnt_per_Inch()) * num) >> 9) -
                       middle - (ref * num >> 9);
    const bool fine = has_Short_Carriage();
    Racking.Mot_Fitted = component_exists(RACK_MOT);
    Racking.Checking_Num = num;
    Racking.Checking_Den = 512;
    Racking.Checking_Hysteresis_LR = play - origin;
    Racking.Checking_Hysteresis_RL = -play - origin;
    Racking.Delta_Pos_Max = num * needle * 3 / 2048;
    Racking.Delta_Rack_Max_max = Racking.Steps_HalfNeedle * (fine ? 1 : 3) / 64;
    if (fine && Mc.Gauge <= 4) Racking.Delta_Rack_Max_max /= 2;
}

// Calculates the new scale and sends it to the boards. 0, or a negative number with an alarm on the screen.
static i32 adjust_Counter(i32 mode) {
    const i32(&V)[4] = AdjCnt.Value;
    const i32 way = Mc.NbNeedles - 4 * Mc.Gauge; // needles from A to B
    const u16 num = way < 1 ? u16{0}
                            : static_cast<u16>(static_cast<u32>(V[1] + V[2] - V[0] - V[3]) * 256 /
                                               Cnt.Per_Needle / static_cast<u32>(way));
    if (V[0] == V[1] || V[2] == V[3] || num == 0) {
        disp_Alarm(ALARM_COUNTER_STANDS);
        return -1;
    }
    const i32 encoder = get_In_Analog_Checked(CAR_ENC);
    if (encoder < 0) return encoder;
    set_Positions();
    if (mode == 2) {
        Racking.Checking_Offset = (AdjCnt.Other[0] + AdjCnt.Other[1] - V[0] - V[2]) / 2;
        Racking.Rack_Mul = Racking.Steps_HalfNeedle * 512;
        Racking.Rack_Div = num * (Cnt.Per_Needle / 2) * 16;
    }
    const i32 middle = (V[0] + V[3]) / 2 - encoder;
    const u16 ref = static_cast<u16>(Cnt.Offset + 2 * (cnt_per_Inch() % 32768) -
                                     static_cast<i32>(static_cast<u32>(middle * 512) / num));
    set_RackingCheck(num, middle, ref);
    exchange_Static(WAIT_CONF, [=](i32 buffer) {
        T_Chain chain;
        chain_Scale(buffer, chain, ref, num, 9);
        return chain.pFirst;
    });
    Cnt.Ref = static_cast<u16>(Mc.Gauge * Cnt.Half_Needle + ref);
    Cnt.Adjusted = 1;
    return 0;
}

// ---- The speed

constexpr i32 VEL_NUM_MIN = 100, VEL_NUM_MAX = 300, VEL_NUM_STANDARD = 235;

static u16 read_VelNum() {
    u16 value = 0;
    const i32 Status = read_Components_ConfigFile(CAR_MOT, "Const", IDP::Vel_Num, &value);
    my_assert(Status == 0);
    return value;
}
static void write_VelNum(u16 value) {
    update_Conf_OnSlave(CAR_MOT, IDP::Vel_Num, value);
    const i32 Status = update_Components_ConfigFile(CAR_MOT, "Const", IDP::Vel_Num, &value);
    my_assert(Status == 0);
}
static bool is_VelNum(i64 value) { return value >= VEL_NUM_MIN && value <= VEL_NUM_MAX; }

// Corrects the speed factor of the carriage motor by the time that the way out and the way back have taken.
static void adjust_Speed() {
    const i64(&T)[4] = AdjCnt.Time;
    const i32 old = read_VelNum();
    // Both ways together are 50.8 mm per inch of the bed.
    const i64 out = T[1] - T[0], back = T[3] - T[2], time = out + back;
    const i64 value =
        time * Mc.Gauge * Car_Speed.Vel_Init_Cpt * old / 5080 / std::max(Mc.NbNeedles - 4 * Mc.Gauge, 1);
    const bool late = 20 * std::abs(out - back) > time; // a late answer: both ways should take equally long
    if (late || !is_VelNum(value)) {
        LOG_ERROR("Initialisation comptage. Vel_Num CAR_MOT : Num = %i\n", static_cast<i32>(value));
        LOG_ERROR("NumOld = %i, Car_Speed.InitCpt = %i\n", old, Car_Speed.Vel_Init_Cpt);
        for (i32 i : {0, 2})
            LOG_ERROR("AdjVel_Car.Value[%i] = %i, AdjVel_Car.Value[%i] = %i\n", i, static_cast<i32>(T[i]),
                      i + 1, static_cast<i32>(T[i + 1]));
        tell(TXT_STOPPED_WITHOUT_RESULT);
    } else if (200 * std::abs(value - old) > value + old) {
        write_VelNum(static_cast<u16>(value));
    }
}

// ---- The calibration

i32 ctrl_Adjust_Param_Car(i32 mode) {
    if (!component_exists(Cnt.ID_Cnt)) return tell(TXT_NO_SELECTION_COUNTER);
    if (mode == 2 && !component_exists(other_Counter())) return tell(TXT_NO_SECOND_COUNTER);
    const i32 level = get_In_Checked(CAR_INIT);
    if (level < 0) return level;
    if (level == 0) return tell(TXT_CARRIAGE_NOT_AT_START);

    AdjCnt = {};
    if (!is_VelNum(read_VelNum())) write_VelNum(VEL_NUM_STANDARD);
    const u8 shock = Shock.Enable;
    Shock.Enable = 0; // otherwise the reversal would switch on the shock detection
    const T_ServiceEnd end =
        run_ServiceMove({Car_Speed.Vel_Init_Cpt, delayed_Calibrate_CarMvt,
                         [=](i32 buffer, T_Chain& chain) { chain_Out(buffer, chain, mode); },
                         [=](i32 buffer, T_Chain& chain) { chain_Back(buffer, chain, mode); }});
    Shock.Enable = shock;

    if (AdjCnt.NoNeedles) {
        clear_Comment();
        disp_Alarm(ALARM_COUNTER_WITHOUT_NEEDLES);
        return -1;
    }
    if (AdjCnt.Error != 0) {
        disp_Alarm_Generic(static_cast<u16>(AdjCnt.Error), boards_of(Cnt.ID_Cnt));
        return -1;
    }
    if (end.Status != 0) return end.Status;
    if (!end.Completed || CalibrationAborted) {
        if (!end.Completed && mode != 1) return 0; // the operator gave up
        tell(TXT_STOPPED_WITHOUT_RESULT);
        if (mode == 1) return -2;
        get_UserConfirmation();
        return 0;
    }
    if (mode == 2 && !(AdjCnt.Other_Came[0] && AdjCnt.Other_Came[1])) // the movement doesn't wait for these
        return show_Timeout(ANS_ERR_TIMEOUT, boards_of(other_Counter()));
    const i32 status = mode == 1 ? 0 : adjust_Counter(mode);
    if (status == 0) adjust_Speed();
    return status;
}

u16 hmi_Init_ActCnt() {
    return hmi_Init_Device(MENU_COUNTERS, [] { return ctrl_Adjust_Param_Car(0); });
}
