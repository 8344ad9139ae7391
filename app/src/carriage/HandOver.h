#pragma once
// From one pass to the next. When the carriage stands at the end of a pass and all its commands are answered:
//
//   1. The boards get the new direction, and begin with the commands that they have stored for the next pass.
//   2. The buffer of the next pass becomes the current one.
//   3. The commands that must be done before the carriage moves are sent and answered.
//   4. The carriage starts.
//
// McState.Reversal is the step that is waited for. The bus reader calls manage_HandOver again and again; each call does
// every step that is possible. When nothing goes on for too long, it stops the carriage and names the silent boards.
#include "Types.h"
#include "records/CmdStruct.h"

void manage_HandOver();

void send_BeforeAccel(i32 buffer); // step 3; also for the first pass of a run

// Handler of a position event in the running pass: from now on the calculation thread may hand over the next buffer.
i32 send_NextCmdStruct(T_CmdEntry*);

// A board still owes the answer to a command that was due at once: a device may be moving, for instance a yarn guide on
// its way into a trap. Any thread.
bool is_Device_Moving();
