#pragma once
// One formula for both ends of the needle bed. A side is RIGHT (-1, low counts) or LEFT (+1), so side * position
// grows outward on both. T_CmdStruct::Dir is the side that a pass runs to. Positions and distances are carriage
// counts of 16 bits.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Machine.h"
#include "records/YarnDevices.h"
#include "records/YarnGuides.h"

constexpr i32 RIGHT = -1, LEFT = 1;

inline bool is_Past(i32 side, i32 pos, i32 limit) { return side * pos > side * limit; }
inline i32 nearer(i32 side, i32 a, i32 b) { return is_Past(side, a, b) ? b : a; } // to the middle of the bed
inline i32 farther(i32 side, i32 a, i32 b) { return is_Past(side, a, b) ? a : b; }

inline i32 side_Of(const T_YG& guide) { return guide.Right ? RIGHT : LEFT; } // where its trap is
inline i32 trap_Side(i32 trap) { return trap > 128 ? LEFT : RIGHT; }

struct T_End {
    i32 Side;
    i16 Bed;         // the outermost needle
    i16 Pick, Traps; // outward from there: yarn pick, first trap
    i32 First_Trap;  // the same in mm
    i16 at(i32 outward) const { return static_cast<i16>(Bed + Side * outward); }
    // A guide that stands farther out than this is parked at the traps.
    i16 trap_Limit() const { return at(Traps - static_cast<i16>(YarnTrap.Offset_Next_Cnt) / 2); }
};
inline T_End end_Of(i32 side) {
    if (side == RIGHT)
        return {side, static_cast<i16>(Cnt.Pos_First), YarnPick.Offset_R_Cnt,
                static_cast<i16>(YarnTrap.Offset_First_R_Cnt), YarnTrap.Offset_First_R};
    return {side, static_cast<i16>(Cnt.Pos_Last), YarnPick.Offset_L_Cnt,
            static_cast<i16>(YarnTrap.Offset_First_L_Cnt), YarnTrap.Offset_First_L};
}

// Middle of a trap, `more` counts further out.
inline i16 trap_Middle(i32 trap, i32 more = 0) {
    const T_End end = end_Of(trap_Side(trap));
    const i32 k = end.Side == LEFT ? trap - 129 : trap - 1;
    return end.at(cnt_of_mm(end.First_Trap + (2 * k + 1) * YarnTrap.Offset_Next / 2) + more);
}

// Makes the pass reach at least this position on one side.
inline void reach(T_CmdStruct& pass, i32 side, i32 pos) {
    i16& bound = side == RIGHT ? pass.CarPos_R : pass.CarPos_L;
    bound = static_cast<i16>(farther(side, bound, pos));
}
