#pragma once
// The heart of the simulated machine: one lock, one thread, and a list of things to happen at a time. The
// thread sleeps until the next one is due; whoever changes the machine holds the lock. Times are microseconds
// of common/Clock.h.
#include "CanDevice.h"
#include <functional>
#include <mutex>

extern std::recursive_mutex sim_lock;

void sim_Start();                                       // starts the thread, once
void sim_FromApplication(const MSG_CAN& frame);         // a frame on the wire; lock held
i64 sim_Now();                                          // time of the happening under way; lock held
void sim_At(i64 time, std::function<void()> happening); // lock held
inline void sim_After(i64 us, std::function<void()> happening) {
    sim_At(sim_Now() + us, std::move(happening));
}

constexpr i64 MS = 1000, SECOND = 1000000, NEVER = INT64_MAX;
