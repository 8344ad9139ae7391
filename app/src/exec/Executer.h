#pragma once
// The running of the machine: the calculation thread turns a prepared run into carriage passes.
//
//   main thread        prepares `Work`, sets Work.RunCalc last
//   calculation thread manage_Work: chooses the pass generator and, pass after pass, calculates, waits until
//                      the reader has released the hand-over, sends, hands over
//   bus reader         executes: reversal, deceleration, release of the next hand-over
//
//      calculated            READ_NextIndex            READ_CurrentIndex
//      [ pass n + 2 ]  --->  [ pass n + 1 ]   --->     [ pass n ]  under the carriage
//                   waits for NEXT_OPEN  at the reversal
//
// READ_NextIndex: an index = that buffer waits for the reversal; NEXT_TAKEN = its pass has only begun;
// NEXT_OPEN = the pass has released the hand-over (its first position event), the next buffer may go out.
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Fabric.h"
#include "records/Sample.h"
#include "records/Work.h"

i32 calc_Run_Standard(); // generator of the run without a program: the carriage goes to and fro

// Fills CmdStruct[CmdManage.CALC_CurrentIndex] for one pass; nonzero while another pass follows.
inline i32 (*FnCalc)() = calc_Run_Standard;
inline T_SelSet* pSelSet = nullptr; // selection sets of the program being knitted

void clear_Work_Kind();   // no run is prepared
void* manage_Work(void*); // body of the calculation thread; ends when McState.Run is 0
// Knits a panel, after the generated program that leads to it, if one is needed. The panels are slots of `Sample`;
// oldPanel 0 = none was knitted before. 0 at its end or after a stop, else the run cannot go on.
i32 manage_Calculation(i16 oldPanel, i16 newPanel);
void reset_Pass_Ring();   // empties boards and buffers before a program is knitted
void seed_First_Buffer(); // fills buffer 0 as if it were the pass before the first one
void prepare_Buffer();    // goes on to the next buffer of the ring, and begins it
void begin_Buffer();      // empties it, turns it round, copies what carries over from the last pass
bool is_Run_Going();      // the run is not stopped, and the application doesn't end
