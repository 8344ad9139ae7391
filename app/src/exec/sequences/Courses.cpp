/*
 * Builds carriage passes in a PassType record and codes them into a sequence. begin_Pass resets
 * the record and sets racking and speeds, the course functions fill systems with guides,
 * selections and stitches, SetDir adds directives, and end_Pass codes the result. Selections take
 * their numbers from the shared counter Adapt.Sel_Last, so the order of calls fixes the numbering.
 * Guide flags come before directives, because press_On_Course searches the pass for the system
 * that carries its guide. Racking counts two units a needle around 100, and T_RackStep carries it
 * from pass to pass.
 */
#include "exec/sequences/Courses.h"
#include "devices/yarn/YarnGuides.h"
#include "program/Guides.h"
#include "program/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <cstdlib>
#include <vector>

i32 new_Sel(i32 first, i32 last, i32 parity) {
    CodeSelection(++Adapt.Sel_Last, parity == 0, first, last, parity);
    return Adapt.Sel_Last;
}

i32 new_Sel_Where(i32 first, i32 last, const std::function<bool(i32)>& wanted) {
    while (first <= last && !wanted(first)) first++;
    while (first <= last && !wanted(last)) last--;
    return first > last ? 0 : new_Sel_Within(first, last, wanted);
}

i32 new_Sel_Within(i32 first, i32 last, const std::function<bool(i32)>& wanted) {
    // The selection is the full range minus runs of unwanted needles, run i being from[i]..to[i].
    // For 1..8 with 3, 4 and 8 unwanted, from is {3, 8} and to is {4, 8}.
    std::vector<i32> from, to; // holes
    for (i32 n = first; n <= last; n++) {
        if (wanted(n)) continue;
        from.push_back(n);
        while (n < last && !wanted(n + 1)) n++;
        to.push_back(n);
    }
    CodeSelection2Hole(++Adapt.Sel_Last, 1, first, last, static_cast<i32>(from.size()), from.data(),
                       to.data(), 0, 0);
    return Adapt.Sel_Last;
}

// ---- Passes

void begin_Pass(PassType* pass, i32 direction, i32 racking, i32 speed) {
    NullPass(pass, direction);
    pass->Racking = racking;
    pass->Speed = pass->TakeDown = speed;
}

void end_Pass(PassType* pass, i32 sinker, i32 sequence) {
    // Must precede the coding, which takes the record as it stands.
    if (sinker) SetDir_Autostart_Sinker_All(sinker, pass);
    CodePassNoClear(pass, sequence);
    NullPass(pass, pass->Direction);
}

i32 course_Racking() { return is_PressOn_Sinker_active() && odd(sinker_type()) ? 99 : 100; }

static i32 get_system_yg_active_in_pass(const PassType& pass, i32 guide) {
    for (i32 s = 1; s <= System.Nb; s++)
        if (pass.S[s].YG[guide]) return s;
    return 0;
}

void mark_Work(PassType* pass, const T_Articles& work) {
    SetDir(pass, DIR_ROW, 1, 1, work.First, work.Last);
    SetDir(pass, DIR_ARTICLE, 1, work.First, work.Last, 0);
    if (work.First_2) SetDir(pass, DIR_ARTICLE, 2, work.First_2, work.Last_2, 0);
}

void open_Program(PassType* pass, const T_Articles& work, i32 beds) {
    mark_Work(pass, work);
    SetDir(pass, DIR_GUIDES_WAIT, work.First, work.First_2 ? work.Last_2 : work.Last, beds, 0);
}

// ---- Courses

void yarn(PassType* pass, i32 s, i32 g, i32 sel_f, i32 sel_b, i32 stitch_f, i32 stitch_b) {
    auto& system = pass->S[s];
    // Only adds a flag: guides set earlier in this system stay, while the selections and stitches
    // below are overwritten.
    if (g) system.YG[g] = 1;
    system.Sel_KN_F = sel_f;
    system.Sel_KN_B = sel_b;
    system.Stitch_F = stitch_f;
    system.Stitch_B = stitch_b;
}

// Parity and invert are compared with each other, so both must be 0 or 1. Parity 0 without invert
// puts odd on the front and even on the back, and parity 1 swaps them. With invert 1 the back
// takes the same selection as the front.
void interlock(PassType* pass, i32 s, i32 g, i32 odd, i32 even, i32 parity, i32 invert) {
    yarn(pass, s, g, parity ? even : odd, parity == invert ? even : odd, STITCH_INTERLOCK, STITCH_INTERLOCK);
}

void jersey(PassType* pass, i32 s, i32 g, bool front, i32 sel, i32 stitch, i32 other) {
    if (front)
        yarn(pass, s, g, sel, PASS_UNSET, stitch, other);
    else
        yarn(pass, s, g, PASS_UNSET, sel, other, stitch);
}

void transfer(PassType* pass, i32 s, bool to_front, i32 sel) {
    auto& system = pass->S[s];
    system.Code = to_front ? 2 : 1;
    (to_front ? system.Sel_TU_F : system.Sel_KN_F) = sel;
    (to_front ? system.Sel_KN_B : system.Sel_TU_B) = sel;
    system.Stitch_F = to_front ? STITCH_RECEPTION : STITCH_TRANSFER;
    system.Stitch_B = to_front ? STITCH_TRANSFER : STITCH_RECEPTION;
}

