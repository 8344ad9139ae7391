#pragma once
// The heart of the simulated machine: one lock, one thread, and a list of things to happen at a time. The
// thread sleeps until the next one is due. Times are microseconds of common/Clock.h.
//
//   Bus       the wire, the driver's ring, the log of all frames
//   Boards    messages, configuration, the two command stores of every board, faults
//   Functions what a board does on each command: a table
//   Carriage  the one thing that moves by itself; "tell me when it is there"
//   Motors    everything that is sent somewhere and arrives
//   Guides    yarn guides on their rails: where each stands, which system it feeds
//   Traps     whose yarn each one holds
//   Inputs    levels of inputs, what they follow, watches and events
//   Devices   traps, yarn guides in front of a sensor, feeders
//   Fabric    comb and take-down
//   Passes    what was knitted
//   Needles   what hangs on them
//   Kept      what it finds again after the power was off
//   Noticed   what would have broken a real machine
//   Panel     the commands of simulator/panel
#include "Types.h"
#include <functional>
#include <mutex>

extern std::recursive_mutex sim_lock;

constexpr i64 MS = 1000, SECOND = 1000000, NEVER = INT64_MAX;

void sim_Start();  // switches the machine on, once
bool sim_InRoom(); // else this PC's own files stay as they are

// Whoever looks at the machine or changes it from outside holds one of these: everything due has happened
// then.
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
