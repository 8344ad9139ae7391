#pragma once
// A machine-default parameter of a knitting program: a speed, stitch or torque that the program names and
// the operator may change while it runs.
#include "Atomic.h"
#include "Types.h"

struct T_ModDefParam {
    char Code[8] = "";
    u8 Type = 0;
    i16 Min = 0;
    Atomic<i16> Value; // main thread edits, calculation thread and bus reader read
    i16 Max = 0;
    i32 Number = 0;
    i32 Offset = 0; // taken off when the entry serves as a repeat count (type 2)
    char* Descr = nullptr;
    u8 Racking_Loaded = 0; // a racking correction came from "racking.mdp"
};

struct T_ModDefParams {
    i32 DEZ_Pos = -1; // place of the section in the program image, -1 = none
    i32 Nb = 0;
    T_ModDefParam* Param = nullptr;
    u8 Modified = 0;
    u8 Counted = 0;
    u32 Nb_Type[11] = {}; // entries of each type, for the parameter screens
    i32 Shown_Nb = 0;
    u8 Shown[11] = {};
};

inline T_ModDefParams ModDefParams;
