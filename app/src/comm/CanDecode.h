#pragma once
// Turns a message to or from a board into text, for the error log and for a service page. All functions write into the
// ten lines of MC_Line, so only one thread may decode at a time: the bus reader during a run, else the main thread.
#include "Types.h"

struct T_MsgRecord;

inline char MC_Line[10][80];

i32 Str_Can_Decode(u32 Slaves, const T_MsgRecord* pMsg);   // fills MC_Line; empty rows are skipped later
i32 error_Can_Decode(u32 Slaves, const T_MsgRecord* pMsg); // the same into the error log
void ActPosStr(char* pLine, i16 Pos);                      // appends the text of a position to a row

void Decode_Errors(const T_MsgRecord* pMsg);
void Decode_Generic_In(const T_MsgRecord* pMsg);
void Decode_Generic_Event(const T_MsgRecord* pMsg);
void Decode_Generic_Out(const T_MsgRecord* pMsg);
void Decode_Generic_Manage(const T_MsgRecord* pMsg);
void Decode_Specific_Carriage(const T_MsgRecord* pMsg);
