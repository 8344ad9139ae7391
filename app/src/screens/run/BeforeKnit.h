#pragma once
// Slots of the screen before a run that a touch may hit. Main thread.
#include "Types.h"

inline i32 mode_Mode_Run =
    0; // choice for the standard run: 1 run, 2 to the start, 3 to the left, 4 to the right

inline i32 index_Warning_L = -1, index_Warning_R = -1, index_Image_Comb = -1, index_Image_Mode = -1,
           index_Image_Context = -1;
inline i32 index_Image_YG_R = -1, index_Image_YG_L = -1; // guides of the sequence
inline i32 index_Image_YG_R_OnTrap = -1,
           index_Image_YG_L_OnTrap = -1; // of the program: they wait in their traps
inline i32 index_Image_YG_R_NotOnTrap = -1, index_Image_YG_L_NotOnTrap = -1; // ... or beside the fabric
