#pragma once
// What the boards' software can do, by the versions that the loader has noted in section Slaves of
// "config.txt". A version reads "QDRT_03.1.9.3": family, then three numbers.
#include "Types.h"
#include <initializer_list>

// 0 the same, 1 when any of the four numbers of a is smaller than that of b, else -1. So "at least 3.1.9.3" is
// met by 3.1.8.5, and not by 3.1.9.2.
i32 cmp_software_version(const char* a, const char* b);

// Whether every board of a type has the reference version (mode 0), at least that (1) or at most that (-1):
// 0, or -1 at the first that has not. show: the operator is told which, and confirms. Main thread.
i32 check_Slave_Software(u8 type, const char* reference, i32 mode, u8 show);

// Whether every board of a type has at least the version of its own family; the families ascend. None newer than the
// last is refused.
bool has_Software(u8 type, std::initializer_list<const char*> references);

bool can_Boards_Count(); // the carriage boards tell how many needles they have counted
