#pragma once
// The last command for now that each component got, wherever it stands in its buffer: who tells one once more must not
// undo what came after it. Under the command lock.
#include "records/Bus.h"
#include "records/CmdStruct.h"

inline const T_CmdEntry* Last_Told[NB_COMPONENT_NAMES];
