#pragma once
// What differs between the board and a PC: the display, its contrast, the priority of the bus reader.
#include "Types.h"

// Whether there is a display to start on. The display library must not be tried without: when it finds none,
// a thread of its own brings the whole process down.
bool platform_Has_Display();

// Raises the calling thread by the given nice difference (the bus reader asks for -19). 0, or -1 when
// refused.
i32 platform_Thread_Priority(i32 nice);

// The four contrast registers (control, duty cycle, period, clock). 0, or -1 when they cannot be reached;
// then nothing stays mapped.
i32 platform_Contrast_Read(u32 values[4]);
i32 platform_Contrast_Write(const u32 values[4]);
