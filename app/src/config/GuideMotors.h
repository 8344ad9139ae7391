#pragma once
// Component numbers and scale of the yarn guides' motors, guides 1 to 64.
#include "config/Vocabulary.h"

// The numbers are in three ranges. In the first one, every two motors are followed by two other components of their
// board.
constexpr u16 guide_Motor(i32 guide) {
    return static_cast<u16>(guide > 32   ? YG33_MOT + guide - 33
                            : guide > 16 ? YG17_MOT + guide - 17
                                         : YG1_MOT + guide - 1 + (guide - 1) / 2 * 2);
}
constexpr i32 motor_Guide(u16 ID_St) { // 0 = no motor of a guide
    for (i32 guide = 1; guide <= 64; guide++)
        if (guide_Motor(guide) == ID_St) return guide;
    return 0;
}

// Converts carriage counts to steps of a guide's motor: a position, and a distance.
i32 ActCnt_2_YGStep(i16 position, i32 guide);
i32 ActCnt_2_YGStep_Rel(i16 distance, i32 guide);
