/*
 * Codes passes, cycles and needle selections into the work area Adapt. Directives gather in a pass
 * record; coding the pass turns its values into three-byte elements in Adapt.Code_Buf, copies them
 * with the directives into a new step and links that step to the end of a sequence. A cycle is a
 * step that calls another sequence. Selections take a separate path: clear the needle entries,
 * choose needles in a range, then pack them as bits into a numbered slot. Code_Buf and the needle
 * entries are shared by all calls, so each result is copied out before the next one begins.
 */
#include "program/PassCoding.h"
#include "Log.h"
#include "program/Guides.h"
#include "program/Image.h"
#include "program/Writer.h"
#include "records/Machine.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// A selection record has 4 header bytes and one bit per needle. The longest range, 1350 needles,
// takes 169 data bytes, so 173 fit into 176.
constexpr i32 MAX_DIRS = 100, SEL_RECORD = 176;

void NullPass(PassType* pass, i32 direction) {
    *pass = PassType();
    pass->Direction = direction;
}

// An index equal to NbDir appends; a lower one overwrites that directive and leaves the count
// alone. Arguments are cut to 16 bits, so negative ones are stored as two's complement.
static void SetDir_Gen(i32 index, PassType* pass, i32 kind, i32 a1, i32 a2, i32 a3, i32 a4) {
    my_assert_Text(index >= 0 && index < MAX_DIRS, "DirNr < 100");
    const i32 words[5] = {kind, a1, a2, a3, a4};
    for (i32 i = 0; i < 5; i++) pass->Dirs[index][i] = u16(words[i]);
    if (index == pass->NbDir) pass->NbDir++;
}

void SetDir_WO_Check(PassType* pass, i32 kind, i32 a1, i32 a2, i32 a3, i32 a4) {
    SetDir_Gen(pass->NbDir, pass, kind, a1, a2, a3, a4);
}

void SetDir(PassType* pass, i32 kind, i32 a1, i32 a2, i32 a3, i32 a4) {
    // Replaces the machine guide number in the last two digits by the program's number and moves
    // its sign to the whole: 203 with guide number -7 becomes -207. This comes before the search,
    // since stored directives hold converted numbers.
    if (convert_mot_or_yg_in_dir(kind)) {
        const i32 number = get_motor_to_yg_model(a1 % 100);
        my_assert_Text(number != 0, "yg_id != 0");
        a1 = (a1 / 100 * 100 + std::abs(number)) * (number < 0 ? -1 : 1);
    }
    // Without a match the directive is appended. A replaced one keeps its place in the order; if
    // several match, the last is replaced.
    i32 target = pass->NbDir;
    for (i32 i = 0; i < pass->NbDir; i++) {
        const u16* dir = pass->Dirs[i];
        const bool same_1 = dir[1] == u16(a1), same_2 = dir[2] == u16(a2);
        if (dir[0] == u16(kind) &&
            (kind == DIR_LOADUP_RANGE || ((kind == DIR_STOPS || kind == DIR_ZONE) && same_1) ||
             (kind == DIR_MOVE && same_1 && same_2)))
            target = i;
    }
    SetDir_Gen(target, pass, kind, a1, a2, a3, a4);
}

// Positions count from 1 and advance by 3. Position 4 fills bytes 3 to 5, so the buffer must hold
// 6. It only grows here, and the value goes in high byte first.
static void CodeValue(i32 position, i32 tag, i32 value) {
    if (Adapt.Code_Buf.size() < size_t(position) + 2) Adapt.Code_Buf.resize(size_t(position) + 2);
    u8* triple = &Adapt.Code_Buf[size_t(position) - 1];
    triple[0] = u8(tag);
    triple[1] = u8(value >> 8);
    triple[2] = u8(value);
}

// set: program guide numbers.
static void CodeGfs(const u8* set, u16* word_0, u16* word_1, u16* word_2) {
    *word_0 = *word_1 = *word_2 = 0;
    // Guides 1 to 10 use the first word, 11 to 26 the second, 27 to 32 the third, each from bit 0
    // up: guide 12 sets bit 1 of the second word. The set must have entries up to 32.
    for (i32 m = 1; m <= 32; m++) {
        if (!set[m]) continue;
        if (m <= 10)
            *word_0 |= u16(1 << (m - 1));
        else if (m <= 26)
            *word_1 |= u16(1 << (m - 11));
        else
            *word_2 |= u16(1 << (m - 27));
    }
}

