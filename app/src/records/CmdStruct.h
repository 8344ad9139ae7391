#pragma once
// The three command buffers. While the carriage runs the pass of one, the next may already lie on the boards
// and the third is being calculated (exec/Executer.h). Outside runs buffer 0 takes commands that are sent at
// once (comm/CmdNow.h), and buffer 1 those whose answers are waited for (comm/StaticExchange.h).
// C = calculation thread, R = bus reader, M = main thread.
// C fills a buffer and hands it over by CmdManage.READ_NextIndex, stored last; from then on R owns it.
#include "Atomic.h"
#include "Types.h"
#include "records/Params.h"
#include "records/YarnGuides.h"

struct T_MsgRecord;
struct T_CmdEntry;
using T_CmdHandler = i32 (*)(T_CmdEntry*);

constexpr i32 MSG_FREE = -1;
struct T_MsgRef { // names a message record: pool and place in it
    i32 Type = MSG_FREE;
    i16 Index = 0;
};

// Values of isSent besides 0 and 1. comm/Delivery.h says when the last three are sent again.
constexpr u8 SENT_NOWHERE = 2, // its boards are not fitted, so nothing went out
    SENT_IN_VAIN = 3,          // its board has refused it
    CUT_OFF = 4,               // its motor had no power
    MAYBE_CUT_OFF = 5;         // its motor has failed or had no power: the report of the safety chain decides

constexpr i32 NO_PLACE = 0x10000; // is no motor position

// One command. Its number in the table travels in the first two data bytes of its message.
struct T_CmdEntry {
    T_MsgRef Msg_Cmd, Msg_Ans; // the command; the last answer or event it got
    Atomic<u8> isSent;
    u64 Slaves_Sent = 0;               // boards asked for an answer
    Atomic<u64> Slaves_Waited = 0;     // boards whose answer is still awaited
    u64 Sent_Twice = 0;                // R: boards to which it was repeated, and that haven't done it yet
    i32 Late = 0;                      // R: checks, 25 ms apart, that found no answer
    bool Overtaken = false;            // R: its yarn guide now goes where the pass takes it
    bool Asked = false;                // R: the board has been asked where the motor of this command is
    i32 Place = NO_PLACE;              // R: what it answered the last time
    i32 Nb_Places = 0;                 // R: how often it has seen the motor at a new place
    T_CmdEntry* pCmd_Next = nullptr;   // next command of the chain
    T_CmdEntry* pCmd_AnsOK = nullptr;  // chain to send on an OK answer or event
    T_CmdEntry* pCmd_AnsErr = nullptr; // chain to send on an error answer
    T_CmdHandler pFn_AnsOK = nullptr, pFn_AnsErr = nullptr; // called by R
    u8 BeforeAccel = 0; // the carriage waits for its answer (comm/PassCommands.h)
};
constexpr i32 NB_CMD = 1024;

struct T_CmdRacking {
    u8 NewPos = 1;                     // a racking move is due
    i32 Value = 0;                     // the program's racking value, 100 = not racked
    i16 MotPos = 0;                    // motor position for it
    i16 Correction = 0, Overshoot = 0; // Correction: parameter reference
    struct T_Reading { // racking check (devices/knitting/RackCheck.cpp): carriage count at a needle
        i32 Needle = 0;
        i16 Pos = 0, Asked = 0; // expected: count, and count in the scale of the calibration
        u8 Rx = 0;              // the board has answered
        u16 Meas = 0;           // with this count
    };
    struct {
        u8 Pending = 0, Pos1_Ok = 0, Meas1_Ok = 0, Pos2_Ok = 0, Meas2_Ok = 0;
        T_Reading Front_1, Back_1, Front_2, Back_2;
    } Check;
};

struct T_CmdStitch { // stitch size of one bed
    u8 Set = 0;
    i16 Value = 0; // may be a parameter reference: those are unsigned, cast to u16 to resolve them
    u8 Next_Set = 0;
    i16 Next_Value = 0;
    i32 Dyn_Nb = 0; // changes within the row
    struct {
        i16 Needle;
        u16 Pos;
        i16 Value;
    } Dyn[32] = {};
};

struct T_CmdYG_Knit { // a guide that knits with the system
    i32 YG;
    i16 Pos_First, Pos_Last;
};

// What one knitting system does in the pass. Copied whole to the run screen: plain data only.
struct T_CmdSystem {
    u16 Sel_First = 0, Sel_Last = 0;   // needles it selects; Sel_First free: Mc.NbNeedles + 1
    u8 SystCams_F = 0, SystCams_B = 0; // cam codes
    u8 Brush_F = 0, Brush_B = 0;
    T_CmdStitch Stitch_F, Stitch_B;
    i32 Sinker_Kind = 0;   // 0..9
    Atomic<i32> YG_Nb = 0; // R settles the guides at the reversal and counts down to 0
    T_CmdYG_Knit YG_List[64] = {};
    char LoadUp_Name[5] = "";
    i16 LoadUp_Value = 0;
};

