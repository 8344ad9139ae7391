#pragma once
// The yarn guide's part of a generated pass: its zone, its moves and those of its cam guide, and the moves of guides on
// the same track that are in its way. `system` from 1; needles k1 to k2 are knitted, the guide goes from z1 to z2.
// `record` may be null; only machines with guide motors use it.
#include "program/Tracks.h"

// Limits a needle to the room between the first traps of both sides: beyond, other guides wait in their traps.
i32 before_Traps(i32 needle);

void knit_pass(PassType* pass, i32 system, i32 guide, i32 k1, i32 k2, i32 z1, i32 z2, T_YG_Conflicts* record);
void knit_pass_with_air(PassType* pass, i32 system, i32 guide, i32 k1, i32 k2, i32 z1, i32 z2,
                        T_YG_Conflicts* record);
// A guide and a weaving guide that knit together. Both go beyond the needles: `weaver` by e1 on the right and e2 on
// the left, `guide` by e3 and e4.
void weaving_pass(PassType* pass, i32 system, i32 guide, i32 weaver, i32 k1, i32 k2, i32 e1, i32 e2, i32 e3,
                  i32 e4, T_YG_Conflicts* record);

void SetDir_Open_Trap(PassType* pass, i32 guide); // its trap lets the yarn's end go in this pass

// ---- Sinkers of a generated pass. mode: 1 jersey on the front bed, 2 on the back bed, 3 both beds.
i32 sinker_type(); // 0 none; 1 and 3 need the bed racked by half a needle; 2 no racking
u8 is_PressOn_Sinker_active();
u8 force_Adapt_Sinker(); // 1 = sinkers must be used, because weaving guides need them
void SetDir_Autostart_Sinker_All(i32 mode, PassType* pass); // only if generated programs are to use them
