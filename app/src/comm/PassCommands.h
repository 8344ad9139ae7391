#pragma once
// The commands of a pass. They are in three rows; the carriage can wait for some of them before it sets off.
//
//   carriage   stands ------------------> runs -------------------> stands
//   row        accel()                    append_...(tail, ...)     decel()
//              at once, one after the     each at its place of      at once
//              other as they are chained  the carriage
//
// Calculation thread, for the pass being calculated, unless a comment says otherwise. The bus reader sends the row
// accel() when the pass begins and the row decel() at its end.
//
//     T_CmdEntry* fetch = accel(cmd_Move(buffer, YG5_MOT, 1200, 75, YG_MOT_RAMP));
//     wait_For(after(fetch, cmd_Move(buffer, YG6_MOT, 2000, 75, YG_MOT_RAMP)));
//
// Here the carriage waits for the second move. When the first one fails, the second is never sent: the carriage no
// longer waits for it, and the failure stops the machine like any other. together() and after(): CmdBuffers.h.
#include "Types.h"
#include "comm/CmdBuffers.h"

// Builds a command that calls `passed` when the carriage reaches a position. For any buffer; not linked yet.
T_CmdEntry* cmd_Position(i32 buffer, i32 position, T_CmdHandler passed);

// ---- While the carriage runs. These append a command behind *tail, which becomes that command; null begins the row.
T_CmdEntry* append_Cmd(T_CmdEntry** tail, T_CmdEntry* command);
T_CmdEntry* append_Event(T_CmdEntry** tail, i32 position, T_CmdHandler passed);
// An output; nothing without the component. `done`: handler of the answer.
T_CmdEntry* append_Out(T_CmdEntry** tail, u16 component, u16 position, u8 state, T_CmdHandler done = nullptr);
// A motor. `failed`: handler of the error answer. Ramp and mode as in MT_Generic_Out.h.
T_CmdEntry* append_Move(T_CmdEntry** tail, u16 motor, i32 position, i16 target, u16 velocity, u8 ramp,
                        u8 mode = 0, T_CmdHandler failed = nullptr);

// ---- While the carriage stands. These append a command to the row and return it
T_CmdEntry* accel(T_CmdEntry* command);
T_CmdEntry* decel(T_CmdEntry* command);

// The carriage accelerates only after the answer to this command. Returns the command.
T_CmdEntry* wait_For(T_CmdEntry* command);

// The same for a command that is sent when the pass has already begun. Bus reader.
T_CmdEntry* wait_For_Now(T_CmdEntry* command);

// Add a reason why the carriage of the present pass must not accelerate yet, and remove it. Bus reader. A handler may
// call hold_Carriage() for another step: the reason of its own command is removed only after it. To let the carriage
// wait for some seconds: devices/Greasing.cpp.
void hold_Carriage();
void release_Carriage();

// For comm/Delivery.cpp: the command has been answered. Also removes the reasons of the commands that would have
// followed the other answer and are never sent.
void answered_BeforeAccel(T_CmdEntry& command, bool failed);
