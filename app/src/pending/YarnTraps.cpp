// Yarn traps and pickers are not built yet: neutral answers, so that the rest can run.
#include "devices/yarn/YarnTraps.h"
#include "program/Guides.h"
#include "records/KeyCodes.h"
#include "records/YarnDevices.h"

i32 calc_YG_Trap_Sel(T_CmdEntry**) { return 0; }
i32 calc_YG_Trap_Mot_Sel(T_CmdEntry**) { return 0; }
i32 calc_YG_Out_FromTrap(i32, u16*) { return 0; }
void calc_YG_Mot_FromTrap(i32, i32) { // straight to their place
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& yg = YG[i];
        if (!yg.FromTrap_Request) continue;
        yg.FromTrap_Request = 0;
        yg.Mot.Mvt_Async[yg.Mot.Mvt_Async_Nb++] = {
            -9, 0, 0, yg.FromTrap_Needle, yg.FromTrap_Target, 0, yg.FromTrap_Vel};
    }
}
void calc_YarnTrap_State_2_Open() {}
i32 cmd_Sel_YarnTrap(i32, T_CmdEntry**, i32, i32, i32, u8) { return 0; }
u16 ctrl_Conf_YarnTraps(u8*) { return KEY_ESC; }
u16 ctrl_Const_YarnTraps() { return KEY_ESC; }
i32 init_YarnPick_All() { return 0; }
void calc_CarPos_ForYarnPick() {}
u16 hmi_Init_YarnPick_All() { return KEY_ESC; }
u16 hmi_Test_Mot_YarnPick() { return KEY_ESC; }
i32 init_Variables_IntarsiaBlow() { return 0; }
i32 calc_Intarsia_Blow(T_CmdEntry**) { return 0; }
u8 IntarsiaBlow_is_On(i32) { return IntarsiaBlow.State[0]; }
i32 manage_IntarsiaBlow_Off(T_CmdEntry*) {
    IntarsiaBlow.State[0] = 0;
    return 0;
}
i32 manage_Control_IntarsiaBlow(u8) { return 0; }
u16 hmi_Control_IntarsiaBlow() { return KEY_ESC; }
