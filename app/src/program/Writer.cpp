/*
 * Turns the coded selections and sequences in Adapt into the byte image of a program file.
 * BuildDEZ writes the parts in a fixed order into one growing buffer and hands that buffer to the
 * file record. Words go out high byte first; lengths and counts that are not known yet are written
 * as placeholders and patched later. The put functions don't check for room, so
 * Check_update_mem_DEZ has to reserve it beforehand. Section 34 is written by separate calls on
 * the same buffer: NewDEZDefParam, one AddDEZDefParam per entry, then EndDEZDefParam.
 */
#include "program/Writer.h"
#include "Log.h"
#include "RamFile.h"
#include "program/Guides.h"
#include "program/Image.h"
#include "program/Load.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>

static i32 _DefParam_Start = 0,
           _DefParam_Nb = 0; // place of the tag and entries of the section 34 being written

// Overwrites the pointers without deleting them, so free_Adaptation has to run first if anything
// is coded. Sequence number 1 counts as handed out from the start, while no selection number does.
void init_Adaptation_Struct() {
    Adapt.Sel_Last = 0;
    Adapt.Seq_Last = 1;
    Adapt.First_Pass = Adapt.Before_Knit = Adapt.With_Comb = 0;
    Adapt.Needle_Offset = 0;
    std::fill(std::begin(Adapt.Sel), std::end(Adapt.Sel), nullptr);
    std::fill(std::begin(Adapt.Seq), std::end(Adapt.Seq), nullptr);
    std::fill(std::begin(Adapt.Seq_Repeat), std::end(Adapt.Seq_Repeat), 1);
}

void free_Adaptation() {
    for (u8*& selection : Adapt.Sel) {
        delete[] selection;
        selection = nullptr;
    }
    for (Seq_List*& sequence : Adapt.Seq) {
        for (StepType* step = sequence ? sequence->First : nullptr; step;) {
            StepType* next = step->NextStep;
            if (step->Pass) {
                delete[] step->Pass->BaMoves;
                delete[] step->Pass->Elem;
                delete step->Pass;
            }
            delete step;
            step = next;
        }
        delete sequence;
        sequence = nullptr;
    }
}

i32 NbDEZSelections() {
    return i32(std::count_if(std::begin(Adapt.Sel), std::end(Adapt.Sel), [](u8* s) { return s != nullptr; }));
}
i32 NbDEZSequences() {
    return i32(
        std::count_if(std::begin(Adapt.Seq), std::end(Adapt.Seq), [](Seq_List* s) { return s != nullptr; }));
}
i32 farthest_Racking() {
    i32 farthest = 100;
    for (const Seq_List* list : Adapt.Seq)
        for (const StepType* step = list ? list->First : nullptr; step; step = step->NextStep)
            for (i32 i = 0; step->Pass && i + 2 < step->Pass->LastElem; i += 3) {
                const u8* triple = step->Pass->Elem + i;
                const i32 value = triple[1] << 8 | triple[2];
                // Compares distances from 100, so 90 beats 105; at equal distance the value found
                // first stays.
                if (triple[0] == TAG_RACKING && std::abs(value - 100) > std::abs(farthest - 100))
                    farthest = value;
            }
    return farthest;
}
// Guides of a set that are no cam guides.
static i32 NbGFs(const u8* set) {
    i32 nb = 0;
    for (i32 i = 1; i <= YG_All.Nb; i++) nb += set[i] && !motor_is_came_model(i);
    return nb;
}

void Init_DEZBuffer() { DEZBufferInd = 0; }

void Check_update_mem_DEZ(i32 size) {
    // Keeps at least one byte spare: at 1990 of 2000 bytes, a request for 10 grows the buffer to
    // 4000. The block may move when it grows, so places in it are kept as indexes, not as
    // pointers.
    while (DEZBufferInd + size >= DEZBufferMax) {
        DEZBufferMax += 2000;
        DEZBuffer = static_cast<u8*>(std::realloc(DEZBuffer, size_t(DEZBufferMax)));
        my_assert_Text(DEZBuffer, "DEZBuffer != ((void *)0)");
    }
}

void DEZPutByte(i32 value) { DEZBuffer[DEZBufferInd++] = u8(value); }
void DEZPutInt(i32 value) {
    DEZPutByte(value >> 8);
    DEZPutByte(value);
}
void DEZPutModByte(i32 value) {
    DEZPutByte(1);
    DEZPutByte(value);
}
void DEZPutModInt(i32 value) {
    DEZPutByte(2);
    DEZPutInt(value);
}
static void DEZPutModText(const char* text) {
    u8 length = u8(std::strlen(text));
    DEZPutByte(4);
    DEZPutByte(length);
    for (u8 i = 0; i < length; i++) DEZPutByte(text[i]);
}

