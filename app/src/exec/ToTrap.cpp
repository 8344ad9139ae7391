// Guides go into their traps, where their yarns are cut or held. The carriage takes them there in inserted passes,
// which the program doesn't know of; `>` runs towards the traps, `<` away from them:
//
//     program's pass >  CHOOSE    one or two guides stop between the picker and the traps
//                    <  APPROACH  short pass: the picker makes room
//                    >  ENTER     the guides follow a system into their traps, which it works; solenoid guides singly
//                    <  NEXT      other guides wait: ENTER again
//                    <  LAST      only solenoid guides. After the program's end: one stands beyond the middle of its
//                    >  LAST_BACK trap, and no regular pass follows that would take it back there; or others must
//                                 still go in: CHOOSE again. Also before its end, when a waiting guide blocks the
//                                 other one of its track
//
// On a side with a trap unit the carriage only turns: ToTrap_Unit.cpp.
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/PassCommands.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "devices/yarn/Brushes.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "exec/Knit.h"
#include "exec/KnitDir.h"
#include "exec/TrapPasses.h"
#include "exec/TrapSelection.h"
#include "program/Image.h"
#include "records/Fabric.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>
#include <utility>

static i32 buffer() { return CmdManage.CALC_CurrentIndex; }

// ---- Inserted passes

void begin_TrapPass(u8 kind, T_ModDefParam* takeDown) {
    T_CmdStruct& pass = calc_Pass();
    pass.Kind = kind;
    pass.pCarSpeed = &Car_Speed.Trap;
    pass.pTkDw_Up = takeDown;
    pass.pTkDw_Low = nullptr;
    pass.TkDw_Open = pass.Comb_With = 0;
    pass.Racking.NewPos = 0;
}

void end_TrapPass(bool goesOn, T_CmdEntry** tail) {
    append_Cmd(tail, disable_LoadUp());
    calc_EndOfPass(calc_Pass().Kind, goesOn || settle_ProgramEnd(), tail);
}

static u8 knitting_Kind() { return calc_Pass().DirIndexMask ? STEP_RIGHT : STEP_LEFT; }

// ---- Choice of the guides

static T_ToTrap_List Cut, Hold;
static i32 Group[2]; // guides that wait near their traps, in the order in which they go in; 0 none

i32 T_ToTrap_List::take(i32 place) {
    const i32 guide = Guide[place];
    std::copy(Guide + place + 1, Guide + Nb, Guide + place);
    Nb--;
    if (place < Working) Working--;
    return guide;
}

T_ToTrap_List sort_YG_ToTrap(i32 movement) {
    const T_CmdStruct& pass = calc_Pass();
    T_ToTrap_List list;
    const auto add = [&](i32 guide) {
        const auto& trap = YG[guide].Trap;
        i32* end = list.Guide + list.Nb;
        if (trap.Mvt == movement && trap_Side(trap.Num) == pass.Dir && find_TrapMot(trap.Num) &&
            std::find(list.Guide, end, guide) == end)
            list.Guide[list.Nb++] = guide;
    };
    for (i32 i = 0; i < System.Nb && !YG_All.With_Motor; i++) { // as the systems meet the needles
        const T_CmdSystem& system = pass.S[pass.Dir == RIGHT ? System.Nb - 1 - i : i];
        for (i32 k = 0; k < system.YG_Nb; k++) add(system.YG_List[k].YG);
    }
    list.Working = list.Nb;
    for (i32 guide = 1; guide <= YG_All.Nb; guide++) add(guide);
    std::stable_sort(list.Guide + list.Working, list.Guide + list.Nb,
                     [](i32 a, i32 b) { return YG[a].Trap.Num > YG[b].Trap.Num; });
    return list;
}

// Two motorised guides go in together when the trap of the second one lies more than this many traps further in than
// the outermost of its side.
static i32 get_Margin(i32 side) {
    const bool fine = Mc.Gauge >= 9, right = side == RIGHT;
    if (has_TwinSystems()) return right ? YarnTrap.Nb_R : YarnTrap.Nb_L;
    switch (Mc.DEZ_Type) {
    case MODEL_ROTKAI:
    case MODEL_MIRSA:
    case MODEL_MIRSA_WEAVING: return right ? 9 : fine ? 3 : 7;
    case MODEL_ROTKAI_TRAPS:
    case MODEL_ROTKAI_WEAVING: return right ? 5 : fine ? 0 : 3;
    default: return fine ? 3 : 5;
    }
}
// The cast to a byte is intended: on a side with fewer traps than the margin every guide can go second.
static bool can_Go_Second(i32 guide) {
    const i32 side = calc_Pass().Dir, traps = side == RIGHT ? YarnTrap.Nb_R : YarnTrap.Nb_L;
    return System.Nb > 1 && YG[guide].Trap.Num % 128 < static_cast<u8>(traps - get_Margin(side));
}

