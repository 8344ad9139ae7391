// Sinkers in a pass. They switch on one needle after the reversal and must have arrived at a control point
// before the first needle of the system; behind its last needle they switch off, and a second control point
// follows. The travel of the pass is widened so that the carriage passes all of these points.
//
//     direction 0, counts growing:   A ---> P2  | first needle ... last needle |  Q1 ---> Q2 ---> E
//                                 start   on?                                    off      off?    end
// "?": control point, where the input must show the state.
#include "comm/CmdNow.h"
#include "comm/Delivery.h"
#include "comm/MT_Generic_Out.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "devices/Device.h"
#include "devices/knitting/Sinker.h"
#include "records/Machine.h"
#include "records/Trouble.h"
#include <algorithm>

constexpr i16 NOWHERE = 32767;

static i16 needle_Pos(i32 needle, i32 more) { return static_cast<i16>(needle_Pos(needle) + more); }

u8 update_Pass_Bounds(i16 position) {
    if (position == NOWHERE) return 1;
    if (position < get_CarPos_Min() || position > get_CarPos_Max()) return 0;
    T_CmdStruct& pass = calc_Pass();
    pass.CarPos_L = std::max(pass.CarPos_L, position);
    pass.CarPos_R = std::min(pass.CarPos_R, position);
    return 1;
}

static i32 sinker_action_mm() {
    if (is_Machine_uses_sinker_with_EV1()) return 90;
    const T_ModDefParam* speed = calc_Pass().pCarSpeed;
    const i32 velocity = speed ? speed->Value.load() : 0;
    const i32 mm = velocity < 90 ? 54 : velocity * 60 / 100;
    return velocity >= 80 ? mm * 13 / 10 : mm;
}
static i32 sinker_disable_lemgth_mm() { return is_Machine_uses_sinker_with_EV1() ? 75 : 25; }

// Codes 1 to 9: front bed, back bed or both, in three patterns of the outputs for the two directions.
T_Sinker_Out fill_Sinker_Out(i32 code, u8 direction) {
    static constexpr u16 OUTPUTS[2][2] = {{SINKER_CMD_S1_F_RL, SINKER_CMD_S1_F_LR},
                                          {SINKER_CMD_S1_B_RL, SINKER_CMD_S1_B_LR}};
    T_Sinker_Out out;
    if (code < 1 || code > 9) return out;
    const i32 beds = (code - 1) % 3 + 1, pattern = (code - 1) / 3;
    u8 RL = direction == 0, LR = !RL;
    if (has_Ten_Cams()) {
        if (pattern == 0) RL = LR = 1;
        if (pattern == 2) std::swap(RL, LR);
    }
    for (i32 bed = 0; bed < 2; bed++) {
        if (!(beds & 1 << bed)) continue;
        out.State[bed] = direction == 0 ? SINKER_RL : SINKER_LR;
        // A bed with a single output works in both directions.
        const bool single = !component_exists(OUTPUTS[bed][0]) || !component_exists(OUTPUTS[bed][1]);
        out.RL[bed] = single || RL;
        out.LR[bed] = single || LR;
    }
    return out;
}

static u8 is_Sinker_used_in_syst(i32 buffer, i32 system) {
    return buffer >= 0 && buffer <= 2 && system >= 0 && system < System.Nb &&
           CmdStruct[buffer].S[system].Sinker_Kind != 0;
}
u8 is_Sinker_used(i32 buffer) {
    for (i32 system = 0; system < System.Nb; system++)
        if (is_Sinker_used_in_syst(buffer, system)) return 1;
    return 0;
}
u8 is_System_with_Sel(const T_CmdSystem* systems, i32 system) {
    return systems[system].Sel_First != Mc.NbNeedles + 1 && systems[system].Sel_Last != 0;
}
static u8 is_System_CALC_with_Sel(i32 system) { return is_System_with_Sel(calc_Pass().S, system); }

