/*
 * Wraps single commands in exchange_Static: each function passes a maximum wait and a builder,
 * which is called with the buffer and returns the command or the head of a small chain. Functions
 * that read a value from the answer or need exactly one board go through ask; others call
 * exchange_Static directly and accept a component on several boards. home and move add what
 * homings and moves have in common: reading the reported value, and keeping the racking position.
 * The two handlers at the end are called from the input side and send nothing.
 */
#include "comm/Component_Static.h"
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/MT_Errors.h"
#include "comm/MT_Generic_In.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "records/Alarms.h"
#include "records/Racking.h"

// One command to one board.
template <class Build>
static i32 ask(u16 ID_St, u32 Timeout, Build build, T_StaticAnswer* pAnswer = nullptr) {
    // One T_StaticAnswer holds one board's answer, so a mask with no board or several is a broken
    // precondition here. Callers that can meet such a mask must test it first.
    my_assert_Text(get_NbSlavesFromMask(boards_of(ID_St)) == 1, "get_NbSlavesFromMask(Slv) == 1");
    return exchange_Static(Timeout, build, pAnswer);
}

// ---- Inputs and outputs

i32 get_In_Static(u16 ID_St) {
    const u64 Slaves = boards_of(ID_St);
    // Tested before ask, so that a wrongly configured component gives a log entry and a status
    // instead of a failed assertion.
    if (get_NbSlavesFromMask(Slaves) != 1) {
        LOG_ERROR("get_In_Static : ID_St = %u = %s   Slave: %08llX", ID_St, get_Component_Name(ID_St),
                  static_cast<unsigned long long>(Slaves));
        return -898;
    }
    T_StaticAnswer Answer;
    const i32 Status = ask(
        ID_St, WAIT_INPUT, [&](i32 buffer) { return cmd_getIn(buffer, Slaves, ID_St, POS_NOW); }, &Answer);
    // The value starts at byte 2 of the answer, behind the index word. Only its lowest bit counts:
    // 0x03 gives 1. Values are never negative, so they can't be confused with a status.
    return Status != 0 ? Status : Answer.P[2] & 1;
}

i32 get_In_Analog_Static(u16 ID_St) {
    T_StaticAnswer Answer;
    const i32 Status = ask(
        ID_St, WAIT_INPUT,
        [&](i32 buffer) { return cmd_getIn_Analog(buffer, boards_of(ID_St), ID_St, POS_NOW); }, &Answer);
    // The unsigned word keeps large readings positive: 0xFFFF returns 65535, not -1, which would
    // look like an error code.
    return Status != 0 ? Status : Answer.Word(2);
}

i32 set_Out_Static(u16 ID_St, u8 State) {
    // A component on no board counts as done. This must come before ask, whose assertion demands
    // one board.
    if (boards_of(ID_St) == 0) return 0;
    return ask(ID_St, WAIT_OUTPUT, [&](i32 buffer) { return cmd_Out(buffer, ID_St, State, ANSWER_WANTED); });
}

i32 set_Out_Analog_Static(u16 ID_St, i16 Value) {
    const u64 Slaves = boards_of(ID_St);
    if (Slaves == 0) return 0;
    return ask(ID_St, WAIT_OUTPUT, [&](i32 buffer) {
        return cmd_setOut_Analog(buffer, Slaves, ANSWER_WANTED, ID_St, POS_NOW, static_cast<u16>(Value));
    });
}

// ---- Motors

i32 set_Mot_EnableTorque_Static(u16 ID_St, u8 On) {
    const u64 Slaves = boards_of(ID_St);
    if (Slaves == 0) return 0;
    // Goes past ask on purpose of the mask: a component on more than one board is allowed here.
    return exchange_Static(WAIT_OUTPUT, [&](i32 buffer) {
        return cmd_setMot_EnableTorque(buffer, Slaves, ANSWER_WANTED, ID_St, POS_NOW, On);
    });
}

