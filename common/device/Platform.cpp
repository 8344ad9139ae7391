#include "Platform.h"
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

bool platform_Has_Display() {
    const char* args = std::getenv("DFBARGS"); // names another kind of display
    return access("/dev/fb0", F_OK) == 0 || (args && std::strstr(args, "system="));
}

i32 platform_Thread_Priority(i32 difference) {
    errno = 0;
    return nice(difference) == -1 && errno != 0 ? -1 : 0;
}

// The contrast voltage comes from the processor's pulse unit 3; its clock has a gate in another register
// block.
#if defined(__arm__)
static constexpr bool ON_BOARD = true;
#else
static constexpr bool ON_BOARD = false; // other processors have other registers at these addresses
#endif
static constexpr off_t PULSE_PAGE = 0x40C00000, CLOCK_PAGE = 0x41340000;
static constexpr std::size_t PAGE = 4096;
enum { CR3 = 0x10 / 4, DCR3 = 0x14 / 4, PCR3 = 0x18 / 4, CREG = 0x10 / 4 }; // in 32-bit words
static constexpr u32 CLOCK_ON = 2;

// Maps both register pages, calls `use` and unmaps them again. -1 when they cannot be mapped; `use` isn't called.
template <class Use> static i32 with_Registers(Use use) {
    const int memory = ON_BOARD ? open("/dev/mem", O_RDWR | O_SYNC) : -1;
    if (memory < 0) return -1;
    i32 status = -1;
    void* pulse = mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_SHARED, memory, PULSE_PAGE);
    if (pulse == MAP_FAILED) {
        std::perror("Error mmap() 1");
    } else {
        void* clock = mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_SHARED, memory, CLOCK_PAGE);
        if (clock == MAP_FAILED) {
            std::perror("Error mmap() 3");
        } else {
            use(static_cast<volatile u32*>(pulse), static_cast<volatile u32*>(clock));
            status = 0;
            munmap(clock, PAGE);
        }
        munmap(pulse, PAGE);
    }
    close(memory);
    return status;
}

i32 platform_Contrast_Read(u32* values) {
    return with_Registers([=](volatile u32* pulse, volatile u32* clock) {
        values[0] = pulse[CR3];
        values[1] = pulse[DCR3];
        values[2] = pulse[PCR3];
        values[3] = clock[CREG];
    });
}

i32 platform_Contrast_Write(const u32* values) {
    return with_Registers([=](volatile u32* pulse, volatile u32* clock) {
        clock[CREG] = clock[CREG] & ~CLOCK_ON; // the pulse unit stands while its registers change
        pulse[CR3] = values[0];
        pulse[PCR3] = values[2];
        pulse[DCR3] = values[1];
        clock[CREG] = values[3];
    });
}
