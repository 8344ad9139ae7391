#include "Motors.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Devices.h"
#include "Fabric.h"
#include "Guides.h"
#include "Inputs.h"
#include "Noticed.h"
#include "Simulation.h"
#include "Traps.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>

// Speed of the motors `first` to `last` in steps a second, and the time that a homing takes.
static constexpr struct {
    u16 first, last;
    i32 speed, homing_ms;
} KINDS[] = {
    {RACK_MOT, RACK_MOT, 5000, 800},
    {TKDW_UP_MOT, TKDW_UP_MOT, 200, 500},
    {YPICK_MOT_R_H1, YPICK_MOT_L_H1, 1000, 500},
    {STITCH_RL_MOT_S1_F, STITCH_LR_INIT_S3_B, 3000, 500},
    {YG1_MOT, YG64_MOT, 6000, 500},
    {TRAP_MOT_R_MVT, TRAP_MOT_L_IN, 200000, 50},
    {0, 0xFFFF, 2000, 500},
};
static constexpr i32 GUIDE_SPEED = 100; // steps a second, for each unit of the speed that a command names

// A guide that follows the carriage at a distance, in counts. The distance changes to `next` while the carriage goes
// from the count `from` to `to`. A guide that wasn't at its place when the carriage came by catches up.
struct Follow {
    const Board* board = nullptr; // null: it does not follow
    u32 order = 0;                // number of the order, of Motor::orders
    i32 distance = 0, next = 0, from = 0, to = 0;
    double late = 0; // steps that it is behind at the time `start`; none any more at `caught`
    i64 start = 0, caught = 0;
    double began = 0; // mm, where it began to follow
};

