/*
 * Carries out the commands that a board receives. find_Function looks up a message type and
 * function number in the table FUNCTIONS, and the handler named there reads its arguments from the
 * message and fills c.reply. A handler that returns DONE or an error code is finished. One that
 * returns LATER calls c.finish itself, either before it goes on or from a callback that holds its
 * own copy of the command, because the handler has long returned when the carriage arrives. The
 * configuration handlers build up the state of one board in steps, which conf_Complete finally
 * checks as a whole; the others pass the work on to the carriage, motors, inputs, passes and
 * traps.
 */
#include "Boards.h"
#include "Carriage.h"
#include "Inputs.h"
#include "Motors.h"
#include "Noticed.h"
#include "Passes.h"
#include "Simulation.h"
#include "Traps.h"
#include "comm/Messages.h"
#include <algorithm>

// ---- Configuration (MT_CONF, and the ramps of MT_GENERIC_OUT). A board refuses what does not fit together.

static i32 conf_Range(Command& c) {
    Board& board = *c.board;
    // From here on the board checks its components against the range, the groups and the
    // parameters. A range begins the configuration anew: groups, components and ramps sent before
    // it are forgotten, so it has to come first.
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
    // The size is the most components that conf_Component accepts in this group; groups run from 0
    // to 5.
    c.board->group_size[static_cast<u8>(c.byte(2))] = c.message.word(3);
    return c.byte(2) < 6 ? DONE : ERROR_CONFIG;
}
static i32 conf_Component(Command& c) {
    Board& board = *c.board;
    const u8 group = static_cast<u8>(c.byte(6));
    // A board that never got a range accepts any id, here and in the check of the group below.
    if (board.configured && (c.id() < board.id_min || c.id() > board.id_max)) return ERROR_CONFIG;
    board.components[c.id()] = group;
    // The component is entered before counting, so it counts itself: in a group of size 2 the
    // third one gives 3 and is refused. An id that is sent again replaces its entry and is not
    // counted twice.
    const auto same = std::count_if(board.components.begin(), board.components.end(),
                                    [&](const auto& component) { return component.second == group; });
    return !board.configured || same <= board.group_size[group] ? DONE : ERROR_CONFIG;
}
static i32 conf_Parameter(Command& c) {
    if (c.board->configured && !c.board->components.count(c.id())) return ERROR_COMPONENT;
    // A message of eight bytes or more holds a wide value at 6, a shorter one only a single byte
    // there.
    motor_Parameter(c.id(), c.message.word(4), c.message.len >= 8 ? c.message.value(6) : c.byte(6));
    return DONE;
}
static i32 conf_NbRamps(Command& c) {
    // Ramps of an earlier announcement must go, or conf_Complete would count them with the new
    // ones.
    c.board->ramps.clear();
    c.board->ramps_announced = c.byte(2);
    return DONE;
}
static i32 conf_Ramp(Command& c) {
    // Ramps are numbered from 0, so the number announced is itself refused. The length leaves out
    // the first three bytes of the message.
    const i32 number = c.byte(2), len = c.message.len - 3;
    static constexpr i32 STEP[] = {0, 0, 4, 6};
    // Byte 3 is the kind of ramp and fixes the length: kinds 2 and 3 have 3 bytes and then 4 or 6
    // for each of the byte 4 entries. Kind 2 with 3 entries must have 3 + 3 * 4 = 15, a message of
    // 18 bytes. Unknown kinds give -1 and are refused.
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
    // conf_Component only keeps a group from growing too large; here the sum shows whether any is
    // missing. Groups of 2 and 3 need five components, and each announced ramp must have come
    // under a number of its own.
    size_t components = 0;
    for (const auto& [group, nb] : board.group_size) components += nb;
    const bool whole = components == board.components.size() &&
                       static_cast<size_t>(board.ramps_announced) == board.ramps.size();
    return whole ? DONE : ERROR_CONFIG;
}
static i32 conf_Scale(Command& c) {
    static i64 last = -1; // sent to all boards, but there is one carriage
    // Of several such messages at the same simulated moment only the first sets the scale. The
    // start value -1 lets one at time 0 through.
    if (last != sim_Now()) carriage_Scale(c.message.word(2), c.message.word(4), c.message.word(6));
    last = sim_Now();
    return DONE;
}

