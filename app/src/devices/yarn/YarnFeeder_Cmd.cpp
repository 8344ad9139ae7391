/*
 * Builds the bus commands of the yarn feeders and carries them out. The builders only fill in a
 * command for a buffer, so the pass code can chain them with positions of its own, while the
 * exchanges here use POS_NOW. The _Static functions wait for the board's answer; the _General ones
 * wait or send at once, depending on whether the machine runs. Status 0 means success, but also
 * that there was no board to talk to. The _All functions go through the feeders and record in
 * YF[].State what went through with status 0.
 */
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/Messages.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/yarn/YarnFeeder.h"
#include "program/MDP.h"
#include "records/Trouble.h"
#include "records/Work.h"

// Microseconds: 15 s for the set-up of a board, 10 s for a command to one feeder.
static constexpr u32 WAIT_SET_UP = 15000000, WAIT_FEEDER = 10000000;
static constexpr i32 LENGTH_COUNTER = 2; // the value that Reset_LFA and Read_LFA address

// Feeders count from 1, so feeder 3 becomes YARN_FEEDER_1 + 2. read_LFA_Value in
// YarnFeeder_Length.cpp turns the component back into the feeder number.
static u16 id_of(i32 feeder) { return static_cast<u16>(YARN_FEEDER_1 + feeder - 1); }

template <class... Fields>
static T_CmdEntry* build(i32 buffer, u16 component, i32 function, Fields... fields) {
    return build_Cmd(buffer, boards_of(component), MT_YARN_FEEDER, function, {fields...});
}

// nb is a parameter because the calibration page first sends 0 and then the real number of
// feeders.
static T_CmdEntry* cmd_YF_Set_Conf(i32 buffer, u8 function, u16 component, i32 nb) {
    return build(buffer, component, function, W(YF_All.Type), W(nb));
}
T_CmdEntry* cmd_YF_Set_Tension(i32 buffer, u8 function, i32 feeder, u16 position, i32 slot, i32 tension) {
    return build(buffer, id_of(feeder), function | 3, W(id_of(feeder)), W(position), W(tension), B(slot));
}
T_CmdEntry* cmd_YF_Set_Mode(i32 buffer, u8 function, i32 feeder, u16 position, i32 mode) {
    return build(buffer, id_of(feeder), function | 4, W(id_of(feeder)), W(position), B(mode));
}
T_CmdEntry* cmd_YF_Reset_LFA(i32 buffer, u8 function, i32 feeder, u16 position) {
    return build(buffer, id_of(feeder), function | 6, W(id_of(feeder)), W(position), B(LENGTH_COUNTER), W(0),
                 W(0));
}
// Takes no function flags, unlike the other builders: a reading is of use only with its answer.
T_CmdEntry* cmd_YF_Read_LFA(i32 buffer, i32 feeder, u16 position) {
    return build(buffer, id_of(feeder), ANSWER_WANTED | 7, W(id_of(feeder)), W(position), B(LENGTH_COUNTER));
}
T_CmdEntry* cmd_YF_Calibrate(i32 buffer, u8 function, u16 component) {
    return build(buffer, component, function | 9, W(component), W(POS_NOW));
}

// ---- Immediate exchanges

i32 cmd_YF_Set_Conf_Static(u16 component, i32 nb) {
    if (!component_exists(component)) return 0;
    return exchange_Static(WAIT_SET_UP,
                           [&](i32 buffer) { return cmd_YF_Set_Conf(buffer, ANSWER_WANTED, component, nb); });
}
i32 cmd_YF_Calibrate_Static(u16 component, u64 slaves) {
    // slaves only decides whether anything is sent; the address comes from component.
    if (!component_exists(component) || !slaves) return 0;
    return exchange_Static(WAIT_FEEDER,
                           [&](i32 buffer) { return cmd_YF_Calibrate(buffer, ANSWER_WANTED, component); });
}
static i32 cmd_YF_Reset_LFA_Static(i32 feeder) {
    if (!boards_of(id_of(feeder))) return 0;
    return exchange_Static(
        WAIT_FEEDER, [&](i32 buffer) { return cmd_YF_Reset_LFA(buffer, ANSWER_WANTED, feeder, POS_NOW); });
}
static i32 cmd_YF_Read_LFA_Static(i32 feeder, i32* value) {
    if (!boards_of(id_of(feeder))) return 0;
    T_StaticAnswer answer;
    const i32 status = exchange_Static(
        WAIT_FEEDER, [&](i32 buffer) { return cmd_YF_Read_LFA(buffer, feeder, POS_NOW); }, &answer);
    // The counter comes as two 16-bit halves, the high one first: 1 and 5 give 65536 + 5 = 65541.
    // The shift is done unsigned so that a set top bit can't overflow. After a failure *value
    // keeps what it had.
    if (status == 0) *value = static_cast<i32>(static_cast<u32>(answer.Word(2)) << 16 | answer.Word(4));
    return status;
}

// Outside runs waits for the board's answer. During a run the command is sent at once, and the result is always 0.
template <class Build> static i32 exchange_General(u8 answer, Build command, u32 timeout = WAIT_FEEDER) {
    // The work thread waits even during a run. In this branch `answer` has no effect, as
    // ANSWER_WANTED is always set.
    if (!is_Machine_Running() || Is_Work_Thread)
        return exchange_Static(timeout, [&](i32 buffer) { return command(buffer, ANSWER_WANTED); });
    send_Now([&](i32 buffer, T_Chain& chain) { chain.add(command(buffer, answer ? ANSWER_WANTED : u8{0})); });
    return 0;
}

