// Yarn guides are not built yet: neutral answers, so that the rest can run.
#include "devices/yarn/YarnGuides.h"

i32 init_YarnGuides_All_None(i32) { return 0; }
i32 cmd_Move_YG_None(T_CmdEntry**) { // the moves asked for are done with
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Mot.Mvt_Async_Nb = 0;
    return 0;
}