// Offset changes and synchronous zones of one guide.
struct T_YGSync {
    i32 Dyn_Nb = 0;
    struct {
        i16 Needle_Start, Pos_Start, Needle_End, Pos_End, Offset_Needles, Offset;
        i32 Syst;
        u8 Absolute;
    } Dyn[32] = {};
    i32 Zone_Nb = 0;
    struct {
        u8 Valid;
        i16 Pos_First, Pos_Last, Needle_Sync_First, Pos_Sync_First, Needle_Sync_Last, Pos_Sync_Last;
    } Zone[3] = {};
};

struct T_YF_Setting { // tensions of one yarn feeder
    i32 Mode = 0, Work = 0, StBy = 0, Back = 0, Work_Val = 0, StBy_Val = 0, Back_Val = 0;
    u16 Pos = 0;
};
struct T_YF_Run {       // how far a run is with one yarn feeder
    T_YF_Setting State; // for a working guide; _Val: last sent (M, C)
    struct {            // tension ramp (C)
        u8 Active = 0;
        i32 Start_Row = 0, End_Row = 0, Start_Value = 0, Target = 0, Target_Value = 0;
    } Evol;
    u8 Prog_Set = 0; // the run has set it (C)
};
struct T_YF_Pass {
    i32 Nb = 0;
    T_YF_Setting Set[20];
    i16 LFA_Mode = 0;
    i32 LFA_Expected = 0, LFA_Measured = 0; // yarn length; measured by R
};

struct T_CmdSel { // one needle selection
    u8 Used = 0;
    i32 Sel = -1;                    // selection set, -1 ends the list
    i32 Num = 0;                     // selector
    i16 First = 0, Last = 0;         // with the selector's shift
    i16 First_Mac = 0, Last_Mac = 0; // without
};
constexpr i32 NB_CMD_SEL = 16;

constexpr i16 NO_POS_R = 32767, NO_POS_L = -32768; // bounds of a pass that needs no needle

// What holds from pass to pass until a directive changes it; also part of the saved panel.
struct T_Course {
    i16 Needle_R = -1, Needle_L = -1; // needle bounds of the fabric
    u16 RowNum = 0;
    i32 Row_Max = 0;
    u8 MultiArticle = 0; // two articles side by side
    i32 Art1_First = 0, Art1_Last = 0, Art2_First = 0, Art2_Last = 0;
    i32 Art_Dist = 0;    // Art2_First - Art1_First
    Atomic<u32> PassNum; // Work.Nb_Pass of the pass
};

struct T_Fabric {              // what hangs on the needles
    i32 First = -1, Last = -1; // needles; -1 = not known, 0 = nothing hangs there
    i32 Offset = 0,
        Wider = 0;     // second article: distance from the first one, difference of width; needles, 0 = none
    u8 Maybe_More = 0; // 1 = there may be more fabric beside it
};

struct T_Repeat { // a cycle step: runs done, the sequence that it runs, how often in all
    i32 Repeat_Done = 0, Call_Seq = 0, Repeat_Nb = 0;
};
struct T_Level : T_Repeat {                   // one level of the program cursor (program/Cursor.h)
    u16 Seq_Num = 0, Step_Num = 0;            // sequence and step, 0xFFFF invalid
    i32 Step_Pos = 0, Step_Len = 0;           // the step in the program image, bytes
    u16 Bour_Nb[10] = {}, Bour_Size[10] = {}; // its load-up blocks: entries, bytes of one
    u16 Dir_Nb = 0, Dir_Size = 0;             // its directives
    u8 Kind = 0xFF;                           // 0xFF none
};

struct T_TrapSaved { // of T_TrapMot
    i16 Request = 0;
    i32 Sel_Choice = 0;
};
struct T_LoadUpRange {
    i16 First = 0, Last = 0;
    u8 Set = 0;
};

// What the directives of a pass ask of the devices. free_CmdStruct sets all of it back to these values: fields of new
// directives belong here.
struct T_PassRequests {
    i16 D29_Delay = 0, D29_Speed = 0; // temporary take-down speed: seconds (0 none), speed
    u8 Relay_Z[4] = {};               // entries 1 to 3: 1 = on
    Atomic<u8> BreakPoint;            // stop before this pass
};

