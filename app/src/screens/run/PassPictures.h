#pragma once
// Parts of the running screen that show one pass: load-up motors, yarn guides, corrections, carriage. Main
// thread, under mutex_Display.
#include "screens/run/HMI_RunInfo.h"

inline i32 index_LoadUp_S12_F = -1, index_LoadUp_S12_B = -1, index_LoadUp_S23_F = -1, index_LoadUp_S23_B = -1;
inline i32 index_Image_YG_exe[3] = {-1, -1, -1}; // guides of each system

void init_Disp_LoadUp(i32 x, i32 y); // corner of the cam background
void disp_LoadUp_State_Traverse(const T_CmdSystem* systems);
void free_Image_LoadUp();

void init_disp_YGs_exe();
void disp_YGs_exe(const T_Info_Panel& info);
void free_disp_YGs_exe();
void show_carriage_dir(u8 direction);            // STEP_... of the pass
void disp_Corrections(const T_Info_Panel& info); // of racking and stitches

// Of the yarn tensions of a guide (two at most), those that refer to a program parameter: how many, and the first one.
i32 yf_get_nb_mdp_in_pass(const T_Info_Panel& info, i32 guide);
i32 yf_first_mdp_in_pass(const T_Info_Panel& info, i32 guide); // 0, 1, or -1
