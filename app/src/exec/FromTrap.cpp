// Motorised guides leave their traps while the carriage stands before a pass, two of a side at a time:
//
//     guide(s) to a point before the picker - picker out of the way - guide(s) to their places - tension
//
// The next pair of a side sets off with the last moves of the pair before; the first left pair together with the first
// right one. The carriage waits for the last command of each guide. A cam guide goes along with its guide.
#include "comm/PassCommands.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/TrapPasses.h"
#include "exec/TrapSelection.h"
#include "records/Fabric.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/Work.h"
#include <algorithm>

T_YG* cam_Of(const T_YG& guide) {
    return is_YG_type_with_cam(guide.Type) && guide.Linked && YG[guide.Linked].Enabled ? &YG[guide.Linked]
                                                                                       : nullptr;
}

static i32 buffer() { return CmdManage.CALC_CurrentIndex; }

T_CmdEntry* clear_Picker(i32 side, u16 motor, T_CmdEntry* last) {
    if (!YarnPick.Enable || !component_exists(motor)) return last;
    const bool waiting = nb_StateYarnTrap_NotReady_4_YarnPickInit(side == RIGHT ? 0x80 : 0) != 0;
    const bool over_Comb = Comb.With && Comb.KeepOnNeedleBed &&
                           ((Comb.Move_OverNeedleBed && Comb.Move_UnderNeedleBed) ||
                            (waiting && Sample.Data[Sample.Current].WithComb) || Comb.State > 0);
    for (const i16 place : {YarnPick.Pos_1, over_Comb ? YarnPick.Pos_3 : YarnPick.Pos_2})
        last = after(last, move_YarnPick(motor, place));
    return last;
}

namespace {
T_CmdEntry* move(i32 guide, i32 target, const T_YG& speed) {
    return move_Guide(buffer(), guide, target, speed.FromTrap_Vel);
}

// Moves the guide to the point where it waits until the picker is out of the way.
T_Moves to_Waiting_Point(i32 guide, i32 place) {
    const T_YG& yg = YG[guide];
    if (!cam_Of(yg)) {
        T_CmdEntry* alone = move(guide, place, yg);
        return {alone, alone};
    }
    const i32 offset = weaving_Counts(yg, WEAVING_ALONG);
    T_CmdEntry* fetch = move(yg.Linked, yg.Pos_EndOfPass + offset, yg);
    T_CmdEntry* go = after(fetch, move(guide, place, yg));
    return {fetch, together(go, move(yg.Linked, place + offset, yg))};
}

void stand_At(T_YG& yg, i32 place) {
    const i16 pos = static_cast<i16>(place);
    if (Work.Row_Count == 1) yg.Pos_EndOfWork = yg.Pos_EndOfWork_Copy = yg.Pos_Saved = pos;
    yg.Pos_StartOfPass = yg.Pos_EndOfKnit = yg.Pos_EndOfPass = pos;
}

// Moves the cam guide along and sets the yarn tension; `go` moves the guide itself to its place. Result.First: the next
// guide may set off together with this command.
T_Moves to_Place(i32 guide, T_CmdEntry* go) {
    T_YG& yg = YG[guide];
    const i32 target = yg.FromTrap_Target;
    T_Moves moves{go, go};
    stand_At(yg, target);
    if (T_YG* cam = cam_Of(yg)) {
        const i32 apart =
            yg.Type == GUIDE_POPUP && yg.FromTrap_Mode == 1 ? 0 : get_yg_came_offset_ActCnt(guide);
        moves.First = together(go, move(yg.Linked, target + weaving_Counts(yg, WEAVING_ALONG), yg));
        moves.Last = after(moves.First, move(yg.Linked, target + apart, yg));
        stand_At(*cam, target + apart);
    }
    T_CmdEntry* tension = nullptr;
    if (set_YarnFeeder_tension(&tension, guide, 1)) moves.Last = after(moves.Last, tension);
    wait_For(moves.Last);
    if (!cam_Of(yg)) moves.First = moves.Last;
    return moves;
}

// Starts the sequence before the pass. When the comb rises and goes down again there, the guides wait until it is under
// the needle bed.
void set_Off(T_CmdEntry* first) {
    if (Comb.With && Comb.Type > 1 && Comb.Move_OverNeedleBed && Comb.Move_UnderNeedleBed)
        Comb.pCmd_UnderBed = first;
    else
        accel(first);
}

// One or two guides of a side leave their traps; a: the one with the inner trap, b: 0 = none. with: the command
// together with which they set off, null = the first of the sequence.
T_Moves leave(i32 side, i32 a, i32 b, T_CmdEntry* with) {
    const T_End end = end_Of(side);
    T_Moves moves = to_Waiting_Point(a, end.at(b ? end.Pick / 3 : end.Pick / 2));
    T_CmdEntry* const first = moves.First;
    if (with)
        together(with, first);
    else
        set_Off(first);
    if (b) {
        moves = to_Waiting_Point(b, end.at(2 * end.Pick / 3));
        cam_Of(YG[a]) ? after(first, moves.First) : together(first, moves.First);
    }
    T_CmdEntry* last = moves.Last;
    if (!is_Past(side, YG[b ? b : a].FromTrap_Target, end.at(end.Pick)))
        last = clear_Picker(side, side == RIGHT ? YPICK_MOT_R_H1 : YPICK_MOT_L_H1, last);
    // Only now: where the picker waits depends on the other traps.
    if (T_TrapMot* trap = find_TrapMot(YG[a].Trap.Num)) trap->State = TRAP_TO_OPEN;
    if (T_TrapMot* trap = b ? find_TrapMot(YG[b].Trap.Num) : nullptr) trap->State = TRAP_NOT_READY;
    moves = to_Place(a, after(last, move(a, YG[a].FromTrap_Target, YG[a])));
    if (b) moves = to_Place(b, together(moves.First, move(b, YG[b].FromTrap_Target, YG[b])));
    calc_Pass().pCmd_FromTrap_Last = moves.Last;
    calc_Pass().pFn_FromTrap_Last = moves.Last->pFn_AnsOK;
    (side == RIGHT ? YarnPick.CarPos_FromTrap_R : YarnPick.CarPos_FromTrap_L) = 1;
    return {first, moves.First};
}
}

