#pragma once
// What holds and draws the fabric: the comb, and the take-down rollers that it passes between.
#include "Types.h"

void fabric_Build();
bool comb_Moves();    // looks again; true while it does
double comb_Height(); // 0 home, 100 over the needles
bool comb_Presses();  // with much torque, and does not move

void fabric_Output(u16 id, i32 level); // of a board switched, or turns the rollers
void rollers_Turned(double steps);     // by a move: forward closes them, backward opens them
void fabric_Pass(bool knitted);        // the carriage has turned
