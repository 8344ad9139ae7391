#pragma once
// The yarn traps that act in a pass. Calculation thread.
#include "Types.h"
#include "records/CmdStruct.h"

void calc_YarnTrap_State_2_Open();       // first: traps that are asked to open are not at rest
i32 calc_YG_Trap_Sel(T_CmdEntry** tail); // cuts or opens those of the side that the pass runs to
// One selector of a system goes on where the trap's zone begins, off where it ends; the pass reaches that far.
i32 cmd_Sel_YarnTrap(i32 buffer, T_CmdEntry** tail, i32 system, i32 choice, i32 trap, u8 on);

enum T_FromTrapStep : i32 { // the way of solenoid guides out of their traps, in inserted passes
    FROM_TRAP_NONE,
    FROM_TRAP_CARRY,     // short pass that takes one or two of them along
    FROM_TRAP_BACK_MORE, // empty pass back: others wait
    FROM_TRAP_BACK,      // empty pass back
    FROM_TRAP_FINISH,    // the next regular pass goes on with them
    FROM_TRAP_SELECT     // ... and opens their traps
};
i32 calc_YG_Out_FromTrap(i32 step, u16* guides); // solenoid guides, up to four; next step
// Motorised guides that the program asks out of their traps leave before the pass, but on the sides where others go in
// (step, sides: of the way to the traps).
void calc_YG_Mot_FromTrap(i32 step, i32 sides);
