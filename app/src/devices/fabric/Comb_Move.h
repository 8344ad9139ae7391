#pragma once
// For the comb's own modules: commands of its moves, and the answer handlers that start them. `buffer`: command buffer.
#include "comm/CmdNow.h"
#include "devices/fabric/Comb.h"

constexpr i32 COMB_HOME = 0, COMB_LOWER_MARK = 2, COMB_UNDER_BED = 3, COMB_UPPER_MARK = 4, COMB_OVER_BED = 5;

// Sets the direction, and the torque when that is answered.
T_CmdEntry* cmd_Comb_Drive(i32 buffer, u8 up, i32 torque);
void chain_Comb_Up(i32 buffer, T_Chain& chain);   // watches the inputs that the comb passes on its way up
void chain_Comb_Home(i32 buffer, T_Chain& chain); // drives the comb home from any place
// Drives the comb from over the bed into the fabric of the pass; `pos`: where the carriage is when it starts.
T_CmdEntry* cmd_Comb_Down(i32 buffer, const T_CmdStruct& pass, u16 pos = POS_NOW);
// Opens the take-down rollers and lets them turn freely, so that the comb passes between them; then sends `next`.
T_CmdEntry* cmd_Rollers_Open(i32 buffer, T_CmdEntry* next = nullptr);

// Answer handlers that start a move; the carriage waits until it is done. Bus reader.
i32 begin_Comb_Rise(T_CmdEntry*);      // over the bed; the rollers have stopped
i32 begin_Comb_Rise_Down(T_CmdEntry*); // over the bed and down into the fabric; the rollers have stopped
i32 begin_Comb_Lowering(T_CmdEntry*);  // down into the fabric
i32 begin_Comb_Dance(T_CmdEntry*);     // type 2: up from home and back, to shake yarn off (Comb_Move.cpp)

u16 get_Comb_Row();    // the row that the calculation has reached
bool has_Third_Mark(); // type 3 on some models: a third mark, next to home
