#pragma once
// Draws the running screen, which shows the pass under the carriage, and acts on its touches. The screen itself is
// hmi_Work_Run_V1 (screens/run/HMI_RunScreens.h). Main thread.
#include "screens/run/HMI_RunInfo.h"

void init_Image_Infos_Knitting(); // under mutex_Display
void free_Image_Infos_Knitting();
void disp_Infos_Knitting(const T_Info_Panel& info); // under mutex_Display
// A touch on a bar or a picture, by their places in the tables `BarGraph` and `Image`. 1 = the pass must be shown anew.
u8 BarGraph_Knit_Running_Pressed(i32 bar, i32 value);
u8 Image_Knit_Running_Pressed(i32 picture, const T_Info_Panel& info);

// Bar and pictures that a touch may hit (hmi/Slots.h).
inline i32 index_BarGraph_Progress = -1;
inline i32 mode_BarGraph_Progress = 2; // 1 time of the piece, 2 passes; kept from run to run
inline i32 index_Image_Counting_Panel = -1, index_Image_Counting_Batch = -1;
inline i32 index_Image_TouchVChar = -1, index_Image_TouchVTkDwUp = -1, index_Image_TouchTorkDown = -1;
