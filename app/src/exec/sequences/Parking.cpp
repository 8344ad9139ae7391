// Writes passes that take the guides at or over the needle bed to the traps of their sides.
#include "devices/yarn/YarnTraps.h"
#include "exec/sequences/Courses.h"
#include "exec/sequences/Sequences.h"
#include "program/Guides.h"
#include "records/Sides.h"
#include "records/Work.h"
#include <algorithm>

// ---- Solenoid guides: two go in a pair of passes.

enum T_Standing { AWAY, AT_THE_TRAPS, OVER_THE_BED, AT_THE_EDGE };

static T_Standing standing(const T_YG& guide) {
    const i32 side = side_Of(guide), pos = guide.Pos_EndOfWork;
    const T_End end = end_Of(side);
    const i32 pick = end.at(end.Pick), edge = side == RIGHT ? static_cast<i16>(Cnt.Offset) : end.Bed;
    if (pos == 0 || pos == pick || guide.State == YG_IN_TRAP) return AWAY;
    if (is_Past(side, pos, pick)) return is_Past(side, end.at(end.Traps), pos) ? AT_THE_TRAPS : AWAY;
    const bool outside = guide.State == (side == RIGHT ? YG_STOP_R : YG_STOP_L);
    return outside || is_Past(side, edge, pos) ? OVER_THE_BED : AT_THE_EDGE;
}

// Sets the guides' records back to the end of the last work: later calculations may have changed them.
static void restore_EndOfWork() {
    const i32 middle = needle_Pos(Mc.NbNeedles / 2);
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        T_YG& guide = YG[g];
        i32 pos = guide.Pos_EndOfWork_Copy;
        u8 state = guide.State_Copy;
        guide.Pos_First = guide.Pos_First_Copy;
        guide.Pos_Last = guide.Pos_Last_Copy;
        if (pos > 0 && state == YG_SIDE_R) {
            state = YG_STOP_R;
            pos = std::min<i32>(middle, guide.Pos_Last);
        } else if (pos > 0 && state == YG_SIDE_L) {
            state = YG_STOP_L;
            pos = std::max<i32>(middle, guide.Pos_First);
        } else if (pos > 0 && state == YG_BROKEN_OFF) {
            state = guide.Right ? YG_STOP_L : YG_STOP_R;
        }
        guide.State = static_cast<T_YGState>(state);
        guide.Pos_EndOfWork = guide.Pos_EndOfPass = static_cast<i16>(pos);
        Adapt.Busy_YGs[g] = pos > 0 && state != YG_IN_TRAP;
        Adapt.Free_YGs[g] = 0;
    }
    // A right guide can't stand beyond the left guide of its track.
    for (i32 g = 1; g <= YG_All.Nb_R; g++) {
        T_YG& guide = YG[g];
        const T_YG& partner = YG[guide.SameTrack];
        if (guide.SameTrack && partner.Pos_EndOfWork > 0 && partner.State == YG_STOP_R &&
            partner.Pos_First <= guide.Pos_Last)
            guide.Pos_Last = guide.Pos_EndOfPass = partner.Pos_First;
        guide.Pos_EndOfWork = guide.Pos_EndOfPass;
        guide.Pos_EndOfWork_Copy = guide.Pos_EndOfPass;
        guide.Pos_First_Copy = guide.Pos_First;
        guide.Pos_Last_Copy = guide.Pos_Last;
        guide.State_Copy = guide.State;
    }
}

static u8 park_Solenoid(const T_Articles& work, bool first, u8* unmanaged) {
    restore_EndOfWork();
    PassType there, back;
    const auto clear = [&] {
        NullPass(&there, 0);
        NullPass(&back, 1);
    };
    clear();
    if (first) open_Program(&there, work);
    u8 coded = 0;
    for (const i32 side : {LEFT, RIGHT})
        for (const T_Standing where : {AT_THE_TRAPS, OVER_THE_BED}) {
            PassType& pass = side == LEFT ? there : back;
            i32 n = 0;
            for (i32 g = 1; g <= YG_All.Nb; g++) {
                if (side_Of(YG[g]) == side && standing(YG[g]) == where) {
                    SetDir(&pass, DIR_TO_TRAP, g, TO_CUT, 0, 0);
                    pass.S[side == LEFT ? n + 1 : System.Nb - n].YG[g] = 1;
                    n++;
                }
                if (n < 2 && !(n && g == YG_All.Nb)) continue;
                SetDir(&pass, DIR_LOADUP_RECALC, 0, 0, 0, 0);
                CodePassNoClear(&there, 1);
                CodePassNoClear(&back, 1);
                clear();
                n = 0;
                coded = 1;
            }
        }
    for (i32 g = 1; g <= YG_All.Nb; g++) unmanaged[g] = standing(YG[g]) == AT_THE_EDGE;
    return coded;
}

