/*
 * Sends commands to components by one of two routes, chosen by is_Machine_Running. Outside a run
 * the command goes through an exchange that waits for the answer, and the status is then checked
 * for a timeout. During a run a builder makes the command, and send_AtOnce has send_Now call it
 * under the command lock with the buffer to fill. set_Dir_Static has only the first route.
 */
#include "comm/Component_General.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Manage.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Work.h"

// During a run: sends what build() returns. -1 while the run is starting and no buffer takes commands.
template <class Build> static i32 send_AtOnce(Build build) {
    // The builder runs only when a buffer takes commands, so its side effects don't happen when
    // the result is -1.
    return send_Now([&](i32 buffer, T_Chain& chain) { chain.add(build(buffer)); }) ? 0 : -1;
}

i32 set_Out_General(u16 ID_St, u8 State) {
    const u64 Slaves = boards_of(ID_St);
    if (!is_Machine_Running()) return confirm_Timeout(set_Out_Static(ID_St, State), Slaves);
    return send_AtOnce([&](i32 buffer) {
        // Marked inside the builder: under the command lock, and not at all when nothing can be
        // sent.
        Switched_By_Hand[ID_St] = 1;
        return cmd_Out(buffer, ID_St, State);
    });
}

i32 set_Dac_General(u16 ID_St, i16 Value) {
    const u64 Slaves = boards_of(ID_St);
    if (!is_Machine_Running()) return confirm_Timeout(set_Out_Analog_Static(ID_St, Value), Slaves);
    return send_AtOnce([&](i32 buffer) {
        return cmd_setOut_Analog(buffer, Slaves, 0, ID_St, POS_NOW, static_cast<u16>(Value));
    });
}

// `failed` serves only the route during a run. Outside one, a failure comes back as the status.
i32 move_Mot_General(u16 ID_St, i16 Target, i16 Vel, u8 Ramp, u8 Mode, T_CmdHandler failed) {
    const u64 Slaves = boards_of(ID_St);
    if (!is_Machine_Running())
        return confirm_Timeout(move_Mot_Static(ID_St, Target, Vel, Ramp, Mode != 0), Slaves);
    return send_AtOnce([&](i32 buffer) {
        // The last argument replaces cmd_Move's default ANSWER_WANTED, so the run doesn't wait for
        // this move.
        T_CmdEntry* move = cmd_Move(buffer, ID_St, Target, static_cast<u16>(Vel), Ramp, Mode, 0);
        // A command with a handler keeps its entry until the pass ends: in a long stop many moves would fill the buffer.
        if (CmdStruct[buffer].NbCmd_Used < NB_CMD / 2) move->pFn_AnsErr = failed;
        return move;
    });
}

i32 set_Mot_Torque_General(u16 ID_St, u8 On) {
    const u64 Slaves = boards_of(ID_St);
    if (!is_Machine_Running()) return confirm_Timeout(set_Mot_EnableTorque_Static(ID_St, On), Slaves);
    return send_AtOnce(
        [&](i32 buffer) { return cmd_setMot_EnableTorque(buffer, Slaves, 0, ID_St, POS_NOW, On); });
}

i32 set_Mot_Vel_General(u16 ID_St, u8 Dir, u16 Vel, u8 Ramp) {
    const u64 Slaves = boards_of(ID_St);
    if (!is_Machine_Running()) return confirm_Timeout(set_Mot_Vel_Static(ID_St, Dir, Vel, Ramp), Slaves);
    return send_AtOnce(
        [&](i32 buffer) { return cmd_setMot_Vel(buffer, Slaves, 0, ID_St, POS_NOW, Dir, Vel, Ramp); });
}

// ---- Shock sensor

// Near the ends of the bed the reversing carriage itself causes shocks, so the boards watch only the needles between.
static T_CmdEntry* build_Conf_Shock(i32 buffer, u16 Encoder) {
    const u64 Slaves = boards_of(Encoder);
    const bool front = (Slaves & boards_of(SEL_COUNT_F)) != 0;
    const i32 Offset = front ? Sel_All.Offset_F : Sel_All.Offset_B;
    // Cuts NbValues counts off both ends of the range, then shifts it by the offset of this side.
    // With NbValues 10, NbNeedles 500, SelCnt_Dist 20 and Offset 3, the board watches from 14 to
    // 513.
    return cmd_setConf_Shock(buffer, Slaves, ANSWER_WANTED, static_cast<u16>(Shock.NbValues + 1 + Offset),
                             static_cast<u16>(Mc.NbNeedles + Sel_All.SelCnt_Dist - Shock.NbValues + Offset));
}

i32 set_Conf_Shock() {
    static constexpr u16 ENCODERS[] = {CAR_BOARD_ENC_F, CAR_BOARD_ENC_B};
    if (is_Machine_Running())
        return send_AtOnce([](i32 buffer) {
            T_Chain chain;
            for (const u16 Encoder : ENCODERS)
                if (component_exists(Encoder)) chain.add(build_Conf_Shock(buffer, Encoder));
            // The head of this inner chain is enough: send_AtOnce adds it to its own, so both
            // boards' commands are sent together.
            return chain.pFirst;
        });

    for (const u16 Encoder : ENCODERS) {
        if (!component_exists(Encoder)) continue;
        T_StaticAnswer Answer;
        const i32 Status = exchange_Static(
            WAIT_CONF, [&](i32 buffer) { return build_Conf_Shock(buffer, Encoder); }, &Answer);
        if (Status == 0) continue;
        // A timeout has been dealt with by show_Timeout. Another status is a negated error code,
        // so -37 raises alarm 37.
        if (show_Timeout(Status, Answer.Slaves) != ANS_ERR_TIMEOUT)
            disp_Alarm_Generic(static_cast<u16>(-Status), boards_of(Encoder));
        return Status;
    }
    return 0;
}

i32 set_Dir_Static(u8 DirIndexMask) {
    T_StaticAnswer Answer;
    const i32 Status = exchange_Static(
        WAIT_INPUT,
        [=](i32 buffer) {
            return cmd_setDir(buffer, Broadcast[CAN_A].Mask, ANSWER_WANTED, POS_NOW, DirIndexMask);
        },
        &Answer, DirIndexMask);
    // show_Timeout gets the unfiltered status first; after that, missing_Only lets an error answer
    // count as done.
    return missing_Only(show_Timeout(Status, Answer.Slaves));
}
