/*
 * Reads a whole file into a malloc buffer with spare room and releases it again; a record must be
 * closed before it can be loaded a second time.
 */
#include "RamFile.h"
#include "Log.h"
#include <cstdio>
#include <cstdlib>
#include <limits>

i32 open_RamFile(T_RamFile* file, const char* path) {
    FILE* source = fopen(path, "r");
    if (!source) return -500;
    fseeko(source, 0, SEEK_END);
    const i64 size = ftello(source);
    my_assert_Text(size >= 0, "pFile->Length >= 0");
    // A file of 1000 bytes gets a buffer of 1200. A size above the i32 range skips the product and
    // is refused below.
    const i64 capacity = size <= std::numeric_limits<i32>::max() ? size * 12 / 10 : size;
    if (size == 0 || capacity > std::numeric_limits<i32>::max()) {
        fclose(source);
        // Tells an empty file from a missing one, which leaves Length as it was.
        if (size == 0) file->Length = 0;
        return -500;
    }
    my_assert_Text(!file->Data, "pFile->Data == ((void *)0)");
    file->Length = static_cast<i32>(size);
    file->MaxLength = static_cast<i32>(capacity);
    file->Modified = 0;
    file->Data = static_cast<u8*>(malloc(static_cast<size_t>(capacity)));
    fseeko(source, 0, SEEK_SET);
    i32 status = 0;
    if (!file->Data || fread(file->Data, 1, static_cast<size_t>(size), source) != static_cast<size_t>(size)) {
        free(file->Data);
        file->Data = nullptr;
        file->MaxLength = file->Length = 0;
        status = -500;
    }
    fclose(source);
    file->CurrentPos = 0;
    return status;
}

void close_RamFile(T_RamFile* file) {
    free(file->Data);
    *file = T_RamFile();
}
