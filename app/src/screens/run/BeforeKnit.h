#pragma once
// Draws the screen before a run, which shows what will be knitted, and acts on its touches. The screen itself is
// hmi_Travail_V1 (screens/run/HMI_RunScreens.h). Main thread.
#include "screens/run/HMI_RunInfo.h"

u8 init_Image_B4_Knit(); // 1 when there was room for all pictures
i32 free_Image_B4_Knit();
void disp_Infos_B4_Knit(const T_Info_Panel& info); // under mutex_Display
// A touch on a bar or a picture, by their places in the tables `BarGraph` and `Image`. 1 = it has changed what the
// screen shows.
u8 BarGraph_B4_Knit_Pressed(i32 bar, i32 value, const T_Info_Panel& info);
u8 Image_B4_Knit_Pressed(i32 picture, const T_Info_Panel& info);

// Pictures that a touch may hit (hmi/Slots.h).
inline i32 index_Warning_L = -1, index_Warning_R = -1, index_Image_Comb = -1, index_Image_Mode = -1,
           index_Image_Context = -1;
inline i32 index_Image_YG_R = -1, index_Image_YG_L = -1; // guides of the sequence
inline i32 index_Image_YG_R_OnTrap = -1,
           index_Image_YG_L_OnTrap = -1; // of the program: they wait in their traps
inline i32 index_Image_YG_R_NotOnTrap = -1, index_Image_YG_L_NotOnTrap = -1; // ... or beside the fabric
