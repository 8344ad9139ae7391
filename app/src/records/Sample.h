#pragma once
// The loaded knitting programs. Slot 0 holds a single program or the common program of a batch, slots 1 to
// Package.Nb its panels, slot Package.Nb + 1 a generated program. The main thread changes them outside runs, the
// calculation thread during a run.
#include "Atomic.h"
#include "RamFile.h"
#include "Types.h"
#include "records/Params.h"

struct T_SelSet {  // a needle selection; its data stay in the program image
    u16 First = 0; // first needle, from 0
    u16 NbNeedles = 0;
    u32 NbBytes = 0;     // data bytes with the pad
    i32 Pos = 0;         // place of the data in the image
    u8* pData = nullptr; // DEZ.Data + Pos: set anew after every load
};

struct T_SampleYG {          // the program's view of one yarn guide
    u8 Used = 0, Second = 0; // the program uses it; it is in the second guide list: it begins in its trap
    u16 First_Row = 0;
    u32 First_Needle = 0;
    u16 Last_Row = 0, Last_Needle = 0; // needles are signed values: cast them to i16
    u16 Start_Left = 0, Start_Left_Cnt = 0, Start_Right = 0, Start_Right_Cnt = 0;
    u32 Req_Type = 0; // T_GuideType that the program requires
    u32 KnitMode = 0; // 1 plating, 2 weave
    i16 Needle_Wait = 0;
    // Outermost needles of the rows up to the first one that it knits; if it never knits, of all rows.
    i16 Fabric_First = 0, Fabric_Last = 0;
};

struct T_YF_List { // guide coupled to feeder i = 1..12
    i32 Nb = 0;
    i32 YG[13] = {};
};

struct T_SampleData {
    char Name[48] = "";                                        // without extension; empty = slot free
    i32 EndHeader_Pos = -1, McParam_Pos = -1, EndDEZ_Pos = -1; // places in the image, -1 none
    struct {
        i32 DEZ_Pos = -1;
        u8 Modified = 0;        // NbPass differs from the file
        Atomic<i32> NbPass = 0; // passes of one piece
        i32 Selvedge = 0;
    } ModParam;
    struct {
        i32 DEZ_Pos = -1;
        i32 NbLines = 0, LineSize = 0;
        char* Text = nullptr; // NbLines rows of LineSize bytes
    } ModInfo;
    T_ModDefParam *Param_Speed_1 = nullptr, *Param_Speed_3 = nullptr, *Param_Speed_5 = nullptr;
    T_ModDefParam *Param_TkDw_Up = nullptr, *Param_TkDw_Low = nullptr, *Param_Comb = nullptr;
    T_ModDefParam* Param_Type9 = nullptr;
    struct {
        i32 DEZ_Pos = -1;
        u16 NumMax = 0;
        u16 FirstRow_Offset = 0, FirstRow_Length = 0; // needles of the first pass that selects
        T_SelSet* Set = nullptr;                      // NumMax + 1 entries by set number
    } Sel;
    struct {
        i32 DEZ_Pos = -1;
        u16 NumMax = 0;
        i32* Pos = nullptr; // NumMax + 1 places by sequence number, 0 = absent
        u8* Idle = nullptr; // as many marks: 1 = nothing but empty passes, in called sequences too
    } Seq;
    i32 NbNeedle_Max = -1;               // width, -1 until known
    i32 Racking = 100;                   // farthest from 100 that any pass wants
    i32 Racking_End = 100;               // after the last pass
    Atomic<u8> WithComb;                 // kind of comb
    Atomic<u16> Comb_Pass;               // pass that gives the fabric to the comb, 0 none
    u8 YG_Second = 0;                    // has a second guide list
    i32 Dir19_Left = 0, Dir19_Right = 0; // needles beside which its guides wait
    T_SampleYG* YG = nullptr;            // YG_All.Nb + 1 entries
    i32 Sinker_Req = 0;
    u16 Bed_Offset = 0; // needle offset on the bed
    u8 MultiArticle = 0;
    i32 Article1_Left = 0, Article1_Right = 0, Knit1_Left = 0, Knit1_Right = 0;
    i32 Article2_Offset = 0, Article2_Left = 0, Article2_Right = 0, Knit2_Left = 0, Knit2_Right = 0;
    i32 Dir11_Max = 0; // highest row number
    i32 NbYG_Right = 0, NbYG = 0;
    u8 YF_Lists = 0;
    T_YF_List YF_List1, YF_List2;
    i32 PieceTime = 0; // seconds
};

struct T_Sample {
    u8 Centered = 0;       // 1 = in the middle of the bed, 0 = Offset needles from its right end
    i16 Offset_Center = 0; // needles by which two articles lie beside the middle
    u16 Offset = 0;
    u8 Option = 0; // the program's stop points (DIR_STOP) are in use
    // Two zones of needles that are left out (program/Cut.h): first needle from 1, 0 = none; number of needles.
    i16 Cut_Start_1 = 0, Cut_Length_1 = 0, Cut_Start_2 = 0, Cut_Length_2 = 0;
    T_SampleData Data[12];
    Atomic<i16> Current;    // slot that DEZ holds
    char Name[46] = "";     // loaded file with its extension
    char Left_Out[46] = ""; // file of a run that a power failure or crash has ended: not loaded at the start
    u8 Unsaved = 0;         // the operator has changed parameters that its file doesn't have yet (M)
};
inline T_Sample Sample;
inline T_RamFile DEZ; // image of the current slot's program file
inline T_SampleData& current_Sample() { return Sample.Data[Sample.Current]; }
