// Racking check: near the start of a pass the front and the back board of the carriage report the carriage position at
// which their selection counters pass a chosen needle, and once more an inch further on. The front reading tells
// whether the carriage position is right, the difference of front and back where the beds really stand. One good
// measurement of the two is enough.
#include "Log.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/knitting/Selections.h"
#include "program/Image.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Trouble.h"
#include <algorithm>

using T_Point = T_CmdRacking::T_Reading;

// ---- Planning, calculation thread

static void place(T_Point& point, i32 needle) {
    // Asked is the position in the scale of the readings, kept in 16 bits. With Checking_Num 3 and
    // Checking_Den 2, position 30000 gives 45000, stored as -20536; whoever compares it with a
    // reading must cast it back to u16.
    point.Needle = needle;
    point.Pos = needle_Pos(needle);
    point.Asked = static_cast<i16>(Racking.Checking_Num * point.Pos / Racking.Checking_Den);
}

static i32 manage_CheckRacking(T_CmdEntry* cmd);           // answer of the first measurement
static i32 manage_CheckRacking2(T_CmdEntry* cmd);          // of the second
static i32 manage_CheckRacking_ActCntOut(T_CmdEntry* cmd); // position by which both must have come

// Plans the check for the pass being calculated: chooses two needles per bed, then queues the
// requests and a closing event at the tail. Each early return leaves Pending 0 and queues nothing,
// so such a pass is knitted without a check.
void calc_CheckRacking(T_CmdEntry** tail) {
    // A configuration without scale gives nothing to compare with.
    if (!Racking.Check_Enable || !Racking.Checking_Den || !Racking.Rack_Div || !Racking.Rack_Mul) return;
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    T_CmdStruct& pass = CmdStruct[buffer];
    auto& check = pass.Racking.Check;
    // The buffer may still hold the results of an earlier pass, so they are cleared before the
    // first return that depends on the pass. Meas 1 is then what the log works with for a point
    // that never got a reading.
    check = {};
    for (T_Point* point : {&check.Front_1, &check.Back_1, &check.Front_2, &check.Back_2}) point->Meas = 1;
    const bool toRight = pass.DirIndexMask != 0;
    if (pass.CarPos_R == NO_POS_R || pass.CarPos_L == NO_POS_L ||
        pass.Kind == (toRight ? STEP_EMPTY_RIGHT : STEP_EMPTY_LEFT))
        return;

    Racking.Num_Tot_Pass++;
    const i32 perNeedle = Cnt.Per_Needle, gauge = Mc.Gauge, inch = cnt_per_Inch();
    // Whole needles between the beds, two steps of Value to a needle: 103 gives 2.
    const i32 racked = (pass.Racking.Value - 100 + 1) / 2;
    const i32 last = Mc.NbNeedles + Sel_All.SelCnt_Dist - 1;
    // Positions fall as the carriage goes right. The first point lies an inch inside the pass,
    // counted from the end where the carriage starts.
    const i32 start = toRight ? pass.CarPos_L - inch : pass.CarPos_R + inch;
    // The casts keep the difference signed when positions pass 32767. A start of 40000 becomes
    // -25536; with Offset -30000 that leaves 4464, at 24 counts per needle needle 186.
    const i32 needle = static_cast<i16>(static_cast<i16>(start) - Cnt.Offset) / perNeedle;
    // Only the side from which the carriage comes is limited: the highest needle going right,
    // needle 1 going left.
    const auto bound = [&](i32 n) { return toRight ? std::min(n, last) : std::max(n, 1); };
    const i32 way = toRight ? -1 : 1;
    place(check.Front_1, bound(needle));
    // The back needle is shifted by the racking, so that both boards report at about the same
    // carriage position. Going right with gauge 14 and racking 2, front needle 500 goes with back
    // 502, and the second pair is 486 and 488.
    place(check.Back_1, bound(check.Front_1.Needle + racked));
    place(check.Front_2, check.Front_1.Needle + way * gauge);
    place(check.Back_2, check.Back_1.Needle + way * gauge);
    const i32 from = check.Front_1.Pos;
    // Beyond the first point there must be more than five inches and a needle of travel, which
    // leaves room for the second point and for the event three inches on. With 336 counts per
    // inch, 24 per needle and CarPos_R at 1000, a pass to the right needs a first point above
    // 2704.
    const bool tooShort =
        toRight ? from <= pass.CarPos_R + perNeedle + 5 * inch : from >= pass.CarPos_L - 5 * inch - perNeedle;
    if (tooShort) return;
    check.Pending = 1;

    // Queues one request for a reading at the given needle, moved by the offset of the counter's
    // bed. Good and failed answers go to the same handler, which tells them apart.
    const auto ask = [&](u16 counter, const T_Point& point, i32 position, T_CmdHandler handler) {
        const i32 offset = counter == SEL_COUNT_F ? Sel_All.Offset_F : Sel_All.Offset_B;
        T_CmdEntry* cmd =
            cmd_getActCnt_OnSelCnt(buffer, boards_of(counter), counter, static_cast<u16>(position),
                                   static_cast<u16>(point.Needle + offset));
        cmd->pFn_AnsOK = cmd->pFn_AnsErr = handler;
        append_Cmd(tail, cmd);
    };
    // A quarter of an inch past the first point, in the direction of travel: 84 counts less when
    // going right with 336 per inch.
    const i32 second = from + way * inch / 4;
    ask(SEL_COUNT_F, check.Front_1, POS_REVERSAL + 1, manage_CheckRacking);
    ask(SEL_COUNT_F, check.Front_2, second, manage_CheckRacking2);
    // Without a racking motor only the front is asked, and take_Reading then closes a measurement
    // on the front reading alone.
    if (Racking.Mot_Fitted == 1) {
        ask(SEL_COUNT_B, check.Back_1, POS_REVERSAL + 1, manage_CheckRacking);
        ask(SEL_COUNT_B, check.Back_2, second, manage_CheckRacking2);
    }
    // Three inches past the first point the pass is called to account: if Pending is still set
    // there, the answers did not come in time.
    append_Event(tail, from + way * 3 * inch, manage_CheckRacking_ActCntOut)->pFn_AnsErr =
        manage_CheckRacking_ActCntOut;
}

