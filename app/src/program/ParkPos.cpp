#include "program/ParkPos.h"
#include "Log.h"
#include "network/Network.h"
#include "program/Cut.h"
#include "program/Guides.h"
#include "program/PassCoding.h"
#include "program/Placement.h"
#include "program/Tracks.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include <algorithm>

// ---- The guides reserved for transitions

bool is_Used_In_Batch(i32 guide) {
    for (i32 panel = 1; panel <= Package.Nb; panel++)
        if (Sample.Data[panel].YG[guide].Used) return true;
    return false;
}

i32 usable_Adapt_YG(i32 i) {
    const auto is_Usable = [](i32 guide) { return is_YG_able_to_knit(guide) && YG[guide].Enabled; };
    const i32 named = std::min<i32>(Adapt.Param.Nb_Systems, 3);
    i32 found = 0;
    for (i32 k = 0; k < named; k++)
        if (is_Usable(Adapt.Param.YGs[k]) && found++ == i) return Adapt.Param.YGs[k];
    if (!named || found || i != 0) return 0;
    for (i32 guide = 1; guide <= YG_All.Nb_R; guide++) // on the right, where the guides of a transition begin
        if (is_Usable(guide) && is_Used_In_Batch(guide)) return guide;
    for (i32 guide = 1; guide <= YG_All.Nb; guide++)
        if (is_Usable(guide)) return guide;
    return 0;
}
i32 adapt_YG(i32 i) { return i < System.Nb ? usable_Adapt_YG(i) : 0; }

bool is_An_Adapt_YGs(i32 guide) {
    for (i32 i = 0; i < 3; i++)
        if (adapt_YG(i) && adapt_YG(i) == guide) return true;
    return false;
}
i32 nb_Adapt_YGs() { return (adapt_YG(0) != 0) + (adapt_YG(1) != 0) + (adapt_YG(2) != 0); }
bool is_Adapt_YG_Nb_Defined(i32 nb) {
    my_assert_Text(nb > 0 && nb <= 3, "(nb > 0) && (nb <= 3)");
    return adapt_YG(nb - 1) != 0;
}
bool can_be_Adapt_YG(i32 guide, i32 nb) {
    if (guide < 1 || guide > YG_All.Nb_R || YG[guide].Type == GUIDE_WEAVING || is_YG_type_cam(YG[guide].Type))
        return false;
    const i16* list = Adapt.Param.YGs;
    return std::none_of(list, list + nb, [&](i32 g) { return g == guide || are_YGs_onSameTrack(g, guide); });
}
bool are_Adapt_YGs_onSameTrack(i32 guide) {
    for (i32 i = 0; i < 3; i++)
        if (adapt_YG(i) && are_YGs_onSameTrack(guide, adapt_YG(i))) return true;
    return false;
}
static i32 nb_Further_Adapt_YGs() { return (adapt_YG(1) != 0) + (adapt_YG(2) != 0); }

// ---- Planning

struct T_KnitRange { // needles of the bed
    i32 Low = 1350, High = 0;
    void add(i32 low, i32 high) {
        Low = std::min(Low, low);
        High = std::max(High, high);
    }
};

// A panel that the operator has taken out of the cycle counts only if it fits the bed: it may have been taken out
// because it doesn't.
static bool is_Wanted(i32 panel) { return Package.Panel[panel].Cycle > 0 || fits_Bed(panel); }

// Where the programs knit.
static T_KnitRange find_Range() {
    T_KnitRange range;
    if (Package.Batch) {
        for (i32 i = 1; i <= Package.Nb; i++) {
            if (!is_Wanted(i)) continue;
            const T_SampleData& data = Sample.Data[i];
            i32 low = data.Article1_Left, high = data.Article1_Right;
            cut_Range(&low, &high);
            range.add(low + data.Bed_Offset, high + data.Bed_Offset);
        }
        return range;
    }
    const auto add = [&](const T_AdaptPanel& panel, i32 offset) {
        range.add(panel.Article_Bounds[0] + offset, panel.Article_Bounds[1] + offset);
    };
    add(Adapt.New_Panel, Sample.Data[Sample.Current].Bed_Offset);
    add(Adapt.Old_Panel, Adapt.Old_Panel.Bed_Offset);
    return range;
}

// The first free place of a grid that starts beyond the fabric and leads away from it: right guides to low
// needles, left ones to high needles. A partner on the same track must stay within its reach.
static void Best_Park_Pos(i32 guide, T_KnitRange fabric, i32 nb_busier_side) {
    const i32 step = std::max<i32>(YG_All.Selvedge_Next, 1);
    i32 spread = YG_All.Selvedge_First;
    T_Weaving_YG_List weaving;
    if (nb_YG_Weaving_to_Manage(&weaving, 2, 3) > 0) {
        spread = 0;
        for (i32 i = 1; i <= weaving.Nb; i++) spread = std::max(spread, weaving.Offset_R[weaving.YG[i]]);
        spread += step;
    }
    spread += (nb_Further_Adapt_YGs() + 1 + nb_busier_side) * step;

    const bool is_right = YG[guide].Right;
    const i32 away = is_right ? -1 : 1;
    i32 pos = is_right ? fabric.Low - spread : fabric.High + spread, limit = pos;
    const i32 partner = YG[guide].SameTrack;
    if (partner >= 1 && partner <= YG_All.Nb) {
        const i32 distance = calc_dist_same_track(guide) / std::max<i32>(Cnt.Per_Needle, 1);
        const i32 beside_All = pos + away * distance; // when the partner may knit over the whole width
        if (is_An_Adapt_YGs(partner)) limit = beside_All;
        const auto keep_Clear =
            [&](const T_SampleData& data) { // beside the partner's last needle, if the program gives one
                const T_SampleYG& yg = data.YG[partner];
                const i32 beside = yg.Last_Row
                                       ? without_Cut(i16(yg.Last_Needle)) + data.Bed_Offset + away * distance
                                       : beside_All;
                if ((beside - limit) * away > 0) limit = beside;
            };
        if (!Package.Batch && Adapt.New_Panel.YG_Used[partner]) keep_Clear(Sample.Data[Sample.Current]);
        for (i32 i = 1; Package.Batch && i <= Package.Nb; i++)
            if (Sample.Data[i].YG[partner].Used) keep_Clear(Sample.Data[i]);
    }
    auto is_Taken = [&] {
        return std::find(Adapt.Park_Pos + 1, std::end(Adapt.Park_Pos), pos) != std::end(Adapt.Park_Pos);
    };
    while ((limit - pos) * away > 0 || is_Taken()) pos += away * step;
    Adapt.Park_Pos[guide] = pos;
}

