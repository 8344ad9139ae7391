#pragma once
// The busy indicator of long jobs, a spinner with a thread of its own; the date in the header; the time that the
// carriage has moved.
//
// `DispProcess.Active` 1 starts the spinner at X, Y; `end_init` stops it and waits until it has been erased.
#include "Types.h"
#include "hmi/TextNames.h"

void disp_SignalProcessing(); // body of the spinner's thread; ends with `McState.Run`
void disp_ProcessRunning();   // "Please wait" in the middle of the menu zone, with the spinner
// One line of a list of steps, with the spinner beside it: menu line *line (from 0), which then goes on by 1.
void show_init(i32* line, i32 comment);
void end_init();

void DisplayCurrentDate(u8 on);
// Called by the key poll with the time: adds to the carriage's moving time, redraws the date now and then, returns 0.
// Called with 0: the time up to which the present movement has been added, 0 when the carriage stands.
i64 manage_CurrentDate(i64 time);
i32 CarMov_Minutes(); // moving time of the carriage, with the present movement
