// Weaving guides that a transition between two panels takes care of.
#include "program/Guides.h"
#include "program/ParkPos.h"
#include "records/Adapt.h"
#include "records/Machine.h"

static u8 is_YG_Weaving_to_Manage_wo_conflict(i32 guide, i32 mode) {
    const bool used = Adapt.New_Panel.YG_Used[guide], second = Adapt.New_Panel.YG_List2[guide],
               is_free = Adapt.Free_YGs[guide];
    const bool member[] = {
        used && second, used && !second, used, used && !is_free, used && !second && is_free, !is_free};
    return mode >= 0 && mode < 6 && member[mode] && !Adapt.Param.With_Jersey &&
           YG[guide].Type == GUIDE_WEAVING && !are_Adapt_YGs_onSameTrack(guide);
}
// 0 also when the partner on its track is such a guide.
static u8 is_YG_Weaving_to_Manage(i32 guide, i32 mode) {
    const i32 partner = YG[guide].SameTrack;
    return is_YG_Weaving_to_Manage_wo_conflict(guide, mode) &&
           !(partner > 0 && is_YG_Weaving_to_Manage_wo_conflict(partner, mode));
}

i32 nb_YG_Weaving_to_Manage(T_Weaving_YG_List* list, i32 mode, i32 sides) {
    *list = T_Weaving_YG_List();
    for (i32 g = 0; g < YG_MAX; g++) list->Offset_R[g] = list->Offset_L[g] = 1;
    if (!is_Machine_With_Weaving_YG()) return 0;
    i32 listed[2] = {}, busy[2] = {}; // back half, front half
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (!is_YG_Weaving_to_Manage(g, mode) || !(sides & (YG[g].Right ? 1 : 2))) continue;
        list->YG[++list->Nb] = g;
        list->In_List[g] = 1;
        list->Nb_Right += YG[g].Right != 0;
        listed[is_yg_front(g)]++;
        busy[is_yg_front(g)] += !Adapt.Free_YGs[g];
    }
    // The guides of one bar stand further out: the back ones, unless only back guides are in the fabric already.
    const i32 outer = busy[0] && !busy[1], step = static_cast<i16>(Mc.Gauge * 50 / 127);
    for (i32 i = 1; i <= list->Nb; i++) {
        const i32 g = list->YG[i];
        const bool further = listed[0] && listed[1] && is_yg_front(g) == outer;
        list->Offset_R[g] = list->Offset_L[g] = step + (further ? YG_All.Selvedge_Next.load() : 0);
    }
    return list->Nb;
}
