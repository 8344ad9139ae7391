/*
 * Keeps a start and a total of stops for the piece and for the current panel of a batch. Stopping
 * and going on act on both, so knitted() only subtracts.
 */
#include "carriage/PieceClock.h"
#include "Clock.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Work.h"
#include <algorithm>

static void begin(T_Stops& stops) {
    stops.Since = McState.CarMode == CAR_MODE_AUTO ? 0 : clock_Time();
    stops.Total = 0;
}
static void stop(T_Stops& stops) {
    // A second stop must not move Since, or the time between both would count as knitting.
    if (!stops.Since) stops.Since = clock_Time();
}
static void run(T_Stops& stops) {
    if (const i64 since = stops.Since.exchange(0)) stops.Total += static_cast<i32>(clock_Time() - since);
}

static T_Stops* stops_of_Panel() {
    const i32 i = Package.Current;
    return Package.Batch && i >= 0 && i <= 12 ? &Package.Panel[i].Stops : nullptr;
}

void begin_PieceClock() { begin(Work.Stops); }
void begin_PanelClock() {
    if (T_Stops* panel = stops_of_Panel()) begin(*panel);
}
void stop_PieceClock() {
    if (T_Stops* panel = stops_of_Panel()) stop(*panel);
    stop(Work.Stops);
}
void run_PieceClock() {
    if (T_Stops* panel = stops_of_Panel()) run(*panel);
    run(Work.Stops);
}

static i32 knitted(i64 begun, const T_Stops& stops) {
    // A lasting stop freezes the result: begun at 100, stopped at 160, Total 20 gives 40 seconds.
    const i64 since = stops.Since, until = since ? since : clock_Time();
    return begun ? static_cast<i32>(std::max<i64>(until - begun - stops.Total, 0)) : 0;
}
i32 knitting_Time() { return knitted(Work.Time_Start, Work.Stops); }
i32 knitting_Time(const T_PackagePanel& panel) { return knitted(panel.Start_Time, panel.Stops); }
