#include "Devices.h"
#include "Boards.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Guides.h"
#include "Inputs.h"
#include "Motors.h"
#include "Passes.h"
#include "Simulation.h"
#include <algorithm>
#include <cmath>
#include <sstream>

// ---- Comb: home under the bed (0) to the end stop over it (100)
//
//   0 home      30-35 (type 3)      45-50 mark      80-85 mark      100 over the needles
//
// Torque lifts it, with direction 1, or lets it sink. Above the upper mark its needles take the fabric: let down
// it hangs under the bed, and sinks with the fabric, one a pass, until full torque pulls it home or the run is over.

static struct {
    double height = 0;
    i64 looked = 0;
    bool fabric = false;
    i32 type = 1;
    bool three_marks = false;
} comb;

static constexpr i32 LIFTS = 200, PULLS_HOME = 4000; // torque
static constexpr double HANGS = 79, UPPER_MARK = 85;

static double comb_Speed() { // a second
    const i32 torque = output_Level(COMB_MOT_H1);
    if (output_Level(COMB_DIR_H1)) return torque > LIFTS && comb.height < 100 ? 50 : 0;
    if (torque <= 0 || comb.height <= 0) return 0;
    const bool run_Over = input_Level(CAR_INIT) && carriage_Speed() == 0;
    return comb.fabric && comb.height <= HANGS && torque < PULLS_HOME && !run_Over ? 0 : -100;
}
static bool move_Comb() {
    const double speed = comb_Speed(), before = comb.height;
    const double seconds = static_cast<double>(sim_Now() - comb.looked) / 1e6;
    comb.looked = sim_Now();
    comb.height = std::clamp(before + speed * std::min(seconds, 0.02), 0.0, 100.0);
    if (comb.height > UPPER_MARK) comb.fabric = true;
    if (comb.height <= 0) comb.fabric = false;
    return speed != 0;
}
static bool between(double from, double to) { return comb.height >= from && comb.height <= to; }
static i32 comb_Home() { return comb.height <= 0; }
static i32 comb_Mark() {
    if (comb.type == 4) return comb.height >= 90;
    return between(45, 50) || between(80, 85) || (comb.three_marks && between(30, 35));
}
static i32 comb_Second() { return comb.type == 2 ? between(25, 30) : comb.type == 4 && between(45, 50); }

// ---- Trap units: one window in which the selection shaft stands right to the movement shaft

static constexpr i32 WINDOW = 150, WINDOW_LENGTH = 400; // steps

template <u16 movement, u16 selection> static i32 trap_In() {
    const i32 apart = motor_Position(selection) - motor_Position(movement);
    return apart >= WINDOW && apart < WINDOW + WINDOW_LENGTH;
}

// ---- Yarn guides: 0 while one stands in front of the sensor at an end of the bed

static i32 guide_Free(double x) {
    static constexpr double HALF_WIDTH = 8; // mm
    for (const Guide& guide : guides_All())
        if (std::abs(guide_X(guide) - x) <= HALF_WIDTH) return 0;
    return 1;
}
static i32 free_R() { return guide_Free(x_of_Needle(1)); }
static i32 free_L() { return guide_Free(x_of_Needle(size.Needles)); }

// ---- Yarn picks stand at home while their motors count 0

template <u16 motor> static i32 at_Home() { return motor_Position(motor) == 0; }

// ---- Yarn feeders deliver what the needles take, or more or less of it

static i32 percent[12] = {100, 100, 100, 100, 100, 100, 100, 100, 100, 100, 100, 100};
void feeder_Delivers(i32 feeder, i32 of_Needed) { percent[feeder - 1] = of_Needed; }

// A loop takes 6 mm at stitch 300, and the more, the deeper the stitch motor of its bed pulls the needles.
void feeders_Row(const Guide& guide, const Sim_Feed& feed) {
    const bool right = passes.back().direction;
    const Needle_Work work = work_Of(passes.back(), feed.system);
    const i32 first_Motor = feed.system == 1   ? STITCH_RL_MOT_S1_F
                            : feed.system == 2 ? STITCH_RL_MOT_S2_F
                                               : STITCH_RL_MOT_S3_F;
    double yarn = 0; // tenths of a millimetre
    for (const i32 bed : {0, 1}) {
        const u16 motor = static_cast<u16>(first_Motor + 2 * bed + (right ? 4 : 0));
        const double loop =
            60 * (motor_Position(motor) + motor_GetParameter(motor, IDP::Offset, 0) + 33) / 333.0;
        for (i32 n = std::max(1, feed.first); n <= std::min(size.Needles, feed.last); ++n)
            if (work.knit[bed][static_cast<size_t>(n)] || work.tuck[bed][static_cast<size_t>(n)])
                yarn += loop;
    }
    std::istringstream feeders(guide.feeders);
    for (i32 feeder; feeders >> feeder;)
        if (feeder >= 1 && feeder <= 12)
            yarn_Delivered(static_cast<u16>(YARN_FEEDER_1 + feeder - 1),
                           static_cast<i32>(std::lround(yarn * percent[feeder - 1] / 100)));
}

// ---- All

static bool looking;

static bool motors_Watched() {
    for (const u16 id :
         {TRAP_MOT_R_IN, TRAP_MOT_L_IN, YGS_ADJUSTEMENT_SENSOR_FIRST, YGS_ADJUSTEMENT_SENSOR_LAST})
        if (input_Watched(id)) return true;
    return false;
}
static void look() {
    const bool comb_Moves = move_Comb();
    inputs_Changed();
    looking = comb_Moves || (motors_Watched() && motors_Moving());
    if (looking) sim_After(5 * MS, look);
}
void devices_Look() {
    if (looking) return;
    looking = true;
    comb.looked = sim_Now();
    sim_After(5 * MS, look);
}

double comb_Height() { return comb.height; }

void devices_Pass() {
    if (comb.fabric && comb.height <= HANGS) comb.height = std::max(comb.height - 1, 0.0);
    inputs_Changed();
}

void devices_Build() {
    comb.type = config_Number("Comb", "Conf", "Type", 1);
    comb.three_marks = comb.type == 3 && (size.Model == 42 || size.Model == 44 || size.Model == 45);
    input_Rule(COMB_INIT_H1, comb_Home);
    input_Rule(COMB_POS_H1, comb_Mark);
    input_Rule(COMB_POS_2_H1, comb_Second);
    input_Rule(YPICK_INIT_R_H1, at_Home<YPICK_MOT_R_H1>);
    input_Rule(YPICK_INIT_L_H1, at_Home<YPICK_MOT_L_H1>);
    input_Rule(TRAP_MOT_R_IN, trap_In<TRAP_MOT_R_MVT, TRAP_MOT_R_SEL>);
    input_Rule(TRAP_MOT_L_IN, trap_In<TRAP_MOT_L_MVT, TRAP_MOT_L_SEL>);
    input_Rule(YGS_ADJUSTEMENT_SENSOR_FIRST, free_R);
    input_Rule(YGS_ADJUSTEMENT_SENSOR_LAST, free_L);
}
