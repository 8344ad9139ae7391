// Comb, take-down, load-up are not built yet: neutral answers, so that the rest can run.
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/fabric/TakeDown.h"
#include "records/KeyCodes.h"
#include "records/Machine.h"
#include <algorithm>
#include <cstring>

i32 init_Variables_Comb() {
    Comb.Torque.Max = static_cast<i16>(std::min(400000 / std::max(Mc.NbNeedles, 1), 32767));
    Comb.Torque.Value = static_cast<i16>(Comb.Torque.Max / 2);
    Comb_Pos_2.Torque = Comb.Torque;
    Comb_Pos_2.Torque.Value = static_cast<i16>(Comb.Torque.Max / 5);
    return 0;
}
i32 init_Comb(u16*) { return 0; }
i32 ctrl_NeedleBed_Free() { return 0; }
u8 Comb_Check() { return 1; }
u8 is_comb_type_compatible(u8, u8) { return 1; }
i32 calc_Comb_Mvt(T_CmdEntry**) { return 0; }
i32 calc_Comb_Mvt_Init() { return 0; }
i32 calc_Comb_Mvt_V2() { return 0; }
i32 calc_Comb_Mvt_V3() { return 0; }
i32 calc_Comb_Mvt_V4() { return 0; }
i32 manage_Comb_Pos_Down(u64, u16, u16, T_MsgRecord*) { return 0; }
void rm_Other_Delayed_Comb_Mvt() {}
void rm_Other_Timeout_Comb_Mvt() {}
u16 hmi_Init_Comb() { return KEY_ESC; }
u16 hmi_Test_Mot_Comb() { return KEY_ESC; }
u16 ctrl_Conf_Comb(u8*) { return KEY_ESC; }
u16 ctrl_Const_Comb() { return KEY_ESC; }
i32 init_Variables_TkDw_Up() {
    TkDw_Up.Fast.Value = 80;
    TkDw_Up.Speed.Max = 100;
    TkDw_Up.Speed.Value = 2;
    return 0;
}
i32 init_Variables_TkDw_Low() {
    std::strcpy(TkDw_Low.Torque.Code, "D");
    TkDw_Low.Torque.Type = 8;
    TkDw_Low.Torque.Max = 100;
    TkDw_Low.Torque.Value = 50;
    return 0;
}
void init_TkDw_Up_Sec() {}
i32 update_TkDw_Up_State(i32 speed) {
    return speed == 0 ? 0 : speed <= TkDw_Up.Speed.Value ? 1 : speed < TkDw_Up.Fast.Value ? 2 : 3;
}
u8 check_HD_TkDn_value(T_ModDefParam*, i16) { return 1; }
i32 calc_TakeDown_Up_2(T_CmdEntry**) { return 0; }
i32 calc_TakeDown_Low(T_CmdEntry**) { return 0; }
i32 cancel_DelayedAction_D29() { return 0; }
u8 is_TkDw_Up_Sec_In_Error(i32) { return 0; }
u16 hmi_Control_TkDw_Up() { return KEY_ESC; }
u16 hmi_Control_TkDw_Low() { return KEY_ESC; }
u16 hmi_Test_Mot_TkDw_Up() { return KEY_ESC; }
u16 hmi_Test_Mot_TkDw_Low() { return KEY_ESC; }
u16 ctrl_Conf_TkDw_Up(u8*) { return KEY_ESC; }
u16 ctrl_Const_TkDw_Up() { return KEY_ESC; }
u16 ctrl_Conf_TkDw_Low(u8*) { return KEY_ESC; }
u16 ctrl_Const_TkDw_Low() { return KEY_ESC; }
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
