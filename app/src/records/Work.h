#pragma once
// The running work, and the saved panel: what a run needs to go on where a power failure has ended it.
// C = calculation thread, R = bus reader, M = main thread.
#include "Atomic.h"
#include "Types.h"
#include "records/CmdStruct.h"
#include "records/McState.h"
#include "records/Package.h"

// Kind of run that the operator starts.
enum RunMode : u32 {
    RUN_KNIT = 0,              // the loaded program or batch, counting pieces
    RUN_PRESSON = 1,           // cast-on
    RUN_PRESSON_COMB = 2,      // cast-on with the comb
    RUN_PRESSOFF = 3,          // press-off, calculated pass by pass
    RUN_STANDARD = 4,          // carriage without a program
    RUN_AUTOSTART_5 = 5,       // generated start sequence
    RUN_GENERATED = 6,         // generated program without counting
    RUN_AUTOSTART_7 = 7,       // generated start sequence
    RUN_ARTICLES = 8,          // two articles after two articles, between panels only
    RUN_YARNING = 9,           // generated yarning sequence
    RUN_NONE = 10,             // no knitting context
    RUN_PRESSOFF_PROGRAM = 11, // press-off as a generated program
};

// Bits of Work.Stop.
constexpr u8 STOP_NOW = 0x01;          // the pass loop ends at its next check, then the run
constexpr u8 STOP_REPEAT_INNER = 0x02; // leave the running repeat at the end of its current run
constexpr u8 STOP_PIECE = 0x04;        // stop at the end of the piece or panel
constexpr u8 STOP_BATCH = 0x08;        // stop when the run through the panel list is complete
constexpr u8 STOP_PRODUCTION = 0x10;   // network production: stop after this panel
constexpr u8 STOP_REPEAT_OUTER = 0x20; // leave the outermost repeat
constexpr u8 STOP_AND_RESTART = 0x40;  // give the piece up and begin it again

constexpr i16 PIECES_MAX = 9999; // to do, of the work and of each panel

struct T_Work {
    Atomic<u8> RunCalc; // M sets it: the calculation thread runs the prepared work
    // Runs on the back-up battery: fitted, enabled, the power has failed. SavedPanel_State 1 = a panel is saved.
    Atomic<u8> RunBattery_With, RunBattery_Enable, RunBattery_Activated, SavedPanel_State;

    // The saved panel: state after the pass that was executed last.
    char SavedPanel_Name[46] = "";
    struct {
        i16 Pos_End, Pos_Stop;
    } Saved_YG_End[YG_MAX] = {}; // of each guide: place after the saved pass, place where it stands
    Atomic<u8> Saved_Moved;      // 1 = the guides may stand elsewhere: their motors are initialised anew
    T_YG Saved_YG[YG_MAX];
    T_YF_Run Saved_YF[13]; // yarn feeders
    struct {
        i32 Value;
        i16 MotPos;
    } Saved_Racking = {};  // where the bed stands; MotPos -32768 = not known: its motor is initialised anew
    u16 Saved_Place = 0;   // the panel's Bed_Offset + 1, 0 = not known
    i16 Saved_Cut[4] = {}; // the Cut_ fields of Sample, the first one plus 1; 0 = not known
    T_TrapSaved Saved_Trap[33];
    T_Level Saved_Level[5];
    i32 Saved_CurrentLevel = 0;
    i32 Saved_Racking_MotPos = 0, Saved_Racking_Value = 0; // racking that the saved pass asked for
    T_Course Saved_Course;
    i16 Saved_CarPos_R = 0, Saved_CarPos_L = 0;
    T_LoadUpRange Saved_LoadUp;
    u16 Saved_Row_Count = 0;
    i32 Saved_Row_Index = 0;

    Atomic<i32> Pieces_ToDo, Pieces_Done;
    // Piece times, seconds. Time_Start: 0 when no piece is in hand.
    Atomic<i32> Time_Start, Time, Minimum, Time_Last, Time_Last_UnStop;
    Atomic<i32> Time_Begun, Panel_Begun; // knitting time in earlier runs: unfinished piece, saved panel
    T_Stops Stops;                       // of the piece
    Atomic<u8> First_Run;                // first run after the machine initialisation
    Atomic<u8> PressOn, WithComb, Sample, PressOff, PressOff_Mode; // kind of the run, one is set
    Atomic<i32> Mode_Run;                                          // RunMode of a generated program
    Atomic<u8> Stop;       // STOP_... bits; change with fetch_or and fetch_and only
    Atomic<u8> Stop_Decel; // the stop deceleration is under way
    u8 Comb_Holds = 0;     // C: the finished piece still hangs in the comb: no other one can begin
    Atomic<u16> Row_Count;
    Atomic<i32> Row_Index;
    Atomic<i32> Nb_Pass;    // passes of the panel so far
    i32 Last_CalcIndex = 0; // buffer computed last
    u8 Pass_Aborted = 0;    // C: the pass computed last cannot be carried out
    i32 CurrentLevel = 0;   // program cursor (program/Cursor.h): the level that it stands on
    T_Level Level[5];
};
inline T_Work Work;

// A knot in the yarn: the piece is given up and begun again (STOP_AND_RESTART).
struct T_StopAndRestart {
    Atomic<i16> NbRowToWait = -1; // setting: rows from the knot sensor to the fabric; negative = off
    Atomic<i16> Rows_Left;        // rows until the knot reaches the fabric (M, R, C)
    Atomic<u8> Active;            // C: the piece has been ended because of it
};
inline T_StopAndRestart StopAndRestart;

// A run has been started and hasn't ended yet.
inline u8 is_Machine_Running() { return Work.RunCalc || McState.isWorking; }
inline Atomic<u8> Service_Moving; // the carriage moves outside runs (carriage/ServiceMove.h)

// Choice for the standard run: 1 run, 2 to the start, 3 to the left, 4 to the right. Main thread.
inline i32 mode_Mode_Run = 0;
inline i32 get_Mode_Run_Std() { return mode_Mode_Run; }
inline void set_Mode_Run_Std(i32 mode) { mode_Mode_Run = mode; }
