#pragma once
// Shared by the files that bring guides into their traps and out of them (ToTrap*.cpp, FromTrap*.cpp). Calculation
// thread.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Sides.h"

// ---- Inserted passes: the program doesn't know of them, and nothing is knitted
// kind: STEP_... (program/Image.h). takeDown: its speed, null = it stays as it is.
void begin_TrapPass(u8 kind, T_ModDefParam* takeDown = nullptr);
void end_TrapPass(bool goesOn, T_CmdEntry** tail); // after the moves of the guides; the load-up stays raised

// ---- Guides that must go into a trap on the side to which the pass runs
struct T_ToTrap_List {
    i32 Guide[YG_MAX] = {}, Nb = 0; // first `Working` ones, then the others, the outermost trap first
    i32 Working = 0;                // how many follow a system of the pass anyway
    i32 take(i32 place);            // removes the guide at that place and returns it
};
T_ToTrap_List sort_YG_ToTrap(i32 movement);

// ---- Motorised guides
// Their guide goes into the trap: opened once more, the trap would let its yarn go.
void forget_Opening(i32 trap);
// The guide follows a system of the pass into its trap.
void calc_YG_Mvt_Sync_To_Trap(i32 system, i32 guide);
// While an object lives the guide follows the carriage at the distance that the traps need; 0 = no guide.
struct T_OnTrap_Offsets {
    const i32 Guide;
    explicit T_OnTrap_Offsets(i32 guide);
    ~T_OnTrap_Offsets();
    T_OnTrap_Offsets(const T_OnTrap_Offsets&) = delete;
    T_OnTrap_Offsets& operator=(const T_OnTrap_Offsets&) = delete;
};

// Moves while the carriage stands. A cam guide goes along with its guide.
T_YG* cam_Of(const T_YG& guide); // null: the guide has none in service, and moves alone
// After command `last` the picker moves out of the guides' way. Returns its last command; without a picker `last`.
T_CmdEntry* clear_Picker(i32 side, u16 motor, T_CmdEntry* last);
struct T_Moves { // first and last command of a sequence
    T_CmdEntry *First, *Last;
};
