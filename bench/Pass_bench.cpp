// Calculating a pass of the widest machine: 1350 needles, three systems, both beds. Nothing is
// allocated. Run it in a machine's file system: simulator/enter --new benchmarks
#include "Settings.h"
#include "comm/CmdBuffers.h"
#include "exec/Executer.h"
#include "exec/Knit.h"
#include "machine/Machine_Fixture.h"
#include "program/Cursor.h"
#include "program/Load.h"
#include "program/PassCoding.h"
#include "program/Save.h"
#include "program/Writer.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include <benchmark/benchmark.h>
#include <cstdlib>

static thread_local i64 Allocations = 0;
#ifndef __SANITIZE_ADDRESS__
extern "C" void* __libc_malloc(size_t bytes);
extern "C" void* malloc(size_t bytes) {
    Allocations++;
    return __libc_malloc(bytes);
}
#endif

constexpr i32 NEEDLES = 1350;

// Two rows, to and fro for ever; every system knits every other needle of both beds, and sixteen guides move.
static bool load_Program() {
    init_Adaptation_Struct();
    CodeSelection(1, 1, 1, NEEDLES, 1);
    CodeSelection(2, 1, 1, NEEDLES, 2);
    for (i32 direction : {0, 1}) {
        PassType pass;
        NullPass(&pass, direction);
        for (i32 s = 1; s <= 3; s++) {
            pass.S[s].Sel_KN_F = 1;
            pass.S[s].Sel_KN_B = 2;
            pass.S[s].Stitch_F = pass.S[s].Stitch_B = 300 + s;
            pass.S[s].YG[2 + s] = 1;
        }
        for (i32 guide : {3, 4, 5}) SetDir(&pass, 1, guide, 1, NEEDLES, 0);
        // With the three that knit sixteen are on their way; two of a rail have a half of the bed each.
        for (i32 guide = 1, moving = 3; moving < 16; guide++) {
            const i32 rail = guide % YG_All.Nb_R, first = guide <= YG_All.Nb_R ? 0 : NEEDLES / 2;
            if (rail >= 3 && rail <= 5) continue; // theirs
            SetDir(&pass, 24, 100 * (guide % 3 + 1) + guide, direction ? NEEDLES : 1,
                   first + (direction ? 50 : NEEDLES / 2 - 50), 0);
            moving++;
        }
        CodePass(&pass, 2);
    }
    CodeCycle(30000, 2, 1);
    Reset_DEZ();
    BuildDEZ(&DEZ);
    free_Adaptation();
    DEZ.CurrentPos = 0;
    return reload_DEZ_Header(&DEZ) == 1 && manage_DEZ_File() == 0;
}

static void CalculatePass(benchmark::State& state) {
    static const bool ready = [] {
        if (!init_Settings()) return false;
        Mc.NbNeedles = NEEDLES;
        place_Needles();
        calc_YG_PosPark();
        for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Pos_EndOfPass = YG[i].Mot.Pos;
        Sel_All.NbSelectors = 24;
        Selector = new T_Selector[32];
        for (i32 i = 0; i < 32; i++) Selector[i].Mask = 1;
        CmdManage.CALC_CurrentIndex = -1;
        init_CmdStruct_All();
        return load_Program();
    }();
    if (!ready || System.Nb != 3) {
        state.SkipWithError("MACHINE=three_systems simulator/enter --new benchmarks");
        return;
    }
    Work.RunCalc = McState.Run = 1;
    Is_Work_Thread = true;
    Work.First_Run = 1;
    reset_Pass_Ring();
    seed_First_Buffer();
    pSelSet = Sample.Data[Sample.Current].Sel.Set;
    get_First_Traverse();
    prepare_Buffer();
    calc_Knit();
    Work.First_Run = 0;

    const i64 before = Allocations;
    i64 commands = 0;
    for (auto _ : state) {
        prepare_Buffer();
        if (!calc_Knit()) get_First_Traverse();
        commands += CmdStruct[CmdManage.CALC_CurrentIndex].NbCmd_Used;
    }
    const bool allocated = Allocations != before;
    state.SetLabel(std::to_string(commands / state.iterations()) + " commands");
    Work.RunCalc = 0;
    if (Work.Pass_Aborted) state.SkipWithError("the pass raises an alarm");
    if (allocated) state.SkipWithError("something is allocated for each pass");
}
BENCHMARK(CalculatePass)->Unit(benchmark::kMicrosecond);
