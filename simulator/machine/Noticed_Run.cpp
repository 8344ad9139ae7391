// Checks each second what lasts too long, and after a run what it leaves behind.
#include "Carriage.h"
#include "Fabric.h"
#include "Inputs.h"
#include "Needles.h"
#include "Noticed.h"
#include "Simulation.h"
#include "Traps.h"
#include "carriage/CarriageButtons.h"
#include "hmi/DFB_Modal.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/Fabric.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Screen.h"
#include "records/Work.h"
#include <algorithm>
#include <utility>

// Reads a variable of the application without its lock. The thread sanitizer does not look.
template <class T> __attribute__((noinline, no_sanitize("thread"))) static T peek(const T& field) {
    return field;
}

// When the carriage moved last, the rollers' speed changed, or somebody pressed a button.
static i64 last_Action;

// ---- Too long

static bool pulls_Standing() {
    const i64 slow_Pull = peek(TkDw_Up.Slow_Time) * SECOND;
    const i32 holds = TKDW_LOW_MAX * peek(TkDw_Low.Tork_Balance) / 100;
    return sim_Now() - last_Action > slow_Pull &&
           (output_Level(TKDW_UP_MOT) != 0 || output_Level(TKDW_LOW_MOT) > holds);
}

// The run stands without an alarm, a question or a comment, and does not wait for MAN and AUTO. The comb may take 20 s
// to a mark.
static bool stands_Silent() {
    if (!is_Machine_Running() || Work.First_Run || carriage_Speed() != 0) return false;
    const T_ComponentHandler served = ManAuto_Handler;
    const bool awaits_Hands = McState.CarMode == CAR_MODE_STOP && Component[MAN_BUTTON].Callback == served &&
                              Component[AUTO_BUTTON].Callback == served;
    const bool alarm = std::any_of(std::begin(Alarms.Active), std::end(Alarms.Active),
                                   [](const u8& active) { return peek(active) != 0; });
    const bool takeDown =
        Buttons.TkDw_Page || Buttons.TkDw_Close || Buttons.TkDw_Open; // the screen shows that instead
    return !awaits_Hands && !takeDown && !alarm && !ErrState.Displayed && !ErrState.Displayed_Esc &&
           !Screen.Alarm.Pending && !Screen.Comment.Pending && peek(Stop_Allowed);
}

// The same, and nobody has asked the run to stop. While a run stops, the screen shows "The machine stops"; the carriage
// may need half a minute to reach its sensor.
static bool stands_Untold() { return stands_Silent() && !McState.Stop_Asked && !(Work.Stop & STOP_NOW); }

static constexpr struct {
    bool (*is_So)();
    i32 seconds;
    const char* what;
} LASTING[] = {{pulls_Standing, 15, "the take-down pulls on, though the carriage stands"},
               {comb_Presses, 30, "the comb motor presses on without moving"},
               {stands_Untold, 30, "the run stands, and the screen doesn't say why"},
               {stands_Silent, 35, "the run stands, and its stop comes to no end"}};

// ---- After a run

static bool stopped; // the run was stopped before its end
static bool waits;   // the power has returned, and nobody has pressed MAN or AUTO since
static i64 returned; // when it did
static i64 jogged;   // when a button of the rollers was last pressed or released

// The traps hold the yarns of all guides that have knitted. After a stop the operator sees to them.
static void yarn_In_Traps() {
    if (stopped) return;
    for (const std::string& guide : traps_Loose())
        notice("the yarn of guide %s is neither held nor cut in its trap", guide.c_str());
}

// The application's record of the fabric (PressOff) covers all loops, unless it says that there may be more. It may
// also cover needles whose loops have fallen off in this run, or that a stopped run was about to knit.
static void fabric_As_Recorded() {
    static auto about_To = Needles().Loop[0];
    const i32 right = PressOff.Bound_R, left = PressOff.Bound_L,
              second = PressOff.MultiArticle ? PressOff.Offset_MA.load() : 0;
    if (right < 0) return; // the application does not know what hangs there
    Needles record;
    if (right) record.put(right, left);
    if (second) record.put(right + second, left + second + PressOff.Wider_MA);
    const Needles now = needles_Now(), &held = needles_Held();
    const auto loops = now.Loop[0] | now.Loop[1];
    const auto more = record.Loop[0] & ~(held.Loop[0] | held.Loop[1] | loops);
    const auto before = std::exchange(about_To, more);
    if (((loops & ~record.Loop[0]).any() && !peek(PressOff.Maybe_More)) ||
        (!stopped && (more & ~before).any()))
        notice("loops on needles \"%s\", the machine believes \"%s\"", now.ranges().c_str(),
               record.ranges().c_str());
}

static constexpr void (*AFTER_RUN[])() = {yarn_In_Traps, fabric_As_Recorded};

// ---- All

void noticed_Look() {
    // Speed of the rollers at the last look; it changes some time after the carriage has stopped.
    static i32 pull;
    const i32 before = std::exchange(pull, output_Level(TKDW_UP_MOT));
    if (carriage_Speed() != 0 || pull != before) last_Action = sim_Now();
    static i32 lasted[std::size(LASTING)];
    for (size_t i = 0; i < std::size(LASTING); ++i) {
        lasted[i] = LASTING[i].is_So() ? lasted[i] + 1 : 0;
        if (lasted[i] == LASTING[i].seconds) notice("%s", LASTING[i].what);
    }
    static bool ran;
    const bool runs = is_Machine_Running();
    stopped |= (Work.Stop & STOP_NOW) != 0;
    if (ran && !runs && McState.Run && carriage_Speed() == 0)
        for (const auto rule : AFTER_RUN) rule();
    if (!ran && runs) {
        needles_Begin();
        traps_Begin();
        stopped = false;
    }
    waits &= runs;
    ran = runs || (ran && carriage_Speed() != 0);
}
void noticed_Watch() {
    noticed_Look();
    sim_After(SECOND, noticed_Watch);
}

// ---- When the power returns, nothing sets off before somebody has pressed a button

static void look_For_Question() { // before the first pass a question takes the place of the buttons
    waits &= !Work.First_Run || (peek(Stop_Allowed) && !Screen.Comment.Pending);
    if (waits) sim_After(5 * MS, look_For_Question);
}
void noticed_Power(bool on) {
    static bool before = true;
    if (on && !before) {
        waits = is_Machine_Running();
        returned = sim_Now();
        look_For_Question();
    }
    before = on;
}
void noticed_Hand(u16 input) {
    const bool car = input == MAN_BUTTON || input == AUTO_BUTTON,
               rollers = input == TKDW_UP_BUTTON_CLOSE || input == TKDW_UP_BUTTON_OPEN;
    if (car || rollers) last_Action = sim_Now();
    waits &= !car;
    if (rollers) jogged = sim_Now();
}
void noticed_Start(u16 id) {
    waits &= is_Machine_Running() && !(Work.Stop & STOP_NOW);
    const bool by_Hand = id == TKDW_UP_MOT && jogged > returned - MS; // the report takes as long as that
    if (waits && !by_Hand) notice("%s sets off by itself when the power returns", get_Component_Name(id));
}