// ---- Inputs, watches, events

static i32 read_In(Command& c) {
    c.reply.put_Byte(input_Level(c.id()));
    return DONE;
}
static i32 read_Analog(Command& c) {
    c.reply.put(input_Analog(c.id()));
    return DONE;
}
// Whether an input that reports faults has this level while all is well.
static bool is_Normal(u16 id, i32 level) {
    switch (id) {
    case POWER_FAULT:
    case STOP_EM:
    case CAR_FAULT:
    case CAR_OVER_RUN:
    case RACK_SEC:
    case COVER_SEC:
    case OPTICAL_UP_YARN_SEC: return level == 0;
    case POWER_CTRL: return level == 1;
    default: return false;
    }
}
static i32 arm_Watch(Command& c) {
    if (is_Normal(c.id(), c.byte(6)) && c.byte(7) == 0)
        notice("the return of %s is watched like a fault", get_Component_Name(c.id()));
    c.finish(); // first the answer, then a report that may follow at once
    // Word 0 of the message is the index under which the report comes back.
    watch_Arm(c.board, c.id(), c.byte(6), c.byte(7), c.message.word(0));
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
    // The answer goes out first, because event_Arm may send the event at once for a carriage that
    // is already at its end.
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
    event.mt = MT_GENERIC_EVENT;
    event.function = 5;
    // The event carries the index of the request and the carriage's count as it is now, before the
    // answer is sent. It goes out c.answers times.
    event.put(c.message.word(6));
    event.put(0);
    event.put(carriage_Count());
    c.finish();
    for (i32 i = 0; i < c.answers; ++i) board_Send(*c.board, event, c.late);
    return LATER;
}