struct Motor {
    double from = 0, to = 0; // steps
    i64 start = 0, end = 0;
    std::shared_ptr<Command> under_way;
    u32 orders = 0;  // counts moves: one that a later move has replaced never arrives
    u32 follows = 0; // counts checks whether the guide follows; the latest one counts
    bool phased = false;
    Follow follow;
    // While the machine stands, its board keeps where it is, in steps, and how it follows the carriage.
    double saved = 0;
    Follow saved_Follow;
    bool homed = true; // since it got current
    i32 lost = 0;      // steps that the board does not know of, until the next homing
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

// Yarn guides: steps for a count, Num steps per 4 * 2^Den counts.
static bool is_Guide(u16 id) { return id >= YG1_MOT && id <= YG64_MOT; }
// Motors whose movement sensors see.
static bool is_Seen(u16 id) { return is_Guide(id) || (id >= TRAP_MOT_R_MVT && id <= TRAP_MOT_L_IN); }
static double steps_per_Count(u16 id) {
    if (!is_Guide(id)) return 1;
    const i32 num = motor_GetParameter(id, IDP::Num, 4), den = motor_GetParameter(id, IDP::Den, 0);
    return num ? num / (4.0 * (1 << (den & 15))) : 1;
}
static i32 offset(u16 id) { return is_Guide(id) ? motor_GetParameter(id, IDP::Offset, 0) : 0; }
static double steps_of(u16 id, double count) { return (count + offset(id)) * steps_per_Count(id); }

static double distance_Now(const Follow& follow) {
    if (follow.from == follow.to) return follow.next;
    const double part = (carriage_Count() - follow.from) / static_cast<double>(follow.to - follow.from);
    return follow.distance + (follow.next - follow.distance) * std::clamp(part, 0.0, 1.0);
}
static double late_Now(const Follow& follow) {
    const i64 now = sim_Now();
    return now >= follow.caught ? 0
                                : follow.late * static_cast<double>(follow.caught - now) /
                                      static_cast<double>(follow.caught - follow.start);
}

static double board_Steps(u16 id) { // as its board counts them
    const Motor& motor = motors[id];
    if (motor.follow.board)
        return steps_of(id, carriage_Count() + distance_Now(motor.follow)) + late_Now(motor.follow);
    if (sim_Now() >= motor.end) return motor.to;
    return motor.from + (motor.to - motor.from) * static_cast<double>(sim_Now() - motor.start) /
                            static_cast<double>(motor.end - motor.start);
}
bool motor_HasPlace(u16 id) {
    return is_Guide(id) || id == RACK_MOT || id == LOAD_UP_MOT_CMD_0 || id == LOAD_UP_MOT_CMD_1 ||
           id == YPICK_MOT_R_H1 || id == YPICK_MOT_L_H1;
}
double motor_Steps(u16 id) { return board_Steps(id) - (motor_HasPlace(id) ? motors[id].lost : 0); }
i32 motor_Position(u16 id) {
    return static_cast<i32>(std::lround(board_Steps(id) / steps_per_Count(id))) - offset(id);
}

void motor_Stand(u16 id, double at) {
    Motor& motor = motors[id];
    ++motor.orders;
    motor.from = motor.to = at;
    motor.start = motor.end = sim_Now();
    motor.follow = {};
}
// The board gets a new position value; the motor does not move.
void motor_SetPosition(u16 id, i32 position) {
    const double stands = motor_Steps(id);
    motor_Stand(id, steps_of(id, position));
    motors[id].lost = static_cast<i32>(std::lround(steps_of(id, position) - stands));
}
void motor_Found(u16 id, double steps) {
    motor_Stand(id, 0);
    motors[id].lost = -static_cast<i32>(std::lround(steps));
    motors[id].homed = false;
}
void motor_Push(u16 id, i32 by) { motor_Stand(id, board_Steps(id) + by * steps_per_Count(id)); }
void motor_Lose(u16 id, i32 lost) { motors[id].lost = lost; }

void motor_Stop(u16 id, i32 error) {
    // Steps; a guide that is corrected by a millimetre counts as not moved.
    static constexpr double ADJUSTS = 12;
    const bool moved = std::abs(motors[id].from - motors[id].to) > ADJUSTS || motors[id].follow.board;
    motor_Stand(id, board_Steps(id));
    motors[id].saved = board_Steps(id); // its board brings it back there when it was pushed
    motors[id].saved_Follow = {};
    if (const Guide* guide = guide_OfMotor(id); guide && moved) guide_Arrived(*guide);
    if (const auto command = std::move(motors[id].under_way)) command->finish(error);
}

void motors_Cut() {
    for (auto& [id, motor] : motors)
        if (motor.end > sim_Now()) motor_Stop(id, ERROR_MOVE);
}

// How far it can go: a guide on its rail, the racked bed, the selection shaft of a trap unit beside the movement
// shaft.
static double within_Stops(u16 id, double to) {
    if (id == RACK_MOT) {
        static const double end = config_Number("Racking", "Conf", "Pos_Max", 50) * 400 / 5.0;
        return std::clamp(to - motors[id].lost, -end, end) + motors[id].lost;
    }
    if (const Guide* guide = guide_OfMotor(id))
        return std::clamp(to - motors[id].lost, steps_of_X(*guide, rail_End_R()),
                          steps_of_X(*guide, rail_End_L())) +
               motors[id].lost;
    if (id != TRAP_MOT_R_SEL && id != TRAP_MOT_L_SEL) return to;
    const double movement = motors[id - 1].to;
    return std::clamp(to, movement - 1600, movement + 18800);
}

// Sends the motor to a place in steps, and ends the move that was under way. `command`, if any, is answered on arrival.
static void go(u16 id, double to, i64 us, const Command* command) {
    motor_Stop(id);
    if (!motors_Powered()) { // the carriage may still roll out and let a guide go
        if (command) command->finish(ERROR_MOVE);
        return;
    }
    Motor& motor = motors[id];
    // While the carriage comes to rest it may still pass a place where its row moves the motor.
    if (to != motor.from && carriage_Speed() == 0) noticed_Start(id);
    motor.to = within_Stops(id, to);
    if (is_Guide(id) && !motor.phased && to != motor.from)
        notice("%s moves unphased", get_Component_Name(id));
    motor.end = motor.start + us;
    if (is_Seen(id)) devices_Look();
    if (command) motor.under_way = std::make_shared<Command>(*command);
    sim_After(us, [id, order = ++motor.orders, stopped = motor.to != to] {
        if (motors[id].orders != order) return;
        if (stopped) notice("%s is driven against its stop", get_Component_Name(id));
        motor_Stop(id, stopped ? ERROR_MOVE : 0);
        devices_Look();
    });
}
// speed: that of the command, which the boards follow for yarn guides and load-up.
static i64 travel(u16 id, double way, i32 speed = 0) {
    i32 steps = kind(id).speed;
    if (speed && is_Guide(id)) steps = speed * GUIDE_SPEED;
    if (speed && (id == LOAD_UP_MOT_CMD_0 || id == LOAD_UP_MOT_CMD_1)) steps = speed;
    return 10 * MS + static_cast<i64>(std::abs(way) / steps * 1e6);
}

i32 motor_Home(const Command& command, i32 then) {
    const u16 id = command.id();
    // The racking motor finds its sensor in direction 0, every other motor in direction 1. Trap units try the other
    // direction when their selection motor was found first, which never happens here.
    if (command.byte(6) != (id == RACK_MOT ? 0 : 1)) {
        notice("%s is driven against its stop", get_Component_Name(id));
        return ERROR_MOVE;
    }
    Motor& motor = motors[id];
    Command answer = command;
    answer.reply.put(is_Guide(id) ? then : motor.homed ? motor.lost : 0);
    motor.homed = true;
    // The second motor of a pair is named last; the answer names the one that found its home.
    const i32 pair = (command.message.function & 0x3F) == 9 ? 9 : 11;
    if (command.message.len >= pair) answer.reply.put(id);
    motor_Stop(id);
    if (is_Guide(id))
        motor_Stand(id, motor_Steps(id)); // a guide finds its true place on the way
    else
        motor_Stand(id, 0);
    motor.lost = 0;
    go(id, steps_of(id, then), kind(id).homing_ms * MS, &answer);
    return LATER;
}

i32 motor_Move(const Command& command) {
    if (!motors_Powered()) return ERROR_MOVE;
    const u16 id = command.id();
    noticed_Switching(id);
    const i32 target = command.message.value(6), mode = command.byte(11);
    const double here = board_Steps(id);
    const bool in_steps = mode >= 2 || !is_Guide(id);
    const double to = mode & 1   ? here + target * (in_steps ? 1 : steps_per_Count(id))
                      : in_steps ? target
                                 : steps_of(id, target);
    if (id == TKDW_UP_MOT) rollers_Turned(to - here);
    if (id == TRAP_MOT_R_MVT || id == TRAP_MOT_L_MVT) traps_Unit(id, static_cast<i32>(std::lround(to)));
    const i64 us = travel(id, to - here, command.message.word(8));
    go(id, to, us, &command);
    if (command.message.len >= 14) { // a second motor moves along
        const u16 other = command.message.word(12);
        go(other, board_Steps(other) + to - here, us, nullptr);
    }
    return LATER;
}

i32 motor_Phase(const Command& command) {
    motors[command.id()].phased = true;
    go(command.id(), board_Steps(command.id()), 300 * MS, &command);
    return LATER;
}

static void catch_Up(u16 id, Follow& follow) {
    follow.late = board_Steps(id) - steps_of(id, carriage_Count() + distance_Now(follow));
    follow.start = sim_Now();
    follow.caught = sim_Now() + travel(id, follow.late);
    motor_Stop(id);
    motors[id].follow = follow;
    devices_Look();
}

i32 motor_Save(const Command& command) {
    const u16 id = command.id();
    if (command.byte(6) != 0) {
        motors[id].saved = board_Steps(id);
        motors[id].saved_Follow = motors[id].follow;
        return DONE;
    }
    // Back to the saved place: it may have been pushed meanwhile.
    if (Follow follow = motors[id].saved_Follow; follow.board) {
        catch_Up(id, follow);
        sim_After(follow.caught - sim_Now(), [command] { command.finish(); });
        return LATER;
    }
    const double to = motors[id].saved;
    go(id, to, travel(id, to - board_Steps(id)), &command);
    return LATER;
}

// ---- Guides that follow the carriage

static constexpr i32 ERROR_SYNC = 18;

// The guide no longer follows, and goes on to the place `end`, in steps.
static void let_Go(u16 id, double end, bool broken_Off = false) {
    const double began = motors[id].follow.began;
    // The distance that was ordered: the guide may not have caught up yet.
    const double ahead = x_of_Count(0) - x_of_Count(static_cast<i32>(distance_Now(motors[id].follow)));
    motor_Stop(id);
    const Guide& guide = *guide_OfMotor(id);
    guide_Fed(guide, began, x_of_Steps(guide, end), ahead, broken_Off);
    go(id, end, travel(id, end - board_Steps(id)), nullptr);
}

void motor_WatchFollow(const Command& command) {
    const u16 id = command.id();
    const Board* board = command.board;
    const i32 distance = command.message.value(12);
    carriage_Await(x_of_Count(command.message.value(6)), board->direction == 0, board_Tag(*board),
                   [=, nb = ++motors[id].follows] {
                       const Motor& motor = motors[id];
                       if (motor.follows != nb) return;
                       const double wanted =
                           steps_of(id, carriage_Count() +
                                            (motor.follow.board ? distance_Now(motor.follow) : distance));
                       const double apart = std::abs(board_Steps(id) - wanted) + std::abs(motor.lost);
                       if (apart > motor_GetParameter(id, IDP::MaxErrSync, 24) * steps_per_Count(id))
                           board_Error(*board, ERROR_SYNC, {id >> 8, id, 0, 1});
                   });
}

i32 motor_Follow(const Command& command) {
    const u16 id = command.id();
    const Guide* guide = guide_OfMotor(id);
    if (!guide) return ERROR_COMPONENT;
    const Board* board = command.board;
    const BusMessage& message = command.message;
    const bool to_left = board->direction == 0;
    const double end = command.byte(15) ? message.value(10) : steps_of(id, message.value(10));
    Follow follow = motors[id].follow; // a change may have been ordered for the place where it begins
    follow.distance = message.value(12);
    if (follow.from == follow.to) follow.next = follow.distance;
    follow.board = board;
    follow.began = guide_X(*guide);
    follow.order = ++motors[id].orders;
    catch_Up(id, follow);
    const auto following = [id, order = follow.order] {
        return motors[id].follow.board && motors[id].follow.order == order;
    };
    motor_WatchFollow(command);
    carriage_Await(x_of_Count(message.value(8)), to_left, board_Tag(*board), [=] {
        if (following()) let_Go(id, end);
    });
    return DONE;
}

void motor_Distance(const Command& command) {
    Follow& follow = motors[command.id()].follow;
    follow.distance = static_cast<i32>(std::lround(distance_Now(follow)));
    follow.from = command.message.value(4);
    follow.to = command.message.value(6);
    follow.next = command.message.value(8);
}

void motor_Free(u16 id) {
    if (motors[id].follow.board) let_Go(id, board_Steps(id), true);
}
void motors_Turn() {
    for (auto& [id, motor] : motors)
        if (motor.follow.board)
            motor_Free(id);
        else
            motor.follow = motor.saved_Follow = {};
}

std::vector<u16> motors_Used() {
    std::vector<u16> ids;
    for (const auto& [id, motor] : motors)
        if (motor.orders) ids.push_back(id);
    return ids;
}

bool motor_Moves(u16 id) { return motors[id].follow.board || motors[id].end > sim_Now(); }
bool motors_Moving() {
    for (const auto& [id, motor] : motors)
        if (is_Seen(id) && motor_Moves(id)) return true;
    return false;
}
