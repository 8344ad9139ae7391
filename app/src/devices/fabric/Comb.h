#pragma once
// The comb takes the fabric at the start of a piece: a torque motor lifts it from below between the needle
// beds, it hooks into the first courses, and draws them down until the take-down rollers reach them.
//
//   home      lower mark   under the bed   upper mark   over the bed          Comb.State
//    0    1       2              3              4             5               (-1 not known)
//
// There are four types (Comb.Type). Type 1 rises before the first pass and goes down with the first guide that
// knits; the others move when the program says so (DIR_COMB_MOVE). Their modules:
//
//   Comb.cpp             settings, pages, which programs suit it
//   Comb_Pass.cpp        commands of a pass
//   Comb_Move.cpp        its moves, followed by three inputs (bus reader)
//   exec/CombStart.cpp   before the first pass of a piece
//   Comb_Hand.cpp        moves outside runs: initialisation, test
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"

struct T_MsgRecord;

i32 init_Variables_Comb();
i32 update_Variables_Comb();
u8 Comb_Check();                                    // 1 = the loaded program or batch suits the comb
u8 is_comb_type_compatible(u8 machine, u8 program); // a program without comb suits none

// Calculation thread.
void begin_Comb_Run();                  // before the first pass of a program is calculated
void calc_Comb_Mvt(T_CmdEntry** tail);  // every pass
void calc_Comb_Blow(T_CmdEntry** tail); // the pass that presses off
void forget_Comb_Mvt();                 // the run is over: cancels delayed moves and time-outs

// Bus reader: the motors lose their power (torque 0), and go on later (the torque of before).
void rest_Comb();
void resume_Comb();

// Torque of a pass: so much per hundred needles of its fabric.
u16 get_Comb_Torque(const T_CmdStruct& pass, const T_ModDefParam& param);
T_CmdEntry* cmd_Comb_Torque(i32 buffer, i32 torque);                       // at once
i32 manage_Comb_Pos_Down(u64 slaves, u16 id, u16 level, T_MsgRecord* msg); // its inputs, while it goes down

// Main thread. Brings the comb home: 0 done, 1 it was there already, -1 given up or motor fault, else a status. `key`:
// the one pressed meanwhile, or KEY_NONE.
i32 init_Comb(u16* key);
i32 read_Comb_Home(); // 1 at home, 0 not, negative: no answer from its board, whose alarm is shown
u16 hmi_Init_Comb();
u16 hmi_Test_Mot_Comb();
u16 ctrl_Conf_Comb(u8* restart);
u16 ctrl_Const_Comb();
