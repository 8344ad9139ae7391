#pragma once
// What the directives of all families share; for KnitDir*.cpp only. dir_X(v) carries out a directive with the arguments
// v[0] to v[3] (program/Directives.h).
#include "devices/knitting/PassSel.h"
#include "program/Directives.h"
#include "program/Placement.h"
#include "records/CmdStruct.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/YarnGuides.h"

inline bool is_Right_Pass() { return calc_Pass().DirIndexMask == 0x80; } // runs to the right
inline T_SampleData& program() { return Sample.Data[Sample.Current]; }

inline i16 model_Pos(u16 needle) { return needle_Pos(Needle_Model_2_Mac(i16(needle))); }

// Directives number the systems in the order in which they meet the needles. -1 = no such system.
inline i32 system_Index(i32 number) {
    if (number < 1 || number > System.Nb) return -1;
    return is_Right_Pass() ? System.Nb - number : number - 1;
}

// Yarn guides: stops, moves and offsets.
i16 guide_Needle(i32 guide, i16 needle); // where a needle of a guide's own directives lies on the bed
void dir_Stops(const u16* v);
void dir_Start(const u16* v);
void dir_Stops_Trap_Speed(const u16* v);
void dir_Zone(const u16* v);
void dir_Move(const u16* v, bool relative);
void dir_System_Offset(const u16* v);
void dir_Release(const u16* v);
// Yarn guides and their traps.
void dir_To_Trap(const u16* v);
void dir_From_Trap(const u16* v);
void dir_Trap_Action(const u16* v);
void dir_Motor_To_Trap(const u16* v);
