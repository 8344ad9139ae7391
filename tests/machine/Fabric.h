#pragma once
// What hangs on the needles, by what the machine has done with them.
#include "Machine_Fixture.h"

#include "Passes.h" // `passes`, which fixtures know as a local name

class Fabric {
    std::vector<bool> loops[2]; // front bed, back bed
    i32 seen = 0;

    void knit(const Sim_Pass& pass, i32 system) {
        const Needle_Work work = work_Of(pass, system);
        for (size_t n = 1; n < work.knit[0].size(); n++) {
            const bool yarn = std::any_of(pass.feeds.begin(), pass.feeds.end(), [&](const Sim_Feed& feed) {
                return feed.system == system && i32(n) >= feed.first && i32(n) <= feed.last;
            });
            for (size_t bed : {0, 1}) {
                const bool gives = work.knit[bed][n] && work.tuck[1 - bed][n];
                if (gives && loops[bed][n]) loops[1 - bed][n] = true;
                if (work.knit[bed][n]) loops[bed][n] = yarn && !gives;
            }
        }
    }

  public:
    // Also during a run; at least every 200 passes, which are all that the machine remembers.
    std::string needles() { // "101..200 301..400", whichever bed
        for (std::vector<bool>& bed : loops) bed.resize(static_cast<size_t>(Mc.NbNeedles) + 2);
        std::vector<Sim_Pass> made = sim_Passes();
        if (is_Machine_Running() && !made.empty()) made.pop_back(); // under way
        for (const Sim_Pass& pass : made) {
            if (pass.number <= seen) continue;
            seen = pass.number;
            for (i32 i = 1; i <= System.Nb; i++) knit(pass, pass.direction ? System.Nb + 1 - i : i);
        }
        std::string text;
        const auto has = [&](size_t n) { return loops[0][n] || loops[1][n]; };
        for (size_t n = 1; n < loops[0].size(); n++) {
            if (!has(n)) continue;
            text += (text.empty() ? "" : " ") + std::to_string(n);
            while (has(n + 1)) n++;
            text += ".." + std::to_string(n);
        }
        return text;
    }
};
inline std::string range(i32 first, i32 last) { return std::to_string(first) + ".." + std::to_string(last); }
