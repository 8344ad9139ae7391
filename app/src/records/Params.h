#pragma once
// A machine-default parameter of a knitting program: a speed, stitch or torque that the program names and
// the operator may change while it runs.
#include "Atomic.h"
#include "Types.h"

enum T_MDPType : u8 {
    MDP_STITCH = 1,   // A on the screens
    MDP_CYCLE,        // E: how often a cycle is repeated
    MDP_COMB,         // H: torque
    MDP_RACKING,      // G: correction
    MDP_MAIN_CYCLE,   // F
    MDP_SPEED,        // B: of the carriage
    MDP_TAKEDOWN,     // C: speed
    MDP_TAKEDOWN_LOW, // D: torque
    MDP_LOADUP,       // I
    MDP_OTHER         // J
};

// A program with two articles has every stitch twice: the second article's number is so much higher.
constexpr i32 SECOND_ARTICLE = 5000;

struct T_ModDefParam {
    char Code[8] = ""; // letter and number: "A12"
    u8 Type = 0;       // T_MDPType
    i16 Min = 0;
    Atomic<i16> Value; // main thread edits, calculation thread and bus reader read
    i16 Max = 0;
    i32 Number = 0; // within its type
    i32 Offset = 0; // of MDP_CYCLE: taken off the value
    char* Descr = nullptr;
    u8 Racking_Loaded = 0; // a racking correction came from "racking.mdp"
};

struct T_ModDefParams { // those of the loaded program or batch (program/MDP.h)
    i32 DEZ_Pos = -1;   // place of the section in the program image, -1 = none
    i32 Nb = 0;
    T_ModDefParam* Param = nullptr;
    u8 Modified = 0;
    u8 Counted = 0;
    u32 Nb_Type[11] = {}; // entries of each type, for the parameter screens
    i32 Shown_Nb = 0;
    u8 Shown[11] = {};
};

inline T_ModDefParams ModDefParams;
