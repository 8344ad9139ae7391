#pragma once
// Work area of generated programs: transitions between panels, start and end sequences. The main thread uses
// it (settings, loading, start sequences) and the calculation thread (transitions), never both at a time.
// Guide sets: u8[65] by guide number, 1 = member. Bounds: {low needle, high needle}.
#include "Types.h"
#include "records/Params.h"
#include "records/YarnGuides.h"
#include <vector>

struct T_AdaptZone {
    i32 From = 0, To = 0;
    u8 Hole = 0;
};
struct T_AdaptPanel {
    i32 Article_Bounds[2] = {}, Jersey_Bounds[2] = {};
    i32 End_Kind = 0;
    i32 Knit_Bounds[2] = {};
    i32 Nb_Zones = 0;
    T_AdaptZone Zone[11];
    u8 YG_Used[YG_MAX] = {}, YG_List2[YG_MAX] = {};
    char Name[122] = "";
    i32 Bed_Offset = 0, Nb_YG = 0;
    u8 Comb_Kind = 0;
};

struct Seq_List; // one coded sequence, see the program writer

struct T_Adapt {
    struct { // settings of the transition
        i16 Mode = 0, Nb_Systems = 0;
        u8 With_Jersey = 0, Jersey_Front = 0;
        i16 Stitch_Jersey = 0, Cycles_Jersey = 0, Edge = 0, Stitch_Adaptation = 0, Cycles_Interlock = 0,
            Cycles_ProtLock = 0, Cycles_ShortInterlock = 0, Stitch_Reception = 0, Stitch_Transmission = 0,
            Stitch_PressOff = 0, Speed_TkDw = 0, Speed_Car = 0;
        i16 YGs[3] = {};
    } Param;
    u8 Right_YGs[YG_MAX] = {};
    u8 Comb_Panel = 0;
    i16 BigAdaptOffset = 0;
    T_AdaptPanel Old_Panel, New_Panel;
    u8 Old_Valid = 0;

    // Used by the program writer and the pass coding.
    u8 First_Pass = 0;  // the next pass coded is the first and gets the start directives
    u8 Before_Knit = 0; // no pass with a selection was coded yet
    u8 With_Comb = 0;
    i32 Seq_Last = 0, Sel_Last = 0; // last sequence and selection number handed out
    std::vector<u8> Code_Buf;       // (tag, high byte, low byte) of the step being coded
    i32 Sel_Offset = 0, Sel_Length = 0;
    u8 Sel_Needle[1351] = {};
    u8* Sel[500] = {};       // coded selections of 176 bytes, owned
    Seq_List* Seq[20] = {};  // owned
    i32 Seq_Repeat[20] = {}; // count with which each sequence is called
    // What does not fit into these tables ends the application; with Spare_Full it is left out and noted in Full.
    u8 Spare_Full = 0, Full = 0;

    i32 Limits_All[2] = {}, Park_Ref[2] = {};
    u8 Busy_YGs[YG_MAX] = {}, Out_YGs[YG_MAX] = {};
    i32 Limits_New[2] = {}, Limits_Jersey[2] = {}, Limits_Current[2] = {};
    i32 Needle_Offset = 0;
    i32 Park_Pos[YG_MAX] = {};
    i32 Park_Width_Right = 0, Park_Width_Left = 0;
    i32 Sep_Pos[YG_MAX] = {};
    i32 Adapt_YG_Pos[4] = {};
    u8 Free_YGs[YG_MAX] = {};
    i32 Old_End_Kind = 0;
    struct {
        T_ModDefParam Speed[5], TkDw[5], Stitch[7];
    } Std_Params;
    T_AdaptPanel Slot_Panel[12];
    i32 New_Slot = 0;
};
inline T_Adapt Adapt;

// One pass as a generator describes it; local to the generator. -32766 = unset.
constexpr i32 PASS_UNSET = -32766;
struct PassType {
    i32 Direction = 0; // 0 right to left, 1 left to right
    i32 Racking = PASS_UNSET, RackCorr = PASS_UNSET, TakeDown = PASS_UNSET, Speed = PASS_UNSET;
    struct { // by system number 1..3
        u8 YG[YG_MAX] = {};
        i32 Stitch_B = PASS_UNSET, Stitch_F = PASS_UNSET;
        i32 Sel_KN_B = PASS_UNSET, Sel_TU_B = PASS_UNSET, Sel_KN_F = PASS_UNSET, Sel_TU_F = PASS_UNSET;
        i32 Code = 0; // transfer code, 0 none
    } S[4];
    i32 NbDir = 0;
    u16 Dirs[100][5] = {}; // kind and four arguments
};

struct T_YG_Conflicts { // guides that would stand on one another; local to a generator
    i16* Pos_Orig = nullptr;
    i16 Pos_Work[YG_MAX] = {};
    i32 Needle_Offset = 0;
};
