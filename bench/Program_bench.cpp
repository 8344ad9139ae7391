// A large program: 19 sequences of 1000 passes each, every pass with selections, stitches and directives.
#include "Settings.h"
#include "program/Cursor.h"
#include "program/Load.h"
#include "program/PassCoding.h"
#include "program/Save.h"
#include "program/Writer.h"
#include "records/Machine.h"
#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>

static const T_RamFile& large_Program() {
    static T_RamFile file;
    // Built by the first call only; later calls get the same image, so the benchmarks share one
    // program.
    if (file.Data) return file;
    if (!init_Settings()) std::abort();
    init_Adaptation_Struct();
    // The bounds vary with i: 50 gives 1 to 616, 49 gives 50 to 567.
    for (i32 i = 1; i <= 400; i++) CodeSelection(i, 0, 1 + i % 50, 616 - i % 50, 1 + i % 2);
    for (i32 sequence = 1; sequence < 20; sequence++) {
        if (sequence > 1) CodeCycle(2, sequence, 1);
        for (i32 i = 0; i < 1000; i++) {
            PassType pass;
            NullPass(&pass, i % 2);
            for (i32 s = 1; s <= 2; s++) {
                pass.S[s].Stitch_F = pass.S[s].Stitch_B = 300;
                // Stays within the 400 selections coded above: i = 398 with s = 1 gives 400, i =
                // 399 gives 1 again.
                pass.S[s].Sel_KN_F = 1 + (i + s) % 400;
                pass.S[s].Sel_KN_B = 1 + (i + 2 * s) % 400;
            }
            SetDir_WO_Check(&pass, 11, i, 0, 1, 616);
            SetDir_WO_Check(&pass, 1, 3, 1, 616, 0);
            CodePass(&pass, sequence);
        }
    }
    BuildDEZ(&file);
    free_Adaptation();
    return file;
}

static void load(const T_RamFile& file) {
    // Drops the program of the previous round before DEZ gets a new buffer. The image is copied,
    // so the original stays unchanged for the next round.
    close_DEZ_File(0);
    DEZ.Length = file.Length;
    // A fifth more than needed: a length of 1000 gives room for 1200.
    DEZ.MaxLength = file.Length * 12 / 10;
    DEZ.Data = static_cast<u8*>(std::malloc(size_t(DEZ.MaxLength)));
    std::memcpy(DEZ.Data, file.Data, size_t(file.Length));
    if (manage_DEZ_File()) std::abort();
}

static void load_Large_Program(benchmark::State& state) {
    // Fetched before the loop, so that building the program isn't measured.
    const T_RamFile& file = large_Program();
    for (auto _ : state) load(file);
    state.SetBytesProcessed(i64(state.iterations()) * file.Length);
}
BENCHMARK(load_Large_Program)->Unit(benchmark::kMillisecond);

static void step_to_Next_Traverse(benchmark::State& state) {
    load(large_Program());
    get_First_Traverse();
    // At the end of the program the cursor goes back to the start, and that round measures both
    // calls.
    for (auto _ : state)
        if (!get_Next_Traverse()) get_First_Traverse();
}
BENCHMARK(step_to_Next_Traverse);
