#pragma once
// A spoiled piece is given up: its program ends with the next row to the init side, an automatic start casts on anew,
// and the piece begins again. It isn't counted. The request is STOP_AND_RESTART of Work.Stop.
#include "records/CmdStruct.h"

void toggle_Restart();    // the operator gives up the piece, or thinks better of it
bool is_Restart_Due();    // asked for, and the knot lies in the fabric
bool is_Piece_Given_Up(); // the one that has just ended, or parks
void end_Restart_Request();

// The sensor at the yarns has seen a knot: it comes to the fabric after the rows of the settings. Input handler.
i32 manage_YarnKnot(u64 slaves, u16 id, u16 value, T_MsgRecord* message);
void count_Rows_ToKnot(const T_CmdStruct& pass); // bus reader, when the pass begins
