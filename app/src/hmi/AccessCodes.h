#pragma once
// Access codes; 1 = right. The configuration pages open with a code that follows from the date: the last seven
// digits of YYYYMMDD * 3 + 17 (783692 on 25.12.2026), once for as long as the operator stays in the machine menu.
// Another machine may have other numbers in "config.txt" (HMI/Screen); none of the three is written there.
#include "Types.h"

u8 ctrl_Conf_PassWord();
u8 ctrl_TS_PassWord();

inline u32 Conf_Code_Factor = 3, Conf_Code_Offset = 17;
inline u16 TouchLock_Code = 617; // asked before the time of the touch lock is changed