static void choose_Motors() {
    T_ToTrap_List& list = Cut.Nb ? Cut : Hold;
    const i32 second = (list.Nb + 1) / 2;
    const bool two = list.Nb > 1 && can_Go_Second(list.Guide[second]);
    Group[1] = two ? list.take(second) : 0;
    Group[0] = list.take(0);
}

// A guide that doesn't knit in the pass follows the first system that doesn't take `other` along.
static void take_Along(i32 guide, i32 other) {
    T_CmdStruct& pass = calc_Pass();
    for (i32 i = 0; i < System.Nb; i++) {
        T_CmdSystem& system = pass.S[pass.Dir == RIGHT ? System.Nb - 1 - i : i];
        const T_CmdYG_Knit* list = system.YG_List;
        if (std::any_of(list, list + system.YG_Nb, [=](const T_CmdYG_Knit& k) { return k.YG == other; }))
            continue;
        follow_System(system, guide);
        return;
    }
}

static void choose_Solenoids() {
    T_ToTrap_List& list = Cut.Nb ? Cut : Hold;
    Group[0] = Group[1] = 0;
    for (i32 i = 0; i < 2 && list.Nb > 0; i++) {
        const bool working = list.Working > 0;
        Group[i] = list.take(working ? list.Working - 1 : 0);
        if (!working) take_Along(Group[i], i ? Group[0] : 0);
    }
    if (Group[1] && YG[Group[1]].Trap.Num < YG[Group[0]].Trap.Num) std::swap(Group[0], Group[1]);
}

// ---- Waiting places: side by side between picker and traps, further out for the guide of the outer trap

static i16 waiting_Place(i32 guide) {
    const T_End end = end_Of(trap_Side(YG[guide].Trap.Num));
    const i32 other = Group[Group[0] == guide], way = end.Traps - end.Pick;
    if (!other) return end.at(end.Pick + way / 2);
    return end.at(end.Pick + (YG[guide].Trap.Num > YG[other].Trap.Num ? 2 : 1) * way / 3);
}

// Sends motorised guides to their waiting places while the carriage stands: moment 9 at the end of the pass, -9 before.
static void send_Group(i32 moment) {
    for (const i32 guide : Group) {
        if (!guide) continue;
        T_CmdEntry* tension = nullptr;
        if (set_YarnFeeder_tension(&tension, guide, 0)) moment > 0 ? decel(tension) : accel(tension);
        move_Aside(YG[guide], moment, waiting_Place(guide), YG_All.Mot.Speed_2);
    }
}

bool wait_For_Traps() {
    if (YG_All.With_Motor || !machine_has_traps()) return false;
    return std::any_of(YG + 1, YG + YG_All.Nb + 1, [](const T_YG& yg) { return yg.Trap.Mvt != 0; });
}

static i32 choose_Group(i32* sides) {
    T_CmdStruct& pass = calc_Pass();
    const i32 side = pass.Dir;
    Cut = sort_YG_ToTrap(TO_CUT);
    Hold = sort_YG_ToTrap(TO_HOLD);
    if (Cut.Nb + Hold.Nb == 0) return TO_TRAP_NONE;
    if (YG_All.With_Motor) {
        choose_Motors();
        send_Group(9);
        for (const i32 guide : Group)
            if (guide) *sides |= YG[guide].Right ? 1 : 2;
        const i32 lead = side == RIGHT ? System.Nb - 1 : 0;
        reach(pass, side, end_Of(side).Bed + System.Align[2 * lead + (side == LEFT)]);
    } else {
        choose_Solenoids();
        for (const i32 guide : Group)
            if (guide) (side == RIGHT ? YG[guide].Pos_First : YG[guide].Pos_Last) = waiting_Place(guide);
    }
    return TO_TRAP_APPROACH;
}

// ---- The short passes

static i32 count_NotReady() { return nb_StateYarnTrap_NotReady_4_YarnPickInit(calc_Pass().DirIndexMask); }

// At the end of the pass the take-down stops, and the picker moves out of the guides' way and waits for their yarns.
static T_CmdEntry* open_Way(u16 motor, i32 pos) {
    T_CmdEntry* stop = cmd_TkDw_Up_Speed(buffer(), 0, 0, 0, static_cast<u16>(pos));
    T_CmdEntry* clear = together(stop, move_YarnPick(motor, YarnPick.Pos_1, pos));
    const bool over_Comb = !YG_All.With_Motor && Comb.KeepOnNeedleBed && count_NotReady() != 0;
    const bool expects = Group[0] && YG[Group[0]].Trap.Mvt != 0;
    T_CmdEntry* wait = over_Comb || expects
                           ? move_YarnPick(motor, over_Comb ? YarnPick.Pos_3 : YarnPick.Pos_2)
                           : home_YarnPick(motor);
    after(clear, wait);
    if ((!Comb.With || Comb.State != 5) && TkDw_Up.Closed) // the fabric stays tight
        after(wait, cmd_Move(buffer(), TKDW_UP_MOT, static_cast<i16>(2 * TkDw_Up.Open_Pos), 100,
                             TKDW_UP_MOT_RAMP, 1, 0));
    return stop;
}

