#pragma once
// A gauge shows a parameter that can be changed while the machine knits: a bar, its value, marks at its
// bounds, its name below. And the progress bar of the running and counter screens. Main thread, under
// mutex_Display.
#include "records/Params.h"

struct T_Jauge { // places in the tables `BarGraph` and `Image` (hmi/Slots.h), -1 = none
    i32 Bar = -1, Value = -1, Low = -1, High = -1;
};
inline T_Jauge index_BarGraph_VCar, index_BarGraph_VTkDw, index_BarGraph_TkMotLow; // of the running screen

void init_Image_Jauge(T_Jauge* gauge, i32 x, i32 y, i32 full_scale);
void dfb_Jauge_set_state(i32 bar, i32 value_mark, i32 low_mark, i32 high_mark,
                         const T_ModDefParam* param); // null: none
i32 free_Index_Jauge(T_Jauge* gauge);                 // 1 when it had all four

i32 Prepare_Progress_BarGraph(i32 x, i32 y); // its place in `BarGraph`, -1 = none free
void set_Progress_BarGraph(i32 slot, u8 show, i32 full_scale, i32 value);
