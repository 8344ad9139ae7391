// From the arrival of a board's answer to the end of its handler. The bus carries less than 8000 frames a second.
#include "carriage/Matching.h"
#include "comm/CanFraming.h"
#include "comm/CmdBuffers.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "config/Vocabulary.h"
#include "records/Bus.h"
#include <benchmark/benchmark.h>

static i32 handled = 0;

static void Bus_Answers(benchmark::State& state) {
    // Static, because the global pointers Slave and Broadcast still point here after the function
    // returns.
    static T_Slave board;
    static T_Broadcast groups[8];
    board.Mask = 1;
    board.Device = CAN_A;
    board.AdFn = board.AdFnBN = 1;
    Slave = &board;
    NbSlaves = 1;
    Broadcast = groups;
    NbBroadcasts = 8;
    groups[CAN_A].Mask = 1;
    groups[CAN_A].Device = CAN_A;
    init_MsgBuffers();
    init_CmdBuffers();
    start_IdleMode();

    T_CmdEntry* pCmd = cmd_setOut(0, 1, ANSWER_WANTED, CLEAN, POS_NOW, 1, 0);
    // Returns a count that is never 0 at first, and gives the handler a visible effect.
    pCmd->pFn_AnsOK = [](T_CmdEntry*) { return ++handled; };
    MSG_CAN frame{};
    frame.id = 3u << 24 | make_CanA_IdMask(0, 0, 1, 1);
    frame.len = 3;
    frame.data[0] = 0x80;
    frame.data[1] = 0x80;
    for (auto _ : state) {
        // The same command is armed again in each round, so that every frame meets one that still
        // waits for an answer.
        pCmd->Slaves_Waited = 1;
        CmdStruct[0].NbAns_Waited = 1;
        T_MsgRef location;
        if (manage_MsgCan(&location, Id2Mask(CAN_A, frame.id), &frame)) match_Answer(location, &frame);
    }
    // Adds a rate per second, to be compared with the 8000 frames of the bus.
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(Bus_Answers);
