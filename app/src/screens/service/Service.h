#pragma once
// Service and settings screens, and the checks that the start of the machine shares with them. Pages return
// the key that ended them.
#include "Types.h"
#include <string>

u16 hmi_Test_IN();

// The pages of the slave boards and of the master board, with their software. mode 0: from the menu. At the start the
// loader's reports open them: 1 when boards lack their software, or the master's is faulty; 2 when slave boards are
// silent. They return the icon key that ended the page, or the exit status of the application, 0 = it goes on.
i32 manage_SlavesElectronics(i32 mode, u64 new_boards, u64 missing_packages);
i32 manage_MasterElectronics(i32 mode);
i32 disp_ReplaceMaster(); // returns HALT_REQUEST
// Shows the next section of the loader's report that is open: 0 boards with the same address, 1 silent ones, 2 those to
// be replaced.
i32 disp_LoaderSlavesErrors(i32 context);
i32 MemInfo(const char* path); // size of the memory from a file like /proc/meminfo: 128, 16 or 8 MB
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
// Corrects the operating times, for example after a repair. Both in hours. KEY_NONE without the access code.
u16 ctrl_TimeStat_Modify(i32 turned_on, i32 moved);
u16 hmi_Save_Load_Config(i32 mode);