// On weaving machines a weaving guide needs the fabric free sooner: the sinkers switch off at another point.
static u8 is_Sinker_CALCPass_2_Optimize(i32 system) {
    if (!is_Weaving_Machine()) return 0;
    if (Mc.Gauge == 16) return 1;
    const T_CmdStruct& pass = calc_Pass();
    const T_CmdSystem& s = pass.S[system];
    const T_CmdYG_Knit *begin = s.YG_List, *end = begin + s.YG_Nb;
    const bool all_right = std::all_of(begin, end, [](const T_CmdYG_Knit& g) { return YG[g.YG].Right; });
    const bool by_side = pass.MultiArticle && !all_right, right = pass.DirIndexMask != 0;
    return std::any_of(begin, end, [&](const T_CmdYG_Knit& g) {
        return YG[g.YG].Type == GUIDE_WEAVING && (!by_side || (YG[g.YG].Right != 0) == right);
    });
}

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

// Switches the sinkers of a system when the carriage is at `at`. From `control` on their inputs are watched for the new
// state; in between the state is unknown.
static void switch_System(T_CmdEntry** tail, i32 system, i32 at, i16 control, const T_Sinker_Out& out) {
    static constexpr T_CmdHandler HANDLERS[] = {manage_Sinker_Ctrl_OFF, manage_Sinker_Ctrl_RL,
                                                manage_Sinker_Ctrl_LR};
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    const u16 position = static_cast<u16>(at);
    for (i32 bed = 0; bed < 2; bed++) {
        const i32 e = 2 * system + bed;
        const u16 input = Sinker.ID_St_Ctrl[e];
        const bool watched = is_Sinker_Sec_With() && component_exists(input);
        const T_CmdHandler switches = watched && control != NOWHERE ? manage_Sinker_Ctrl_UNKWN : nullptr;
        T_CmdEntry* before = *tail;
        if (watched) {
            append_Cmd(tail, cmd_Unwatch(buffer, input, ANSWER_WANTED, position));
            (*tail)->pFn_AnsOK = (*tail)->pFn_AnsErr = switches;
        }
        for (i32 i = 0; i < 2; i++) {
            const u16 output = Sinker.ID_St_Cmd[2 * e + i];
            if (component_exists(output))
                append_Cmd(tail, cmd_Out(buffer, output, i == 0 ? out.RL[bed] : out.LR[bed], ANSWER_WANTED,
                                         position))
                    ->pFn_AnsOK = switches; // the answer to the unwatch command may get lost
        }
        if (watched && control != NOWHERE)
            append_Cmd(tail, cmd_Watch(buffer, input, out.State[bed] == SINKER_OFF, 0, ANSWER_WANTED,
                                       static_cast<u16>(control)));
        if (*tail != before) (*tail)->pFn_AnsOK = HANDLERS[out.State[bed]];
    }
}

// First and last needle that the system selects; without a selection those of the pass.
static i32 first_Needle(const T_CmdStruct& pass, const T_CmdSystem& s) {
    return s.Sel_First != Mc.NbNeedles + 1 ? s.Sel_First : pass.Needle_R;
}
static i32 last_Needle(const T_CmdStruct& pass, const T_CmdSystem& s) {
    return s.Sel_Last != 0 ? s.Sel_Last : pass.Needle_L;
}

// Widens the pass to `position`. inside: turns false when that is beyond the travel; then nothing more is widened.
static void check_Point(bool& inside, i32 position) {
    if (inside) inside = update_Pass_Bounds(static_cast<i16>(position));
}

// Position where the sinkers must be on. Here and below `way` is +1 when the counts grow during the pass, else -1.
static i16 point_On(const T_CmdStruct& pass, i32 system, bool& inside) {
    const T_CmdSystem& s = pass.S[system];
    const i32 way = pass.Dir, centre = System.Centre[system] - way * System.Offset_0_Stitch,
              N = Cnt.Per_Needle, before = way * cnt_of_mm(sinker_action_mm());
    i16 point = needle_Pos(way > 0 ? first_Needle(pass, s) : last_Needle(pass, s), centre - way * N);
    check_Point(inside, point - before);
    check_Point(inside, point);
    if (inside) return point;
    // Too close to the end of the travel: the sinkers start to move there, and the point lies as much further on.
    const i16 start =
        static_cast<i16>(way > 0 ? get_CarPos_Min() + N : Cnt.Pos_Last + YG_All.Extend_L_Cnt - N);
    point = static_cast<i16>(start + before);
    update_Pass_Bounds(start);
    update_Pass_Bounds(point);
    inside = true;
    return point;
}

