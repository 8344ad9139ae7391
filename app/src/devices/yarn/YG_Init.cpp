// Initialisation of the guide motors: phasing, then homing. When that was done once, later starts only bring the guides
// back to their traps.
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "config/Components.h"
#include "config/GuideMotors.h"
#include "devices/Device.h"
#include "devices/Power.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "hmi/Questions.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <vector>

static bool is_Ready() { return wait_Power() && is_Counter_Adjusted(); }

void note_Guide_States() {
    auto& [phased, initialised] = YG_All.Mot_Init_Flags;
    phased = initialised = 1;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].Mot.Mvt_Async_Nb = 0;
        YG[i].FromTrap_Request = 0;
        if (!is_Guide_Fitted(i)) continue;
        if (YG[i].Mot.State < YG_MOT_PHASED) phased = 0;
        if (YG[i].Mot.State < YG_MOT_INITIALISED) initialised = 0;
    }
}

// Phases the motor and switches its torque off until the next command. When phasing fails that next command isn't sent.
// last: the command after which it can follow.
static T_CmdEntry* phase(i32 buffer, i32 guide, T_CmdEntry** last) {
    const u16 motor = YG[guide].Mot.ID_St;
    const auto release = [=] {
        return cmd_setMot_EnableTorque(buffer, boards_of(motor), 0, motor, POS_NOW, 0);
    };
    T_CmdEntry* command = cmd_Mot_Autophasing(buffer, motor);
    *last = after(command, release());
    command->pCmd_AnsErr = release();
    return command;
}
// Homes the motor; then the guide goes to `position`.
static T_CmdEntry* learn_Position(i32 buffer, i32 guide, i32 position) {
    const u16 motor = YG[guide].Mot.ID_St;
    T_CmdEntry* command = cmd_Init_Mot_Shifted(buffer, boards_of(motor), ANSWER_WANTED, motor, POS_NOW, 1,
                                               static_cast<i16>(position));
    then_Save(buffer, command, guide, position);
    return command;
}

// ---- Complete initialisation

// Not all motors at once, because the supply couldn't feed them: every fourth guide of both sides forms a group. A cam
// guide is in the group of its guide.
static std::vector<std::vector<i32>> phasing_Groups() {
    std::vector<std::vector<i32>> groups(4);
    for (i32 place = 1; place <= std::max(YG_All.Nb_R, YG_All.Nb_L); place++) {
        auto& group = groups[static_cast<size_t>((place - 1) % 4)];
        const auto add = [&](i32 guide, i32 last) {
            if (guide > last || (is_YG_type_cam(YG[guide].Type) && YG[guide].Linked)) return;
            group.push_back(guide);
            if (YG[guide].Linked) group.push_back(YG[guide].Linked);
        };
        add(place, YG_All.Nb_R);
        add(YG_All.Nb_R + place, YG_All.Nb);
    }
    return groups;
}

// `settle` returns the commands that follow the phasing of a guide. 0, or -1 when something failed.
template <class Settle> static i32 phase_All(T_GuideOutcome& outcome, Settle settle) {
    i32 status = 0;
    for (const auto& group : phasing_Groups()) {
        exchange_Guides(outcome, [&](i32 buffer) {
            T_Chain chain;
            for (i32 guide : group) {
                if (!is_Guide_Fitted(guide)) continue;
                T_CmdEntry* last = nullptr;
                chain.add(phase(buffer, guide, &last));
                together(last, settle(buffer, guide));
            }
            return chain.pFirst;
        });
        if (yg_init_answer(outcome) == 0) continue;
        status = -1;
        if (!get_UserConfirmationChoice(TXT_CONTINUE)) break;
    }
    return status;
}

i32 phase_Guides(const std::function<i32(i32 guide)>& place) {
    T_GuideWork work;
    T_GuideOutcome outcome;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].Mot.State = 0;
        outcome.Target[i] = static_cast<i16>(place(i));
    }
    const i32 status = phase_All(
        outcome, [&](i32 buffer, i32 guide) { return learn_Position(buffer, guide, outcome.Target[guide]); });
    note_Guide_States();
    return status;
}

static i32 init_Full_YarnGuides_Mot_All() {
    if (!is_Ready()) return 0;
    // A board that fell silent while it counted in motor steps (set_Places) may still do so.
    const i32 scales = set_GuideScales(stored_GuideScale);
    const i32 status = phase_Guides([](i32 guide) { return YG[guide].Mot.Pos; });
    if (scales == 0) return status;
    YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0; // the next initialisation sends the scales again
    show_Failure(scales, Broadcast[CAN_A].Mask);
    return -1;
}

