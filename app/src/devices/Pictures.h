#pragma once
// Pictures of the devices, on their control pages and on the running screen. Main thread.
//
// A control page calls init_Disp_X when it opens, disp_X_State under mutex_Display whenever a state may have changed,
// and free_Image_X when it closes. get_IDSt_X: the component whose picture was touched, 0 = none.
#include "Types.h"
#include "hmi/TextNames.h"
#include "records/CmdStruct.h"

// Control pages
void disp_Title_Ctrl(i32 text);
void init_Disp_CarLength_Ctrl();
void disp_CarLength_State(u8 long_travel);
void free_Image_CarLength();
void init_Disp_Relay_Z_Ctrl();
void disp_Relay_Z_State(const u8* states);
i32 get_IDSt_Relay_Z(i32 picture);
void free_Image_Relay_Z();
void init_Disp_YarnPick_Ctrl();
void disp_YarnPick_State(i8 left, i8 right);
void free_Image_YarnPick();
void init_Disp_Blow_Ctrl();
void disp_Blow_State(u8 on);
void free_Image_Blow();
void init_Disp_TkDwUp_Ctrl();
void disp_TkDwUp_State(u8 released); // 1 = the rollers turn freely
void free_Image_TkDwUp();

// Stitch cams; machines with one cam per system and bed
void init_Disp_SystCams_Ctrl();
void disp_SystCams_State(const u8* states);
i32 get_IDSt_SystCams(i32 picture);
void free_Image_SystCams();
// Eight cams per system and bed: a grid with a column for each bed (knitting/CamGrid.cpp)
void init_Variable_SystCams_Ctrl_NV2();
void init_Disp_SystCams_Ctrl_NV2();
void disp_Update_State_SystCams_NV2();
void Get_Image_Cam_Ctrl_NV2(i32 column);
void disp_SystCams_NV2(i32 column);
i32 Set_Image_Cam_State_NV2(i32 picture, i32 column); // a touch: switches a cam, or chooses the column
void Set_Image_Cam_Ctrl_Error_NV2(i32 component);
void Reset_Image_Cam_Ctrl_Error_NV2(i32 component); // -1 = all
void free_Image_SystCams_NV2();

// Sinkers. A code for each system: 0 off, 1 front, 2 back, 3 both, 11 unknown, -1 invalid
void init_Disp_Sinker_Ctrl();
void disp_Sinker_State_Ctrl(const i32* codes, u8 direction);
void disp_Sinker_State_Traverse(const T_CmdSystem* systems, u8 direction);
void modify_Sinker_State_Ctrl(i32 picture, i32* codes, u8* direction);
void update_Sinker_Out(i32 picture, const i32* codes, u8 direction);
void free_Image_Sinker_Ctrl();
