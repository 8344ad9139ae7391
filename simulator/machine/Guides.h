#pragma once
// The yarn guides on their rails, of both kinds: those with a motor of their own, and those that a solenoid of
// the carriage takes along. Places are millimetres, as the carriage's; two guides can share a rail.
//
//   traps     bed, needle 1 ... needle N     traps            each guide starts at its trap
//   |||||     ==========================     |||||
#include "Types.h"
#include <string>
#include <vector>

struct Guide {
    i32 number = 0;            // from 1
    std::string name, feeders; // "3 4"
    bool right = false;
    bool cam = false;    // a cam guide: carries the guide beside it, has no yarn
    bool popup = false;  // a cam guide for a popup guide
    i32 carried_By = 0;  // its cam guide, 0 none
    i32 rail_Mate = 0;   // the guide that shares its rail, 0 none
    u16 motor = 0;       // 0: it has none
    u16 output = 0;      // of system 1, for a guide without motor; that of system 2 lies 100 higher
    double trap = 0;     // its place
    double x = 0;        // without motor: where it stands, or stood when it was taken along
    double taken_At = 0; // the carriage's place then
    i32 taken_By = -1;   // system, from 0
    bool held = false;   // taken along since the pass before, the solenoid still on
};

void guides_Build();
const std::vector<Guide>& guides_All();
Guide* guide_Find(const std::string& name); // as programs call it; null = none
Guide* guide_OfMotor(u16 id);

double guide_X(const Guide& guide);
double trap_X(i32 number); // middle; 1 and on at the right, 129 and on at the left
double rail_End_R();       // beyond the outermost traps
double rail_End_L();
void guide_Push(Guide& guide, double x); // by hand
void guides_Output(u16 id, bool on);     // a solenoid of the carriage
void guides_Turn();                      // at each reversal of the carriage
bool guides_Seen(bool left);             // one stands in front of the sensor at that end of the bed
void guide_Arrived(const Guide& guide);  // after a move: notices guides that meet

// Motor steps grow to the left; a right guide has its zero right of the bed, a left one left of it.
double x_of_Steps(const Guide& guide, double steps);
double steps_of_X(const Guide& guide, double x);

i32 systems_Nb();
double system_Centre(i32 system); // from 1: how far the carriage's needle 0 is ahead of it

// Notes that a guide has run with the carriage from one place to another and fed the system nearest to it. ahead: mm
// from the guide to the carriage's needle 0. broken_Off: the way ended early, and the yarn reaches to the system.
void guide_Fed(const Guide& guide, double from, double to, double ahead, bool broken_Off = false);
