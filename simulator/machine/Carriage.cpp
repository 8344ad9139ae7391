#include "Carriage.h"
#include "ConfigText.h"
#include "Inputs.h"
#include "Noticed.h"
#include "Simulation.h"
#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

Machine_Size size;
bool carriage_Overrun;

static constexpr double ACCELERATION = 8000; // mm/s2: 130 cm/s takes 105 mm
static constexpr double RAW_PER_MM = 5;      // counts of the encoder

// From (t0, x0) on the speed goes from v0 to v1, then stays.
static struct {
    i64 t0;
    double x0, v0, v1;
    double a() const { return v1 >= v0 ? ACCELERATION : -ACCELERATION; }
    double ramp() const { return std::abs(v1 - v0) / ACCELERATION; } // s
    double v(double t) const { return t < ramp() ? v0 + a() * t : v1; }
    double x(double t) const {
        const double r = std::min(t, ramp());
        return x0 + v0 * r + a() * r * r / 2 + v1 * (t - r);
    }
} run;

static struct { // count = at_0 + x * per_mm, raw = raw_at_0 + x * RAW_PER_MM
    double at_0, per_mm, raw_at_0;
} scale;

static double seconds() { return static_cast<double>(sim_Now() - run.t0) / 1e6; }

double carriage_X() { return run.x(seconds()); }
double carriage_Speed() { return run.v(seconds()); }
i32 carriage_Count() { return static_cast<i32>(std::lround(scale.at_0 + carriage_X() * scale.per_mm)); }
i32 carriage_Raw() { return static_cast<i32>(std::lround(scale.raw_at_0 + carriage_X() * RAW_PER_MM)); }
double x_of_Count(i32 count) { return (count - scale.at_0) / scale.per_mm; }
double x_of_Needle(double needle) { return needle * 25.4 / size.Gauge; }
double mm_per_Count() { return 1 / scale.per_mm; }

void carriage_Scale(i32 reference, i32 factor, i32 shift) {
    if (factor == 0) return;
    const double x = carriage_X(), per_raw = (1 << shift) / static_cast<double>(factor);
    scale.per_mm = RAW_PER_MM * per_raw;
    scale.at_0 = reference - x * scale.per_mm;
    scale.raw_at_0 = reference / per_raw - x * RAW_PER_MM;
}

// ---- Waiting for a place

struct Wait {
    double x;
    bool to_left;
    u32 tag;
    std::shared_ptr<std::function<void()>> act;
};
static auto& waits = *new std::vector<Wait>;
static i64 planned = NEVER; // when the next wait is over

// The first time from now on at which the carriage is at x or beyond.
static i64 when(double x, bool to_left) {
    const double now = seconds(), side = to_left ? 1 : -1;
    const double way = (x - run.x0) * side; // all in the direction asked for
    if (run.x(now) * side >= x * side) return sim_Now();
    const double v0 = run.v0 * side, v1 = run.v1 * side, a = run.a() * side, ramp = run.ramp();
    double t = -1;
    if (now < ramp) { // way = v0 t + a t2 / 2, the first such t that is still to come
        const double root = v0 * v0 + 2 * a * way;
        if (root >= 0)
            for (const double s : {(-v0 - std::sqrt(root)) / a, (-v0 + std::sqrt(root)) / a})
                if (s >= now && s <= ramp && (t < 0 || s < t)) t = s;
    }
    if (t < 0 && v1 > 0) t = std::max({ramp, now, ramp + (way - (run.x(ramp) - run.x0) * side) / v1});
    return t < 0 ? NEVER : std::max(sim_Now(), run.t0 + static_cast<i64>(std::ceil(t * 1e6)) + 1);
}

static void plan();

static void arrive() {
    planned = NEVER;
    for (;;) {
        const auto due = std::find_if(waits.begin(), waits.end(),
                                      [](const Wait& w) { return when(w.x, w.to_left) <= sim_Now(); });
        if (due == waits.end()) break;
        const auto act = due->act;
        waits.erase(due);
        (*act)();
    }
    plan();
}

static void plan() {
    i64 next = NEVER;
    for (const Wait& wait : waits) next = std::min(next, when(wait.x, wait.to_left));
    if (next == planned) return;
    planned = next;
    if (next != NEVER)
        sim_At(next, [next] {
            if (next == planned) arrive(); // else the carriage has got another speed meanwhile
        });
}

void carriage_Await(double x, bool to_left, u32 tag, std::function<void()> act) {
    waits.push_back({x, to_left, tag, std::make_shared<std::function<void()>>(std::move(act))});
    plan();
}
void carriage_Forget(u32 tag) {
    waits.erase(std::remove_if(waits.begin(), waits.end(), [&](const Wait& w) { return w.tag == tag; }),
                waits.end());
}

// ---- Motion

