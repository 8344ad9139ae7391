#pragma once
// The machine's identity, its needle beds, systems and carriage. The main thread writes (start, settings
// pages), every thread reads, unless a line says otherwise. Fields in mm have a partner ending in _Cnt, the
// same in carriage counts.
#include "Atomic.h"
#include "Types.h"
#include "records/Params.h"

// Models of the machine. Program files name theirs by the same number. Models of one family share a name; "WEAVING" ones
// also have weaving guides.
enum T_Model : u16 {
    MODEL_BASIC = 32,     // 8 solenoid guides
    MODEL_HUX = 35,       // more of them
    MODEL_FOUR_CAMS = 37, // 8 solenoid guides; four cams in a system, two to knit and two to transfer
    // From here on the guides have motors.
    MODEL_ROTKA = 36,
    MODEL_ROTKA_WEAVING = 38,
    MODEL_ROTKAI = 39,
    MODEL_ROTKAI_WEAVING = 41,
    MODEL_ROTKAI_TRAPS = 40, // traps like MODEL_ROTKAI_WEAVING, no weaving guides
    MODEL_MIRSA = 47,
    MODEL_MIRSA_WEAVING = 48,
    MODEL_PELV_1 = 42,  // one knitting system
    MODEL_PELV_2 = 44,  // two, with eight cams each
    MODEL_PELV_2P = 45, // the same; its cams cannot transfer with both systems at once
    MODEL_VELKOR = 43,  // ten cams
    MODEL_VELKOR_WEAVING = 49,
    MODEL_QUILMO = 46 // every guide has a track to itself; right and left ones are numbered through
};

struct T_Mc {
    char McType[16] = "QX";
    u16 DEZ_Type = MODEL_BASIC, Year = 2005; // T_Model; year of manufacture
    u32 SN = 0, NbHeads = 1;
    i32 Gauge = 12, NbNeedles = 616; // needles per inch, needles per bed
    struct {
        i32 Num = 0;
        char Name[12] = "KELVARN";
    } User;
};
inline T_Mc Mc;
inline bool is_Model(T_Model model) { return Mc.DEZ_Type == model; }
template <class... More> bool is_Model(T_Model model, More... more) {
    return is_Model(model) || is_Model(more...);
}
// What the models have in common. Code that concerns only one model, or tells all apart, compares DEZ_Type.
// Ten cams per system, and selectors of their own for transfers.
inline bool has_Ten_Cams() { return is_Model(MODEL_VELKOR, MODEL_VELKOR_WEAVING); }
// Eight cams per system.
inline bool has_Eight_Cams() { return is_Model(MODEL_PELV_2, MODEL_PELV_2P); }
inline bool has_Short_Carriage() { return has_Eight_Cams() || is_Model(MODEL_PELV_1); }
inline bool has_Wide_Carriage() {
    return is_Model(MODEL_ROTKAI, MODEL_ROTKAI_TRAPS, MODEL_ROTKAI_WEAVING, MODEL_MIRSA, MODEL_MIRSA_WEAVING);
}
// Both families: their cams pass stitches from one system to the other, and the leading system works all traps.
inline bool has_TwinSystems() { return has_Ten_Cams() || has_Short_Carriage(); }

struct T_Cnt {       // the carriage counter
    u16 ID_Cnt = 76; // its component, SEL_COUNT_F, or SEL_COUNT_B when the front bed racks
    u16 Mantisse_NbBits = 0, Mask = 0, Per_Needle = 0, Half_Needle = 0; // b, 2^b - 1; counts: 2^b, 2^(b - 1)
    Atomic<u8> Adjusted;                                                // the following counts are valid
    u16 Offset = 0, Pos_First = 0, Pos_Last = 0;                        // of needle 0, 1 and the last
    u16 Pos_Sel_End = 0;    // where the last selector has passed the last needle
    u16 Ref = 0;            // half an inch beside the place of the adjustment
    i16 Pos_Parked = 32767; // where the carriage stood at CAR_INIT
};
inline T_Cnt Cnt;

inline i32 cnt_per_Inch() { return Mc.Gauge * Cnt.Per_Needle; } // carriage counts
inline i32 cnt_of_mm(i32 mm) { return static_cast<i32>(i64{mm} * cnt_per_Inch() * 5 / 127); }
// Limits a place to 16 bits: a place far beyond the bed must not wrap round to one on the bed.
inline i16 to_Count(i32 place) {
    return static_cast<i16>(place < INT16_MIN ? INT16_MIN : place > INT16_MAX ? INT16_MAX : place);
}
inline i16 needle_Pos(i32 needle) { return to_Count(needle * Cnt.Per_Needle + Cnt.Offset); }
inline i16 pos_Needle(i16 pos) { return static_cast<i16>((pos - Cnt.Offset) / Cnt.Per_Needle); }

struct T_System { // positions in counts
    i32 Nb = 2;   // knitting systems, 1..3
    i16 Centre[3] = {151, 343, 0};
    i16 Align[6] = {0, 247, 247, 494, 0, 0}; // left and right of system 1, 2, 3
    u16 Offset_0_Stitch = 0;                 // stitch zero
};
inline T_System System;

struct T_Car_Speed {
    i16 Vel_Min = 20, Vel_Max = 130; // bounds of every speed
    Atomic<i16> Vel_Man = 25, Vel_Init = 25;
    i16 Vel_Init_Cpt = 40, Vel_Adjust_Cpt = 20;
    i16 CarDecel_Pos_R = 1, CarDecel_Pos_L = 32767; // needles
    Atomic<i16> CarDecel_Cnt_R, CarDecel_Cnt_L;     // the same in counts
    Atomic<i16> CarDecel_Vel = 25, CarDecel_RampLimit = 80;
    Atomic<u8> Anticipate = 1;
    i16 Anticipate_Vel = 25;
    i32 Decel_Coef = 70;
    Atomic<i16> RampType = -1;             // -1 = automatic
    T_ModDefParam Standard, Trap, Service; // standard run, trap passes, service and press-off
    Atomic<i16> Current;                   // speed last commanded
};
inline T_Car_Speed Car_Speed;

struct T_Car_Extend {
    i16 Lengthening = 0; // needles
    Atomic<i16> Lengthening_Cnt;
    Atomic<u8> Off; // 1 = manual moves run to the travel limits
};
inline T_Car_Extend Car_Extend;

struct T_Shock {
    u8 Enable = 1, SelCnt_Delay = 0, Type = 255;
    u8 Values[4] = {}; // thresholds up to 127
    i32 NbValues = 0;
    Atomic<u32> Mask; // the last shock: boards, place, byte, percent
    Atomic<u16> Pos;
    Atomic<u8> Info, Level;
};
inline T_Shock Shock;

enum T_KeepFiles : u8 { KEEP_NEVER, KEEP_ALWAYS, KEEP_ASK };
enum T_CarryOver : u16 { CARRY_NEVER, CARRY_ALWAYS, CARRY_BY_NAME };
struct T_FileManage {             // what happens when a program is loaded
    u8 Keep_DEZ_Files = KEEP_ASK; // the working copy of the program before
    u8 Keep_Path = 0;             // 1 = the file browser opens in the folder used last
    // The values that the operator has changed are carried over to the new program: T_CarryOver. BY_NAME: when the names
    // of both begin with the same Keep_MDP_Len characters; Keep_MDP_Confirm 1 = and the operator agrees.
    u16 Keep_MDP_Mode = CARRY_NEVER, Keep_MDP_Len = 0;
    u8 Keep_MDP_Confirm = 1;
};
inline T_FileManage FileManage;
