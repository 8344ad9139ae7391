#pragma once
// Moves of the yarn guide motors outside passes, by immediate exchanges, and their results. Main thread, or calculation
// thread between two panels. The commands below also serve passes (exec/FromTrap.cpp, exec/ToTrap_Unit.cpp).
//
//     T_GuideWork work;                        // neither bus reader nor buttons use the motors meanwhile
//     T_GuideOutcome outcome;                  // collects the results of all exchanges
//     outcome.Target[guide] = ...;
//     exchange_Guides(outcome, [&](i32 buffer) { return move_and_Save(buffer, guide, outcome.Target[guide]); });
//     if (yg_init_mvt_process_answer(outcome) != 0) ...
#include "comm/StaticExchange.h"
#include "records/YarnGuides.h"
#include <functional>
#include <utility>

bool is_Counter_Adjusted();      // false: carriage positions aren't known yet, and the operator was told
bool is_Guide_Fitted(i32 guide); // in service, with a motor
// After a command to one motor: shows the alarm for a status other than 0, and returns the status.
i32 show_Guide_Status(i32 status, u16 motor);

// While an object lives, neither the bus reader nor a button saves or restores the states of the motors. Afterwards the
// boards have saved them, and the guides stand at YG.Pos_Saved.
struct T_GuideWork {
    T_GuideWork();
    ~T_GuideWork();
};

// Phases all motors (before that they cannot turn) and homes them; then each guide goes to its `place`. 0, or -1 when
// one failed.
i32 phase_Guides(const std::function<i32(i32 guide)>& place);
// Before a guide is moved along the bed by hand: the other guide of its track, which may stand beside the fabric, goes
// to its trap. 0, or a failure that is shown.
i32 clear_Track(i32 guide);
void note_Guide_States(); // sets YG_All.Mot_Init_Flags: what the next initialisation must do depends on them

// ---- Scale of a motor: its board calculates steps = (count + Offset) * Num / (4 * 2^Den) from carriage counts

struct T_GuideScale {
    u16 Num = 4, Den = 0; // these values: steps = counts
    i16 Offset = 0;
};
T_GuideScale calc_GuideScale(i32 guide); // from its steps at both ends of the bed: YG.Mot.Offset_R, Offset_L
void store_GuideScale(i32 guide, const T_GuideScale& scale); // in "config.txt", with the motor's component
T_GuideScale stored_GuideScale(i32 guide);                   // what the board got at the start
// Gives each board the scale of its guide, and switches the torque off. 0 or a failure.
i32 set_GuideScales(const std::function<T_GuideScale(i32 guide)>& scale_of);
// The place of a guide whose board reports this position. The scale is rounded, so the two differ by up to two counts.
i16 place_of_Guide(i32 guide, i16 reported);
// While an object lives, positions go to the boards as they are: the application converts none.
struct T_RawSteps {
    const u32 Before = std::exchange(YG_All.New_Board_Soft, 0);
    ~T_RawSteps() { YG_All.New_Board_Soft = Before; }
};

// ---- Commands; those that move ask for an answer

T_CmdEntry* move_Guide(i32 buffer, i32 guide, i32 target, u16 velocity = YG_All.Mot.Vel_Init);
// When `command` is answered the board saves the state of the motor. YG.Pos_Saved becomes `position` at once.
void then_Save(i32 buffer, T_CmdEntry* command, i32 guide, i32 position);
T_CmdEntry* move_and_Save(i32 buffer, i32 guide, i32 target);

// Moves a guide together with the cam guide that carries it, in three steps:
//     cam guide to `fetch` -OK- guide to `target`, at the same time
//                               cam guide to `along` -OK- cam guide to `settle`
struct T_CarriedMove {
    T_CmdEntry *Fetch, *Go, *Along, *Settle;
};
T_CarriedMove move_Carried(i32 buffer, i32 guide, i32 fetch, i32 target, i32 along, i32 settle,
                           u16 velocity = YG_All.Mot.Vel_Init);

// ---- Results, by guide

struct T_GuideOutcome {
    i16 Target[YG_MAX] = {}; // set by the caller: position after the guide's commands
    u8 Done[YG_MAX] = {};    // the guide has arrived there
    u8 Failed[YG_MAX] =
        {}; // ALARM_MOVEMENT_TIME_OUT, ALARM_GUIDE_PHASING, or ALARM_GUIDE_MOTOR for other failures
    u8 Told[YG_MAX] = {}; // the operator has seen that alarm
    u64 Missing = 0;      // last exchange: boards that did not answer
    i32 Status = 0;       // last exchange: 0, 1 = a guide failed, -1 = answers are missing
};
// Sends the commands that `build` returns, waits for the answers, and updates `outcome` and the guides' records.
template <class Build> void exchange_Guides(T_GuideOutcome& outcome, Build build) {
    void read_Guide_Answers(T_GuideOutcome&, i32 status);
    outcome.Missing = 0;
    outcome.Status = -1; // stays when the exchange can't begin
    exchange_Static_Read(WAIT_TRAVEL, build, [&](i32 status) { read_Guide_Answers(outcome, status); });
}

// Show what failed in the last exchange; 0 = nothing. 1: the alarm is shown, and the caller asks the operator next.
i32 yg_init_answer(T_GuideOutcome& outcome);
i32 yg_init_mvt_process_answer(T_GuideOutcome& outcome); // the same; -1: no answer, the operator gave up
