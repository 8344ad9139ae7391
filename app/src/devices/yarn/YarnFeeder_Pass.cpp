// Tensions and modes of the feeders in a run.
//
// While its guide works, a feeder has the tension that the program set last, or the configured one when the program has
// set none. While the guide rests, the feeder holds the yarn with the standby tension. What the program sets holds until
// it sets something else, also while the guide rests; only a ramp ends there.
//
// YF.State has both: in Work, StBy and Back the tensions for a working guide, in Work_Val, StBy_Val and Back_Val what the
// board was told last. Only values that differ from the last ones are sent.
#include "Clock.h"
#include "Log.h"
#include "comm/PassCommands.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/yarn/YarnFeeder.h"
#include "hmi/HMI_Busy.h"
#include "hmi/Questions.h"
#include "program/MDP.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <utility>

static bool is_Fitted(i32 feeder) { return component_exists(YARN_FEEDER_1 + feeder - 1); }
static i32 value_of(i32 tension) { return get_ParamValue(static_cast<u16>(tension)); }

i32 OffsetTension_YF(i32 feeder, i32 tension) { // no tension gets below 0
    const i32 value = value_of(tension);
    return value < 1 ? 0 : std::max(-value, YF_All.OffsetTension + YF[feeder].OffsetTension);
}
static i32 effective(i32 feeder, i32 tension) {
    return value_of(tension) + OffsetTension_YF(feeder, tension);
}

static i32 work_Tension(const T_YF& feeder) {
    return feeder.WorkTension > 0 ? feeder.WorkTension : YF_All.WorkTension;
}
static i32 back_Tension(const T_YF& feeder) {
    return feeder.BackTension > 0 ? feeder.BackTension : YF_All.BackTension;
}

// ---- Outside passes

i32 init_YarnFeeder(i32 slot, u8 answer) {
    i32 result = 0;
    const auto note = [&](i32 status) {
        if (result == 0) result = status;
    };
    note(set_Conf_YF_General(answer));
    note(set_YF_Calibrate_General(YARN_FEEDER_1, answer));
    if (YF_All.With) sleep_ms(500);
    const i32 tension = slot == YF_STANDBY ? +YF_All.StByTension
                        : slot == YF_WORK  ? +YF_All.WorkTension
                        : slot == YF_BACK  ? +YF_All.BackTension
                                           : 0;
    note(set_YF_Tension_All_General(slot, tension, answer));
    note(set_YF_Mode_All_General(slot, answer));
    return result;
}

u16 hmi_Init_YarnFeeder_All() {
    return hmi_Init_Device(MENU_YARN_FEEDERS, [] {
        const i32 status = init_YarnFeeder(YF_STANDBY, 1);
        end_init();
        if (status != 0) get_Msg_Confirmation(TXT_INIT_FEEDERS, TXT_PRESS_OK, ASK_OK);
        return 0;
    });
}

static bool has_Guide(const T_YF& feeder) { return feeder.YG >= 1 && feeder.YG <= YG_All.Nb; }

static void build_Start(i32 buffer, i32 f, bool with_length, T_Chain& chain) {
    T_YF& feeder = YF[f];
    const auto set = [&](i32 slot, i32 tension) {
        const i32 offset = OffsetTension_YF(f, tension);
        chain.add(cmd_YF_Set_Tension(buffer, ANSWER_WANTED, f, POS_NOW, slot, tension + offset));
        set_YF_Tension_State(f, slot, tension, offset);
    };
    if (is_YF_CALIBRATED())
        chain.add(cmd_YF_Calibrate(buffer, ANSWER_WANTED, static_cast<u16>(YARN_FEEDER_1 + f - 1)));
    set(YF_WORK, work_Tension(feeder));
    set(YF_STANDBY, YF_All.StByTension);
    feeder.Prog_Set = 0;
    set(YF_BACK, has_Guide(feeder) ? +YF_All.StByTension : back_Tension(feeder));
    feeder.State.Back = back_Tension(feeder);
    feeder.State.Mode = !has_Guide(feeder) ? 0 : YF_All.Type == 1 ? YF_WORK : YF_BACK;
    chain.add(cmd_YF_Set_Mode(buffer, ANSWER_WANTED, f, POS_NOW, feeder.State.Mode));
    if (!with_length) return;
    chain.add(cmd_YF_Reset_LFA(buffer, ANSWER_WANTED, f, POS_NOW));
    set_YF_LFA_Value(f, 0);
}

// The first pass sends all settings again: a feeder has refused them at the start, or a saved panel goes on.
static bool Send_Again;

