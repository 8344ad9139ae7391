// Works yarn traps in a pass. The program asks a trap to cut its yarn or to open. A pass serves the traps on the side
// to which it runs: a trap unit works them while the carriage turns, else selectors of the carriage work them in
// passing. The latter cut first, and open in the next pass to that side.
#include "exec/TrapSelection.h"
#include "Log.h"
#include "carriage/CarriageManage.h"
#include "comm/MT_Specific_Carriage.h"
#include "comm/PassCommands.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/yarn/Brushes.h"
#include "devices/yarn/IntarsiaBlow.h"
#include "devices/yarn/TrapUnits.h"
#include "devices/yarn/YarnTraps.h"
#include "program/MDP.h"
#include "records/Fabric.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/Work.h"
#include <algorithm>

// Turns the cut and open requests kept in the trap table into commands of the pass being
// calculated. calc_YG_Trap_Sel stops early while the comb or an unready trap blocks the side, then
// tries work_Unit, and otherwise goes through serve to the selectors. Both ways clear Request and
// set State as soon as the commands are queued, before a trap has moved. Guides that a unit takes
// in must be calculated first, because work_Unit goes on at the link they leave. For selectors,
// T_Served tells the later steps how far out each system has worked.
static i32 nb_Traps(i32 side) { return side == RIGHT ? YarnTrap.Nb_R : YarnTrap.Nb_L; }
static i32 trap_Number(i32 side, i32 k) { return side == RIGHT ? k : 128 + k; } // k from 1, outward
static T_TrapMot& trap_At(i32 side, i32 k) {
    my_assert_Text(YarnTrap.TrapMot, "YarnTrap.TrapMot != ((void *)0)");
    // One table holds both sides, the right one first and entries counted from 1. With 8 traps on
    // the right, the third on the left has number 131 but entry 11.
    return YarnTrap.TrapMot[side == RIGHT ? k : YarnTrap.Nb_R + k];
}

void calc_YarnTrap_State_2_Open() {
    const i32 nb = std::min(YG_All.Nb, YarnTrap.TrapMot ? YarnTrap.Nb_R + YarnTrap.Nb_L : 0);
    for (i32 i = 1; i <= nb; i++) {
        T_TrapMot& trap = YarnTrap.TrapMot[i];
        // Request stays as it is, so that serving the traps still finds it.
        if (trap.Request == REQUEST_OPENING || trap.Request == REQUEST_OPEN) trap.State = TRAP_TO_OPEN;
    }
}

static bool is_Ready(i32 side) {
    if (!YG_All.With_Motor) return true;
    // One unready trap holds back its whole side, even if nothing is asked of that trap.
    for (i32 k = 1; k <= nb_Traps(side); k++)
        if (trap_At(side, k).State == TRAP_NOT_READY) return false;
    return true;
}

static bool is_Comb_InTheWay() {
    const i32 comb = Sample.Data[Sample.Current].WithComb;
    if (!Comb.KeepOnNeedleBed || !comb || Work.PressOn) return false;
    // Kind 1 blocks in any state but 0. Kinds 2 to 4 tolerate state 1 as long as the comb doesn't
    // move, and higher kinds always block.
    if (comb == 1) return Comb.State != 0;
    return comb > 4 || Comb.State > 1 || Comb.Mvt != 0;
}

// ---- By the unit

static bool work_Unit(i32 side) {
    // False hands the side over to the selectors. Once a unit is there the result is true even
    // without requests, so the two ways never mix in a pass.
    if (!(side == RIGHT ? is_YT_Mot_R() : is_YT_Mot_L()) || nb_Traps(side) == 0) return false;
    T_CmdStruct& pass = calc_Pass();
    T_YarnTrapUnit& unit = side == RIGHT ? YarnTrap.Mot_R : YarnTrap.Mot_L;
    if (!unit.ToTrap_Pending || !unit.pLink) { // else after the guides that the unit takes in
        // pLink is the place where the next command gets hooked in: behind the last deceleration
        // command, or at the head if that list is still empty.
        unit.pLink = pass.pCmdDecel ? &pass.pCmdDecel_Curr->pCmd_Next : &pass.pCmdDecel;
        unit.pChain_Tail = &pass.pCmdDecel_Curr;
        unit.pLink_Next = nullptr;
    }
    const T_CmdEntry* const* before = unit.pLink_Next;
    const auto serve = [&](i32 request, i32 state, i32 (*act)(i32 trap)) {
        // From the outermost trap inward, cuts before openings, both in the same pass.
        for (i32 k = nb_Traps(side); k >= 1; k--) {
            T_TrapMot& trap = trap_At(side, k);
            if (trap.Request != request) continue;
            unit.Sel_Pending = 1;
            act(trap_Number(side, k));
            trap.Request = 0;
            trap.State = state;
        }
    };
    serve(REQUEST_CUT, TRAP_CUT, cut_mot_trap);
    serve(REQUEST_OPEN, TRAP_OPENED, open_mot_trap);
    // An unchanged link means that no trap command was chained, so the picker and the closing are
    // left out.
    if (unit.pLink_Next == before) return true;
    if (YarnPick.Enable && component_exists(YPICK_MOT_L_H1)) { // the unit's picker, on both sides
        T_CmdEntry* home = home_YarnPick(YPICK_MOT_L_H1);
        *unit.pLink = home;
        // The closings hang on the picker's answer and so wait until it is home.
        unit.pLink = unit.pLink_Next = &home->pCmd_AnsOK;
    }
    for (i32 k = 1; k <= nb_Traps(side); k++) close_mot_trap(trap_Number(side, k));
    return true;
}

