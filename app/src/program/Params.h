#pragma once
// Three sections of a program, read into the current slot from the image in `DEZ`. Two are written back: section 10,
// the settings that the operator has made for this program (placement, cut zones, stitch offset), and section 33, with
// the number of passes. Section 36 is the information text.
#include "Types.h"
#include "records/Sample.h"

// Section 10, whose length word is at McParam_Pos. 0, or -1 when it is damaged. A section written by other software is
// ignored; the operator is told.
i32 read_McParams();
// Writes the settings back; a program without the section gets one.
void update_McParams(T_SampleData* program, T_RamFile* image);
void update_ModParam(T_SampleData* program, T_RamFile* image); // writes ModParam.NbPass back
i32 read_ModInfo();                                            // 0, or -1 when the text is damaged
