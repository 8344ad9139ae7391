#pragma once
// The loops on the needles of both beds.
#include "Types.h"
#include <algorithm>
#include <bitset>
#include <string>

struct Sim_Pass;

struct Needles {
    enum { FRONT, BACK };
    std::bitset<1352> Loop[2]; // by needle

    void put(i32 first, i32 last, size_t bed = FRONT) {
        for (i32 n = std::max(0, first); n <= std::min(1351, last); ++n)
            Loop[bed][static_cast<size_t>(n)] = true;
    }
    void knit(size_t bed, size_t n, bool yarn) { Loop[bed][n] = yarn; } // without yarn its loop falls off
    void tuck(size_t bed, size_t n, bool yarn) { Loop[bed][n] = Loop[bed][n] || yarn; }
    void give(size_t bed, size_t n) { // to the needle opposite
        tuck(1 - bed, n, Loop[bed][n]);
        Loop[bed][n] = false;
    }
    std::string ranges(i32 bed = -1) const; // "101..200 301..400"; -1 whichever bed
};

void needles_Pass(const Sim_Pass& pass); // after each pass
const Needles& needles_Held();           // needles that have worked since a run began on an empty bed
void needles_Begin();                    // at the start of a run
Needles needles_Now();                   // includes the last pass once the carriage is beside the needles
