// Built without the thread sanitizer: if it saw how the threads take turns, it would consider all accesses ordered and
// find no race. So nothing here may use the locks and atomics of instrumented code.
#include "FreeTime.h"
#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <linux/futex.h>
#include <memory>
#include <pthread.h>
#include <sched.h>
#include <sys/syscall.h>
#include <system_error>
#include <thread>
#include <unistd.h>

static constexpr i64 FOR_EVER = INT64_MAX;

struct Past { // what a thread had done when it last waited in that moment
    i64 moment = 0;
};
struct Place {
    Place* next = nullptr;
    i64 time = FOR_EVER; // when the thread wants to go on
    u64 order = 0;       // among equal times the lowest goes first
    const void* awaits = nullptr;
    bool waits = false;
    i32 turn = 0;
    pthread_t thread{};
    Past past[3];
};
static Place* places; // of all threads of the machine
static Place* working;
static i64 now;
static u64 orders;
static thread_local Place* mine;

static void line_Up(Place* place, i64 time, const void* what) {
    place->time = time;
    place->order = orders++;
    place->awaits = what;
    place->waits = true;
}

static void wait_Turn(Place* place) {
    while (!__atomic_exchange_n(&place->turn, 0, __ATOMIC_ACQUIRE))
        syscall(SYS_futex, &place->turn, FUTEX_WAIT_PRIVATE, 0, nullptr, nullptr, 0);
}

// One thing the thread sanitizer, if there, is told: what lies a moment back is over. The run screen reads the
// pass under way without a lock, and nobody writes into its buffer before a later pass.
extern "C" __attribute__((weak)) void __tsan_acquire(void*);
extern "C" __attribute__((weak)) void __tsan_release(void*);
static i64 moment() { return now / 100000; }

static void leave_Moment() {
    if (!__tsan_release) return;
    Past& past = mine->past[moment() % 3];
    past.moment = moment();
    __tsan_release(&past);
}
static void enter_Moment(i64 last) {
    if (!__tsan_acquire || moment() == last) return;
    for (Place* place = places; place; place = place->next)
        for (Past& past : place->past)
            if (past.moment < moment() - 1) __tsan_acquire(&past);
}

