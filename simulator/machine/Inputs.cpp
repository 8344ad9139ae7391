/*
 * Keeps the level of each input and output of the machine, by component id, and reports to the
 * boards what they asked to be told. Levels of inputs that follow an output or a rule are worked
 * out on reading, so a change of an output needs no copying. input_Set, input_Hold and output_Set
 * change something and end in inputs_Changed, which compares all watches and events with the
 * levels of that moment. A watch is reported once and then gone, an event stays armed.
 * inputs_Build has to run first, as it links the inputs to the outputs of the machine's model.
 */
#include "Inputs.h"
#include "Boards.h"
#include "Carriage.h"
#include "Devices.h"
#include "Fabric.h"
#include "Guides.h"
#include "Motors.h"
#include "Noticed.h"
#include "Passes.h"
#include "Simulation.h"
#include "comm/Messages.h"
#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

// input_Level asks in this order: held, rule, outputs, level. So a level that is set on an input
// with a rule or an output does not show there.
struct Input {
    i16 level = 0, held = -1;    // held: stuck at this level, -1 = free
    i32 (*rule)() = nullptr;     // gives the level, if any
    u16 outputs[2] = {ALL, ALL}; // the input is on while one of these is; ALL = none
};
static Input inputs[NB_COMPONENT_NAMES];
static i32 outputs[NB_COMPONENT_NAMES];

// ---- Tables

// Normal levels other than 0.
static constexpr u16 NORMALLY_ON[] = {GENERAL_ON, MACHINE_ON};

// Inputs that report what an output moved: nb of them in a row.
static constexpr struct {
    u16 input, output;
    u8 nb;
    u8 cams; // only on models with 8 cams a bed: 1 = one input a cam (43, 49), 2 = 44, 45
} FOLLOWS[] = {
    {TRANSF_CTRL_S1_F, TRANSF_CMD_S1_F, 1, 0},
    {TRANSF_CTRL_S1_B, TRANSF_CMD_S1_B, 1, 0},
    {TRANSF_CTRL_S2_F, TRANSF_CMD_S2_F, 1, 0},
    {TRANSF_CTRL_S2_B, TRANSF_CMD_S2_B, 1, 0},
    {TRANSF_CTRL_S3_F, TRANSF_CMD_S3_F, 1, 0},
    {TRANSF_CTRL_S3_B, TRANSF_CMD_S3_B, 1, 0},
    {CAM_TRANSF_R_CTRL_S1_F, CAM_TRANSF_R_CMD_S1_F, 1, 0},
    {CAM_TRANSF_L_CTRL_S1_F, CAM_TRANSF_L_CMD_S1_F, 1, 0},
    {CAM_TRANSF_R_CTRL_S1_B, CAM_TRANSF_R_CMD_S1_B, 1, 0},
    {CAM_TRANSF_L_CTRL_S1_B, CAM_TRANSF_L_CMD_S1_B, 1, 0},
    {CAM_TRANSF_R_CTRL_S2_F, CAM_TRANSF_R_CMD_S2_F, 1, 0},
    {CAM_TRANSF_L_CTRL_S2_F, CAM_TRANSF_L_CMD_S2_F, 1, 0},
    {CAM_TRANSF_R_CTRL_S2_B, CAM_TRANSF_R_CMD_S2_B, 1, 0},
    {CAM_TRANSF_L_CTRL_S2_B, CAM_TRANSF_L_CMD_S2_B, 1, 0},
    {CAM_1_CTRL_S1_F, CAM_1_CMD_S1_F, 8, 1},
    {CAM_1_CTRL_S1_B, CAM_1_CMD_S1_B, 8, 1},
    {CAM_1_CTRL_S2_F, CAM_1_CMD_S2_F, 8, 1},
    {CAM_1_CTRL_S2_B, CAM_1_CMD_S2_B, 8, 1},
    {CAM_1_CTRL_S1_F, CAM_1_CMD_S1_F, 8, 2},
    {CAM_1_CTRL_S1_B, CAM_1_CMD_S1_B, 8, 2},
    {CAM_1_CTRL_S2_F, CAM_1_CMD_S2_F, 8, 2},
    {CAM_1_CTRL_S2_B, CAM_1_CMD_S2_B, 8, 2},
};
// MODEL_PELV_2 and MODEL_PELV_2P: the cam (from 1) that each of a bed's eight inputs belongs to.
static constexpr u8 CAM_OF_INPUT[] = {1, 1, 4, 8, 8, 7, 7, 0};