i32 set_Mot_Vel_Static(u16 ID_St, u8 Dir, u16 Vel, u8 Ramp) {
    const u64 Slaves = boards_of(ID_St);
    if (Slaves == 0) return 0;
    return exchange_Static(WAIT_INPUT, [&](i32 buffer) {
        return cmd_setMot_Vel(buffer, Slaves, ANSWER_WANTED, ID_St, POS_NOW, Dir, Vel, Ramp);
    });
}

// Torque first; once that is on, the board finds the phase.
i32 Mot_Autophasing_Static(u16 ID_St) {
    // A motor that the machine doesn't have counts as done, so callers needn't ask first.
    if (!component_exists(ID_St)) return 0;
    const u64 Slaves = boards_of(ID_St);
    my_assert_Text(get_NbSlavesFromMask(Slaves) == 1, "get_NbSlavesFromMask(Component[ID_St].Mask) == 1");
    return exchange_Static(WAIT_TRAVEL, [&](i32 buffer) {
        T_CmdEntry* pCmd = cmd_setMot_EnableTorque(buffer, Slaves, ANSWER_WANTED, ID_St, POS_NOW, 1);
        // Chained behind the torque command's good answer. If the torque is refused, the phase
        // search isn't sent. The one WAIT_TRAVEL covers both steps.
        after(pCmd, cmd_Mot_Autophasing(buffer, ID_St));
        return pCmd;
    });
}

// Homing. For the carriage motor the builder sets a handler that is meant for passes: it is removed, so that
// exchange_Static sets its own, which ends the wait.
template <class Build> static i32 home(u16 ID_St, i16* pValue, bool last_word, Build build) {
    T_StaticAnswer Answer;
    const i32 Status = ask(
        ID_St, WAIT_TRAVEL,
        [&](i32 buffer) {
            T_CmdEntry* pCmd = build(buffer);
            pCmd->pFn_AnsOK = nullptr;
            return pCmd;
        },
        &Answer);
    // With last_word the value is read from the end: an answer of 6 bytes gives Word(4), one of 4
    // bytes Word(2). A shorter one falls back to Word(2).
    const i32 at = last_word && Answer.NbP >= 4 ? Answer.NbP - 2 : 2;
    // The cast restores the sign: 0xFFFE becomes -2. A failure writes 0, so the caller must look
    // at the status to tell it from a real 0.
    if (pValue) *pValue = Status == 0 ? static_cast<i16>(Answer.Word(at)) : i16{0};
    return Status;
}

i32 init_Mot_Static(u16 ID_St, u8 Dir, i16* pValue) {
    return home(ID_St, pValue, false, [&](i32 buffer) {
        return cmd_Init_Mot(buffer, boards_of(ID_St), ANSWER_WANTED, ID_St, POS_NOW, Dir);
    });
}
i32 init_Mot_Shifted_Static(u16 ID_St, u8 Dir, i16 Target, i16* pValue) {
    return home(ID_St, pValue, false, [&](i32 buffer) {
        return cmd_Init_Mot_Shifted(buffer, boards_of(ID_St), ANSWER_WANTED, ID_St, POS_NOW, Dir, Target);
    });
}
i32 init_Mot_Shifted_Sync_Static(u16 ID_St, u16 Sync, u8 Dir, i16 Target, i16* pValue) {
    return home(ID_St, pValue, true, [&](i32 buffer) {
        return cmd_Init_Mot_Shifted_Sync(buffer, boards_of(ID_St), ANSWER_WANTED, ID_St, Sync, POS_NOW, Dir,
                                         Target);
    });
}

i32 init_Mot_Restore_Static(u16 ID_St, i16 Position) {
    const u64 Slaves = boards_of(ID_St);
    return ask(ID_St, WAIT_TRAVEL, [&](i32 buffer) {
        T_CmdEntry* pCmd = cmd_setMot_Position(buffer, Slaves, ANSWER_WANTED, ID_St, Position);
        // Only the position command asks for an answer; the torque command has Function 0 and adds
        // none to wait for.
        together(pCmd, cmd_setMot_EnableTorque(buffer, Slaves, 0, ID_St, POS_NOW, 1));
        return pCmd;
    });
}

