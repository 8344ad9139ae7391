#pragma once
// Texts for a value of a knitting program, which is a number or a reference to a parameter (program/MDP.h).
#include "Types.h"
#include "records/Params.h"

T_ModDefParam* get_p_ParamValue(u16 value); // the parameter; null for a plain number

i32 build_ParamString(u16 value, char* buffer);          // "250", "120 (S1)"; 20 bytes; length
i32 build_ParamString_Name(u16 value, char* buffer);     // "S1 ", four blanks for a number; 15 bytes
i32 build_ParamString_Name_Bis(u16 value, char* buffer); // without the blank behind the name
// "Cycle :    3/12 (C1 : Sleeve)", the end cut to a width in pixels. TEXT_SIZE bytes.
i32 build_ParamCycle(char* buffer, u16 value, i16 current, i32 comment, i32 width);
