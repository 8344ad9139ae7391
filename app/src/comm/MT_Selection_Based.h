#pragma once
// Message type 6: needle selection as one message. The function byte holds the selector's code, so no answer can be
// asked for. The selections of a pass are sent by exec/SelTransfer.h instead. Calling rules: Messages.h.
#include "Messages.h"

// Selector_Nb: index of Selector[]. SelSet: index of a selection set of the current program.
T_CmdEntry* cmd_Selection(i32 buffer, u8 Function, i32 Selector_Nb, i32 SelSet);