// ---- Answers, bus reader

static i32 hysteresis() {
    return running_Pass().DirIndexMask ? Racking.Checking_Hysteresis_LR : Racking.Checking_Hysteresis_RL;
}

static u8 is_Pos_not_ok(u16 reading, u16 asked) {
    // Reaching the limit already counts as bad. With asked 5000, hysteresis 10 and Delta_Pos_Max
    // 8, a reading of 5017 passes and 5018 fails.
    return std::abs(reading - asked - hysteresis()) >= Racking.Delta_Pos_Max;
}

// The racking that the readings show, in motor steps.
static i32 measured_Racking(u16 front, u16 back, u16 frontAsked, u16 backAsked) {
    // Compares how far each bed is off its own asked position, so an error common to both, such as
    // the hysteresis, cancels out. Front 5003 for 5000 and back 5055 for 5048 differ by 4, which
    // is taken from Checking_Offset. The division needs Rack_Div other than 0: calc_CheckRacking
    // asks for no readings without it.
    const i32 shift = Racking.Checking_Offset - ((back - front) + (frontAsked - backAsked));
    return Racking.Rack_Mul * shift / Racking.Rack_Div - Racking.Steps_HalfNeedle / 16;
}

static u8 is_racking_not_ok(u16 front, u16 back, u16 frontAsked, u16 backAsked, i32 askedRacking) {
    const i32 measured = measured_Racking(front, back, frontAsked, backAsked);
    return std::abs(measured - askedRacking) >= Racking.Delta_Rack_Max_max;
}

static i32 asked_Racking() {
    // The motor position is made relative to the zero of the racking, to be comparable with
    // measured_Racking. While Offset_Init holds -32768, Offset serves as that zero.
    const i16 zero = Racking.Offset_Init == -32768 ? Racking.Offset : Racking.Offset_Init;
    return running_Pass().Racking.MotPos - zero;
}

static void appllog_rack_checking_error(const char* text);

static void fail(const char* text, u16 alarm) {
    // Pending is cleared so that the event at the end of the check does not raise a second alarm
    // for the same pass.
    running_Pass().Racking.Check.Pending = 0;
    appllog_rack_checking_error(text);
    stop_Carriage();
    manage_Disp_Alarm_Ins_Appl(alarm);
}

// A measurement is bad. The alarm comes only when both are: a bad first one waits for the second.
static void miss(bool second, const char* text, u16 alarm) {
    auto& check = running_Pass().Racking.Check;
    // A measurement counts as good only if both its position and its racking were accepted.
    const bool otherGood = second ? check.Pos1_Ok && check.Meas1_Ok : check.Pos2_Ok && check.Meas2_Ok;
    if (otherGood) return;
    if (second)
        fail(text, alarm);
    else
        check.Pending = 1;
}

