#pragma once
// Writes passes that take yarn guides to the edges of the next work; their directions alternate. For Edges.cpp and
// EdgesArticles.cpp.
#include "exec/sequences/Courses.h"
#include "exec/sequences/Edges.h"
#include "records/Sides.h"

struct T_Edges {
    i32 First, Last; // the needles to clear, wider while the bed is racked
    i16* Positions;  // where each guide is to stand at the end
    i16 Now[YG_MAX]; // where it stands after the passes written so far
    i32* Parity;
    T_RackStep Rack;
    T_YG_Conflicts Conflicts;
    PassType Pass;     // being written
    i32 Coded = 0;     // number of passes written
    i32 Taken[2] = {}; // number of places taken at the right and the left edge
};
void begin_Edges(T_Edges& edges, i32 first, i32 last, i32* parity, i16* positions, u8 step_racking);
void code(T_Edges& edges, i32 sinker); // writes the pass, and begins the next one in the other direction
// Writes a pass for moves that had none, and one more if the last pass has run to the left.
void end_Edges(T_Edges& edges, bool written);

// Chooses the guide that covers the old fabric. 0 = there is none: then Now[0] is the middle of the needles.
i32 choose_Cover(T_Edges& edges, i32 cover_first, i32 cover_last, bool two_articles);
inline bool is_Before_Traps(i32 side, i16 pos) { return !is_Past(side, pos, end_Of(side).trap_Limit()); }
bool park(T_Edges& edges, i32 guide, i32 side); // chooses the next place at that edge; false = no room
void arrive(T_Edges& edges, i32 guide);         // the passes written so far take the guide to its place
void carry_Cams(T_Edges& edges);                // gives cam guides places beside their guides
