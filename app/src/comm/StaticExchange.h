#pragma once
// Immediate exchanges: commands that the boards execute at once, and whose answers the caller waits for. Outside runs,
// in command buffer 1, on the main or the calculation thread. The caller must hold neither mutex_Display nor the
// command lock: an answer handler may need them.
//
// Only one exchange at a time: a second caller waits. During a run the buffers belong to the calculation thread; on any
// other thread an exchange then returns ANS_ERR_TIMEOUT at once and sends nothing.
//
// The usual call:
//
//   T_StaticAnswer Answer;
//   i32 Status = exchange_Static(WAIT_OUTPUT, [&](i32 buffer) {
//       return cmd_setOut(buffer, Slaves, ANSWER_WANTED, ID_St, POS_NOW, State, 0);
//   }, &Answer);
//
// The callback builds one command, or a chain linked by pCmd_Next, and returns the first. Commands that ask for an
// answer and have no handler get send_CmdStruct_ToCalc_Static; a handler of the caller's own must call it at its end.
// The result is 0, ANS_ERR_TIMEOUT, or the first error code of a board, negated.
#include "Types.h"
#include "comm/CmdBuffers.h"

constexpr i32 ANS_ERR_TIMEOUT = -491;
// For commands whose error answer is no failure.
inline i32 missing_Only(i32 Status) { return Status == ANS_ERR_TIMEOUT ? Status : 0; }

// Time-outs, in microseconds: reading an input, outputs, questions and configuration, motors that travel, long
// rows of outputs one after the other.
constexpr u32 WAIT_INPUT = 100000, WAIT_OUTPUT = 1000000, WAIT_CONF = 5000000, WAIT_TRAVEL = 30000000,
              WAIT_ROW = 100000000;
constexpr i32 STATIC_BUFFER = 1;
inline bool is_Exchange() { return NbCmd_Kept > 0 && CmdManage.READ_CurrentIndex == STATIC_BUFFER; }

// Show the alarm of a board that did not answer; do nothing for other statuses. Both return the status:
// if (confirm_Timeout(set_Out_Static(...), boards_of(CLEAN)) != 0) return;
i32 show_Timeout(i32 status, u64 boards);
i32 confirm_Timeout(i32 status, u64 boards); // and the operator confirms it

struct T_StaticAnswer { // what came back for the first command that asked for an answer
    u64 Slaves = 0;     // after a failure: the boards that sent the error, or from which an answer is missing
    i32 NbP = 0;
    u8 P[12] = {};                                                           // data, the command index first
    u16 Word(i32 i) const { return static_cast<u16>(P[i] << 8 | P[i + 1]); } // the two bytes from i on
};

// Call it before motors move. After a power failure nothing may start by itself: asks the operator, unless he has
// touched the screen since the power returned. In a run the calculation thread waits until he has pressed MAN. False
// when the run or the application stops.
bool may_Move();
// Waits until the bus reader has read all frames that have arrived; on a busy processor it may be late.
void read_Pending();

inline thread_local bool Is_Work_Thread = false; // true on the calculation thread

// ---- The steps of exchange_Static, for sequences that need them one by one.
// First step: waits for other exchanges to end. DirIndexMask: direction whose command store the boards use, 0 or 0x80.
// False = a run is on.
bool init_CmdStruct_Static(u8 DirIndexMask);
void end_CmdStruct_Static(); // last step: empties the buffer and lets other exchanges begin
// Sets the missing handlers, sends, waits, reads the outcome. A null command: 0, nothing is sent.
i32 run_Exchange(T_CmdEntry* pFirst, u32 Timeout, T_StaticAnswer* pAnswer);
u64 get_Missing(const T_CmdEntry* pFirst); // boards that still owe an answer to these commands

// ---- An exchange that stays open, for steps that depend on the operator or the carriage. It sends a chain built into
// buffer 1 as above (dir: direction of the carriage). Until it is closed, answers, input reports and send_Now() use
// that buffer, and the answers can be read.
//
//     if (!init_CmdStruct_Static(dir)) return ...;
//     ...                                  build
//     open_Exchange(chain.pFirst);
//     ...                                  wait
//     close_Exchange();
bool open_Exchange(T_CmdEntry* pFirst); // whether the boards owe an answer
void close_Exchange();

// For chains of which each answer is needed: read(Status) runs before the buffer is emptied, and finds the answers in
// Msg_Ans of the entries (msg_of in MsgPools.h).
template <class Build, class Read>
i32 exchange_Static_Read(u32 Timeout, Build build, Read read, T_StaticAnswer* pAnswer = nullptr,
                         u8 DirIndexMask = 0) {
    if (pAnswer) *pAnswer = {};
    if (Timeout >= WAIT_TRAVEL && !may_Move()) return ANS_ERR_TIMEOUT;
    if (!init_CmdStruct_Static(DirIndexMask)) return ANS_ERR_TIMEOUT;
    const i32 Status = run_Exchange(build(CmdManage.CALC_CurrentIndex.load()), Timeout, pAnswer);
    read(Status);
    end_CmdStruct_Static();
    return Status;
}
template <class Build>
i32 exchange_Static(u32 Timeout, Build build, T_StaticAnswer* pAnswer = nullptr, u8 DirIndexMask = 0) {
    return exchange_Static_Read(
        Timeout, build, [](i32) {}, pAnswer, DirIndexMask);
}

// Empties the command stores of every board and all three buffers. 0 or ANS_ERR_TIMEOUT.
i32 clear_CmdStruct_Static();

// Answer handlers, run by the bus reader.
i32 send_CmdStruct_ToCalc_Static(T_CmdEntry* pCmd); // the last answer ends the exchange: 1, else 0

// For carriage/Matching.cpp, after each answer. The last answer may belong to a lamp or buzzer command of the bus
// reader, which has no handler that ends the exchange.
void end_Exchange_AfterOthers();
