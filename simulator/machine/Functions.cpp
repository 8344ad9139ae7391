#include "Boards.h"
#include "Carriage.h"
#include "Inputs.h"
#include "Motors.h"
#include "Passes.h"
#include "Simulation.h"
#include <algorithm>

// ---- Configuration (MT 23, and the ramps of MT 3). A board refuses what does not fit together.

static i32 conf_Range(Command& c) {
    Board& board = *c.board;
    board.configured = true;
    board.id_min = c.message.word(2);
    board.id_max = c.message.word(4);
    board.group_size.clear();
    board.components.clear();
    board.ramps.clear();
    board.ramps_announced = 0;
    return board.id_min <= board.id_max ? DONE : ERROR_CONFIG;
}
static i32 conf_Group(Command& c) {
    c.board->group_size[static_cast<u8>(c.byte(2))] = c.message.word(3);
    return c.byte(2) < 6 ? DONE : ERROR_CONFIG;
}
static i32 conf_Component(Command& c) {
    Board& board = *c.board;
    const u8 group = static_cast<u8>(c.byte(6));
    if (board.configured && (c.id() < board.id_min || c.id() > board.id_max)) return ERROR_CONFIG;
    board.components[c.id()] = group;
    const auto same = std::count_if(board.components.begin(), board.components.end(),
                                    [&](const auto& component) { return component.second == group; });
    return !board.configured || same <= board.group_size[group] ? DONE : ERROR_CONFIG;
}
static i32 conf_Parameter(Command& c) {
    if (c.board->configured && !c.board->components.count(c.id())) return ERROR_COMPONENT;
    motor_Parameter(c.id(), c.message.word(4), c.message.len >= 8 ? c.message.value(6) : c.byte(6));
    return DONE;
}
static i32 conf_NbRamps(Command& c) {
    c.board->ramps.clear();
    c.board->ramps_announced = c.byte(2);
    return DONE;
}
static i32 conf_Ramp(Command& c) {
    const i32 number = c.byte(2), len = c.message.len - 3;
    static constexpr i32 STEP[] = {0, 0, 4, 6};
    const i32 expected = c.byte(3) == 0   ? 1
                         : c.byte(3) == 1 ? 5
                         : c.byte(3) < 4  ? 3 + c.byte(4) * STEP[c.byte(3)]
                                          : -1;
    if (number >= c.board->ramps_announced || len != expected) return ERROR_CONFIG;
    c.board->ramps[static_cast<u8>(number)] = len;
    return DONE;
}
static i32 conf_Complete(Command& c) {
    const Board& board = *c.board;
    size_t components = 0;
    for (const auto& [group, nb] : board.group_size) components += nb;
    const bool whole = components == board.components.size() &&
                       static_cast<size_t>(board.ramps_announced) == board.ramps.size();
    return whole ? DONE : ERROR_CONFIG;
}
static i32 conf_Scale(Command& c) {
    static i64 last = -1; // all boards hear it, the carriage counts once
    if (last != sim_Now()) carriage_Scale(c.message.word(2), c.message.word(4), c.message.word(6));
    last = sim_Now();
    return DONE;
}

// ---- Inputs (MT 1), watches (MT 0), events (MT 2)

static i32 read_In(Command& c) {
    c.reply.put_Byte(input_Level(c.id()));
    return DONE;
}
static i32 read_Analog(Command& c) {
    c.reply.put(input_Analog(c.id()));
    return DONE;
}
static i32 arm_Watch(Command& c) {
    c.finish(); // first the answer, then a report that may follow at once
    watch_Arm(c.board, c.id(), c.byte(6), c.message.word(0));
    return LATER;
}
static i32 end_Watch(Command& c) {
    watch_Disarm(c.board, c.id());
    return DONE;
}
static i32 end_Watches(Command& c) {
    watch_Disarm(c.board, ALL);
    return DONE;
}
static i32 arm_Event(Command& c) {
    c.finish();
    event_Arm(c.board, c.id(), c.byte(8), c.message.word(6));
    return LATER;
}
static i32 end_Event(Command& c) {
    event_Disarm(c.board, c.id());
    return DONE;
}
static i32 end_Events(Command& c) {
    event_Disarm(c.board, ALL);
    return DONE;
}
static i32 count_Event(Command& c) {
    BusMessage event;
    event.mt = 2;
    event.function = 5;
    event.put(c.message.word(6));
    event.put(0);
    event.put(carriage_Count());
    c.finish();
    board_Send(*c.board, event);
    return LATER;
}

// ---- Outputs and motors (MT 3)

static i32 set_Out(Command& c) {
    output_Set(c.id(), c.byte(6));
    return DONE;
}
static i32 set_Analog(Command& c) {
    output_Set(c.id(), c.message.word(6));
    return DONE;
}
static i32 get_Out(Command& c) {
    c.reply.put(output_Level(c.id()));
    return DONE;
}

