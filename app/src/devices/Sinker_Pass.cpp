// Sinkers in a pass. They switch on one needle after the reversal and must have arrived at a control point
// before the first needle of the system; behind its last needle they switch off, and a second control point
// follows. The travel of the pass is widened so that the carriage passes all of these points.
//
//     direction 0, counts growing:   A ---> P2  | first needle ... last needle |  Q1 ---> Q2 ---> E
//                                 start   on?                                    off      off?    end
#include "comm/Component_Static.h"
#include "comm/MT_Errors.h"
#include "comm/MT_Generic_Out.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "core/Alarms.h"
#include "devices/Device.h"
#include "devices/Sinker.h"
#include "exec/CarriageSecurity.h"
#include "records/Machine.h"
#include <algorithm>

// Plans the sinker commands of the pass being calculated, appends them to the caller's list and
// stretches the pass over the points they need. cmd_Sinker_mvt leads: fill_Sinker_Out turns the
// sinker code into levels and a state per bed, point_On finds the first control point,
// switch_System appends the switching, and switch_Off does the same behind the needles. The flag
// inside travels from point_On to switch_Off and decides whether a second control point is still
// possible. The helpers reach the pass through CmdManage.CALC_CurrentIndex, so that index has to
// be set first.
constexpr i16 NOWHERE = 32767;

static T_CmdStruct& calc_Pass() { return CmdStruct[CmdManage.CALC_CurrentIndex]; }
// Needle number to carriage count, moved on by more. With 8 counts per needle and an offset of
// 100, needle 10 and more = 8 give 188. The result has to fit 16 signed bits.
static i16 pos_Needle(i32 needle, i32 more) {
    return static_cast<i16>(needle * Cnt.Per_Needle + Cnt.Offset + more);
}
// Per_Needle * Gauge is the counts in an inch and 5 / 127 is 1 / 25.4. Multiplying first leaves a
// single truncation: 54 mm at 8 counts per needle and gauge 10 is 21600 / 127 = 170.
static i32 counts(i32 mm) { return mm * Cnt.Per_Needle * Mc.Gauge * 5 / 127; }
// Lowest count a pass may reach; travel_Left is the highest. The casts read the positions as
// signed 16-bit values before the margin is applied.
static i32 travel_Right() { return static_cast<i16>(Cnt.Pos_First) - YG_All.Extend_R_Cnt; }
static i32 travel_Left() { return static_cast<i16>(Cnt.Pos_Sel_End) + YG_All.Extend_L_Cnt; }

// CarPos_L is the high end and CarPos_R the low end, because counts grow to the left: with 500 and
// 300, position 620 moves CarPos_L alone. A position outside the travel returns 0 and leaves the
// pass as it was; NOWHERE returns 1 and changes nothing.
u8 update_Pass_Bounds(i16 position) {
    if (position == NOWHERE) return 1;
    if (position < travel_Right() || position > travel_Left()) return 0;
    T_CmdStruct& pass = calc_Pass();
    pass.CarPos_L = std::max(pass.CarPos_L, position);
    pass.CarPos_R = std::min(pass.CarPos_R, position);
    return 1;
}

// Distance the carriage covers while the sinkers move, longer at higher speed. Below 90 it rests
// on 54, the value for 90, and from 80 on three tenths are added: 79 gives 54, 80 gives 70, 100
// gives 78. A pass without a speed counts as speed 0.
i32 sinker_action_mm() {
    if (is_Machine_uses_sinker_with_EV1()) return 90;
    const T_ModDefParam* speed = calc_Pass().pCarSpeed;
    const i32 velocity = speed ? speed->Value.load() : 0;
    const i32 mm = velocity < 90 ? 54 : velocity * 60 / 100;
    return velocity >= 80 ? mm * 13 / 10 : mm;
}
i32 sinker_action_mm_ON() { return sinker_action_mm(); }
i32 sinker_action_mm_OFF() { return sinker_action_mm(); }
i32 sinker_disable_lemgth_mm() { return is_Machine_uses_sinker_with_EV1() ? 75 : 25; }