// One input while the right-to-left or the left-to-right output of a sinker bed is on.
static constexpr struct {
    // The output is the right-to-left one; the left-to-right one must have the next id.
    u16 input, output;
} SINKERS[] = {{SINKER_CTRL_S1_F, SINKER_CMD_S1_F_RL}, {SINKER_CTRL_S1_B, SINKER_CMD_S1_B_RL},
               {SINKER_CTRL_S2_F, SINKER_CMD_S2_F_RL}, {SINKER_CTRL_S2_B, SINKER_CMD_S2_B_RL},
               {SINKER_CTRL_S3_F, SINKER_CMD_S3_F_RL}, {SINKER_CTRL_S3_B, SINKER_CMD_S3_B_RL}};

void inputs_Build() {
    const i32 model = size.Model;
    const u8 cams = model == MODEL_VELKOR || model == MODEL_VELKOR_WEAVING ? 1
                    : model == MODEL_PELV_2 || model == MODEL_PELV_2P      ? 2
                                                                           : 0;
    for (const auto& row : FOLLOWS) {
        // Rows with 0 hold for every model, the others only for the models of their kind.
        if (row.cams && row.cams != cams) continue;
        for (u16 i = 0; i < row.nb; ++i) {
            // By the table the third input (i = 2) belongs to cam 4 and so follows row.output + 3.
            const i32 output = row.cams == 2 ? row.output + CAM_OF_INPUT[i] - 1 : row.output + i;
            // A 0 in the table means no cam: the eighth input stays unlinked and shows its own
            // level.
            if (row.cams != 2 || CAM_OF_INPUT[i]) inputs[row.input + i].outputs[0] = static_cast<u16>(output);
        }
    }
    for (const auto& row : SINKERS) {
        inputs[row.input].outputs[0] = row.output;
        inputs[row.input].outputs[1] = static_cast<u16>(row.output + 1);
    }
    for (const u16 id : NORMALLY_ON) inputs[id].level = 1;
    inputs[POWER_CTRL].rule = [] { return i32{motors_Powered()}; };
    // The counters answer with a full bed until the panel holds another number; count_Needles
    // reads it from here.
    for (const u16 id : {SEL_COUNT_F, SEL_COUNT_B}) inputs[id].level = static_cast<i16>(size.Needles);
    outputs[POWER_VAL] = 1; // the machine was on before the application started
}

// ---- Levels

i32 input_Level(u16 id) {
    if (id >= NB_COMPONENT_NAMES) return 0;
    const Input& input = inputs[id];
    if (input.held >= 0) return input.held;
    if (input.rule) return input.rule();
    if (input.outputs[0] == ALL) return input.level;
    // Whatever value the output has, the input shows just 0 or 1.
    return outputs[input.outputs[0]] != 0 || (input.outputs[1] != ALL && outputs[input.outputs[1]] != 0);
}
// Looks at the level itself, not at input_Level: holding the emergency stop changes what is
// reported, not the power.
bool motors_Powered() { return outputs[POWER_VAL] != 0 && inputs[STOP_EM].level == 0; }

static void watch_Power() {
    noticed_Power(motors_Powered());
    if (motors_Powered()) return;
    // Runs again at each change of an input or output while the power is off, so a carriage speed
    // set meanwhile does not last past the next one.
    carriage_Drive(0);
    motors_Cut();
    // Written directly, because output_Set calls watch_Power again and without power the two would
    // never come to an end.
    outputs[TKDW_UP_MOT] =
        0; // must be started anew; motors that only hold a torque pull again with the power
}

