#pragma once
// Pages on which the operator drives solenoid guides, yarn pickers and load-up motors by hand, while the carriage
// stands. Main thread. Each returns the key that ended it.
#include "Types.h"

u16 hmi_Control_YarnGuides();
u16 hmi_Control_YarnPick();
u16 hmi_Control_LoadUp_Mot();

// Text of line i (from 0) of the page of the guides; Marked 1: with the mark of an output that was switched.
void hmi_Control_YG_Str(i32 i, char* pText, size_t Size, u8 Marked);
