#pragma once
// Carriage counts as steps of the motor of a yarn guide, for boards that want steps.
#include "Types.h"

i32 ActCnt_2_YGStep(i16 position, i32 guide);
i32 ActCnt_2_YGStep_Rel(i16 distance, i32 guide);
