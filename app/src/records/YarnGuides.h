#pragma once
// Yarn guides: their settings and where each one is. Guide arrays have 65 entries, index = guide number,
// entry 0 unused. R = right = low needle, low count; L = left = high.
#include "Atomic.h"
#include "Types.h"

constexpr i32 YG_MAX = 65;

enum T_YGState : u8 { // YG.State: where a run has left the guide
    YG_UNKNOWN,
    YG_SIDE_R, // a run begins: beside the fabric, on its own side
    YG_SIDE_L,
    YG_STOP_R, // at its stop after a pass to the right (mask 0x80)
    YG_STOP_L, // ... to the left (0)
    YG_IN_TRAP,
    YG_TO_TRAP,   // the solenoid guide's next stop is its trap
    YG_BROKEN_OFF // the run was stopped in the middle of a pass
};
enum T_TrapMovement : u16 {
    TO_CUT = 1,
    TO_HOLD = 2
}; // what a trap does with the yarn of a guide that comes in
constexpr i32 YG_MOT_PHASED = 1, YG_MOT_INITIALISED = 2; // YG.Mot.State; 0 not phased
// YG_All.Mot.State.Process. While the machine stands, the boards save the states of the guide motors; before a manual
// move they must have restored them.
constexpr i32 YG_MOT_READY = 0, YG_MOT_SAVING = 1, YG_MOT_SAVED = 2, YG_MOT_RESTORING = 3;

// Main thread writes (start, settings pages), every thread reads, unless a line says otherwise.
struct T_YG_All {
    u8 With_Motor = 0; // motorised guides, else solenoids
    struct {
        Atomic<u16> Vel_Init = 40, Speed_1 = 30, Speed_2 = 75, Speed_3 = 120; // motor speeds
        u16 Den = 5;                                                          // count-to-step divisor
        Atomic<u16> MaxErrSync; // largest synchronisation error, counts; Per_Needle * Gauge / 2
        struct {                // saving of the motor states; main, calculation and reader thread
            Atomic<i32> NbWait = 0, idxDelayedAction = -1;
            Atomic<i32> Process = YG_MOT_READY;
        } State;
    } Mot;
    i32 Nb = 8, Nb_R = 6, Nb_L = 2;                               // guides, of these right and left ones
    i32 Nb_Motor = 0, Nb_Motor_R = 0, Nb_Motor_L = 0;             // those that are no cam guides
    i32 Offset_Std = 44, Offset_Plating = 38, Offset_OnTrap = 44; // half needles behind the system
    i16 Offset_Plating_RL = 0, Offset_Plating_LR = 0, Offset_Weawed_RL = 0,
        Offset_Weawed_LR = 0;               // half needles
    i16 Synch_Test_Disable = 0;             // needles
    u16 Synch_Test_Disable_Cnt = 0;         // counts
    i32 Extend_R = 210, Extend_L = 480;     // mm of travel beyond the bed
    i32 Dist_SameTrack = 100;               // mm, least distance of two guides on one track
    i32 Lengthening = 8;                    // mm, yarn lengthening
    Atomic<u16> Extend_R_Cnt, Extend_L_Cnt; // the same in counts
    Atomic<u16> Dist_SameTrack_Cnt, Lengthening_Cnt;
    Atomic<u8> Enable = 1;                              // guides are moved
    Atomic<i32> Selvedge_First = 10, Selvedge_Next = 6; // needles: fabric to parked guide, to the next
    Atomic<u8> ToTrap_End = 1;                          // guides go to the traps at the end of work
    Atomic<u8> Mot_Init_Flags[2];                       // phased, initialised
    u32 New_Board_Soft = 0;                             // the boards take motor steps
    u8 Auto_Adjust = 0, Popup = 1;
};
inline T_YG_All YG_All;

enum T_GuideType : i32 {
    GUIDE_PLAIN,
    GUIDE_PLATING,         // solenoid guides only
    GUIDE_WEAVING,         // moved by a cam guide
    GUIDE_POPUP_ALONE,     // without a cam guide
    GUIDE_WEAVING_CAM_OLD, // the cam guide of a weaving guide, on machines with the old bars
    GUIDE_WEAVE_KNIT,
    GUIDE_POPUP,      // moved by a cam guide
    GUIDE_POPUP_CAM,  // the cam guide of a popup guide
    GUIDE_WEAVING_CAM // the cam guide of a weaving guide
};

// One move of a guide that does not follow the carriage (calculation thread only).
struct T_Mvt_Async {
    // When it begins. 0 to 8: when this system passes the trigger needle; -9: before the pass; 9: at its end.
    // -12 to -10 and 10 to 12: the same for a guide and its cam guide, in steps: each waits until both have arrived.
    i32 Syst = 0;
    i16 Needle_Trig = 0, Pos_Trig = 0; // carriage position that starts it: needle, count
    i16 Pos_Needle = 0, Target = 0;    // where to: needle, count
    u8 Relative = 0;
    u16 Vel = 0;
};