void calc_YG_Mot_FromTrap(i32 step, i32 sides) {
    i32 waiting[2][YG_MAX], nb[2] = {}; // right, left
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        const i32 left = yg.Trap.Num > 128;
        if (!yg.Enabled || yg.FromTrap_Request != 1 || !component_exists(yg.Mot.ID_St)) continue;
        if (step != TO_TRAP_NONE && sides & (yg.Right ? 1 : 2)) continue;
        yg.FromTrap_Request = 0;
        waiting[left][nb[left]++] = i;
    }
    // The guide that goes farthest over the bed leaves first.
    for (const i32 left : {0, 1})
        std::stable_sort(waiting[left], waiting[left] + nb[left], [left](i32 a, i32 b) {
            const i32 way = YG[a].FromTrap_Needle - YG[b].FromTrap_Needle;
            return left ? way < 0 : way > 0;
        });
    T_CmdEntry* with[2] = {};
    for (i32 k = 0; YG_All.Enable && (k < nb[0] || k < nb[1]); k += 2)
        for (const i32 left : {0, 1}) {
            if (k >= nb[left]) continue;
            i32 a = waiting[left][k], b = k + 1 < nb[left] ? waiting[left][k + 1] : 0;
            if (b && YG[b].Trap.Num < YG[a].Trap.Num) std::swap(a, b);
            const T_Moves moves = leave(left ? LEFT : RIGHT, a, b, with[left]);
            with[left] = moves.Last;
            if (!left && !with[1]) with[1] = moves.First;
        }
    if (step != TO_TRAP_NONE) return;
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (YG[i].FromTrap_Request == 2 && component_exists(YG[i].Mot.ID_St)) YG[i].FromTrap_Request = 1;
}