// Writes at an earlier place by lending it to DEZBufferInd; the swap keeps the real end in index,
// from where it is put back afterwards.
static void patch_Int(i32 index, i32 value) {
    std::swap(index, DEZBufferInd);
    DEZPutInt(value);
    DEZBufferInd = index;
}

static void WriteDEZHeader() {
    Check_update_mem_DEZ(DEZ_HEADER_SIZE);
    for (i32 value : {i32(DEZ_MAGIC), 30, 3, i32(Mc.DEZ_Type), Mc.Gauge, Mc.NbNeedles, System.Nb, 1, 600,
                      0x0101, 578, 0x8000, YG_All.Nb_Motor, i32(Mc.DEZ_Type), 720, 0, 0})
        DEZPutInt(value);
}

// Writes a set of guides with the program's numbers.
static void put_Guides(u8 tag, const u8* set) {
    DEZPutByte(tag);
    DEZPutByte(3);
    DEZPutByte(NbGFs(set));
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (set[i] && !motor_is_came_model(i)) DEZPutByte(get_motor_to_yg_model(i));
}

// *pass_count becomes the place of the number of passes, which is not known yet.
static void WriteDEZModParam(i32* pass_count) {
    Check_update_mem_DEZ(300);
    DEZPutInt(33);
    const i32 start = DEZBufferInd;
    const bool second = NbGFs(Adapt.Free_YGs) > 0;
    DEZPutInt(0);
    // Number of entries that follow: tags 2, 3, 7, 13 and 21, and also 16 when there are free
    // guides. It has to change together with them.
    DEZPutInt(second ? 6 : 5);
    DEZPutByte(2); // right-side guides
    DEZPutByte(3);
    DEZPutByte(YG_All.Nb_Motor_R);
    for (i32 i = 1; i <= YG_All.Nb_Motor_R; i++) DEZPutByte(i);
    put_Guides(3, Adapt.Busy_YGs);
    DEZPutByte(7);
    DEZPutModInt(YG_All.Selvedge_First);
    DEZPutByte(13);
    *pass_count = DEZBufferInd;
    // The 1 only holds the place. A type byte comes before the word, so the total is patched in at
    // *pass_count + 1.
    DEZPutModInt(1);
    if (second) put_Guides(16, Adapt.Free_YGs);
    DEZPutByte(21);
    DEZPutModByte(Adapt.With_Comb != 1 ? 0 : Comb.Type == 2 ? 2 : Comb.Type == 3 || Comb.Type == 4 ? 3 : 1);
    patch_Int(start, DEZBufferInd - start - 2);
}

static void WriteDEZSelections() {
    Check_update_mem_DEZ(4);
    DEZPutInt(2);
    for (i32 number = 0; number < 500; number++) {
        const u8* selection = Adapt.Sel[number];
        if (!selection) continue;
        const i32 needles = selection[2] << 8 | selection[3], bytes = (needles + 7) / 8;
        Check_update_mem_DEZ(bytes + 10);
        DEZPutInt(number);
        // The data is padded to an even length: 1350 needles take 169 bytes, so the length is 169
        // + 1 + 4 = 174.
        DEZPutInt(bytes + (bytes & 1) + 4);
        for (i32 i = 0; i < 4 + bytes; i++) DEZPutByte(selection[i]);
        if (bytes & 1) DEZPutByte(0);
    }
    DEZPutInt(0xFFFF);
}

static bool is_pass_empty(const CodedSeq* pass) { // nothing but speed and take-down
    return pass->LastElem == 6 && pass->Elem[0] == TAG_SPEED && pass->Elem[3] == TAG_TAKEDOWN &&
           pass->BaMovesQty == 0;
}

// This step and the next are empty passes.
static bool check_double_pass_empty(const StepType* step) {
    const StepType* next = step->NextStep;
    return step->Type == 1 && next && next->Type == 1 && is_pass_empty(step->Pass) &&
           is_pass_empty(next->Pass);
}

