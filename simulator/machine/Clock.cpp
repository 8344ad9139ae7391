// Machine time: free (FreeTime.h), or real time multiplied by SIM_SPEED (1 to 50, default 1).
//
// A PC that is busy elsewhere would make a fast machine miss its time-outs: half a second of machine time is
// over in 10 ms. So fast time is carried on by a thread, and stands still while that thread does not get its
// turn.
#include "Clock.h"
#include "FreeTime.h"
#include "SimClock.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <pthread.h>
#include <thread>

using std::chrono::microseconds, std::chrono::steady_clock;

static const auto start = steady_clock::now();
static const std::time_t start_time = std::time(nullptr);

static i64 real_us() { return std::chrono::duration_cast<microseconds>(steady_clock::now() - start).count(); }

i64 sim_speed() {
    static const i64 factor = [] {
        const char* text = std::getenv("SIM_SPEED");
        return text ? std::clamp(std::atoi(text), 1, 50) : 1;
    }();
    return factor;
}

static constexpr i64 TURN = 200; // real us: how often it is carried on ...
static i64 late = 1000;          // ... and how far it goes without

static std::mutex fast_lock;
static i64 fast_time, fast_since; // machine time at a real time

static i64 fast_us() { return fast_time + std::min(real_us() - fast_since, late) * sim_speed(); }

i64 clock_us() {
    if (free_Time()) return free_us();
    if (sim_speed() == 1) return real_us();
    static std::once_flag once;
    std::call_once(once, [] {
        fast_since = real_us();
        // A forked process has no such thread: there time runs by itself.
        pthread_atfork([] { fast_lock.lock(); }, [] { fast_lock.unlock(); },
                       [] {
                           late = INT64_MAX / 100;
                           fast_lock.unlock();
                       });
        std::thread([] {
            for (;; std::this_thread::sleep_for(microseconds(TURN))) {
                const std::lock_guard lock(fast_lock);
                fast_time = fast_us();
                fast_since = real_us();
            }
        }).detach();
    });
    const std::lock_guard lock(fast_lock);
    return fast_us();
}

void sleep_us(i64 us) {
    if (free_Time()) return free_Wait(free_us() + us);
    if (sim_speed() == 1) {
        std::this_thread::sleep_for(microseconds(us));
        return;
    }
    const i64 end = clock_us() + us;
    do std::this_thread::sleep_for(std::chrono::nanoseconds(us * 1000 / sim_speed()));
    while ((us = end - clock_us()) > 0);
}

static std::atomic<std::time_t> changed_by; // the PC's own clock stays

std::time_t clock_Time() {
    constexpr std::time_t A_MONDAY = 1767596400; // free runs all begin on it
    return (free_Time() ? A_MONDAY : start_time) + changed_by +
           static_cast<std::time_t>(clock_us() / 1000000);
}
i32 set_Clock(std::time_t time) {
    changed_by += time - clock_Time();
    return 0;
}
