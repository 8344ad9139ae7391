#pragma once
// Turns one step of the knitting program into the commands of one carriage pass. Calculation thread only; it fills
// calc_Pass(), the buffer of that pass. Each device appends its commands in turn. The order is fixed, because a device
// reads what those before it have set.
//
// The commands form a chain. `tail` is the address of a pointer to its last command: a function links its commands
// behind that one and moves the pointer on. calc_Pos_sendNextBuffer begins the chain.
#include "Types.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/TrapSelection.h"
#include "records/CmdStruct.h"

// Solenoid guides on their way out of their traps. A directive notes a guide in YG_Trap (0 = free place) and sets the
// step to FROM_TRAP_CARRY: before the program goes on, inserted passes take the guides out.
inline i32 FromTrap_Step = FROM_TRAP_NONE; // T_FromTrapStep
inline u16 YG_Trap[4] = {};

i32 calc_Knit(); // 1 = another pass follows

// KnitTags.cpp
void set_Default_Params(T_CmdStruct& pass); // speeds and torques that hold unless a tag names others
void read_Tags(T_CmdStruct& pass);          // needles, cams, stitches, guides and speeds of the present step
// Selects machine needles on one bed: those that are marked in selection `set` of pSelSet. System from 0.
void select_Needles(T_CmdStruct& pass, i32 system, bool front, bool tuck, i32 set, i32 first, i32 last);

// The place of the carriage from which on the commands of the next pass may be sent (send_NextCmdStruct).
void calc_Pos_sendNextBuffer(T_CmdEntry** tail);
// Events near and at the end of the pass: slow down, reverse, or end the work (`goesOn` 0).
void calc_EndOfPass(u8 kind, u8 goesOn, T_CmdEntry** tail);
// When the end of the program's last pass is calculated: true = a press-off follows. After a program with comb the
// fabric stays on the needles while a guide stands beside it; then the run ends after this piece (Work.Comb_Holds).
bool settle_ProgramEnd();
// Stitch, cams, sinkers and brushes of every system, in the order in which the systems meet the needles.
void calc_System_Mvt(T_CmdEntry** tail);
