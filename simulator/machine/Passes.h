#pragma once
// What was knitted: one record a carriage pass, with the needles that the selectors were given every
// output that switched and every motor that moved. Tests read it; the oldest passes are forgotten.
#include "Machine.h"
#include <deque>

constexpr size_t PASSES_KEPT = 200;
extern std::deque<Sim_Pass>& passes;

void passes_Selection(u8 direction, const Sim_Selection& selection); // may belong to the next pass
void passes_Output(u16 id, i32 level);
void passes_Move(u16 id, i32 target);
void passes_Turn(u8 direction);
