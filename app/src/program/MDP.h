#pragma once
// Machine-default parameters: values that a program refers to by name, so that the operator can change them.
//
// A 16-bit program value is a reference from 30001 to 35536, else a literal (signed):
//   30001..30007  standard stitch record of generated programs (Adapt.Std_Params.Stitch)
//   30008..35536  entry 35536 - value of ModDefParams.Param
// Exceptions: speed and take-down tags (exec/KnitTags.cpp) and repeat counts (Cursor.cpp) treat 30001..30007 otherwise.
#include "Types.h"
#include "records/Params.h"
#include "records/Sample.h"

// Any thread; the table stays while a program is loaded. A reference to a missing entry gives 0 or null. The parameter
// itself: get_p_ParamValue (hmi/HMI_Param.h).
i16 get_ParamValue(u16 value);
T_ModDefParam* get_MDP_Entry(u16 value);       // entry 35536 - value of the table, null when there is none
u16 get_MDP_Param(u16 value, char buffer[20]); // "B3 : " for a reference, "" for a literal; its length

// Main thread, or the calculation thread while it loads a program.
i32 read_ModDefParams(); // the section at ModDefParams.DEZ_Pos. 0, or -1 when it is damaged
void update_ModDefParams(T_RamFile* image); // writes the values back
void Reset_ModDefParams();
void note_Param_Change();                          // after the operator has changed a value
void forget_Program_Params(T_SampleData* program); // the machine's own speeds and torques are used again
// Lets the program's own speed, take-down or torque parameter replace that of the machine; other ones are ignored.
void keep_Program_Param(T_SampleData* program, T_ModDefParam* param);

// The values of the program loaded last are kept in "save.mdp" while the next one is loaded.
void MDP_Save_Current();
i32 MDP_Remove_Current();
i32 MDP_Files_Compatible(const char* old_name, const char* new_name); // names with extension
// Compares the kept values with the table: the percentage of records found; *count = those that differ.
// copy 1 takes them over.
i32 MDP_Check_Update(i32 copy, i32* count);

// A record of "save.mdp" and "racking.mdp": 20 bytes, little-endian, no header in the file.
struct T_MDP_Record {
    char Code[8] = "";
    u8 Type = 0;
    i16 Min = 0, Value = 0, Max = 0;
    i32 Number = 0;
};
constexpr i32 MDP_RECORD_SIZE = 20;
void pack_MDP_Record(const T_MDP_Record& record, u8 bytes[MDP_RECORD_SIZE]);
T_MDP_Record unpack_MDP_Record(const u8 bytes[MDP_RECORD_SIZE]);
