/*
 * Reads the directives of the current step one after another and spreads their arguments over the
 * pass buffer, the guide and feeder records and the Work, Comb and LoadUp state. Calc_Knit_Dir
 * first turns program guide numbers into machine numbers where the kind calls for it, then hands
 * the four arguments to one handler per kind. Handlers share no return value: they meet only
 * through those records, so the order of directives matters, for instance where a ramp needs a
 * tension setting or the second article needs the first. Most handlers drop arguments that name no
 * existing guide or system.
 */
#include "exec/KnitDir.h"
#include "devices/knitting/Sinker.h"
#include "devices/yarn/YarnFeeder.h"
#include "exec/KnitDir_Common.h"
#include "exec/sequences/Bounds.h"
#include "network/Network.h"
#include "program/Guides.h"
#include "program/Image.h"
#include "program/Load.h"
#include "program/MDP.h"
#include "records/Fabric.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <cstdlib>

// ---- Stitches along the row, and guides that follow a system

static void dir_Dynamic_Stitch(const u16* v) {
    // System numbers follow the order of meeting the needles: with four systems, number 1 is index
    // 3 in a pass to the right and index 0 in a pass to the left.
    const i32 s = system_Index(v[0]);
    if (s < 0) return;
    // Side 1 is the front bed and 2 the back; another value raises the assertion and stores
    // nothing.
    if (v[1] != 1 && !my_assert_Abort(v[1] == 2, "DirTag_Val[1] == 2")) return;
    T_CmdStitch& stitch = v[1] == 1 ? calc_Pass().S[s].Stitch_F : calc_Pass().S[s].Stitch_B;
    if (stitch.Dyn_Nb < 32) {
        const i16 needle = Needle_Model_2_Mac(i16(v[2]));
        stitch.Dyn[stitch.Dyn_Nb++] = {needle, u16(needle_Pos(needle)), i16(v[3])};
    }
    // Tested after the append, so the entry that fills place 32 is stored and still raises the
    // assertion.
    my_assert_Abort(stitch.Dyn_Nb < 32,
                    v[1] == 1 ? "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].Stitch_F.Dyn_Nb < 32"
                              : "CmdStruct[CmdManage.CALC_CurrentIndex].S[idxSystem].Stitch_B.Dyn_Nb < 32");
}

// The first argument packs system and guide: 203 is guide 3 at system 2.
static void dir_Sync_Distance(const u16* v) {
    const i32 guide = v[0] % 100, s = system_Index(v[0] / 100);
    if (s < 0 || !is_Guide(guide)) return;
    T_YGSync& sync = calc_Pass().YGSync[guide];
    if (sync.Dyn_Nb < 32) {
        auto& entry = sync.Dyn[sync.Dyn_Nb++];
        entry.Syst = s;
        entry.Needle_Start = guide_Needle(guide, i16(v[1]));
        // Needle numbers grow to the left, so the end lies further along the travel: from needle
        // 100 with a Synch_Test_Disable of 10 it is 90 to the right and 110 to the left.
        entry.Needle_End = i16(entry.Needle_Start +
                               (is_Right_Pass() ? -YG_All.Synch_Test_Disable : YG_All.Synch_Test_Disable));
        entry.Pos_Start = needle_Pos(entry.Needle_Start);
        entry.Pos_End = needle_Pos(entry.Needle_End);
        entry.Absolute = v[3] == 1;
        // Only an absolute offset keeps its sign; a relative one of 5 is stored as -5.
        entry.Offset_Needles = i16(v[3] == 1 ? v[2] : -v[2]);
        entry.Offset = to_Count(entry.Offset_Needles * Cnt.Per_Needle);
    }
    my_assert_Abort(sync.Dyn_Nb < 32, "p_YGSync->Dyn_Nb < 32");
}

