#include "Devices.h"
#include "Boards.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Fabric.h"
#include "Guides.h"
#include "Inputs.h"
#include "Motors.h"
#include "Noticed.h"
#include "Passes.h"
#include "Simulation.h"
#include <algorithm>
#include <cmath>
#include <sstream>

// ---- Trap units: the sensor is on while the selection shaft is ahead of the movement shaft by this window

static constexpr i32 WINDOW = 150, WINDOW_LENGTH = 400; // steps

template <u16 movement, u16 selection> static i32 trap_In() {
    const i32 apart = motor_Position(selection) - motor_Position(movement);
    return apart >= WINDOW && apart < WINDOW + WINDOW_LENGTH;
}

// ---- Yarn guides: 0 while one stands in front of the sensor at an end of the bed

template <bool left> static i32 guide_Free() { return !guides_Seen(left); }

// ---- Yarn picks and the feet of the load-up stand at home while their motors count 0

template <u16 motor> static i32 at_Home() { return std::abs(motor_Steps(motor)) < 1; }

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

// ---- Load-up: two feet of the carriage that press on the fabric. The security input of a foot trips when it runs
// against something. A foot with a motor is rigid while the motor has power; one with an output gives way, unless the
// settings have it switched for each guide.

struct Foot {
    u16 lowers, security;
    double behind; // mm that the foot is to the right of carriage_X()
};
static Foot feet[2];
static struct {
    bool motors, hard;
    i32 up, down; // steps
} load_Up;

static bool is_Down(const Foot& foot) {
    if (!load_Up.motors) return output_Level(foot.lowers) != 0;
    const double at = motor_Steps(foot.lowers);
    return std::abs(at - load_Up.down) < std::abs(at - load_Up.up);
}
static const Guide* guide_Under(const Foot& foot) {
    static constexpr double TOUCHES = 8; // mm
    for (const Guide& guide : guides_All())
        if (std::abs(guide_X(guide) - carriage_X() + foot.behind) <= TOUCHES) return &guide;
    return nullptr;
}
template <i32 foot> static i32 is_Blocked() {
    return carriage_Speed() != 0 && is_Down(feet[foot]) && guide_Under(feet[foot]);
}

// True while a foot is down on the moving carriage and either hard or watched.
static bool feet_Work() {
    static constexpr double AT_TRAPS = 40; // mm
    const bool hard = load_Up.motors ? motors_Powered() : load_Up.hard;
    bool down = false;
    for (const Foot& foot : feet) {
        if (carriage_Speed() == 0 || !is_Down(foot)) continue;
        down |= load_Up.hard || input_Watched(foot.security);
        if (!hard) continue;
        const char* name = get_Component_Name(foot.lowers);
        const double x = carriage_X() - foot.behind;
        if (const Guide* guide = guide_Under(foot))
            notice("%s runs into guide %s", name, guide->name.c_str());
        if (x < x_of_Needle(1) - AT_TRAPS || x > x_of_Needle(size.Needles) + AT_TRAPS)
            notice("%s is down beside the needles", name);
        if (comb_Height() > UPPER_MARK) notice("%s is down on the comb", name);
    }
    return down;
}

static void build_LoadUp() {
    const auto setting = [](const char* child, const char* name, i32 missing) {
        return config_Number("LoadUp", child, name, missing);
    };
    load_Up.motors = setting("Conf", "With_Motor", 0) == 1;
    load_Up.hard = load_Up.motors || setting("Const", "Move", 0);
    load_Up.up = setting("Const", "Up_NbSteps", 0);
    load_Up.down = setting("Const", "Down_NbSteps", 20);
    if (load_Up.motors) {
        feet[0] = {LOAD_UP_MOT_CMD_0, LOAD_UP_MOT_SEC_0, double(setting("LOAD_UP_0", "Pos", 0))};
        feet[1] = {LOAD_UP_MOT_CMD_1, LOAD_UP_MOT_SEC_1, double(setting("LOAD_UP_1", "Pos", 0))};
        input_Rule(LOAD_UP_MOT_INIT_0, at_Home<LOAD_UP_MOT_CMD_0>);
        input_Rule(LOAD_UP_MOT_INIT_1, at_Home<LOAD_UP_MOT_CMD_1>);
    } else {
        feet[0] = {LOAD_UP_CMD_R, LOAD_UP_SEC_R, double(setting("Conf", "Pos_R", 0))};
        feet[1] = {LOAD_UP_CMD_L, LOAD_UP_SEC_L, double(setting("Conf", "Pos_L", 0))};
    }
    input_Rule(feet[0].security, is_Blocked<0>);
    input_Rule(feet[1].security, is_Blocked<1>);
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
    const bool moving = comb_Moves() | feet_Work();
    inputs_Changed();
    looking = moving || (motors_Watched() && motors_Moving());
    if (looking) sim_After(5 * MS, look);
}
void devices_Look() {
    if (looking) return;
    looking = true;
    comb_Moves(); // its movement counts from now on
    sim_After(5 * MS, look);
}

void devices_Build() {
    fabric_Build();
    build_LoadUp();
    input_Rule(YPICK_INIT_R_H1, at_Home<YPICK_MOT_R_H1>);
    input_Rule(YPICK_INIT_L_H1, at_Home<YPICK_MOT_L_H1>);
    input_Rule(TRAP_MOT_R_IN, trap_In<TRAP_MOT_R_MVT, TRAP_MOT_R_SEL>);
    input_Rule(TRAP_MOT_L_IN, trap_In<TRAP_MOT_L_MVT, TRAP_MOT_L_SEL>);
    input_Rule(YGS_ADJUSTEMENT_SENSOR_FIRST, guide_Free<false>);
    input_Rule(YGS_ADJUSTEMENT_SENSOR_LAST, guide_Free<true>);
}
