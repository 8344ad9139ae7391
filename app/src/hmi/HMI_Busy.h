#pragma once
// What runs beside the screens: the spinner that shows that a long job is at work (a thread of its own), the
// date in the header, and the time that the carriage has moved.
//
// `DispProcess.Active` 1 starts the spinner at X, Y; `end_init` stops it and waits until it has been erased.
#include "Types.h"

void disp_SignalProcessing(); // body of the spinner's thread; ends with `McState.Run`
void disp_ProcessRunning();   // "Please wait" in the middle of the menu zone, with the spinner
// One line of a list of steps, with the spinner beside it: menu line *line (from 0), which then goes on by 1.
void show_init(i32* line, i32 comment);
void end_init();

void DisplayCurrentDate(u8 on);
// time: counts the carriage's time, now and then redraws the date, gives 0. 0: until when the current
// movement is counted, 0 when the carriage stands.
i64 manage_CurrentDate(i64 time);
i32 CarMov_Minutes(); // carriage time, the current movement included