static i32 calc_Short_Pass(i32 step, i32 more) {
    T_CmdStruct& pass = calc_Pass();
    const i32 side = -pass.Dir;
    const bool motors = YG_All.With_Motor, to_Group = step == TO_TRAP_APPROACH || step == TO_TRAP_NEXT;
    i32 next = TO_TRAP_ENTER, sides = 0;
    const bool clears = step == TO_TRAP_APPROACH || (motors && step == TO_TRAP_NEXT);
    const i16 bound = end_Of(side).at(side == RIGHT ? -LoadUp.Pos_R_Cnt : -LoadUp.Pos_L_Cnt);
    T_CmdEntry* tail = nullptr;
    begin_TrapPass(knitting_Kind());
    if (to_Group && Work.Sample && current_Sample().Param_Speed_5)
        pass.pCarSpeed = current_Sample().Param_Speed_5;
    if (clears) {
        (side == RIGHT ? pass.CarPos_L : pass.CarPos_R) = bound;
        if (motors) (side == RIGHT ? YarnPick.CarPos_ToTrap_R : YarnPick.CarPos_ToTrap_L) = 1;
    }
    calc_Pos_sendNextBuffer(&tail);
    if (motors && step == TO_TRAP_NEXT) {
        choose_Motors();
        send_Group(-9);
        cmd_Move_YG(&tail);
    } else {
        if (step == TO_TRAP_LAST && more)
            next = TO_TRAP_LAST_BACK; // the program expects the carriage on the other side
        else if (!to_Group)
            next = choose_Group(&sides);
        if (calc_YG_BackToTrap() || next == TO_TRAP_APPROACH) cmd_Move_YG(&tail);
    }
    const u16 motor = side == RIGHT ? YPICK_MOT_R_H1 : YPICK_MOT_L_H1;
    if (clears && YarnPick.Enable && component_exists(motor))
        motors ? decel(open_Way(motor, bound)) : append_Cmd(&tail, open_Way(motor, bound));
    if (next == TO_TRAP_NONE)
        next = step == TO_TRAP_LAST ? TO_TRAP_LAST_BACK : wait_For_Traps() ? TO_TRAP_LAST : TO_TRAP_NONE;
    end_TrapPass(next != TO_TRAP_NONE || more, &tail);
    return next;
}

// ---- Into the traps

// The system only takes this guide along, with the stitch that works its trap.
static void take_To_Trap(T_CmdSystem& system, i32 guide) {
    const i32 movement = YG[guide].Trap.Mvt;
    system.Stitch_F.Set = 1;
    system.Stitch_F.Value =
        static_cast<i16>(movement == TO_HOLD ? YarnTrap.Stitch_Hold : YarnTrap.Stitch_Cut);
    system.YG_Nb = 1;
    system.YG_List[0].YG = guide;
    if (T_TrapMot* trap = find_TrapMot(YG[guide].Trap.Num)) trap->State = movement;
    YG[guide].Trap.Mvt = 0;
}

// Through the trap, so that the yarn lies in it; the next pass takes the guide back to its middle.
static void pass_Through(i32 guide) {
    T_CmdStruct& pass = calc_Pass();
    const i32 side = pass.Dir;
    T_YG& yg = YG[guide];
    (side == RIGHT ? yg.Pos_First : yg.Pos_Last) = trap_Middle(yg.Trap.Num, YG_All.Lengthening_Cnt);
    (side == RIGHT ? pass.CarPos_R : pass.CarPos_L) = end_Of(side).Bed;
    yg.ToTrap = 1;
}

static void select_Trap(T_CmdEntry** tail, i32 system, i32 number) {
    const T_TrapMot* trap = find_TrapMot(number);
    for (const u8 on : {1, 0})
        cmd_Sel_YarnTrap(buffer(), tail, system, trap ? trap->Sel_Choice : 1, number, on);
}

