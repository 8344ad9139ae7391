#pragma once
// Racking of the needle bed and the needle selectors.
#include "Atomic.h"
#include "Types.h"

struct T_Racking {
    u8 Front = 0;                             // the front bed racks
    i32 Mot_Mm = 5, Mot_Steps = 400;          // so many mm are so many motor steps
    u16 Pos_Max = 30, Pos_Max_HalfNeedle = 0; // largest racking; mm, half needles
    u16 Vel_StartStop = 1000, Vel_Init = 1000;
    i16 Vel = 5000;
    i16 Offset = 0;                    // motor position of racking 100
    u16 StopOn_NbHalfNeedle = 0;       // change from which the carriage waits
    u8 Racking_Machine_Correction = 0; // "racking.mdp" is used
    u8 Check_Enable = 0, Mot_Fitted = 0;
    i32 Checking_Offset = -32768, Checking_Den = 1, Checking_Num = 1; // calibration, -32768 none
    i32 Rack_Div = 1, Rack_Mul = 1;                                   // reading to motor steps
    i32 Checking_Hysteresis_RL = 0, Checking_Hysteresis_LR = 0;
    i32 Delta_Pos_Max = 1, Delta_Rack_Max_max = 1; // tolerances
    i16 Offset_Init = -32768;                      // Offset at the calibration
    Atomic<i32> Num_Tot_Pass;                      // check counters: the calculation thread clears, R counts
    Atomic<i32> Front_1_LR_Rx, Front_1_LR_NotOK, Front_1_RL_Rx, Front_1_RL_NotOK;
    Atomic<i32> Front_2_LR_Rx, Front_2_LR_NotOK, Front_2_RL_Rx, Front_2_RL_NotOK;
    Atomic<i32> Back_1_LR_Rx, Back_1_LR_NotOK, Back_1_RL_Rx, Back_1_RL_NotOK;
    Atomic<i32> Back_2_LR_Rx, Back_2_LR_NotOK, Back_2_RL_Rx, Back_2_RL_NotOK;
    Atomic<i32> Pos = INT32_MIN; // racking last commanded, 100 = none
    Atomic<i16> MotPos = -32768; // its motor position, -32768 = not known
    i32 Steps_HalfNeedle = 0;    // sixteenths of a step per half needle
    Atomic<u8> Init_Needed = 1;
};
inline T_Racking Racking;

struct T_Sel_All {                          // settings of all needle selectors
    i32 NbSelectors = 0, NbSelectors_p = 0; // 8 * System.Nb; 8 with has_Ten_Cams()
    i32 SelCnt_Dist = 316;                  // needles
    u16 Sel_Time_Off = 30, Sel_Time_SpUp = 200;
    i32 Offset_F = 0, Offset_B = 0;
    Atomic<u8> Enable = 1;
};
inline T_Sel_All Sel_All;

struct T_Selector { // one selector: its board, and how its selections are sent
    u64 Mask = 0;
    u32 CanId = 0;
    i32 SelCnt_Shift = 0; // needles
    u8 Code = 0;
};
inline T_Selector* Selector = nullptr; // NbSelectors + NbSelectors_p entries
