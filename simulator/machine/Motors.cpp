#include "Motors.h"
#include "Carriage.h"
#include "Devices.h"
#include "Inputs.h"
#include "Simulation.h"
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>

// How fast they are: steps a second, and the time that a homing takes.
static constexpr struct {
    u16 first, last;
    i32 speed, homing_ms;
} KINDS[] = {
    {RACK_MOT, RACK_MOT, 2000, 800},
    {TKDW_UP_MOT, TKDW_UP_MOT, 200, 500},
    {YPICK_MOT_R_H1, YPICK_MOT_L_H1, 1000, 500},
    {LOAD_UP_MOT_SEC_0, LOAD_UP_MOT_INIT_1, 500, 500},
    {STITCH_RL_MOT_S1_F, STITCH_LR_INIT_S3_B, 3000, 500},
    {YG1_MOT, YG64_MOT, 6000, 500},
    {TRAP_MOT_R_MVT, TRAP_MOT_L_IN, 200000, 50},
    {0, 0xFFFF, 2000, 500},
};

struct Motor {
    double from = 0, to = 0; // steps
    i64 start = 0, end = 0;
    std::shared_ptr<Command> under_way;
    u32 orders = 0;         // tells a move from the one before
    bool following = false; // the carriage, at this distance in counts
    i32 distance = 0;
    i32 saved = 0, lost = 0;
    std::map<u16, i32> parameters;
};
static auto& motors = *new std::map<u16, Motor>;

static const auto& kind(u16 id) {
    const auto* row = KINDS;
    while (id < row->first || id > row->last) ++row;
    return *row;
}

void motor_Parameter(u16 id, u16 parameter, i32 value) { motors[id].parameters[parameter] = value; }
i32 motor_GetParameter(u16 id, u16 parameter, i32 missing) {
    const auto& parameters = motors[id].parameters;
    const auto found = parameters.find(parameter);
    return found == parameters.end() ? missing : found->second;
}

// Yarn guides: steps for a count, 4 * 2^Den steps per Num counts.
bool is_Guide(u16 id) { return id >= YG1_MOT && id <= YG64_MOT; }
static bool is_Seen(u16 id) { return is_Guide(id) || id >= TRAP_MOT_R_MVT; }
static double steps_per_Count(u16 id) {
    if (!is_Guide(id)) return 1;
    const i32 num = motor_GetParameter(id, IDP::Num, 4), den = motor_GetParameter(id, IDP::Den, 0);
    return num ? num / (4.0 * (1 << (den & 15))) : 1;
}
static i32 offset(u16 id) { return is_Guide(id) ? motor_GetParameter(id, IDP::Offset, 0) : 0; }
static double steps_of(u16 id, i32 count) { return (count + offset(id)) * steps_per_Count(id); }

double motor_Steps(u16 id) {
    const Motor& motor = motors[id];
    if (motor.following) return steps_of(id, carriage_Count() + motor.distance);
    if (sim_Now() >= motor.end) return motor.to;
    return motor.from + (motor.to - motor.from) * static_cast<double>(sim_Now() - motor.start) /
                            static_cast<double>(motor.end - motor.start);
}
i32 motor_Position(u16 id) {
    return static_cast<i32>(std::lround(motor_Steps(id) / steps_per_Count(id))) - offset(id);
}

static void stand(u16 id, double at) {
    Motor& motor = motors[id];
    ++motor.orders;
    motor.from = motor.to = at;
    motor.start = motor.end = sim_Now();
    motor.following = false;
}
void motor_SetPosition(u16 id, i32 position) { stand(id, steps_of(id, position)); }
void motor_Push(u16 id, i32 by) { stand(id, motor_Steps(id) + by * steps_per_Count(id)); }
void motor_Lose(u16 id, i32 lost) { motors[id].lost = lost; }

void motor_Stop(u16 id) {
    stand(id, motor_Steps(id));
    if (const auto command = std::move(motors[id].under_way)) command->finish();
}

// Sends the motor to a place in steps; what was under way ends. A command given answers on arrival.
static void go(u16 id, double to, i64 us, const Command* command) {
    motor_Stop(id);
    Motor& motor = motors[id];
    motor.to = to;
    motor.end = motor.start + us;
    if (is_Seen(id)) devices_Look();
    if (!command) return;
    motor.under_way = std::make_shared<Command>(*command);
    sim_After(us, [id, order = ++motor.orders] {
        if (motors[id].orders == order) motor_Stop(id);
    });
}
static i64 travel(u16 id, double way) {
    return 10 * MS + static_cast<i64>(std::abs(way) / kind(id).speed * 1e6);
}

i32 motor_Home(const Command& command, i32 then) {
    const u16 id = command.id();
    Command answer = command;
    answer.reply.put(is_Guide(id) ? then : motors[id].lost);
    // The second motor of a pair is named last; the answer names the one that found its home.
    const i32 pair = (command.message.function & 0x3F) == 9 ? 9 : 11;
    if (command.message.len >= pair) answer.reply.put(id);
    motors[id].lost = 0;
    motor_Stop(id);
    const double target = steps_of(id, then);
    const i64 us = kind(id).homing_ms * MS;
    stand(id, is_Guide(id) ? target : 0); // a guide learns only where it stands
    go(id, target, us, &answer);
    return LATER;
}

i32 motor_Move(const Command& command) {
    const u16 id = command.id();
    const i32 target = command.message.value(6), mode = command.byte(11);
    const double here = motor_Steps(id);
    const bool in_steps = mode >= 2 || !is_Guide(id);
    const double to = mode & 1   ? here + target * (in_steps ? 1 : steps_per_Count(id))
                      : in_steps ? target
                                 : steps_of(id, target);
    const i64 us = travel(id, to - here);
    go(id, to, us, &command);
    if (command.message.len >= 14) { // a second motor moves along
        const u16 other = command.message.word(12);
        go(other, motor_Steps(other) + to - here, us, nullptr);
    }
    return LATER;
}

i32 motor_Phase(const Command& command) {
    go(command.id(), motor_Steps(command.id()), 300 * MS, &command);
    return LATER;
}

void motor_Save(u16 id, bool save) {
    if (save)
        motors[id].saved = motor_Position(id);
    else
        motor_SetPosition(id, motors[id].saved);
}

void motor_Follow(const Command& command) {
    const u16 id = command.id();
    const i32 end = command.message.value(8), store = command.message.value(10);
    const bool to_left = command.board->direction == 0, in_steps = command.byte(15) != 0;
    motor_Stop(id);
    motors[id].following = true;
    motors[id].distance = command.message.value(12);
    carriage_Await(x_of_Count(end), to_left, board_Tag(*command.board), [id, store, in_steps] {
        if (!motors[id].following) return;
        const double to = in_steps ? store : steps_of(id, store);
        go(id, to, travel(id, to - motor_Steps(id)), nullptr);
    });
}

std::vector<u16> motors_Used() {
    std::vector<u16> ids;
    for (const auto& [id, motor] : motors)
        if (motor.orders) ids.push_back(id);
    return ids;
}

bool motors_Moving() {
    for (const auto& [id, motor] : motors)
        if (is_Seen(id) && (motor.following || motor.end > sim_Now())) return true;
    return false;
}
