#pragma once
// Work area of generated programs: transitions between panels, start and end sequences. Used by the main thread
// (settings, loading, start sequences) and by the calculation thread (transitions), never by both at a time.
// Guide sets: u8[YG_MAX] by guide number, 1 = member. Bounds: {low needle, high needle}.
#include "Types.h"
#include "records/Params.h"
#include "records/YarnGuides.h"
#include <vector>

struct T_AdaptZone { // program needles without fabric
    i32 From = 0, To = 0;
    u8 Hole = 0; // 1 = inside the panel, 0 = at its edge
};
struct T_AdaptPanel { // what a transition needs to know of a panel; needles of its program
    i32 Article_Bounds[2] = {}, Jersey_Bounds[2] = {};
    i32 End_Kind = 0; // last rows: 1, 101 jersey on the front bed; 2, 102 on the back bed; else no jersey
    i32 Knit_Bounds[2] = {};
    i32 Nb_Zones = 0;
    T_AdaptZone Zone[11]; // entry 0 is not used
    u8 YG_Used[YG_MAX] = {},
       YG_List2[YG_MAX] = {}; // guides of the program; of these, those that begin in their traps
    char Name[122] = "";
    i32 Bed_Offset = 0, Nb_YG = 0;
    u8 Comb_Kind = 0; // 0 = knitted without the comb
};

struct Seq_List; // a sequence of the program being written (program/Writer.h)

struct T_Adapt {
    struct { // settings of the transition
        i16 Mode = 0, Nb_Systems = 0;
        u8 With_Jersey = 0, Jersey_Front = 0;
        i16 Stitch_Jersey = 0, Cycles_Jersey = 0, Edge = 0, Stitch_Adaptation = 0, Cycles_Interlock = 0,
            Cycles_ProtLock = 0, Cycles_ShortInterlock = 0, Stitch_Reception = 0, Stitch_Transmission = 0,
            Stitch_PressOff = 0, Speed_TkDw = 0, Speed_Car = 0;
        i16 YGs[3] = {};
    } Param;
    u8 Right_YGs[YG_MAX] = {};         // guides that step aside to the right
    u8 Comb_Panel = 0;                 // a panel of the batch uses the comb: then there are no transitions
    i16 BigAdaptOffset = 0;            // needles from which a transition counts as big, 0 = none does
    T_AdaptPanel Old_Panel, New_Panel; // knitted last; to come
    u8 Old_Valid = 0;                  // Old_Panel is set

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
    // An entry that does not fit into these tables ends the application. With Spare_Full 1 it is left out instead,
    // and Full becomes 1.
    u8 Spare_Full = 0, Full = 0;

    // Needles of the transition: machine needle = Needle_Offset + needle.
    i32 Limits_All[2] = {}, Park_Ref[2] = {};       // Current and New together; where Sep_Pos counts from
    u8 Busy_YGs[YG_MAX] = {}, Out_YGs[YG_MAX] = {}; // guides in the fabric; of these, to be taken out
    i32 Limits_New[2] = {}, Limits_Jersey[2] = {};  // bounds of the new panel
    i32 Limits_Current[2] = {};                     // where fabric hangs at this point of the program
    i32 Needle_Offset = 0;                          // the smaller Bed_Offset of both panels
    i32 Park_Pos[YG_MAX] = {};                      // machine needle at which each guide waits
    i32 Park_Width_Right = 0, Park_Width_Left = 0;  // needles that the waiting guides take
    i32 Sep_Pos[YG_MAX] = {};                       // distance from Park_Ref of each guide put aside
    i32 Adapt_YG_Pos[4] = {};                       // the same of the transition's guides 1 to 3
    u8 Free_YGs[YG_MAX] = {};                       // guides that are not in the fabric
    struct {
        T_ModDefParam Speed[5], TkDw[5], Stitch[7];
    } Std_Params;                // records that generated programs refer to (program/MDP.h)
    T_AdaptPanel Slot_Panel[12]; // by slot of `Sample`, as its program was read
    i32 New_Slot = 0;            // slot of the panel to come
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
