#pragma once
// The heart of the simulated machine: one lock, one thread, and a list of things to happen at a time. The
// thread sleeps until the next one is due. Times are microseconds of common/Clock.h.
//
//   Bus       the wire, the driver's ring, the log of all frames
//   Boards    messages, configuration, the two command stores of every board, faults
//   Functions what a board does on each command: a table
//   Carriage  its motion, and what waits for it to reach a place
//   Motors    all other motors
//   Guides    yarn guides on their rails: where each stands, which system it feeds
//   Traps     whose yarn each one holds
//   Inputs    levels of inputs, what they follow, watches and events
//   Devices   traps, yarn guides in front of a sensor, feeders
//   Fabric    comb and take-down
//   Passes    what was knitted
//   Needles   the loops on them
//   Kept      what outlives a power cut
//   Noticed   what would have broken a real machine
//   Panel     the commands of simulator/panel
#include "Types.h"
#include <functional>
#include <mutex>

extern std::recursive_mutex sim_lock;

constexpr i64 MS = 1000, SECOND = 1000000, NEVER = INT64_MAX;

void sim_Start();  // switches the machine on, once
bool sim_InRoom(); // false: outside a room the PC's files are not touched

// Any access from outside the simulation needs one of these: it holds the lock, and first lets everything happen that
// is due.
class Sim_Access {
  public:
    Sim_Access();
    ~Sim_Access();
    Sim_Access(const Sim_Access&) = delete;
    Sim_Access& operator=(const Sim_Access&) = delete;
};

// Within the machine, the lock held:
i64 sim_Now(); // time of the happening under way
void sim_At(i64 time, std::function<void()> happening);
inline void sim_After(i64 us, std::function<void()> happening) {
    sim_At(sim_Now() + us, std::move(happening));
}