// Without `working` only the two stop positions of the zone are set; it is neither counted nor
// marked valid.
static void dir_Sync_Zone(const u16* v, bool working) {
    const i32 s = system_Index(v[1]);
    if (s < 0 || !is_Guide(v[0])) return;
    T_YGSync& sync = calc_Pass().YGSync[v[0]];
    auto& zone = sync.Zone[s];
    if (!working) {
        zone.Pos_First = needle_Pos(guide_Needle(v[0], i16(v[2])));
        zone.Pos_Last = needle_Pos(guide_Needle(v[0], i16(v[3])));
        return;
    }
    sync.Zone_Nb++;
    zone.Valid = 1;
    zone.Needle_Sync_First = guide_Needle(v[0], i16(v[2]));
    zone.Needle_Sync_Last = guide_Needle(v[0], i16(v[3]));
    // Half a needle is added at both ends, so that the first and last needles lie wholly inside
    // the zone.
    zone.Pos_Sync_First = i16(needle_Pos(zone.Needle_Sync_First) - Cnt.Half_Needle);
    zone.Pos_Sync_Last = i16(needle_Pos(zone.Needle_Sync_Last) + Cnt.Half_Needle);
}

// ---- Yarn feeders

struct T_Feeders {
    i32 Nb = 0, List[13] = {};
};
// The last two digits of the reference name the guide, whose YarnFeeder string yields the feeder
// numbers. An invalid guide gives an empty list, so the callers' loops do nothing.
static T_Feeders guide_Feeders(u16 reference) {
    T_Feeders feeders;
    if (is_Guide(reference % 100)) feeders.Nb = get_YF_from_Str(YG[reference % 100].YarnFeeder, feeders.List);
    return feeders;
}
// The thousands of the reference count yarns from 0, YarnNum from 1: 2105 means guide 5 and yarn
// 3. The feeder number is checked before it serves as an index.
static bool feeds_Yarn(i32 feeder, u16 reference) {
    return feeder >= 1 && feeder <= std::min(YF_All.Nb, 12) && YF[feeder].YarnNum == reference / 1000 + 1;
}
// Returns the member that belongs to the mode, for reading or writing, so Mode must be set before
// the call.
static i32& setting_Value(T_YF_Setting& setting) {
    return setting.Mode == 2                        ? setting.Back
           : setting.Mode == 3 || setting.Mode == 0 ? setting.StBy
                                                    : setting.Work;
}

// Evolution is reset on all feeders of the guide, even those with another yarn, but only feeders
// with the named yarn get a setting.
static void dir_Tension(const u16* v) {
    const T_Feeders feeders = guide_Feeders(v[0]);
    for (i32 i = 0; i < feeders.Nb; i++) init_YF_Evol(feeders.List[i]);
    // The hundreds digit is the system: in 2105 it is system 1. Without a needle in the third
    // argument, or with an unknown system, the setting gets position 0.
    const i32 s = v[2] ? system_Index(v[0] / 100 % 10) : -1;
    const i32 behind = YG_All.Offset_Std * calc_Pass().Dir * Cnt.Half_Needle;
    for (i32 i = 0; i < feeders.Nb; i++) {
        if (!feeds_Yarn(feeders.List[i], v[0])) continue;
        T_YF_Pass& feeder = calc_Pass().YF[feeders.List[i]];
        const i32 place = std::min(feeder.Nb, 19); // when the table is full the last entry is replaced
        T_YF_Setting& setting = feeder.Set[place];
        // With feeder type 1 a nonzero mode becomes 1, so the value goes to Work; mode 0 stays and
        // goes to StBy.
        setting.Mode = YF_All.Type == 1 && v[1] ? 1 : v[1];
        setting_Value(setting) = v[3];
        setting.Pos = s < 0 ? u16(0) : u16(System.Centre[s] + model_Pos(v[2]) + behind);
        feeder.Nb = place + 1;
    }
}

