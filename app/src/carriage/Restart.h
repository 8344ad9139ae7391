#pragma once
// Gives up a spoiled piece and begins it again: the program ends with the next row to the right, an automatic start
// casts on, and the program starts anew. The spoiled piece isn't counted. Requested by the operator or by the knot
// sensor: bit STOP_AND_RESTART of Work.Stop.
#include "records/CmdStruct.h"

void toggle_Stop_And_Restart();            // the operator requests it, or takes the request back
bool get_Stop_And_Restart_Node_Absorbed(); // requested, and the knot has been knitted in
bool get_Stop_And_Restart();               // the same, or the new start is under way
void set_Stop_And_Restart(u8 active);      // calculation thread. 1: it begins; 0: done, the next knot counts
void forget_Stop_And_Restart();            // the run ends

// Input handler: the sensor at the yarns has seen a knot. It will be knitted in StopAndRestart.NbRowToWait rows later.
i32 manage_stop_and_restart_ext(u64 slaves, u16 id, u16 value, T_MsgRecord* message);
void count_Rows_ToKnot(const T_CmdStruct& pass); // bus reader, when the pass begins; the command lock is held
