#include "Guides.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Devices.h"
#include "Inputs.h"
#include "Motors.h"
#include "Noticed.h"
#include "Passes.h"
#include "Traps.h"
#include "config/GuideMotors.h"
#include "program/Guides.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>

static auto& guides = *new std::vector<Guide>;

static struct { // mm
    i32 nb = 2;
    double centre[3] = {};
    double offset = 0; // of a guide behind its system
} systems;

const std::vector<Guide>& guides_All() { return guides; }
Guide* guide_Find(const std::string& name) {
    const auto found =
        std::find_if(guides.begin(), guides.end(), [&](const Guide& g) { return g.name == name; });
    return found == guides.end() ? nullptr : &*found;
}
Guide* guide_OfMotor(u16 id) {
    const auto found =
        std::find_if(guides.begin(), guides.end(), [&](const Guide& g) { return g.motor == id; });
    return id == 0 || found == guides.end() ? nullptr : &*found;
}

// ---- Places

static constexpr double AT_SENSOR = 500, BED = 15000; // steps, counted from the guide's own side

static double beside_Bed() { // where the sensors stand
    return size.Model == MODEL_VELKOR || size.Model == MODEL_VELKOR_WEAVING ? 2 * 25.4 : 0;
}
double x_of_Steps(const Guide& guide, double steps) {
    const double first = x_of_Needle(1), last = x_of_Needle(size.Needles), mm = (last - first) / BED;
    return guide.right ? first - beside_Bed() + (steps - AT_SENSOR) * mm
                       : last + beside_Bed() + (steps + AT_SENSOR) * mm;
}
double steps_of_X(const Guide& guide, double x) {
    const double zero = x_of_Steps(guide, 0);
    return (x - zero) / (x_of_Steps(guide, 1) - zero);
}

double guide_X(const Guide& guide) {
    if (guide.motor) return x_of_Steps(guide, motor_Steps(guide.motor));
    return guide.taken_By < 0 ? guide.x : guide.x + carriage_X() - guide.taken_At;
}
void guide_Push(Guide& guide, double x) {
    if (guide.motor)
        motor_Stand(guide.motor, steps_of_X(guide, x));
    else
        guide.x = x, guide.taken_By = -1;
    inputs_Changed();
}

// The sensors see the arm of a guide. A cam guide that comes to one that stands lifts the arm, but for a notch in the
// middle of its cam, or a little before it:
//
//    ____      ____           ____
//        \____/    \____/\____/         height of the arm, while the cam guide goes past
static bool is_Lifted(const Guide& guide) {
    static constexpr double NOTCH = 4, CAM = 8.5, POPUP = 9.3; // mm to either side
    if (!guide.carried_By || motor_Moves(guide.motor)) return false;
    const Guide& cam = guides[static_cast<size_t>(guide.carried_By - 1)];
    const double ahead = cam.popup ? (cam.right ? POPUP : -POPUP) : 0;
    const double apart = std::abs(guide_X(cam) - guide_X(guide) - ahead);
    return apart > NOTCH && apart <= CAM;
}
bool guides_Seen(bool left) {
    static constexpr double ARM = 8; // mm to either side
    const double x = left ? x_of_Needle(size.Needles) + beside_Bed() : x_of_Needle(1) - beside_Bed();
    return std::any_of(guides.begin(), guides.end(), [&](const Guide& guide) {
        return !guide.cam && std::abs(guide_X(guide) - x) <= ARM && !is_Lifted(guide);
    });
}

double trap_X(i32 number) {
    const auto setting = [](const char* name, i32 missing) {
        return config_Number("YarnTraps", "Conf", name, missing);
    };
    const bool right = number <= 128;
    const double out = setting(right ? "Offset_First_R" : "Offset_First_L", right ? 91 : 50) +
                       ((right ? number : number - 128) - 0.5) * setting("Offset_Next", 16);
    return right ? x_of_Needle(1) - out : x_of_Needle(size.Needles) + out;
}

static constexpr double WIDTH = 40;  // of a guide with its holder
static constexpr double IN_TRAP = 2; // as near as a guide stands to the middle of its trap
static constexpr double BEYOND_TRAPS = 30;
static double ends[2];
double rail_End_R() { return ends[0]; }
double rail_End_L() { return ends[1]; }

// ---- Yarn

i32 systems_Nb() { return systems.nb; }
double system_Centre(i32 system) { return systems.centre[system - 1]; }

static i32 side() { return passes.back().direction ? -1 : 1; } // where the carriage runs to

void guide_Fed(const Guide& guide, double from, double to, double ahead, bool broken_Off) {
    if (guide.cam) return;
    i32 system = 0;
    const auto beside = [&](i32 s) { return std::abs(ahead - systems.centre[s] - side() * systems.offset); };
    for (i32 s = 1; s < systems.nb; ++s)
        if (beside(s) < beside(system)) system = s;
    if (broken_Off) to = carriage_X() - systems.centre[system];
    const double needle = x_of_Needle(1);
    passes.back().feeds.push_back({guide.name, system + 1,
                                   static_cast<i32>(std::lround(std::min(from, to) / needle)),
                                   static_cast<i32>(std::lround(std::max(from, to) / needle)), broken_Off});
    feeders_Row(guide, passes.back().feeds.back());
    traps_Fed(passes.back().feeds.back());
}

// ---- Solenoids: while one is on, its bolt takes along the guide that it meets

static constexpr u16 SYSTEM_2 = YG1_CMD_S2 - YG1_CMD_S1;
static constexpr double CATCHES = 3; // mm

