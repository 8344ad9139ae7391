#include "Noticed.h"
#include "Boards.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Guides.h"
#include "Inputs.h"
#include "Passes.h"
#include "Simulation.h"
#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <map>

using std::string, std::vector;

static auto& lines = *new vector<string>;
const vector<string>& noticed_All() { return lines; }

void notice(const char* format, ...) {
    char what[200];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(what, sizeof what, format, arguments);
    va_end(arguments);
    const string line = "pass " + std::to_string(passes.back().number) + ": " + what;
    if (lines.size() >= 1000 || std::find(lines.begin(), lines.end(), line) != lines.end()) return;
    lines.push_back(line);
    if (!sim_InRoom()) return;
    if (FILE* log = std::fopen("/var/log/machine.log", "a")) {
        std::fprintf(log, "%s\n", line.c_str());
        std::fclose(log);
    }
}

// ---- Which needles a system works with

struct Work {                      // by needle
    vector<bool> knit[2], tuck[2]; // front bed, back bed
    bool works(size_t n) const { return knit[0][n] || knit[1][n] || tuck[0][n] || tuck[1][n]; }
    // A needle that gives its stitch to the one opposite takes no yarn: one of them knits, the other one tucks.
    bool stitches(size_t n) const {
        return works(n) && !(knit[0][n] && tuck[1][n]) && !(knit[1][n] && tuck[0][n]);
    }
};

// The counters of the selectors are ahead of the needles, each by its own shift.
static i32 selector_Shift(const Sim_Selection& selection, bool back, u8 direction) {
    const i32 system = selection.code >> 4;
    const string name = string("SEL_") + (selection.code & 1 ? "TU" : "KN") +
                        (direction ? "_LR_S" : "_RL_S") + std::to_string(system) + (back ? "_B" : "_F");
    static auto& shifts = *new std::map<string, i32>;
    const auto known = shifts.find(name);
    if (known != shifts.end()) return known->second;
    return shifts[name] =
               config_Number("Selection", name, "SelCnt_Shift", 0) + (back ? size.Offset_B : size.Offset_F);
}

static Work work_Of(const Sim_Pass& pass, i32 system) {
    const size_t needles = static_cast<size_t>(size.Needles) + 1;
    Work work;
    for (vector<bool>* set : {&work.knit[0], &work.knit[1], &work.tuck[0], &work.tuck[1]})
        set->resize(needles);
    const Board* front = board_Find("CAR_Front");
    for (const Sim_Selection& selection : pass.selections) {
        if (selection.code >> 4 != system) continue;
        const bool back = front && selection.board != (front->AdFn << 5 | front->BN);
        vector<bool>& set = (selection.code & 1 ? work.tuck : work.knit)[back];
        const i32 first = selection.first - selector_Shift(selection, back, pass.direction);
        for (i32 i = 0; i <= selection.last - selection.first; ++i) {
            const size_t at = static_cast<size_t>(i / 8), n = static_cast<size_t>(first + i);
            if (at < selection.bits.size() && selection.bits[at] >> i % 8 & 1 && n < needles) set[n] = true;
        }
    }
    return work;
}

static double needle_Under(i32 system, i32 count) {
    return (x_of_Count(count) - system_Centre(system)) / x_of_Needle(1);
}

// ---- Rules about a whole pass

static void stitches_without_Yarn(const Sim_Pass& pass, i32 system, const Work& work) {
    static bool guides_Work; // a machine whose guides nobody moves has nothing to say about them
    guides_Work |= !pass.feeds.empty();
    if (!guides_Work) return;
    const auto [from, to] = std::minmax(needle_Under(system, pass.from), needle_Under(system, pass.to));
    i32 first = 0, last = 0;
    for (i32 n = 1; n <= size.Needles; ++n) {
        if (!work.stitches(static_cast<size_t>(n)) || n < from || n > to) continue;
        if (std::any_of(pass.feeds.begin(), pass.feeds.end(), [=](const Sim_Feed& feed) {
                return feed.system == system && n >= feed.first - 1 && n <= feed.last + 1;
            }))
            continue;
        if (first == 0) first = n;
        last = n;
    }
    if (first) notice("system %d forms stitches without yarn on needles %d to %d", system, first, last);
}

static void yarn_without_Stitches(const Sim_Pass& pass, i32 system, const Work& work) {
    for (const Sim_Feed& feed : pass.feeds) {
        if (feed.system != system || feed.last - feed.first < 3) continue;
        bool any = false;
        for (i32 n = std::max(1, feed.first); n <= std::min(size.Needles, feed.last); ++n)
            any |= work.works(static_cast<size_t>(n));
        if (!any)
            notice("guide %s brings yarn to system %d, which does not knit, on needles %d to %d",
                   feed.name.c_str(), system, feed.first, feed.last);
    }
}

static constexpr void (*PASS_RULES[])(const Sim_Pass&, i32 system, const Work&) = {stitches_without_Yarn,
                                                                                   yarn_without_Stitches};

void noticed_Pass(const Sim_Pass& pass) {
    if (pass.selections.empty() && pass.feeds.empty()) return;
    for (i32 system = 1; system <= systems_Nb(); ++system) {
        const Work work = work_Of(pass, system);
        for (const auto rule : PASS_RULES) rule(pass, system, work);
    }
}

// ---- Cams, sinkers and stitch motors change beside the needles

void noticed_Switching(u16 id) {
    const char* name = get_Component_Name(id);
    const char* system = std::strstr(name, "_S");
    while (system && (system[2] < '1' || system[2] > '3' || system[3] != '_'))
        system = std::strstr(system + 1, "_S");
    if (!system || carriage_Speed() == 0) return;
    for (const char* kind : {"TRANSF_CMD", "CAM_", "SINKER_CMD", "STITCH_"}) {
        if (std::strncmp(name, kind, std::strlen(kind)) != 0) continue;
        const i32 s = system[2] - '0',
                  under = static_cast<i32>(std::lround(needle_Under(s, carriage_Count())));
        const Work work = work_Of(passes.back(), s);
        const auto works = [&](i32 from, i32 to) {
            for (i32 n = std::max(1, from); n <= std::min(size.Needles, to); ++n)
                if (work.works(static_cast<size_t>(n))) return true;
            return false;
        };
        if (works(1, under) && works(under, size.Needles))
            notice("%s changes while system %d stands over needle %d", name, s, under);
    }
}
