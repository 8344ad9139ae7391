#pragma once
// The yarn guide's part of a generated pass: its zone, its moves and those of its cam guide, and the way that guides
// on its track must make. `system` from 1; needles k1 to k2 are knitted, the guide goes from z1 to z2. `record` may
// be null; without motors it is not looked at.
#include "program/Tracks.h"

// Beside the bed guides wait in their traps: others on their tracks go no farther than to the first trap.
i32 before_Traps(i32 needle);

void knit_pass(PassType* pass, i32 system, i32 guide, i32 k1, i32 k2, i32 z1, i32 z2, T_YG_Conflicts* record);
void knit_pass_with_air(PassType* pass, i32 system, i32 guide, i32 k1, i32 k2, i32 z1, i32 z2,
                        T_YG_Conflicts* record);
// `weaver` knits with the guide; both go beyond the needles: it by e1 right and e2 left, the guide by e3 and e4.
void weaving_pass(PassType* pass, i32 system, i32 guide, i32 weaver, i32 k1, i32 k2, i32 e1, i32 e2, i32 e3,
                  i32 e4, T_YG_Conflicts* record);

// ---- Sinkers of a generated pass. mode: 1 jersey on the front bed, 2 on the back bed, 3 both beds.
i32 sinker_type(); // 0 none, 1 and 3 the bed is racked by half a needle for them, 2 they need no racking
u8 is_PressOn_Sinker_active();
u8 force_Adapt_Sinker(); // weaving guides need them
void SetDir_Sinker(i32 mode, PassType* pass);
void SetDir_Sinker_Weaving(PassType* pass);
void SetDir_Autostart_Sinker_All(i32 mode, PassType* pass); // when they are to work in generated programs
