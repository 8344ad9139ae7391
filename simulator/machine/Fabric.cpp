#include "Fabric.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Devices.h"
#include "Inputs.h"
#include "Kept.h"
#include "Noticed.h"
#include "Simulation.h"
#include <algorithm>

// ---- Comb: home under the bed (0) to the end stop over it (100)
//
//   0 home      30-35 (type 3)      45-50 mark      rollers      80-85 mark      100 over the needles
//
// Torque lifts it, with direction 1, or lets it sink. Above the upper mark its needles take the fabric: let down
// it hangs under the bed, and sinks with the fabric, one a pass, until full torque pulls it home. After a run somebody
// takes the fabric off, and the little torque that then sends it home is enough. A piece that is continued after a power
// failure begins in the same place, but with the torque that draws the fabric.

static auto& comb = kept().comb;
static i64 looked;
static i32 type = 1, sent_Home; // sent_Home: the torque
static bool three_marks;

static constexpr i32 LIFTS = 200, PULLS_HOME = 4000; // torque
static constexpr double HANGS = 79;

static bool between(double from, double to) { return comb.height >= from && comb.height <= to; }

static double comb_Speed() { // a second
    const i32 torque = output_Level(COMB_MOT_H1);
    if (!motors_Powered()) return 0;
    if (output_Level(COMB_DIR_H1)) return torque > LIFTS && comb.height < 100 ? 50 : 0;
    if (torque <= 0 || comb.height <= 0) return 0;
    const bool run_Over = input_Level(CAR_INIT) && carriage_Speed() == 0 && torque <= sent_Home;
    return comb.fabric && comb.height <= HANGS && torque < PULLS_HOME && !run_Over ? 0 : -100;
}

static i32 comb_Home() { return comb.height <= 0; }
static i32 comb_Mark() {
    if (type == 4) return comb.height >= 90;
    return between(45, 50) || between(80, 85) || (three_marks && between(20, 25));
}
static i32 comb_Second() { return type == 2 ? between(25, 30) : type == 4 && between(45, 50); }

double comb_Height() { return comb.height; }

// ---- Take-down rollers

static bool on_Comb() { return between(55, 75); }

static void close_Rollers() {
    comb.closed = true;
    if (on_Comb()) notice("the take-down rollers close on the comb");
}
void rollers_Turned(double steps) {
    if (steps > 0)
        close_Rollers();
    else
        comb.closed = false;
}

// ---- Both

bool comb_Moves() {
    const double speed = comb_Speed(), before = comb.height;
    const double seconds = static_cast<double>(sim_Now() - looked) / 1e6;
    looked = sim_Now();
    comb.height = std::clamp(before + speed * std::min(seconds, 0.02), 0.0, 100.0);
    if (speed != 0) noticed_Start(COMB_MOT_H1);
    if (comb.height > UPPER_MARK) comb.fabric = true;
    if (comb.height <= 0) comb.fabric = false;
    if (comb.closed && speed != 0 && on_Comb()) notice("the comb runs into closed take-down rollers");
    return speed != 0;
}

// Against a stop, or an obstacle. While the carriage knits it draws the fabric that it hangs in.
bool comb_Presses() {
    static constexpr i32 HOT = 1000;
    const bool draws = comb.fabric && comb.height <= HANGS && carriage_Speed() != 0;
    return output_Level(COMB_MOT_H1) >= HOT && motors_Powered() && comb_Speed() == 0 && !draws;
}

void fabric_Output(u16 id, i32 level) {
    if (id == TKDW_UP_MOT && level != 0) close_Rollers();
    if (id != COMB_MOT_H1 && id != COMB_DIR_H1) return;
    devices_Look();
}

static constexpr i32 HOLDS = 12; // passes of its own weight

void fabric_Pass(bool knitted) {
    const bool hangs = comb.fabric && comb.height <= HANGS;
    if (hangs) comb.height = std::max(comb.height - 1, 0.0);
    static i32 loose = 0;
    const bool drawn = (hangs && output_Level(COMB_MOT_H1) > 0) || output_Level(TKDW_UP_MOT) != 0 ||
                       output_Level(TKDW_LOW_MOT) != 0;
    loose = drawn ? 0 : loose + knitted;
    if (loose == HOLDS) notice("the fabric is not drawn");
}

void fabric_Build() {
    type = config_Number("Comb", "Conf", "Type", 1);
    sent_Home = config_Number("Comb", "Const", "Tork_Init", 50);
    three_marks = type == 3 &&
                  (size.Model == MODEL_PELV_1 || size.Model == MODEL_PELV_2 || size.Model == MODEL_PELV_2P);
    input_Rule(COMB_INIT_H1, comb_Home);
    input_Rule(COMB_POS_H1, comb_Mark);
    input_Rule(COMB_POS_2_H1, comb_Second);
}