static u32 drives; // counts the drive commands: an older stop has no effect
static auto& at_stop = *new std::vector<std::function<void()>>;

static void stopped() {
    const auto acts = std::move(at_stop);
    at_stop.clear();
    for (const auto& act : acts) act();
}

static void set_Run(double x, double v0, double v1) {
    run = {sim_Now(), x, v0, v1};
    const u32 drive = ++drives;
    if (v1 == 0)
        sim_After(static_cast<i64>(run.ramp() * 1e6) + 1, [drive] {
            if (drive == drives) stopped();
        });
    planned = NEVER;
    plan();
}

void carriage_Drive(double v) {
    if (!motors_Powered()) v = 0;
    if (v != 0) {
        noticed_Start(CAR_MOT);
        stopped();
    }
    set_Run(carriage_X(), carriage_Speed(), v);
}
void carriage_Place(double x) {
    set_Run(x, 0, 0);
    inputs_Changed();
}
void carriage_Found(double x) {
    carriage_Place(x);
    scale.at_0 = -x * scale.per_mm;
    scale.raw_at_0 = -x * RAW_PER_MM;
}
void carriage_WhenStopped(std::function<void()> act) {
    at_stop.push_back(std::move(act));
    if (run.v1 == 0 && seconds() >= run.ramp()) stopped();
}

// ---- The rails: sensors at the ends, and buffers behind them

double x_of_Init() { return x_of_Needle(1) - size.Extend_R + 5; }
static double end_X() { return x_of_Needle(size.Needles + size.SelCnt_Dist) + size.Extend_L - 5; }
static constexpr double BEYOND = 40; // mm from a sensor to its buffer

static i32 at_Init() { return carriage_X() <= x_of_Init(); }
static i32 at_End() { return carriage_X() >= end_X(); }
static i32 over_Run() {
    return carriage_Overrun &&
           (carriage_X() <= x_of_Init() - BEYOND + 0.5 || carriage_X() >= end_X() + BEYOND - 0.5);
}

static constexpr u32 RAILS = 0xFFFFFFFF;

// A sensor changes each time the carriage passes its edge, one way and the other.
static void watch_Edge(double x, bool to_left) {
    carriage_Await(x, to_left, RAILS, [=] {
        inputs_Changed();
        watch_Edge(to_left ? x - 0.01 : x + 0.01, !to_left);
    });
}
static void watch_Buffer(double x, bool to_left) {
    carriage_Await(x, to_left, RAILS, [=] {
        if (carriage_Speed() != 0) // else it already stood there
            notice("the carriage runs into its %s buffer at %.0f cm/s", to_left ? "left" : "right",
                   std::abs(carriage_Speed()) / 10);
        set_Run(x, 0, 0);
        inputs_Changed();
        carriage_Await(to_left ? x - 1 : x + 1, !to_left, RAILS, [=] {
            inputs_Changed();
            watch_Buffer(x, to_left);
        });
    });
}

void carriage_Build() {
    const i32 gauge = config_Number("NeedleBed", "Conf", "Gauge", 12);
    const i32 bits = gauge <= 2 ? 5 : gauge <= 5 ? 4 : gauge <= 10 ? 3 : 2;
    size = {gauge,
            config_Number("NeedleBed", "Conf", "NbNeedles", 616),
            config_Number("Selection", "Conf", "SelCnt_Dist", 316),
            config_Number("YarnGuides", "Conf", "Extend_R", 210),
            config_Number("YarnGuides", "Conf", "Extend_L", 480),
            1 << config_Number("NeedleBed", "Conf", "Mantisse_NbBits", bits),
            config_Number("Machine", "Conf", "DEZ_Type", 32),
            config_Number("Selection", "Conf", "Offset_F", 0),
            config_Number("Selection", "Conf", "Offset_B", 0),
            config_Number("Selection", "SEL_KN_RL_S1_F", "SelCnt_Shift", 55),
            config_Number("YarnTraps", "Conf", "Nb_R", 0),
            config_Number("YarnTraps", "Conf", "Nb_L", 0)};
    // The boards still know the scale of the last calibration: needle n at (25 * gauge + n) needles' counts.
    scale.per_mm = size.Gauge * size.Per_Needle / 25.4;
    scale.at_0 = 25 * size.Gauge * size.Per_Needle;
    scale.raw_at_0 = scale.at_0 / scale.per_mm * RAW_PER_MM;

    run = {sim_Now(), x_of_Init() - 3, 0, 0};
    watch_Edge(x_of_Init(), true);
    watch_Edge(end_X(), true);
    watch_Buffer(x_of_Init() - BEYOND, false);
    watch_Buffer(end_X() + BEYOND, true);
    input_Rule(CAR_INIT, at_Init);
    input_Rule(CAR_END, at_End);
    input_Rule(CAR_OVER_RUN, over_Run);
}
