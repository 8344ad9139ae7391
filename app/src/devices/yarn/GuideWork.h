#pragma once
// The motors of the yarn guides while no run works: moves by immediate exchanges, and what came of them. For the
// modules of this folder; main thread, or calculation thread between two panels.
//
//     T_GuideWork work;                        // nobody else touches the motors meanwhile
//     T_GuideOutcome outcome;                  // of all the exchanges to come
//     outcome.Target[guide] = ...;
//     exchange_Guides(outcome, [&](i32 buffer) { return move_and_Save(buffer, guide, outcome.Target[guide]); });
//     if (yg_init_mvt_process_answer(outcome) != 0) ...
#include "comm/StaticExchange.h"
#include "records/YarnGuides.h"
#include <functional>
#include <utility>

bool is_Counter_Adjusted();      // else no position is known: he is told
bool is_Guide_Fitted(i32 guide); // in service, with a motor
// One motor was told to do something: shows why it did not, and hands the status on. 0 = it did.
i32 show_Guide_Status(i32 status, u16 motor);

// As long as it lives neither the bus reader nor a button saves or restores the states of the motors. Afterwards
// the boards have them, and the guides stand at YG.Pos_Saved.
struct T_GuideWork {
    T_GuideWork();
    ~T_GuideWork();
};

// All motors from the beginning: phased, and then each guide goes to its place. 0, or -1 when one failed.
i32 phase_Guides(const std::function<i32(i32 guide)>& place);
void note_Guide_States(); // how far all guides are: the next start depends on it

// ---- The scale: a board makes steps = (count + Offset) * Num / (4 * 2^Den) of carriage counts

struct T_GuideScale {
    u16 Num = 4, Den = 0; // as it stands: counts are steps
    i16 Offset = 0;
};
T_GuideScale calc_GuideScale(i32 guide); // from its steps at both ends of the bed: YG.Mot.Offset_R, Offset_L
void store_GuideScale(i32 guide, const T_GuideScale& scale); // with its component
// What the application itself converts for the boards, it leaves alone as long as this lives.
struct T_RawSteps {
    const u32 Before = std::exchange(YG_All.New_Board_Soft, 0);
    ~T_RawSteps() { YG_All.New_Board_Soft = Before; }
};

// ---- Commands; those that move ask for an answer

T_CmdEntry* move_Guide(i32 buffer, i32 guide, i32 target, u16 velocity = YG_All.Mot.Vel_Init);
// The board keeps the state of the motor once the command is answered, and the guide's record the position.
void then_Save(i32 buffer, T_CmdEntry* command, i32 guide, i32 position);
T_CmdEntry* move_and_Save(i32 buffer, i32 guide, i32 target);

// A guide and the cam guide that carries it, in three beats. Where the cam guide goes differs from caller to
// caller:
//     cam guide to `fetch` -OK- guide to `target`, and with it
//                               cam guide to `along` -OK- cam guide to `settle`
struct T_Dance {
    T_CmdEntry *Fetch, *Go, *Along, *Settle;
};
T_Dance dance(i32 buffer, i32 guide, i32 fetch, i32 target, i32 along, i32 settle,
              u16 velocity = YG_All.Mot.Vel_Init);

// ---- What came of them, by guide

struct T_GuideOutcome {
    i16 Target[YG_MAX] = {}; // where it stands when its commands are done
    u8 Done[YG_MAX] = {};    // it is there
    u8 Failed[YG_MAX] = {};  // alarm that says how: 53 it did not arrive, 47 it could not be phased, 48 other
    u8 Told[YG_MAX] = {};    // the operator knows
    u64 Missing = 0;         // last exchange: boards that owe an answer
    i32 Status = 0;          // last exchange: 0, 1 = a guide failed, -1 = answers are missing
};
// Sends what `build` builds and waits for it; the guides' records learn what was answered.
template <class Build> void exchange_Guides(T_GuideOutcome& outcome, Build build) {
    void read_Guide_Answers(T_GuideOutcome&, i32 status);
    outcome.Missing = 0;
    outcome.Status = -1; // should it be refused
    exchange_Static_Read(WAIT_TRAVEL, build, [&](i32 status) { read_Guide_Answers(outcome, status); });
}

// The operator learns what went wrong in the last exchange; 0 = nothing did.
i32 yg_init_answer(T_GuideOutcome& outcome);             // 1: he is to be asked next, which shows it
i32 yg_init_mvt_process_answer(T_GuideOutcome& outcome); // the same; -1: no answer, and he gave up
