#pragma once
// Knitting time of the current piece, and of each panel of a batch: the time since its start without the stops. A stop
// lasts until the carriage runs automatically again.
#include "Types.h"

struct T_PackagePanel;

void begin_PieceClock(); // a piece begins
void begin_PanelClock(); // a panel of the batch begins
void stop_PieceClock();  // the carriage was stopped: stops both clocks
void run_PieceClock();   // it runs automatically: both go on

// Seconds; 0 before the start.
i32 knitting_Time();
i32 knitting_Time(const T_PackagePanel& panel);
