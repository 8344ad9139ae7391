#include "Devices.h"
#include "Boards.h"
#include "Carriage.h"
#include "Fabric.h"
#include "Guides.h"
#include "Inputs.h"
#include "Motors.h"
#include "Passes.h"
#include "Simulation.h"
#include <algorithm>
#include <cmath>
#include <sstream>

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
    const bool moving = comb_Moves();
    inputs_Changed();
    looking = moving || (motors_Watched() && motors_Moving());
    if (looking) sim_After(5 * MS, look);
}
void devices_Look() {
    if (looking) return;
    looking = true;
    comb_Moves(); // from now on
    sim_After(5 * MS, look);
}

void devices_Build() {
    fabric_Build();
    input_Rule(YPICK_INIT_R_H1, at_Home<YPICK_MOT_R_H1>);
    input_Rule(YPICK_INIT_L_H1, at_Home<YPICK_MOT_L_H1>);
    input_Rule(TRAP_MOT_R_IN, trap_In<TRAP_MOT_R_MVT, TRAP_MOT_R_SEL>);
    input_Rule(TRAP_MOT_L_IN, trap_In<TRAP_MOT_L_MVT, TRAP_MOT_L_SEL>);
    input_Rule(YGS_ADJUSTEMENT_SENSOR_FIRST, free_R);
    input_Rule(YGS_ADJUSTEMENT_SENSOR_LAST, free_L);
}