// Sucks the yarn ends away until the picker is home again; when it can't go home, just for a moment.
static void suck(T_CmdEntry** tail, bool home) {
    const T_CmdStruct& pass = calc_Pass();
    const bool right = pass.Dir == RIGHT && component_exists(YPICK_MOT_R_H1);
    const u16 motor = right ? YPICK_MOT_R_H1 : YPICK_MOT_L_H1;
    T_CmdEntry* on = append_Out(tail, YARN_VAC_R, after_Reversal(cnt_per_Inch()), 1, manage_YarnPick_On);
    T_CmdEntry* off = nullptr;
    if (on) {
        off = cmd_Out(buffer(), YARN_VAC_R, 0, ANSWER_WANTED);
        off->pFn_AnsOK = manage_YarnPick_Off;
    }
    if (home && component_exists(motor)) {
        T_CmdEntry* init = append_Cmd(tail, home_YarnPick(motor, right ? pass.CarPos_R : pass.CarPos_L));
        if (off) after_Any(init, off);
    } else if (on) {
        after(on, off);
    }
}

// No further piece follows whose passes would take the guide back to the middle of its trap.
static bool ends_Beyond_Trap() {
    if (!Work.Sample) return calc_Pass().Dir == RIGHT;
    return !current_Sample().WithComb && (Work.Pieces_ToDo < 2 || Work.Stop & STOP_PIECE);
}

// A guide that still waits on this side shares its output with a guide of the program: the carriage would take both
// along.
static bool blocks_Track() {
    return std::any_of(YG + 1, YG + YG_All.Nb + 1, [](const T_YG& yg) {
        return yg.Trap.Mvt && trap_Side(yg.Trap.Num) == calc_Pass().Dir && yg.SameTrack &&
               current_Sample().YG[yg.SameTrack].Used;
    });
}

static i32 calc_Entry(i32 more) {
    T_CmdStruct& pass = calc_Pass();
    const i32 side = pass.Dir, lead = side == RIGHT ? System.Nb - 1 : 0;
    const bool motors = YG_All.With_Motor;
    const i32 first = std::exchange(Group[0], 0), second = motors ? std::exchange(Group[1], 0) : 0;
    std::swap(Group[0], Group[1]);
    my_assert_Text(first, "pYG_0 != ((void *)0)");
    const bool cuts = YG[first].Trap.Mvt == TO_CUT;

    T_CmdEntry* tail = nullptr;
    begin_TrapPass(knitting_Kind());
    take_To_Trap(pass.S[lead], first);
    if (second) take_To_Trap(pass.S[lead + side], second);
    if (motors) {
        calc_YG_Mvt_Sync_To_Trap(lead, first);
        if (second) calc_YG_Mvt_Sync_To_Trap(lead + side, second);
    } else {
        pass_Through(first);
    }
    const bool ready = count_NotReady() == 0;
    const bool waiting = motors ? Cut.Nb + Hold.Nb > 0 : Group[0] != 0;
    calc_Pos_sendNextBuffer(&tail);
    if (motors && !waiting) calc_YG_Mot_FromTrap(TO_TRAP_NONE, 0);
    {
        const T_OnTrap_Offsets offsets_1(motors ? first : 0), offsets_2(second);
        cmd_Move_YG(&tail);
    }
    select_Trap(&tail, lead, YG[first].Trap.Num);
    if (second) select_Trap(&tail, lead + side, YG[second].Trap.Num);
    for (T_CmdSystem& system : pass.S) system.Brush_F = system.Brush_B = brushes_active();
    calc_System_Mvt(&tail);

    if (component_exists(YPICK_MOT_R_H1) || component_exists(YPICK_MOT_L_H1)) {
        if (motors && YarnPick.Enable) suck(&tail, ready);
        if (!motors && cuts) suck(&tail, YarnPick.Enable && ready && !waiting);
    }
    YG[first].State = motors ? YG_IN_TRAP : YG_TO_TRAP;
    if (second) YG[second].State = YG_IN_TRAP;
    i32 next = waiting ? TO_TRAP_NEXT : TO_TRAP_NONE;
    if (!motors && !waiting) {
        if (more)
            next = blocks_Track() ? TO_TRAP_LAST : TO_TRAP_NONE;
        else if (side == LEFT)
            next = TO_TRAP_LAST_BACK;
        else if (ends_Beyond_Trap() || wait_For_Traps())
            next = TO_TRAP_LAST;
    }
    end_TrapPass(next != TO_TRAP_NONE || more, &tail);
    return next;
}

i32 calc_YG_ToTrap(i32 step, i32 more, i32* sides) {
    *sides = 0;
    if (step == TO_TRAP_UNIT) return calc_YG_ToTrap_Unit();
    if (!machine_has_traps()) return TO_TRAP_NONE;
    switch (step) {
    case TO_TRAP_CHOOSE: return choose_Group(sides);
    case TO_TRAP_ENTER: return calc_Entry(more);
    case TO_TRAP_APPROACH:
    case TO_TRAP_NEXT:
    case TO_TRAP_LAST:
    case TO_TRAP_LAST_BACK: return calc_Short_Pass(step, more);
    default: return TO_TRAP_NONE;
    }
}