static constexpr u32 HOMING = 1; // a homing of the carriage that is stopped on its way never answers

static i32 stop_Motor(Command& c) {
    if (c.id() == CAR_MOT) {
        carriage_Forget(HOMING);
        carriage_Drive(0);
        carriage_WhenStopped([c] { c.finish(); });
        return LATER;
    }
    motor_Stop(c.id());
    return DONE;
}
static i32 set_Speed(Command& c) {
    const i32 speed = c.message.value(7);
    if (c.id() != CAR_MOT) {
        output_Set(c.id(), speed);
        return DONE;
    }
    carriage_Forget(HOMING);
    carriage_Drive(speed * (c.byte(6) ? -10.0 : 10.0)); // cm/s
    return DONE;
}
static i32 home(Command& c) {
    const i32 then = (c.message.function & 0x3F) == 13 ? c.message.value(7) : 0;
    if (c.id() != CAR_MOT) return motor_Home(c, then);
    c.reply.put(0);
    const auto arrived = [c] {
        carriage_Drive(0);
        carriage_WhenStopped([c] { c.finish(); });
    };
    if (input_Level(CAR_INIT)) {
        arrived();
        return LATER;
    }
    carriage_Drive(-10.0 * motor_GetParameter(CAR_MOT, IDP::Vel_Init, 25));
    carriage_Await(x_of_Init(), false, HOMING, arrived);
    return LATER;
}
static i32 get_Position(Command& c) {
    c.reply.put(c.id() == CAR_MOT ? carriage_Count() : motor_Position(c.id()));
    return DONE;
}
static i32 set_Position(Command& c) {
    motor_SetPosition(c.id(), c.message.value(4));
    return DONE;
}
static i32 move(Command& c) { return c.id() == CAR_MOT ? ERROR_FUNCTION : motor_Move(c); }
static i32 phase(Command& c) { return motor_Phase(c); }
static i32 follow(Command& c) {
    motor_Follow(c);
    return DONE;
}
static i32 save(Command& c) {
    motor_Save(c.id(), c.byte(6) != 0);
    return DONE;
}

// ---- Direction (MT 4)

static i32 set_Direction(Command& c) {
    const u8 direction = c.byte(6) ? 0x80 : 0;
    board_Turn(*c.board, direction);
    passes_Turn(direction);
    return DONE;
}
static i32 get_Direction(Command& c) {
    c.reply.put_Byte(c.board->direction >> 7);
    return DONE;
}
static i32 cancel(Command& c) {
    board_Cancel(*c.board, c.byte(6) ? 0x80 : 0);
    return DONE;
}

// ---- Carriage boards (MT 7): the selection counters count the needles that pass a sensor

static bool to_Left(const Command& c) { return c.board->direction == 0; }

// Where the carriage is when a counter shows a needle. Racking shifts the back bed to the right.
static double x_of_Counter(u16 counter, i32 needle) {
    const double rack_mm = counter == SEL_COUNT_B ? motor_Position(RACK_MOT) * 5.0 / 400 : 0;
    return x_of_Needle(needle - (counter == SEL_COUNT_F ? size.Offset_F : size.Offset_B)) - rack_mm;
}
static i32 count_OnNeedle(Command& c) {
    carriage_Await(x_of_Counter(c.id(), c.message.value(6)), to_Left(c), board_Tag(*c.board), [c]() mutable {
        c.reply.put(carriage_Raw());
        c.reply.put(carriage_Raw());
        c.finish();
    });
    return LATER;
}
static i32 count_Needles(Command& c) { // those of a stretch, once it is passed
    const bool left = to_Left(c);
    const i32 end = left ? std::max(c.message.value(4), c.message.value(6))
                         : std::min(c.message.value(4), c.message.value(6));
    carriage_Await(x_of_Count(end), left, board_Tag(*c.board), [c]() mutable {
        const bool front = c.id() == SEL_COUNT_F;
        c.reply.put(size.Needles + (front ? size.Traps_L : 0));
        c.reply.put(size.Needles + (front ? size.Traps_R : 0));
        c.finish(0, true);
    });
    return LATER;
}
static i32 measure_Needles(Command& c) {
    carriage_Await(x_of_Needle(c.message.value(8)), to_Left(c), board_Tag(*c.board), [c]() mutable {
        c.reply.put(64); // times a needle is seen
        c.reply.put(0);  // sensor within the needle
        c.reply.put(c.message.value(6) - 2 * size.Gauge);
        c.reply.put_Byte(0);
        c.finish();
    });
    return LATER;
}

// ---- Yarn feeders (MT 8)

