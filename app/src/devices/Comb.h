#pragma once
// The comb takes the fabric at the start of a piece.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"

i32 init_Variables_Comb();
i32 init_Comb(u16* key);
i32 ctrl_NeedleBed_Free(); // 0 free, -1 the operator gave up
u8 is_comb_type_compatible(u8 machine, u8 program);
i32 calc_Comb(T_CmdEntry** tail);
u16 hmi_Init_Comb();
u16 hmi_Test_Mot_Comb();
u16 ctrl_Conf_Comb(u8* restart);
u16 ctrl_Const_Comb();
