/*
 * Lets the boards save where the yarn guides stand and put them back before the carriage starts,
 * and records where a finished pass has left them. State.Process says which step runs, and
 * State.NbWait counts the answers still owed to it. A step queues its commands through begin;
 * their handlers count NbWait down, and the last one moves Process on. With MAN pressed, the end
 * of saving leads straight to restoring, and the end of restoring back to go_On_Manual.
 * settle_Guides stands apart from this cycle and works on the guide lists of a pass.
 */
#include "carriage/GuideStates.h"
#include "Log.h"
#include "carriage/CarriageButtons.h"
#include "carriage/HandOver.h"
#include "carriage/Matching.h"
#include "comm/CmdNow.h"
#include "devices/Device.h"
#include "devices/yarn/GuideWork.h"
#include "records/Alarms.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Trouble.h"
#include <algorithm>
#include <cstdlib>

static auto& State = YG_All.Mot.State;
constexpr i32 DELAY = 1500; // ms

static i32 save_YarnGuides_Mot_State_Delayed(u32) {
    if (State.Process != YG_MOT_READY || State.NbWait != 0) return 0;
    const i32 current = CmdManage.READ_CurrentIndex, build = CmdManage.READ_BuildIndex;
    const bool no_Pass = is_Exchange() || is_Idle(); // the answers would get lost when one begins
    // A negative index must be ruled out first, since `current` then selects the buffer. While a
    // hindrance lasts, the function starts its own delay again and so looks every 1.5 s.
    if (current < 0 || build < 0 || no_Pass || CmdStruct[current].NbAns_BeforeAccel != 0 ||
        (ErrState.Motors_Stand && carriage_Turns()) || is_Device_Moving())
        start_Delay(State.idxDelayedAction, DELAY, save_YarnGuides_Mot_State_Delayed);
    else
        save_YarnGuides_Mot_State();
    return 0;
}

void delay_Save_YarnGuides() {
    if (!YG_All.With_Motor || !YG_All.Enable || State.Process != YG_MOT_READY || State.NbWait != 0) return;
    // A repeated call replaces the pending delay, so the 1.5 s count from the latest one.
    cancel_Delay(State.idxDelayedAction);
    start_Delay(State.idxDelayedAction, DELAY, save_YarnGuides_Mot_State_Delayed);
}

// Calls `build` for each guide and sends the commands that it adds. `build` returns how many answers to count in
// NbWait.
template <class Build> static void begin(i32 step, Build build) {
    send_Now([&](i32 buffer, T_Chain& chain) {
        i32 nb = 0;
        for (i32 i = 1; i <= YG_All.Nb; i++)
            if (is_Guide_Fitted(i) && YG[i].Mot.State == YG_MOT_INITIALISED) nb += build(buffer, chain, i);
        // Set while the chain is built, because the handlers count this number down. Three guides
        // to save give 3; if one of three must also be moved while restoring, it is 4.
        State.NbWait = nb;
        State.Process = nb ? step : YG_MOT_READY; // without a guide in service there is nothing to wait for
    });
}
// One handler for both outcomes: an error answer must count in NbWait too, or the step would never
// end.
static void set_Handler(T_CmdEntry* command, T_CmdHandler handler) {
    command->pFn_AnsOK = command->pFn_AnsErr = handler;
}
// `save` = 1 stores the present position in the board, 0 moves the guide back to the stored one.
static T_CmdEntry* cmd_State(i32 buffer, u16 motor, u8 save) {
    return cmd_saveMot_State(buffer, boards_of(motor), ANSWER_WANTED, motor, POS_NOW, save);
}

static i32 restore_YarnGuides_Mot_State();

// ---- Saving, one guide after the other

static i32 manage_save_YarnGuides_Mot_Pos(T_CmdEntry* command) {
    const T_MsgRecord* answer = msg_of(command->Msg_Ans);
    if (!answer) return 0;
    const u16 motor = component_of(command);
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (YG[i].Mot.ID_St == motor) // after an error answer the calculated position holds
            YG[i].Pos_Saved =
                answer->is_Error() ? YG[i].Pos_EndOfWork.load() : static_cast<i16>(answer->Word(2));
    return 0;
}

static i32 manage_save_YarnGuides_Mot_State(T_CmdEntry* command) {
    const T_MsgRecord* answer = msg_of(command->Msg_Ans);
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (YG[i].Mot.ID_St == component_of(command)) YG[i].Mot.Not_Saved = answer && answer->is_Error();
    // Only the save commands are counted; the position reads before them are not.
    if (--State.NbWait > 0) return 0;
    State.Process = YG_MOT_SAVED;
    if (!Buttons.Man) return 0;
    // Restoring moves guides, so it follows at once only if the carriage stands. Without MAN the
    // state stays SAVED until are_Guides_Ready asks for more.
    if (McState.CarMvt == CAR_MVT_STOP || McState.CarMvt == CAR_MVT_INITIALIZED)
        restore_YarnGuides_Mot_State();
    else
        LOG_ERROR("Error : save_yg_mot_state : McState.CarMvt != CAR_MVT_STOP");
    return 0;
}

i32 save_YarnGuides_Mot_State() {
    if (!YG_All.Enable || State.Process != YG_MOT_READY || State.NbWait != 0) return 0;
    T_CmdEntry* before = nullptr;
    // Makes one chain: read guide 1, save guide 1, read guide 2 and so on. after_Any lets it
    // continue after an error answer as well.
    begin(YG_MOT_SAVING, [&](i32 buffer, T_Chain& chain, i32 guide) {
        const u16 motor = YG[guide].Mot.ID_St;
        T_CmdEntry* read = cmd_getMot_Position(buffer, boards_of(motor), motor, POS_NOW);
        set_Handler(read, manage_save_YarnGuides_Mot_Pos);
        before ? after_Any(before, read) : chain.add(read);
        before = after_Any(read, cmd_State(buffer, motor, 1));
        set_Handler(before, manage_save_YarnGuides_Mot_State);
        return 1;
    });
    return 0;
}

