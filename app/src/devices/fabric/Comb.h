#pragma once
// The comb takes the fabric at the start of a piece.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"

struct T_MsgRecord;

i32 init_Variables_Comb();
i32 init_Comb(u16* key);
i32 ctrl_NeedleBed_Free(); // 0 free, -1 the operator gave up
u8 Comb_Check();           // 1 = the loaded program suits the comb
u8 is_comb_type_compatible(u8 machine, u8 program);

// Passes (calculation thread). Type 1: the comb start when Comb.Mvt is 1, then the pass in which it goes
// down.
i32 calc_Comb_Mvt(T_CmdEntry** tail);
i32 calc_Comb_Mvt_Init(); // comb start of types 2 to 4; waits. 0, or -1 the run cannot begin
i32 calc_Comb_Mvt_V2();
i32 calc_Comb_Mvt_V3();
i32 calc_Comb_Mvt_V4();
i32 manage_Comb_Pos_Down(u64 slaves, u16 id, u16 state, T_MsgRecord* msg); // input handler, bus reader
void rm_Other_Delayed_Comb_Mvt(); // forgets the comb's pending moves and time-outs; not on the bus reader
void rm_Other_Timeout_Comb_Mvt();

u16 hmi_Init_Comb();
u16 hmi_Test_Mot_Comb();
u16 ctrl_Conf_Comb(u8* restart);
u16 ctrl_Const_Comb();