template <class Build> static i32 move(u16 ID_St, i16 Target, u8 Mode, Build build) {
    const i32 Status = ask(ID_St, WAIT_TRAVEL, build);
    // Racking.MotPos follows only a move that succeeded; after a failure it keeps the old value.
    // With MotPos 120 and Target -30, Mode 0 gives -30 and another Mode gives 90.
    if (Status == 0 && ID_St == RACK_MOT)
        Racking.MotPos = static_cast<i16>(Mode == 0 ? Target : Racking.MotPos + Target);
    return Status;
}

i32 move_Mot_Static(u16 ID_St, i16 Target, i16 Vel, u8 Ramp, u8 Mode) {
    return move(ID_St, Target, Mode, [&](i32 buffer) {
        return cmd_Move(buffer, ID_St, Target, static_cast<u16>(Vel), Ramp, Mode);
    });
}
i32 move_Mot_Static_2(u16 ID_St, i16 Target, i16 Vel, u8 Ramp, u8 Mode, i32 gf) {
    return move(ID_St, Target, Mode, [&](i32 buffer) {
        return cmd_MoveMot_2(buffer, boards_of(ID_St), ANSWER_WANTED, ID_St, POS_NOW, Target,
                             static_cast<u16>(Vel), Ramp, Mode, gf);
    });
}
i32 move_Mot_Sync_Static(u16 ID_St, u16 Sync, i16 Target, i16 Vel, u8 Ramp, u8 Mode) {
    return move(ID_St, Target, Mode, [&](i32 buffer) {
        return cmd_MoveMot_Sync(buffer, boards_of(ID_St), ANSWER_WANTED, ID_St, Sync, POS_NOW, Target,
                                static_cast<u16>(Vel), Ramp, Mode);
    });
}

// The position has its own pointer because it may be negative and would look like a status as a
// return value. It is 0 on each failure.
i32 get_Mot_Position_Static(u16 ID_St, i16* pPosition) {
    const u64 Slaves = boards_of(ID_St);
    *pPosition = 0;
    if (get_NbSlavesFromMask(Slaves) != 1) {
        LOG_ERROR("get_Mot_Position_Static : ID_St = %u  Slave: %08llX", ID_St,
                  static_cast<unsigned long long>(Slaves));
        return -898;
    }
    T_StaticAnswer Answer;
    const i32 Status = ask(
        ID_St, WAIT_CONF, [&](i32 buffer) { return cmd_getMot_Position(buffer, Slaves, ID_St, POS_NOW); },
        &Answer);
    if (Status == 0) *pPosition = static_cast<i16>(Answer.Word(2));
    return Status;
}

// ---- What the boards supervise. An error answer counts as done: only a missing one is a failure.

i32 resetErr_Internal_Static(u64 Slaves) {
    return missing_Only(exchange_Static(
        WAIT_TRAVEL, [&](i32 buffer) { return cmd_ResetErr_Internal(buffer, Slaves, ANSWER_WANTED); }));
}

i32 send_DisabledError(u16 ID_St) {
    const i32 Status = missing_Only(
        exchange_Static(WAIT_OUTPUT, [&](i32 buffer) { return cmd_Unwatch(buffer, ID_St, ANSWER_WANTED); }));
    // Done whatever the status, so no handler stays behind even when the board didn't answer.
    // Until the exchange has ended, the handler is still in place.
    Component[ID_St].Callback = nullptr;
    return Status;
}

// ---- Handlers on the bus reader

i32 manage_Buttons(u64, u16, u16, T_MsgRecord*) {
    Buttons.Pressed = 1;
    return 0;
}

i32 manage_DisabledError(u64, u16 ID_St, u16, T_MsgRecord*) {
    // The number comes with the report and is used as an index, so one beyond the table is
    // ignored.
    if (ID_St < NB_COMPONENT_NAMES) Component[ID_St].Callback = nullptr;
    return 0;
}
