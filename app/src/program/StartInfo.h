#pragma once
// What the machine must know of a program before its first pass: guides, comb, sinkers, articles, needles of
// the first row, yarn feeders. Runs at the end of every load.
#include "Types.h"

// Fills the current slot, Adapt.New_Panel and the yarn feeders. -1 when the program uses a guide that the
// machine lacks or is damaged. Moves the program cursor and leaves Work.Nb_Pass at the steps it went.
i32 read_Info2Start();
