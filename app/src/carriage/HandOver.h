#pragma once
// The reversal, as far as the command buffers are concerned. Once the carriage stands and the finished pass
// has all its answers, the boards get the new direction; then the next buffer becomes the current one, what
// must happen before the carriage moves is sent, and the carriage starts. Bus reader only; it tries each step
// again until it succeeds, and stops the carriage when nothing goes on any more.
#include "Types.h"
#include "records/CmdStruct.h"

void manage_HandOver(); // one round: every step that is due

i32 send_Cmd_setDir(T_CmdEntry*);
void ctrl_CmdStruct_BeforeAccel();

// What the pass of a buffer has for before the carriage sets off.
void send_BeforeAccel(i32 buffer);

// Handler of a position event: the calculation may hand over its next buffer.
i32 send_NextCmdStruct(T_CmdEntry*);

bool is_Device_Moving(); // of the running pass, an answer is due now: guides may be on their way into traps