// Codes 1 to 9 hold two things: the remainder picks the beds (1 front, 2 back, 3 both), the
// quotient a pattern from 0 to 2. Code 8 gives 7 % 3 + 1 = 2, the back bed, and 7 / 3 = 2. Another
// code leaves both beds off. The pattern counts for DEZ_Type 43 and 49 alone: 0 sets both outputs,
// 1 the one of the direction, 2 the opposite one. The state, 0 to 2, later selects the handler in
// switch_System.
void fill_Sinker_Out(i32 code, u8 direction, u8* front_RL, u8* front_LR, u32* front_state, u8* back_RL,
                     u8* back_LR, u32* back_state) {
    const u8 r = direction == 0, l = !r;
    const bool known = code >= 1 && code <= 9;
    const i32 beds = known ? (code - 1) % 3 + 1 : 0, pattern = known ? (code - 1) / 3 : 0;
    u8 RL = r, LR = l;
    if (Mc.DEZ_Type == 43 || Mc.DEZ_Type == 49) {
        if (pattern == 0) RL = LR = 1;
        if (pattern == 2) std::swap(RL, LR);
    }
    const auto fill = [&](i32 bed, u16 out_RL, u16 out_LR, u8* rl, u8* lr, u32* state) {
        const bool on = beds & bed;
        *rl = on && RL;
        *lr = on && LR;
        *state = on ? (direction == 0 ? 1 : 2) : 0;
        // A bed with a single output works in both directions.
        if (!component_exists(out_RL) || !component_exists(out_LR)) *rl = *lr = *rl || *lr;
    };
    fill(1, SINKER_CMD_S1_F_RL, SINKER_CMD_S1_F_LR, front_RL, front_LR, front_state);
    fill(2, SINKER_CMD_S1_B_RL, SINKER_CMD_S1_B_LR, back_RL, back_LR, back_state);
}

u8 is_Sinker_used_in_syst(i32 buffer, i32 system) {
    // The ranges are tested before the arrays are indexed, so the order of these conditions
    // matters.
    return buffer >= 0 && buffer <= 2 && system >= 0 && system < System.Nb &&
           CmdStruct[buffer].S[system].Sinker_Kind != 0;
}
u8 is_Sinker_used(i32 buffer) {
    for (i32 system = 0; system < System.Nb; system++)
        if (is_Sinker_used_in_syst(buffer, system)) return 1;
    return 0;
}
u8 is_System_with_Sel(const T_CmdSystem* systems, i32 system) {
    // NbNeedles + 1 as first needle or 0 as last needle stands for an empty selection; one of them
    // is enough.
    return systems[system].Sel_First != Mc.NbNeedles + 1 && systems[system].Sel_Last != 0;
}
u8 is_System_CALC_with_Sel(i32 system) { return is_System_with_Sel(calc_Pass().S, system); }

// On weaving machines a weaving guide needs the fabric free sooner: the sinkers switch off at another point.
u8 is_Sinker_CALCPass_2_Optimize(i32 system) {
    if (!is_Weaving_Machine()) return 0;
    if (Mc.Gauge == 16) return 1;
    const T_CmdStruct& pass = calc_Pass();
    const T_CmdSystem& s = pass.S[system];
    const T_CmdYG_Knit *begin = s.YG_List, *end = begin + s.YG_Nb;
    const bool all_right = std::all_of(begin, end, [](const T_CmdYG_Knit& g) { return YG[g.YG].Right; });
    // With several articles the guide must lie on the side that matches the direction, unless the
    // guides of the system are all on the right. An empty guide list makes all_right true, and
    // any_of then returns false.
    const bool by_side = pass.MultiArticle && !all_right, right = pass.DirIndexMask != 0;
    return std::any_of(begin, end, [&](const T_CmdYG_Knit& g) {
        return YG[g.YG].Type == 2 && (!by_side || (YG[g.YG].Right != 0) == right);
    });
}

