// Machine time: real time multiplied by SIM_SPEED (1 to 50, default 1), so that whole runs take seconds.
#include "Clock.h"
#include "SimClock.h"
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>

using std::chrono::microseconds, std::chrono::steady_clock;

static const auto start = steady_clock::now();
static const std::time_t start_time = std::time(nullptr);

i64 sim_speed() {
    static const i64 factor = [] {
        const char* text = std::getenv("SIM_SPEED");
        return text ? std::clamp(std::atoi(text), 1, 50) : 1;
    }();
    return factor;
}

void sleep_us(i64 us) { std::this_thread::sleep_for(std::chrono::nanoseconds(us * 1000 / sim_speed())); }
i64 clock_us() {
    return std::chrono::duration_cast<microseconds>(steady_clock::now() - start).count() * sim_speed();
}
std::time_t clock_Time() { return start_time + static_cast<std::time_t>(clock_us() / 1000000); }