struct T_HalfNeedles_Cnt {
    i16 Half_Needles = 0, Counts = 0;
};

struct T_YarnFeeding_Offsets {
    i16 Offset_YarnFeeding_RL = 0;
    u16 Offset_YarnFeeding_RL_Cnt = 0;
    i16 Offset_YarnFeeding_LR = 0;
    u16 Offset_YarnFeeding_LR_Cnt = 0;
};

// Distance of a cam guide from its weaving guide as {mm, needles, counts}, by what the weaving guide does. Only weaving
// guides and their cam guides have this table; weaving_Needles and weaving_Counts (program/Tracks.h) read it.
enum T_WeavingPlace {
    WEAVING_ALONG,
    WEAVING_IN_TRAP,
    WEAVING_REST,
    WEAVING_REST_R,
    WEAVING_REST_L,
    WEAVING_KNITS
};
using T_Weaving = i16[6][3];

// One yarn guide. Copied whole into each pass buffer and into the saved panel. The run-time fields belong
// to the calculation thread during a run, to the main thread outside; the bus reader writes the atomic
// ones at the reversal and on answers.
struct T_YG : T_YarnFeeding_Offsets {
    u16 Out_ID[2] = {}; // outputs for system 1 and 2 (solenoid guides)
    struct {
        u16 ID_St = 0;                               // motor component
        i16 Offset_R = 0, Offset_L = 0;              // motor steps at Cnt.Pos_First, Cnt.Pos_Last
        Atomic<i16> Pos_Needle, Pos;                 // park position at the trap: needle, count
        Atomic<u32> State = 0;                       // 0, YG_MOT_PHASED, YG_MOT_INITIALISED
        Atomic<u8> Not_Saved = 0;                    // the board refused to save the motor's state
        u32 Mvt_Async_Nb_Last = 0, Mvt_Async_Nb = 0; // moves of the last pass, of this one
        T_Mvt_Async* Mvt_Async = nullptr;            // own list of 2 * System.Nb + 11
        u8 Release = 0;                              // release swing: asked, every n rows, next row
        u16 Release_Rows = 0, Release_Row = 0;
        T_HalfNeedles_Cnt Plating_RL[3], Plating_LR[3]; // knit offset per system: mask 0, mask 0x80
        struct {
            T_HalfNeedles_Cnt Plating_RL[3], Plating_LR[3];
        } Plating_Saved; // kept during a to-trap pass
        T_Weaving* Weaving = nullptr;
    } Mot;
    T_YarnFeeding_Offsets Offset_YarnFeeding_Saved; // kept during a to-trap pass
    char Name[6] = "";                              // its number, "C..." = cam guide
    u8 Right = 0;
    i32 SameTrack = 0;                            // partner on the track, 0 none
    u8 Advance = 26;                              // anticipation of the outputs
    Atomic<i16> Pos_EndOfWork = 0, Pos_Saved = 0; // after the last executed pass; after the last static move
    Atomic<u8> State_Copy = 0;                    // copies of the reversal
    Atomic<i16> Pos_EndOfWork_Copy = 0, Pos_First_Copy = 0, Pos_Last_Copy = 0;
    i16 Pos_StartOfPass = 0, Pos_EndOfPass = 0, Pos_EndOfKnit = 0; // of the pass being calculated
    i16 Pos_First = 0, Pos_Last = 0; // stop positions: after mask 0x80, after mask 0
    i16 Needle_Sync_First = 0, Pos_Sync_First = 0, Needle_Sync_Last = 0, Pos_Sync_Last = 0; // low end first
    Atomic<u8> State = YG_UNKNOWN;                                                          // T_YGState
    struct {
        u8 Num = 0;  // trap 1.. right, 129.. left
        u16 Mvt = 0; // T_TrapMovement that is to come
    } Trap;
    i32 Mode = 1;             // a setting without effect
    u8 ToTrap = 0;            // back to the trap after the pass
    i32 FromTrap_Request = 0; // way out of the trap: 0 none, 1 now, 2 next pass
    i16 FromTrap_Needle = 0, FromTrap_Target = 0;
    u16 FromTrap_Vel = 30;
    u8 FromTrap_Mode = 0;                     // link flag
    u16 Knit_Offset = 0, Knit_Offset_Cnt = 0; // distance to the system: half needles, counts
    u16 Knit_Offset_Saved[2] = {};
    i32 Type = GUIDE_PLAIN; // T_GuideType
    i32 Linked = 0;         // cam guide or its guide, 0 none
    Atomic<i32> Offset_10th_mm = 0;
    Atomic<i16> Offset_10th_mm_Cnt = 0;
    u8 Enabled = 1;           // in service
    char YarnFeeder[36] = ""; // its feeders, "3 4"
};
inline T_YG* YG = nullptr; // YG_All.Nb + 1 entries
inline bool is_At_Stop(const T_YG& guide) { return guide.State == YG_STOP_R || guide.State == YG_STOP_L; }
inline bool is_Guide(i32 guide) { return guide >= 1 && guide <= YG_All.Nb; }