// For a guide flagged in YG_Out_Trap the pass is widened to the end of the system that uses it,
// provided sinkers work there. The flag is cleared in either case, so a guide listed again in a
// later system is not handled twice.
void calc_Intro_With_Sinker() {
    if (System.Nb > 3 || !is_Sinker_active()) return;
    T_CmdStruct& pass = calc_Pass();
    for (i32 system = 0; system < System.Nb; system++) {
        const T_CmdSystem& s = pass.S[system];
        for (i32 i = s.YG_Nb - 1; i >= 0; i--) {
            u8& leaves_trap = pass.YG_Out_Trap[s.YG_List[i].YG];
            if (!leaves_trap) continue;
            if (is_Sinker_used_in_syst(CmdManage.CALC_CurrentIndex, system))
                update_Pass_Bounds(static_cast<i16>(System.Centre[system] +
                                                    (pass.DirIndexMask ? Cnt.Pos_Last : Cnt.Pos_First)));
            leaves_trap = 0;
        }
    }
}

namespace {
// Index 0 is the front bed. An empty initialiser means everything off, which is how switch_Off
// uses it.
struct T_Outputs { // of one system, front and back bed
    u8 RL[2], LR[2];
    u32 State[2];
};
} // namespace

// Level 1 goes with a sinker that is off, level 0 with one that is on.
static T_CmdEntry* watch(i32 buffer, u16 input, i32 position, u8 level) {
    return cmd_EnableErr_In(SIDE_MAIN, buffer, Component[input].Mask, ANSWER_WANTED, input,
                            static_cast<u16>(position), level, 0);
}

// While the outputs switch a sinker's state is unknown; it is known again when the watch of its input is
// armed.
static void switch_System(T_CmdEntry** tail, i32 system, i32 at, i16 control, const T_Outputs& out) {
    // Indexed by T_Outputs::State, so the order has to match the values set in fill_Sinker_Out.
    static constexpr T_CmdHandler HANDLERS[] = {manage_Sinker_Ctrl_OFF, manage_Sinker_Ctrl_RL,
                                                manage_Sinker_Ctrl_LR};
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    const u16 position = static_cast<u16>(at);
    for (i32 bed = 0; bed < 2; bed++) {
        // Each system owns two inputs and four outputs in a row: the back bed of system 1 has e =
        // 3 and outputs 6 and 7.
        const i32 e = 2 * system + bed;
        const u16 input = Sinker.ID_St_Ctrl[e];
        const bool watched = is_Sinker_Sec_With() && component_exists(input);
        T_CmdEntry* before = *tail;
        if (watched) {
            // The watch is lifted before the outputs change, as the input leaves its old level
            // while the sinker travels.
            append_Cmd(tail, cmd_DisableErr(SIDE_MAIN, buffer, Component[input].Mask, ANSWER_WANTED, input,
                                            position));
            if (control != NOWHERE) (*tail)->pFn_AnsOK = manage_Sinker_Ctrl_UNKWN;
        }
        for (i32 i = 0; i < 2; i++) {
            const u16 output = Sinker.ID_St_Cmd[2 * e + i];
            if (component_exists(output))
                append_Cmd(tail, cmd_setOut(SIDE_MAIN, buffer, Component[output].Mask, ANSWER_WANTED, output,
                                            position, i == 0 ? out.RL[bed] : out.LR[bed], 0));
        }
        if (watched && control != NOWHERE)
            append_Cmd(tail, watch(buffer, input, control, out.State[bed] == 0));
        // The last command appended for the bed reports the new state: the watch if there is a
        // control point, otherwise normally the last output. If nothing was appended, *tail
        // belongs to someone else and its handler must stay.
        if (*tail != before) (*tail)->pFn_AnsOK = HANDLERS[out.State[bed]];
    }
}

