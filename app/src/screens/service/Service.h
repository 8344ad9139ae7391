#pragma once
// Service and settings screens, and the checks that the start of the machine shares with them. Pages return
// the key that ended them.
#include "Types.h"
#include <string>

u16 hmi_Test_IN();

// The boards and their software. Mode 0 from the menu; 1 and 2 at the start, when the loader found boards without
// software, or silent ones; of the master also 1, for a fault of its software. The icon key that ended the page, or
// the exit status of the application, 0 = it goes on.
i32 manage_SlavesElectronics(i32 mode, u64 new_boards, u64 missing_packages);
i32 manage_MasterElectronics(i32 mode);
i32 disp_ReplaceMaster(); // -99, the halt request
// The next section of the report that is open: 0 boards of the same address, 1 silent ones, 2 to be replaced.
i32 disp_LoaderSlavesErrors(i32 context);
std::string read_SlaveTemp(u8 AdFn, u8 AdFnBN); // "25.3 °C"; "-" without a sensor
// 1 when the package may be installed, else 0, and the operator was told.
i32 Check_Application_Compatibility(const char* package);
i32 MemInfo(const char* path); // MB of memory, in classes, from a file like /proc/meminfo
u16 hmi_Service_MasterState();
u16 hmi_Service_SlavesState();
u16 hmi_Service_CarriageStatistics();
u16 hmi_Display_LogsAlarm();

u16 hmi_Parametres(u8* restart);
u16 hmi_Date();
u16 hmi_Conf_Battery(u8* restart);
u16 hmi_Conf_Components(u8* restart);
u16 ctrl_Conf_Machine(u8* restart);
u16 ctrl_Conf_NeedleBed(u8* restart);
u16 ctrl_Conf_Carriage(u8* restart);
u16 ctrl_Conf_System(u8* restart);
u16 ctrl_Conf_Security(u8* restart);
u16 ctrl_Const_YarnGuides_General();
u16 ctrl_Const_Shock();
u16 ctrl_Const_AirCheck(u8* restart);
u16 ctrl_FileManage_Pref();
u16 save_Config(i32 kind); // kind: 0 configuration and logs, 1 all files
// Corrects the operating times, for example after a repair. Both in hours. KEY_NONE without the access code.
u16 ctrl_TimeStat_Modify(i32 turned_on, i32 moved);
u16 hmi_Save_Load_Config(i32 mode);
