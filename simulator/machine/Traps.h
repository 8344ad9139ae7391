#pragma once
// The yarn traps beside the bed. Each holds the yarn of the guide that rests at it. It is worked by a selector of the
// carriage that runs past, or by the trap unit of its side: it lets the yarn go, or takes the one that lies in it.
#include "Machine.h"

void traps_Build();
void traps_Selector(const Sim_Trap& switched); // a selector was switched beside the bed
void traps_Unit(u16 motor, i32 to);   // the movement shaft of a unit goes there, and what is coupled with it
void traps_Begin();                   // a run begins: yarns left loose before do not count
void traps_Fed(const Sim_Feed& feed); // a guide has knitted
// Guides that a run has brought to their trap, which does not hold their yarn. Between runs the operator sees to it.
std::vector<std::string> traps_Loose();
void traps_Turn(); // the guides that went along have arrived
