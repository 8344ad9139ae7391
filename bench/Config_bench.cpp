// Loading "config.txt" of the largest machine and building every table from it: at most 5 ms on a PC.
#include "RamFile.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "config/Machine.h"
#include "config/NeedleBed.h"
#include "config/Systems.h"
#include "start/BusTables.h"
#include <benchmark/benchmark.h>

static void LoadConfig(benchmark::State& state) {
    for (auto _ : state) {
        if (open_ConfigFile(&Config,
                            "/project/simulator/machines/three_systems/home/user/save/config/config.txt")) {
            state.SkipWithError("config.txt not loaded");
            break;
        }
        // The same order as in read_Boards: master, slaves, broadcasts, then the first readers of
        // the settings.
        init_Variables_Master();
        init_Variables_Slaves();
        init_Variables_Broadcasts();
        init_Variables_Machine();
        init_Variables_NeedleBed();
        init_Variables_System();
        init_Variables_Carriage();
        init_Variables_Components();
        // Keeps the result in use, so that the compiler can't drop it.
        benchmark::DoNotOptimize(boards_of(0));

        // The next round builds new tables, so these are freed here, within the measured time. The
        // null pointers and the count of 0 keep one round's tables from reaching into the next.
        delete[] Slave;
        delete[] Broadcast;
        Slave = nullptr;
        Broadcast = nullptr;
        NbComponents = 0;
        close_RamFile(&Config);
    }
}
BENCHMARK(LoadConfig)->Unit(benchmark::kMillisecond);
