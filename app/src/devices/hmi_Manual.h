#pragma once
// Manual control pages of the service menu: yarn guides with solenoids, yarn picks, load-up motors. Main
// thread. Each returns the key that ended it. They act only while the carriage stands.
#include "Types.h"

u16 hmi_Control_YarnGuides();
u16 hmi_Control_YarnPick();
u16 hmi_Control_LoadUp_Mot();

// Text of line i (from 0) of the yarn-guide page; Marked 1 adds the mark of an operated output.
void hmi_Control_YG_Str(i32 i, char* pText, size_t Size, u8 Marked);
