#pragma once
// Collects what the machine must know of a program before its first pass: guides, comb, sinkers, articles, needles of
// the first row, yarn feeders. Called at the end of every load, on the loading thread.
#include "Types.h"

// Fills the current slot, Adapt.New_Panel and the yarn feeders. -1 when the program uses a guide that the
// machine lacks or is damaged. Moves the program cursor, and changes Work.Nb_Pass.
i32 read_Info2Start();