static i32 yarn[12]; // length counters
void yarn_Delivered(u16 id, i32 length) { yarn[id - YARN_FEEDER_1] += length; }

static i32 reset_Yarn(Command& c) {
    if (c.id() >= YARN_FEEDER_1 && c.id() <= YARN_FEEDER_12) yarn[c.id() - YARN_FEEDER_1] = 0;
    return DONE;
}
static i32 read_Yarn(Command& c) {
    if (c.id() < YARN_FEEDER_1 || c.id() > YARN_FEEDER_12) return ERROR_COMPONENT;
    const i32 length = yarn[c.id() - YARN_FEEDER_1];
    c.reply.put(length >> 16);
    c.reply.put(length);
    return DONE;
}

static constexpr Function FUNCTIONS[] = {
    {0, 0, 0, 0, nullptr},
    {0, 1, 0, 0, nullptr},
    {0, 2, 0, 0, nullptr},
    {0, 3, AT | ID, 0, arm_Watch},
    {0, 5, AT | ID, 0, nullptr},
    {0, 7, AT | ID, 0, end_Watch},
    {0, 8, 0, 0, end_Watches},
    {0, 10, 0, 0, nullptr},

    {1, 0, AT | ID, 0, read_In},
    {1, 1, AT | ID, 0, read_Analog},
    {1, 2, AT | ID, 0, read_Analog},
    {1, 3, AT | ID, 0, nullptr},
    {1, 4, AT | ID, 0, read_Analog},
    {1, 5, AT | ID, 0, nullptr},
    {1, 6, ID, 0, nullptr},

    {2, 0, AT | ID, 0, arm_Event},
    {2, 2, AT | ID, 0, nullptr},
    {2, 4, AT, 0, count_Event},
    {2, 6, AT, 0, nullptr},
    {2, 7, AT | ID, 0, end_Event},
    {2, 8, AT, 0, nullptr},
    {2, 9, 0, 0, end_Events},

    {3, 0, AT | ID, 0, set_Out},
    {3, 1, AT | ID, 0, get_Out},
    {3, 2, AT | ID, 0, set_Analog},
    {3, 3, AT | ID, 0, get_Out},
    {3, 4, 0, 0, conf_NbRamps},
    {3, 5, 0, 0, conf_Ramp},
    {3, 6, 0, 0, nullptr},
    {3, 7, AT | ID, 0, nullptr},
    {3, 8, AT | ID, 0, nullptr},
    {3, 9, AT | ID, 0, home},
    {3, 10, AT | ID, 0, get_Position},
    {3, 11, ID, 0, set_Position},
    {3, 12, AT | ID, 10, move},
    {3, 13, AT | ID, 0, home},
    {3, 14, AT | ID, 6, stop_Motor},
    {3, 15, AT | ID, 9, set_Speed},
    {3, 18, AT | ID, 0, phase},
    {3, 19, AT | ID, 0, follow},
    {3, 20, AT | ID, 0, save},
    {3, 21, ID, 0, nullptr},

    {4, 0, AT, 0, set_Direction},
    {4, 1, 0, 0, get_Direction},
    {4, 2, 0, 0, cancel},

    {7, 0, AT | ID, 0, count_OnNeedle},
    {7, 1, AT, 0, measure_Needles},
    {7, 2, AT, 0, nullptr},
    {7, 3, AT, 0, nullptr},
    {7, 4, AT, 0, nullptr},
    {7, 5, 0, 0, nullptr},
    {7, 6, AT, 0, nullptr},
    {7, 7, ID | ANSWERS, 0, count_Needles},

    {8, 0, 0, 0, nullptr},
    {8, 3, AT | ID, 0, nullptr},
    {8, 4, AT | ID, 0, nullptr},
    {8, 6, AT | ID, 0, reset_Yarn},
    {8, 7, AT | ID, 0, read_Yarn},
    {8, 9, AT | ID, 0, nullptr},

    {22, 1, 0, 0, nullptr},
    {22, 2, 0, 0, nullptr},
    {22, 3, 0, 0, nullptr},
    {22, 5, 0, 0, nullptr},
    {22, 6, 0, 0, nullptr},

    {23, 0, 0, 0, nullptr},
    {23, 1, 0, 0, nullptr},
    {23, 2, 0, 0, conf_Complete},
    {23, 3, 0, 0, conf_Range},
    {23, 4, 0, 0, conf_Group},
    {23, 5, 0, 0, conf_Component},
    {23, 6, ID, 0, nullptr},
    {23, 7, 0, 0, conf_Parameter},
    {23, 8, ID, 0, nullptr},
    {23, 9, 0, 0, conf_Scale},
};

const Function* find_Function(u8 mt, u8 number) {
    for (const Function& function : FUNCTIONS)
        if (function.mt == mt && function.number == number) return &function;
    return nullptr;
}