void first_Transfer(PassType* pass, bool to_front, i32 all, i32 half) {
    auto& opening = pass->S[1];
    (to_front ? opening.Sel_TU_F : opening.Sel_TU_B) = all;
    opening.Stitch_F = to_front ? STITCH_INTERLOCK : 0;
    opening.Stitch_B = to_front ? 0 : STITCH_INTERLOCK;
    transfer(pass, 2, to_front, half);
}

T_Tube new_Tube(i32 guide, i32 first, i32 last) {
    // Used as 1 or 0 to shorten the range of the other bed by one needle. For 10..20 a front guide
    // gets 10..20 on the front and 11..20 on the back; a back guide gets 10..20 on the back and
    // 10..19 on the front.
    const i32 front = is_yg_front(guide);
    const i32 back = new_Sel(first + front, last);
    return {guide, first, last, front == 1, new_Sel(first, last - 1 + front), back};
}

void tube(PassType* pass, i32 s, const T_Tube& t, bool own_bed, T_YG_Conflicts* record) {
    // True for a front guide on its own bed and for a back guide on the other one, the two cases
    // that knit on the front.
    const bool front = own_bed == t.Front;
    jersey(pass, s, t.Guide, front, front ? t.Sel_F : t.Sel_B);
    knit_pass(pass, s, t.Guide, t.First, t.Last, right_of(t.First, 0), left_of(t.Last, 0), record);
}

i32 needle_Beside(const T_Tube& t) { return t.Front ? t.First : t.Last; }

// ---- Guides

void read_Positions(i16 (&positions)[YG_MAX]) {
    std::fill(std::begin(positions), std::end(positions), INT16_MIN);
    for (i32 i = 1; i <= YG_All.Nb; i++) positions[i] = pos_actcnt_YG(i);
}

void to_Trap(PassType* pass, i32 guide, T_YG_Conflicts* record, T_DirectiveMoment moment) {
    if (!YG_All.With_Motor) {
        SetDir(pass, DIR_TO_TRAP, guide, TO_CUT, 0, 0);
        return;
    }
    SetDir(pass, DIR_MOTOR_TO_TRAP, moment + guide, TO_CUT, 0, GUIDE_SPEED_1);
    if (!record) return;
    for (i32 i : {guide, YG[guide].Linked})
        if (i > 0) record->Pos_Orig[i] = record->Pos_Work[i] = YG[i].Mot.Pos;
}

void follow(T_YG_Conflicts* record, i32 guide, i16 pos) {
    if (!record || !YG_All.With_Motor) return;
    record->Pos_Orig[guide] = record->Pos_Work[guide] = pos;
    if (!is_YG_type_with_cam(YG[guide].Type)) return;
    const i32 cam = YG[guide].Linked;
    record->Pos_Orig[cam] = record->Pos_Work[cam] = static_cast<i16>(pos + get_yg_came_offset_ActCnt(guide));
}

void place(PassType* pass, i32 guide, i32 needle) { SetDir(pass, DIR_START, guide, needle, needle, 0); }

void take_Guides_over_Bed() {
    const i32 beyond = static_cast<i16>(YarnTrap.Offset_First_R_Cnt);
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        const i16 position = static_cast<i16>(pos_actcnt_YG(g));
        // Both limits are exclusive: with the needles at 1000..5000 counts and an offset of 300,
        // guides from 701 to 5299 are busy.
        Adapt.Busy_YGs[g] = position > static_cast<i16>(Cnt.Pos_First) - beyond &&
                            position < static_cast<i16>(Cnt.Pos_Last) + beyond;
        Adapt.Free_YGs[g] = 0;
    }
}

void hold_Others(PassType* pass, const i16* positions, const u8* ours) {
    const T_End right = end_Of(RIGHT), left = end_Of(LEFT);
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (is_YG_type_cam(YG[i].Type) || ours[i]) continue;
        if (positions[i] >= right.at(right.Pick) && positions[i] <= left.at(left.Pick))
            place(pass, i, pos_Needle(positions[i]));
    }
}

// ---- Racking

static void round_racking_pos(T_RackStep* state) {
    // Rounds the distance to whole needles, towards the target: with target 100, 105 becomes 104
    // and 95 becomes 96.
    state->Current = state->Target + (state->Current - state->Target) / 2 * 2;
}

static void update_racking_YG_Offset(T_RackStep* state) {
    // At 104 with target 100 this is -2, so courses begin two needles before the first; at 96 it
    // is 2 and they end two needles after the last.
    const i32 needles = state->Active ? (state->Target - state->Current) / 2 : 0;
    state->Offset_First = std::min(needles, 0);
    state->Offset_Last = std::max(needles, 0);
}

