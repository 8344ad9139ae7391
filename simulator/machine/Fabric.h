#pragma once
// What holds and draws the fabric: the comb, and the take-down rollers that it passes between.
#include "Types.h"

void fabric_Build();
bool comb_Moves();    // moves the comb on to the present time; true while it moves
double comb_Height(); // 0 home, 100 over the needles
bool comb_Presses();  // pushes with much torque against a stop
// Height of the comb's upper mark. The load-up's feet touch a comb that is above it.
constexpr double UPPER_MARK = 85;

void fabric_Output(u16 id, i32 level); // an output of a board has changed
void rollers_Turned(double steps);     // by a motor move: forward closes them, backward opens them
void fabric_Pass(bool knitted);        // the carriage has turned
