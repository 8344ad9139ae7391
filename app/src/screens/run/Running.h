#pragma once
// Slots of the running screen that a touch may hit. Main thread.
#include "Types.h"

inline i32 index_BarGraph_Progress = -1;
inline i32 mode_BarGraph_Progress = 2; // 1 time of the piece, 2 passes; kept from run to run
inline i32 index_Image_Counting_Panel = -1, index_Image_Counting_Batch = -1;
inline i32 index_Image_TouchVChar = -1, index_Image_TouchVTkDwUp = -1, index_Image_TouchTorkDown = -1;