void update_Pos_Rack(const PassType& pass, T_RackStep* state) {
    if (state->Active && state->Current != state->Target) {
        for (i32 s = 1; s <= System.Nb; s++)
            state->Count += std::count(pass.S[s].YG + 1, pass.S[s].YG + YG_All.Nb + 1, 1) > 0;
        if (state->Count >= state->Period) {
            // Any excess over the period is dropped. With Period 8 and three courses a pass the
            // count runs 3, 6, 9, so the third pass steps by one needle and counting restarts at
            // 0.
            state->Count = 0;
            state->Current += state->Current > state->Target ? -2 : 2;
            round_racking_pos(state);
        }
    } else {
        // Runs in the call after the one that reached the target. The offsets were 0 by then, as
        // they follow the remaining distance.
        state->Active = 0;
    }
    update_racking_YG_Offset(state);
}

i32 fabric_Racking(u8 step) {
    return step && Racking.Pos != INT32_MIN ? 100 + (Racking.Pos - 100) / 2 * 2 : 100;
}

T_RackStep start_Racking(bool step, i32 period) {
    T_RackStep state;
    state.Period = period;
    if (step && Racking.Pos != INT32_MIN) {
        state.Active = 1;
        state.Current = Racking.Pos;
        round_racking_pos(&state);
        update_racking_YG_Offset(&state);
    }
    // Tested after the rounding, so a racking only half a needle off, such as 101, counts as none.
    // Both values change together, which leaves no distance to take back.
    if (state.Current == state.Target) state.Current = state.Target = course_Racking();
    return state;
}

u8 invert_sel(const T_RackStep& state) {
    if (odd(state.Current) || state.Current == state.Target) return 0;
    // An odd number of needles swaps the parity: with target 100, 102 gives 1 and 104 gives 0.
    // Below the target the result is the opposite.
    const bool half = odd((state.Current - 100) / 2);
    return state.Current > state.Target ? half : !half;
}

// ---- Press-on guides

void press_On_Course(PassType* pass, i32 guide, i32 first, i32 last, i32 right, i32 left, T_GuideFeed feed,
                     T_YG_Conflicts* record, bool solenoid) {
    const i32 s = get_system_yg_active_in_pass(*pass, guide);
    if (feed == KNITS_ALREADY) {
        knit_pass(pass, s, guide, first, last, right, left, record);
    } else if (!solenoid) {
        knit_pass_with_air(pass, s, guide, first, last, right, left, record);
    } else {
        SetDir(pass, DIR_FROM_TRAP, guide, before_Traps(right), before_Traps(left), 3);
        SetDir_Open_Trap(pass, guide);
        SetDir(pass, DIR_LOADUP_RANGE, first, last, 1, 0);
    }
}

void PressOnDir(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k, T_GuideFeed feed,
                T_YG_Conflicts* record) {
    // Places count outwards from each edge, so the order reverses between them: of four guides, k
    // = 0 takes place 0 on the right and 3 on the left.
    press_On_Course(pass, param.YG_List[k], first, last, right_of(first, k),
                    left_of(last, param.YG_Nb - 1 - k), feed, record);
}

void PressOnDir_MultiArticle(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k,
                             T_GuideFeed feed, T_YG_Conflicts* record) {
    const i32 partner = is_Sample_MultiArticle(Sample.Current) ? YG_All.Nb_R : 0;
    press_On_Course(pass, param.YG_List[k] + partner, first, last, right_of(first, k),
                    left_of(last, param.YG_Nb - 1 - k), feed, record, false);
}

void PressOnDir_One_by_One(PassType* pass, const T_PressOnParam& param, i32 first, i32 last, i32 k,
                           T_GuideFeed feed, i32 k_right, i32 k_left, u8 spread, T_YG_Conflicts* record) {
    const i32 guide = param.YG_List[k];
    i32 right = right_of(first, k_right), left = left_of(last, k_left);
    if (feed == KNITS_ALREADY && spread) {
        const bool is_Right = guide <= YG_All.Nb_R;
        // 2 mm is 10 / 127 of an inch. With Gauge 14, a guide three numbers below the last of its
        // group moves 14 * 3 * 10 / 127 = 3 needles, and the last one doesn't move. Only the edge
        // on the guide's own side shifts.
        const i32 away =
            static_cast<i16>(Mc.Gauge * ((is_Right ? YG_All.Nb_R : YG_All.Nb) - guide) * 10 / 127);
        (is_Right ? right : left) += is_Right ? -away : away;
    }
    if (feed == COMES_FROM_TRAP && YG_All.With_Motor) { // it starts half a place further out than its stop
        // A reference, so the shifted start also reaches press_On_Course as the guide's place at
        // that edge.
        i32& start = pass->Direction ? left : right;
        start = before_Traps(start + (pass->Direction ? 1 : -1) * (YG_All.Selvedge_Next / 2));
        SetDir(pass, DIR_MOTOR_FROM_TRAP, guide, 0, start, GUIDE_SPEED_1);
    }
    press_On_Course(pass, guide, first, last, right, left, feed, record);
    // Without motors the solenoid route in press_On_Course has already opened the trap.
    if (feed == COMES_FROM_TRAP && YG_All.With_Motor) SetDir_Open_Trap(pass, guide);
}