i32 set_Conf_YF_General(u8 answer) {
    i32 status = 0;
    for (const u16 component : {YARN_FEEDER_1, YARN_FEEDER_7}) {
        if (!component_exists(component)) continue;
        const auto command = [&](i32 buffer, u8 function) {
            return cmd_YF_Set_Conf(buffer, function, component, YF_All.Nb);
        };
        const i32 board_Status = exchange_General(answer, command, WAIT_SET_UP);
        // Keeps the first error, but the second board still gets its set-up when the first one
        // fails.
        if (status == 0) status = board_Status;
    }
    return status;
}
i32 set_YF_Calibrate_General(u16 component, u8 answer) {
    if (!component_exists(component)) return 0;
    return exchange_General(
        answer, [&](i32 buffer, u8 function) { return cmd_YF_Calibrate(buffer, function, component); });
}
i32 set_YF_Mode_General(i32 feeder, i32 mode, u8 answer) {
    if (!boards_of(id_of(feeder))) return 0;
    return exchange_General(answer, [&](i32 buffer, u8 function) {
        return cmd_YF_Set_Mode(buffer, function, feeder, POS_NOW, mode);
    });
}
i32 set_YF_Tension_General(i32 feeder, i32 slot, i32 tension, u8 answer) {
    if (!boards_of(id_of(feeder))) return 0;
    return exchange_General(answer, [&](i32 buffer, u8 function) {
        return cmd_YF_Set_Tension(buffer, function, feeder, POS_NOW, slot, tension);
    });
}
i32 reset_YF_LFA_General(i32 feeder) {
    // Outside a run the status goes through confirm_Timeout together with the feeder's boards;
    // during a run there is no status to confirm.
    if (!is_Machine_Running())
        return confirm_Timeout(cmd_YF_Reset_LFA_Static(feeder), boards_of(id_of(feeder)));
    return exchange_General(
        1, [&](i32 buffer, u8 function) { return cmd_YF_Reset_LFA(buffer, function, feeder, POS_NOW); });
}
i32 read_YF_LFA_General(i32 feeder, i32* value) {
    // Only this branch fills *value. During a run the function returns without having stored a
    // length, so callers must not take 0 as a sign of a fresh reading.
    if (!is_Machine_Running())
        return confirm_Timeout(cmd_YF_Read_LFA_Static(feeder, value), boards_of(id_of(feeder)));
    return exchange_General(1, [&](i32 buffer, u8) { return cmd_YF_Read_LFA(buffer, feeder, POS_NOW); });
}

// ---- All of them

template <class Set> static i32 set_All(Set set) {
    i32 result = 0;
    u64 silent = 0; // boards that didn't answer: each of their feeders would cost the full waiting time
    for (i32 f = 1; f <= YF_All.Nb; f++) {
        // `&` binds tighter than `||`: a feeder is skipped when it isn't fitted or when one of its
        // boards is already in `silent`.
        if (!component_exists(id_of(f)) || boards_of(id_of(f)) & silent) continue;
        const i32 status = set(f);
        // If feeder 1 times out, the others on its board are passed over, and feeders on another
        // board still get their turn. Other errors don't silence a board.
        if (status == ANS_ERR_TIMEOUT) silent |= boards_of(id_of(f));
        if (result == 0) result = status;
    }
    return result;
}

i32 set_YF_Tension_All_General(i32 slot, i32 tension, u8 answer) {
    return set_All([&](i32 f) {
        const i32 status = set_YF_Tension_General(f, slot, tension, answer);
        // Recorded only after status 0, so a refused tension leaves the old state. During a run 0
        // may merely mean that the command has been handed over.
        if (status == 0) set_YF_Tension_State(f, slot, tension, 0);
        return status;
    });
}

i32 set_YF_Mode_All_General(i32 mode, u8 answer) {
    return set_All([&](i32 f) {
        // Feeders without a coupled guide get mode 0, whatever mode was asked for, and their
        // record says so, too.
        const i32 own_Mode = YF[f].Coupled ? mode : 0, status = set_YF_Mode_General(f, own_Mode, answer);
        if (status == 0) YF[f].State.Mode = own_Mode;
        return status;
    });
}

void set_YF_Tension_State(i32 feeder, i32 slot, i32 tension, i32 offset) {
    T_YF_Setting& state = YF[feeder].State;
    // Keeps both the tension as given, which may refer to a parameter, and the number it stands
    // for now. With a parameter value of 30 and an offset of -5, Work keeps the reference and
    // Work_Val becomes 25. The passes compare both to find out what has to be sent again. A slot
    // other than the three changes nothing.
    const i32 value = get_ParamValue(static_cast<u16>(tension)) + offset;
    if (slot == YF_WORK) state.Work = tension, state.Work_Val = value;
    if (slot == YF_STANDBY) state.StBy = tension, state.StBy_Val = value;
    if (slot == YF_BACK) state.Back = tension, state.Back_Val = value;
}

void set_YF_LFA_Value(i32 feeder, i32 value) {
    if (feeder < 1 || feeder > YF_All.Nb) return;
    // The stored length is the reference from which manage_YF_LFA_Stitch_NewRef works out what the
    // next pass has taken. A negative value is not stored: the old reference stays, the carriage
    // stops and the operator gets an alarm.
    if (value >= 0) {
        YF[feeder].LFA = value;
        return;
    }
    LOG_ERROR("Incohérence mesure LFA\n");
    stop_Carriage();
    manage_Disp_Alarm_Ins_Appl(APPL_YARN_LENGTH);
}
