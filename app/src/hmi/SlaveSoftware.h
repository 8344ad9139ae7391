#pragma once
// Compares the software versions of the boards, which section Slaves of "config.txt" gives, with the versions that
// functions need. A version is a family and three numbers, "QDRT_03.1.9.3".
#include "Types.h"
#include <initializer_list>

// Compares number by number, that of the family included: 0 all are the same; 1 any number of a is smaller than that of
// b; else -1. So "at least 3.1.9.3" is met by 3.1.8.5, but not by 3.1.9.2.
i32 cmp_software_version(const char* a, const char* b);

// 0 when every board of a type has the reference version (mode 0), at least it (1) or at most it (-1); -1 when one has
// not. show: tells the operator which board and waits for OK. Main thread.
i32 check_Slave_Software(u8 type, const char* reference, i32 mode, u8 show);

// Whether every board of a type has at least the reference version of its own family. references: families in
// ascending order; boards of a newer family are compared with the last one.
bool has_Software(u8 type, std::initializer_list<const char*> references);

bool can_Boards_Count(); // the carriage boards can report how many needles they have counted