namespace {
struct T_Counters { // answers and failures of one point in one direction
    Atomic<i32>&Rx, &NotOK;
};
}
// Picks the counters by the direction of the running pass and returns references, so counting
// changes the totals in Racking. Those run on over the passes; calc_CheckRacking clears only the
// readings of its own pass.
#define COUNTERS(point)                                                                                      \
    (running_Pass().DirIndexMask ? T_Counters{Racking.point##_LR_Rx, Racking.point##_LR_NotOK}               \
                                 : T_Counters{Racking.point##_RL_Rx, Racking.point##_RL_NotOK})

// Stores one reading, then judges: the position as soon as the front reading is in, the racking
// once front and back of the same point are both there. The two may come in either order.
static i32 take_Reading(T_CmdEntry* cmd, bool second) {
    auto& check = running_Pass().Racking.Check;
    T_Point& front = second ? check.Front_2 : check.Front_1;
    T_Point& back = second ? check.Back_2 : check.Back_1;
    u8& posOk = second ? check.Pos2_Ok : check.Pos1_Ok;
    u8& measOk = second ? check.Meas2_Ok : check.Meas1_Ok;
    const T_Counters frontCount = second ? COUNTERS(Front_2) : COUNTERS(Front_1);
    const T_Counters backCount = second ? COUNTERS(Back_2) : COUNTERS(Back_1);
    const T_MsgRecord &request = *msg_of(cmd->Msg_Cmd), &answer = *msg_of(cmd->Msg_Ans);
    const u16 reading = answer.Word(4);
    // With another counter in use nothing is judged: measOk is set once the pair is complete and
    // miss is not called. Only missing answers can then still raise an alarm.
    const bool judged = Cnt.ID_Cnt == SEL_COUNT_F; // the position is counted on the front bed

    // The answer is assigned to a bed by the counter named in the request that it belongs to.
    if (request.Word(2) == SEL_COUNT_B) {
        backCount.Rx++;
        back.Rx = 1;
        back.Meas = reading;
        if (front.Rx) check.Pending = 0;
    } else {
        frontCount.Rx++;
        front.Rx = 1;
        front.Meas = reading;
        // Pending falls when the pair is complete, or with the front alone if there is no motor.
        if (back.Rx || !Racking.Mot_Fitted) check.Pending = 0;
        posOk = judged && !is_Pos_not_ok(front.Meas, static_cast<u16>(front.Asked));
        if (judged && !posOk) {
            frontCount.NotOK++;
            // With Rx taken back, a back reading that comes later finds no partner, and no racking
            // is worked out from a wrong carriage position.
            front.Rx = measOk = 0;
            miss(second, "Erreur Position 2", APPL_RACK_CARRIAGE);
        }
    }
    if (!back.Rx || !front.Rx || !Racking.Mot_Fitted) return 0;
    // Each pair is used once; a further reading of this point must wait for a new partner.
    back.Rx = front.Rx = 0;
    measOk = !judged || !is_racking_not_ok(front.Meas, back.Meas, static_cast<u16>(front.Asked),
                                           static_cast<u16>(back.Asked), asked_Racking());
    if (!measOk) {
        // Racking errors are counted at the back point, position errors at the front one. That is
        // how the log tells them apart.
        backCount.NotOK++;
        miss(second, "Erreur Racking 2", APPL_RACK_POSITION);
    }
    return 0;
}

static bool is_Error(const T_CmdEntry* cmd) { return msg_of(cmd->Msg_Ans)->is_Error(); }

static i32 take_Answer(T_CmdEntry* cmd, bool second) {
    // An error answer is only logged and leaves Pending as it is. If the other measurement does
    // not complete either, the closing event raises the alarm.
    if (!is_Error(cmd)) return take_Reading(cmd, second);
    const T_MsgRecord& answer = *msg_of(cmd->Msg_Ans);
    LOG_ERROR("Ans_Error_CheckRacking%s = %i", second ? "2" : "", answer.Function);
    LOG_ERROR(" %i %i %i", answer.pP[0], answer.pP[1], answer.pP[2]);
    return 0;
}
static i32 manage_CheckRacking(T_CmdEntry* cmd) { return take_Answer(cmd, false); }
static i32 manage_CheckRacking2(T_CmdEntry* cmd) { return take_Answer(cmd, true); }

static i32 manage_CheckRacking_ActCntOut(T_CmdEntry* cmd) {
    // If the event itself fails, it says nothing about the position reached, so no timeout is
    // concluded from it.
    if (is_Error(cmd)) {
        LOG_ERROR("Ans_Error_Checkout = %i", msg_of(cmd->Msg_Ans)->Function);
        return 0;
    }
    auto& check = running_Pass().Racking.Check;
    if (!check.Pending) return 0;
    // Readings still waiting for a partner are dropped, so that a late answer is not paired with
    // them.
    for (T_Point* point : {&check.Front_1, &check.Back_1, &check.Front_2, &check.Back_2}) point->Rx = 0;
    fail("Erreur TIMEOUT", APPL_PASS);
    return 0;
}

// ---- Diagnosis

#define OF_POINT(point, direction)                                                                           \
    Racking.point##_##direction##_NotOK.load(), Racking.point##_##direction##_Rx.load()

// OF_POINT expands to two arguments, failures then answers, which is the order the parameters must
// keep.
static void log_Counters(const char* direction, i32 n, i32 front, i32 frontRx, i32 back, i32 backRx) {
    LOG_ERROR("  Front_%i_%s_NotOK_Rx =  %i/%i      Back_%i_%s_NotOK_Rx =  %i/%i", n, direction, front,
              frontRx, n, direction, back, backRx);
}

// Writes all readings and counters of the pass into the error log.
static void appllog_rack_checking_error(const char* text) {
    const auto& check = running_Pass().Racking.Check;
    const i32 asked = asked_Racking();
    // What the back counter should have read, had the beds stood right.
    const i32 steps = Racking.Steps_HalfNeedle / 16 + asked;
    // Turns the scale of measured_Racking round, from motor steps to counts; the sign changes
    // because there a larger back reading lowers the result. With Rack_Div 1, Rack_Mul 2 and 40
    // steps, the back is expected 20 counts lower.
    const i32 racked = Racking.Rack_Mul ? Racking.Rack_Div * steps / -Racking.Rack_Mul : 0;
    // Takes the hysteresis off, as is_Pos_not_ok does, so that MeasCor and Asked can be compared
    // directly in the log.
    const auto corrected = [](const T_Point& point) { return point.Meas - hysteresis(); };
    // Read as unsigned, like the readings: a stored -536 is logged as 65000.
    const auto expected = [](const T_Point& point) { return i32(static_cast<u16>(point.Asked)); };
    const auto measured = [](const T_Point& f, const T_Point& b) {
        return Racking.Rack_Div
                   ? measured_Racking(f.Meas, b.Meas, static_cast<u16>(f.Asked), static_cast<u16>(b.Asked))
                   : 0;
    };
    LOG_ERROR(" %s", text);
    LOG_ERROR(" Num_Tot_Pass        = %i", Racking.Num_Tot_Pass.load());
    log_Counters("RL", 1, OF_POINT(Front_1, RL), OF_POINT(Back_1, RL));
    log_Counters("RL", 2, OF_POINT(Front_2, RL), OF_POINT(Back_2, RL));
    log_Counters("LR", 1, OF_POINT(Front_1, LR), OF_POINT(Back_1, LR));
    log_Counters("LR", 2, OF_POINT(Front_2, LR), OF_POINT(Back_2, LR));
    LOG_ERROR("    Dir : %s", running_Pass().DirIndexMask ? "LR" : "RL");
    LOG_ERROR("       Delta_Pos_Max       = %i", Racking.Delta_Pos_Max);
    LOG_ERROR("       Delta_Rack_Max_max  = %i", Racking.Delta_Rack_Max_max);
    LOG_ERROR("MEASURMENT_1");
    LOG_ERROR("    Position Front_1 : MeasCor    = %i", corrected(check.Front_1));
    LOG_ERROR("%23sAsked      = %i", "", expected(check.Front_1));
    LOG_ERROR("    Position Back_1  : MeasCor    = %i", corrected(check.Back_1));
    LOG_ERROR("%23sAsked      = %i", "", expected(check.Back_1) + racked);
    LOG_ERROR("    Asked_Racking             = %i", asked);
    LOG_ERROR("    Racking_cor               = %i", measured(check.Front_1, check.Back_1));
    // The second measurement is indented to form a column of its own to the right of the first.
    LOG_ERROR("%47sMeasurment_2", "");
    LOG_ERROR("%46sPosition Front_2 : MeasCor    = %i", "", corrected(check.Front_2));
    LOG_ERROR("%65sAsked      = %i", "", expected(check.Front_2));
    LOG_ERROR("%46sPosition Back_2  : MeasCor    = %i", "", corrected(check.Back_2));
    LOG_ERROR("%65sAsked      = %i", "", expected(check.Back_2) + racked);
    LOG_ERROR("%46sAsked_Racking             = %i", "", asked);
    LOG_ERROR("%46sRacking_cor               = %i", "", measured(check.Front_2, check.Back_2));
}