// ---- By selectors of the carriage

i32 cmd_Sel_YarnTrap(i32 buffer, T_CmdEntry** tail, i32 system, i32 choice, i32 number, u8 on) {
    if (!machine_has_traps()) return 0;
    T_CmdStruct& pass = calc_Pass();
    const i32 side = pass.Dir;
    my_assert_Text(trap_Side(number) == side,
                   "((CmdStruct[CmdManage.CALC_CurrentIndex].DirIndexMask ^ TrapNum) & 0x80) != (BYTE)0");
    const T_TrapMot* trap = find_TrapMot(number);
    if (!trap) return 0;
    const i32 place = end_Of(side).at(on ? trap->Sel_Start_Cnt : trap->Sel_End_Cnt) + Cnt.Per_Needle;
    // Lengthens the pass if needed, so that this system gets as far as the trap. This happens even
    // with the guides disabled, when no command is appended.
    reach(pass, side, place + System.Align[2 * system + (side == LEFT)]);
    const T_Selector& selector = Selector[8 * system + choice + (side == RIGHT ? 2 : 0)];
    if (YG_All.Enable)
        append_Cmd(tail,
                   cmd_setOut_Sel(buffer, boards_of(Cnt.ID_Cnt), 0, selector.Code,
                                  static_cast<u16>(place + selector.SelCnt_Shift * Cnt.Per_Needle), on));
    return 0;
}

