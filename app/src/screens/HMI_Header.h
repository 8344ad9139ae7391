#pragma once
// Draws what other threads only store: alarm, comment and menu message, or else the header with program
// title, host and user name. Main thread; called by the key poll.
#include "Types.h"

void Check_Header_Msg(i32 notice = 0); // notice: a comment text in the place of the comment line, 0 none
void get_Header_Filename(char* title, size_t size);
