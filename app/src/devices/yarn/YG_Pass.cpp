// Moves of the motorised yarn guides in a pass. A move that doesn't follow a system has a moment (T_Mvt_Async::Syst):
//
//   carriage   stands -----------------> runs --------------------------> stands
//   moves      -14 .. -9 before it       behind a system, with changes    9 .. 14 at the reversal
//                                        of distance; 0 .. at system s
//
// A guide may have several moves; the last one on the way of the carriage decides where the guide stands in the end.
// The formulas are written for a pass to the left; Dir adapts them to the other direction.
#include "Log.h"
#include "comm/CmdNow.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/yarn/YarnGuides.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdlib>

constexpr i32 NO_MARK = INT32_MIN;
constexpr i32 AT_START = 0, AT_REVERSAL = 900; // priorities; while the carriage runs 50 to 350

struct T_Last {         // of the moves of a guide calculated so far
    i32 Priority = -1;  // of the move that decides its end position
    i32 Mark = NO_MARK; // carriage position of its last move while the carriage runs
};

// Systems in the order in which they meet the needles, from 0.
static i32 place_Of(i32 system, i32 dir) { return dir > 0 ? system : System.Nb - 1 - system; }

static bool is_Usable(const T_YG& yg) {
    return YG_All.Enable && yg.Enabled && component_exists(yg.Mot.ID_St);
}
static void move(i16& pos, const T_Mvt_Async& to) {
    pos = static_cast<i16>(to.Relative ? pos + to.Target : to.Target);
}
static T_CmdEntry* cmd_Guide(const T_YG& yg, const T_Mvt_Async& to, u8 function = ANSWER_WANTED,
                             u16 pos = POS_NOW) {
    return cmd_Move(CmdManage.CALC_CurrentIndex, yg.Mot.ID_St, to.Target, to.Vel, YG_MOT_RAMP, to.Relative,
                    function, pos);
}

// ---- While a weaving guide rests, its cam guide swings every Release_Rows rows, so that the yarn stays free

static void append_Swing(T_YG* pYG_Linked, i32 moment, i32 distance) {
    if (!my_assert_Abort(pYG_Linked->Mot.Mvt_Async_Nb < static_cast<u32>(2 * System.Nb + 11),
                         "pYG_Linked->Mot.Mvt_Async_Nb < (2 * (System.Nb - 1 + 6) + 1)"))
        return;
    pYG_Linked->Mot.Mvt_Async[pYG_Linked->Mot.Mvt_Async_Nb++] = {moment,
                                                                 0,
                                                                 0,
                                                                 static_cast<i16>(distance / Cnt.Per_Needle),
                                                                 static_cast<i16>(distance),
                                                                 1,
                                                                 YG_All.Mot.Vel_Init};
}

static void swing_CamGuides(const T_CmdStruct& pass) {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG &yg = YG[i], &cam = YG[yg.Linked];
        if (yg.Mot.Release && is_Taken_Along(pass, i)) yg.Mot.Release = cam.Mot.Release = 0;
        if (!yg.Mot.Release || yg.Mot.Release_Row > Work.Row_Count || yg.Type != GUIDE_WEAVING ||
            !cam.Mot.Weaving)
            continue;
        const i32 way = std::abs(weaving_Counts(cam, WEAVING_REST) - weaving_Counts(cam, WEAVING_KNITS)) *
                        (yg.State == YG_STOP_R ? 1 : -1);
        const i32 moment = yg.State == (pass.Dir < 0 ? YG_STOP_R : YG_STOP_L) ? -14 : 13;
        append_Swing(&cam, moment, way);
        append_Swing(&cam, moment + 1, -way);
        yg.Mot.Release_Row = cam.Mot.Release_Row = static_cast<u16>(Work.Row_Count + yg.Mot.Release_Rows);
    }
}

// ---- Behind a system

