#pragma once
// Draws what other threads only store: alarm, comment and menu message, or else the header with program
// title, host and user name. Main thread; called by the key poll.
#include "Types.h"

void Check_Header_Msg(i32 notice = 0); // notice: a comment text in the place of the comment line, 0 none
void disp_Header_Panel();              // any thread
void get_Header_Filename(char* title, size_t size);
void disp_Header_Hostname(u8 force); // 1: read the name and measure it again
i32 Display_Alarm_Icon(u32 alarm);   // under mutex_Display; returns the width
void string_Trunc_pixel(char* text, i32 width);
