/*
 * Counts the bus locks each thread holds, and calls check_CanRefused when its count returns to
 * zero, after the mutex has been unlocked.
 */
#include "comm/CmdLock.h"
#include "Log.h"
#include "comm/CanFraming.h"
#include <chrono>

static thread_local i32 NbLocks = 0;

bool holds_BusLock() { return NbLocks > 0; }

BusLock::BusLock(std::recursive_timed_mutex& m) : mutex(m), owned(m.try_lock()) {
    while (!owned && _assert_enabled)
        owned = m.try_lock_until(std::chrono::system_clock::now() + std::chrono::milliseconds(20));
    ++NbLocks;
}

BusLock::~BusLock() {
    if (owned) mutex.unlock();
    if (--NbLocks == 0) check_CanRefused();
}
