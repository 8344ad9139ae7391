// Machine time: free (FreeTime.h), or real time multiplied by SIM_SPEED (1 to 50, default 1).
//
// At 50 times real time a time-out of half a second is over in 10 ms, and a busy PC would miss it. So a thread
// advances fast time, and the time stands still while that thread gets no processor.
#include "Clock.h"
#include "FreeTime.h"
#include "SimClock.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <mutex>
#include <pthread.h>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

using std::chrono::microseconds, std::chrono::steady_clock;

static const auto start = steady_clock::now();

static i64 real_us() { return std::chrono::duration_cast<microseconds>(steady_clock::now() - start).count(); }

i64 sim_speed() {
    static const i64 factor = [] {
        const char* text = std::getenv("SIM_SPEED");
        return text ? std::clamp(std::atoi(text), 1, 50) : 1;
    }();
    return factor;
}

static constexpr i64 TURN = 200; // real us between two advances
static i64 late = 1000;          // real us that the time runs on without the thread

static std::mutex fast_lock;
static i64 fast_time, fast_since; // machine time at a real time

static i64 fast_us() { return fast_time + std::min(real_us() - fast_since, late) * sim_speed(); }

i64 clock_us() {
    if (free_Time()) return free_us();
    if (sim_speed() == 1) return real_us();
    static std::once_flag once;
    std::call_once(once, [] {
        fast_since = real_us();
        // A forked process does not have the thread: there the time runs on by itself.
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

// ---- The calendar

static std::time_t begin_Date(std::time_t usual) { // SIM_DATE="2027-12-31 23:55", local time
    std::tm date{};
    date.tm_isdst = -1;
    const char* text = std::getenv("SIM_DATE");
    return text && strptime(text, "%Y-%m-%d %H:%M", &date) ? std::mktime(&date) : usual;
}

// How far the machine's clock is ahead of the PC's, which stays as it is. The room keeps it: a machine that ran
// fast into the next day, and was switched off or lost its power there, must not start on the day before.
static std::atomic<i64>& kept_Lead() {
    static std::atomic<i64>* const lead = [] {
        static std::atomic<i64> unkept;
        const int file = open("/var/run/clock", O_RDWR | O_CREAT | O_CLOEXEC, 0644);
        const bool is_New = file >= 0 && lseek(file, 0, SEEK_END) == 0;
        void* place = file >= 0 && ftruncate(file, sizeof unkept) == 0
                          ? mmap(nullptr, sizeof unkept, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                          : MAP_FAILED;
        if (file >= 0) close(file);
        auto* const found = place == MAP_FAILED ? &unkept : static_cast<std::atomic<i64>*>(place);
        if (is_New) *found = begin_Date(std::time(nullptr)) - std::time(nullptr);
        return found;
    }();
    return *lead;
}

static std::atomic<std::time_t> changed_by;

std::time_t clock_Time() {
    constexpr std::time_t A_MONDAY = 1767596400; // free runs all begin on it
    static const std::time_t start_time =
        free_Time() ? begin_Date(A_MONDAY) : std::time(nullptr) + kept_Lead() - clock_us() / 1000000;
    const std::time_t now = start_time + changed_by + static_cast<std::time_t>(clock_us() / 1000000);
    if (!free_Time()) kept_Lead() = std::max<i64>(kept_Lead(), now - std::time(nullptr));
    return now;
}
i32 set_Clock(std::time_t time) {
    changed_by += time - clock_Time();
    if (!free_Time()) kept_Lead() = time - std::time(nullptr);
    return 0;
}