// A literal [1] is a change, a reference the value itself.
static void dir_Tension_Ramp(const u16* v) {
    const T_Feeders feeders = guide_Feeders(v[0]);
    for (i32 i = 0; i < feeders.Nb; i++) {
        const i32 f = feeders.List[i];
        if (!feeds_Yarn(f, v[0])) continue;
        init_YF_Evol(f);
        // The ramp starts from the pass's single tension setting, so that must already be noted;
        // with none or several the ramp stays reset.
        if (calc_Pass().YF[f].Nb != 1) continue;
        auto& ramp = YF[f].Evol;
        ramp.Active = 1;
        ramp.End_Row = v[2] - 1;
        ramp.Start_Value = get_ParamValue(u16(setting_Value(calc_Pass().YF[f].Set[0])));
        ramp.Target_Value = get_ParamValue(v[1]);
        ramp.Target = v[1];
        // Numbers from 30001 to 35536 are references and keep Target as it is. Otherwise the start
        // is added: start 50 and change 10 make both Target and Target_Value 60.
        if (v[1] < 30001 || v[1] > 35536) ramp.Target = ramp.Target_Value += ramp.Start_Value;
    }
}

// Only the first feeder of the guide is used, and its yarn is not compared. Without `adjust` the
// mode returns to 0 and LFA_Expected keeps its old value.
static void dir_Yarn_Length(const u16* v, bool adjust) {
    if (!LFA_allowed()) return;
    const T_Feeders feeders = guide_Feeders(v[0]);
    if (!feeders.Nb) return;
    init_YF_Evol(feeders.List[0]);
    T_YF_Pass& feeder = calc_Pass().YF[feeders.List[0]];
    feeder.LFA_Mode = adjust ? 2 : 0;
    if (adjust) feeder.LFA_Expected = v[2];
}

// ---- Rows, articles and the devices around the beds

static void dir_Row(const u16* v) {
    T_CmdStruct& p = calc_Pass();
    p.Row_Max = std::max<i32>(p.Row_Max, v[0]);
    p.RowNum = v[0];
    // Later directives see the raised count: dir_Start takes 0 for the first row and
    // calc_Knit_Dir_33_43 takes 1, so their places before and after this directive matter.
    Work.Row_Count++;
    // A bound of 0 leaves that side as it was; only when both are 0 is the bed declared empty.
    if (v[2]) p.Needle_R = Needle_Model_2_Mac(i16(v[2]));
    if (v[3]) p.Needle_L = Last_Model_2_Mac(i16(v[3]));
    if (!v[2] && !v[3]) Set_NeedleBed_Empty();
}

static void dir_Article(const u16* v) {
    T_CmdStruct& p = calc_Pass();
    if (v[0] == 1) {
        p.MultiArticle = 0;
        p.Art1_First = v[1];
        p.Art1_Last = v[2];
        p.Art_Dist = 0;
    } else if (v[0] == 2) {
        // Needs article 1 first, as the distance is taken from its first needle: 100 and 400 give
        // 300. An article 1 read afterwards would clear MultiArticle and the distance again.
        p.MultiArticle = 1;
        p.Art2_First = v[1];
        p.Art2_Last = v[2];
        p.Art_Dist = p.Art2_First - p.Art1_First;
    }
}

static void dir_Element(const u16* v) {
    T_CmdStruct& p = calc_Pass();
    // Further elements of the pass are dropped silently once three are noted.
    if (p.Elem_Nb >= 3) return;
    i16 from = i16(v[1]), to = i16(v[2]);
    // For kind 1 the needle met first has to come first: 100 to 200 becomes 200 to 100 in a pass
    // to the right. BOUND_OF_PASS is a marker and not a needle, so such a pair keeps its order.
    const bool met_last = is_Right_Pass() ? from <= to : to <= from;
    if (v[0] == 1 && from != BOUND_OF_PASS && to != BOUND_OF_PASS && met_last) std::swap(from, to);
    p.Elem[p.Elem_Nb++] = {from, to, 0, 0, v[0]};
}