void input_Set(u16 id, i32 level) {
    // The id is not checked here and must lie below NB_COMPONENT_NAMES, as component_Number gives
    // it.
    inputs[id].level = static_cast<i16>(level);
    noticed_Hand(id);
    // The power is settled before the reports, so these already show an emergency stop together
    // with what it switched off.
    watch_Power();
    inputs_Changed();
}
void input_Hold(u16 id, i32 level) {
    // A level of -1 sets the input free again, and its rule, outputs or level count once more.
    inputs[id].held = static_cast<i16>(level);
    inputs_Changed();
}
// Nothing is reported here: what a rule gives is noticed at the next inputs_Changed.
void input_Rule(u16 id, i32 (*level)()) { inputs[id].rule = level; }

i32 component_Number(const std::string& name) {
    for (u16 id = 0; id < NB_COMPONENT_NAMES; ++id)
        if (name == COMPONENTS_TABLE_Names[id]) return id;
    // An empty name needs its own test, as it has no character that is not a digit. Only plain
    // digits pass, so "17" gives 17 and "-1" is refused.
    if (name.empty() || name.find_first_not_of("0123456789") != std::string::npos) return -1;
    const i32 number = std::atoi(name.c_str());
    return number < NB_COMPONENT_NAMES ? number : -1;
}

i32 input_Analog(u16 id) {
    if (id >= NB_COMPONENT_NAMES) return 0;
    // A held value wins even over the encoder and the temperatures. Rules and outputs play no part
    // in analog values.
    if (inputs[id].held >= 0) return inputs[id].held;
    if (id == CAR_ENC) return carriage_Count();
    if (std::strncmp(COMPONENTS_TABLE_Names[id], "TEMP_", 5) == 0) return 253; // tenths of a degree
    return inputs[id].level;
}

i32 output_Level(u16 id) { return id < NB_COMPONENT_NAMES ? outputs[id] : 0; }
void output_Set(u16 id, i32 level) {
    if (id >= NB_COMPONENT_NAMES) return;
    // Level 2 switches over: an output at 5 goes to 0, one at 0 goes to 1.
    if (level == 2) level = !outputs[id];
    // Without power a lower value of a motor takes effect, a higher one is lost.
    if ((id == COMB_MOT_H1 || id == TKDW_UP_MOT || id == TKDW_LOW_MOT) && !motors_Powered())
        level = std::min(level, outputs[id]);
    // Has to come before the new level is stored, or no change would be seen.
    if (outputs[id] != level) noticed_Switching(id);
    outputs[id] = level;
    if (id == TKDW_UP_MOT && level != 0) noticed_Start(id);
    passes_Output(id, level);
    // Comes after storing, since the output may be POWER_VAL itself, by which the power is judged.
    watch_Power();
    // The solenoids of the two systems are two separate rows of ids, with other components between
    // them.
    if ((id >= YG1_CMD_S1 && id <= YG6_CMD_S1) || (id >= YG1_CMD_S2 && id <= YG6_CMD_S2))
        guides_Output(id, level != 0);
    fabric_Output(id, level);
    devices_Look();
    // Comes last, so that the reports show the state after all consequences of the switching.
    inputs_Changed();
}

// ---- Watches and events

struct Watch {
    // Not owned; together with the id it tells whose watch this is, and reports go out through it.
    const Board* board;
    u16 id;
    i32 level;
    u16 index;
    i32 last; // of an event: the level at the last look
    i32 option = 0;
};
// These lists are never destroyed, so they can still be used while the program ends.
static auto& watches = *new std::vector<Watch>;
static auto& events = *new std::vector<Watch>;

// Reports that want an acknowledgement come again until they have it.
static bool acks;
static auto& unacknowledged = *new std::map<u16, BusMessage>; // by index
void reports_WantAck(bool want) { acks = want; }
void report_Acknowledged(u16 index) { unacknowledged.erase(index); }

static void repeat(const Board* board, u16 index) {
    const auto report = unacknowledged.find(index);
    // An acknowledgement has removed the report, and this ends the repeating.
    if (report == unacknowledged.end()) return;
    board_Send(*board, report->second);
    // Only the index is kept for the next round, so that the report is looked up afresh and an
    // acknowledgement in between counts.
    sim_After(SECOND, [=] { repeat(board, index); });
}

