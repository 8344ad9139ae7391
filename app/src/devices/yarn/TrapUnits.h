#pragma once
// Trap units: at an end of the needle bed two motors work all traps of that side. The movement motor moves the coupled
// traps between hold, open and cut. Which traps are coupled depends on the distance of the selection motor to the
// movement motor:
//
//      ... 9   8      7 | 6      5   4 ...     traps (right ones are counted from the inside)
//    -------------------+-------------------   selection - movement, in counts
//           1911   637  |  637   1911          the middle, the "hard point", couples all traps;
//                     4407                     between two pairs there is a band that couples none
//
// A unit works at once (main thread), or adds its moves to the pass being calculated, each sent when the one before has
// arrived. For the latter the caller sets T_YarnTrapUnit::pLink to where the first command belongs; reset_YT_action
// clears it.
#include "Types.h"
#include "records/YarnDevices.h"

void init_YT_Mot_Var();        // at the start: no unit is homed
void set_YT_Mot_static_mode(); // from now on both units work at once (pLink null)

i32 is_crabote(i32 movement, i32 selection); // coupled: -1 all, 0 none, else the trap's place from 1 on
// Homes a unit and moves all its traps to hold. 0, else the status of the first failure: the unit can't be used then.
i32 init_YT_motors(T_YarnTrapUnit& unit);
// Reads the motor positions from the boards. align: also moves all traps to hold.
i32 restore_YT_motors(T_YarnTrapUnit& unit, bool align);
i32 YarnTrap_Loop(); // test: opens and cuts with every trap of every unit once

// By trap number, 1.. right, 129.. left. 0, or the first failure; -1 without a unit that is homed.
i32 open_mot_trap(i32 trap);
i32 close_mot_trap(i32 trap); // to hold
i32 cut_mot_trap(i32 trap);   // and back to hold
