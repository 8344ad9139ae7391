#include "program/Sequences.h"
#include "program/Image.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdlib>
#include <vector>

constexpr u8 MAX_LEVELS = sizeof Work.Level / sizeof Work.Level[0];

// The first DIR_ARTICLE tells the width of the program.
static void find_Width(const T_Step& step) {
    for (i32 i = 0; i < step.Dir_Nb && current_Sample().NbNeedle_Max == -1; i++) {
        T_Directive directive = read_Directive(step, i);
        if (directive.Kind == DIR_ARTICLE)
            current_Sample().NbNeedle_Max = directive.Val[2] - directive.Val[1] + 1;
    }
}

// Whether the step is of a known kind, and its triples end inside its length.
static bool is_Step_Sound(const T_Step& step) {
    if (step.Kind == STEP_SKIP) return true;
    if (!is_Pass_Step(step.Kind) && step.Kind != STEP_CYCLE) return false;
    i32 pos = step.Pos + 5;
    u8 tag;
    for (u16 value; next_Triple(step, &pos, &tag, &value);) {
    }
    return tag == TAG_END;
}

i32 find_SeqNext() {
    for (T_Step step;;) {
        i32 status = read_Step(DEZ.CurrentPos, &step);
        if (status < 0 || (status && !is_Step_Sound(step))) return -1;
        DEZ.CurrentPos = step.Next;
        if (!status) return 0;
        find_Width(step);
    }
}

// Finds the farthest racking of all passes.
static void find_Racking(const T_Step& pass) {
    i32 at = pass.Pos + 5, &farthest = current_Sample().Racking;
    u8 tag;
    for (u16 value; next_Triple(pass, &at, &tag, &value);)
        if (tag == TAG_RACKING && std::abs(value - 100) > std::abs(farthest - 100)) farthest = value;
}

static i32 called_Sequence(const T_Step& cycle) {
    i32 called = 0, at = cycle.Pos + 5;
    u8 tag;
    for (u16 value; next_Triple(cycle, &at, &tag, &value);)
        if (tag == TAG_CALLED) called = value;
    return called;
}

// Levels that a sequence needs, itself included, up to `left`; 0 = too many, or a called sequence is missing.
// `known` keeps the answers: levels, with bit 7 set when a pass can be reached.
static u8 count_Levels(i32 sequence, u8 left, std::vector<u8>& known) {
    if (!left || sequence > current_Sample().Seq.NumMax || !current_Sample().Seq.Pos[sequence]) return 0;
    u8& answer = known[static_cast<size_t>(sequence)];
    if (answer) return (answer & 0x7F) <= left ? answer : u8(0);
    u8 levels = 1, has_pass = 0;
    T_Step step;
    for (i32 pos = current_Sample().Seq.Pos[sequence] + 2; read_Step(pos, &step) == 1; pos = step.Next) {
        if (is_Pass_Step(step.Kind)) {
            has_pass = 0x80;
            find_Racking(step);
        }
        if (step.Kind != STEP_CYCLE) continue;
        u8 below = count_Levels(called_Sequence(step), u8(left - 1), known);
        if (!below) return 0;
        levels = std::max<u8>(levels, u8((below & 0x7F) + 1));
        has_pass |= below & 0x80;
    }
    return answer = levels | has_pass;
}

i32 read_SeqPos() {
    T_SampleData& data = current_Sample();
    if (data.Seq.DEZ_Pos < data.EndHeader_Pos || data.Seq.Pos) return -1;
    data.Seq.NumMax = 0;
    data.Racking = 100;
    for (i32 pass = 0; pass < 2; pass++) {
        DEZ.CurrentPos = data.Seq.DEZ_Pos;
        for (;;) {
            i32 pos = DEZ.CurrentPos;
            if (pos > DEZ.Length - 2) return -1;
            u16 number = read_Word();
            if (number == 0xFFFF) break;
            if (pass) data.Seq.Pos[number] = pos;
            data.Seq.NumMax = std::max(data.Seq.NumMax, number);
            if (find_SeqNext() < 0) return -1;
        }
        if (!data.Seq.NumMax) return -1;
        if (!pass) data.Seq.Pos = new i32[data.Seq.NumMax + 1u]();
    }
    // The cursor relies on these: there is at least one pass, no called sequence is missing, cycles nest in no more
    // levels than it has.
    i32 end = DEZ.CurrentPos;
    DEZ.CurrentPos = data.Seq.DEZ_Pos;
    std::vector<u8> known(data.Seq.NumMax + 1u);
    u8 main = count_Levels(read_Word(), MAX_LEVELS, known);
    DEZ.CurrentPos = end;
    return main & 0x80 ? 0 : -1;
}

// Racking, yarn guides or needle selections: the pass does something.
static bool is_Working_Tag(u8 tag) {
    if (tag == TAG_RACKING) return true;
    if (tag_System(tag) < 0) return false;
    switch (tag_What(tag)) {
    case SYSTEM_GUIDES_1:
    case SYSTEM_GUIDES_11:
    case SYSTEM_KNIT_F:
    case SYSTEM_TUCK_F:
    case SYSTEM_KNIT_B:
    case SYSTEM_TUCK_B: return true;
    default: return false;
    }
}

void mark_EmptyTraverses() {
    for (i32 number = 0; number <= current_Sample().Seq.NumMax; number++) {
        if (current_Sample().Seq.Pos[number] <= 0) continue;
        T_Step step;
        for (i32 pos = current_Sample().Seq.Pos[number] + 2; read_Step(pos, &step) == 1; pos = step.Next) {
            if ((step.Kind != STEP_LEFT && step.Kind != STEP_RIGHT) || step.Dir_Pos) continue;
            i32 at = step.Pos + 5;
            u8 tag;
            for (u16 value; next_Triple(step, &at, &tag, &value) && !is_Working_Tag(tag);) {
            }
            if (tag != TAG_END) continue;
            DEZ.CurrentPos = step.Pos + 4;
            write_Byte(step.Kind == STEP_LEFT ? STEP_EMPTY_LEFT : STEP_EMPTY_RIGHT);
        }
    }
}

// Whether the step does nothing. An empty pass that moves the comb does something.
static bool is_Idle_Step(const T_Step& step, const u8* idle) {
    if (step.Kind == STEP_CYCLE) {
        const i32 called = called_Sequence(step);
        return called <= current_Sample().Seq.NumMax && idle[called];
    }
    if (step.Kind == STEP_LEFT || step.Kind == STEP_RIGHT) return false;
    for (i32 i = 0; is_Pass_Step(step.Kind) && i < step.Dir_Nb; i++)
        if (read_Directive(step, i).Kind == DIR_COMB_MOVE) return false;
    return true;
}

// First all sequences are marked idle. Each round then finds the sequences that call one with work, one level up.
void mark_IdleSequences() {
    auto& sequences = current_Sample().Seq;
    delete[] sequences.Idle;
    sequences.Idle = new u8[sequences.NumMax + 1u];
    std::fill_n(sequences.Idle, sequences.NumMax + 1, u8(1));
    for (i32 round = 0; round < MAX_LEVELS; round++)
        for (i32 number = 0; number <= sequences.NumMax; number++) {
            if (sequences.Pos[number] <= 0 || !sequences.Idle[number]) continue;
            T_Step step;
            for (i32 pos = sequences.Pos[number] + 2; read_Step(pos, &step) == 1; pos = step.Next)
                if (!is_Idle_Step(step, sequences.Idle)) sequences.Idle[number] = 0;
        }
}
