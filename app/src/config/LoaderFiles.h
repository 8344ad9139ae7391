#pragma once
// Reads what the slave-board loader has written for the application into "/var/kelvarn/config": "loader.versions",
// "loader.conf" (the boards found), "loader.todo" (boards changed or without software), "loader.errors"
// (boards in trouble). Main thread.
//
// Statuses: -892 no such file, -891 cannot be opened, -495 a line is missing or damaged, -496 format not
// known, -486 and -487 fault of the master board.
#include "Types.h"
#include "config/Slaves.h"
#include <cstdio>

constexpr i32 ERR_NO_FILE = -892, ERR_OPEN = -891, ERR_READ = -495, ERR_FORMAT = -496, ERR_MASTER_OS = -486,
              ERR_MASTER_HW = -487;

inline FILE* L2aFile = nullptr; // the file that is open for reading
inline u32 L2aDate = 0;         // creation time of the file opened last

i32 init_A2l_L2a_Version(); // 0, -486, -495, -496; a missing file ends the process
i32 read_Loader_Version(char* version, size_t size, u16* format_min, u16* format_max);
i32 read_Conf_FromL2aFile(T_SlaveHwSwInfo** boards); // their number; the caller frees the array with free()
i32 get_SlavesMask_FromL2aFile(u64* mask);
i32 get_TimeoutStatus_FromL2aFile(u8 device, u8 AdFn, u8 AdFnBN); // 1 listed as timed out, 0 not

// ---- Line by line, for the loader's reports (screens/service)
constexpr i32 LINE_SIZE = 159;
i32 open_Needed(const char* name); // ends the process when the file doesn't exist
void close_L2aFile();
void assert_MoreLines();
bool read_Line(char (&line)[LINE_SIZE]);
void skip_Lines(i32 nb);
bool read_Number(u16* number);                // at the start of the next line; false when there is none
i32 log_Status(i32 status, const char* text); // logs the text and returns the status
