#pragma once
// A spoiled piece is given up: its program ends with the next row to the init side, an automatic start casts on anew,
// and the piece begins again. It isn't counted. The request is STOP_AND_RESTART of Work.Stop.
#include "records/CmdStruct.h"

void toggle_Stop_And_Restart();            // the operator gives up the piece, or thinks better of it
bool get_Stop_And_Restart_Node_Absorbed(); // asked for, and the knot lies in the fabric
bool get_Stop_And_Restart();               // the piece that has just ended, or parks, was given up
void set_Stop_And_Restart(u8 active); // calculation thread; 0: the next knot, if there is one, is waited for
void forget_Stop_And_Restart();       // the run ends

// The sensor at the yarns has seen a knot: it comes to the fabric after the rows of the settings. Input handler.
i32 manage_stop_and_restart_ext(u64 slaves, u16 id, u16 value, T_MsgRecord* message);
void count_Rows_ToKnot(const T_CmdStruct& pass); // bus reader, when the pass begins; the command lock is held
