#pragma once
// Slots of the screen before a run that a touch may hit. Main thread.
#include "Types.h"

inline i32 index_Warning_L = -1, index_Warning_R = -1, index_Image_Comb = -1, index_Image_Mode = -1,
           index_Image_Context = -1;
inline i32 index_Image_YG_R = -1, index_Image_YG_L = -1; // guides of the sequence
inline i32 index_Image_YG_R_OnTrap = -1,
           index_Image_YG_L_OnTrap = -1; // of the program: they wait in their traps
inline i32 index_Image_YG_R_NotOnTrap = -1, index_Image_YG_L_NotOnTrap = -1; // ... or beside the fabric
