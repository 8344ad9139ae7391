#pragma once
// Yarn traps, pickers, feeders, brushes and the intarsia air blow. The main thread writes the settings, every thread
// reads them. Fields that change in a run name their threads: M main thread, C calculation thread, R bus reader.
#include "Atomic.h"
#include "Types.h"
#include "records/CmdStruct.h"

struct T_YarnTrapUnit { // a motor unit that works several traps; one thread at a time
    u32 ID_Mvt = 0, ID_Sel = 0, ID_In = 0;
    i32 Pos_Mvt = 0, Pos_Sel = 0;
    T_CmdEntry **pLink = nullptr,
               **pLink_Next = nullptr;  // where the next move of a pass is linked, null = moves at once
    T_CmdEntry** pChain_Tail = nullptr; // tail of that row of commands
    u8 Initialised = 0, Is_Right = 0, ToTrap_Pending = 0, Sel_Pending = 0;
};

enum T_TrapRequest : u16 { REQUEST_NONE = 0, REQUEST_CUT = 1, REQUEST_OPENING = 4, REQUEST_OPEN = 5 };

enum T_TrapState : i32 {
    TRAP_IDLE,
    TRAP_CUT = 1,   // also set as TO_CUT (T_TrapMovement)
    TRAP_HOLDS = 2, // set as TO_HOLD
    TRAP_NOT_READY, // the second guide of a pair is leaving it
    TRAP_TO_OPEN,
    TRAP_OPENED
};

struct T_TrapMot {
    i32 Num = 0;       // trap number: right 1.., left 129..
    Atomic<i32> State; // T_TrapState (C)
    i32 Mot_Pos = 0;   // 0 hold, 1 open, 2 cut (M, C)
    i32 Pos_Hold = 6929, Pos_Open = 1929, Pos_Cut = 7849;
    T_YarnTrapUnit* Unit = nullptr;
    u16 Request = 0;                        // T_TrapRequest of the program (C)
    i32 Sel_Choice = 1;                     // selector 0 or 1 (C)
    Atomic<u16> Sel_Start_Cnt, Sel_End_Cnt; // selection zone from the bed end
};

struct T_YarnTrap {
    u8 With_OnBed = 0, With_UnderBed = 0;
    i32 Nb_R = 0, Nb_L = 0;
    Atomic<i32> Offset_First_R = 91, Offset_First_L = 50, Offset_Next = 16, Sel_Length = 3; // mm
    Atomic<u16> Offset_First_R_Cnt, Offset_First_L_Cnt, Offset_Next_Cnt; // counts, signed in sums
    Atomic<i32> Stitch_Hold, Stitch_Cut;
    Atomic<u8> OpenWithAir = 1;
    T_YarnTrapUnit Mot_R, Mot_L;
    T_TrapMot* TrapMot = nullptr; // Nb_R + Nb_L + 1 entries: i = trap i; Nb_R + j = trap 128 + j
};
inline T_YarnTrap YarnTrap;
inline T_TrapMot* find_TrapMot(i32 trap) { // null = there is no such trap
    const bool left = trap > 128;
    const i32 place = left ? trap - 128 : trap, nb = left ? YarnTrap.Nb_L : YarnTrap.Nb_R;
    if (!YarnTrap.TrapMot || place < 1 || place > nb) return nullptr;
    return &YarnTrap.TrapMot[left ? YarnTrap.Nb_R + place : place];
}

struct T_YarnPick {
    i32 Offset_R = 0, Offset_L = 0; // mm from the bed end
    Atomic<i16> Offset_R_Cnt, Offset_L_Cnt;
    i16 Pos_Max = 2000;
    Atomic<i16> Vel = 1000;
    Atomic<u8> Enable;
    u8 Homed = 0; // their motors know where they are (M)
    Atomic<i16> Pos_1, Pos_2, Pos_3 = 240;
    Atomic<u8> Vac_R, Vac_L; // suction is on (C, R)
    u8 CarPos_FromTrap_R = 0, CarPos_ToTrap_R = 0, CarPos_FromTrap_L = 0, CarPos_ToTrap_L = 0; // C
};
inline T_YarnPick YarnPick;

struct T_YF_All {
    u8 With = 0, Coupled = 0;
    i32 Nb = 0; // up to 12
    Atomic<i32> WorkTension = 60, StByTension = 20, BackTension = 60, OffsetTension = 0;
    i32 Type = 0; // 0..2
};
inline T_YF_All YF_All;

struct T_YF : T_YF_Run {
    u8 Exists = 0, Coupled = 0;
    i32 YG = 0, YarnNum = 1;                                         // its guide, which yarn
    Atomic<i32> OffsetTension = 0, BackTension = 0, WorkTension = 0; // own values, 0 = the general one
    Atomic<i32> LFA;                                                 // yarn-length reference (R, M)
};
inline T_YF YF[13];

struct T_Brushes {
    u8 With = 0, Enable = 0;
};
inline T_Brushes Brushes;

struct T_IntarsiaBlow {
    Atomic<i32> idxDelayedAction = -1;
    Atomic<u8> State[3]; // only the first is used
};
inline T_IntarsiaBlow IntarsiaBlow;
