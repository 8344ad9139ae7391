/*
 * Answers each call at once with a fixed value, an empty string or the caller's own argument, so
 * that callers need no special case for a machine without network production. Functions that stand
 * for a page or a level return a key code instead, which tells the caller where to go next. The
 * one piece of shared state written here is the switch-off request in `McState`, at the end of a
 * production.
 */
#include "network/Network.h"
#include "Clock.h"
#include "records/KeyCodes.h"
#include "records/McState.h"

i32 exit_Network() { return 0; }
i32 init_Net_Auto() { return 0; }
i32 Net_Init_Config() { return 0; }
i32 NC_Init_Config() { return 0; }
i32 Net_Get_State() { return 0; }
i32 Net_Get_Hostname(char* name, i32 size) {
    // Leaves an empty, terminated name. With a size of 0 or less the buffer isn't touched.
    if (size > 0) name[0] = 0;
    return 0;
}
i32 Net_Manage_Thread(u8) { return 0; }
void Net_Show_Icon() {}
u8 NC_Enabled() { return 0; }
u8 NC_Check_Access() { return 0; }
u8 NC_Production_Enabled() { return 0; }
u8 NC_Production_Started() { return 0; }
u8 NC_Production_Stop() { return 0; }
u8 NC_Adaptation() { return 0; }
u8 NC_Adaptation_without_Knit() { return 0; }
u8 NC_GFonTraps() { return 0; }
void NC_Set_YG_Managed(i32) {}
u8 NC_is_PressOff_ToBeDone() { return 0; }
u8 NC_Machine_Init() { return 1; }
u8 Stats_enable() { return 1; }
// Echoes the request, so 1 gives 1; the result doesn't show that anything was enabled.
i32 NC_Enable_Production(i32 flag) { return flag; }
// This and the three other text functions return a literal: never null, but not to be written to
// or freed.
const char* NC_DEZ_Path() { return ""; }
const char* NC_Sample_Dir() { return ""; }
const char* NC_Get_Panel_FileName() { return ""; }
const char* NC_Get_Panel_LongName() { return ""; }
u8 NC_Is_Panel_Batch() { return 0; }
i32 NC_Get_Panel_Nb() { return 0; }
u8 NC_Is_Panel_In_Production(const char*) { return 0; }
i32 NC_Load_Cache() { return 0; }
i32 NC_Load_Cache_with_Delay() { return 0; }
void reset_Stats_Current() {}
i32 NC_Load_Init_Panel() { return 0; }
i32 NC_Load_Production(u8) { return 0; }
i32 NC_Start_Knit() { return 0; }
u8 NC_Check_on_Update() { return 0; }
u8 NC_Verify_Update() { return 0; }
i32 NC_Write_STATS() { return 0; }
i32 NC_set_PanelDone_2_NbFiles() { return 0; }
u8 NC_Display_StopCode() { return 0; }
u8 NC_Waiting_StopCode() { return 0; }
i32 NC_Enable_StopCode_Menu() { return 0; }
i32 NC_Ask_StopCode() { return 0; }
i32 NC_Select_StopCode() { return 0; }
i32 NC_Set_State(i32) { return 0; }
i32 NC_Set_Filename(const char*, const char*) { return 0; }
i32 NC_Set_Panel_State(i16) { return 0; }
i32 NC_Set_Done_Panels(i32) { return 0; }
i32 NC_Set_CarMode(i32) { return 0; }
i32 NC_Set_First_Panel(u8) { return 0; }
i32 NC_Set_Alarm(i32) { return 0; }
i32 NC_Save_Alarm() { return 0; }
i32 NC_Net_Alarm_Display(u8) { return 0; }
u8 NC_Redisplay() { return 0; }
// Returns as if the page had been left at once, without waiting for a key.
u16 NC_Prod_Display(i32) { return KEY_ESC; }
i32 set_Abort_Production() { return 0; }
u16 work_Prod_Start() { return NAV_ENTRY + 1; }
u16 work_Prod_End() {
    if (McState.AutoOff == 1) { // the operator asked for it: the machine switches itself off
        // Both values are set together: the time is that of this call and the count starts again
        // from 0, so a second call begins the switch-off anew.
        McState.AutoOff_Time = clock_Time();
        McState.AutoOff_Count = 0;
    }
    return KEY_ESC;
}
u16 work_Prod_NewProdStart() { return NAV_ENTRY + 1; }
u16 work_Prod_NewProd_End() { return KEY_ESC; }
u16 work_Prod_ProdQty_Start() { return NAV_ENTRY + 1; }
u16 work_Prod_ProdQty_End() { return KEY_ESC; }
u16 work_Prod_Pannel_Start() { return NAV_ENTRY + 1; }
u16 work_Prod_Pannel_End() { return KEY_ESC; }
u16 hmi_Production_Gui(i32) { return KEY_ESC; }
u16 get_Name_Users_FromHMI_v1() { return KEY_ESC; }
u16 ctrl_Const_Production() { return KEY_ESC; }
u16 hmi_Net_Status() { return KEY_ESC; }
u16 hmi_Net_Auto() { return KEY_ESC; }
u16 hmi_Admin_Master() { return KEY_ESC; }
u16 hmi_Admin_Server() { return KEY_ESC; }
u16 hmi_Admin_InitNet() { return KEY_ESC; }
i32 NC_Reset_StopCode() { return 0; }
