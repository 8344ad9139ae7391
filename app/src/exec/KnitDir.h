#pragma once
// The directives of a pass step: 10-byte records (kind and four arguments) that say what its tags cannot:
// where guides stop, move and enter traps, stitches along the row, feeders, rows, comb, relays. They are read
// once per pass, on the calculation thread, into the pass buffer being computed and the device records; the
// device calculators that follow turn those into commands. program/Directives.h lists them.
#include "Types.h"
#include "records/YarnGuides.h"

void Calc_Knit_Dir();

// Carries out DIR_MOTOR_FROM_TRAP and DIR_MOTOR_FROM_TRAP_NOW; record: their arguments.
void calc_Knit_Dir_33_43(const u16* record, i32 kind);

// Moves of motorised guides that don't follow a system; moment: T_Mvt_Async::Syst (records/YarnGuides.h).
T_Mvt_Async move_To(i32 moment, i32 pos, u16 speed);
void note_Move(T_YG& yg, const T_Mvt_Async& move, bool linked = false); // adds it to the guide's list
void move_Aside(T_YG& yg, i32 moment, i32 pos,
                u16 speed); // beside the fabric, with its cam guide; moment 9 or -9
