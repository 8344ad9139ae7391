/*
 * Provides sleeping, a running microsecond count and the wall clock, which can also be set.
 */
#include "Clock.h"
#include "Process.h"
#include <chrono>
#include <thread>

static const auto start = std::chrono::steady_clock::now();

void sleep_us(i64 microseconds) { std::this_thread::sleep_for(std::chrono::microseconds(microseconds)); }
// Counts from program start on the steady clock, so set_Clock() cannot make it jump.
i64 clock_us() {
    return std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - start)
        .count();
}
std::time_t clock_Time() { return std::time(nullptr); }
i32 set_Clock(std::time_t time) {
    const timespec now = {time, 0};
    if (clock_settime(CLOCK_REALTIME, &now) != 0) return -1;
    return run_Program({"hwclock", "-w"}) == 0 ? 0 : -1; // the hardware clock runs while the machine is off
}
