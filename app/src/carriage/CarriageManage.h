#pragma once
// The end of a pass: the carriage slows down, stops for the reversal or runs on to a new end, and parks after the last
// pass. The bed is racked here, too. The functions with a T_CmdEntry are handlers of position events and answers: the
// bus reader runs them.
//
//   position event at the end of the pass -> manage_CarDecel_InitSide or _OtherSide -> stop -> HandOver.h
//
// DirIndexMask 0x80: to the right, towards the sensor CAR_INIT, counts fall. 0: to the left, counts rise.
// Speeds are in cm/s, positions in counts of the carriage's encoder (signed 16 bits).
#include "Types.h"
#include "comm/CmdBuffers.h"

u8 get_Ramp_Mode(); // the ramp of the present mode
u8 get_Ramp_Stop(); // the ramp for a stop that is no reversal

i32 manage_CarDecel_InitSide(T_CmdEntry*);   // end of a pass to the right
i32 manage_CarDecel_OtherSide(T_CmdEntry*);  // end of a pass to the left
i32 manage_CarDecel_EndOfWork(T_CmdEntry*);  // end of the last pass: parks
i32 manage_CarDecel_Anticipate(T_CmdEntry*); // slows down before the end, or the new end of an extended pass
i32 set_CarVel_Decel(T_CmdEntry*);           // slows down for the reversal or for parking
i32 set_CarVel_Decel_Battery(T_CmdEntry*);   // slows down to the manual speed
i32 set_CarVel_Trap(T_CmdEntry*);            // slows down for guides that leave or enter their traps

// Racks the bed for the next pass, if that is due. When the motor fails, the reversal waits until the operator presses
// MAN, which tries again. Bus reader.
void rack_Next();

// The last safeguard: beyond the end of its travel the motor's board stops the carriage by itself, in case the event for
// the end of the pass gets lost on the bus or the next pass comes too late. Then the lost event is asked for again, and
// the pass ends there. Belongs to every command that drives the carriage through a pass.
void chain_LastStop(i32 buffer, T_Chain& chain);
// Appends to the pass being calculated where a fast carriage must slow down for that.
void append_TravelStop(T_CmdEntry** tail);
void note_Parked(); // outside runs: stores the count of a carriage at CAR_INIT; that stop must lie beyond it

i16 deceleration_length_carriage(i16 Speed); // counts that the carriage needs to stop
i16 carriage_anticipation_length(i16 Speed); // counts before the end at which it slows down, 0 = not at all

// Command: drives the carriage motor, and notes the speed in Car_Speed.Current. Ask for an answer (Function) when the
// carriage starts with a piece: if the drive refuses, the take-down must stop pulling.
T_CmdEntry* cmd_Car_Speed(i32 buffer, u8 DirIndexMask, i16 Speed, u8 Ramp, u8 Function = 0);
T_CmdEntry* cmd_Car_Shock(i32 buffer, u8 On); // shock detection
