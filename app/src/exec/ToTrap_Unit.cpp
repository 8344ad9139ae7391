// A trap unit takes guides in while the carriage turns. All moves form one tree of commands, in which each step is sent
// when the one before is done. For every two guides:
//
//     all to waiting places -> both near the traps -> picker out of the way
//         -> trap of the first opens -> guide beyond it -> trap cuts, or holds -> guide to its middle
//         -> the same for the second one, and with its last move the next two
//
// Guides whose yarns are cut come first; then the picker goes home, and those whose yarns are held follow.
#include "comm/PassCommands.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/TrapUnits.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/TrapPasses.h"
#include "exec/TrapSelection.h"
#include "records/Fabric.h"
#include <cstdlib>

static i32 buffer() { return CmdManage.CALC_CurrentIndex; }

// ---- A guide, and the cam guide that carries it

struct T_Distances { // of the cam guide to its guide, in counts: while they move, and when they stand
    i32 Way, Rest;
};
static T_Distances distances_Of(const T_YG& yg, i32 guide, bool mirrored) {
    const i32 rest = get_yg_came_offset_ActCnt(guide);
    if (yg.Type == GUIDE_WEAVING) return {weaving_Counts(yg, WEAVING_ALONG), rest};
    return mirrored && is_Cam_Inside() ? T_Distances{-rest, -rest} : T_Distances{rest, rest};
}

enum T_Where { BESIDE, HOME }; // where the cam guide ends: beside its guide, or at its own place
static T_Moves go(i32 guide, i32 from, i32 to, T_Where where = BESIDE, bool mirrored = false) {
    const T_YG& yg = YG[guide];
    const T_YG* cam = cam_Of(yg);
    if (!cam) {
        T_CmdEntry* alone = move_Guide(buffer(), guide, to, yg.FromTrap_Vel);
        return {alone, alone};
    }
    const T_Distances apart = distances_Of(yg, guide, mirrored);
    const T_CarriedMove move = move_Carried(buffer(), guide, from + apart.Way, to, to + apart.Way,
                                            where == HOME ? +cam->Mot.Pos : to + apart.Rest, yg.FromTrap_Vel);
    return {move.Fetch, move.Settle};
}

static void stand_Home(T_YG& yg) {
    yg.Trap.Mvt = 0;
    for (T_YG* one : {&yg, cam_Of(yg)}) {
        if (!one) continue;
        one->State = YG_IN_TRAP;
        one->Pos_EndOfPass = one->Mot.Pos;
        calc_Pass().YG_Pos_EndOfPass[one - YG] = one->Mot.Pos;
    }
}

// ---- The tree

namespace {
struct T_Tree {
    const i32 Side = calc_Pass().Dir;
    const T_End End = end_Of(Side);
    T_YarnTrapUnit& Unit = Side == RIGHT ? YarnTrap.Mot_R : YarnTrap.Mot_L;
    const T_ToTrap_List Cut = sort_YG_ToTrap(TO_CUT), Hold = sort_YG_ToTrap(TO_HOLD);
    T_CmdEntry* Last = nullptr; // the next step waits for this command

    i32 guide(i32 i) const { return i < Cut.Nb ? Cut.Guide[i] : Hold.Guide[i - Cut.Nb]; }

    // Waiting places, slot from 1: two between picker and traps, the others over the bed.
    i32 place(i32 slot) const {
        if (slot < 3 && (slot <= Cut.Nb || Cut.Nb == 0))
            return End.at(End.Pick + (3 - slot) * (End.Traps - End.Pick) / 3);
        return End.at(-(slot - 3) * static_cast<i16>(YarnTrap.Offset_Next_Cnt));
    }

    void wait_Aside() {
        i32 longest = 0;
        for (i32 i = 0; i < Cut.Nb + Hold.Nb; i++) {
            const i32 from = YG[guide(i)].Pos_EndOfPass, to = place(i + 1), way = std::abs(to - from);
            const T_Moves moves = go(guide(i), from, to);
            T_CmdEntry* tension = nullptr;
            if (set_YarnFeeder_tension(&tension, guide(i), 1)) after(tension, moves.First);
            decel(tension ? tension : moves.First);
            const bool longer = is_Past(Side, to, End.at(End.Pick)) && way > longest;
            if (longer) longest = way;
            if (longer || !Last) Last = moves.Last;
        }
    }

