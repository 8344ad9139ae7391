#pragma once
// Service and settings screens, and the checks that the start of the machine shares with them. Pages return
// the key that ended them.
#include "Types.h"
#include <cstdio>

inline u8 ALIM_FAULT_Ctrl = 0, ALIM_WARN_Ctrl = 0; // the supply inputs are watched

i32 ctrl_Alim();  // supply inputs: 0 also after a confirmed alarm, or the negative status of an input
i32 ctrl_Power(); // 1 power present, 0 not (alarm 2), or the negative status of the input
i32 check_Slave_Software(u8 type, const char* reference, i32 mode, u8 show); // 0 every board passes

// Access codes; 1 = right. The configuration pages open with the date of the day as DDMMYY read backwards
// (622152 on 25.12.26), once for as long as the operator stays in the machine menu. The code of the touch
// lock is a setting.
u8 ctrl_Conf_PassWord();
u8 ctrl_TS_PassWord();
u8 ctrl_Param_PassWord(u16 password);

i32 ctrl_Init_Carriage(u8 busy_indicator); // 0 the carriage stands at its init sensor
i32 ctrl_Adjust_Param_Car(i32 mode);       // calibrates the carriage counter; 0 on success
u16 hmi_Init_Carriage();
u16 hmi_Init_ActCnt();
u16 hmi_Calibrate_CarResolver();
u16 hmi_Calibrate_Racking();
u16 hmi_Calibrate_SelCnt();
u16 hmi_ctrl_Sensor_SelCnt();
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
u16 ctrl_TimeStat_Modify(i32 on_hours, i32 carriage_hours);
u16 hmi_Save_Load_Config(i32 mode);
u16 save_Config(i32 kind);
