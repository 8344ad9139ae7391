/*
 * Builds and chains the motor commands of the yarn guides, then turns their answers into guide
 * states and alarms. The move functions put commands into a buffer. After the exchange,
 * read_Guide_Answers sorts the answers into a T_GuideOutcome, which the two yg_init functions
 * report to the operator, so it must be filled before they are called. Guide numbers start at 1.
 */
#include "devices/yarn/GuideWork.h"
#include "comm/CmdNow.h"
#include "comm/MT_Errors.h"
#include "config/Components.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/Screen.h"
#include "records/Trouble.h"
#include <cstring>

bool is_Counter_Adjusted() {
    if (!Cnt.Adjusted) get_Msg_Confirmation(TXT_COUNTER_NOT_ADJUSTED, TXT_PRESS_OK, ASK_OK);
    return Cnt.Adjusted;
}

bool is_Guide_Fitted(i32 guide) { return YG[guide].Enabled && component_exists(YG[guide].Mot.ID_St); }

// A timeout is reported by show_Timeout alone. Any other status is negated to give the alarm
// number, so -5 shows alarm 5. The status is returned unchanged either way.
i32 show_Guide_Status(i32 status, u16 motor) {
    if (status != 0 && show_Timeout(status, boards_of(motor)) != ANS_ERR_TIMEOUT)
        disp_Alarm_YarnGuides(motor, static_cast<u8>(-status));
    return status;
}

// Brackets work on the guides: the shared motor state is READY while the object lives and SAVED
// once it is gone. The destructor first cancels the delayed action held in that state.
T_GuideWork::T_GuideWork() {
    Slaves_IntErr[INT_ERR_YG_OVERCURRENT] = manage_ErrInternal;
    YG_All.Mot.State.NbWait = 1;
    YG_All.Mot.State.Process = YG_MOT_READY;
}
T_GuideWork::~T_GuideWork() {
    cancel_Delay(YG_All.Mot.State.idxDelayedAction);
    YG_All.Mot.State.Process = YG_MOT_SAVED;
    YG_All.Mot.State.NbWait = 0;
}

// ---- Commands

T_CmdEntry* move_Guide(i32 buffer, i32 guide, i32 target, u16 velocity) {
    return cmd_Move(buffer, YG[guide].Mot.ID_St, static_cast<i16>(target), velocity, YG_MOT_RAMP);
}

// Pos_Saved changes as soon as the save command is queued, before any answer, so position must be
// where the given command leaves the guide.
void then_Save(i32 buffer, T_CmdEntry* command, i32 guide, i32 position) {
    const u16 motor = YG[guide].Mot.ID_St;
    after_Any(command, cmd_saveMot_State(buffer, boards_of(motor), 0, motor, POS_NOW, 1));
    YG[guide].Pos_Saved = static_cast<i16>(position);
}

T_CmdEntry* move_and_Save(i32 buffer, i32 guide, i32 target) {
    T_CmdEntry* move = move_Guide(buffer, guide, target);
    then_Save(buffer, move, guide, target);
    return move;
}

// Moves a guide with the help of its linked one. The linked guide goes to fetch first, then both
// travel together, to target and to along; last, the linked guide goes on to settle. The four
// commands are returned so that the caller can chain more to them.
T_CarriedMove move_Carried(i32 buffer, i32 guide, i32 fetch, i32 target, i32 along, i32 settle,
                           u16 velocity) {
    const i32 cam = YG[guide].Linked;
    T_CarriedMove move;
    move.Fetch = move_Guide(buffer, cam, fetch, velocity);
    move.Go = after(move.Fetch, move_Guide(buffer, guide, target, velocity));
    move.Along = together(move.Go, move_Guide(buffer, cam, along, velocity));
    move.Settle = after(move.Along, move_Guide(buffer, cam, settle, velocity));
    return move;
}

// ---- Outcome

static i32 guide_Of(const T_CmdEntry& command) {
    const u16 motor = component_of(&command);
    // Searches downwards and ends at 0 when no guide has this motor, so 0 means "not a guide".
    i32 guide = YG_All.Nb;
    while (guide > 0 && YG[guide].Mot.ID_St != motor) guide--;
    return guide;
}