// One command buffer. "free:" gives the value after free_CmdStruct where it differs from the initial value; "kept" =
// free_CmdStruct doesn't touch the field.
struct T_CmdStruct : T_Course, T_PassRequests {
    u8 DirIndexMask = 0x80; // 0 to the left, 0x80 to the right; or'ed into every command index; kept
    i32 Dir = -1;           // +1 for mask 0, -1 for 0x80; kept
    Atomic<u8> Kind;        // STEP_... of the program step (program/Image.h)
    T_ModDefParam* pCarSpeed = nullptr;                         // M edits the value
    Atomic<i32> D29_idxDelayedAction = -1, Greasing_Index = -1; // slots of pending delayed actions
    T_ModDefParam* pTkDw_Up = nullptr;                          // upper take-down speed, null = no command
    u8 TkDw_Open = 0;                                           // open the take-down rollers at the start
    T_ModDefParam* pComb = nullptr;                             // comb torque; free: &Comb.Torque
    T_ModDefParam* pTkDw_Low = nullptr;   // torque of the lower one, null = as it is; free: &TkDw_Low.Torque
    u8 Comb_With = 0;                     // the comb takes part; free: Comb.With
    T_Fabric Fabric_Before, Fabric_After; // exec/Hanging.h
    u8 WithComb = 0;                      // the run knits a comb program; mode of the selection cut
    T_CmdRacking Racking;
    u8 YG_Trap_Speed[YG_MAX] = {}; // guide moves at trap speed: the air blow has to help
    u8 YG_Out_Trap[YG_MAX] = {};   // guide has left its trap and has not knitted since
    // Place of each guide when the carriage sets off, after the pass, and before the moves at the reversal.
    i16 YG_Pos_StartOfPass[YG_MAX] = {}, YG_Pos_EndOfPass[YG_MAX] = {},
        YG_Pos_EndOfKnit[YG_MAX] = {}; // free: -32768
    T_YGSync YGSync[YG_MAX];
    i32 Trap_Word[YG_MAX] = {},
        Trap_Mvt[YG_MAX] = {}; // FromTrap_Request and Trap.Mvt before or in the pass; kept
    T_YG YG_Copy[YG_MAX];      // guide records after the pass; kept
    T_YF_Run YF_Copy[13];      // the same of the yarn feeders; kept
    T_CmdSystem S[3];          // per knitting system
    T_YF_Pass YF[13];
    i32 Elem_Nb = 0;
    struct { // zones of the pass in which air blows; kept
        i16 From, To, From_Cnt, To_Cnt;
        i32 Kind; // 1 on the yarns, 2 cleaning, 0 done
    } Elem[3] = {};

    // Snapshots for the saved panel and the screens, taken before and after the pass; kept.
    T_Repeat Repeats[2]; // cursor levels one and two above the current
    u16 Seq_Num = 0;     // sequence of the current level
    T_Level Level[5];
    i32 CurrentLevel = 0;
    // Steps of the guides' ways from and to the traps (exec/TrapPasses.h): both before the pass, both after it.
    Atomic<i32> Trap_Steps[4];
    T_LoadUpRange LoadUp;
    u16 Row_Count = 0;
    i32 Row_Index = 0;
    T_TrapSaved Trap[33];

    T_CmdSel pCmdSel[NB_CMD_SEL];
    i16 CarPos_R = NO_POS_R, CarPos_L = NO_POS_L; // lowest, highest count of the pass
    i16 SelPos_R = NO_POS_R, SelPos_L = NO_POS_L; // the same from the selections only
    Atomic<u8> Decel_Set;                         // the deceleration event is in the pass
    u8 Extended = 0;                              // the travel was extended
    Atomic<i16> NbAns_BeforeAccel;                // answers required before the carriage accelerates
    T_CmdEntry *pCmdAccel = nullptr, *pCmdAccel_Curr = nullptr; // chain before the acceleration, its tail
    Atomic<i16> NbAns_Waited;                                   // changes under mutex_NbAns_Waited
    T_CmdEntry* pCmd_FromTrap_Last = nullptr;                   // last guide move out of a trap
    T_CmdHandler pFn_FromTrap_Last = nullptr;                   // its own answer handler
    T_CmdEntry *pCmdDecel = nullptr, *pCmdDecel_Curr = nullptr; // chain at the reversal, its tail
    i16 NbCmd_Used = 0;                                         // next free entry; under the command lock
    T_CmdEntry CmdTable[NB_CMD];                                // kept
};
inline T_CmdStruct CmdStruct[3];

// READ_NextIndex while no buffer waits for the reversal (exec/Executer.h).
constexpr i32 NEXT_OPEN = -1, // the next pass may be handed over
    NEXT_TAKEN = -2;          // not yet: the last one handed over has only begun

struct T_CmdManage {
    u8 NbStruct = 3;
    Atomic<u8> StopIdle;                    // asks R to stop reading
    Atomic<i32> CALC_CurrentIndex = -1;     // buffer being built
    Atomic<i32> READ_NextIndex = NEXT_OPEN; // the buffer handed over, NEXT_OPEN or NEXT_TAKEN
    Atomic<i32> READ_CurrentIndex = 0;      // buffer whose answers are matched, -1 = R does not read
    Atomic<i32> READ_BuildIndex = 0;        // buffer for commands that are sent at once, -1 none
};
inline T_CmdManage CmdManage;

inline T_CmdStruct& calc_Pass() { return CmdStruct[CmdManage.CALC_CurrentIndex]; }    // C: being calculated
inline T_CmdStruct& running_Pass() { return CmdStruct[CmdManage.READ_CurrentIndex]; } // under the carriage
inline T_CmdStruct& next_Pass() { return CmdStruct[CmdManage.READ_NextIndex]; }       // handed over

struct T_EventManage { // event of an input, noted by R (manage_Event) for a screen or a waiting loop
    Atomic<u8> Event;  // stored last
    u64 Slaves = 0;
    u16 ID_St = 0, Value = 0, CmdIndex = 0;
};
inline T_EventManage EventManage;