i32 init_YarnFeeder_4_Knitting() {
    Send_Again = false;
    if (!YF_All.With || !YF_All.Coupled) return 0;
    constexpr u32 EACH = 20000000, MORE = 100000000; // sixths of microseconds
    bool told = false;
    const auto tell = [&](i32 status) { // only the first failure; the machine knits without the feeders
        if (status != 0 && !told) get_Msg_Confirmation(TXT_INIT_FEEDERS, TXT_PRESS_OK, ASK_OK);
        told |= status != 0;
        Send_Again = told;
    };
    for (const u16 board : {YARN_FEEDER_1, YARN_FEEDER_7}) {
        if (!component_exists(board)) continue;
        tell(cmd_YF_Set_Conf_Static(board, YF_All.Nb));
        sleep_ms(500);
    }
    const bool with_length = LFA_allowed();
    tell(exchange_Static((EACH * static_cast<u32>(YF_All.Nb) + MORE) / 6, [&](i32 buffer) {
        T_Chain chain;
        for (i32 f = 1; f <= YF_All.Nb; f++) {
            init_YF_Evol(f);
            if (is_Fitted(f) && YF[f].Coupled) build_Start(buffer, f, with_length, chain);
        }
        return chain.pFirst;
    }));
    return 0;
}

void go_On_YarnFeeders(const T_YF_Run (&saved)[13]) {
    for (i32 f = 1; f <= YF_All.Nb; f++) {
        YF[f].LFA = NO_REFERENCE; // the boards have begun to count anew
        if (!saved[f].Prog_Set) continue;
        static_cast<T_YF_Run&>(YF[f]) = saved[f];
        Send_Again = true;
    }
}

// ---- Passes

struct T_Slot {
    i32 &Tension, &Sent;
};
static T_Slot slot_of(T_YF_Setting& setting, i32 mode) { // the one that a mode works with
    if (mode == YF_WORK) return {setting.Work, setting.Work_Val};
    if (mode == YF_BACK) return {setting.Back, setting.Back_Val};
    return {setting.StBy, setting.StBy_Val};
}

// In the current mode, while the guide works.
static i32 working_Tension(T_YF& feeder) {
    const i32 mode = feeder.State.Mode;
    return feeder.Prog_Set   ? slot_of(feeder.State, mode).Tension
           : mode == YF_WORK ? work_Tension(feeder)
           : mode == YF_BACK ? back_Tension(feeder)
                             : +YF_All.StByTension;
}

static u16 place_of(const T_YF_Setting& setting) {
    return setting.Pos ? setting.Pos : after_Reversal(cnt_of_mm(10));
}

static void send_Tension(T_CmdEntry** tail, i32 f, u16 position, i32 slot, i32 tension) {
    if (is_Fitted(f))
        append_Cmd(
            tail, cmd_YF_Set_Tension(CmdManage.CALC_CurrentIndex, ANSWER_WANTED, f, position, slot, tension));
}
static void send_Mode(T_CmdEntry** tail, i32 f, u16 position, i32 mode) {
    if (is_Fitted(f))
        append_Cmd(tail, cmd_YF_Set_Mode(CmdManage.CALC_CurrentIndex, ANSWER_WANTED, f, position, mode));
    YF[f].State.Mode = mode;
}

// Also a guide that goes home at the end of the pass.
static bool is_Working(i32 guide) {
    const T_YG& yg = YG[guide];
    if (!YG_All.Enable || !yg.Enabled || !Sample.Data[Sample.Current].YG[guide].Used) return false;
    const i16 end = calc_Pass().YG_Pos_EndOfKnit[guide];
    return YG_All.With_Motor ? end != 0 && end != yg.Mot.Pos : is_At_Stop(yg);
}

static void rest(T_CmdEntry** tail, i32 f) {
    T_YF& feeder = YF[f];
    T_YF_Setting& state = feeder.State;
    const T_YF_Pass& pass = calc_Pass().YF[f];
    const u16 position = place_of(pass.Set[0]);
    feeder.Evol = {};
    // A resting feeder is in mode YF_BACK, and still is when the guide comes back: what the program has set moves there.
    if (state.Mode == YF_WORK) state.Back = state.Work;
    for (i32 i = 0; i < pass.Nb; i++) {
        const i32 tension = std::max(pass.Set[i].Work, pass.Set[i].Back);
        if (tension < 0) continue;
        state.Back = tension;
        feeder.Prog_Set = 1;
    }
    const i32 standby = effective(f, YF_All.StByTension);
    if (state.Back_Val != standby) send_Tension(tail, f, position, YF_BACK, standby);
    state.Back_Val = standby;
    if (state.Mode != YF_BACK) send_Mode(tail, f, position, YF_BACK);
}

static void set_Alone(T_YF_Pass& pass, const T_YF_Setting& state, i32 tension) {
    pass.Set[0] = state;
    slot_of(pass.Set[0], state.Mode).Tension = tension;
    pass.Nb = 1;
}

