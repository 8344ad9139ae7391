#pragma once
// Yarn traps (devices/yarn/YarnTraps.h) in a pass: they cut, hold or release yarns, and guides go into them and come
// out. Each function works on the pass being calculated. Calculation thread.
#include "Types.h"
#include "records/CmdStruct.h"

void calc_YarnTrap_State_2_Open();       // first: traps that the program asks to open count as not ready
i32 calc_YG_Trap_Sel(T_CmdEntry** tail); // works the requested traps on the side to which the pass runs
// Switches a selector of a system on where the trap's zone begins, or off where it ends, and widens the pass to there.
// choice: first or second selector of the system.
i32 cmd_Sel_YarnTrap(i32 buffer, T_CmdEntry** tail, i32 system, i32 choice, i32 trap, u8 on);

// ---- Guides into their traps (ToTrap.cpp says how)
enum T_ToTrapStep : i32 { // the way to the traps
    TO_TRAP_NONE,
    TO_TRAP_CHOOSE,   // in a regular pass: one or two guides are chosen and wait near their traps
    TO_TRAP_APPROACH, // short pass on the side of the traps: room for the picker
    TO_TRAP_ENTER,    // pass towards the traps: the guides go in
    TO_TRAP_NEXT,     // short pass: more guides of the group wait
    TO_TRAP_LAST,     // two more short passes when the program has ended
    TO_TRAP_LAST_BACK,
    TO_TRAP_UNIT // after the moves of a regular pass towards a motorised trap unit: all at the reversal
};
// Calculates a step and returns the next one. more: the program goes on. sides: set to the sides where guides go in, a
// mask of 1 right, 2 left.
i32 calc_YG_ToTrap(i32 step, i32 more, i32* sides);
bool wait_For_Traps(); // solenoid guides have not gone into their traps yet
// TO_TRAP_UNIT: a trap unit on the side to which the pass runs takes all guides in. Guides without a trap go home.
i32 calc_YG_ToTrap_Unit();

// ---- Guides out of their traps
enum T_FromTrapStep : i32 { // the way of solenoid guides out of their traps, in inserted passes
    FROM_TRAP_NONE,
    FROM_TRAP_CARRY,     // short pass that takes one or two of them along
    FROM_TRAP_BACK_MORE, // empty pass back: others wait
    FROM_TRAP_BACK,      // empty pass back
    FROM_TRAP_FINISH,    // the next regular pass goes on with them
    FROM_TRAP_SELECT     // ... and opens their traps
};
i32 calc_YG_Out_FromTrap(i32 step, u16* guides); // solenoid guides, up to four; next step
// Motorised guides leave their traps before the pass, as the program has asked; not on a side where others go in (step
// and sides of calc_YG_ToTrap).
void calc_YG_Mot_FromTrap(i32 step, i32 sides);