static void append_Step(i32 sequence, StepType* step) {
    Seq_List*& list = Adapt.Seq[sequence];
    if (list)
        list->Last = list->Last->NextStep = step;
    else
        list = new Seq_List{step, step};
}

// For a number outside the table this marks Adapt.Full and returns false; the callers then drop
// what they were about to code.
static bool has_Place(i32 number, i32 size, const char* condition) {
    if (number >= 0 && number < size) return true;
    my_assert_Text(Adapt.Spare_Full, condition);
    Adapt.Full = 1;
    return false;
}

void CodePassNoClear(PassType* pass, i32 sequence) {
    if (!has_Place(sequence, 20, "SeqNr < 20")) return;
    // An unset speed replaces the take-down too, even one that was given. This changes the
    // caller's record, as the copy is made later.
    if (pass->Speed == PASS_UNSET) pass->Speed = pass->TakeDown = SPEED_INTERLOCK;
    PassType first;
    if (Adapt.First_Pass) { // the start directives go into this step, not into the caller's record
        Adapt.First_Pass = 0;
        first = *pass;
        pass = &first;
        const i32 *current = Adapt.Limits_Current, *all = Adapt.Limits_All, *jersey = Adapt.Limits_Jersey;
        SetDir(pass, DIR_ROW, 1, 1, current[0], all[1]);
        SetDir(pass, DIR_ARTICLE, 1, all[0], all[1], 0);
        SetDir(pass, DIR_LOADUP_RANGE, current[0], all[1], 1, 0);
        SetDir(pass, DIR_GUIDES_WAIT, jersey[0], jersey[1],
               !Adapt.Param.With_Jersey   ? 3
               : Adapt.Param.Jersey_Front ? 1
                                          : 2,
               0);
    }
    i32 position = 1;
    auto code = [&](i32 tag, i32 value) {
        CodeValue(position, tag, value);
        position += 3;
    };
    // Only PASS_UNSET is left out; 0 is a real value and gets coded. The result tells whether an
    // element was written.
    auto code_Set = [&](i32 tag, i32 value) {
        if (value == PASS_UNSET) return false;
        code(tag, value);
        return true;
    };
    code_Set(TAG_RACKING, pass->Racking);
    code_Set(TAG_RACKING_CORRECTION, pass->RackCorr);
    code_Set(TAG_SPEED, pass->Speed);
    code_Set(TAG_TAKEDOWN, pass->TakeDown);
    for (i32 s = 1; s <= System.Nb; s++) {
        const auto& system = pass->S[s];
        const auto tag = [s](T_SystemTag what) { return tag_of(s - 1, what); };
        u8 guides[YG_MAX] = {};
        bool any = false;
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            if (!system.YG[i] || motor_is_came_model(i)) continue;
            const i32 number = get_motor_to_yg_model(i);
            any = true;
            if (number > 0 && number < YG_MAX) guides[number] = 1;
        }
        if (any) {
            u16 words[3];
            CodeGfs(guides, &words[0], &words[1], &words[2]);
            // The first word is written even when it is 0, the others only when needed: guide 12
            // alone gives 0 and 2.
            code(tag(SYSTEM_GUIDES_1), words[0]);
            if (words[1]) code(tag(SYSTEM_GUIDES_11), words[1]);
            if (words[2]) code(tag(SYSTEM_GUIDES_27), words[2]);
        }
        code_Set(tag(SYSTEM_STITCH_F), system.Stitch_F);
        code_Set(tag(SYSTEM_STITCH_B), system.Stitch_B);
        bool selects = code_Set(tag(SYSTEM_KNIT_F), system.Sel_KN_F);
        // The operator |= evaluates each call. With || the later selections wouldn't be coded once
        // one was found.
        selects |= code_Set(tag(SYSTEM_TUCK_F), system.Sel_TU_F);
        selects |= code_Set(tag(SYSTEM_KNIT_B), system.Sel_KN_B);
        selects |= code_Set(tag(SYSTEM_TUCK_B), system.Sel_TU_B);
        if (selects) Adapt.Before_Knit = 0;
        if (system.Code) code(tag(SYSTEM_TRANSFER), system.Code);
    }

    // position - 1 is the number of bytes coded. The step gets its own copies of directives and
    // elements, because the buffer and the pass record are used again; with nothing to copy, the
    // pointers stay null.
    CodedSeq* coded = new CodedSeq{pass->Direction ? 1 : 0, pass->NbDir, nullptr, position - 1, nullptr};
    if (pass->NbDir) {
        coded->BaMoves = new u16[size_t(pass->NbDir)][5];
        std::memcpy(coded->BaMoves, pass->Dirs, size_t(pass->NbDir) * sizeof pass->Dirs[0]);
    }
    if (coded->LastElem) {
        coded->Elem = new u8[size_t(coded->LastElem)];
        std::copy_n(Adapt.Code_Buf.begin(), coded->LastElem, coded->Elem);
    }
    append_Step(sequence, new StepType{1, 0, coded, {}, nullptr});
}