static void change_Offsets(const T_CmdStruct& pass, T_CmdEntry** tail) {
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const T_YGSync& sync = pass.YGSync[i];
        for (i32 n = 0; n < sync.Dyn_Nb; n++) {
            const auto& change = sync.Dyn[n];
            i32 sum = 0; // of the changes up to there
            for (i32 k = 0; k < sync.Dyn_Nb; k++) {
                const auto& other = sync.Dyn[k];
                if (other.Syst != change.Syst || is_Past(pass.Dir, other.Pos_Start, change.Pos_Start))
                    continue;
                sum = other.Absolute ? other.Offset : sum + other.Offset;
            }
            const auto& mot = YG[i].Mot;
            const i32 own = (pass.Dir > 0 ? mot.Plating_RL : mot.Plating_LR)[change.Syst].Counts;
            const i32 ahead = pos_synch_YG_Mot(YG[i], change.Syst, pass.Dir), base = ahead - pass.Dir * own;
            if (is_Usable(YG[i]))
                append_Cmd(tail, cmd_Change_OffsetMot(CmdManage.CALC_CurrentIndex, boards_of(mot.ID_St), 0,
                                                      mot.ID_St, static_cast<i16>(change.Pos_Start + base),
                                                      static_cast<i16>(change.Pos_End + base),
                                                      static_cast<i16>(pass.Dir * sum - ahead)));
        }
    }
}

namespace {     // program/Placement.cpp has a T_Zone, too
struct T_Zone { // of a guide behind a system, along the way
    i32 In, Out, Sync_In, Sync_Out;
    i32 Ahead;   // of the carriage while it follows
    i32 Changes; // of that distance, in all
};
}
static T_Zone zone_Of(const T_CmdStruct& pass, i32 guide, i32 s) {
    const T_YG& yg = YG[guide];
    const T_YGSync& sync = pass.YGSync[guide];
    const auto& own = sync.Zone[s];
    T_Zone zone = own.Valid ? T_Zone{own.Pos_First, own.Pos_Last, own.Pos_Sync_First, own.Pos_Sync_Last, 0, 0}
                            : T_Zone{yg.Pos_First, yg.Pos_Last, yg.Pos_Sync_First, yg.Pos_Sync_Last, 0, 0};
    if (pass.Dir < 0) zone = {zone.Out, zone.In, zone.Sync_Out, zone.Sync_In, 0, 0};
    zone.Ahead = pos_synch_YG_Mot(yg, s, pass.Dir);
    for (i32 n = 0; n < sync.Dyn_Nb; n++)
        if (sync.Dyn[n].Syst == s) zone.Changes += sync.Dyn[n].Offset;
    return zone;
}

// Carriage position where the guide stops following: behind the last needle, as soon as the system has passed it.
static i32 release_Pos(const T_Zone& zone, i32 s, i32 dir) {
    const i32 centre = System.Centre[s], needle = Cnt.Per_Needle;
    const i32 selvedge = Sample.Data[Sample.Current].ModParam.Selvedge;
    const i32 farthest = centre + dir * Cnt.Half_Needle * YG_All.Offset_Std;
    const i32 distance = zone.Ahead - dir * zone.Changes;
    const i32 leave = nearer(dir, zone.Out - dir * needle, zone.Sync_Out + dir * (selvedge - 1) * needle);
    if (!is_Past(dir, distance, centre)) return leave + distance;
    if (is_Past(dir, distance, farthest)) return leave + farthest;
    return nearer(dir, leave + farthest, zone.Out + distance - dir * needle);
}

static void follow_Systems(T_CmdStruct& pass, T_Last* last, T_CmdEntry** tail) {
    const i32 dir = pass.Dir, tolerance = YG_All.Mot.MaxErrSync;
    for (i32 s = 0; s < System.Nb; s++) {
        for (i32 k = 0; k < pass.S[s].YG_Nb; k++) {
            T_CmdYG_Knit& knit = pass.S[s].YG_List[k];
            T_YG& yg = YG[knit.YG];
            const T_Zone zone = zone_Of(pass, knit.YG, s);
            if (is_Usable(yg)) {
                const bool cam = is_YG_type_cam(yg.Type) && yg.Linked; // stops following when its guide does
                const i32 release = release_Pos(cam ? zone_Of(pass, yg.Linked, s) : zone, s, dir);
                append_Cmd(tail,
                           cmd_Move_Mot_Sync_2(CmdManage.CALC_CurrentIndex, boards_of(yg.Mot.ID_St), 0,
                                               yg.Mot.ID_St, static_cast<u16>(zone.In + zone.Ahead),
                                               static_cast<i16>(zone.Sync_In + zone.Ahead + dir * tolerance),
                                               static_cast<i16>(release), static_cast<i16>(zone.Out),
                                               static_cast<i16>(-zone.Ahead), YG_MOT_RAMP, knit.YG));
            }
            yg.State = dir < 0 ? YG_STOP_R : YG_STOP_L;
            const i32 priority = 100 * place_Of(s, dir) + 50;
            if (last[knit.YG].Priority < priority) {
                last[knit.YG] = {priority, (zone.In + zone.Out) / 2 + System.Centre[s]};
                yg.Pos_EndOfPass = yg.Pos_EndOfKnit = static_cast<i16>(zone.Out);
            }
            reach(pass, LEFT, zone.Ahead + yg.Pos_Last);
            reach(pass, RIGHT, zone.Ahead + yg.Pos_First);
            knit.Pos_First = yg.Pos_First;
            knit.Pos_Last = yg.Pos_Last;
        }
    }
}

