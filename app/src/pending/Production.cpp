// Production screens are not built yet: neutral answers, so that the rest can run.
#include "pending/Pending.h"
#include "screens/Production.h"
#include "screens/Pictures.h"

static i32 mode_Run = 0;

u16 hmi_Save_Knit() { return 27; }
u16 hmi_Pieces_Manage() { return wait_OtherPage(); }
u16 ctrl_ModelParam(u8) { return wait_OtherPage(); }
void MDParam_Update_Nb_Types() {}
i32 get_Mode_Run_Std() { return mode_Run; }
void set_Mode_Run_Std(i32 mode) { mode_Run = mode; }
u8 init_Image_B4_Knit() { return 0; }
i32 free_Image_B4_Knit() { return 0; }
void disp_Infos_B4_Knit(const T_Info_Panel&) {}
u8 BarGraph_B4_Knit_Pressed(i32, i32, const T_Info_Panel&) { return 0; }
u8 Image_B4_Knit_Pressed(i32, const T_Info_Panel&) { return 0; }
void init_Image_Infos_Knitting() {}
void free_Image_Infos_Knitting() {}
void disp_Infos_Knitting(const T_Info_Panel&) {}
u8 BarGraph_Knit_Running_Pressed(i32, i32) { return 0; }
u8 Image_Knit_Running_Pressed(i32, const T_Info_Panel&) { return 0; }
void disp_Corrections(const T_Info_Panel&) {}
void disp_Title_Ctrl(i32) {}
void init_Disp_CarLength_Ctrl() {}
void disp_CarLength_State(u8) {}
void free_Image_CarLength() {}
void init_Disp_Relay_Z_Ctrl() {}
void disp_Relay_Z_State(const u8*) {}
i32 get_IDSt_Relay_Z(i32) { return 0; }
void free_Image_Relay_Z() {}
void init_Disp_YarnPick_Ctrl() {}
void disp_YarnPick_State(i8, i8) {}
void free_Image_YarnPick() {}
void init_Disp_SystCams_Ctrl() {}
void disp_SystCams_State(const u8*) {}
i32 get_IDSt_SystCams(i32) { return 0; }
void free_Image_SystCams() {}
void init_Variable_SystCams_Ctrl_NV2() {}
void init_Disp_SystCams_Ctrl_NV2() {}
void disp_Update_State_SystCams_NV2() {}
void Get_Image_Cam_Ctrl_NV2(i32) {}
void disp_SystCams_NV2(i32) {}
i32 Set_Image_Cam_State_NV2(i32, i32) { return 0; }
void Set_Image_Cam_Ctrl_Error_NV2(i32) {}
void Reset_Image_Cam_Ctrl_Error_NV2(i32) {}
void free_Image_SystCams_NV2() {}
void init_Disp_Sinker_Ctrl() {}
void disp_Sinker_State_Ctrl(const i32*, u8) {}
void disp_Sinker_State_Traverse(const T_CmdSystem*, u8) {}
void modify_Sinker_State_Ctrl(i32, i32*, u8*) {}
void update_Sinker_Out(i32, const i32*, u8) {}
void free_Image_Sinker_Ctrl() {}
