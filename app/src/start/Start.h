#pragma once
// Start-up of the application, on the main thread: pools, directories, the loader's files, "config.txt", bus
// tables, screen, threads, keyboard, settings of every device, operator interface, bus, download to the
// boards, machine start. One progress line on the screen for each.
#include "Atomic.h"
#include "Types.h"
#include <pthread.h>

// Handles of the busy indicator and of the calculation thread; valid while `..._Started` is 1.
inline pthread_t thread_disp_Process{}, thread_Calc{};
inline u8 thread_disp_Process_Started = 0, thread_Calc_Started = 0;

inline Atomic<u8> Variables_Ready; // 1 from init_Variables to exit_Variables

inline constexpr char CONFIG_IS_BACK[] = "An earlier one is back : switch the machine on again",
                      CHECK_CABLE[] = "The boards cannot be reached : check the cable of the bus";

i32 init_All(); // 0, or a negative status: the caller shuts down. Some failures end the process.

i32 init_Variables();
i32 init_Directories(); // 0 or -994
i32 init_Config();      // 0 or -893
i32 init_Threads();
i32 init_Config_Master(); // 0 or -499
i32 init_Config_Slaves(); // 0 or the status of the first step that failed

// On the pages of start and shut-down; nothing without a screen. Texts begin at START_X.
constexpr u16 START_X = 120;
void draw_StartText(u16 x, u16 y, const char* text);