void CodePass(PassType* pass, i32 sequence) {
    CodePassNoClear(pass, sequence);
    NullPass(pass, 0);
}

// The step holds two elements, count and called sequence: 300 repeats of sequence 2 store the
// value bytes 1, 44 and 0, 2. Seq_Repeat keeps the count of the latest call coded for that
// sequence.
void CodeCycle(i32 count, i32 called, i32 sequence) {
    if (!has_Place(called, 20, "SeqNr < 20") || !has_Place(sequence, 20, "SeqNr < 20")) return;
    CodeValue(1, TAG_REPEATS, count);
    CodeValue(4, TAG_CALLED, called);
    Adapt.Seq_Repeat[called] = count;
    StepType* step = new StepType{0, 6, nullptr, {}, nullptr};
    std::copy_n(Adapt.Code_Buf.begin(), 6, step->Data);
    append_Step(sequence, step);
}

// ---- Selections: the needles are chosen in Adapt.Sel_Needle, entry i = needle Sel_Offset + i, then packed.

static bool begin_Selection(i32 selection, i32 first, i32 last) { // false = there is no room for so many
    if (!has_Place(selection, 500, "SelNr < 500")) return false;
    my_assert_Text(last <= Mc.NbNeedles, "to <= Mc.NbNeedles");
    // Entries left from the previous selection must go, since choose_Needles may return without
    // setting any.
    std::memset(Adapt.Sel_Needle, 0, sizeof Adapt.Sel_Needle);
    // A difference of 1349 is the full 1350 needles. A longer range empties the slot, so no
    // earlier selection stays under this number.
    if (last - first < 1350) return true;
    delete[] Adapt.Sel[selection];
    Adapt.Sel[selection] = nullptr;
    return false;
}

// Needles 11 to 20 give offset 10 and length 10. A last needle before the first gives a length
// below 1, which store_Selection treats as empty.
static void set_Range(i32 first, i32 last) {
    Adapt.Sel_Offset = first - 1;
    Adapt.Sel_Length = last - first + 1;
}

static u8* Compress_Selection() { // a new record of the selection being coded
    u8* record = new u8[SEL_RECORD]();
    record[0] = u8(Adapt.Sel_Offset >> 8);
    record[1] = u8(Adapt.Sel_Offset);
    record[2] = u8(Adapt.Sel_Length >> 8);
    record[3] = u8(Adapt.Sel_Length);
    // Entry 1 is bit 0 of byte 4; entry 10 is bit 1 of byte 5. The record starts zeroed, so only
    // chosen needles need a write.
    for (i32 i = 0; i < Adapt.Sel_Length; i++)
        if (Adapt.Sel_Needle[i + 1]) record[4 + i / 8] |= u8(1 << i % 8);
    return record;
}

static i32 store_Selection(i32 selection) {
    delete[] Adapt.Sel[selection];
    Adapt.Sel[selection] = nullptr;
    if (Adapt.Sel_Length < 1) return 0;
    Adapt.Sel[selection] = Compress_Selection();
    // Rounded up to whole bytes, then to an even count: 10 needles give 2, 17 give 4.
    const i32 bytes = (Adapt.Sel_Length - 1) / 8 + 1;
    return bytes + (bytes & 1);
}

// Chooses the needles of a range. From entry `turn` on, the other parity. False when neither mode nor parity is given:
// the range of the previous selection then stays.
static bool choose_Needles(i32 mode, i32 first, i32 last, i32 parity, i32 turn) {
    if (mode != 1 && parity <= 0) return false;
    set_Range(first, last);
    for (i32 i = 1; i <= Adapt.Sel_Length; i++) {
        // Parity goes by needle number, not by entry. From needle 11 to 16 with parity 1 and turn
        // 4, needles 11 and 13 are chosen, then 14 and 16.
        const bool want_odd = (parity == 1) == (i < turn);
        Adapt.Sel_Needle[i] = mode == 1 || bool(odd(Adapt.Sel_Offset + i)) == want_odd;
    }
    return true;
}

