#include "program/Sequences.h"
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

// Moves the cursor from behind a sequence's number to behind its end. 0, or -1 when it is damaged.
static i32 find_SeqNext() {
    for (T_Step step;;) {
        i32 status = read_Step(DEZ.CurrentPos, &step);
        if (status < 0 || (status && !is_Step_Sound(step))) return -1;
        DEZ.CurrentPos = step.Next;
        if (!status) return 0;
        find_Width(step);
    }
}

// The racking that the pass sets, 0 = none. Updates the farthest one of the program.
static i32 find_Racking(const T_Step& pass) {
    i32 at = pass.Pos + 5, racking = 0, &farthest = current_Sample().Racking;
    u8 tag;
    for (u16 value; next_Triple(pass, &at, &tag, &value);) {
        if (tag != TAG_RACKING) continue;
        racking = value;
        if (std::abs(value - 100) > std::abs(farthest - 100)) farthest = value;
    }
    return racking;
}

i32 called_Sequence(const T_Step& cycle) {
    i32 called = 0, at = cycle.Pos + 5;
    u8 tag;
    for (u16 value; next_Triple(cycle, &at, &tag, &value);)
        if (tag == TAG_CALLED) called = value;
    return called;
}

struct T_Known {   // what was found out about a sequence, with those that it calls
    u8 Levels = 0; // that it needs, itself included; 0 = more than there are, or a called sequence is missing
    bool Pass = false; // it has one
    i32 Racking = 0;   // set last, 0 = none
};

static T_Known look_Through(i32 sequence, u8 left, std::vector<T_Known>& known) {
    if (!left || sequence > current_Sample().Seq.NumMax || !current_Sample().Seq.Pos[sequence]) return {};
    T_Known& answer = known[static_cast<size_t>(sequence)];
    if (answer.Levels) return answer.Levels <= left ? answer : T_Known{};
    T_Known found{1};
    T_Step step;
    for (i32 pos = current_Sample().Seq.Pos[sequence] + 2; read_Step(pos, &step) == 1; pos = step.Next) {
        i32 racking = 0;
        if (is_Pass_Step(step.Kind)) {
            found.Pass = true;
            racking = find_Racking(step);
        } else if (step.Kind == STEP_CYCLE) {
            const T_Known below = look_Through(called_Sequence(step), u8(left - 1), known);
            if (!below.Levels) return {};
            found.Levels = std::max(found.Levels, u8(below.Levels + 1));
            found.Pass |= below.Pass;
            racking = below.Racking;
        }
        if (racking) found.Racking = racking;
    }
    return answer = found;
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
    std::vector<T_Known> known(data.Seq.NumMax + 1u);
    const T_Known program = look_Through(read_Word(), MAX_LEVELS, known);
    DEZ.CurrentPos = end;
    data.Racking_End = program.Racking ? program.Racking : 100;
    return program.Pass ? 0 : -1;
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
