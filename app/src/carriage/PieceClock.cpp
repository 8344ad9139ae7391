#include "carriage/PieceClock.h"
#include "Clock.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Work.h"
#include <algorithm>

template <class Start, class Total> static void begin_Clock(Start& start, Total& total) {
    start = McState.CarMode == CAR_MODE_AUTO ? 0 : clock_Time();
    total = 0;
}
template <class Start, class Total> static void run_Clock(Start& start, Total& total, u8 Event) {
    if (Event == 0 && start == 0) start = clock_Time();
    if (Event == 2 && start != 0) {
        total += static_cast<i32>(clock_Time() - start);
        start = 0;
    }
}

static T_PackagePanel* get_Panel() {
    const i32 i = Package.Current;
    return i >= 0 && i <= 12 ? &Package.Panel[i] : nullptr;
}

void Time_Stop_Panel_Init(u8 Batch) {
    if (!Batch)
        begin_Clock(Work.Time_Stop_Panel.Start, Work.Time_Stop_Panel.Total);
    else if (T_PackagePanel* pPanel = get_Panel())
        begin_Clock(pPanel->Stop_Start, pPanel->Stop_Total);
}

void Time_Stop_Panel_Manage(u8 Event) {
    if (T_PackagePanel* pPanel = Package.Batch ? get_Panel() : nullptr)
        run_Clock(pPanel->Stop_Start, pPanel->Stop_Total, Event);
    run_Clock(Work.Time_Stop_Panel.Start, Work.Time_Stop_Panel.Total, Event);
}

static i32 knitted(i64 begun, i64 stop, i32 stopped) {
    const i64 until = stop ? stop : clock_Time();
    return begun ? static_cast<i32>(std::max<i64>(until - begun - stopped, 0)) : 0;
}
i32 knitting_Time() {
    return knitted(Work.Time_Start, Work.Time_Stop_Panel.Start, Work.Time_Stop_Panel.Total);
}
i32 knitting_Time(const T_PackagePanel& panel) {
    return knitted(panel.Start_Time, panel.Stop_Start, panel.Stop_Total);
}