static void put_Step(i32 number, const StepType* step) {
    const CodedSeq* pass = step->Pass;
    const i32 size = pass ? pass->LastElem : step->Size;
    const u8* body = pass ? pass->Elem : step->Data;
    Check_update_mem_DEZ(size + 8);
    DEZPutInt(number);
    const i32 start = DEZBufferInd;
    DEZPutInt(0);
    DEZPutByte(!pass ? STEP_CYCLE : pass->Kind == 1 ? STEP_RIGHT : STEP_LEFT);
    for (i32 i = 0; i < size; i++) DEZPutByte(body[i]);
    DEZPutByte(0xFF);
    // Pads to an even size: 9 body bytes with the kind and the end mark make 11, so a second 0xFF
    // follows and the length becomes 12.
    if ((DEZBufferInd - start) & 1) DEZPutByte(0xFF);
    patch_Int(start, DEZBufferInd - start - 2);
    if (!pass || !pass->BaMovesQty) return;
    Check_update_mem_DEZ(pass->BaMovesQty * 10 + 6);
    // The directives follow the step outside its patched length, each as five words, hence the 10
    // bytes.
    DEZPutInt(0xFFFE);
    DEZPutInt(pass->BaMovesQty);
    DEZPutInt(10);
    for (i32 i = 0; i < pass->BaMovesQty; i++)
        for (u16 word : pass->BaMoves[i]) DEZPutInt(word);
}

static void WriteDEZSequences(i32 pass_count) {
    i32 total = 0;
    Check_update_mem_DEZ(2);
    DEZPutInt(14);
    for (i32 number = 1; number < 20; number++) {
        if (!Adapt.Seq[number]) continue;
        Check_update_mem_DEZ(4);
        DEZPutInt(number);
        i32 steps = 0, passes = 0;
        for (const StepType* step = Adapt.Seq[number]->First; step; step = step->NextStep) {
            if (check_double_pass_empty(step)) { // two empty passes cancel out
                // Goes to the second step of the pair, and the loop then moves past it. Dropped
                // steps use up no number, and of three empty passes in a row the third is still
                // written.
                step = step->NextStep;
                continue;
            }
            put_Step(steps++, step);
            passes += step->Type == 1;
        }
        Check_update_mem_DEZ(2);
        DEZPutInt(0xFFFF);
        // Counts the passes as often as the sequence is called: 4 passes called 3 times add 12. A
        // repeat count of 0 still adds them once.
        total += passes * std::max(1, Adapt.Seq_Repeat[number]);
    }
    Check_update_mem_DEZ(2);
    DEZPutInt(0xFFFF);
    patch_Int(pass_count + 1, total);
}

void BuildDEZ(T_RamFile* file) {
    if (!NbDEZSequences()) return;
    close_RamFile(file);
    // A finished buffer goes to the file record it was built for, so the old pointer is dropped
    // here and a new buffer is grown from nothing.
    DEZBuffer = nullptr;
    DEZBufferMax = 0;
    Init_DEZBuffer();
    i32 pass_count;
    WriteDEZHeader();
    WriteDEZModParam(&pass_count);
    if (NbDEZSelections() > 0) WriteDEZSelections();
    WriteDEZSequences(pass_count);
    Check_update_mem_DEZ(4);
    DEZPutInt(4);
    DEZPutInt(0xFFFF);
    file->Data = DEZBuffer;
    file->MaxLength = DEZBufferMax;
    file->Length = DEZBufferInd;
    file->CurrentPos = 0;
}

void NewDEZDefParam() {
    Check_update_mem_DEZ(6);
    _DefParam_Start = DEZBufferInd;
    _DefParam_Nb = 0;
    DEZPutInt(34);
    DEZPutInt(0);
    DEZPutInt(0);
}

void AddDEZDefParam(i32 type, const char* name, i32 min, i32 max, i32 value, i32 number) {
    // Enough for the longest entry: 2 bytes for the type, 257 for a text of 255 characters, 12 for
    // the four words and 1 end byte make 272.
    Check_update_mem_DEZ(280);
    DEZPutModByte(type);
    DEZPutModText(name);
    for (i32 word : {min, max, value, number}) DEZPutModInt(word);
    DEZPutByte(0);
    _DefParam_Nb++;
}

void EndDEZDefParam() {
    // The length leaves out the tag and itself: with no entries the section takes 6 bytes, and 6 -
    // 4 = 2 covers just the count.
    patch_Int(_DefParam_Start + 2, DEZBufferInd - _DefParam_Start - 4);
    patch_Int(_DefParam_Start + 4, _DefParam_Nb);
}
