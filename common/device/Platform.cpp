#include "Platform.h"
#include <cerrno>
#include <unistd.h>

i32 platform_Thread_Priority(i32 difference) {
    errno = 0;
    return nice(difference) == -1 && errno != 0 ? -1 : 0;
}
i32 platform_Contrast_Read(u32*) { return -1; }
i32 platform_Contrast_Write(const u32*) { return -1; }