static void report(u8 mt, const Watch& watch) {
    BusMessage message;
    message.mt = mt;
    message.function = mt == MT_ERRORS ? 4 : 1;
    message.put(watch.index);
    message.put(watch.id);
    message.put(static_cast<u16>(carriage_Count()));
    // A fault report has a byte more before the level, so its level stands at byte 7, that of an
    // event at byte 6.
    if (mt == MT_ERRORS) message.put_Byte(0);
    message.put_Byte(watch.level);
    if (mt == MT_ERRORS && acks) {
        // The top bit is the direction: a report with index 0x8012 is filed under 0x12, where
        // report_Acknowledged finds it.
        const u16 index = watch.index & 0x7FFF; // acknowledged without the direction
        message.function |= ANSWER_WANTED;
        unacknowledged[index] = message;
        repeat(watch.board, index);
        return;
    }
    board_Send(*watch.board, message);
    // Plays a bus that delivers a report twice, the second 20 ms later, for as many reports as the
    // counter says. Reports that want an acknowledgement have left above.
    if (bus_faults.repeat > 0) {
        --bus_faults.repeat;
        board_Send(*watch.board, message, 20 * MS);
    }
}

void inputs_Changed() {
    // The index only moves on when nothing is erased, as the next watch slides into the gap. The
    // report goes out before erasing, because it reads the watch in the list.
    for (size_t i = 0; i < watches.size();) {
        if (input_Level(watches[i].id) != watches[i].level) {
            ++i;
            continue;
        }
        report(MT_ERRORS, watches[i]);
        watches.erase(watches.begin() + static_cast<std::ptrdiff_t>(i));
    }
    for (size_t i = 0; i < events.size(); ++i) { // events stay armed
        const i32 level = input_Level(events[i].id), before = events[i].last;
        // The level is noted at each look, so only a change to the awaited level is reported: with
        // 1 awaited, 0 to 1 is, staying at 1 or going back to 0 is not. A change that comes and
        // goes between two looks is missed.
        events[i].last = level;
        if (level != before && level == events[i].level) report(MT_GENERIC_EVENT, events[i]);
    }
}

static void disarm(std::vector<Watch>& list, const Board* board, u16 id) {
    // Watches of other boards on the same id stay; ALL takes every one of this board.
    const auto ends = [&](const Watch& w) { return w.board == board && (id == ALL || w.id == id); };
    list.erase(std::remove_if(list.begin(), list.end(), ends), list.end());
}
void watch_Disarm(const Board* board, u16 id) { disarm(watches, board, id); }
void event_Disarm(const Board* board, u16 id) { disarm(events, board, id); }

void watch_Arm(const Board* board, u16 id, i32 level, i32 option, u16 index) {
    // A board has at most one watch for an id, the newest. If its level holds already,
    // inputs_Changed below reports it at once and it is gone again.
    disarm(watches, board, id);
    watches.push_back({board, id, level, index, 0, option});
    devices_Look();
    inputs_Changed();
}
void event_Arm(const Board* board, u16 id, i32 level, u16 index) {
    // A carriage that stands at its end already is reported at once: it won't arrive there again.
    const bool now = id == CAR_INIT || id == CAR_END;
    disarm(events, board, id);
    // The opposite of the awaited level as the last one makes the look below see a change if the
    // carriage is there. Other ids start from their present level and wait for a real change.
    events.push_back({board, id, level, index, now ? !level : input_Level(id)});
    devices_Look();
    inputs_Changed();
}
bool watch_Armed(u16 id, i32 level, i32 option) {
    // A negative option matches any. Events do not count here, but they do in input_Watched, which
    // asks for the id alone.
    return std::any_of(watches.begin(), watches.end(), [&](const Watch& w) {
        return w.id == id && w.level == level && (option < 0 || w.option == option);
    });
}
bool input_Watched(u16 id) {
    const auto watches_It = [&](const Watch& w) { return w.id == id; };
    return std::any_of(watches.begin(), watches.end(), watches_It) ||
           std::any_of(events.begin(), events.end(), watches_It);
}
