#pragma once
// The counter screen while a batch is loaded. Main thread.
#include "Types.h"

u16 hmi_Batches_Gui(); // returns the key that ended it