// The working thread has lined up or ends: the next one goes on.
static void hand_On() {
    Place* next = nullptr;
    for (Place* place = places; place; place = place->next)
        if (place->waits &&
            (!next || place->time < next->time || (place->time == next->time && place->order < next->order)))
            next = place;
    if (!next || next->time == FOR_EVER) {
        static const char text[] = "Every thread of the machine waits for another one.\n";
        (void)!write(2, text, sizeof text - 1);
        abort();
    }
    now = std::max(now, next->time);
    next->waits = false;
    Place* const last = working;
    working = next;
    __atomic_store_n(&next->turn, 1, __ATOMIC_RELEASE);
    if (next != last) syscall(SYS_futex, &next->turn, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

// All threads on one processor: taking turns is several times as cheap.
static void stay_Here() {
    cpu_set_t here;
    CPU_ZERO(&here);
    CPU_SET(static_cast<size_t>(std::max(0, sched_getcpu())), &here);
    sched_setaffinity(0, sizeof here, &here);
}

bool free_Time() {
    static const bool free = [] {
        const char* speed = getenv("SIM_SPEED");
        if (!speed || strcmp(speed, "free") != 0) return false;
        stay_Here();
        working = places = mine = new Place;
        mine->thread = pthread_self();
        // A forked process has none of the other threads.
        pthread_atfork(nullptr, nullptr, [] {
            working = places = mine;
            mine->next = nullptr;
        });
        return true;
    }();
    return free;
}

i64 free_us() { return now; }

void free_Wait(i64 until, const void* what) {
    const i64 last = moment();
    leave_Moment();
    line_Up(mine, std::max(until, now), what);
    hand_On();
    wait_Turn(mine);
    enter_Moment(last);
}

bool free_Wake(const void* what) {
    bool any = false;
    for (Place* place = places; place; place = place->next) {
        if (!place->waits || place->awaits != what) continue;
        line_Up(place, now, nullptr);
        any = true;
    }
    return any;
}

// ---- Threads

static Place* new_Place() {
    Place* place = new Place;
    place->next = places;
    places = place;
    line_Up(place, now, nullptr);
    return place;
}

static void remove(Place* place) {
    Place** at = &places;
    while (*at != place) at = &(*at)->next;
    *at = place->next;
    delete place;
}

static void begin(Place* place) {
    mine = place;
    wait_Turn(place);
}

static void end() {
    free_Wake(mine);
    remove(mine);
    hand_On();
}

static void wait_End(pthread_t thread) {
    if (!free_Time()) return;
    for (Place* place = places; place; place = place->next)
        if (place != mine && pthread_equal(place->thread, thread)) return free_Wait(FOR_EVER, place);
}

extern "C" {
int __real_pthread_create(pthread_t*, const pthread_attr_t*, void* (*)(void*), void*);
int __real_pthread_join(pthread_t, void**);
int __real_sched_yield();

struct Body {
    void* (*run)(void*);
    void* argument;
    Place* place;
};
static void* run_Body(void* argument) {
    const Body body = *static_cast<Body*>(argument);
    delete static_cast<Body*>(argument);
    begin(body.place);
    void* const result = body.run(body.argument);
    end();
    return result;
}

int __wrap_pthread_create(pthread_t* thread, const pthread_attr_t* how, void* (*run)(void*), void* argument) {
    if (!free_Time()) return __real_pthread_create(thread, how, run, argument);
    Body* const body = new Body{run, argument, new_Place()};
    Place* const place = body->place;
    const int error = __real_pthread_create(thread, how, run_Body, body);
    if (error) {
        remove(place);
        delete body;
    } else {
        place->thread = *thread;
    }
    return error;
}

int __wrap_pthread_join(pthread_t thread, void** result) {
    wait_End(thread);
    return __real_pthread_join(thread, result);
}

// ---- Locks: tried, and waited for among the others

int __real_pthread_mutex_lock(pthread_mutex_t*);
int __real_pthread_mutex_timedlock(pthread_mutex_t*, const timespec*);
int __real_pthread_mutex_clocklock(pthread_mutex_t*, clockid_t, const timespec*);
int __real_pthread_mutex_unlock(pthread_mutex_t*);

static i32 waiting_For_Locks;

static int lock_Until(pthread_mutex_t* mutex, i64 until) {
    for (;;) {
        const int error = pthread_mutex_trylock(mutex);
        if (error != EBUSY) return error;
        if (now >= until) return ETIMEDOUT;
        ++waiting_For_Locks;
        free_Wait(until, mutex);
        --waiting_For_Locks;
    }
}

// How much real time is left differs from run to run: counted in steps that are longer than the difference.
static i64 machine_Time(clockid_t clock, const timespec* end) {
    constexpr i64 STEP = 20000;
    timespec real{};
    clock_gettime(clock, &real);
    const i64 left = (end->tv_sec - real.tv_sec) * 1000000 + (end->tv_nsec - real.tv_nsec) / 1000;
    return now + std::max(i64{1}, (left + STEP - 1) / STEP) * STEP;
}

int __wrap_pthread_mutex_lock(pthread_mutex_t* mutex) {
    return mine ? lock_Until(mutex, FOR_EVER) : __real_pthread_mutex_lock(mutex);
}
int __wrap_pthread_mutex_timedlock(pthread_mutex_t* mutex, const timespec* end) {
    return mine ? lock_Until(mutex, machine_Time(CLOCK_REALTIME, end))
                : __real_pthread_mutex_timedlock(mutex, end);
}
int __wrap_pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock, const timespec* end) {
    return mine ? lock_Until(mutex, machine_Time(clock, end))
                : __real_pthread_mutex_clocklock(mutex, clock, end);
}
// Threads that wait for the lock go first: one that releases it and takes it again at once would keep it for ever.
int __wrap_pthread_mutex_unlock(pthread_mutex_t* mutex) {
    const int error = __real_pthread_mutex_unlock(mutex);
    if (mine && waiting_For_Locks > 0 && free_Wake(mutex)) free_Wait(now);
    return error;
}

// A thread that polls without sleeping lets the others work and 100 us pass.
int __wrap_sched_yield() {
    if (!mine) return __real_sched_yield();
    free_Wait(now + 100);
    return 0;
}

// ---- std::thread: what it does lies in the standard library, where the linker does not reach

using State = std::thread::_State;
using State_ptr = std::unique_ptr<State>;
void __real__ZNSt6thread15_M_start_threadESt10unique_ptrINS_6_StateESt14default_deleteIS1_EEPFvvE(
    std::thread*, State_ptr, void (*)());
void __real__ZNSt6thread4joinEv(std::thread*);

struct Enrolled final : State {
    Enrolled(State_ptr what, Place* where) : body(std::move(what)), place(where) {}
    void _M_run() override {
        begin(place);
        body->_M_run();
        body.reset();
        end();
    }
    State_ptr body;
    Place* place;
};

void __wrap__ZNSt6thread15_M_start_threadESt10unique_ptrINS_6_StateESt14default_deleteIS1_EEPFvvE(
    std::thread* thread, State_ptr body, void (*depend)()) {
    Place* const place = free_Time() ? new_Place() : nullptr;
    if (place) body = std::make_unique<Enrolled>(std::move(body), place);
    __real__ZNSt6thread15_M_start_threadESt10unique_ptrINS_6_StateESt14default_deleteIS1_EEPFvvE(
        thread, std::move(body), depend);
    if (place) place->thread = thread->native_handle();
}
void __wrap__ZNSt6thread4joinEv(std::thread* thread) {
    wait_End(thread->native_handle());
    __real__ZNSt6thread4joinEv(thread);
}
}
