#pragma once
// Message type 4: the carriage direction and the two command stores of every board, one for each direction.
// A direction is given as the mask of its command buffer: 0 to the left, 0x80 to the right. Calling rules:
// Messages.h.
#include "Messages.h"

// Makes the store of this direction the active one. Positions given with POS_REVERSAL count from this moment.
T_CmdEntry* cmd_setDir(i32 buffer, u64 Slaves, u8 Function, u16 Pos, u8 DirIndexMask);
T_CmdEntry* cmd_getDir(i32 buffer, u64 Slaves);
// Drops the waiting commands of one direction.
T_CmdEntry* cmd_CancelCmdBuffer(i32 buffer, u64 Slaves, u8 Function, u8 DirIndexMask);