    void work_Trap(i32 (*act)(i32 trap), i32 trap) {
        if (!Unit.Initialised) return;
        T_CmdEntry* first = nullptr;
        Unit.pLink = &first;
        Unit.pChain_Tail = nullptr;
        act(trap);
        if (!first) return; // the trap is in that position already
        after(Last, first);
        for (Last = first; Last->pCmd_AnsOK;) Last = Last->pCmd_AnsOK;
    }

    void enter(i32 number, i32 from) {
        T_YG& yg = YG[number];
        const i32 trap = yg.Trap.Num, movement = yg.Trap.Mvt;
        const i32 beyond = yg.Mot.Pos + Side * YG_All.Lengthening_Cnt;
        const auto then = [&](const T_Moves& moves) {
            after(Last, moves.First);
            Last = moves.Last;
        };
        work_Trap(open_mot_trap, trap);
        then(go(number, from, beyond, BESIDE, true));
        T_YG* cam = cam_Of(yg);
        if (cam) {
            const i32 apart = weaving_Counts(*cam, WEAVING_KNITS);
            Last = after(Last, move_Guide(buffer(), yg.Linked, beyond + apart, yg.FromTrap_Vel));
        }
        work_Trap(movement == TO_CUT ? cut_mot_trap : close_mot_trap, trap);
        then(go(number, beyond, yg.Mot.Pos, HOME));
        if (T_TrapMot* state = find_TrapMot(trap)) state->State = movement;
        forget_Opening(trap);
        stand_Home(yg);
    }

    void take_In(i32 first, i32 end) {
        for (i32 i = first; i < end; i += 2) {
            const i32 nb = i + 1 < end ? 2 : 1;
            T_CmdEntry* near = nullptr; // the last approach
            for (i32 k = i; k < i + nb; k++) {
                const i32 to = place(k % 2 + 1);
                const T_Moves moves = go(guide(k), place(k + 1), to);
                near        ? together(near, moves.First)
                : i > first ? together(Last, moves.First) // with the last move of the two before
                            : after(Last, moves.First);
                near = moves.Last;
                const T_YG& yg = YG[guide(k)];
                if (is_Cam_Inside() && yg.Type == GUIDE_POPUP && cam_Of(yg))
                    near = after(near, move_Guide(buffer(), yg.Linked,
                                                  to - get_yg_came_offset_ActCnt(guide(k)), yg.FromTrap_Vel));
            }
            Last = clear_Picker(Side, YPICK_MOT_L_H1, near); // the left one, whichever side it is
            for (i32 k = i; k < i + nb; k++) enter(guide(k), place(k % 2 + 1));
        }
    }

    void build() {
        const i32 nb = Cut.Nb + Hold.Nb;
        if (nb == 0) return;
        // A unit that isn't homed can't work its traps: this call only shows the alarm. The guides go home all the
        // same, because outside their traps they would be in the way of the others.
        if (!Unit.Initialised) open_mot_trap(YG[guide(0)].Trap.Num);
        Unit.ToTrap_Pending = 1;
        wait_Aside();
        take_In(0, Cut.Nb);
        if (Cut.Nb && YarnPick.Enable && component_exists(YPICK_MOT_L_H1))
            Last = together(Last, home_YarnPick(YPICK_MOT_L_H1));
        take_In(Cut.Nb, nb);
        Unit.pLink = &Last->pCmd_AnsOK; // calc_YG_Trap_Sel adds the traps that the program asks to work
        Unit.pLink_Next = nullptr;
    }
};
}

// Guides without a trap go home with their yarn neither cut nor held.
static void send_Home() {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        if (!yg.Trap.Mvt || find_TrapMot(yg.Trap.Num) || trap_Side(yg.Trap.Num) != calc_Pass().Dir) continue;
        decel(go(i, yg.Pos_EndOfPass, yg.Mot.Pos, HOME).First);
        stand_Home(yg);
    }
}

i32 calc_YG_ToTrap_Unit() {
    if (!YG_All.With_Motor || !YG_All.Enable) return TO_TRAP_UNIT;
    send_Home();
    if (!(calc_Pass().Dir == RIGHT ? is_YT_Mot_R() : is_YT_Mot_L())) return TO_TRAP_UNIT;
    T_Tree().build();
    return TO_TRAP_NONE;
}
