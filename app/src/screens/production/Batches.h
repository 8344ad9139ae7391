#pragma once
// The counter screen while a batch is loaded. Main thread; the key that ended it.
#include "Types.h"

u16 hmi_Batches_Gui();
