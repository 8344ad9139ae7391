/*
 * Keeps a running record of the knitting: selections, switched outputs and motor moves go into the
 * last record of a deque until the carriage turns. A turn, or a cancel of a pass that has
 * selections, closes that record, hands it to noticed_Pass and needles_Pass, and opens the next
 * one. Selections sent ahead for the other direction wait in coming until passes_Turn moves them
 * over. work_Of turns the selections of a record into sets of needles.
 */
#include "Passes.h"
#include "Boards.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Fabric.h"
#include "Guides.h"
#include "Inputs.h"
#include "Needles.h"
#include "Noticed.h"
#include "Traps.h"
#include <map>
#include <utility>

using std::string, std::vector;

// Starts with one empty record, so passes.back() is valid from the beginning; begin_Pass adds a
// record before it drops the oldest.
std::deque<Sim_Pass>& passes = *new std::deque<Sim_Pass>{Sim_Pass{}};
static auto& coming = *new std::vector<Sim_Selection>; // for the other direction

void passes_Selection(u8 direction, const Sim_Selection& selection) {
    (direction == passes.back().direction ? passes.back().selections : coming).push_back(selection);
}
static void note(std::vector<Sim_Switching>& list, u16 id, i32 level) {
    if (list.size() < 10000) list.push_back({carriage_Count(), id, level});
}
void passes_Output(u16 id, i32 level) { note(passes.back().outputs, id, level); }
void passes_Move(u16 id, i32 target) { note(passes.back().moves, id, target); }

static void begin_Pass(u8 direction, vector<Sim_Selection> selections) {
    inputs_Changed();
    // The guides go before the traps, because a trap looks at where the guides stand when it takes
    // a yarn.
    guides_Turn();
    traps_Turn();
    Sim_Pass& last = passes.back();
    last.to = carriage_Count();
    noticed_Pass(last);
    needles_Pass(last);
    Sim_Pass next;
    next.number = last.number + 1;
    next.direction = direction;
    next.from = next.to = carriage_Count();
    next.selections = std::move(selections);
    passes.push_back(std::move(next));
    if (passes.size() > PASSES_KEPT) passes.pop_front();
}
void passes_Turn(u8 direction) {
    if (direction == passes.back().direction) return;
    fabric_Pass(!passes.back().selections.empty());
    begin_Pass(direction, std::exchange(coming, {}));
}
// A cancel in the present direction splits the pass: the next record keeps that direction, and
// coming stays for the real turn.
void passes_Cancel(u8 direction) {
    if (direction != passes.back().direction)
        coming.clear();
    else if (!passes.back().selections.empty())
        begin_Pass(direction, {}); // wherever the carriage goes now, it works no needle
}

// ---- Which needles a system works with

i32 selector_Shift(u8 code, bool back, u8 direction) {
    // Code 0x21 with direction 1 on the front bed gives SEL_TU_LR_S2_F: bit 0 tells tuck from
    // knit, the high four bits are the system.
    const string name = string("SEL_") + (code & 1 ? "TU" : "KN") + (direction ? "_LR_S" : "_RL_S") +
                        std::to_string(code >> 4) + (back ? "_B" : "_F");
    static auto& shifts = *new std::map<string, i32>;
    const auto known = shifts.find(name);
    if (known != shifts.end()) return known->second;
    return shifts[name] = config_Number("Selection", name, "SelCnt_Shift", 0);
}

Needle_Work work_Of(const Sim_Pass& pass, i32 system) {
    const size_t needles = static_cast<size_t>(size.Needles) + 1;
    Needle_Work work;
    for (vector<bool>* set : {&work.knit[0], &work.knit[1], &work.tuck[0], &work.tuck[1]})
        set->resize(needles);
    const Board* front = board_Find("CAR_Front");
    for (const Sim_Selection& selection : pass.selections) {
        if (selection.code >> 4 != system) continue;
        const bool back = front && selection.board != board_Tag(*front);
        vector<bool>& set = (selection.code & 1 ? work.tuck : work.knit)[back];
        const i32 first = selection.first - selector_Shift(selection.code, back, pass.direction) -
                          (back ? size.Offset_B : size.Offset_F);
        for (i32 i = 0; i <= selection.last - selection.first; ++i) {
            const size_t at = static_cast<size_t>(i / 8), n = static_cast<size_t>(first + i);
            // Bit i stands for needle first + i, lowest bit first: i = 10 is bit 2 of byte 1. A
            // negative needle becomes a huge size_t and fails the same test as one beyond the bed.
            if (at < selection.bits.size() && selection.bits[at] >> i % 8 & 1 && n < needles) set[n] = true;
        }
    }
    return work;
}
