#pragma once
// Access codes; 1 = right. The configuration pages open with the date of the day as DDMMYY read backwards
// (622152 on 25.12.26), once for as long as the operator stays in the machine menu. The code of the touch
// lock is a setting.
#include "Types.h"

u8 ctrl_Conf_PassWord();
u8 ctrl_TS_PassWord();
u8 ctrl_Param_PassWord(u16 password);

inline u16 TouchLock_Code = 617; // asked before the time of the touch lock is changed
