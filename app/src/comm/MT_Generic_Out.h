#pragma once
// Message type 3: outputs and motors. Ramps are logical ones (0 to 13), sent as the board's own number that
// the configuration download gave them (MotRamps). Homing direction: the one in which the init sensor lies, 0 for the
// racking motor, 1 for all others; trap units also try the other one. Move mode: 0 absolute, else relative. Sync:
// component of the second motor that moves along. Calling rules: Messages.h.
#include "Messages.h"

// Function numbers, for code that looks through the commands that were sent.
constexpr u8 SET_OUT = 0, SET_ANALOG = 2, GET_POSITION = 10, MOVE_MOTOR = 12, STOP_MOTOR = 14, SET_SPEED = 15,
             PHASE_MOTOR = 18;

// What a motor's board gives as the reason of a failure, in the third data byte of its answer.
enum T_MotorFault : u8 {
    MOTOR_NOT_IN_PHASE = 18,
    MOTOR_FAILS = 128, // it doesn't arrive in time. Lower numbers: the board refuses the command
    MOTOR_BUSY = 129,
    MOTOR_NOT_PHASED = 146
};

// State: 0 off, 1 on, 2 inverted, 3 blinking. Advance: how much earlier the output switches at higher speed, 0 = not.
T_CmdEntry* cmd_setOut(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 State, u8 Advance);
T_CmdEntry* cmd_getOut(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_setOut_Analog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Value);
T_CmdEntry* cmd_getOut_Analog(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos);

T_CmdEntry* cmd_setConf_MotNbRamps(i32 buffer, u64 Slaves, u8 Function, u8 Nb);
// BoardRamp: the board's own number, sent as it is.
T_CmdEntry* cmd_setConf_MotRamp(i32 buffer, u64 Slaves, u8 Function, u8 BoardRamp, const u8* pBytes, i32 Nb);
T_CmdEntry* cmd_getConf_MotRamp(i32 buffer, u64 Slaves, u8 Ramp);

T_CmdEntry* cmd_EnableMot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Value);
T_CmdEntry* cmd_setMot_EnableTorque(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 On);

// Homing. For the carriage motor the OK answer sets Car_Speed.Current to the speed after a deceleration.
T_CmdEntry* cmd_Init_Mot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Dir);
T_CmdEntry* cmd_Init_Mot_Sync(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Sync, u16 Pos, u8 Dir);
T_CmdEntry* cmd_Init_Mot_Shifted(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Dir, i16 Target);
T_CmdEntry* cmd_Init_Mot_Shifted_Sync(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Sync, u16 Pos,
                                      u8 Dir, i16 Target);

T_CmdEntry* cmd_getMot_Position(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos);
T_CmdEntry* cmd_setMot_Position(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, i16 Position);

// Calls cmd_MoveMot_2 for the motor of a yarn guide.
T_CmdEntry* cmd_MoveMot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Target, u16 Vel, u8 Ramp,
                        u8 Mode);
// With the guide's number gf (1 to 64): counts become motor steps where the boards want steps.
T_CmdEntry* cmd_MoveMot_2(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Target, u16 Vel,
                          u8 Ramp, u8 Mode, i32 gf);
T_CmdEntry* cmd_MoveMot_Sync(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Sync, u16 Pos, i16 Target,
                             u16 Vel, u8 Ramp, u8 Mode);
T_CmdEntry* cmd_StopMot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Ramp);
// Dir 0 or 1. For the carriage 1 is to the right, towards the init sensor.
T_CmdEntry* cmd_setMot_Vel(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Dir, u16 Vel, u8 Ramp);
T_CmdEntry* cmd_MoveMot_ToIn(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Input, u8 Byte_1,
                             u8 Byte_2, u16 Value, u8 Ramp);
T_CmdEntry* cmd_MoveMot_ToAnalog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Input,
                                 u16 Value_1, u16 Value_2, u8 Byte, u16 Value_3, u8 Ramp);
T_CmdEntry* cmd_Mot_Autophasing(i32 buffer, u16 ID_St);

// A guide move that follows the carriage from Pos_Sync to Pos_End and ends at Pos_Store. The ramp is sent as
// it is.
T_CmdEntry* cmd_Move_Mot_Sync_2(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Pos_Sync,
                                i16 Pos_End, i16 Pos_Store, i16 Offset, u8 Ramp, i32 gf);
T_CmdEntry* cmd_Move_Mot_Sync(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Pos_Sync,
                              i16 Pos_End, i16 Pos_Store, i16 Offset, u8 Ramp);
// Save 1: the board keeps the motor's position; 0: it takes the kept one back.
T_CmdEntry* cmd_saveMot_State(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Save);
T_CmdEntry* cmd_Change_OffsetMot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, i16 Pos_1, i16 Pos_2,
                                 i16 Offset);
