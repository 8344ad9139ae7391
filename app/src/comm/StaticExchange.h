#pragma once
// Immediate exchanges: commands that are executed at once and whose answers are waited for, outside runs.
// They use command buffer 1, on the main or the calculation thread. The caller holds neither mutex_Display nor
// the command lock: an answer handler may need them.
//
// One at a time: who comes second waits until the first has ended. While the machine runs the buffers belong to
// the run: an exchange of any other thread comes back at once with ANS_ERR_TIMEOUT, and nothing is sent.
//
// Nearly always this is all it takes:
//
//   T_StaticAnswer Answer;
//   i32 Status = exchange_Static(WAIT_OUTPUT, [&](i32 Buffer) {
//       return cmd_setOut(Buffer, Slaves, ANSWER_WANTED, ID_St, POS_NOW, State, 0);
//   }, &Answer);
//
// The callback builds one command, or a chain linked by pCmd_Next, and returns the first. Whatever asks for
// an answer and has no handler of its own gets send_CmdStruct_ToCalc_Static; a handler of the caller's ends
// by calling that too. The result is 0, ANS_ERR_TIMEOUT, or the first error code of a board, negated.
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

// What a board did not answer is shown as the alarm of that board; other statuses are the caller's affair. Both
// hand the status on: if (confirm_Timeout(set_Out_Static(...), boards_of(CLEAN)) != 0) return;
i32 show_Timeout(i32 status, u64 boards);
i32 confirm_Timeout(i32 status, u64 boards); // and the operator confirms it

struct T_StaticAnswer { // what came back for the first command that asked for an answer
    u64 Slaves = 0;     // after a failure: the boards that sent the error, or from which an answer is missing
    i32 NbP = 0;
    u8 P[12] = {};                                                           // data, the command index first
    u16 Word(i32 i) const { return static_cast<u16>(P[i] << 8 | P[i + 1]); } // the two bytes from i on
};

// When the power returns nothing sets off by itself: what is about to move motors asks the operator first, unless he
// has touched the screen since. False when the application stops.
bool may_Move();
// What lies in the device has been read: the reader may have waited for its turn on the processor.
void read_Pending();

inline thread_local bool Is_Work_Thread = false; // the calculation thread

// The parts of exchange_Static, for sequences that need them one by one.
// First: takes the turn. DirIndexMask: whose store of commands the boards are to use, 0 or 0x80. False = the
// machine runs.
bool init_CmdStruct_Static(u8 DirIndexMask);
i32 send_CmdStruct_Static(u32 Timeout); // sends what was built and waits; 0 or ANS_ERR_TIMEOUT
void end_CmdStruct_Static();            // last: empties the buffer and gives the turn back
// Sets the missing handlers, sends, waits, reads the outcome. A null command: 0, nothing is sent.
i32 run_Exchange(T_CmdEntry* pFirst, u32 Timeout, T_StaticAnswer* pAnswer);
u64 get_Missing(const T_CmdEntry* pFirst); // boards that still owe an answer to these commands

// ---- While the operator or the carriage takes its time: a chain built into buffer 1 as above (dir: where the
// carriage goes) is sent, and from then on answers, input reports and send_Now() work against that buffer, until
// it is closed. The answers stay readable until then.
//
//     if (!init_CmdStruct_Static(dir)) return ...;
//     ...                                  build
//     open_Exchange(chain.pFirst);
//     ...                                  wait
//     close_Exchange();
void open_Exchange(T_CmdEntry* pFirst);
void close_Exchange();

// For chains whose answers are wanted one by one: read(Status) runs before the buffer is emptied and finds
// them in the entries' Msg_Ans (msg_of in MsgPools.h).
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

// For the matching: lamp and buzzer commands of the reader may be answered last, and have no such handler.
void end_Exchange_AfterOthers();

i32 get_Cmd_Static_Error(const T_CmdEntry* pCmd); // first error code in a tree of commands, negated; 0 = none
