#pragma once
// Service and settings screens, and the checks that the start of the machine shares with them. Pages return
// the key that ended them.
#include "Types.h"
#include <cstdio>

u16 hmi_Test_IN();

i32 manage_MasterElectronics(i32 mode);
i32 manage_SlavesElectronics(i32 mode, u64 new_boards, u64 missing_packages);
i32 disp_ReplaceMaster();                                    // -99, the halt request
i32 disp_LoaderSlavesErrors(i32 context, std::FILE* errors); // one section of the loader's report
u16 hmi_Service_MasterState();
u16 hmi_Service_SlavesState();
u16 hmi_Service_CarriageStatistics();
u16 hmi_Display_LogsAlarm();

u16 hmi_Parametres(u8* restart);
u16 hmi_Constants();
u16 hmi_Configurations();
u16 hmi_FileManage();
u16 hmi_Conf_Battery(u8* restart);
u16 hmi_Conf_Components(u8* restart);
u16 ctrl_Conf_Machine(u8* restart);
u16 ctrl_Conf_NeedleBed(u8* restart);
u16 ctrl_Conf_Carriage(u8* restart);
u16 ctrl_Conf_System(u8* restart);
u16 ctrl_Conf_Security(u8* restart);
u16 ctrl_Const_Shock();
u16 ctrl_Const_AirCheck(u8* restart);
u16 ctrl_FileManage_Pref();
u16 save_Config(i32 kind); // 0 what makes this machine, 1 all of it
u16 hmi_Save_Load_Config(i32 mode);
