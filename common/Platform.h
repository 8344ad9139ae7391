#pragma once
// What only the real board has: the priority of the bus reader and the contrast of the display.
#include "Types.h"

// Raises the calling thread by the given nice difference (the bus reader asks for -19). 0, or -1 when
// refused.
i32 platform_Thread_Priority(i32 nice);

// The four contrast registers (control, duty cycle, period, clock). 0, or -1 when they cannot be reached;
// then nothing stays mapped.
i32 platform_Contrast_Read(u32 values[4]);
i32 platform_Contrast_Write(const u32 values[4]);
