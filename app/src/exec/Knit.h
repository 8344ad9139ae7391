#pragma once
// The pass interpreter: turns one traverse of the knitting program into the commands of one carriage pass.
// Calculation thread only; it fills CmdStruct[CmdManage.CALC_CurrentIndex]. The order in which it calls the
// device calculators is a contract: each appends its commands to the chain and reads what earlier ones set.
//
// Chain: the first command of a pass is its release event (calc_Pos_sendNextBuffer); every later builder gets
// the address of the chain's tail, links its commands behind it and moves it on.
#include "Types.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/TrapSelection.h"
#include "records/CmdStruct.h"

// Guides on their way out of and into their traps. The directives put guides into YG_Trap (0 = free place)
// and start the sequence of solenoid guides with FromTrap_Step = FROM_TRAP_CARRY.
inline i32 FromTrap_Step = FROM_TRAP_NONE; // T_FromTrapStep
inline i32 ToTrap_Step = TO_TRAP_NONE;     // T_ToTrapStep
inline i32 ToTrap_Side = 0;
inline u16 YG_Trap[4] = {};

i32 calc_Knit(); // 1 = another pass follows

// KnitTags.cpp: what the tags of the present step say, and the speeds and torques that hold without them.
void set_Default_Params(T_CmdStruct& pass);
void read_Tags(T_CmdStruct& pass);
// Selects machine needles on one bed: those that are marked in selection `set` of pSelSet. System from 0.
void select_Needles(T_CmdStruct& pass, i32 system, bool front, bool tuck, i32 set, i32 first, i32 last);

// The event that releases the next buffer; it begins the chain.
void calc_Pos_sendNextBuffer(T_CmdEntry** tail);
// Events near and at the end of the pass: slow down, reverse, or end the work (`goesOn` 0).
void calc_EndOfPass(u8 kind, u8 goesOn, T_CmdEntry** tail);
// When the end of the program's last pass is calculated: true = a press-off follows. After a program with comb the
// fabric stays on the needles while a guide stands beside it; then the run ends after this piece (Work.Comb_Holds).
bool settle_ProgramEnd();
// Stitch, cams, sinkers and brushes of every system, in the order in which the systems meet the needles.
void calc_System_Mvt(T_CmdEntry** tail);
