#include "Platform.h"
#include <algorithm>

static u32 contrast[4];

i32 platform_Thread_Priority(i32) { return 0; } // a PC is fast enough without
i32 platform_Contrast_Read(u32 values[4]) {
    std::copy(contrast, contrast + 4, values);
    return 0;
}
i32 platform_Contrast_Write(const u32 values[4]) {
    std::copy(values, values + 4, contrast);
    return 0;
}