// Tells each board where its guide stands. 0 or a failure. The command takes a whole count, but a guide that was sent
// somewhere in motor steps stands between two counts. So its board is made to count in steps, and the caller must give
// it its scale back.
static i32 set_Places() {
    const bool steps = YG_All.New_Board_Soft == 1;
    const i32 status = steps ? set_GuideScales([](i32) { return T_GuideScale(); }) : 0;
    if (status != 0) return status;
    return exchange_Static(WAIT_TRAVEL, [=](i32 buffer) {
        T_Chain chain;
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            if (!is_Guide_Fitted(i)) continue;
            const u16 motor = YG[i].Mot.ID_St;
            const i16 place = Work.Saved_YG_End[i].Pos_Stop;
            chain.add(cmd_setMot_Position(buffer, boards_of(motor), ANSWER_WANTED, motor,
                                          steps ? static_cast<i16>(ActCnt_2_YGStep(place, i)) : place));
        }
        return chain.pFirst;
    });
}

// After a power failure. The guides stand where the saved pass left them, or on their way there.
static i32 init_YarnGuides_Mot_Restore_All() {
    if (!is_Ready()) return 0;
    T_GuideWork work;
    T_GuideOutcome outcome;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].Mot.State = 0;
        outcome.Target[i] = Work.Saved_YG_End[i].Pos_End;
    }
    const bool known = !Work.Saved_Moved && set_Places() == 0; // otherwise the motors are homed
    // Always: an earlier attempt may have failed before this.
    if (show_Timeout(set_GuideScales(stored_GuideScale), Broadcast[CAN_A].Mask) != 0) return -1;
    const i32 status = phase_All(outcome, [&](i32 buffer, i32 guide) {
        T_CmdEntry* move = move_Guide(buffer, guide, outcome.Target[guide], YG_All.Mot.Speed_1);
        then_Save(buffer, move, guide, outcome.Target[guide]);
        if (known) return move;
        const u16 motor = YG[guide].Mot.ID_St;
        T_CmdEntry* find = cmd_Init_Mot_Shifted(buffer, boards_of(motor), ANSWER_WANTED, motor, POS_NOW, 1,
                                                YG[guide].Mot.Pos);
        after(find, move);
        return find;
    });
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (is_Guide_Fitted(i)) Work.Saved_YG_End[i].Pos_Stop = Work.Saved_YG_End[i].Pos_End;
    note_Guide_States();
    return status;
}

// ---- Back to the traps

// Positions of the guides; -32768 = not known. Mode 3 asks the boards, the other modes take and update the records.
static void find_Guides(i32 mode, i16* place) {
    const bool saved = YG_All.Mot.State.Process == YG_MOT_SAVED;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        place[i] = -32768;
        if (!is_Guide_Fitted(i) || yg.Mot.State != YG_MOT_INITIALISED) continue;
        if (mode == 3) {
            place[i] = 0;
            get_Mot_Position_Static(yg.Mot.ID_St, &place[i]);
        } else {
            yg.Pos_EndOfPass = yg.Pos_EndOfWork = place[i] = saved ? yg.Pos_Saved : yg.Pos_EndOfWork;
        }
    }
}

// Sets `stays` for the guides that don't move: before a run (mode 0) those between the right and the left traps, at a
// panel change (mode 2) those that the program uses; in both modes those at their trap. Also cam guides that go along
// with their guide.
static void choose_YG_to_park(i32 mode, u8* stays, const i16* place) {
    const T_SampleYG* program = Sample.Data[Sample.Current].YG;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const T_YG& yg = YG[i];
        if (yg.Mot.State != YG_MOT_INITIALISED || (mode != 0 && mode != 2)) continue;
        const bool inside = !is_Past(RIGHT, place[i], end_Of(RIGHT).trap_Limit()) &&
                            !is_Past(LEFT, place[i], end_Of(LEFT).trap_Limit());
        const bool needed = mode == 0 ? inside : program[i].Used && !program[i].Second;
        if (!needed && place[i] != yg.Mot.Pos) continue;
        stays[i] = 1;
        if (mode == 2 && is_YG_type_with_cam(yg.Type)) stays[yg.Linked] = 1;
    }
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const T_YG* pYG = &YG[i];
        if (pYG->Mot.State != YG_MOT_INITIALISED || !is_YG_type_with_cam(pYG->Type) || stays[i]) continue;
        my_assert(pYG->Linked != 0);
        stays[pYG->Linked] = is_Past(trap_Side(pYG->Trap.Num), pYG->Mot.Pos, place[i]);
    }
}

// The i-th guide in the order of initialisation: of a guide and its cam guide the cam guide comes first.
static i32 in_Turn(i32 i) {
    const T_YG& yg = YG[i];
    const bool change = yg.Linked && (is_YG_type_with_cam(yg.Type) ? yg.Linked > i
                                      : is_YG_type_cam(yg.Type)    ? yg.Linked < i
                                                                   : false);
    return change ? yg.Linked : i;
}

