#include "Noticed.h"
#include "Carriage.h"
#include "Guides.h"
#include "Inputs.h"
#include "Motors.h"
#include "Passes.h"
#include "Simulation.h"
#include "records/Work.h"
#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <map>
#include <set>
#include <utility>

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

static double needle_Under(i32 system, i32 count) {
    return (x_of_Count(count) - system_Centre(system)) / x_of_Needle(1);
}

// ---- Rules about a whole pass

bool is_Fed(const Sim_Pass& pass, i32 system, i32 needle) {
    return std::any_of(pass.feeds.begin(), pass.feeds.end(), [=](const Sim_Feed& feed) {
        return feed.system == system && needle >= feed.first - 1 && needle <= feed.last + 1;
    });
}

// A pass that was given up ends where the carriage stood.
bool is_Passed(const Sim_Pass& pass, i32 system, i32 needle) {
    const auto [from, to] = std::minmax({needle_Under(system, pass.from), needle_Under(system, pass.to)});
    return needle >= from && needle <= to;
}

// A needle that knits without yarn loses its loop. One that tucks keeps it: needles do so before a transfer. Fabric is
// also knitted off in this way on purpose, so tests may allow what this rule finds; the next one finds only faults.
static void stitches_without_Yarn(const Sim_Pass& pass, i32 system, const Needle_Work& work) {
    static bool guides_Work; // false in tests that never move a guide: there no needle gets yarn
    guides_Work |= !pass.feeds.empty();
    if (!guides_Work) return;
    i32 first = 0, last = 0;
    for (i32 n = 1; n <= size.Needles; ++n) {
        const size_t at = static_cast<size_t>(n);
        if (!work.stitches(at) || !(work.knit[0][at] || work.knit[1][at])) continue;
        if (is_Fed(pass, system, n) || !is_Passed(pass, system, n)) continue;
        for (const Guide& guide : guides_All()) // those without motor stand where the operator has left them
            if (guide.motor && !guide.cam && std::abs(guide_X(guide) / x_of_Needle(1) - n) < 1)
                notice("system %d raises needle %d into the yarn of guide %s", system, n, guide.name.c_str());
        if (first == 0) first = n;
        last = n;
    }
    if (first) notice("system %d forms stitches without yarn on needles %d to %d", system, first, last);
}

// New fabric begins with a yarn that goes to and fro between the beds, or takes every other needle. Neighbours that
// knit alone had lost their loops by mistake.
static void knits_on_empty_Needles(const Sim_Pass& pass, i32 system, const Needle_Work& work) {
    static auto* const empty = new std::set<i32>[2]; // by bed
    for (const i32 bed : {0, 1}) {
        i32 first = 0, last = 0;
        bool before = false; // `begins` of the needle before
        for (i32 n = 1; n <= size.Needles; ++n) {
            const size_t at = static_cast<size_t>(n);
            const bool knits = work.stitches(at) && work.knit[bed][at],
                       fed = knits && is_Fed(pass, system, n);
            if (knits && !fed && is_Passed(pass, system, n)) empty[bed].insert(n);
            const bool alone = !work.knit[!bed][at] && !work.tuck[!bed][at];
            const bool begins = fed && empty[bed].erase(n) && alone;
            if (begins && before) {
                if (first == 0) first = n - 1;
                last = n;
            }
            before = begins;
        }
        if (first)
            notice("system %d knits on needles %d to %d, which have lost their loops", system, first, last);
    }
}

// A row may be broken off before the first needle that works.
static bool has_Begun(const Sim_Pass& pass, i32 system, const Needle_Work& work) {
    bool works = false;
    for (i32 n = 1; n <= size.Needles; ++n) {
        if (!work.works(static_cast<size_t>(n))) continue;
        if (is_Passed(pass, system, n)) return true;
        works = true;
    }
    return !works;
}

static void yarn_without_Stitches(const Sim_Pass& pass, i32 system, const Needle_Work& work) {
    if (!has_Begun(pass, system, work)) return;
    for (const Sim_Feed& feed : pass.feeds) {
        if (feed.system != system || feed.last - feed.first < 3) continue;
        if (feed.first < 1 || feed.last > size.Needles) continue; // the way to its trap or out of it
        // Broken off, it may have been on that way. The rest of the way may lie beside the fabric.
        if (std::any_of(pass.feeds.begin(), pass.feeds.end(),
                        [&](const Sim_Feed& part) { return part.name == feed.name && part.broken_Off; }))
            continue;
        bool any = false;
        for (i32 n = feed.first; n <= feed.last; ++n) any |= work.works(static_cast<size_t>(n));
        if (!any)
            notice("guide %s brings yarn to system %d, which does not knit, on needles %d to %d",
                   feed.name.c_str(), system, feed.first, feed.last);
    }
}