// Widens the pass to a point, as long as none was refused.
static void check_Point(bool& inside, i32 position) {
    if (inside) inside = update_Pass_Bounds(static_cast<i16>(position));
}

// Returns the count at which the sinkers must have arrived and widens the pass to it and to the
// start, one action distance earlier.
static i16 point_On(const T_CmdStruct& pass, i32 system, bool& inside) {
    const T_CmdSystem& s = pass.S[system];
    const bool to_right = pass.DirIndexMask != 0;
    const i32 action = counts(sinker_action_mm_ON()), N = Cnt.Per_Needle;
    const i32 centre = System.Centre[system] + (to_right ? System.Offset_0_Stitch : -System.Offset_0_Stitch);
    const i32 before = to_right ? action : -action; // from the control point back to the start
    i16 point;
    // -32768 means that no needle was given. A given needle is not moved when its points are
    // refused: inside stays false and switch_Off then works without a control point.
    if (s.Sinker_On != -32768) {
        point = pos_Needle(s.Sinker_On, centre + N);
        check_Point(inside, point + before);
        check_Point(inside, point);
        return point;
    }
    if (to_right)
        point = pos_Needle(s.Sel_Last != 0 ? s.Sel_Last : pass.Needle_L, centre + N);
    else
        point = pos_Needle(s.Sel_First != Mc.NbNeedles + 1 ? s.Sel_First : pass.Needle_R, centre - N);
    check_Point(inside, point + before);
    check_Point(inside, point);
    if (inside) return point;
    // Too close to the end of the travel: start there.
    const i16 start =
        static_cast<i16>(to_right ? Cnt.Pos_Last + YG_All.Extend_L_Cnt - N : travel_Right() + N);
    // The control point moves along with the start, so the sinkers keep their full action
    // distance: in direction 0 with 170 counts, a start at 100 gives 270. inside becomes true
    // again, so switch_Off may still try its own points.
    point = static_cast<i16>(start - before);
    update_Pass_Bounds(start);
    update_Pass_Bounds(point);
    inside = true;
    return point;
}

// Distance from the system's centre, negative to the right. With 8 counts per needle, gauge 10 and
// O = 12, half an inch is 40 counts: optimization 0 gives 28, 1 gives 0, another value keeps 12.
// For gauge 16 the setting is put to 0 before it is read.
static i32 shift_Off(i32 system, bool to_right) {
    const i32 O = System.Offset_0_Stitch, half_inch = Cnt.Per_Needle * Mc.Gauge / 2;
    i32 shift = O;
    if (is_Sinker_CALCPass_2_Optimize(system)) {
        if (Mc.Gauge == 16) set_Sinker_optimization(0);
        if (get_Sinker_optimization() == 0) shift = half_inch - O;
        if (get_Sinker_optimization() == 1) shift = 0;
    }
    return to_right ? -shift : shift;
}

