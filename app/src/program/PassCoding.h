#pragma once
// Builds a generated program pass by pass: fill a pass record, add its directives, code it as a step of a sequence.
// Needle selections are coded into numbered slots. Everything is stored in the work area `Adapt`; Writer.h makes a
// program image of it. Needles count from 1; ranges include both ends. Guide sets: u8[65] by machine guide number.
#include "Types.h"
#include "program/Directives.h"
#include "records/Adapt.h"

// Standard parameters (exec/StdParams.h) for the speeds and stitches of a pass. Press-off as a program and the hanging
// on a comb give these numbers other meanings.
enum T_StdSpeed : i32 {
    SPEED_INTERLOCK = 30001, // of the carriage and the take-down
    SPEED_JERSEY,            // the same
    TAKE_DOWN_FAST,          // while fabric falls off
    SPEED_WITH_AIR           // of the carriage
};
enum T_StdStitch : i32 {
    STITCH_INTERLOCK = 30001,
    STITCH_JERSEY,
    STITCH_SLACK, // also knits needles off
    STITCH_RECEPTION,
    STITCH_TRANSFER
};

void NullPass(PassType* pass, i32 direction); // clears the record
// Adds a directive (Directives.h). A guide in a1 is given as H * 100 + machine guide number. It replaces an
// earlier DIR_LOADUP_RANGE, a DIR_STOPS or DIR_ZONE of the same guide, and a DIR_MOVE with the same a1 and a2.
void SetDir(PassType* pass, i32 kind, i32 a1, i32 a2, i32 a3, i32 a4);
void SetDir_WO_Check(PassType* pass, i32 kind, i32 a1, i32 a2, i32 a3, i32 a4); // appends it as it is

void CodePassNoClear(PassType* pass, i32 sequence); // appends the pass to the sequence (1 = main, below 20)
void CodePass(PassType* pass, i32 sequence);        // the same, then clears the record
void CodeCycle(i32 count, i32 called, i32 sequence);

// Code a selection (number below 500). The result is the count of data bytes, 0 = no needle.
// mode 1: all needles; else parity 1 the odd ones, 2 the even ones.
i32 CodeSelection(i32 selection, i32 mode, i32 first, i32 last, i32 parity);
// All needles but two alternate ones at each edge; edge tells which.
i32 CodeSelection_LFA(i32 selection, i32 first, i32 last, i32 edge);
// Without the needles of the holes. alternate (one hole only): the other parity from the hole on.
i32 CodeSelection2Hole(i32 selection, i32 mode, i32 first, i32 last, i32 holes, const i32* hole_first,
                       const i32* hole_last, i32 parity, i32 alternate);
i32 CodeSelectionHole(i32 selection, i32 mode, i32 first, i32 last, i32 hole_first, i32 hole_last, i32 parity,
                      i32 alternate);

bool GF_Empty(const u8* set);
void Gf_Compl(const u8* a, const u8* b, u8* out); // members of a that are not in b
void Gf_Copy(const u8* from, u8* to);
void Gf_Not(u8* set);
inline i32 odd(i32 value) { return value & 1; }