// ---- Motorised guides: all of a group go in one pass.

static bool wants_Parking(i32 guide, i32 kind) {
    const T_SampleYG& in_program = Sample.Data[Sample.Current].YG[guide];
    switch (kind) {
    case RUN_AUTOSTART_5:
    case RUN_AUTOSTART_7:
    case RUN_ARTICLES: return true;
    case RUN_GENERATED: return !in_program.Used || in_program.Second;
    case RUN_YARNING: return !in_program.Used;
    default: return false;
    }
}

static u8 park_Motorised(const T_Articles& work, bool first, i32 kind, i16* positions) {
    std::fill_n(Adapt.Free_YGs + 1, YG_All.Nb, u8(0));
    PassType pass;
    NullPass(&pass, 0);
    if (first) {
        const i32 right = Press_Off_Read_Bound_R(), left = Press_Off_Read_Bound_L();
        const i32 article = Press_Off_Read_Offset_MA();
        SetDir(&pass, DIR_ROW, 1, 1, work.First, work.Last);
        SetDir(&pass, DIR_ARTICLE, 1, right, left, 0);
        if (article) SetDir(&pass, DIR_ARTICLE, 2, right + article, Press_Off_Read_Last(), 0);
        SetDir(&pass, DIR_GUIDES_WAIT, work.First, work.Last, 3, 0);
    }
    const auto code = [&] {
        CodePassNoClear(&pass, 1);
        NullPass(&pass, !pass.Direction);
    };
    const bool unit = is_YT_Mot_L() || is_YT_Mot_R();
    u8 coded = 0;
    for (const i32 side : {LEFT, RIGHT})
        for (const bool at_traps : {true, false}) {
            const T_End end = end_Of(side);
            bool any = false;
            for (i32 g = 1; g <= YG_All.Nb; g++) {
                const T_YG& guide = YG[g];
                const i32 pos = positions[g], pick = end.at(end.Pick);
                if (side_Of(guide) != side || is_YG_type_cam(guide.Type) || pos == INT16_MIN) continue;
                if (at_traps ? is_Past(side, pick, pos) || is_Past(side, pos, end.at(end.Traps))
                             : !is_Past(side, pick, pos) || !wants_Parking(g, kind))
                    continue;
                if (pass.Direction != (side == RIGHT)) code();
                if (!unit) SetDir_Open_Trap(&pass, g);
                SetDir(&pass, DIR_MOTOR_TO_TRAP, GO_AT_REVERSAL + g, TO_CUT, 0, GUIDE_SPEED_1);
                Adapt.Busy_YGs[g] = 1;
                positions[g] = guide.Mot.Pos;
                if (guide.Linked > 0) positions[guide.Linked] = YG[guide.Linked].Mot.Pos;
                any = true;
            }
            if (!any) continue;
            SetDir(&pass, DIR_LOADUP_RECALC, 0, 0, 0, 0);
            code();
            coded = 1;
        }
    if (pass.Direction == 1) code(); // the next pass begins at the right
    return coded;
}

u8 AutoStart_RangeGF(i32 kind, u8* unmanaged, i16* positions) {
    T_Articles work; // needles of the program that follows
    calc_Bounds_PressOn(&work.First, &work.Last, 0);
    const bool first = is_First_Course();
    std::fill_n(unmanaged, YG_MAX, u8(0));
    return YG_All.With_Motor ? park_Motorised(work, first, kind, positions)
                             : park_Solenoid(work, first, unmanaged);
}