static void switch_Off(T_CmdEntry** tail, const T_CmdStruct& pass, i32 system, bool inside) {
    const T_CmdSystem& s = pass.S[system];
    const bool to_right = pass.DirIndexMask != 0;
    const i32 C = System.Centre[system], O = System.Offset_0_Stitch,
              half_inch = Cnt.Per_Needle * Mc.Gauge / 2;
    const i32 action = counts(sinker_action_mm_OFF()), run_out = counts(sinker_disable_lemgth_mm());
    const i32 end_right = Cnt.Pos_First + System.Align[2 * system],
              end_left = Cnt.Pos_Last + System.Align[2 * system + 1];
    i16 off;
    if (s.Sinker_Off != -32768)
        off = pos_Needle(s.Sinker_Off, C + (to_right ? -O : O));
    else if (to_right)
        off = pos_Needle(s.Sel_First != Mc.NbNeedles + 1 ? s.Sel_First : pass.Needle_R,
                         C + shift_Off(system, true));
    else
        off = pos_Needle(s.Sel_Last != 0 ? s.Sel_Last : pass.Needle_L, C + shift_Off(system, false));
    i16 control = static_cast<i16>(to_right ? off - action : off + action);

    check_Point(inside, off);
    // Tested before check_Point, so that a control point beyond the system's own end does not
    // widen the pass.
    if (control < end_right || control > end_left) inside = false;
    check_Point(inside, control);
    if (!inside) {
        // Without a control point switch_System arms no watch, and the off state is taken over
        // once the outputs are answered.
        control = NOWHERE;
        update_Pass_Bounds(static_cast<i16>(to_right ? end_right : end_left));
    }
    switch_System(tail, system, off, control, {});

    // The run-out is cut at the edge of the system but keeps at least half an inch behind the
    // control point. To the right with control 1000, run-out 78 and half an inch of 40, an edge at
    // 950 gives 950, an edge at 980 gives 960.
    i32 end;
    if (to_right)
        end = control == NOWHERE
                  ? end_right
                  : std::min(std::max(control - run_out, Cnt.Pos_First + C - O), control - half_inch);
    else
        end = control == NOWHERE
                  ? end_left
                  : std::max(std::min(control + run_out, Cnt.Pos_Last + C + O), control + half_inch);
    // Clamped first, since update_Pass_Bounds would refuse a point outside the travel and not
    // widen the pass at all.
    update_Pass_Bounds(static_cast<i16>(std::clamp(end, travel_Right(), travel_Left())));
}

void cmd_Sinker_mvt(T_CmdEntry** tail, i32 system) {
    if (!is_Sinker_active()) return;
    const T_CmdStruct& pass = calc_Pass();
    const i32 code = pass.S[system].Sinker_Kind;
    T_Outputs on;
    fill_Sinker_Out(code, pass.DirIndexMask, &on.RL[0], &on.LR[0], &on.State[0], &on.RL[1], &on.LR[1],
                    &on.State[1]);
    // A sinker that stays off must not move.
    for (i32 bed = 0; bed < 2; bed++) {
        const u16 input = Sinker.ID_St_Ctrl[2 * system + bed];
        if (on.State[bed] != 0 || !is_Sinker_Sec_With() || !component_exists(input)) continue;
        append_Cmd(tail, watch(CmdManage.CALC_CurrentIndex, input, POS_REVERSAL + 1, 1));
        (*tail)->pFn_AnsErr = manage_Sinker_Invalid_State;
    }
    // Placed behind the loop, so a system without sinker work still gets the watches on its
    // resting sinkers.
    if (code == 0 || !is_System_CALC_with_Sel(system)) return;
    bool inside = true;
    // Has to run before both calls below: it yields the control point for the first and sets
    // inside for the second.
    const i16 control = point_On(pass, system, inside);
    switch_System(tail, system, POS_REVERSAL + Cnt.Per_Needle, control, on);
    switch_Off(tail, pass, system, inside);
}

i32 manage_Sinker_Invalid_State(T_CmdEntry*) {
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(APPL_SINKER_STATE);
    return 0;
}

i32 cmd_InsSecurity_Run_Sinker(u8 side, i32 buffer, T_CmdEntry** head, T_CmdEntry** tail) {
    if (!is_Sinker_Sec_With()) return 0;
    // The cast to signed lets the loop end below 0, and with no sinkers it does not start.
    for (i32 e = static_cast<i32>(Sinker.Nb) - 1; e >= 0; e--) {
        const u16 input = Sinker.ID_St_Ctrl[e];
        if (!component_exists(input)) continue;
        // An element in state 4 gets no watch here, yet its callback is installed like that of the
        // others.
        if (Sinker.State[e] != 4)
            chain_Cmd(head, tail,
                      cmd_EnableErr_In(side, buffer, Component[input].Mask, 0, input, POS_NOW,
                                       Sinker.State[e] == 0, 0));
        Component[input].Callback = manage_Run_SecurityIn;
    }
    return 0;
}
