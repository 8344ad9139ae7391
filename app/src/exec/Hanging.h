#pragma once
// What hangs on the needles. Every pass notes it as it begins and as it ends; the record for the next start (PressOff,
// exec/sequences/Bounds.h) is ahead with the calculation, and is put right by the pass with which the work has ended.
// Old fabric beside the work stays there until a pass selects its needles.
#include "records/CmdStruct.h"

// All of the calculation thread.
void begin_Fabric();                   // before the first pass of a program
void follow_Fabric(T_CmdStruct& pass); // it is calculated
// It was the last one. begun: the carriage has moved in it; stopped: and stands there.
void settle_Fabric(const T_CmdStruct& pass, bool begun, bool stopped);

void hang_Again(const T_Course& pass); // main thread, start: what the last pass of a saved panel has left