static i32 Prepare_Park_Pos_2(u8* to_park, const u8* in_trap) {
    // Of a batch always the last panel, so that each run has the same plan.
    const T_AdaptPanel& panel = Package.Batch ? Adapt.Slot_Panel[Package.Nb] : Adapt.New_Panel;
    const T_KnitRange fabric = find_Range();
    std::fill(std::begin(Adapt.Park_Pos), std::end(Adapt.Park_Pos), -1);

    i32 right = 1 + nb_Further_Adapt_YGs(), left = 0;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!panel.YG_Used[i]) continue;
        // The guide knits in this panel. In a batch it may still have to wait, in a panel that doesn't use it.
        if (!panel.YG_List2[i] && (!Package.Batch || Package.Nb < 2)) to_park[i] = 0;
        if (in_trap[i] || YG[i].Type == GUIDE_WEAVING || is_YG_type_cam(YG[i].Type)) continue;
        if (!YG[i].Right)
            left++;
        else if (!is_An_Adapt_YGs(i))
            right++;
    }
    auto park = [&](i32 guide) {
        Best_Park_Pos(guide, fabric, std::max(left, right));
        to_park[guide] = 0;
    };
    // Guides with lower numbers park nearer to the fabric.
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (!to_park[i]) continue;
        if (YG[i].Type == GUIDE_WEAVING)
            park(i);
        else if (is_YG_type_cam(YG[i].Type))
            to_park[i] = 0;
    }
    for (i32 i = 0; i < 3; i++)
        if (adapt_YG(i) && !panel.YG_List2[adapt_YG(i)]) park(adapt_YG(i));
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (to_park[i]) park(i);
    return 0;
}

i32 Prepare_GFs_Pos() {
    u8 to_park[YG_MAX] = {}, in_trap[YG_MAX];
    Gf_Copy(Adapt.Free_YGs, in_trap);
    if (NC_Adaptation()) {
        Gf_Copy(Adapt.Free_YGs, to_park);
        Gf_Not(to_park);
    }
    // The plan is for whole cycles: the last panel that uses a guide decides whether it is in its trap. Where the
    // guides are now is another matter: the run may have begun with a later panel.
    if (Package.Batch) {
        std::fill(std::begin(in_trap), std::end(in_trap), u8(1));
        // With the comb there are no transitions: no guide waits beside the panels.
        for (i32 guide = 0; guide <= YG_All.Nb && !Adapt.Comb_Panel; guide++)
            for (i32 i = 1; i <= Package.Nb; i++) {
                const T_SampleYG& yg = Sample.Data[i].YG[guide];
                if (!yg.Used) continue;
                in_trap[guide] = yg.Second;
                if (!yg.Second) to_park[guide] = 1; // after this one it may have to wait
            }
    }

    const i32 step = YG_All.Selvedge_Next;
    i32 low = 0;
    for (i32 i = 0; Package.Batch && i < 3; i++)
        if (adapt_YG(i) && !in_trap[adapt_YG(i)]) low += step;
    i32 high = low;
    for (i32 guide = 1; guide <= YG_All.Nb; guide++)
        if (to_park[guide]) (Adapt.Right_YGs[guide] ? low : high) += step;
    if (high > 0) high += 4 * Mc.Gauge;
    Adapt.Park_Width_Right = low;
    Adapt.Park_Width_Left = high;

    const i16 current = Sample.Current;
    i32 status = 0;
    for (i16 i = 1; i <= Package.Nb && !status; i++) {
        Sample.Current = i;
        if (is_Wanted(i)) status = calc_Sample_Offset();
    }
    Sample.Current = current;
    return status ? -1 : Prepare_Park_Pos_2(to_park, in_trap);
}

i32 Row_Min(i32 row) {
    i32 next = 0;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const i32 first = Sample.Data[Adapt.New_Slot].YG[i].First_Row;
        if (Adapt.New_Panel.YG_Used[i] && first > row && (!next || first < next)) next = first;
    }
    return next;
}

void AdjustAig(i32* bound, i32 offset) { *bound += offset; }

void cut_Old_Zones(i32 (&bounds)[2]) {
    bounds[0] = std::max(Adapt.Old_Panel.Article_Bounds[0], 1);
    for (i32 i = 1; i <= Adapt.Old_Panel.Nb_Zones; i++) { // each zone takes needles away at one end
        const T_AdaptZone& zone = Adapt.Old_Panel.Zone[i];
        if (zone.Hole) continue;
        if (i == 1 && zone.From == 1)
            bounds[0] = zone.To + 1;
        else
            bounds[1] = zone.From - 1;
    }
}

void Correction_Limites_Current(i32 offset) {
    cut_Old_Zones(Adapt.Limits_Current);
    for (i32& bound : Adapt.Limits_Current) AdjustAig(&bound, offset);
}
