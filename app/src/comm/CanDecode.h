#pragma once
// Writes a message to or from a board as text, for the error log. The functions fill the lines of MC_Line, so only the
// bus reader may call them.
#include "Types.h"

struct T_MsgRecord;

inline char MC_Line[10][80];

i32 Str_Can_Decode(u32 Slaves, const T_MsgRecord* pMsg); // fills MC_Line; lines that aren't needed are empty
i32 error_Can_Decode(u32 Slaves,
                     const T_MsgRecord* pMsg); // the same, then writes the lines into the error log