i32 CodeSelection(i32 selection, i32 mode, i32 first, i32 last, i32 parity) {
    first = std::max(first, 1);
    last = last ? last : 1;
    if (!begin_Selection(selection, first, last)) return 0;
    // No range has an entry 1351, so the parity never turns.
    choose_Needles(mode, first, last, parity, 1351);
    return store_Selection(selection);
}

i32 CodeSelection_LFA(i32 selection, i32 first, i32 last, i32 edge) {
    first = std::max(first, 1);
    last = last ? last : 1;
    if (!begin_Selection(selection, first, last)) return 0;
    choose_Needles(1, first, last, 0, 1351);
    const i32 n = Adapt.Sel_Length, left = edge ? 2 : 1, right = edge ? n : n - 1;
    // For needles 11 to 20, edge 0 drops 11, 13, 17 and 19; otherwise 12, 14, 18 and 20. The check
    // matters for short ranges, where some of these entries fall outside.
    for (i32 entry : {left, left + 2, right, right - 2})
        if (entry >= 1 && entry <= n) Adapt.Sel_Needle[entry] = 0;
    return store_Selection(selection);
}

i32 CodeSelection2Hole(i32 selection, i32 mode, i32 first, i32 last, i32 holes, const i32* hole_first,
                       const i32* hole_last, i32 parity, i32 alternate) {
    first = std::max(first, 1);
    last = last ? last : 1;
    if (!begin_Selection(selection, first, last)) return 0;
    for (i32 h = 0; h < holes; h++) // nothing left beside the hole
        if (last < first || (hole_first[h] - first + 1 < 2 && last - first <= hole_last[h] - first + 1)) {
            delete[] Adapt.Sel[selection];
            Adapt.Sel[selection] = nullptr;
            return 0;
        }
    // The turn is the hole's first entry. Needles 11 to 30 with a hole from 18 to 20 and parity 1
    // leave the odd ones up to 17 and the even ones from 22.
    const i32 turn = alternate && holes == 1 ? std::max(hole_first[0] - first + 1, 1) : 1351;
    choose_Needles(mode, first, last, parity, turn);
    bool any = false;
    for (i32 h = 0; h < holes; h++) {
        if (hole_first[h] < 1 || hole_last[h] < 1) continue;
        // Clips the hole to the range: a hole from 8 to 12 in a range from 11 clears entries 1 and
        // 2.
        const i32 from = std::max(hole_first[h] - first + 1, 1);
        const i32 to = std::min(hole_last[h] - first + 1, Adapt.Sel_Length);
        for (i32 i = from; i <= to; i++) Adapt.Sel_Needle[i] = 0;
    }
    for (i32 i = 1; i <= Adapt.Sel_Length; i++) any |= Adapt.Sel_Needle[i] != 0;
    const i32 bytes = store_Selection(selection);
    // The record is stored even when the holes took every needle, so a result of 0 doesn't mean
    // that the slot is empty.
    return any ? bytes : 0;
}

i32 CodeSelectionHole(i32 selection, i32 mode, i32 first, i32 last, i32 hole_first, i32 hole_last, i32 parity,
                      i32 alternate) {
    // The single bounds are passed by address as arrays of one hole.
    return CodeSelection2Hole(selection, mode, first, last, 1, &hole_first, &hole_last, parity, alternate);
}

// The set functions run from entry 0 to YG_All.Nb, so entry 0 counts as a member here.
bool GF_Empty(const u8* set) {
    return std::all_of(set, set + YG_All.Nb + 1, [](u8 member) { return !member; });
}
// Each entry is read before it is written, so out may be the same array as a or b.
void Gf_Compl(const u8* a, const u8* b, u8* out) {
    for (i32 i = 0; i <= YG_All.Nb; i++) out[i] = a[i] && !b[i];
}
void Gf_Copy(const u8* from, u8* to) {
    for (i32 i = 0; i <= YG_All.Nb; i++) to[i] = from[i];
}
// Entry 0 is inverted as well; entries above YG_All.Nb stay as they are.
void Gf_Not(u8* set) {
    for (i32 i = 0; i <= YG_All.Nb; i++) set[i] = !set[i];
}
