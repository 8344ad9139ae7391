// A whole page of the touch layout, drawn and shown: background, icon rows, a full list, one flip. Needs an X
// server:
//
//     Xvfb :50 -screen 0 800x600x24 -extension GLX &
//     DISPLAY=:50 simulator/enter --new benchmarks --benchmark_filter=Screen
#include "gui/DFB_Buttons.h"
#include "hmi/Zones.h"
#include "screens/HMI_Icons.h"
#include "screens/TouchPanel.h"
#include <benchmark/benchmark.h>
#include <cstdlib>

static bool open_Screen() {
    if (primary != nullptr || std::getenv("DISPLAY") == nullptr) return primary != nullptr;
    setenv("DFBARGS", "system=x11,mode=800x600,quiet,no-sighandler", 0);
    if (init_Screen_DFB() != 0) return false;
    init_HMI_v0();
    init_HMI_From_Theme("/home/user/save/config/theme2_V2.txt");
    Create_Main_Menu_icons();
    return true;
}

static void Screen_Redraw(benchmark::State& state) {
    if (!open_Screen()) return state.SkipWithError("no X server");
    for (auto _ : state) {
        DFB_Enable_Flip_Mode(0);
        SGR_Clear();
        Refresh_Icon_Menus();
        DFB_Set_Default_Context();
        for (u32 i = 0; i < Screen.Menu.Lines; i++)
            SGR_PutStr(Screen.Menu.Pos[i].X, Screen.Menu.Pos[i].Y, "12) Speed of the upper take-down : 100",
                       i % 2 ? 9 : 1);
        DFB_Enable_Flip_Mode(1);
    }
}
BENCHMARK(Screen_Redraw)->Unit(benchmark::kMillisecond);

static void Screen_Poll(benchmark::State& state) { // without a touch, as all the time
    if (!open_Screen()) return state.SkipWithError("no X server");
    for (auto _ : state) benchmark::DoNotOptimize(get_Keycode_DFB(0));
}
BENCHMARK(Screen_Poll);
