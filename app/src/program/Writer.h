#pragma once
// Makes the image of a program file from a generated program. Generators call
//   init_Adaptation_Struct, the coding functions of PassCoding.h, Reset_DEZ, BuildDEZ(&DEZ), free_Adaptation
// and then read the image like a file: DEZ.CurrentPos = 0, reload_DEZ_Header, manage_DEZ_File.
// One program at a time, on the generator's thread.
#include "RamFile.h"
#include "Types.h"

struct CodedSeq { // one coded pass
    i32 Kind;     // 0 right to left, 1 left to right
    i32 BaMovesQty;
    u16 (*BaMoves)[5]; // directives: kind and four arguments
    i32 LastElem;      // bytes of Elem
    u8* Elem;          // triples (tag, value high, value low)
};
struct StepType {
    i32 Type;       // 1 pass step, 0 cycle step
    i32 Size;       // bytes of Data
    CodedSeq* Pass; // of a pass step
    u8 Data[6];     // of a cycle step: 2, count, 1, called sequence
    StepType* NextStep;
};
struct Seq_List {
    StepType *First, *Last;
};

inline u8* DEZBuffer = nullptr; // the image being built
inline i32 DEZBufferInd = 0, DEZBufferMax = 0;

void init_Adaptation_Struct(); // resets the work area; releases nothing
void free_Adaptation();        // releases every coded selection and step
i32 NbDEZSelections();
i32 NbDEZSequences();
i32 farthest_Racking(); // from 100, of all coded passes

// Builds the image into the record. With no coded sequence nothing happens: the caller tests NbDEZSequences
// before it releases the loaded program.
void BuildDEZ(T_RamFile* file);

void Init_DEZBuffer();
void Check_update_mem_DEZ(i32 size); // room for the next item
void DEZPutByte(i32 value);
void DEZPutInt(i32 value);
void DEZPutModByte(i32 value); // typed values: byte, word, text
void DEZPutModInt(i32 value);

// Section 34, the machine-default parameters.
void NewDEZDefParam();
void AddDEZDefParam(i32 type, const char* name, i32 min, i32 max, i32 value, i32 number);
void EndDEZDefParam();
