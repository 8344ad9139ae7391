// Fixed pieces of work that tell how fast this PC is at the moment. bench/run sets its limits as multiples of them.
#include "common/Fixture.h"
#include <algorithm>
#include <array>
#include <benchmark/benchmark.h>
#include <cstring>
#include <random>
#include <vector>

static void sort_Numbers(benchmark::State& state) {
    std::array<unsigned, 10000> numbers;
    // The generator has its default seed, so each run sorts the same numbers.
    std::generate(numbers.begin(), numbers.end(), std::minstd_rand());
    for (auto _ : state) {
        // A fresh copy for each round, or all but the first would sort sorted numbers. The copying
        // is measured too.
        auto sorted = numbers;
        std::sort(sorted.begin(), sorted.end());
        benchmark::DoNotOptimize(sorted.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(sort_Numbers);

static void read_Config(benchmark::State& state) {
    for (auto _ : state) {
        const std::string text =
            read_File("/project/simulator/machines/three_systems/home/user/save/config/config.txt");
        // Counting the quotes goes through the whole text and gives a result that depends on it.
        benchmark::DoNotOptimize(std::count(text.begin(), text.end(), '"'));
        if (text.empty()) return state.SkipWithError("no file");
    }
}
BENCHMARK(read_Config);

static void copy_Screen(benchmark::State& state) {
    // As many elements as an 800 x 600 screen has pixels, 480000.
    std::vector<unsigned> from(800 * 600, 1), to(800 * 600);
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), from.size() * sizeof from[0]);
        benchmark::DoNotOptimize(to.data());
        // Makes the compiler treat the copy as read, so that it can't leave it out.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(copy_Screen);