// The tension changes row by row from Start_Value to the target. False: the ramp has no rows, and this pass sends
// nothing.
static bool advance_Ramp(T_YF& feeder, T_YF_Pass& pass) {
    auto& ramp = feeder.Evol;
    const i32 row = Work.Row_Count;
    if (!ramp.Start_Row) {
        ramp.Start_Row = row;
        ramp.End_Row += row;
    }
    if (pass.Nb > 0) return true;
    if (value_of(ramp.Target) != ramp.Target_Value) { // the operator changed it
        ramp.Start_Row = row;
        ramp.Target_Value = value_of(ramp.Target);
        ramp.Start_Value = value_of(slot_of(feeder.State, feeder.State.Mode).Tension);
    }
    if (ramp.Start_Row >= row) return true;
    if (ramp.End_Row <= ramp.Start_Row) {
        ramp = {};
        return false;
    }
    i32 tension = ramp.Start_Value + (row - ramp.Start_Row) * (ramp.Target_Value - ramp.Start_Value) /
                                         (ramp.End_Row - ramp.Start_Row);
    if (ramp.End_Row <= row) {
        tension = ramp.Target; // the reference itself: later changes of the value count
        ramp = {};
    }
    set_Alone(pass, feeder.State, tension);
    return true;
}

static void send_Setting(T_CmdEntry** tail, i32 f, T_YF_Setting wanted) {
    T_YF_Setting& state = YF[f].State;
    const u16 position = place_of(wanted);
    for (const i32 slot : {YF_WORK, YF_STANDBY, YF_BACK}) {
        const i32 reference = slot_of(wanted, slot).Tension, tension = effective(f, reference);
        if (reference < 0) continue;
        const T_Slot last = slot_of(state, slot);
        if (tension != last.Sent || reference != last.Tension) send_Tension(tail, f, position, slot, tension);
        last.Tension = reference;
        last.Sent = tension;
    }
    if (wanted.Mode != YF_MODE_NONE && wanted.Mode != state.Mode) send_Mode(tail, f, position, wanted.Mode);
}

// Reads the length counter at the end of the pass, if the program measures the yarn.
static void read_Length(T_CmdEntry** tail, i32 f) {
    const T_CmdStruct& pass = calc_Pass();
    const i32 mode = pass.YF[f].LFA_Mode;
    if ((mode != 0 && mode != 2) || !is_Fitted(f)) return;
    const i32 end = pass.DirIndexMask ? pass.CarPos_R + 1 : pass.CarPos_L - 1;
    T_CmdEntry* command =
        append_Cmd(tail, cmd_YF_Read_LFA(CmdManage.CALC_CurrentIndex, f, static_cast<u16>(end)));
    command->pFn_AnsOK = command->pFn_AnsErr = mode == 0 ? manage_YF_LFA_NewRef : manage_YF_LFA_Stitch_NewRef;
}

i32 calc_YarnFeeder(T_CmdEntry** tail) {
    if (!YF_All.With || !YF_All.Coupled) return 0;
    const bool again = std::exchange(Send_Again, false);
    for (i32 f = 1; f <= YF_All.Nb; f++) {
        if (!YF[f].Coupled || !has_Guide(YF[f])) continue;
        if (again) send_Setting(tail, f, std::exchange(YF[f].State, {YF_MODE_NONE, -1, -1, -1}));
        if (!is_Working(YF[f].YG)) {
            rest(tail, f);
            continue;
        }
        T_YF_Pass& pass = calc_Pass().YF[f];
        T_YF_Setting& state = YF[f].State;
        read_Length(tail, f);
        if (YF[f].Evol.Active && !advance_Ramp(YF[f], pass)) continue;
        const i32 tension = working_Tension(YF[f]);
        if (pass.Nb > 0)
            YF[f].Prog_Set = 1;
        else if (effective(f, tension) != slot_of(state, state.Mode).Sent)
            set_Alone(pass, state, tension);
        for (i32 i = 0; i < pass.Nb; i++) send_Setting(tail, f, pass.Set[i]);
    }
    return 0;
}

u8 set_YarnFeeder_tension(T_CmdEntry** link, i32 guide, u8 from_trap) {
    if (!YF_All.With || !YF_All.Coupled) return 0;
    i32 f = 1;
    while (f <= YF_All.Nb && !(is_Fitted(f) && YF[f].Coupled && YF[f].YG == guide)) f++;
    if (f > YF_All.Nb) return 0;
    my_assert_Text(link, "ppCmd");
    i32 tension = YF_All.StByTension;
    if (from_trap) {
        const T_YF_Pass& pass = calc_Pass().YF[f];
        tension = working_Tension(YF[f]);
        for (i32 i = 0; i < pass.Nb; i++) {
            if (pass.Set[i].Pos || pass.Set[i].Back <= 0) continue;
            tension = pass.Set[i].Back;
            break;
        }
    }
    YF[f].State.Back_Val = -1; // not sent by a pass: the next one that uses the slot sets it again
    *link = cmd_YF_Set_Tension(CmdManage.CALC_CurrentIndex, ANSWER_WANTED, f, POS_NOW, YF_BACK,
                               effective(f, tension));
    return 1;
}
