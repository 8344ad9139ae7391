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
