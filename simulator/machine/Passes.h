#pragma once
// What was knitted: one record per pass of the carriage, with the needles sent to the selectors, every output that
// switched and every motor that moved. Tests read it; only the last PASSES_KEPT are kept.
#include "Machine.h"
#include <deque>

constexpr size_t PASSES_KEPT = 200;
extern std::deque<Sim_Pass>& passes;

void passes_Selection(u8 direction, const Sim_Selection& selection); // may belong to the next pass
void passes_Output(u16 id, i32 level);
void passes_Move(u16 id, i32 target);
void passes_Turn(u8 direction);
// Cancelled commands: those of the present pass end it here; else drops what was sent for the next one.
void passes_Cancel(u8 direction);

// The counters of the selectors are ahead of the needles, each by its own shift.
i32 selector_Shift(u8 code, bool back, u8 direction);

// What one system (from 1) does with the needles in a pass.
struct Needle_Work {                    // by needle
    std::vector<bool> knit[2], tuck[2]; // front bed, back bed
    bool works(size_t n) const { return knit[0][n] || knit[1][n] || tuck[0][n] || tuck[1][n]; }
    // A needle that gives its stitch to the one opposite takes no yarn: one of them knits, the other one tucks.
    bool stitches(size_t n) const {
        return works(n) && !(knit[0][n] && tuck[1][n]) && !(knit[1][n] && tuck[0][n]);
    }
};
Needle_Work work_Of(const Sim_Pass& pass, i32 system);