// ---- Outputs and motors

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
        // Without this the wait of a homing would stay, and would stop the carriage and answer the
        // old command when it next passes that place.
        carriage_Forget(HOMING);
        carriage_Drive(0);
        // The answer waits until the carriage really stands; other motors are stopped and answered
        // at once.
        carriage_WhenStopped([c] { c.finish(); });
        return LATER;
    }
    motor_Stop(c.id());
    return DONE;
}
static i32 set_Torque(Command& c) {
    // Only switching the torque off has an effect here; switching it on is just answered.
    if (!c.byte(6)) motor_Free(c.id());
    return DONE;
}
static i32 set_Speed(Command& c) {
    const i32 speed = c.message.value(7);
    if (c.id() != CAR_MOT) {
        // Motors other than the carriage have no motion here: their speed is kept as the level of
        // the output, where get_Out reads it.
        output_Set(c.id(), speed);
        return DONE;
    }
    // A new speed takes the place of a homing under way, whose wait would otherwise stop this run.
    carriage_Forget(HOMING);
    // The speed scales with the parameter: 100 at 235 drives with 1000, at 470 with 2000. A byte 6
    // other than 0 makes it negative, which is to the right, as in home.
    const double factor = motor_GetParameter(CAR_MOT, IDP::Vel_Num, 235) / 235.0; // right at 235
    carriage_Drive(speed * factor * (c.byte(6) ? -10 : 10));                      // cm/s
    return DONE;
}
static i32 home(Command& c) {
    // The mask takes off the flag bits above the function number. Functions 9 and 13 share this
    // handler, but only 13 brings a value at 7; it is handed to motor_Home and plays no part for
    // the carriage.
    const i32 then = (c.message.function & 0x3F) == 13 ? c.message.value(7) : 0;
    if (c.id() != CAR_MOT) return motor_Home(c, then);
    c.reply.put(0);
    const auto arrived = [c] {
        carriage_Drive(0);
        carriage_WhenStopped([c] { c.finish(); });
    };
    // A carriage that already stands at the sensor would not pass its place again, so nothing is
    // awaited; it is stopped and answered the same way.
    if (input_Level(CAR_INIT)) {
        arrived();
        return LATER;
    }
    carriage_Drive(-10.0 * motor_GetParameter(CAR_MOT, IDP::Vel_Init, 25));
    // The wait is filed under HOMING so that a stop or a new speed can drop it.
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
static i32 move(Command& c) {
    // The carriage takes no target position: it runs by set_Speed and is halted by stop_Motor.
    if (c.id() == CAR_MOT) return ERROR_FUNCTION;
    passes_Move(c.id(), c.message.value(6));
    return motor_Move(c);
}
static i32 phase(Command& c) { return motor_Phase(c); }
static i32 follow(Command& c) { return motor_Follow(c); }
static i32 change_Distance(Command& c) {
    motor_Distance(c);
    return DONE;
}
static i32 save(Command& c) { return motor_Save(c); }

// ---- Direction

static i32 set_Direction(Command& c) {
    // Any value but 0 becomes 0x80, the form in which the board keeps its direction. get_Direction
    // shifts it back to 1, and to_Left takes 0 as running to the left.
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
    // The direction to cancel comes with the command and is brought to the same form as in
    // set_Direction; it need not be the one the board has now.
    const u8 direction = c.byte(6) ? 0x80 : 0;
    board_Cancel(*c.board, direction);
    passes_Cancel(direction);
    return DONE;
}

// ---- Carriage boards: the selection counters count the needles that pass a sensor

static bool to_Left(const Command& c) { return c.board->direction == 0; }

// Where the carriage is when a counter shows a needle. Racking shifts the back bed to the right.
static double x_of_Counter(u16 counter, i32 needle) {
    // 400 steps of the racking motor are 5 mm, so 160 steps move the back bed by 2 mm. Places grow
    // to the left, hence the subtraction below. The front bed is never shifted.
    const double rack_mm = counter == SEL_COUNT_B ? motor_Steps(RACK_MOT) * 5.0 / 400 : 0;
    return x_of_Needle(needle - (counter == SEL_COUNT_F ? size.Offset_F : size.Offset_B)) - rack_mm;
}
static i32 count_OnNeedle(Command& c) {
    // The place is worked out when the command comes, with the racking of that moment; the count
    // is read when the carriage gets there.
    carriage_Await(x_of_Counter(c.id(), c.message.value(6)), to_Left(c), board_Tag(*c.board), [c]() mutable {
        c.reply.put(carriage_Raw());
        c.reply.put(carriage_Raw());
        c.finish();
    });
    return LATER;
}
static i32 count_Needles(Command& c) { // those of a stretch, once it is passed
    carriage_Await(x_of_Count(c.message.value(6)), to_Left(c), board_Tag(*c.board), [c]() mutable {
        const bool front = c.id() == SEL_COUNT_F;
        // inputs_Build sets this level to the number of needles. The traps are added only in front
        // and only to a count other than 0, so a sensor held at 0 reports 0: with 600 needles and
        // 4 traps a side the front gives 604 twice, the back 600.
        const i32 needles = input_Level(c.id()); // held by the panel: a sensor that fails
        c.reply.put(needles + (front && needles ? size.Traps_L : 0));
        c.reply.put(needles + (front && needles ? size.Traps_R : 0));
        c.finish(0, true);
    });
    return LATER;
}
static i32 measure_Needles(Command& c) {
    carriage_Await(x_of_Needle(c.message.value(8)), to_Left(c), board_Tag(*c.board), [c]() mutable {
        c.reply.put(64); // times a needle is seen
        c.reply.put(4);  // sensor beside the needle
        c.reply.put(size.Shift);
        c.reply.put_Byte(0);
        c.finish();
    });
    return LATER;
}

static i32 select_Trap(Command& c) { // a selector works outside the needles: on the traps
    // It is noted in the latest pass, so there must be one already. traps_Selector then gets the
    // stored entry, not a copy of its own.
    passes.back().trap_Selectors.push_back(
        {carriage_Count(), board_Tag(*c.board), static_cast<u8>(c.byte(3)), c.byte(6) != 0});
    traps_Selector(passes.back().trap_Selectors.back());
    return DONE;
}

// ---- Yarn feeders

static i32* yarn_Counter(u16 id) { // null: no feeder
    // One length for each of the twelve feeders, 0 at the start. The index relies on their ids
    // following each other without a gap.
    static i32 lengths[12];
    return id >= YARN_FEEDER_1 && id <= YARN_FEEDER_12 ? &lengths[id - YARN_FEEDER_1] : nullptr;
}
// The id must be that of a feeder, as there is no counter for others.
void yarn_Delivered(u16 id, i32 length) { *yarn_Counter(id) += length; }

static i32 reset_Yarn(Command& c) {
    // Other ids are simply answered here, while read_Yarn refuses them.
    if (i32* length = yarn_Counter(c.id())) *length = 0;
    return DONE;
}
static i32 read_Yarn(Command& c) {
    const i32* length = yarn_Counter(c.id());
    if (!length) return ERROR_COMPONENT;
    // The length goes out as two words, the high one first: 70000 is sent as 1 and 4464.
    c.reply.put(*length >> 16);
    c.reply.put(*length);
    return DONE;
}

// Each feeder keeps four tensions, and its mode picks the one in force. The masks with 3 in the
// two handlers below keep both indexes within the four slots.
static struct { i32 mode, slots[4]; } tensions[12];
static i32 set_Tension(Command& c) {
    if (yarn_Counter(c.id())) tensions[c.id() - YARN_FEEDER_1].slots[c.byte(8) & 3] = c.message.word(6);
    return DONE;
}
static i32 set_FeederMode(Command& c) {
    if (yarn_Counter(c.id())) tensions[c.id() - YARN_FEEDER_1].mode = c.byte(6) & 3;
    return DONE;
}
// Feeders count from 1 to 12, modes and slots from 0: feeder 3 in mode 2 reads
// tensions[2].slots[2]. The result is 0 until that slot is set.
i32 sim_Tension(i32 feeder) {
    const Sim_Access access;
    return tensions[feeder - 1].slots[tensions[feeder - 1].mode];
}

static i32 calibrate_Feeder(Command& c) {
    // There is nothing to calibrate; only the time it takes is played, 300 ms on the simulated
    // clock.
    sim_After(300 * MS, [c] { c.finish(); });
    return LATER;
}

// Every function that the boards know. Those without a handler are only answered.
static constexpr Function FUNCTIONS[] = {
    {MT_ERRORS, 0},
    {MT_ERRORS, 1},
    {MT_ERRORS, 2},
    {MT_ERRORS, 3, AT | ID, arm_Watch},
    {MT_ERRORS, 5, AT | ID},
    {MT_ERRORS, 7, AT | ID, end_Watch},
    {MT_ERRORS, 8, 0, end_Watches},
    {MT_ERRORS, 10},

    {MT_GENERIC_IN, 0, AT | ID, read_In},
    {MT_GENERIC_IN, 1, AT | ID, read_Analog},
    {MT_GENERIC_IN, 2, AT | ID, read_Analog},
    {MT_GENERIC_IN, 3, AT | ID},
    {MT_GENERIC_IN, 4, AT | ID, read_Analog},
    {MT_GENERIC_IN, 5, AT | ID},
    {MT_GENERIC_IN, 6, ID},

    {MT_GENERIC_EVENT, 0, AT | ID, arm_Event},
    {MT_GENERIC_EVENT, 2, AT | ID},
    {MT_GENERIC_EVENT, 4, AT, count_Event},
    {MT_GENERIC_EVENT, 6, AT},
    {MT_GENERIC_EVENT, 7, AT | ID, end_Event},
    {MT_GENERIC_EVENT, 8, AT},
    {MT_GENERIC_EVENT, 9, 0, end_Events},

    {MT_GENERIC_OUT, 0, AT | ID, set_Out},
    {MT_GENERIC_OUT, 1, AT | ID, get_Out},
    {MT_GENERIC_OUT, 2, AT | ID, set_Analog},
    {MT_GENERIC_OUT, 3, AT | ID, get_Out},
    {MT_GENERIC_OUT, 4, 0, conf_NbRamps},
    {MT_GENERIC_OUT, 5, 0, conf_Ramp},
    {MT_GENERIC_OUT, 6},
    {MT_GENERIC_OUT, 7, AT | ID},
    {MT_GENERIC_OUT, 8, AT | ID, set_Torque},
    {MT_GENERIC_OUT, 9, AT | ID, home},
    {MT_GENERIC_OUT, 10, AT | ID, get_Position},
    {MT_GENERIC_OUT, 11, ID, set_Position},
    {MT_GENERIC_OUT, 12, AT | ID, move, 10},
    {MT_GENERIC_OUT, 13, AT | ID, home},
    {MT_GENERIC_OUT, 14, AT | ID, stop_Motor, 6},
    {MT_GENERIC_OUT, 15, AT | ID, set_Speed, 9},
    {MT_GENERIC_OUT, 18, AT | ID, phase},
    {MT_GENERIC_OUT, 19, AT | ID, follow},
    {MT_GENERIC_OUT, 20, AT | ID, save},
    {MT_GENERIC_OUT, 21, AT | ID, change_Distance},

    {MT_GENERIC_MANAGE, 0, AT, set_Direction},
    {MT_GENERIC_MANAGE, 1, 0, get_Direction},
    {MT_GENERIC_MANAGE, 2, 0, cancel},

    {MT_CARRIAGE, 0, AT | ID, count_OnNeedle},
    {MT_CARRIAGE, 1, AT, measure_Needles},
    {MT_CARRIAGE, 2, AT, select_Trap},
    {MT_CARRIAGE, 3, AT},
    {MT_CARRIAGE, 4, AT},
    {MT_CARRIAGE, 5},
    {MT_CARRIAGE, 6, AT},
    {MT_CARRIAGE, 7, AT | ID | ANSWERS, count_Needles},

    {MT_YARN_FEEDER, 0},
    {MT_YARN_FEEDER, 3, AT | ID, set_Tension},
    {MT_YARN_FEEDER, 4, AT | ID, set_FeederMode},
    {MT_YARN_FEEDER, 6, AT | ID, reset_Yarn},
    {MT_YARN_FEEDER, 7, AT | ID, read_Yarn},
    {MT_YARN_FEEDER, 9, AT | ID, calibrate_Feeder},

    {MT_BOARD_STATE, 1},
    {MT_BOARD_STATE, 2},
    {MT_BOARD_STATE, 3},
    {MT_BOARD_STATE, 5},
    {MT_BOARD_STATE, 6},

    {MT_CONF, 0},
    {MT_CONF, 1},
    {MT_CONF, 2, 0, conf_Complete},
    {MT_CONF, 3, 0, conf_Range},
    {MT_CONF, 4, 0, conf_Group},
    {MT_CONF, 5, 0, conf_Component},
    {MT_CONF, 6, ID},
    {MT_CONF, 7, 0, conf_Parameter},
    {MT_CONF, 8, ID},
    {MT_CONF, 9, 0, conf_Scale},
};

// Needs the bare number without flag bits, since the table is compared for equality. The result
// points into the table and stays valid for the whole run; null means that the boards do not know
// the function.
const Function* find_Function(u8 mt, u8 number) {
    for (const Function& function : FUNCTIONS)
        if (function.mt == mt && function.number == number) return &function;
    return nullptr;
}
