#pragma once
// How long the piece in hand, and the panel of a batch, has been knitted: since it was begun, but for the time that the
// carriage stood. It stands from any stop until it runs automatically again.
#include "Types.h"

struct T_PackagePanel;

void begin_PieceClock(); // of the piece
void begin_PanelClock(); // of the current panel of the batch
void stop_PieceClock();  // both; the carriage stands
void run_PieceClock();   // both; it runs automatically

// Seconds, 0 when it has not begun.
i32 knitting_Time();
i32 knitting_Time(const T_PackagePanel& panel);
