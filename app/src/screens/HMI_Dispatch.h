#pragma once
// The menu tree: which screen belongs to which path. Main thread, called by the navigation loop.
#include "Types.h"

// restart: set to 1 by settings that need the application to start again.
u16 hmi_Display_Menu_V1(char* path, u8* restart);
u16 hmi_Display_Commands(const char* path, i32 offset);           // 4-1-N
u16 hmi_Display_Init(const char* path, i32 offset);               // 4-3-N
u16 hmi_Display_Const(const char* path, i32 offset, u8* restart); // 5-2-N

// The fixed menus.
u16 hmi_Controls();
u16 hmi_Test();
u16 hmi_Test_Motors();
u16 hmi_Init();
u16 hmi_Calibrate();
u16 hmi_State();
u16 hmi_Admin_Net();