// With two articles the range covers all of the pass; Low and High are unset at its start.
static void dir_LoadUp_Range(const u16* v, i32* low, i32* high) {
    if (i16(v[0]) > i16(v[1])) return;
    const i16 first = model_Pos(v[0]), last = model_Pos(v[1]);
    *low = program().MultiArticle ? std::min<i32>(*low, first) : first;
    *high = program().MultiArticle ? std::max<i32>(*high, last) : last;
    // Written at every directive, so the range is usable after each: positions 500 to 900 and then
    // 2000 to 2400 give 500 to 2400 with two articles, but 2000 to 2400 with one.
    LoadUp.Range = {i16(*low), i16(*high), 1};
}

static void dir_Comb_Torque(const u16* v) { // a value, or the reference of a parameter
    if (!program().WithComb || v[0] != 4) return;
    if (v[1] < 30000) {
        // The pass holds a pointer to a parameter, so a plain value is first put into the
        // Torque_Dir record to have an address.
        Comb.Torque_Dir.Value = i16(v[1]);
        calc_Pass().pComb = &Comb.Torque_Dir;
    } else if (T_ModDefParam* param = get_MDP_Entry(v[1])) {
        calc_Pass().pComb = param;
    }
}

static void dir_Comb_Move(const u16* v) {
    if (!Comb.Enable || !program().WithComb) return;
    // Cleared whatever the argument; 1 then requests both moves, 2 only the one over the bed and 3
    // only the one under it.
    calc_Pass().WithComb = 0;
    if (v[0] == 1 || v[0] == 2) Comb.Move_OverNeedleBed = 1;
    if (v[0] == 1 || v[0] == 3) Comb.Move_UnderNeedleBed = 1;
}

static void dir_TakeDown(const u16* v) { // the first one of a pass counts
    // A nonzero delay doubles as the mark that a take-down is noted, which is why a directive with
    // delay 0 is ignored and leaves room for a later one.
    if (calc_Pass().D29_Delay || !v[0]) return;
    const T_ModDefParam* param = v[1] >= 30000 ? get_MDP_Entry(v[1]) : nullptr;
    // A plain speed may be 100 at most; 101 to 29999 and references without a parameter are
    // dropped before anything is written.
    if (v[1] > 100 && !param) return;
    calc_Pass().D29_Delay = i16(v[0]);
    calc_Pass().D29_Speed = param ? i16(param->Value) : i16(v[1]);
}

static void dir_Cams(const u16* v) {
    const i32 s = system_Index(v[0]);
    if (s < 0) return;
    calc_Pass().S[s].SystCams_F = u8(v[1]);
    calc_Pass().S[s].SystCams_B = u8(v[2]);
}

static void dir_Sinker(const u16* v) {
    const i32 s = system_Index(v[0]);
    // Kinds of 10 and above are stored as 0.
    if (s >= 0 && is_Sinker_active()) calc_Pass().S[s].Sinker_Kind = v[1] < 10 ? v[1] : 0;
}

// ---- The interpreter

// The program's guide number becomes the machine's; the qualifier in the hundreds stays. False = to be
// skipped.
static bool convert_Guide(u16* reference) {
    // Read as signed, but the sign is lost in the result: if program guide 3 is machine guide 7,
    // 203 becomes 207.
    const i32 value = i16(*reference), number = value % 100;
    if (!number) return false;
    const i32 guide = get_yg_model_to_motor(number);
    if (!my_assert_Abort(guide != 0, "mot_id != 0")) return false;
    *reference = u16(std::abs(value) / 100 * 100 + guide);
    return true;
}

