// For the loaded program: where the yarn guides wait for their way to the traps, and whether the machine has the guides
// that the program needs.
#include "program/Guides.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include <algorithm>
#include <numeric>

// ---- Waiting needles. Rows are compared unsigned; a guide that the program does not use has none.

// A guide whose last row the program doesn't tell may knit until the end.
static u16 last_Row(const T_SampleYG& yg) { return yg.Last_Row ? yg.Last_Row : UINT16_MAX; }
// Whether no other guide on the same track is in use at the same time.
static bool YG_Alone(const T_SampleYG* program, i32 guide) {
    const i32 partner = YG[guide].SameTrack;
    return partner < 1 || !program[partner].First_Row ||
           program[guide].First_Row >= last_Row(program[partner]);
}
static bool is_After_Comb(const T_SampleData& data, i32 guide) {
    return data.YG[guide].First_Row && data.Comb_Pass <= last_Row(data.YG[guide]);
}
// Whether guide a must wait nearer to the fabric than b.
static bool YG_Closer(const T_SampleData& data, i32 a, i32 b) {
    if (!is_After_Comb(data, a)) return false;
    if (!is_After_Comb(data, b)) return true;
    const bool alone_a = YG_Alone(data.YG, a), alone_b = YG_Alone(data.YG, b);
    return alone_a != alone_b ? alone_a : last_Row(data.YG[a]) > last_Row(data.YG[b]);
}

// Places the guides of one side beside the start zone, one step of the grid apart, where partners on the same track
// that still knit don't reach them.
static void place_Side(T_SampleData& data, i32 side, i32 first, i32 last) {
    i32 order[YG_MAX];
    std::iota(order, order + YG_MAX, 0);
    for (i32 i = last; i >= first; i--)
        for (i32 j = first + 1; j <= i; j++)
            if (!YG_Closer(data, order[j - 1], order[j])) std::swap(order[j - 1], order[j]);

    const i32 start = side == RIGHT ? data.Dir19_Left : data.Dir19_Right;
    const i32 distance = static_cast<i16>(YG_All.Dist_SameTrack * Mc.Gauge * 5 / 127);
    i32 outward = 0;
    for (i32 i = first; i <= last; i++) {
        const i32 guide = order[i];
        if (!is_After_Comb(data, guide)) continue;
        outward += YG_All.Selvedge_Next;
        if (YG_Alone(data.YG, guide)) continue;
        const T_SampleYG& partner = data.YG[YG[guide].SameTrack];
        const i32 busy = partner.Last_Row ? static_cast<i16>(partner.Last_Needle) : start;
        outward = std::max(outward, distance + side * (busy - start));
    }
    for (i32 i = last; i >= first; i--) {
        if (!is_After_Comb(data, order[i])) continue;
        data.YG[order[i]].Needle_Wait = static_cast<i16>(start + side * outward);
        outward -= YG_All.Selvedge_Next;
    }
}

void calc_YG_WaitToTrap_Pos() {
    T_SampleData& data = Sample.Data[Sample.Current];
    for (i32 i = 0; i <= YG_All.Nb; i++) data.YG[i].Needle_Wait = 0;
    if (Comb.KeepOnNeedleBed) {
        place_Side(data, RIGHT, 1, YG_All.Nb_R);
        place_Side(data, LEFT, YG_All.Nb_R + 1, YG_All.Nb);
        return;
    }
    for (i32 i = 1; i <= YG_All.Nb; i++)
        data.YG[i].Needle_Wait = static_cast<i16>(i <= YG_All.Nb_R ? data.Dir19_Left : data.Dir19_Right);
}

// ---- Do the program's guides fit? The program may be made for another number of them: read_Info2Start has refused it if
// the machine lacks one that it uses.

static void compare_Counts(const T_SampleData& data) {
    const auto pair = [](i32 machine, i32 program) {
        return T_Header_Pair{static_cast<u32>(machine), static_cast<u32>(program)};
    };
    DEZ_Header_Verify.NbYG_R = pair(YG_All.Nb_Motor_R, data.NbYG_Right);
    DEZ_Header_Verify.NbYG_L = pair(YG_All.Nb_Motor_L, data.NbYG - data.NbYG_Right);
}

static bool fit_Types(const T_SampleData& data) {
    bool fit = true;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!data.YG[i].Used || data.YG[i].Req_Type == static_cast<u32>(YG[i].Type)) continue;
        DEZ_Header_Verify.YG_Type[i] = {static_cast<u32>(YG[i].Type), data.YG[i].Req_Type};
        fit = false;
    }
    return fit;
}

i32 YG_Type_Check() {
    for (i32 i = 1; i <= YG_All.Nb; i++) DEZ_Header_Verify.YG_Type[i] = {};
    if (!YG_All.With_Motor) return 1;
    if (!Package.Batch) {
        compare_Counts(Sample.Data[Sample.Current]);
        return fit_Types(Sample.Data[Sample.Current]);
    }
    bool fit = true;
    for (i32 panel = 1; panel <= Package.Nb; panel++) {
        compare_Counts(Sample.Data[panel]);
        if (!fit_Types(Sample.Data[panel])) fit = false;
    }
    return fit;
}
