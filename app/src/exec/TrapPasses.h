#pragma once
// Between the files that bring guides into and out of their traps; calculation thread.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Sides.h"

// ---- Inserted passes: the program doesn't know of them, and nothing is knitted
void begin_TrapPass(u8 kind, T_ModDefParam* takeDown = nullptr);
void end_TrapPass(bool goesOn, T_CmdEntry** tail); // behind the moves of the guides; the load-up keeps away

// ---- Who is to go into a trap of the side that the pass runs to
constexpr i32 TO_CUT = 1, TO_HOLD = 2; // T_YG::Trap.Mvt, and the trap's state afterwards
struct T_ToTrap_List {
    i32 Guide[YG_MAX] = {}, Nb = 0; // the outermost trap first
    i32 Working = 0;                // before these stand solenoid guides that the pass takes along anyway
    i32 take(i32 place);
};
T_ToTrap_List sort_YG_ToTrap(i32 movement);

// ---- Motorised guides
// With a system of the pass into its trap.
void calc_YG_Mvt_Sync_To_Trap(i32 system, i32 guide);
// As long as it lives the guide follows the carriage at the distance that the traps need; 0 = no guide.
struct T_OnTrap_Offsets {
    const i32 Guide;
    explicit T_OnTrap_Offsets(i32 guide);
    ~T_OnTrap_Offsets();
    T_OnTrap_Offsets(const T_OnTrap_Offsets&) = delete;
    T_OnTrap_Offsets& operator=(const T_OnTrap_Offsets&) = delete;
};

// Moves while the carriage stands. A cam guide goes along with its guide.
T_YG* cam_Of(const T_YG& guide); // null: it is moved alone
// Behind `last` the picker lets the guides by and waits where they leave it room: its last command.
T_CmdEntry* clear_Picker(i32 side, u16 motor, T_CmdEntry* last);
struct T_Moves {
    T_CmdEntry *First, *Last;
};
