#include "Simulation.h"
#include "Boards.h"
#include "Carriage.h"
#include "Clock.h"
#include "FreeTime.h"
#include "Kept.h"
#include "Noticed.h"
#include "Panel.h"
#include "SimClock.h"
#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <poll.h>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <vector>

std::recursive_mutex sim_lock;

struct Happening {
    i64 time;
    u64 order; // of those due at one time the first ordered comes first
    std::function<void()> act;
    bool operator<(const Happening& other) const {
        return time != other.time ? time > other.time : order > other.order;
    }
};
// Never freed: the thread may still run while the process ends.
static auto& agenda = *new std::vector<Happening>;
static u64 orders;
static i64 now;
static i64 wake_time = NEVER; // until when the thread sleeps
static int wake_fd = -1;

i64 sim_Now() { return now; }
bool sim_InRoom() {
    static const bool room = access("/run/proc/self", F_OK) == 0;
    return room;
}

void sim_At(i64 time, std::function<void()> act) {
    agenda.push_back({time, orders++, std::move(act)});
    std::push_heap(agenda.begin(), agenda.end());
}

// Lets everything happen that is due, each at its own time. Returns the time of the next.
static i64 catch_up() {
    static bool under_way; // an event may use Sim_Access itself
    if (under_way) return NEVER;
    under_way = true;
    const i64 clock = clock_us();
    while (!agenda.empty() && agenda.front().time <= clock) {
        std::pop_heap(agenda.begin(), agenda.end());
        const Happening next = std::move(agenda.back());
        agenda.pop_back();
        now = std::max(now, next.time);
        next.act();
    }
    now = std::max(now, clock);
    kept_Note();
    under_way = false;
    return agenda.empty() ? NEVER : agenda.front().time;
}

Sim_Access::Sim_Access() {
    sim_Start();
    sim_lock.lock();
    catch_up();
}
Sim_Access::~Sim_Access() {
    if (!agenda.empty() && agenda.front().time < wake_time) {
        const u64 one = 1;
        wake_time = agenda.front().time;
        if (!free_Time())
            (void)!write(wake_fd, &one, 8);
        else
            free_Wake(&agenda);
    }
    sim_lock.unlock();
}

static void live() {
    pthread_setname_np(pthread_self(), "machine"); // so that its processor time can be told apart
    sigset_t pipe;                                 // whoever asked the panel may be gone when it answers
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
    for (;;) {
        i64 next;
        {
            const std::lock_guard guard(sim_lock);
            wake_time = next = catch_up();
        }
        if (free_Time()) {
            free_Wait(next, &agenda);
            continue;
        }
        pollfd sources[] = {{wake_fd, POLLIN, 0}, {panel_File(), POLLIN, 0}};
        timespec wait{};
        if (next != NEVER) {
            const i64 ns = std::max(i64{0}, next - clock_us()) * 1000 / sim_speed();
            wait = {static_cast<time_t>(ns / 1000000000), static_cast<long>(ns % 1000000000)};
        }
        if (ppoll(sources, 2, next == NEVER ? nullptr : &wait, nullptr) <= 0) continue;
        u64 count;
        if (sources[0].revents) (void)!read(wake_fd, &count, 8);
        if (sources[1].revents) panel_Serve();
    }
}

void sim_Start() {
    static std::once_flag once;
    std::call_once(once, [] {
        now = clock_us();
        carriage_Build();
        boards_Read();
        kept_Restore();
        noticed_Watch();
        noticed_Needles();
        if (const char* command = std::getenv("SIM_PANEL")) panel_Do(command);
        wake_fd = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
        std::thread(live).detach();
    });
}
