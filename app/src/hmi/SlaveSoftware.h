#pragma once
// Whether the boards of a type run software recent enough for a feature, as the loader recorded it.
#include "Types.h"

// type: of the boards; reference: "QDRT_03.1.9.3"; mode: 1 at least, 0 exactly, -1 at most; show: tells the
// operator which board fails. 0 = every board passes.
i32 check_Slave_Software(u8 type, const char* reference, i32 mode, u8 show);
