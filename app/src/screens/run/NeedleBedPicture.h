#pragma once
// The needle bed before a run: the needles that will work, the program's first and last needle above it, the
// bounds of a start or end sequence below it. Also the marks of the gauges. Main thread, under mutex_Display.
#include "screens/run/HMI_RunInfo.h"

inline i32 index_BarGraph_NeedleBed = -1;
inline i32 index_Image_Mark_Up_R = -1, index_Image_Mark_Up_L = -1;
inline i32 index_Image_Mark_Down_R = -1, index_Image_Mark_Down_L = -1;
inline i32 index_Image_Mark_Down_R_Inner = -1, index_Image_Mark_Down_L_Inner = -1;

void init_Working_NeedleBed(); // each sets up the pictures that there was room for
void init_BoundMark_Up();
void init_BoundMark_Lower(u8 right);
void init_BoundMark_Lower_Inner();
void disp_NeedleBed(const T_Info_Panel& info);

// Marks beside a gauge: the right one has room for a label, the left one is small.
void init_BoundMark_OnSide(i32 slot, u8 right);
void disp_BoundMark_OnSide(i32 slot, u8 right, i32 x, i32 y, const char* text); // text may be null

u8 is_inside_screen(i32 x); // within the menu zone
