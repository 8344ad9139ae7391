#include "Passes.h"
#include "Carriage.h"
#include "Devices.h"
#include "Guides.h"
#include "Noticed.h"
#include "Simulation.h"

std::deque<Sim_Pass>& passes = *new std::deque<Sim_Pass>{Sim_Pass{}};
static auto& coming = *new std::vector<Sim_Selection>; // for the other direction

void passes_Selection(u8 direction, const Sim_Selection& selection) {
    (direction == passes.back().direction ? passes.back().selections : coming).push_back(selection);
}
static void note(std::vector<Sim_Switching>& list, u16 id, i32 level) {
    if (list.size() < 10000) list.push_back({sim_Now(), carriage_Count(), id, level});
}
void passes_Output(u16 id, i32 level) { note(passes.back().outputs, id, level); }
void passes_Move(u16 id, i32 target) { note(passes.back().moves, id, target); }
void passes_Turn(u8 direction) {
    if (direction == passes.back().direction) return;
    devices_Pass();
    guides_Turn();
    Sim_Pass& last = passes.back();
    last.to = carriage_Count();
    noticed_Pass(last);
    Sim_Pass next;
    next.number = last.number + 1;
    next.direction = direction;
    next.from = next.to = carriage_Count();
    next.selections = std::move(coming);
    passes.push_back(std::move(next));
    coming.clear();
    if (passes.size() > PASSES_KEPT) passes.pop_front();
}
