#pragma once
// What differs between the board and a PC: the display, its contrast, the priority of the bus reader.
#include "Types.h"

// Whether the computer has a display. Ask before starting the display library: without a display, one of the
// library's own threads ends the whole process.
bool platform_Has_Display();

// Adds to the nice value of the calling thread; -19 gives the bus reader a high priority. 0, or -1 when refused.
i32 platform_Thread_Priority(i32 nice);

// The four contrast registers (control, duty cycle, period, clock). 0, or -1 when they cannot be reached;
// then nothing stays mapped.
i32 platform_Contrast_Read(u32 values[4]);
i32 platform_Contrast_Write(const u32 values[4]);
