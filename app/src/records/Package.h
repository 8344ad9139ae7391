#pragma once
// The batch of panels, the start and end sequences, and the comparison of a program with the machine.
// M main thread, C calculation thread, R bus reader.
#include "Atomic.h"
#include "Types.h"

struct T_Stops {       // time that the carriage stood during a piece or a panel; carriage/PieceClock.h
    Atomic<i64> Since; // when it stopped, 0 = it runs
    Atomic<i32> Total; // seconds of the stops that are over
};
// One panel. Times in seconds, INT32_MAX = none yet. Written by M and C, Stops also by R.
struct T_PackagePanel {
    char ModName[121] = "", Info[121] = "";
    i16 Counter = 1, Cycle = 1, Current = 0; // pieces: designed for a cycle, due in this one, done in it
    u16* DefParams = nullptr;                // by own parameter: its place in the common table, 65535 none
    Atomic<i32> Done, NbPass, Total, Min = INT32_MAX; // pieces; passes of the last; time of all, shortest
    Atomic<i64> Start_Time;                           // of the piece in hand, 0 = none
    Atomic<i32> Last = INT32_MAX, Last_Unstop = INT32_MAX; // last piece, and without its stops
    T_Stops Stops;
};
struct T_Package {
    i16 Nb = 0;               // panels, up to 10
    T_PackagePanel Panel[13]; // 1..Nb; entry 0 only DefParams
    Atomic<i16> Current;      // panel being knitted (M, C)
    char FileName[121] = "", Config[121] = "", Info[121] = "", Date[13] = "";
    i16 Max_Length_Sel = 0, YG_Ext_Right = 0, YG_Ext_Left = 0; // of def.txt
    Atomic<u8> Batch;                                          // batch loaded
    u8 Reading_Common = 0;
    Atomic<u8> Synth_Panel; // a generated program is loaded
    u8 Common_Pms = 0; // the program being opened is a working copy: its parameters have the common numbers
    i16 Info_Panel = 0, Param_Panel = 0; // panel on the screens
};
inline T_Package Package;

struct T_PressOnParam {  // cast-on
    u8 FinishOnTrap = 1; // guides end in their traps
    i32 YG_List[3] = {2, 3, 0};
    i32 YG_Nb = 2;
    struct {
        i32 Stitch = 300, NbCycles = 20;
        i16 Car_Speed = 80, TkDw_Up_Speed = 10;
    } Interlock;
    i32 LFA_Value = 0; // yarn length, 0 none
    struct {
        u8 With = 0, Front = 0;
        i32 Stitch = 250, NbCycles = 100;
        i16 Car_Speed = 80, TkDw_Up_Speed = 10;
    } Jersey;
    struct {
        i32 Stitch = 250;
    } Slack;
    struct {
        i32 Stitch_Transf = 300, Stitch_Reception = 100;
    } Transfert;
    u8 Sinker = 0;
    i32 YG_Off_Nb = 0, YG_Off_List[64] = {}; // guides that must not knit
    i32 YG_Yarning_Length = 260;
    u8 Ask_Autostart_B4_Run = 0;
    Atomic<u8> AutoStartB4Run_2B_Done; // M, C
};
struct T_PressOn : T_PressOnParam {
    u8 SampleBased = 0; // range from the program, or fixed
    i32 FirstNeedle = 1, LastNeedle = 616;
};
inline T_PressOn PressOn;

struct T_PressOnWithComb {
    u8 SampleBased = 0;
    i32 FirstNeedle = 1, LastNeedle = 616;
    struct {
        i32 YG = 0, Stitch = 250, Stitch_Jersey = 250;
        i16 Car_Speed = 40;
    } Hanging;
    struct {
        i32 YG = 0, Stitch = 250, NbCycles = 2;
        i16 Car_Speed = 40, TkDw_Up_Speed = 0;
    } Ravelling;
    struct {
        u8 FinishOnTrap = 1;
        i32 YG_List[3] = {2, 3, 0};
        i32 YG_Nb = 2;
        i32 Stitch = 300, NbCycles = 20;
        i16 Car_Speed = 80, TkDw_Up_Speed = 10;
    } Interlock;
    decltype(T_PressOnParam::Jersey) Jersey;
    decltype(T_PressOnParam::Slack) Slack;
    decltype(T_PressOnParam::Transfert) Transfert;
};
inline T_PressOnWithComb PressOnWithComb;

struct T_PressOff {
    u8 SampleBased = 0; // 0 fixed, 1 last panel, 2 both articles
    i32 FirstNeedle = 1, LastNeedle = 616, Hole_Width = 0;
    i16 Stitch = 300, Car_Speed = 80, TkDw_Up_Speed = 10;
    // What hangs on the needles, as in T_Fabric (records/CmdStruct.h). C writes, M reads.
    Atomic<i32> Bound_L = -1, Bound_R = -1; // 0, 0 = empty bed
    Atomic<u8> Maybe_More;                  // 1 = there may be more fabric beside it
    Atomic<u8> MultiArticle;
    Atomic<i32> Offset_MA, Wider_MA; // second article: distance from the first one, difference of width
    Atomic<i32> Run_First, Run_Last; // needles that this press-off takes
};
inline T_PressOff PressOff;

struct T_Header_Pair {
    u32 Machine = 0, Program = 0;
};
struct T_DEZ_Header_Verify { // what the machine has and what the loaded program requires (M, C)
    T_Header_Pair Gauge, NbNeedles, NbSystems, NbHeads, NbYG, NbYG_R, NbYG_L, DEZ_Type, Appl_Version,
        Format_Min, Comb, Sinker;
    T_Header_Pair YG_Type[65];
};
inline T_DEZ_Header_Verify DEZ_Header_Verify;
