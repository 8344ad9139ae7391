#pragma once
// How the machine knits from one panel of a batch to the next: Adapt.Param. From "config.txt" at the start; a batch
// brings its own and takes them along again. Main thread.
#include "Types.h"

i32 init_Adapt_Config(); // Always 0
// Defaults, then what is stored. 0, 1 = with weaving guides there is only one mode, or the section is missing
i32 load_Adaptation_Config();
// Writes them back; `all` = also those that a batch brings along.
i32 update_Adaptation_Config(bool all = true);
void set_Right_YGs(); // Adapt.Right_YGs: those that stand aside on the right
void init_OldPanel(); // no panel was knitted last
u16 hmi_Adaptation(); // the settings page
