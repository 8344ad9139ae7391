#pragma once
// What holds and draws the fabric: comb, upper and lower take-down, load-up. Letters name the threads that use a
// field: M main thread, C calculation thread, R bus reader. Without a letter M writes and every thread reads.
#include "Atomic.h"
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/Params.h"

constexpr i32 COMB_TORQUE_MAX = 4000; // of the analog output
struct T_Comb {
    u8 With = 0, Type = 1; // fitted, type 1..4
    // Places of its hooks. Types 2..4: a pattern of Sel_Length needles, repeated from needle Offset + 1 on. Type 1: one at
    // FirstNeedle, and at every Needle_Dist-th needle from there.
    i32 Offset = 3, Sel_Length = 6;
    i32 FirstNeedle = 2, Needle_Dist = 4;
    i32 PressOff_Nb = 10;
    Atomic<u8> Enable;
    u16 Tork_Balance = 0, Tork_Init = 50, Tork_Min = 50, Tork_Rise = 0; // 0..4000
    Atomic<u8> Wait, Sec;        // the start of the run waits for the comb; its safety input tripped (C, R)
    Atomic<i32> Mvt, State = -1; // phase of the run; place: -1, 0 home, 1..4, 5 over the bed (M, C, R)
    Atomic<i32> Pulse_Count, Pulse_Skip;                // type 3 (C, R)
    Atomic<u8> Move_OverNeedleBed, Move_UnderNeedleBed; // requests (C, R)
    Atomic<T_CmdEntry*> pCmd_UnderBed;                  // chain held back (C, R)
    Atomic<u8> Blow_On;                                 // M, C, R
    Atomic<i32> Loop_Nb;                                // loops left at place 3 (C, R)
    T_ModDefParam Torque_Dir, Torque;                   // of DIR_COMB_TORQUE; of the passes (M, C)
    Atomic<u8> Loop_Active;
    Atomic<i32> Loop_Left;          // C, R
    Atomic<u8> KeepOnNeedleBed = 1; // guides stay in their traps while the comb holds
};
inline T_Comb Comb;

struct T_Comb_Pos_2 {
    Atomic<u8> Active;
    i32 Nb_Wait = 16;
    Atomic<i32> Cnt_Wait;
    Atomic<u16> Row_Last; // C, R
    T_ModDefParam Torque;
};
inline T_Comb_Pos_2 Comb_Pos_2;

struct T_TkDw_Up {
    Atomic<i32> Freq = 125;            // speed factor
    i32 Fast_Time = 5, Slow_Time = 60; // seconds of a pull
    T_ModDefParam Fast, Speed;         // speeds of a pull, at AUTO and after a stop
    T_ModDefParam Standard; // of passes without a program's own: Speed, or from the run page (M, C)
    Atomic<i16> Open_Pos = 25, Open_Pos_Eff = 25; // opening: configured, wanted in use (get_TkDw_Up_Opening)
    u8 Button_With = 0;
    i16 Manual_Speed = 20;
    T_ModDefParam PressOff;            // speed (M, C)
    Atomic<i32> idxDelayedAction = -1; // slot of a pull
    Atomic<u8> Closed = 1;             // rollers closed on the fabric
    Atomic<i32> Speed_State;           // 0 stopped, 1 slow, 2 medium, 3 fast, -1 open
    Atomic<u8> Tir_On;                 // the fast pull runs (all M, C, R)
    i16 Sec_Threshold = 1;             // tripped passes that stop
    Atomic<i32> Sec_F_Count;           // tripped passes in a row, the last one; front, back (R; C clears)
    Atomic<u32> Sec_F_LastPass;
    Atomic<i32> Sec_B_Count;
    Atomic<u32> Sec_B_LastPass;
};
inline T_TkDw_Up TkDw_Up;

constexpr i32 TKDW_LOW_MAX = 3100; // of the analog output
struct T_TkDw_Low {
    u8 With = 0, Enable = 0; // Enable: the operator wants to use it; counts only while it is fitted (With)
    i16 Torque_Max = 3100, Tork_Balance = 2;
    T_ModDefParam Torque;
};
inline T_TkDw_Low TkDw_Low;

struct T_LoadUpMot {
    u8 With = 0;
    char Name[7] = "";
    i16 Pos = 0;                     // mm
    Atomic<i16> Pos_Needle, Pos_Cnt; // the same in needles, in counts
    u8 Enable = 0;
    i16 Offset = 0;
    u16 ID_Cmd = 0, ID_Sec = 0, ID_Init = 0; // LOAD_UP_MOT_..._0 or _1: motor, safety and home input
    Atomic<i16> Type;
    u8 Front = 0;
};
struct T_LoadUp {
    i32 Pos_R = 0, Pos_L = 0; // travel extension: mm, counts
    Atomic<i16> Pos_R_Cnt, Pos_L_Cnt;
    u8 With_Motor = 0; // motors, not outputs
    Atomic<u16> Vel_StartStop = 1000, Vel_Init = 1000, Vel = 2000;
    Atomic<i16> Bound_Min = -2000, Bound_Max = 2000;
    i16 Down_NbSteps = 20, Up_NbSteps = 0;
    i16 Length_Min = 5, Disable_Length = 20; // mm; the second in needles without motors
    T_LoadUpMot Mot[2] = {{0, "1", 0, 0, 0, 0, 0, 87, 86, 88, 0, 1},
                          {0, "2", 0, 0, 0, 0, 0, 90, 89, 91, 0, 0}};
    u8 Enable = 1, Move = 0;          // in use; output option
    Atomic<u16> Disable_Cnt, Min_Cnt; // kept free at the edges and beside guides; the shortest use
    u8 Recalc = 0;                    // reposition in the next pass (C)
    T_LoadUpRange Range;              // of DIR_LOADUP_RANGE (C)
};
inline T_LoadUp LoadUp;
// The place in LoadUp.Mot of this motor, or of that with this home input.
inline i32 LoadUp_Motor(u16 component) {
    return component == LoadUp.Mot[1].ID_Cmd || component == LoadUp.Mot[1].ID_Init;
}