// ---- Moves that don't follow a system

static void move_At_System(T_CmdStruct& pass, T_YG& yg, T_Mvt_Async& to, T_Last& last, T_CmdEntry** tail) {
    const T_Mvt_Async* pMvt_Async = &to;
    my_assert(pMvt_Async->Syst < System.Nb);
    const i32 pos = to.Pos_Trig + System.Centre[to.Syst];
    if (last.Mark == NO_MARK || !is_Past(pass.Dir, last.Mark, pos)) {
        last.Mark = pos;
        move(yg.Pos_EndOfKnit, to);
        if (last.Priority < AT_REVERSAL) {
            last.Priority = 100 * place_Of(to.Syst, pass.Dir) + 100;
            yg.Pos_EndOfPass = yg.Pos_EndOfKnit;
        }
    }
    to.Pos_Trig = static_cast<i16>(pos + YG_All.Offset_Std * pass.Dir * Cnt.Half_Needle);
    reach(pass, LEFT, to.Pos_Trig);
    reach(pass, RIGHT, to.Pos_Trig);
    if (is_Usable(yg)) append_Cmd(tail, cmd_Guide(yg, to, 0, static_cast<u16>(to.Pos_Trig)));
}

// A guide that also knits in the pass ends where its system leaves it.
static void move_At_Start(T_YG& yg, const T_Mvt_Async& to, T_Last& last) {
    move(yg.Pos_StartOfPass, to);
    if (last.Priority > AT_START) return;
    last.Priority = AT_START;
    yg.Pos_EndOfPass = yg.Pos_EndOfKnit = yg.Pos_StartOfPass;
}

static void move_Single(T_YG& yg, const T_Mvt_Async& to, T_Last& last) {
    if (to.Syst == 9) {
        last.Priority = AT_REVERSAL;
        move(yg.Pos_EndOfPass, to);
        if (is_Usable(yg)) decel(cmd_Guide(yg, to));
    } else if (to.Syst == -9) {
        move_At_Start(yg, to, last);
        if (is_Usable(yg)) wait_For(accel(cmd_Guide(yg, to)));
    }
}

// A cam guide and the guide that it carries move in up to six steps. Within a step both go together; the next one waits
// until the last of them has arrived.
constexpr i32 PAIR_STEPS = 6;
struct T_Pair {
    i32 Guide[2];                           // the cam guide, the other one
    const T_Mvt_Async* Step[2][PAIR_STEPS]; // null: that guide stands still
};

// Finds the moves of both guides; code: moment of the first step. Returns the first move of a guide in service.
static const T_Mvt_Async* find_Steps(T_Pair& pair, i32 code) {
    const T_Mvt_Async* first = nullptr;
    for (i32 i = 0; i < 2; i++) {
        const T_YG& yg = YG[pair.Guide[i]];
        auto& step = pair.Step[i];
        for (u32 n = 0; n < yg.Mot.Mvt_Async_Nb; n++) {
            const i32 c = yg.Mot.Mvt_Async[n].Syst - code;
            if (c >= 0 && c < PAIR_STEPS) step[c] = &yg.Mot.Mvt_Async[n];
        }
        for (i32 c = 0; c < PAIR_STEPS && yg.Enabled; c++)
            if (step[c] && (!first || step[c]->Syst < first->Syst)) first = step[c];
    }
    return first;
}

// start: before the carriage sets off, which waits for them; else at the reversal.
static void command_Pair(const T_Pair& pair, bool start) {
    T_CmdEntry* before = nullptr;
    for (i32 c = 0; c < PAIR_STEPS; c++) {
        T_CmdEntry* command = nullptr;
        for (i32 i = 0; i < 2; i++) {
            if (!pair.Step[i][c] || !YG[pair.Guide[i]].Enabled) continue;
            command = cmd_Guide(YG[pair.Guide[i]], *pair.Step[i][c]);
            before ? after(before, command) : start ? accel(command) : decel(command);
            if (start) wait_For(command);
        }
        if (command) before = command;
    }
    if (!start && before) calc_Pass().pCmdDecel_Curr = before; // what follows waits for the pair
}

