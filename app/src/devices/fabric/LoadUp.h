#pragma once
// The load-up device of the carriage: outputs, or up to two motors.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"

i32 init_Variables_LoadUp(); // reads the settings, binds the slots below
i32 init_LoadUp_All_None();
i32 calc_LoadUp_None(i32 kind, T_CmdEntry** tail);
inline i32 (*init_LoadUp_All)() = init_LoadUp_All_None;
inline i32 (*calc_LoadUp)(i32 kind, T_CmdEntry** tail) = calc_LoadUp_None;
void disable_LoadUp_None(T_CmdEntry** tail);
inline void (*disable_LoadUp)(T_CmdEntry** tail) = disable_LoadUp_None; // up during the pass being built
i16 bound_Pos_LoadUp_Mot(i16 position, i16 offset);
i32 manage_Alarm_LoadUp_Mot(T_CmdEntry* command);
u16 hmi_Init_LoadUp_All();
u16 hmi_Test_Mot_LoadUp();
u16 ctrl_Conf_LoadUp(u8* restart);
u16 ctrl_Const_LoadUp();
