#include "Clock.h"
#include <chrono>
#include <thread>

static const auto start = std::chrono::steady_clock::now();

void sleep_us(i64 microseconds) { std::this_thread::sleep_for(std::chrono::microseconds(microseconds)); }
i64 clock_us() {
    return std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - start)
        .count();
}
std::time_t clock_Time() { return std::time(nullptr); }
