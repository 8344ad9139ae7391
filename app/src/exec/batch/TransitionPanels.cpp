// Compares the panel on the needles with the next one: width, position, guides.
#include "exec/batch/Transition.h"
#include <algorithm>

// Limits_All becomes the union of both panels: 10 to 100 and 20 to 120 give 10 to 120.
// Augmentation and Diminutions narrow it for some courses and call this again to get the union
// back.
void AdaptAig() {
    set_Limits(Adapt.Limits_All, {std::min(Adapt.Limits_Current[0], Adapt.Limits_New[0]),
                                  std::max(Adapt.Limits_Current[1], Adapt.Limits_New[1])});
}

u8 Old_Panel_With_Comb() { return Adapt.Old_Panel.Comb_Kind; }
u8 New_Panel_With_Comb() { return Adapt.New_Panel.Comb_Kind; }
// Zones count from 1, so entry 0 is skipped. A zone with From beyond To is empty and doesn't
// count.
u8 has_Hole() {
    const T_AdaptZone* zones = Adapt.Old_Panel.Zone;
    return std::any_of(zones + 1, zones + 1 + Adapt.Old_Panel.Nb_Zones,
                       [](const T_AdaptZone& zone) { return zone.Hole == 1 && zone.From <= zone.To; });
}
i32 old_Jersey_Bed() {
    const i32 kind = Adapt.Old_Panel.End_Kind;
    return kind == 1 || kind == 101 ? 1 : kind == 2 || kind == 102 ? 2 : 0;
}

u8 get_last_panel_bounds(i32* lower, i32* upper) {
    const T_AdaptPanel& old = Adapt.Old_Panel;
    // Panel coordinates: Bed_Offset is added only after cut_Old_Zones has had the bounds.
    i32 bounds[2] = {1, old.Article_Bounds[1]};
    cut_Old_Zones(bounds);
    *lower = bounds[0] + old.Bed_Offset;
    *upper = bounds[1] + old.Bed_Offset;
    // When nothing is left the result is false, though both outputs have been written.
    return *lower <= *upper;
}

// By how many needles the new panel reaches further on each side.
struct T_Growth {
    // Negative where the new panel is narrower: old 10 to 100 and new 5 to 90 give Right 5 and
    // Left -10.
    i32 Right = 0, Left = 0;
    bool Apart = false;
};
static T_Growth growth() {
    // Without a valid old panel, or with BigAdaptOffset at 0 or below, no change counts as big and
    // the panels don't count as apart.
    if (!Adapt.Old_Valid || Adapt.BigAdaptOffset <= 0) return {};
    T_Range old;
    if (!get_last_panel_bounds(&old.Low, &old.High)) return {0, 0, true};
    const T_AdaptPanel& panel = Adapt.New_Panel;
    const T_Range next = {panel.Knit_Bounds[0] + panel.Bed_Offset, panel.Knit_Bounds[1] + panel.Bed_Offset};
    return {old.Low - next.Low, next.High - old.High, next.Low > old.High || old.Low > next.High};
}

// In a big transition the new panel's guides knit over the whole fabric, like those of the transition. Two on one track
// would meet there, unless motors take one out of the way.
static bool would_Guides_Meet() {
    // The test of g comes first because SameTrack may be 0, which means no guide.
    const auto knits = [](i32 g) { return g && (Adapt.New_Panel.YG_Used[g] || is_An_Adapt_YGs(g)); };
    for (i32 g = 1; g <= YG_All.Nb && !YG_All.With_Motor; g++)
        if (Adapt.New_Panel.YG_Used[g] && knits(YG[g].SameTrack)) return true;
    return false;
}
// Diminutions pass the growth negated. As the threshold is above 0, one side can't be big in both
// senses.
static bool is_Big(i32 needles) {
    return Adapt.BigAdaptOffset > 0 && needles >= Adapt.BigAdaptOffset && !would_Guides_Meet();
}

u8 Is_Big_Augmentation() {
    const T_Growth g = growth();
    return is_Big(g.Right) || is_Big(g.Left);
}
u8 Is_Big_Right_Diminution() { return is_Big(-growth().Right); }
u8 Is_Big_Left_Diminution() { return is_Big(-growth().Left); }
u8 Is_Big_Diminution() { return Is_Big_Right_Diminution() || Is_Big_Left_Diminution(); }
u8 Is_Big_Adaptation() { return Is_Big_Augmentation() || Is_Big_Diminution(); }
u8 No_Intersection_Btw_Panels() { return growth().Apart; }

// A new start counts as widening and never as narrowing, whatever the limits are.
bool is_New_Start() {
    return (Old_Panel_With_Comb() && !New_Panel_With_Comb()) || No_Intersection_Btw_Panels();
}
static bool contains(const i32* outer, const i32* inner) {
    return outer[0] <= inner[0] && outer[1] >= inner[1];
}

// Both this and Diminution_Prevue can hold for a shifted panel: current 10 to 100, new 20 to 120.
u8 Augmentation_Prevue() { return is_New_Start() || !contains(Adapt.Limits_Current, Adapt.Limits_New); }
u8 Diminution_Prevue() { return !is_New_Start() && !contains(Adapt.Limits_New, Adapt.Limits_Current); }

bool is_Introduced(i32 g) {
    return Adapt.New_Panel.YG_Used[g] && !Adapt.New_Panel.YG_List2[g] && Adapt.Free_YGs[g];
}
u8 Introduction_Prevue() {
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (is_Introduced(g)) return 1;
    return 0;
}
u8 Introduction_Trameur_Prevue() {
    if (!is_Machine_With_Weaving_YG()) return 0;
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (is_Introduced(g) && YG[g].Type == GUIDE_WEAVING) return 1;
    return 0;
}
u8 Adaptation_Work() {
    return !New_Panel_With_Comb() &&
           (Diminution_Prevue() || Augmentation_Prevue() || has_Hole() || Introduction_Prevue());
}