namespace {
struct T_Served { // the outermost trap that each system has worked, 0 none
    i32 Lead, Second;
    i32 By_Lead = 0, By_Second = 0;
};

bool serve(i32 side, i32 request, i32 state, T_Served* served, T_CmdEntry** tail) {
    i32 lowest = 0, highest = 0;
    for (i32 k = 1; k <= nb_Traps(side); k++) {
        if (trap_At(side, k).Request != request) continue;
        highest = k;
        if (!lowest) lowest = k;
    }
    // Openings far from each other are shared between two systems.
    const bool spread = request == REQUEST_OPEN && highest - lowest >= 6 && served->Second != served->Lead;
    // Counting outward leaves the outermost trap in served. Openings at 2, 5 and 10 span 8, so the
    // second system takes 2 and 5, and the lead takes 10. With 1 and 7 both fall to the second
    // one, and By_Lead stays 0.
    for (i32 k = 1; k <= highest; k++) {
        T_TrapMot& trap = trap_At(side, k);
        if (trap.Request != request) continue;
        const bool second = spread && k <= 8;
        for (const u8 on : {1, 0})
            cmd_Sel_YarnTrap(CmdManage.CALC_CurrentIndex, tail, second ? served->Second : served->Lead,
                             trap.Sel_Choice, trap_Number(side, k), on);
        (second ? served->By_Second : served->By_Lead) = k;
        trap.Request = 0;
        trap.State = state;
    }
    return highest > 0;
}

void slow_Down(const T_End& end, i32 lead, T_CmdEntry** tail) {
    const T_Selector& selector = Selector[8 * lead + (end.Side == RIGHT ? 7 : 0)];
    const i32 decel = end.Side == RIGHT ? Car_Speed.CarDecel_Cnt_R : Car_Speed.CarDecel_Cnt_L;
    i32 place = static_cast<i16>(end.Bed + selector.SelCnt_Shift * Cnt.Per_Needle);
    // The speed event must come before the deceleration point, so it is moved to one needle ahead
    // of it if necessary.
    if (!is_Past(end.Side, decel, place)) place = decel - end.Side * Cnt.Per_Needle;
    append_Event(tail, place, set_CarVel_Trap);
    reach(calc_Pass(), -end.Side, place); // with narrow fabric the pass might begin beyond that place
}

// The yarn is cut with a stitch of its own, an inch beyond the bed.
void cut_Stitch(i32 side, T_CmdStitch& stitch) {
    // A stitch not yet set can take the cutting value for the whole pass. One in use keeps its
    // value for the fabric and changes only from the needle beyond the bed.
    if (!stitch.Set) {
        stitch.Set = 1;
        stitch.Value = static_cast<i16>(YarnTrap.Stitch_Cut);
        return;
    }
    if (get_ParamValue(static_cast<u16>(stitch.Value)) == YarnTrap.Stitch_Cut || stitch.Dyn_Nb >= 32) return;
    // Needles count from 1 at the right end: with gauge 14 the change comes at needle -13, or on
    // the left 14 after the last.
    const i32 needle = side == RIGHT ? 1 - Mc.Gauge : Mc.NbNeedles + Mc.Gauge;
    stitch.Dyn[stitch.Dyn_Nb++] = {static_cast<i16>(needle), static_cast<u16>(needle_Pos(needle)),
                                   static_cast<i16>(YarnTrap.Stitch_Cut)};
}

void suck(const T_End& end, const T_Served& served, T_CmdEntry** tail) {
    const i32 side = end.Side, distance = cnt_of_mm(has_Ten_Cams() ? 40 : 55);
    const auto place_Of = [&](i32 system, i32 k) {
        const i32 trap = end.at(end.Traps + (k - 1) * static_cast<i16>(YarnTrap.Offset_Next_Cnt));
        // Carriage position at which the system's centre is still `distance` short of the trap.
        return i32{static_cast<i16>(System.Centre[system] + trap - side * distance)};
    };
    i32 system = served.Lead, place = served.By_Lead ? place_Of(served.Lead, served.By_Lead) : 0;
    if (served.By_Second) {
        const i32 other = place_Of(served.Second, served.By_Second);
        // The later of the two places in running direction counts, so that suction lasts until
        // both systems are done.
        if (!served.By_Lead || is_Past(side, other, place)) system = served.Second, place = other;
    }
    append_Out(tail, YARN_VAC_R,
               static_cast<u16>(end.at(end.Pick) + System.Align[2 * served.Lead + (side == RIGHT)]), 1,
               manage_YarnPick_On);
    const u16 motor = side == RIGHT ? YPICK_MOT_R_H1 : YPICK_MOT_L_H1;
    if (!component_exists(motor)) return;
    if (nb_StateYarnTrap_NotReady_4_YarnPickInit(side == RIGHT ? 0x80 : 0) == 0)
        append_Cmd(tail, home_YarnPick(motor, place));
    // `place` contains the centre of its system; this exchanges it for that system's alignment.
    append_Out(tail, YARN_VAC_R,
               static_cast<u16>(System.Align[2 * system + (side == LEFT)] + place - System.Centre[system]), 0,
               manage_YarnPick_Off);
}
}

i32 calc_YG_Trap_Sel(T_CmdEntry** tail) {
    if (!machine_has_traps()) return 0;
    T_CmdStruct& pass = calc_Pass();
    const i32 side = pass.Dir, lead = side == RIGHT ? System.Nb - 1 : 0;
    if (is_Comb_InTheWay() || !is_Ready(side)) return 0;
    // A lead system with its front cams in use can't work traps. The requests then stay for
    // another pass.
    if (work_Unit(side) || pass.S[lead].SystCams_F) return 0;

    const bool shared =
        (side == RIGHT ? YG_All.Nb_R : YG_All.Nb_L) > 8 && !has_TwinSystems() && System.Nb > 1;
    // The second system runs just behind the lead: of four, 3 and 2 to the right, 0 and 1 to the
    // left.
    T_Served served{lead, shared ? lead + side : lead};
    // Openings are looked at only if there was nothing to cut; otherwise their requests remain
    // untouched.
    if (!serve(side, REQUEST_CUT, TRAP_CUT, &served, tail) &&
        !serve(side, REQUEST_OPEN, TRAP_OPENED, &served, tail))
        return 0;

    const T_End end = end_Of(side);
    slow_Down(end, lead, tail);
    if (served.By_Lead) cut_Stitch(side, pass.S[lead].Stitch_F);
    if (served.By_Second) cut_Stitch(side, pass.S[served.Second].Stitch_F);
    enable_cmd_brushes(tail);
    if (YarnTrap.OpenWithAir) {
        // Read only now, because serving the traps and slowing down may have moved the ends of the
        // pass.
        const i32 bound = side == RIGHT ? pass.CarPos_R : pass.CarPos_L;
        append_Out(tail, INTARSIA_BLOW, static_cast<u16>(end.at(end.Pick) + System.Centre[lead]), 1,
                   manage_IntarsiaBlow_On);
        append_Out(tail, INTARSIA_BLOW, static_cast<u16>(bound), 0, manage_IntarsiaBlow_Off);
    }
    if (YarnPick.Enable) suck(end, served, tail);
    return 0;
}
