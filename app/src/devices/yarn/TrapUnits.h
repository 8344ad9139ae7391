#pragma once
// Trap units: at an end of the needle bed two motors work all traps of that side. The movement motor moves what is
// coupled to it between hold, open and cut; the selection motor couples by its distance to the movement motor:
//
//      ... 9   8      7 | 6      5   4 ...     traps (right ones are counted from the inside)
//    -------------------+-------------------   selection - movement, in counts
//           1911   637  |  637   1911          the middle, the "hard point", couples all;
//                     4407                     between two pairs there is a free band
//
// A unit works at once (main thread), or builds its moves into the pass being calculated, each sent when the one
// before has arrived: whoever wants that sets pLink, and takes it back afterwards.
#include "Types.h"
#include "records/YarnDevices.h"

void init_YT_Mot_Var();        // start: nothing is homed
void set_YT_Mot_static_mode(); // both units work at once

i32 is_crabote(i32 movement, i32 selection); // coupled: -1 all, 0 none, else the trap's place from 1 on
// Homes a unit and lays all its traps to hold. 0, else the status of the first failure: the unit is not usable.
i32 init_YT_motors(T_YarnTrapUnit& unit);
// Takes the positions back from the boards; align: all traps to hold as well.
i32 restore_YT_motors(T_YarnTrapUnit& unit, bool align);
i32 YarnTrap_Loop(); // every trap of every unit is opened and cut once

// By trap number, 1.. right, 129.. left. 0, or the first failure; -1 without a unit that is homed.
i32 open_mot_trap(i32 trap);
i32 close_mot_trap(i32 trap); // to hold
i32 cut_mot_trap(i32 trap);   // and back to hold
