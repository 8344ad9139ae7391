#pragma once
// Interface to production over the network, which this machine doesn't have: questions answer "no", other functions do
// nothing. Any thread may call these.
#include "Types.h"

struct T_MsgRecord;

i32 exit_Network();
i32 init_Net_Auto();
i32 Net_Init_Config();
i32 NC_Init_Config();
i32 Net_Get_State();
i32 Net_Get_Hostname(char* name, i32 size);
i32 Net_Manage_Thread(u8 run);
void Net_Show_Icon();

u8 NC_Enabled();
u8 NC_Check_Access();
u8 NC_Production_Enabled();
u8 NC_Production_Started();
u8 NC_Production_Stop();
u8 NC_Adaptation();
u8 NC_Adaptation_without_Knit(); // the transition only moves the guides
u8 NC_GFonTraps();               // guides that leave the work go to their traps
void NC_Set_YG_Managed(i32 guide);
u8 NC_is_PressOff_ToBeDone();
u8 NC_Machine_Init();               // 1: the machine initialisation runs before every run
u8 Stats_enable();                  // 1
i32 NC_Enable_Production(i32 flag); // its own argument
const char* NC_DEZ_Path();
const char* NC_Sample_Dir();
const char* NC_Get_Panel_FileName();
const char* NC_Get_Panel_LongName();
u8 NC_Is_Panel_Batch();
i32 NC_Get_Panel_Nb();
u8 NC_Is_Panel_In_Production(const char* file);
i32 NC_Load_Cache();
i32 NC_Load_Cache_with_Delay();
void reset_Stats_Current();
i32 NC_Load_Init_Panel();
i32 NC_Load_Production(u8 exclusive);
i32 NC_Start_Knit();
u8 NC_Check_on_Update();
u8 NC_Verify_Update();
i32 NC_Write_STATS();
i32 NC_set_PanelDone_2_NbFiles();

u8 NC_Display_StopCode();
u8 NC_Waiting_StopCode();
i32 NC_Enable_StopCode_Menu();
i32 NC_Ask_StopCode();
i32 NC_Select_StopCode();
i32 NC_Reset_StopCode();

i32 NC_Set_State(i32 state);
i32 NC_Set_Filename(const char* program, const char* panel);
i32 NC_Set_Panel_State(i16 panel);
i32 NC_Set_Done_Panels(i32 done);
i32 NC_Set_CarMode(i32 mode);
i32 NC_Set_First_Panel(u8 flag);
i32 NC_Set_Alarm(i32 number);
i32 NC_Save_Alarm();
i32 NC_Net_Alarm_Display(u8 flag);
u8 NC_Redisplay();
u16 NC_Prod_Display(i32 mode);
i32 set_Abort_Production();

// Levels of a network production. Here each _Start function only leads on to the next level, and so to the run.
u16 work_Prod_Start();
u16 work_Prod_End();
u16 work_Prod_NewProdStart();
u16 work_Prod_NewProd_End();
u16 work_Prod_ProdQty_Start();
u16 work_Prod_ProdQty_End();
u16 work_Prod_Pannel_Start();
u16 work_Prod_Pannel_End();
u16 hmi_Production_Gui(i32 mode);

u16 get_Name_Users_FromHMI_v1();
u16 ctrl_Const_Production();
u16 hmi_Net_Status();
u16 hmi_Net_Auto();
u16 hmi_Admin_Master();
u16 hmi_Admin_Server();
u16 hmi_Admin_InitNet();
