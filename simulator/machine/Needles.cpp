/*
 * Works out which needles hold loops by replaying each pass on the kept needles, system by system.
 * A finished pass changes them for good through needles_Pass, while needles_Now replays the last
 * one on a copy. Both also mark the worked needles in `held`, which needles_Begin empties only
 * when neither bed has a loop.
 */
#include "Needles.h"
#include "Carriage.h"
#include "Guides.h"
#include "Kept.h"
#include "Noticed.h"
#include "Passes.h"
#include "Simulation.h"

std::string Needles::ranges(i32 bed) const {
    const auto loops = bed < 0 ? Loop[FRONT] | Loop[BACK] : Loop[bed];
    std::string text;
    for (size_t n = 0; n < loops.size(); ++n) {
        if (!loops[n]) continue;
        text += (text.empty() ? "" : " ") + std::to_string(n);
        while (n + 1 < loops.size() && loops[n + 1]) ++n;
        // A lone needle 7 gives "7..7".
        text += ".." + std::to_string(n);
    }
    return text;
}

static Needles& needles = kept().needles;
static auto& held = *new Needles;

static void knit(Needles& on, const Sim_Pass& pass) {
    if (pass.selections.empty()) return;
    for (i32 i = 1; i <= systems_Nb(); ++i) { // as the needles meet them
        // With three systems, direction 0x80 takes them as 3, 2, 1.
        const i32 system = pass.direction ? systems_Nb() + 1 - i : i;
        const Needle_Work work = work_Of(pass, system);
        for (size_t n = 1; n < work.knit[0].size(); ++n) {
            if (!work.works(n) || !is_Passed(pass, system, static_cast<i32>(n))) continue;
            const bool yarn = is_Fed(pass, system, static_cast<i32>(n));
            held.Loop[0][n] = true;
            // Knitting on one bed while the other tucks at the same needle is a transfer, so it
            // must be tested first and the tuck is not done again for the other bed.
            for (const size_t bed : {0, 1})
                if (work.knit[bed][n] && work.tuck[1 - bed][n])
                    on.give(bed, n);
                else if (work.knit[bed][n])
                    on.knit(bed, n, yarn);
                else if (work.tuck[bed][n] && !work.knit[1 - bed][n])
                    on.tuck(bed, n, yarn);
        }
    }
}

void needles_Pass(const Sim_Pass& pass) { knit(needles, pass); }
const Needles& needles_Held() { return held; }
void needles_Begin() {
    if (needles.Loop[0].none() && needles.Loop[1].none()) held = {};
}
Needles needles_Now() {
    Needles now = needles;
    // Moving or still over the needles, the carriage has not finished its pass, so that pass is
    // left out.
    if (carriage_Speed() != 0 || (carriage_X() > 0 && carriage_X() < x_of_Needle(size.Needles))) return now;
    Sim_Pass pass = passes.back(); // this pass is over, though the carriage has not turned yet
    pass.to = carriage_Count();
    knit(now, pass);
    return now;
}
std::string sim_Fabric() {
    const Sim_Access access;
    return needles_Now().ranges();
}
