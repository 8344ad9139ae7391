#pragma once
// Loads a knitting program: compares its header with the machine, reads the file into `DEZ`, and reads its sections
// into the current slot of `Sample`.
// Main thread outside runs, calculation thread between passes. Only one function of this header and of Save.h may run
// at a time.
//
// A program is a header of 34 bytes, sections opened by a tag word, and the end tag. Words are big-endian.
//    2 needle selections    10 settings made at the machine   14 sequences     33 model parameters
//   34 default parameters   36 information text               50 preview (PNG)  4 end
#include "Types.h"
#include "records/Sample.h"

#define PREVIEW_FILE "/var/kelvarn/sample.png" // the program's picture

constexpr i32 DEZ_HEADER_SIZE = 34;
constexpr u16 DEZ_MAGIC = 0x5F44;

// Check the header: 1 the program fits the machine, 0 it does not (DEZ_Header_Verify has the details), -1 the format is
// too old, 2 the file is no program, -2 it cannot be opened.
i32 reload_DEZ_Header(T_RamFile* file);
i32 verify_DEZ_Header(const char* path);
// The same for a file in "/home/user/save/work"; a file that is no program is checked as a batch archive.
i32 ctrl_DEZ_File(const char* name);

// Loads the program that the current slot names. 0, -500 not readable, -1 damaged or not for this machine:
// the caller then closes it.
i32 open_DEZ_File();
// Reads the image in `DEZ` into the current slot. A header check of the same image must have run, and the
// slot must be closed. 0 or -1.
i32 manage_DEZ_File();

u32 DEZ_Model_Version(); // format version in hundredths (720 = 7.20), 0 when nothing is loaded