// A failed answer records one alarm for the guide; MOTOR_FAILS takes precedence over the phasing
// alarm. A good phasing answer only marks the motor as phased. Any other good answer counts as the
// finished move, and only then do the guide's positions take the target.
static void take_Answer(T_GuideOutcome& outcome, i32 guide, const T_MsgRecord& answer) {
    const bool phasing = answer.FunctionNb() == PHASE_MOTOR;
    T_YG& yg = YG[guide];
    if (answer.is_Error()) {
        outcome.Status = 1;
        outcome.Failed[guide] = answer.pP[2] == MOTOR_FAILS ? ALARM_MOVEMENT_TIME_OUT
                                : phasing                   ? ALARM_GUIDE_PHASING
                                                            : ALARM_GUIDE_MOTOR;
    } else if (phasing) {
        yg.Mot.State = YG_MOT_PHASED;
    } else {
        yg.Mot.State = YG_MOT_INITIALISED;
        yg.Pos_EndOfWork = yg.Pos_EndOfPass = outcome.Target[guide];
        outcome.Done[guide] = 1;
    }
}

// Goes through the whole command table of the exchange: so it finds every command, however they are chained.
void read_Guide_Answers(T_GuideOutcome& outcome, i32 status) {
    // Only Status starts afresh here; Missing and the marks of each guide add to what the outcome
    // already holds.
    outcome.Status = 0;
    for (i32 i = 0; i < NbCmd_Kept; i++) {
        const T_CmdEntry& command = CmdStruct[STATIC_BUFFER].CmdTable[i];
        const T_MsgRecord* message = msg_of(command.Msg_Cmd);
        if (!message || !(message->Function & ANSWER_WANTED) || !command.isSent) continue;
        const i32 guide = guide_Of(command);
        const T_MsgRecord* answer = msg_of(command.Msg_Ans);
        if (guide && answer)
            take_Answer(outcome, guide, *answer);
        else
            outcome.Missing |= command.Slaves_Waited;
    }
    // Overrides the 1 set by a failed guide, so a timeout is reported first; the Failed marks
    // remain.
    if (status == ANS_ERR_TIMEOUT) outcome.Status = -1;
}

// Names the guides that failed and that the operator hasn't seen yet on the alarm line, which the next question shows:
// " 3R 5R", as many as fit, behind those that wait there already. alarm: 0 = that of their failure; guides that failed
// in different ways share the general one.
static void show_Failed(T_GuideOutcome& outcome, i32 alarm = 0) {
    DisplayLock lock(mutex_Display);
    // Names still waiting on the alarm line are kept, and their alarm number is compared below
    // with the new one.
    std::string names = Screen.Alarm.Pending ? Screen.Alarm.Text2 : "";
    const i32 before = names.empty() ? 0 : static_cast<i32>(Screen.Alarm.Number);
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!outcome.Failed[i] || outcome.Told[i]) continue;
        outcome.Told[i] = 1;
        // Told is set even for a name that no longer fits. With its space, a name may bring the
        // text to 79 characters at most.
        if (names.size() + strlen(YG[i].Name) < 79) names += std::string(" ") + YG[i].Name;
        // From 0, the first failure sets its own alarm and a different one after it makes it
        // general. A start value of ALARM_GUIDE_MOTOR stays general throughout.
        alarm = !alarm || alarm == outcome.Failed[i] ? outcome.Failed[i] : i32{ALARM_GUIDE_MOTOR};
    }
    if (!alarm) return;
    build_AlarmString(!before || before == alarm ? alarm : i32{ALARM_GUIDE_MOTOR});
    utf8_copy(Screen.Alarm.Text2, names.c_str(), sizeof Screen.Alarm.Text2);
    disp_AlarmText();
}

// Returns 0 if all went well and 1 for a timeout as well as for failed guides, without asking the
// operator.
i32 yg_init_answer(T_GuideOutcome& outcome) {
    if (outcome.Status == 0) return 0;
    if (outcome.Status < 0) {
        disp_Alarm_Timeout(outcome.Missing);
        return 1;
    }
    show_Failed(outcome, ALARM_GUIDE_MOTOR);
    return 1;
}

// Returns 0 to go on, 1 when guides failed and -1 to stop. After a timeout with silent boards the
// operator decides: consent clears the alarm and gives 0, as if the moves had succeeded.
i32 yg_init_mvt_process_answer(T_GuideOutcome& outcome) {
    if (outcome.Status == 0) return 0;
    if (outcome.Status < 0) {
        if (!outcome.Missing) return -1; // the machine runs, or the bus is dead
        disp_Alarm_Timeout(outcome.Missing);
        if (!get_UserConfirmationChoice(TXT_CONTINUE)) return -1;
        clear_Alarm();
        clear_Comment();
        return 0;
    }
    show_Failed(outcome);
    return 1;
}
