#pragma once
// Asks the operator for an access code; 1 = correct. The code of the configuration pages changes daily: the last seven
// digits of YYYYMMDD * Conf_Code_Factor + Conf_Code_Offset (783692 on 25.12.2026). It is asked only once until the
// operator leaves the machine menu. "config.txt" (HMI/Screen) may give other values for the three numbers below; they
// are never written there. Main thread.
#include "Types.h"

u8 ctrl_Conf_PassWord();
u8 ctrl_TS_PassWord();

inline u32 Conf_Code_Factor = 3, Conf_Code_Offset = 17;
inline u16 TouchLock_Code = 617; // asked before the time of the touch lock is changed
