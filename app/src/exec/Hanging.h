#pragma once
// Records on which needles fabric hangs. The record that the next start uses (PressOff, see exec/sequences/Bounds.h)
// runs ahead with the calculation; every pass buffer has a copy from before and after its pass, from which the record
// is corrected when the work ends. Old fabric beside the work stays recorded until a pass selects its needles.
#include "records/CmdStruct.h"

// Calculation thread.
void begin_Fabric();                   // before the first pass of a program
void follow_Fabric(T_CmdStruct& pass); // after a pass was calculated
// At the end of the work, with the pass that was executed last. begun: the carriage has moved in it; stopped: it stands
// in the middle of it.
void settle_Fabric(const T_CmdStruct& pass, bool begun, bool stopped);

// Main thread, before a run: changes the record to what it will be after a panel was knitted on these needles.
void expect_Fabric(const T_Fabric& work);
void restore_Fabric(const T_Course& pass); // main thread, start: fabric of a saved panel
