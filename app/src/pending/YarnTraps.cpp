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
