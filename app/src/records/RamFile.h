#pragma once
// A file held whole in memory. Loaded by common/RamFile.h.
#include "Atomic.h"
#include "Types.h"

struct T_RamFile {
    u8* Data = nullptr;
    i32 Length = -1;     // bytes in use, -1 = nothing loaded
    i32 MaxLength = -1;  // bytes allocated
    i32 CurrentPos = -1; // cursor
    i32 Version = -1;
    Atomic<u8> Modified; // not 0 = differs from the stored file
};

inline T_RamFile Config; // "config.txt"; under the configuration store's lock
inline T_RamFile DEZ;    // the program being knitted; main thread outside runs, calculation thread in a run
