#pragma once
// The commands of a pass: three rows, and what the carriage waits for before it sets off.
//
//   carriage   stands ------------------> runs -------------------> stands
//   row        accel()                    append_...(tail, ...)     decel()
//              at once, one after the     each at its place of      at once
//              other as they are chained  the carriage
//
// Calculation thread, for the pass being calculated, unless a line says otherwise. The bus reader sends the
// first row when the pass begins and the last one at its end.
//
//     T_CmdEntry* fetch = accel(cmd_Move(buffer, YG5_MOT, 1200, 75, YG_MOT_RAMP));
//     wait_For(after(fetch, cmd_Move(buffer, YG6_MOT, 2000, 75, YG_MOT_RAMP)));
//
// The carriage waits for the second move; when the first one fails, it waits no more, and the failure stops
// it like any other. Trees of commands: together() and after() in CmdBuffers.h.
#include "Types.h"
#include "comm/CmdBuffers.h"

// `passed` runs when the carriage gets to that place. Any buffer, unsent.
T_CmdEntry* cmd_Position(i32 buffer, i32 position, T_CmdHandler passed);

// ---- While the carriage runs: behind the tail, and the tail moves on. A null tail begins the row.
T_CmdEntry* append_Cmd(T_CmdEntry** tail, T_CmdEntry* command);
T_CmdEntry* append_Event(T_CmdEntry** tail, i32 position, T_CmdHandler passed);
// An output; nothing without the component. `done`: handler of the answer.
T_CmdEntry* append_Out(T_CmdEntry** tail, u16 component, u16 position, u8 state, T_CmdHandler done = nullptr);
// A motor. `failed`: handler of the error answer. Ramp and mode as in MT_Generic_Out.h.
T_CmdEntry* append_Move(T_CmdEntry** tail, u16 motor, i32 position, i16 target, u16 velocity, u8 ramp,
                        u8 mode = 0, T_CmdHandler failed = nullptr);

// ---- While it stands: to the end of the row; the command is returned
T_CmdEntry* accel(T_CmdEntry* command);
T_CmdEntry* decel(T_CmdEntry* command);

// The carriage does not accelerate before this command is answered. The command is returned.
T_CmdEntry* wait_For(T_CmdEntry* command);

// The same for a command that is sent while the pass has begun; bus reader.
T_CmdEntry* wait_For_Now(T_CmdEntry* command);

// Whatever else holds the carriage, on the bus reader: the pass under way waits for one more thing, or one
// less. In the handler of a command that is waited for, hold_Carriage() comes before the release.
void hold_Carriage();
void release_Carriage();

// For the matching: the command is answered, and those behind the other outcome will never be sent.
void answered_BeforeAccel(T_CmdEntry& command, bool failed);
