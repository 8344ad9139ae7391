#pragma once
// How long the piece in hand, and the panel of a batch, has been knitted: since it was begun, but for the time that the
// carriage stood. It stands from any stop until it runs automatically again.
#include "Types.h"

struct T_PackagePanel;

void Time_Stop_Panel_Init(u8 Batch);   // 0 the piece, else the current panel of the batch
void Time_Stop_Panel_Manage(u8 Event); // 0 a stop begins, 2 automatic running begins

// Seconds, 0 when it has not begun.
i32 knitting_Time();
i32 knitting_Time(const T_PackagePanel& panel);