static T_CmdEntry* go_Back(i32 buffer, i32 guide, i16 place) {
    const T_YG &yg = YG[guide], &cam = YG[yg.Linked];
    const bool with_Cam = is_YG_type_with_cam(yg.Type) && yg.Linked && cam.Mot.State == YG_MOT_INITIALISED &&
                          place != -32768 && is_Past(trap_Side(yg.Trap.Num), yg.Mot.Pos, place);
    if (!with_Cam) return move_and_Save(buffer, guide, yg.Mot.Pos);
    const bool beside = yg.Type == GUIDE_WEAVING || (cam.Right ? is_YT_Mot_R() : is_YT_Mot_L());
    const i32 distance = beside ? get_yg_came_offset_ActCnt(guide) : 0;
    const T_CarriedMove move =
        move_Carried(buffer, guide, place + distance, yg.Mot.Pos, yg.Mot.Pos + distance, cam.Mot.Pos);
    then_Save(buffer, move.Go, guide, yg.Mot.Pos);
    then_Save(buffer, move.Settle, yg.Linked, cam.Mot.Pos);
    return move.Fetch;
}

i32 clear_Track(i32 guide) {
    i32 other = YG[guide].SameTrack;
    if (is_YG_type_cam(YG[other].Type)) other = YG[other].Linked;
    if (!other || !is_Guide_Fitted(other) || YG[other].Mot.State != YG_MOT_INITIALISED) return 0;
    i16 place = 0;
    if (const i32 status = get_Mot_Position_Static(YG[other].Mot.ID_St, &place); status != 0)
        return show_Guide_Status(status, YG[other].Mot.ID_St);
    // A run has moved the guides since they were saved, and T_GuideWork leaves all of them at Pos_Saved.
    if (YG_All.Mot.State.Process != YG_MOT_SAVED)
        for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Pos_Saved = YG[i].Pos_EndOfWork;
    T_GuideWork work;
    T_GuideOutcome outcome;
    const i32 cam = YG[other].Linked;
    for (i32 i : {other, cam}) outcome.Target[i] = YG[i].Mot.Pos;
    for (i32 i : {other, cam}) { // a cam guide that was moved by hand stands on the bed without its guide
        if (!i || outcome.Done[i] || YG[i].Mot.State != YG_MOT_INITIALISED) continue;
        exchange_Guides(outcome, [&](i32 buffer) { return go_Back(buffer, i, place); });
        yg_init_mvt_process_answer(outcome);
        if (!outcome.Done[i]) return -1;
    }
    return 0;
}

// The next guide of a side whose motor is in that state, 0 = none.
static i32 next_Guide(const T_GuideOutcome& outcome, u8 right, u32 state) {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const i32 guide = in_Turn(i);
        const T_YG& yg = YG[guide];
        if (yg.Right == right && yg.Mot.State == state && is_Guide_Fitted(guide) && !outcome.Failed[guide] &&
            !(state == YG_MOT_INITIALISED && outcome.Done[guide]))
            return guide;
    }
    return 0;
}

// Each exchange takes up to three guides of each side: one is phased, one homed, one goes to its trap.
static i32 resync_YarnGuides_Mot_All(i32 mode) {
    if (!is_Ready()) return 0;
    i16 place[YG_MAX];
    find_Guides(mode, place);
    T_GuideWork work;
    T_GuideOutcome outcome;
    for (i32 i = 1; i <= YG_All.Nb; i++) outcome.Target[i] = YG[i].Mot.Pos;
    choose_YG_to_park(mode, outcome.Done, place);
    i32 status = 0, answer = 0;
    for (bool any = true; any && answer >= 0;) {
        any = false;
        exchange_Guides(outcome, [&](i32 buffer) {
            T_Chain chain;
            for (u32 state = 0; state <= YG_MOT_INITIALISED; state++) {
                for (u8 right : {1, 0}) {
                    const i32 guide = next_Guide(outcome, right, state);
                    if (!guide) continue;
                    T_CmdEntry* torque;
                    chain.add(state == 0               ? phase(buffer, guide, &torque)
                              : state == YG_MOT_PHASED ? learn_Position(buffer, guide, YG[guide].Mot.Pos)
                                                       : go_Back(buffer, guide, place[guide]));
                    any = true;
                }
            }
            return chain.pFirst;
        });
        if (any) answer = yg_init_mvt_process_answer(outcome);
        if (answer != 0) status = -1;
    }
    note_Guide_States();
    return status;
}

// ----

i32 init_YarnGuides_Mot_All(i32 mode) {
    if (mode == 4) cancel_Panel_Saved();
    if (!YG_All.Enable) return 0;
    const bool known = YG_All.Mot_Init_Flags[0] && YG_All.Mot_Init_Flags[1];
    if (Work.SavedPanel_State == 1) return known ? 0 : init_YarnGuides_Mot_Restore_All();
    return mode == 4 || !known ? init_Full_YarnGuides_Mot_All() : resync_YarnGuides_Mot_All(mode);
}

i32 disable_Tork_YarnGuides_Mot_All() {
    const i32 status = exchange_Static(WAIT_INPUT, [](i32 buffer) {
        T_Chain chain;
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            const u16 motor = YG[i].Mot.ID_St;
            if (component_exists(motor))
                chain.add(
                    cmd_setMot_EnableTorque(buffer, boards_of(motor), ANSWER_WANTED, motor, POS_NOW, 0));
        }
        return chain.pFirst;
    });
    if (status == ANS_ERR_TIMEOUT) LOG_ERROR("Timeout ... disable_Tork_YarnGuides_Mot_All");
    return status;
}
