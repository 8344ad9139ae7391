// The load-up is not built yet: neutral answers, so that the rest can run.
#include "devices/fabric/LoadUp.h"
#include "records/KeyCodes.h"
#include "records/Machine.h"
#include <algorithm>
#include <cstring>

i32 init_Variables_LoadUp() { return 0; }
i32 init_LoadUp_All_None() { return 0; }
i32 calc_LoadUp_None(i32, T_CmdEntry**) { return 0; }
void disable_LoadUp_None(T_CmdEntry**) {}
i16 bound_Pos_LoadUp_Mot(i16 position, i16) { return position; }
i32 manage_Alarm_LoadUp_Mot(T_CmdEntry*) { return 0; }
u16 hmi_Init_LoadUp_All() { return KEY_ESC; }
u16 hmi_Test_Mot_LoadUp() { return KEY_ESC; }
u16 ctrl_Conf_LoadUp(u8*) { return KEY_ESC; }
u16 ctrl_Const_LoadUp() { return KEY_ESC; }
