#pragma once
// The directives of a pass step: 10-byte records (kind and four arguments) that say what its tags cannot:
// where guides stop, move and enter traps, stitches along the row, feeders, rows, comb, relays. They are read
// once per pass, on the calculation thread, into the pass buffer being computed and the device records; the
// device calculators that follow turn those into commands. program/Directives.h lists them.
#include "Types.h"
#include "records/YarnGuides.h"

void Calc_Knit_Dir();

// A motorised guide leaves its trap. record: guide (with its qualifier in the hundreds), -, needle, speed.
void calc_Knit_Dir_33_43(const u16* record, i32 kind);
// A move of a motorised guide that does not follow a system; KnitDir_Guides.cpp lists the moments.
T_Mvt_Async move_To(i32 moment, i32 pos, u16 speed);
void append_Move(T_YG& yg, const T_Mvt_Async& move, bool linked = false);
// Moves a guide with its cam guide to a place beside the fabric: moment 9 at the end of the pass, -9 before it.
void move_Aside(T_YG& yg, i32 moment, i32 pos, u16 speed);
