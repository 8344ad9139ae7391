#pragma once
// Message type 6: needle selection as one message. The function byte is the selector's code, so there is no
// answer. (The selections of a pass travel as raw frames: SelTransfer.h.) Calling rules: Messages.h.
#include "Messages.h"

// Selector_Nb: index of Selector[]. SelSet: index of a selection set of the current program.
T_CmdEntry* cmd_Selection(i32 StructIndex, u8 Function, i32 Selector_Nb, i32 SelSet);
