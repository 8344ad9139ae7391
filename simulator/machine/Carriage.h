#pragma once
// The carriage. Its place is measured in millimetres to the left of needle 0; the boards count it in their
// own scale. Left = growing, direction 0; right = falling, direction 0x80.
//
//   hard stop  CAR_INIT      needle 1 ... needle N     selection ends     CAR_END  hard stop
//   --|-----------|-------------|============|-----------------|-------------|--------|-----> mm
//                 right travel limit                                left travel limit
#include "Types.h"
#include "records/Machine.h"
#include <functional>

struct Machine_Size {
    i32 Gauge;              // needles per inch
    i32 Needles;            // of a bed
    i32 SelCnt_Dist;        // needles from the end of the bed to the end of selection
    i32 Extend_R, Extend_L; // mm of travel beyond the bed
    i32 Per_Needle;         // counts
    i32 Model;              // T_Model
    i32 Offset_F, Offset_B; // of the selection counters, needles
    i32 Shift;              // needles from their sensor to the first selector
    i32 Traps_R, Traps_L;
};
extern Machine_Size size; // from config.txt

void carriage_Build();

double carriage_X();     // mm
double carriage_Speed(); // mm/s, to the left
i32 carriage_Count();    // as the boards count
i32 carriage_Raw();      // counts of the encoder itself
double x_of_Count(i32 count);
double x_of_Needle(double needle);
double mm_per_Count();
double x_of_Init(); // edge of the sensor at the right end

void carriage_Drive(double mm_per_s); // speeds up or slows down to it
void carriage_Place(double x);        // put there by hand
void carriage_Found(double x);        // stands there after a power cut; the boards count from 0
// The boards get a new scale, in which the carriage now stands at `reference`.
void carriage_Scale(i32 reference, i32 factor, i32 shift);
// Calls `act` once the carriage stands, at once if it does; also when a new drive command comes first.
void carriage_WhenStopped(std::function<void()> act);

// Calls `act` once the carriage is at x or beyond it in that direction, at once if it already is. carriage_Forget
// drops all calls with that tag.
void carriage_Await(double x, bool to_left, u32 tag, std::function<void()> act);
void carriage_Forget(u32 tag);

extern bool carriage_Overrun; // whether the carriage trips CAR_OVER_RUN at its hard stops
