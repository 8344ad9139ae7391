/*
 * Stands in for the CAN driver by offering the same can_ functions on top of the simulated
 * machine. Sent frames go to boards_Frame in the caller's own thread; frames from the boards pass
 * the wire faults and land in a ring that the receive functions empty. The ring has its own lock,
 * while bus_faults belongs to the machine's lock. In free time waiting goes through free_Wait and
 * free_Wake instead of the condition variable.
 */
#include "Bus.h"
#include "Boards.h"
#include "Clock.h"
#include "FreeTime.h"
#include "SimClock.h"
#include "Simulation.h"
#include "comm/CanFraming.h"
#include <array>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

BusFaults bus_faults;

// ---- Log: > 17008010 43 00 00 00 16 00 16

static constexpr const char* LOG = "/var/log/bus.log";
static constexpr off_t LOG_MAX = 64 << 20; // then it becomes bus.log.1, and a new one begins

static void log_Frame(char way, const MSG_CAN& frame) {
    static std::mutex lock;
    static int file = -1;
    static off_t size = 0;
    const std::lock_guard guard(lock);
    if (!sim_InRoom()) return;
    if (file < 0 || size > LOG_MAX) {
        if (file >= 0) {
            close(file);
            std::rename(LOG, "/var/log/bus.log.1");
        }
        file = open(LOG, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
        struct stat info {};
        // An existing log is continued, so its present length counts towards the limit.
        size = file >= 0 && fstat(file, &info) == 0 ? info.st_size : 0;
    }
    static const char digits[] = "0123456789ABCDEF";
    char line[40] = {way, ' '};
    int n = 2;
    // Eight hex digits of the identifier, with the lowest three bits blanked. A full line takes 35
    // of the 40 characters.
    for (int shift = 28; shift >= 0; shift -= 4) line[n++] = digits[(frame.id & ~7u) >> shift & 15];
    for (int i = 0; i < frame.len && i < 8; ++i) {
        line[n++] = ' ';
        line[n++] = digits[frame.data[i] >> 4];
        line[n++] = digits[frame.data[i] & 15];
    }
    line[n++] = '\n';
    if (file >= 0 && write(file, line, static_cast<size_t>(n)) == n) size += n;
}

// ---- Receive ring of the driver

static constexpr i32 RING = 1000;
// `first` is the oldest frame and `nb` the number held; with first 998 and nb 5 the next frame
// goes to slot 3.
struct Ring {
    std::mutex lock;
    std::condition_variable filled;
    std::array<MSG_CAN, RING> frame;
    i32 first = 0, nb = 0;
    bool dropped = false, overrun = false;
};
static Ring& ring = *new Ring; // never destroyed: the machine may still send while the process ends

static void receive(const MSG_CAN& frame) {
    log_Frame('<', frame);
    {
        const std::lock_guard guard(ring.lock);
        if (bus_faults.overrun) {
            ring.overrun = true;
            bus_faults.overrun = false;
        }
        // A full ring keeps its old frames and loses the new one; the reader learns of it with the
        // next frame it takes.
        if (ring.nb == RING) {
            ring.dropped = true;
            return;
        }
        MSG_CAN& slot = ring.frame[static_cast<size_t>((ring.first + ring.nb++) % RING)];
        slot = frame;
        // In ticks of 10 ms: 1234567 us becomes 123.
        slot.timestamp = static_cast<i32>(clock_us() / 10000);
    }
    if (free_Time())
        free_Wake(&ring);
    else
        ring.filled.notify_all();
}

void bus_ToApplication(const MSG_CAN& frame) {
    // A lost frame is neither logged nor does it use up a count of `twice`.
    if (bus_faults.lost > 0) {
        --bus_faults.lost;
        return;
    }
    receive(frame);
    if (bus_faults.twice == 0) return;
    if (bus_faults.twice > 0) --bus_faults.twice;
    receive(frame);
}

std::vector<MSG_CAN> bus_Frames(const BusMessage& message) {
    MSG_CAN frame{};
    frame.eff = 1;
    frame.id = static_cast<u32>(message.mt) << 24 | message.address;
    frame.data[0] = message.function;
    if (message.len <= 7) {
        std::memcpy(frame.data + 1, message.data, static_cast<size_t>(message.len));
        frame.len = static_cast<u8>(message.len + 1);
        return {frame};
    }
    std::vector<MSG_CAN> frames;
    frame.id |= CAN_ID_CHAINED;
    // 20 bytes give 3 more frames after the first: 6, 6, 6 and 2 bytes, with 0x83, 2, 1 and 0 in
    // the second byte. The full 768 bytes give 127, the most that fits beside the 0x80.
    const i32 more = (message.len - 1) / 6;
    for (i32 left = more, at = 0; left >= 0; --left, at += 6) {
        const i32 nb = std::min(6, message.len - at);
        frame.data[1] = static_cast<u8>(left == more ? 0x80 | more : left);
        std::memcpy(frame.data + 2, message.data + at, static_cast<size_t>(nb));
        frame.len = static_cast<u8>(2 + nb);
        frames.push_back(frame);
    }
    return frames;
}

void bus_ToApplication(const BusMessage& message) {
    for (const MSG_CAN& frame : bus_Frames(message)) bus_ToApplication(frame);
}

static i32 take_Frame(MSG_CAN* msg) { // the ring is locked
    if (ring.nb == 0) return CAN_ERR_EMPTY;
    *msg = ring.frame[static_cast<size_t>(ring.first)];
    ring.first = (ring.first + 1) % RING;
    --ring.nb;
    // The frame has been handed over even though the status is an error. If both flags are set,
    // the overrun is told with the following frame.
    if (ring.dropped) {
        ring.dropped = false;
        return CAN_ERR_BUSY;
    }
    if (ring.overrun) {
        ring.overrun = false;
        return CAN_ERR_OVERRUN;
    }
    return CAN_OK;
}

// ---- The driver's functions

i32 can_Open(const char*) {
    sim_Start();
    // Gives the caller a real descriptor, which can_Close() can close.
    return open("/dev/null", O_RDWR | O_CLOEXEC);
}
i32 can_Close(i32 fd) {
    close(fd);
    return 0;
}
i32 can_Reset(i32) { return 0; }
i32 can_GetErrorCounter(i32) { return 0; }
i32 can_SetOut(i32, i32) { return 0; }
i32 can_ResOut(i32, i32) { return 0; }
i32 can_GetInp(i32) { return 0; }
i32 can_SysTimer(i32, i32* ticks) {
    *ticks = static_cast<i32>(clock_us() / 10000);
    return 0;
}

i32 can_ReceiveNoBlock(i32, MSG_CAN* msg) {
    {
        // Held only for this first look: frames that the machine sends meanwhile go through
        // receive(), which takes the same lock.
        const std::lock_guard guard(ring.lock);
        if (const i32 status = take_Frame(msg); status != CAN_ERR_EMPTY) return status;
    }
    // On a busy PC the simulation's thread may be late: let everything happen that is due, then look again.
    { const Sim_Access machine; }
    const std::lock_guard guard(ring.lock);
    return take_Frame(msg);
}

// Waits for a frame until the given time. The ring's lock is released meanwhile; in free time no other thread runs
// between that and free_Wait.
static void wait_Frame(std::unique_lock<std::mutex>& guard, i64 until) {
    // The ring and the time are checked again after every wake-up, since a wait may end early or
    // another reader may have taken the frame.
    for (i64 left; ring.nb == 0 && (left = until - clock_us()) > 0;) {
        if (free_Time()) {
            guard.unlock();
            free_Wait(until, &ring);
            guard.lock();
        } else {
            // Simulated time is turned into real time; the added 1 keeps the wait above zero when
            // the division gives 0. After a simulated second at most, the speed is read anew.
            ring.filled.wait_for(guard, std::chrono::microseconds(std::min(left, SECOND) / sim_speed() + 1));
        }
    }
}
i32 can_Receive(i32, MSG_CAN* msg) {
    std::unique_lock guard(ring.lock);
    wait_Frame(guard, NEVER);
    return take_Frame(msg);
}
i32 can_WaitRx(i32, i32 ticks) {
    const i64 end = clock_us() + ticks * i64{10000};
    std::unique_lock guard(ring.lock);
    if (ring.nb > 0) return 0;
    wait_Frame(guard, end);
    // Gives the whole ticks left: with 5 ticks and a frame after 12 ms, 38 ms remain and the
    // result is 3. Zero comes back after a timeout, but also when a frame was already there.
    return static_cast<i32>(std::max(i64{0}, (end - clock_us()) / 10000));
}

i32 can_SendNoBlock(i32, MSG_CAN* msg) {
    // Held to the end, because the fault counters and the boards are used under it.
    const Sim_Access access;
    if (bus_faults.refuse != 0) {
        if (bus_faults.refuse > 0) --bus_faults.refuse;
        return CAN_ERR_BUSY;
    }
    log_Frame('>', *msg);
    boards_Frame(*msg);
    return CAN_OK;
}
i32 can_Send(i32 fd, MSG_CAN* msg) {
    // Each refusal uses up one count, so with `refuse` 3 the fourth try succeeds; with -1 all
    // tries fail and the result is a timeout.
    for (i32 i = 0; i < 10000; ++i)
        if (can_SendNoBlock(fd, msg) == CAN_OK) return CAN_OK;
    return CAN_ERR_TIMEOUT;
}
