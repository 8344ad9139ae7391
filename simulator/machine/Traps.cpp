#include "Traps.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Guides.h"
#include "Kept.h"
#include "Motors.h"
#include "Noticed.h"
#include "Passes.h"
#include "Simulation.h"
#include "config/Vocabulary.h"
#include <algorithm>
#include <cmath>

struct Trap {
    i32 number;
    double x; // middle
    T_KeptTrap& state;
    bool worked = false; // by the carriage, in this pass
};
static auto& traps = *new std::vector<Trap>;
static double pitch;

// The guide whose yarn lies in the trap, or null.
static const Guide* guide_At(const Trap& trap) {
    const Guide* nearest = nullptr;
    double distance = 0.75 * pitch;
    for (const Guide& guide : guides_All()) {
        const double away = std::abs(guide_X(guide) - trap.x);
        if (guide.cam || guide.right != (trap.number < 128) || away >= distance) continue;
        nearest = &guide;
        distance = away;
    }
    return nearest;
}

static bool is_Own_Trap(const Guide& guide, const Trap& trap) {
    return std::abs(guide.trap - trap.x) < 0.75 * pitch;
}

// The trap releases the yarn that it held, and takes the one that lies in it.
static void work(Trap& trap) {
    const Guide* guide = guide_At(trap);
    trap.state.yarn = guide ? guide->number : 0;
    trap.state.loose = false;
}

void traps_Build() {
    pitch = config_Number("YarnTraps", "Conf", "Offset_Next", 16);
    for (const bool right : {true, false})
        for (i32 k = 1; k <= (right ? size.Traps_R : size.Traps_L); ++k) {
            const i32 number = right ? k : 128 + k;
            traps.push_back({number, trap_X(number), kept().trap[traps.size() % 64]});
            if (!kept().known) work(traps.back());
        }
}

void traps_Fed(const Sim_Feed& feed) {
    if (feed.last < 1 || feed.first > size.Needles) return; // it only took its place in the trap
    for (Trap& trap : traps)
        if (is_Own_Trap(*guide_Find(feed.name), trap)) trap.state.loose = true;
}
void traps_Begin() {
    for (Trap& trap : traps) trap.state.loose = false;
}
std::vector<std::string> traps_Loose() {
    std::vector<std::string> loose;
    for (const Trap& trap : traps)
        if (const Guide* guide = guide_At(trap); // another one may have been pushed there
            guide && trap.state.loose && is_Own_Trap(*guide, trap))
            loose.push_back(guide->name);
    return loose;
}

// ---- By the carriage

void traps_Selector(const Sim_Trap& switched) {
    static double on_At;
    const i32 shift = selector_Shift(switched.code, false, passes.back().direction) + 1;
    const double x = x_of_Count(switched.position) - (x_of_Needle(shift) - x_of_Needle(0));
    if (switched.on) {
        on_At = x;
        return;
    }
    const auto [from, to] = std::minmax(on_At, x);
    const double play = pitch / 4; // the measured scale is a whole number: a long bed's end is 2 mm off
    bool any = false;
    for (Trap& trap : traps) {
        const double start = trap.x + (trap.number < 128 ? pitch : -pitch) / 2;
        if (start < from - play || start > to + play) continue;
        any = trap.worked = true;
    }
    if (!any) notice("a selector works beside the traps, at %d mm", static_cast<i32>(x));
}
void traps_Turn() { // the guides that went along have arrived
    for (Trap& trap : traps) {
        if (trap.worked) work(trap);
        trap.worked = false;
    }
}

// ---- By a trap unit: the distance between its two shafts decides which trap it works, if any

void traps_Unit(u16 motor, i32 to) {
    static constexpr i32 COUPLED[] = {-5733, -4459, -3822, -2548, -1911, -637,
                                      637,   1911,  2548,  3822,  4459,  5733};
    constexpr i32 MIDDLE = 4407, OPEN = 1929, HOLD = 6929, CUT = 7849, PLAY = 127;
    const i32 apart = motor_Position(static_cast<u16>(motor + 1)) - motor_Position(motor) - MIDDLE;
    const i32* coupled = std::find(std::begin(COUPLED), std::end(COUPLED), apart);
    if (coupled == std::end(COUPLED)) return;
    const i32 index = static_cast<i32>(coupled - COUPLED) + 1;
    const i32 number = motor == TRAP_MOT_R_MVT ? size.Traps_R + 1 - index : 128 + index;
    for (Trap& trap : traps) {
        if (trap.number != number) continue;
        if (std::abs(to - OPEN) <= PLAY) {
            trap.state.open = true;
            trap.state.yarn = 0;
        } else if (std::abs(to - HOLD) <= PLAY || std::abs(to - CUT) <= PLAY) {
            if (trap.state.open) work(trap);
            trap.state.open = false;
        }
    }
}

std::string sim_Trap_Yarn(i32 number) {
    const Sim_Access access;
    for (const Trap& trap : traps)
        if (trap.number == number && trap.state.yarn)
            return guides_All()[static_cast<size_t>(trap.state.yarn - 1)].name;
    return "";
}
