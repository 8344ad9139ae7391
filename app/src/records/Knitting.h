#pragma once
// The knitting systems' actuators and the small devices around them. Letters name the threads that use a field:
// M main thread, C calculation thread, R bus reader. Without a letter M writes and every thread reads.
#include "Atomic.h"
#include "Types.h"

constexpr u8 NOT_KNOWN = 255; // state of a device; else 0 off, 1 on

struct T_StitchMot { // RL front, LR front, RL back, LR back of each system
    u16 ID_St = 0;
    i16 Offset = 0;
    Atomic<i32> Init_Status, Lost_Steps;
};
struct T_Stitch {
    u32 Nb_Mot = 1;           // motors per bed
    Atomic<u8> EndOfCourse_0; // 1 = the motors go back to Offset behind the last needle
    Atomic<i16> Offset;
    Atomic<u16> Vel_StartStop = 1000, Vel_Init = 1000, Vel = 2000, IDP_CurrMax = 1000;
    T_StitchMot Mot[12];                                  // 4 * System.Nb in use
    Atomic<i16> PosMvtTo_0[6];                            // distance from the last needle to that move
    Atomic<i16> Bound_Min, Bound_Max;                     // values ever sent
    Atomic<i16> Offset_R, Offset_L, Offset_Stitch_Global; // added to the stitches
};
inline T_Stitch Stitch;

constexpr i32 NB_CAMS_MAX = 40; // two systems with ten cams a bed
struct T_SystCams {
    u32 Kind = 0; // by model
    i32 Nb = 0;   // cams of all systems
    u16 ID_St_Cmd[NB_CAMS_MAX] = {}, ID_St_Ctrl[NB_CAMS_MAX] = {},
        ID_St_Ctrl_2[NB_CAMS_MAX] = {}; // 0xFFFF none
    Atomic<u8> State[NB_CAMS_MAX];      // 0 in, 1 out, NOT_KNOWN (M, C, R)
};
inline T_SystCams SystCams;

constexpr u32 SINKER_OFF = 0, SINKER_RL = 1, SINKER_LR = 2, SINKER_UNKNOWN = 4;
struct T_Sinker {
    u8 With = 0, Enable = 0, Control = 0;
    u32 Nb = 0; // 2 * System.Nb, 0 when there were none at the start
    u16 ID_St_Cmd[12] = {}, ID_St_Ctrl[6] = {};
    Atomic<u32> State[6];              // SINKER_... (M, C, R)
    Atomic<u32> OptimizationPoint = 2; // weaving machines 0 or 1 (M, C)
};
inline T_Sinker Sinker;
inline u8 is_Sinker_active() { return Sinker.With && Sinker.Enable && Sinker.Nb > 0; }

struct T_Clean {
    Atomic<i32> idxDelayedAction = -1;
    Atomic<u8> Enable = 1;
    Atomic<i32> Nb = 40; // passes
    Atomic<u8> State;    // M, C, R
    i32 NbPassTodo = 0;  // C
};
inline T_Clean Clean;

struct T_Buzzer {                // run-time fields: M, C, R
    u8 Enable = 0, Enable_1 = 0; // in use; sounds at the end of the work, too
    struct {                     // it stops after a time, seconds
        u8 Enable = 1;
        i32 Time = 30;
        Atomic<i32> idxDelayedAction = -1;
    } Timeout;
    struct { // ... and begins again after a pause
        u8 Enable = 0;
        i32 Time = 30;
        Atomic<i32> idxDelayedAction = -1;
    } Repeat;
    i32 Max_Duration = -1; // of all repetitions, minutes; -1 = no limit
    Atomic<i32> Nb_Cycle;  // repetitions left
    Atomic<u8> Armed, EndOfWork, State;
};
inline T_Buzzer Buzzer;

struct T_Greasing {
    u8 With = 0;
    Atomic<u16> Delay = 24; // hours
    Atomic<i32> Next;       // M, R
};
inline T_Greasing Greasing;

struct T_Relay_Z {
    u8 Enable = 0;
    u16 ID[4] = {};      // components of relays 1 to 3
    Atomic<u8> State[4]; // M, C
};
inline T_Relay_Z Relay_Z;