// ---- Restoring, two guides at a time

static i32 manage_restore_YarnGuides_Mot_State(T_CmdEntry* command) {
    if (const T_MsgRecord* answer = msg_of(command->Msg_Ans); answer && answer->is_Error())
        manage_Disp_Alarm_Ins_Msg(msg_of(command->Msg_Cmd));
    // The alarm above doesn't end the step; a failed guide counts as answered.
    if (--State.NbWait > 0) return 0;
    State.Process = YG_MOT_READY;
    if (Buttons.Man)
        go_On_Manual(false);
    else
        delay_Save_YarnGuides();
    return 0;
}

// Whether the guide must still move before the pass can begin; `start`: its position then.
static bool has_Strayed(i32 guide, i16* start) {
    const i32 current = CmdManage.READ_CurrentIndex;
    if (Pass_Begun || current < 0) return false;
    *start = CmdStruct[current].YG_Pos_StartOfPass[guide];
    // -32768 means that the pass has no start position for this guide. A deviation of exactly one
    // needle is tolerated: if Per_Needle were 10 and the start 500, 510 would stay and 511 would
    // be moved.
    return *start != -32768 && std::abs(YG[guide].Pos_Saved - *start) > Cnt.Per_Needle;
}

static i32 restore_YarnGuides_Mot_State() {
    if (!YG_All.Enable || State.Process != YG_MOT_SAVED || !ErrState.Power_On) return 0;
    T_CmdEntry* before[2] = {};
    i32 n = 0;
    begin(YG_MOT_RESTORING, [&](i32 buffer, T_Chain& chain, i32 guide) {
        // Guides in service go alternately to the two chains: with 1, 2 and 4, guides 1 and 4
        // share one and 2 has the other. `last` is a reference, so assigning it extends the chain
        // for the next guide.
        T_CmdEntry*& last = before[n++ % 2];
        // If saving has failed, the board would move the guide to the position of an earlier stop: save instead.
        T_CmdEntry* restore = cmd_State(buffer, YG[guide].Mot.ID_St, YG[guide].Mot.Not_Saved);
        set_Handler(restore, manage_restore_YarnGuides_Mot_State);
        last ? after_Any(last, restore) : chain.add(restore);
        last = restore;
        i16 start;
        if (!has_Strayed(guide, &start)) return 1;
        // The move waits for the restore command, and the next guide of this chain for the move.
        // Both answers count, hence 2.
        last = after_Any(restore, move_Guide(buffer, guide, start));
        set_Handler(last, manage_restore_YarnGuides_Mot_State);
        return 2;
    });
    return 0;
}

bool are_Guides_Asked() { return State.Process == YG_MOT_SAVING || State.Process == YG_MOT_RESTORING; }

// Without this, are_Guides_Ready would go on refusing the start while an answer is missing.
void give_Up_Guides() {
    if (!are_Guides_Asked()) return;
    State.NbWait = 0;
    State.Process = YG_MOT_READY;
}

bool are_Guides_Ready() {
    if (!YG_All.With_Motor || !YG_All.Enable) return true;
    if (are_Guides_Asked()) return false;
    cancel_Delay(State.idxDelayedAction);
    if (State.Process == YG_MOT_SAVED)
        restore_YarnGuides_Mot_State();
    else if (!Pass_Begun)
        save_YarnGuides_Mot_State(); // reads where they are: some may not have arrived
    // Read again, as begin sets READY at once when no guide is in service; then the carriage
    // needn't wait.
    return State.Process == YG_MOT_READY;
}

// ---- After a pass

static void settle_Guide(const T_CmdYG_Knit& knit, bool toInit, T_PassEnd end) {
    T_YG& guide = YG[knit.YG];
    if (end != PASS_TURNED) {
        guide.Pos_First = knit.Pos_First;
        guide.Pos_Last = knit.Pos_Last;
    }
    // A pass towards the init side ends at Pos_First, the other direction at Pos_Last.
    guide.Pos_EndOfWork = toInit ? knit.Pos_First : knit.Pos_Last;
    if (end == PASS_STOPPED) {
        const auto [low, high] = std::minmax(knit.Pos_First, knit.Pos_Last);
        // Replaces the end chosen above, whatever the direction. With 200 and 900, a guide
        // numbered above Nb_R gets 200, the others 900.
        guide.Pos_EndOfWork = knit.YG > YG_All.Nb_R ? low : high;
        guide.State = YG_BROKEN_OFF;
    } else if (end == PASS_PARKED && guide.State != YG_IN_TRAP && guide.State != YG_TO_TRAP) {
        guide.State = YG_STOP_R;
    }
    // The copies come last, to take over the corrected state and position.
    guide.State_Copy = guide.State;
    guide.Pos_EndOfWork_Copy = guide.Pos_EndOfWork;
    guide.Pos_First_Copy = knit.Pos_First;
    guide.Pos_Last_Copy = knit.Pos_Last;
}

void settle_Guides(T_CmdStruct& pass, T_PassEnd end) {
    for (i32 s = 0; s < System.Nb; s++) {
        T_CmdSystem& system = pass.S[s];
        // Empties the list from its end, so settling the same pass again changes nothing. Guide
        // numbers outside 1 to Nb are dropped.
        while (system.YG_Nb > 0) {
            const T_CmdYG_Knit& knit = system.YG_List[--system.YG_Nb];
            if (knit.YG >= 1 && knit.YG <= YG_All.Nb) settle_Guide(knit, pass.DirIndexMask != 0, end);
        }
    }
}
