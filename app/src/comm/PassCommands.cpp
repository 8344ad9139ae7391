/*
 * Builds the commands of a pass and links them into its rows, and keeps the count of reasons why
 * the carriage must not accelerate yet. wait_For and wait_For_Now flag a command and raise the
 * count; answered_BeforeAccel lowers it for the answered command and for follow-ups that can't be
 * sent any more. The flag in the command ties each such reason to one release.
 */
#include "comm/PassCommands.h"
#include "comm/CmdNow.h"
#include "comm/MT_Generic_Event.h"
#include "config/Components.h"
#include "config/Vocabulary.h"

T_CmdEntry* cmd_Position(i32 buffer, i32 position, T_CmdHandler passed) {
    T_CmdEntry* event = cmd_getEvent_Count(buffer, boards_of(CAR_MOT), static_cast<u16>(position));
    event->pFn_AnsOK = passed;
    return event;
}

T_CmdEntry* append_Cmd(T_CmdEntry** tail, T_CmdEntry* command) {
    // This head is dropped: whoever starts a row with a null tail must keep the returned command
    // as its first.
    T_CmdEntry* first = *tail;
    chain_Cmd(&first, tail, command);
    return command;
}

T_CmdEntry* append_Event(T_CmdEntry** tail, i32 position, T_CmdHandler passed) {
    return append_Cmd(tail, cmd_Position(CmdManage.CALC_CurrentIndex, position, passed));
}

T_CmdEntry* append_Out(T_CmdEntry** tail, u16 component, u16 position, u8 state, T_CmdHandler done) {
    // The tail stays as it was, so the row goes on without a gap; callers must expect null.
    if (!component_exists(component)) return nullptr;
    // An answer is asked for only if there is a handler for it.
    T_CmdEntry* command =
        cmd_Out(CmdManage.CALC_CurrentIndex, component, state, done ? ANSWER_WANTED : 0, position);
    command->pFn_AnsOK = done;
    return append_Cmd(tail, command);
}

T_CmdEntry* append_Move(T_CmdEntry** tail, u16 motor, i32 position, i16 target, u16 velocity, u8 ramp,
                        u8 mode, T_CmdHandler failed) {
    T_CmdEntry* command = cmd_Move(CmdManage.CALC_CurrentIndex, motor, target, velocity, ramp, mode, 0,
                                   static_cast<u16>(position));
    command->pFn_AnsErr = failed;
    return append_Cmd(tail, command);
}

// ---- While the carriage stands

T_CmdEntry* accel(T_CmdEntry* command) {
    chain_Cmd(&calc_Pass().pCmdAccel, &calc_Pass().pCmdAccel_Curr, command);
    return command;
}
T_CmdEntry* decel(T_CmdEntry* command) {
    chain_Cmd(&calc_Pass().pCmdDecel, &calc_Pass().pCmdDecel_Curr, command);
    return command;
}

T_CmdEntry* wait_For(T_CmdEntry* command) {
    command->BeforeAccel = 1;
    // This counts for the pass being calculated, whereas wait_For_Now counts for the one under
    // way.
    ++calc_Pass().NbAns_BeforeAccel;
    return command;
}

T_CmdEntry* wait_For_Now(T_CmdEntry* command) {
    command->BeforeAccel = 1;
    hold_Carriage();
    return command;
}

void hold_Carriage() { ++running_Pass().NbAns_BeforeAccel; }
void release_Carriage() {
    Atomic<i16>& nb = running_Pass().NbAns_BeforeAccel;
    // An extra release at 0 changes nothing, so the count can't go negative.
    if (nb > 0) --nb;
}

static void release(T_CmdEntry& command) {
    if (!command.BeforeAccel) return;
    // Clearing the flag first lets each command give up its reason just once.
    command.BeforeAccel = 0;
    release_Carriage();
}
static void release_Unsent(T_CmdEntry* command) {
    // The walk ends at the first command already sent, whose reason goes with its own answer.
    for (; command && !command->isSent; command = command->pCmd_Next) {
        release(*command);
        release_Unsent(command->pCmd_AnsOK);
        release_Unsent(command->pCmd_AnsErr);
    }
}
void answered_BeforeAccel(T_CmdEntry& command, bool failed) {
    // If a command and its OK follow-up both hold the carriage, the count is 2; a failure removes
    // the follow-up's reason here and the command's own below, leaving 0.
    release_Unsent(failed ? command.pCmd_AnsOK : command.pCmd_AnsErr);
    release(command);
}