// The whole sequence is built at its first move.
static void move_Pair(const T_YG* pYG, const T_Mvt_Async& to, T_Last* last) {
    my_assert(pYG->Linked != 0);
    const bool start = to.Syst < 0, is_cam = is_YG_type_cam(pYG->Type);
    const i32 guide = static_cast<i32>(pYG - YG);
    T_Pair pair = {{is_cam ? guide : pYG->Linked, is_cam ? pYG->Linked : guide}, {}};
    if (find_Steps(pair, start ? -14 : 9) != &to) return;

    for (i32 i = 0; i < 2; i++) {
        const i32 moved = pair.Guide[i];
        for (const T_Mvt_Async* one : pair.Step[i]) {
            if (!one) continue;
            if (start) {
                move_At_Start(YG[moved], *one, last[moved]);
            } else {
                last[moved].Priority = AT_REVERSAL;
                move(YG[moved].Pos_EndOfPass, *one);
            }
        }
    }
    if (YG_All.Enable && component_exists(YG[pair.Guide[0]].Mot.ID_St) &&
        component_exists(YG[pair.Guide[1]].Mot.ID_St))
        command_Pair(pair, start);
}

// Guides move no further out than the traps and the carriage's travel.
struct T_Rail {
    i32 Right = std::min(trap_Middle(YarnTrap.Nb_R), get_CarPos_Min()) - cnt_per_Inch();
    i32 Left = std::max(trap_Middle(128 + YarnTrap.Nb_L), get_CarPos_Max()) + cnt_per_Inch();
    bool has(i32 place) const { return place >= Right && place <= Left; }
};

bool is_Trap_Missing(const T_YG& guide) { return is_Usable(guide) && !T_Rail().has(guide.Mot.Pos); }

// Aborts the pass when a guide would leave the rail, or move beyond the other guide of its track: a damaged program may
// name any needle.
static void check_Rail() {
    const T_Rail rail;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const T_YG &yg = YG[i], &other = YG[yg.SameTrack];
        if (!is_Usable(yg)) continue;
        const bool shares = yg.Right && yg.SameTrack && is_Usable(other);
        const auto fits = [&](auto place) {
            return rail.has(yg.*place) && !(shares && yg.*place >= other.*place);
        };
        if (fits(&T_YG::Pos_StartOfPass) && fits(&T_YG::Pos_EndOfKnit) && fits(&T_YG::Pos_EndOfPass))
            continue;
        my_assert_Abort(false, "Target of a yarn guide");
        // The guides' records are wrong now: the next start must initialise the motors.
        YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0;
    }
}

i32 cmd_Move_YG_Mot(T_CmdEntry** tail) {
    T_CmdStruct& pass = calc_Pass();
    T_Last last[YG_MAX];
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Pos_StartOfPass = YG[i].Pos_EndOfKnit = YG[i].Pos_EndOfPass;
    swing_CamGuides(pass);
    change_Offsets(pass, tail);
    follow_Systems(pass, last, tail);
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        for (u32 n = 0; n < yg.Mot.Mvt_Async_Nb; n++) {
            T_Mvt_Async& to = yg.Mot.Mvt_Async[n];
            if (to.Syst >= 0 && to.Syst < 9)
                move_At_System(pass, yg, to, last[i], tail);
            else if (to.Syst < -14 || to.Syst > 14)
                continue;
            else if (is_YG_type_cam(yg.Type) || is_YG_type_with_cam(yg.Type))
                move_Pair(&yg, to, last);
            else
                move_Single(yg, to, last[i]);
        }
    }
    check_Rail();
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].Mot.Mvt_Async_Nb_Last = YG[i].Mot.Mvt_Async_Nb;
        YG[i].Mot.Mvt_Async_Nb = 0;
        pass.YG_Pos_StartOfPass[i] = YG[i].Pos_StartOfPass;
        pass.YG_Pos_EndOfPass[i] = YG[i].Pos_EndOfPass;
        pass.YG_Pos_EndOfKnit[i] = YG[i].Pos_EndOfKnit;
    }
    return 0;
}
