#pragma once
// A file that is held whole in memory and edited there: "config.txt", and the knitting program.
#include "Atomic.h"
#include "Types.h"

struct T_RamFile {
    u8* Data = nullptr;  // allocated with malloc
    i32 Length = -1;     // bytes in use, -1 = nothing loaded
    i32 MaxLength = -1;  // bytes allocated
    i32 CurrentPos = -1; // cursor
    i32 Version = -1;    // set by the caller, from the content
    Atomic<u8> Modified; // not 0 = differs from the stored file
};

// Loads a file into a record that holds none, with a fifth of its size as room for edits. 0, or -500 when the file is
// missing, empty or cannot be read whole.
i32 open_RamFile(T_RamFile* file, const char* path);
void close_RamFile(T_RamFile* file); // frees the content
