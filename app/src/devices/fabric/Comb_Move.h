#pragma once
// For the comb's own modules: how its moves are built, and the handlers that begin them.
#include "comm/CmdNow.h"
#include "devices/fabric/Comb.h"

constexpr i32 COMB_HOME = 0, COMB_LOWER_MARK = 2, COMB_UNDER_BED = 3, COMB_UPPER_MARK = 4, COMB_OVER_BED = 5;

// The direction, and the torque once that is answered.
T_CmdEntry* cmd_Comb_Drive(i32 build, u8 up, i32 torque);
void chain_Comb_Up(i32 build, T_Chain& chain);   // watches what it passes on its way up
void chain_Comb_Home(i32 build, T_Chain& chain); // home from wherever it is
// From over the bed into the fabric of the pass.
T_CmdEntry* cmd_Comb_Down(i32 build, const T_CmdStruct& pass, u16 pos = POS_NOW);
// The take-down rollers open and turn freely, so that the comb passes between them; `next` follows.
T_CmdEntry* cmd_Rollers_Open(i32 build, T_CmdEntry* next = nullptr);

// Answers that begin a move (bus reader): the rollers stand; the same, and the comb goes down again at once; any one,
// for the way down alone; the home input is no longer watched.
i32 begin_Comb_Rise(T_CmdEntry*);
i32 begin_Comb_Rise_Down(T_CmdEntry*);
i32 begin_Comb_Lowering(T_CmdEntry*);
i32 begin_Comb_Dance(T_CmdEntry*);

u16 get_Comb_Row();    // that the calculation has reached
bool has_Third_Mark(); // type 3 on some models: one mark more, next to home
