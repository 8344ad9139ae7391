#pragma once
// Loads a whole file into memory (allocated with malloc), with a fifth of its size as room for edits in
// place.
#include "records/RamFile.h"

// The record must be unloaded. 0; -500 when the file is missing, empty or cannot be read whole.
// `Version` is not set: the caller reads it from the content.
i32 open_RamFile(T_RamFile* file, const char* path);
void close_RamFile(T_RamFile* file); // frees the content; the record is unloaded again
