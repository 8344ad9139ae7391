#include "config/GuideMotors.h"
#include "records/Machine.h"
#include "records/YarnGuides.h"

// Linear between the two ends of the bed, where the motor's steps are configured.
static i32 steps(i32 counts, i32 first, i32 guide) {
    const auto& mot = YG[guide].Mot;
    const i32 bed = static_cast<i16>(Cnt.Pos_Last) - static_cast<i16>(Cnt.Pos_First);
    return bed ? ((mot.Offset_L - mot.Offset_R) * counts + first * bed) / bed : first;
}
i32 ActCnt_2_YGStep(i16 position, i32 guide) {
    return steps(position - static_cast<i16>(Cnt.Pos_First), YG[guide].Mot.Offset_R, guide);
}
i32 ActCnt_2_YGStep_Rel(i16 distance, i32 guide) { return steps(distance, 0, guide); }
