#pragma once
// The upper and lower rollers that draw the fabric.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"

i32 init_Variables_TkDw_Up();
i32 init_Variables_TkDw_Low();
void init_TkDw_Up_Sec();
i32 update_TkDw_Up_State(i32 speed);                     // speed class: 0 stopped, 1 slow, 2 medium, 3 fast
u8 check_HD_TkDn_value(T_ModDefParam* param, i16 value); // 1 = accept
i32 calc_TakeDown_Up_2(T_CmdEntry** tail);
i32 calc_TakeDown_Low(T_CmdEntry** tail);
i32 cancel_DelayedAction_D29();
u8 is_TkDw_Up_Sec_In_Error(i32 component);
u16 hmi_Control_TkDw_Up();
u16 hmi_Control_TkDw_Low();
u16 hmi_Test_Mot_TkDw_Up();
u16 hmi_Test_Mot_TkDw_Low();
u16 ctrl_Conf_TkDw_Up(u8* restart);
u16 ctrl_Const_TkDw_Up();
u16 ctrl_Conf_TkDw_Low(u8* restart);
u16 ctrl_Const_TkDw_Low();
