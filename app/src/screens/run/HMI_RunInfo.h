#pragma once
// What the two screens around a run show: the chosen run before its start, the pass under the carriage while it knits.
// The screens (screens/run/HMI_RunScreens.h) fill the record, BeforeKnit.cpp and Running.cpp draw it. Main thread.
#include "Types.h"
#include "records/CmdStruct.h"

constexpr i32 INFO_YG_MAX = 33; // guide lists start at entry 1

struct T_Info_Pass {     // the pass under the carriage
    i32 Last_Index = -1; // pass buffer that the fields hold, -1 none
    u8 Step_Kind = 0;    // 0 = pass without a program step: its details stay empty
    u16 RowNum = 0;
    i32 Seq_In = 0, Rep_In = 0, RepNb_In = 0;    // innermost repeat: sequence, runs done, runs asked
    i32 Seq_Out = 0, Rep_Out = 0, RepNb_Out = 0; // the one around it
    T_ModDefParam *pCarSpeed = nullptr, *pTkDw_Up = nullptr, *pTorque_Low = nullptr;
    i16 Stitch_F[3] = {-1000, -1000, -1000}, Stitch_B[3] = {-1000, -1000, -1000}; // -1000 = not commanded
    i32 YF_Tension[YG_MAX][2] = {};                                               // per guide and yarn
    T_CmdSystem S[3];
    i32 Report[3] = {}; // transfer kind per system
    i32 Racking = 100;
    u16 Racking_Corr = 0;
};

// Needle numbers are bed needles, 1 on the right. R = right, L = left.
struct T_Info_Panel : T_Info_Pass {
    i32 Mode = 0;                 // RunMode
    i32 Mode_Run_Std = 0;         // choice on the screen before the run, 1..4, 0 none
    i32 Knit_R = 0, Knit_L = 0;   // needles of the program
    i32 Bound_R = 0, Bound_L = 0; // outer bounds of the sequence, or of the articles
    i32 Inner_R = 0, Inner_L = 0; // free zone between articles, 0 none
    u8 Seq_Centered = 0, Knit_Centered = 0;
    u8 Comb_Type = 0;
    u8 Batch = 0;
    char Name[120] = ""; // panel, or "old -> new" during a transition
    i32 YG_Nb = 0;       // guides of the sequence
    i32 YG_R_Nb = 0, YG_R[INFO_YG_MAX] = {};
    i32 YG_L_Nb = 0, YG_L[INFO_YG_MAX] = {};
    // Guides of the program, by its second guide list: in it (Flag) or not (Plain).
    i32 Prog_R_Flag_Nb = 0, Prog_R_Plain_Nb = 0;
    i32 Prog_R_Flag[INFO_YG_MAX] = {}, Prog_R_Plain[INFO_YG_MAX] = {};
    i32 Prog_L_Flag_Nb = 0, Prog_L_Plain_Nb = 0;
    i32 Prog_L_Flag[INFO_YG_MAX] = {}, Prog_L_Plain[INFO_YG_MAX] = {};

    i32 Count_Done = 0, Count_Total = 0; // pieces, in a batch those of the panel
    i32 Batch_Done = 0, Batch_Total = 0;
    i32 Pass_Nb = 0, Pass_Total = 0;
    i32 Elapsed = 0, Ref_Time = -1; // seconds of the piece without stops; -1 no reference
};

void init_Info_Panel(T_Info_Panel* panel);
void fill_Info_Panel(T_Info_Panel* panel, u32 mode);
u8 fill_Info_Panel_Running(T_Info_Panel* panel, u32 mode, u8 force); // 1 = the pass fields are new
