#pragma once
// What the directives of all families share; for KnitDir*.cpp only. Needles of a directive are the program's.
#include "devices/knitting/PassSel.h"
#include "program/Placement.h"
#include "records/CmdStruct.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/YarnGuides.h"

inline bool is_Right_Pass() { return calc_Pass().DirIndexMask == 0x80; } // runs to the right
inline T_SampleData& program() { return Sample.Data[Sample.Current]; }

inline i16 model_Pos(u16 needle) { return needle_Pos(Needle_Model_2_Mac(i16(needle))); }

// Directives number the systems in the order of a pass to the left. -1 = no such system.
inline i32 system_Index(i32 number) {
    if (number < 1 || number > System.Nb) return -1;
    return is_Right_Pass() ? System.Nb - number : number - 1;
}

// Yarn guides: stops, moves and offsets.
i16 guide_Needle(i32 guide, i16 needle);    // where a needle of a guide's own directives lies on the bed
void dir_Stops(const u16* v);               // 1
void dir_Start(const u16* v);               // 10
void dir_Stops_Trap_Speed(const u16* v);    // 15
void dir_Zone(const u16* v);                // 23
void dir_Move(const u16* v, bool relative); // 24, 25
void dir_System_Offset(const u16* v);       // 37
void dir_Release(const u16* v);             // 39
// Yarn guides and their traps.
void dir_To_Trap(const u16* v);         // 2
void dir_From_Trap(const u16* v);       // 3
void dir_Trap_Action(const u16* v);     // 8
void dir_To_Trap_Waiting(const u16* v); // 32, 42