// Notes where the carriage has taken the guide, and which needles it has fed on the way.
static void guide_Brought(Guide& guide) {
    const double from = guide.x;
    guide.x = guide_X(guide);
    guide.taken_At = carriage_X();
    if (std::abs(guide.x - from) < CATCHES) return;
    if (guide.held) notice("guide %s is taken back: its solenoid is still on", guide.name.c_str());
    guide_Fed(guide, from, guide.x, carriage_X() - guide.x, carriage_Speed() == 0);
}

void guides_Output(u16 id, bool on) {
    const i32 system = id >= YG1_CMD_S2;
    const u16 rail = static_cast<u16>(id - system * SYSTEM_2);
    const u32 tag = 0x10000u | id;
    carriage_Forget(tag);
    for (Guide& guide : guides) {
        if (guide.motor || guide.output != rail) continue;
        if (!on && guide.taken_By == system) {
            guide_Brought(guide);
            guide.taken_By = -1;
            guide_Arrived(guide);
        }
        if (!on || guide.taken_By >= 0) continue;
        const double bolt = systems.centre[system] + side() * systems.offset; // behind the carriage
        carriage_Await(guide.x + bolt, side() > 0, tag, [&guide, system, bolt] {
            if (std::abs(carriage_X() - bolt - guide.x) > CATCHES) return; // the bolt came down too late
            guide.taken_At = carriage_X();
            guide.taken_By = system;
            guide.held = false;
        });
    }
}

void guides_Turn() {
    motors_Turn();
    for (Guide& guide : guides) {
        if (guide.taken_By < 0) continue;
        guide_Brought(guide);
        guide.held = true;
    }
}

static constexpr double CARRIES = 45; // mm between a guide and its cam guide

void guide_Arrived(const Guide& guide) {
    const double x = guide_X(guide);
    if (guide.carried_By && x > 0 && x < x_of_Needle(size.Needles)) { // beside the bed it may be ahead
        const Guide& cam = guides[static_cast<size_t>(guide.carried_By - 1)];
        // On the older bars the middle of the cam lies beside its guide motor's place.
        const double middle = !cam.popup && size.Model <= MODEL_PELV_1 ? -27 : 0;
        if (std::abs(guide_X(cam) - x - middle) > CARRIES)
            notice("guide %s moves without its cam guide", guide.name.c_str());
    }
    if (!guide.rail_Mate) return;
    const Guide& other = guides[static_cast<size_t>(guide.rail_Mate - 1)];
    const double apart = (guide_X(other) - guide_X(guide)) * (guide.right ? 1 : -1);
    // The traps begin beside the last needles: a guide in its own is out of the way of those that knit up to there.
    const auto waits = [](const Guide& g) { return std::abs(guide_X(g) - g.trap) < IN_TRAP; };
    if (apart < (waits(guide) || waits(other) ? 0 : WIDTH))
        notice("guides %s and %s meet", guide.name.c_str(), other.name.c_str());
}

// ---- The machine's own guides

// The outputs carry six rails; guides 7 and on stand at the left of one that a right guide has.
static u16 output_Of(i32 guide) {
    const i32 rail = guide <= 6 ? guide : size.Model == MODEL_HUX ? guide - 6 : guide == 7 ? 1 : 6;
    return static_cast<u16>(YG1_CMD_S1 + rail - 1);
}

void guides_Build() {
    const double half_Needle = x_of_Needle(1) / 2;
    systems.nb = config_Number("Systems", "Conf", "Nb", 2);
    for (i32 s = 0; s < 3; ++s)
        systems.centre[s] =
            half_Needle * config_Number("Systems", "Conf", "Centre_S" + std::to_string(s + 1), 151 + 192 * s);
    systems.offset = half_Needle * config_Number("YarnGuides", "Conf", "Offset_Std", 44);
    const bool motors = config_Number("YarnGuides", "Conf", "With_Motor", 0) != 0;
    const i32 nb = std::min(config_Number("YarnGuides", "Conf", "Nb", 8), YG_MAX - 1),
              nb_right = config_Number("YarnGuides", "Conf", "Nb_R", 6);
    for (i32 n = 1; n <= nb; ++n) {
        const std::string child = "YG" + std::to_string(n);
        const auto tags = config_Tags("YarnGuides", child);
        Guide& guide = guides.emplace_back();
        guide.number = n;
        guide.name = tags.empty() ? std::to_string(n) : config_Text(tags[0], "Name");
        if (!tags.empty()) guide.feeders = config_Text(tags[0], "YarnFeeder");
        guide.right = n <= nb_right;
        const i32 type = config_Number("YarnGuides", child, "Type", 0);
        guide.cam = is_YG_type_cam(type);
        guide.popup = type == 7;
        if (!guide.cam) guide.carried_By = config_Number("YarnGuides", child, "YG_Linked", 0);
        guide.motor = motors ? guide_Motor(n) : 0;
        guide.output = motors ? 0 : output_Of(n);
        guide.x = guide.trap =
            trap_X(config_Number("YarnGuides", child, "TrapNum", guide.right ? n : 128 + n - nb_right));
        if (motors) motor_Stand(guide.motor, steps_of_X(guide, guide.x));
    }
    ends[0] = std::min(trap_X(std::max(size.Traps_R, 1)), x_of_Needle(1) - size.Extend_R) - BEYOND_TRAPS;
    ends[1] = x_of_Needle(size.Needles + size.SelCnt_Dist) + size.Extend_L + BEYOND_TRAPS;
    const auto rail = [](const Guide& g) { return g.name.substr(0, g.name.size() - 1); }; // 3R and 3L
    for (Guide& a : guides)
        for (const Guide& b : guides)
            if (&a != &b &&
                (motors ? rail(a) == rail(b) && size.Model != MODEL_QUILMO : a.output == b.output))
                a.rail_Mate = b.number;
}
