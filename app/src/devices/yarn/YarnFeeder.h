#pragma once
// Yarn feeders with their tension and the measurement of the yarn length, and the brushes.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/YarnDevices.h"

i32 init_Variables_YarnFeeders();
i32 get_YF_from_Str(const char* text, i32* feeders); // "3 4": how many
i32 OffsetTension_YF(i32 feeder, i32 tension);
i32 init_YarnFeeder(i32 kind, u8 answer);
i32 init_YarnFeeder_4_Knitting(); // at the start of every program
i32 cmd_YF_Calibrate_Static(u16 component, u64 slaves);
i32 calc_YarnFeeder(T_CmdEntry** tail);
inline void init_YF_Evol(i32 feeder) { // ends the tension ramp of a feeder
    if (feeder >= 0 && feeder <= 12) YF[feeder].Evol = {};
}
u8 LFA_allowed(); // the yarn length can be measured
i32 manage_YF_LFA_Stitch_NewRef(T_CmdEntry* command);
u16 hmi_Init_YarnFeeder_All();
u16 hmi_Test_LFA();
u16 hmi_Calibrate_YarnFeeder();
u16 hmi_Const_YarnFeeder();
u16 ctrl_Const_YarnFeeder_Coupling();
u16 ctrl_Const_YarnFeeder_Tension();
u16 ctrl_Const_YarnFeeder_Offset();

i32 init_Variables_Brushes();
u8 brushes_active();
void cmd_brush_mvt(T_CmdEntry** tail, i32 system); // brushes of one system in the pass
void enable_cmd_brushes(T_CmdEntry** tail);        // all on at the start of the pass
void disable_cmd_brushes(T_CmdEntry** tail);       // all off at once
u16 hmi_Init_Brushes_All();
