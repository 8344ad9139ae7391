// Production screens are not built yet: neutral answers, so that the rest can run.
#include "pending/Pending.h"
#include "screens/Production.h"


u16 hmi_Save_Knit() { return 27; }
u16 hmi_Pieces_Manage() { return wait_OtherPage(); }
u16 ctrl_ModelParam(u8) { return wait_OtherPage(); }
void MDParam_Update_Nb_Types() {}