static constexpr void (*PASS_RULES[])(const Sim_Pass&, i32 system, const Needle_Work&) = {
    stitches_without_Yarn, knits_on_empty_Needles, yarn_without_Stitches};

void noticed_Pass(const Sim_Pass& pass) {
    if (pass.selections.empty() && pass.feeds.empty()) return;
    for (i32 i = 1; i <= systems_Nb(); ++i) { // in the order in which they pass a needle
        const i32 system = pass.direction ? systems_Nb() + 1 - i : i;
        const Needle_Work work = work_Of(pass, system);
        for (const auto rule : PASS_RULES) rule(pass, system, work);
    }
}

// ---- Cams, sinkers and stitch motors change beside the needles

static constexpr double SINKER_WAY = 54; // mm of the carriage until a sinker has moved

// The system that a cam, sinker or stitch motor belongs to; 0 for any other part.
static i32 system_With(const char* part) {
    for (const char* kind : {"TRANSF_CMD", "CAM_", "SINKER_CMD", "STITCH_"}) {
        if (std::strncmp(part, kind, std::strlen(kind)) != 0) continue;
        for (const char* at = part; (at = std::strstr(at, "_S")); ++at)
            if (at[2] >= '1' && at[2] <= '3' && at[3] == '_') return at[2] - '0';
    }
    return 0;
}

void noticed_Switching(u16 id) {
    const char* name = get_Component_Name(id);
    const i32 s = system_With(name);
    if (!s || carriage_Speed() == 0) return;
    const double way = std::strncmp(name, "SINKER_CMD", 10) ? 0 : SINKER_WAY / x_of_Needle(1);
    const i32 under = static_cast<i32>(
        std::lround(needle_Under(s, carriage_Count()) + (passes.back().direction ? -way : way)));
    const Needle_Work work = work_Of(passes.back(), s);
    const auto works = [&](i32 from, i32 to) {
        for (i32 n = std::max(1, from); n <= std::min(size.Needles, to); ++n)
            if (work.works(static_cast<size_t>(n))) return true;
        return false;
    };
    if (works(1, under) && works(under, size.Needles))
        notice("%s changes while system %d stands over needle %d", name, s, under);
}

// ---- Over working needles, cams, sinkers and stitch motors stand as ordered, and the beds are not racked

struct Order {
    i32 value;
    i64 time;
};
static auto& orders = *new std::map<u16, Order>;

void noticed_Order(u16 id, i32 value) {
    if (system_With(get_Component_Name(id))) orders[id] = {value, sim_Now()};
}

static bool works_Now(i32 system) {
    const i32 under = static_cast<i32>(std::lround(needle_Under(system, carriage_Count())));
    return under >= 1 && under <= size.Needles &&
           work_Of(passes.back(), system).works(static_cast<size_t>(under));
}

void noticed_Needles() {
    // Time for motors to arrive, or for the carriage to stop after a refusal.
    static constexpr i64 STOPS = SECOND;
    static i32 racking;
    const i32 before = std::exchange(racking, motor_Position(RACK_MOT));
    sim_After(20 * MS, noticed_Needles);
    if (carriage_Speed() == 0 || !is_Machine_Running()) return;
    for (i32 s = 1; motor_Moves(RACK_MOT) && racking != before && s <= systems_Nb(); ++s)
        if (works_Now(s)) notice("the bed is racked while system %d works", s);
    for (const auto& [id, order] : orders) {
        const char* name = get_Component_Name(id);
        const bool motor = !std::strncmp(name, "STITCH_", 7);
        if (motor && (name[7] == 'L') != (passes.back().direction != 0)) continue; // set for the next pass
        if ((motor ? motor_Position(id) : output_Level(id)) == order.value) continue;
        if (sim_Now() - order.time < STOPS) continue;
        const i32 s = system_With(name);
        if (works_Now(s)) notice("system %d works, and %s stands otherwise than told", s, name);
    }
}
