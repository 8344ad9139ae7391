#pragma once
// The carriage near and at the end of a pass: slowing down, reversing, racking on the way, parking at the end
// of the work. The handlers hang on position events of the pass; the bus reader runs them.
//
//   mask 0x80: towards CAR_INIT, to the right, counts fall      mask 0: away from it, to the left, counts
//   rise
//
//   end event -> manage_CarDecel_*  -> stop -> HandOver.h: new direction, next pass
//
// Speeds are the carriage board's units, positions its counts (signed 16 bits).
#include "Types.h"
#include "comm/CmdBuffers.h"

u8 get_Ramp_Auto(); // the ramp of automatic running
u8 get_Ramp_Mode(); // the ramp of the present mode
u8 get_Ramp_Stop(); // the ramp for a stop that is no reversal

// Handlers of position events and answers. 0.
i32 manage_CarDecel_InitSide(T_CmdEntry*);  // end of a pass towards CAR_INIT
i32 manage_CarDecel_OtherSide(T_CmdEntry*); // end of a pass away from it
i32 manage_CarDecel_EndOfWork(T_CmdEntry*); // end of the last pass
i32 manage_CarDecel_Anticipate(T_CmdEntry*);
i32 manage_CarDecel_Anticipate_Extended(T_CmdEntry*);
i32 set_CarVel_Decel(T_CmdEntry*);
i32 set_CarVel_Decel_Battery(T_CmdEntry*);
i32 set_CarVel_Trap(T_CmdEntry*); // guides are about to leave or enter their traps
i32 set_CarInitialized(T_CmdEntry*);

// For the pass being calculated: its board stops the carriage by itself where it would leave its travel. The end of
// the pass may get lost on the bus, or the next one come too late.
void append_TravelStop(T_CmdEntry** tail);
T_CmdEntry* cmd_LastStop(i32 buffer, u8 DirIndexMask); // the same for a slow way
void note_Parked(); // outside runs: when it stands at CAR_INIT, it can come there again

i32 manage_CarMvt_Extended();                       // 1 = the running pass goes on to a new end
i32 extend_CarMvt_Offset(T_CmdEntry** pDecelEvent); // 1 = its end moved; may return an unsent event
i32 can_CarDecel_Anticipated(u8 Extended, i16 Speed, i16* Extended_Bound);
i32 can_CarDecel_Anticipated_Extended(i16 Speed);

i16 deceleration_length_carriage(i16 Speed); // counts to come down from a speed
i16 carriage_anticipation_length(i16 Speed); // counts before the end at which to begin, 0 = not at all

// The carriage motor at a speed, which is noted as the present one, in the direction of a pass. Who sets off with a
// piece wants an answer: a drive that refuses would leave the rollers pulling.
T_CmdEntry* cmd_Car_Speed(i32 StructIndex, u8 DirIndexMask, i16 Speed, u8 Ramp, u8 Function = 0);
T_CmdEntry* cmd_Car_Shock(i32 StructIndex, u8 On); // shock detection