// Distance from the last needle to the point where the sinkers switch off, counts.
static i32 shift_Off(i32 system) {
    if (is_Sinker_CALCPass_2_Optimize(system)) {
        if (Mc.Gauge == 16) set_Sinker_optimization(0);
        if (get_Sinker_optimization() == 0) return cnt_per_Inch() / 2 - System.Offset_0_Stitch;
        if (get_Sinker_optimization() == 1) return 0;
    }
    return System.Offset_0_Stitch;
}

static void switch_Off(T_CmdEntry** tail, const T_CmdStruct& pass, i32 system, bool inside) {
    const T_CmdSystem& s = pass.S[system];
    const i32 way = pass.Dir, C = System.Centre[system], O = System.Offset_0_Stitch;
    const i32 limit_R = Cnt.Pos_First + System.Align[2 * system],
              limit_L = Cnt.Pos_Last + System.Align[2 * system + 1], limit = way > 0 ? limit_L : limit_R;
    const i16 off =
        needle_Pos(way > 0 ? last_Needle(pass, s) : first_Needle(pass, s), C + way * shift_Off(system));
    i16 control = static_cast<i16>(off + way * cnt_of_mm(sinker_action_mm()));

    check_Point(inside, off);
    if (control < limit_R || control > limit_L) inside = false;
    check_Point(inside, control);
    if (!inside) {
        control = NOWHERE;
        update_Pass_Bounds(static_cast<i16>(limit));
    }
    switch_System(tail, system, off, control, {});

    i32 end = limit;
    if (control != NOWHERE) { // runs on to the end of the bed at most, but at least half an inch
        const i32 to_bed_end = way * ((way > 0 ? Cnt.Pos_Last : Cnt.Pos_First) + C + way * O - control);
        end = control +
              way * std::max(std::min(cnt_of_mm(sinker_disable_lemgth_mm()), to_bed_end), cnt_per_Inch() / 2);
    }
    update_Pass_Bounds(static_cast<i16>(std::clamp<i32>(end, get_CarPos_Min(), get_CarPos_Max())));
}

static i32 manage_Sinker_Invalid_State(T_CmdEntry*) {
    stop_Carriage_Appl_Error();
    manage_Disp_Alarm_Ins_Appl(APPL_SINKER_STATE);
    return 0;
}

void cmd_Sinker_mvt(T_CmdEntry** tail, i32 system) {
    if (!is_Sinker_active()) return;
    const T_CmdStruct& pass = calc_Pass();
    const i32 code = pass.S[system].Sinker_Kind;
    const T_Sinker_Out on = fill_Sinker_Out(code, pass.DirIndexMask);
    // Sinkers that stay off in this pass are watched from its start.
    for (i32 bed = 0; bed < 2; bed++) {
        const u16 input = Sinker.ID_St_Ctrl[2 * system + bed];
        if (on.State[bed] != SINKER_OFF || !is_Sinker_Sec_With() || !component_exists(input)) continue;
        append_Cmd(tail,
                   cmd_Watch(CmdManage.CALC_CurrentIndex, input, 1, 0, ANSWER_WANTED, after_Reversal(1)))
            ->pFn_AnsErr = manage_Sinker_Invalid_State;
    }
    if (code == 0 || !is_System_CALC_with_Sel(system)) return;
    bool inside = true;
    const i16 control = point_On(pass, system, inside);
    switch_System(tail, system, POS_REVERSAL + Cnt.Per_Needle, control, on);
    switch_Off(tail, pass, system, inside);
}

i32 cmd_InsSecurity_Run_Sinker(i32 buffer, T_Chain& chain) {
    if (!is_Sinker_Sec_With()) return 0;
    for (i32 e = static_cast<i32>(Sinker.Nb) - 1; e >= 0; e--) {
        const u16 input = Sinker.ID_St_Ctrl[e];
        if (!component_exists(input)) continue;
        if (Sinker.State[e] != SINKER_UNKNOWN)
            chain.add(cmd_Watch(buffer, input, Sinker.State[e] == SINKER_OFF, 0));
        Component[input].Callback = manage_Run_SecurityIn;
    }
    return 0;
}

void restore_Sinkers() { // all are off between two rows
    for (u32 i = 0; i < 2 * Sinker.Nb; i++) restore_Output(Sinker.ID_St_Cmd[i], 0);
}
