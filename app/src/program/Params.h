#pragma once
// The parts of a program that the machine keeps up to date in its file: the settings made here for this
// program (section 10: placement, cut zones, stitch offset) and the measured passes of a piece (section 33),
// and its information text (section 36). Read into the current slot from the image in `DEZ`.
#include "Types.h"
#include "records/RamFile.h"
#include "records/Sample.h"

// Section 10, whose length word stands at McParam_Pos. 0, or -1 when it is damaged. One of another make
// leaves the settings as they are, after the operator has confirmed it.
i32 read_McParams();
// Writes the settings back; a program without the section gets one.
void update_McParams(T_SampleData* program, T_RamFile* image);
void update_ModParam(T_SampleData* program, T_RamFile* image); // writes ModParam.NbPass back
i32 read_ModInfo();                                            // 0, or -1 when the text is damaged
