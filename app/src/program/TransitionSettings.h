#pragma once
// Settings of the transition from one panel of a batch to the next: Adapt.Param. They are read from "config.txt" at the
// start; a batch has settings of its own, which are stored with it and hold while it is loaded. Main thread.
#include "Types.h"

i32 init_Adapt_Config(); // at the start; always 0
// Sets the defaults, then reads "config.txt". 0, or 1 = the section is missing, or weaving guides allow only one mode.
i32 load_Adaptation_Config();
// Writes them to "config.txt"; all false = only those that a batch doesn't have.
i32 update_Adaptation_Config(bool all = true);
// Limits the speeds and stitches of generated programs to what the machine can do now.
void set_StdParam_Bounds();
// Called before a batch is opened, which may replace the machine's settings, and when it is closed.
void keep_Machine_Transition();
void restore_Machine_Transition();
void set_Right_YGs(); // sets Adapt.Right_YGs
u16 hmi_Adaptation(); // the settings page
