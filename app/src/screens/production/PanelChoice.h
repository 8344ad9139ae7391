#pragma once
// Function key F3 of the pages that show one panel of a batch: says which, and lets the operator choose
// another. Panel 0 is the batch's common program. Main thread.
#include "Types.h"

void get_Panel_Label(i32 panel, char* label, size_t size);
// Opens the list above the key. 1 when a panel was chosen.
u8 choose_Panel(i16* panel);
