// A whole run in free time: the application and the simulated machine, pass after pass.
#include "machine/Machine_Fixture.h"
#include <benchmark/benchmark.h>

namespace {
struct Run : Machine {
    void TestBody() override {
        SetUp();
        knit("jersey", 30000);
    }
    void passes(i32 nb) {
        i32 pass = Work.Nb_Pass; // counts from 1 in every piece
        const auto are_Done = [&] {
            if (Work.Nb_Pass != pass) nb--;
            pass = Work.Nb_Pass;
            return nb <= 0;
        };
        wait(are_Done, 1000000);
    }
};
} // namespace

static void WholeRun(benchmark::State& state) {
    static Run* const run = [] {
        Run* made = new Run;
        made->TestBody();
        return made;
    }();
    if (testing::Test::HasFailure()) return state.SkipWithError("the run does not start");
    for (auto _ : state) run->passes(100);
    state.SetItemsProcessed(state.iterations() * 100);
    if (get_Nb_Alarms_Display() > 0) state.SkipWithError("an alarm");
}
BENCHMARK(WholeRun)->Iterations(20)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);