void Calc_Knit_Dir() {
    const T_Level& level = Work.Level[Work.CurrentLevel];
    T_Step step;
    step.Dir_Pos = level.Step_Pos + level.Step_Len + 10;
    // Outside or at the edge of the i16 range, so the first valid range replaces both; being
    // local, they start afresh at each pass.
    i32 range_low = 32768, range_high = -32768;
    for (i32 i = 0; i < level.Dir_Nb; i++) {
        T_Directive directive = read_Directive(step, i);
        u16* v = directive.Val;
        // Must come before the dispatch, since the handlers index the guide records with the
        // converted number.
        if (convert_mot_or_yg_in_dir(directive.Kind) && !convert_Guide(v)) continue;
        // Kinds without a case are passed over without an alarm.
        switch (directive.Kind) {
        case DIR_STOPS: dir_Stops(v); break;
        case DIR_TO_TRAP: dir_To_Trap(v); break;
        case DIR_FROM_TRAP: dir_From_Trap(v); break;
        case DIR_DYNAMIC_STITCH: dir_Dynamic_Stitch(v); break;
        case DIR_COMB_TORQUE: dir_Comb_Torque(v); break;
        case DIR_BLOW_CLEAN: dir_Element(v); break;
        case DIR_TRAP_ACTION: dir_Trap_Action(v); break;
        case DIR_START: dir_Start(v); break;
        case DIR_ROW: dir_Row(v); break;
        case DIR_ARTICLE: dir_Article(v); break;
        case DIR_LOADUP_RANGE: dir_LoadUp_Range(v, &range_low, &range_high); break;
        case DIR_SINKER: dir_Sinker(v); break;
        case DIR_STOPS_TRAP_SPEED: dir_Stops_Trap_Speed(v); break;
        case DIR_RELAY_Z:
            if (v[0] < 4) calc_Pass().Relay_Z[v[0]] = 1;
            break;
        case DIR_ZONE: dir_Zone(v); break;
        case DIR_MOVE: dir_Move(v, false); break;
        case DIR_MOVE_BY: dir_Move(v, true); break;
        case DIR_CAMS_50:
            // Sets the front cams of two fixed machine indexes, not numbers in order of meeting; a
            // later DIR_CAMS for the same system overwrites them.
            if (is_Right_Pass()) calc_Pass().S[1].SystCams_F = calc_Pass().S[2].SystCams_F = 50;
            break;
        case DIR_TAKEDOWN: dir_TakeDown(v); break;
        case DIR_MOTOR_TO_TRAP_2:
        case DIR_MOTOR_TO_TRAP: dir_Motor_To_Trap(v); break;
        case DIR_MOTOR_FROM_TRAP:
        // The kind goes along because the NOW form always counts as immediate, whereas the other
        // does so only for references below 101.
        case DIR_MOTOR_FROM_TRAP_NOW: calc_Knit_Dir_33_43(v, directive.Kind); break;
        case DIR_SYNC_DISTANCE: dir_Sync_Distance(v); break;
        case DIR_SYSTEM_OFFSET: dir_System_Offset(v); break;
        case DIR_STOP: calc_Pass().BreakPoint = Sample.Option; break;
        case DIR_RELEASE: dir_Release(v); break;
        case DIR_CAMS: dir_Cams(v); break;
        case DIR_COMB_MOVE: dir_Comb_Move(v); break;
        case DIR_ROW_INDEX:
            if (DEZ_Model_Version() > 800) Work.Row_Index++;
            break;
        case DIR_SYNC_STOPS: dir_Sync_Zone(v, false); break;
        case DIR_SYNC_ZONE: dir_Sync_Zone(v, true); break;
        case DIR_PANEL: NC_Set_Panel_State(i16(v[0])); break;
        case DIR_TENSION: dir_Tension(v); break;
        case DIR_TENSION_RAMP: dir_Tension_Ramp(v); break;
        case DIR_YARN_REFERENCE: dir_Yarn_Length(v, false); break;
        case DIR_YARN_LENGTH: dir_Yarn_Length(v, true); break;
        case DIR_LOADUP_RECALC: LoadUp.Recalc = 1; break;
        }
    }
}
