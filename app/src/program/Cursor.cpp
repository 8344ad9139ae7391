// Moving through the program. A cycle step calls a sequence, and its level keeps the count of runs:
//
//   level 0   sequence 1   pass  pass  [cycle: sequence 2, 10 times]  pass ...
//   level 1   sequence 2                  pass  pass  [cycle ...]
//
// Two requests of the operator, bits of Work.Stop, end a repeat early, after its current run: STOP_REPEAT_INNER the
// innermost one, STOP_REPEAT_OUTER that of level 0. They are cleared when a cycle is entered or a repeat ends.
#include "program/Cursor.h"
#include "program/Image.h"
#include "program/MDP.h"
#include "records/CmdStruct.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Work.h"

// No sound program has this many steps in a row without a pass. A damaged one may repeat empty sequences.
constexpr i32 MAX_STEPS_WITHOUT_PASS = 1000000;

struct T_Saved_Cursor {
    T_Level Level[5];
    i32 CurrentLevel, Pos;
};

static T_Saved_Cursor save_Cursor() {
    T_Saved_Cursor saved;
    for (i32 i = 0; i < 5; i++) saved.Level[i] = Work.Level[i];
    saved.CurrentLevel = Work.CurrentLevel;
    saved.Pos = DEZ.CurrentPos;
    return saved;
}

static void restore_Cursor(const T_Saved_Cursor& saved) {
    for (i32 i = 0; i < 5; i++) Work.Level[i] = saved.Level[i];
    Work.CurrentLevel = saved.CurrentLevel;
    DEZ.CurrentPos = saved.Pos;
}

static i32 sequence_Start(i32 number) { // -1 when there is none
    const auto& sequences = Sample.Data[Sample.Current].Seq;
    if (!sequences.Pos || number < 0 || number > sequences.NumMax || !sequences.Pos[number]) return -1;
    return sequences.Pos[number] + 2;
}

// How often a cycle is run. Unlike elsewhere, 30001 to 30007 also refer to the parameter table here. A sequence
// without any work is run at most twice: pairs of empty passes cancel out, so only odd or even matters.
static i32 repeat_Count(const T_Level& cycle) {
    i32 count = u16(cycle.Repeat_Nb);
    if (count >= 30001 && count <= 35536) {
        const T_ModDefParam* param = get_MDP_Entry(u16(count));
        count = param ? param->Value - param->Offset : 0;
    }
    const auto& sequences = Sample.Data[Sample.Current].Seq;
    const bool idle = sequences.Idle && cycle.Call_Seq <= sequences.NumMax && sequences.Idle[cycle.Call_Seq];
    return idle && count > 2 ? 2 - count % 2 : count;
}

static void store_Step(T_Level& level, const T_Step& step) {
    level.Step_Num = step.Num;
    level.Step_Pos = step.Pos;
    level.Step_Len = step.Len;
    level.Kind = step.Kind;
    bool pass = is_Pass_Step(step.Kind);
    level.Dir_Nb = pass ? step.Dir_Nb : u16(0);
    level.Dir_Size = pass ? step.Dir_Size : u16(0);
    for (i32 i = 0; i < 10; i++) {
        level.Bour_Nb[i] = pass ? step.Bour_Nb[i] : u16(0);
        level.Bour_Size[i] = pass ? step.Bour_Size[i] : u16(0);
    }
}

static i32 next_Pos(const T_Level& level) {
    T_Step step;
    read_Step(level.Step_Pos, &step);
    return step.Next;
}

// Moves the cursor from `pos` at the current level to the next pass step: 1, or 0 at the end of the program.
// *served: the requests to end a repeat that were fulfilled on the way; the caller clears them in Work.Stop.
// first: enters cycles even if their count is 0.
static i32 walk(i32 pos, bool first, u8* served) {
    u8 stop = Work.Stop;
    auto take_Back = [&](i32 level) {
        u8 bits = stop & (level == 0 ? STOP_REPEAT_INNER | STOP_REPEAT_OUTER : STOP_REPEAT_INNER);
        stop = u8(stop & ~bits);
        *served |= bits;
    };
    i32 result = 0;
    for (i32 steps = 0; steps < MAX_STEPS_WITHOUT_PASS; steps++) {
        T_Step step;
        if (read_Step(pos, &step) != 1) { // end of the sequence: back to its cycle step
            Work.Level[Work.CurrentLevel].Step_Num = 0xFFFF;
            if (Work.CurrentLevel <= 0) break;
            T_Level& cycle = Work.Level[--Work.CurrentLevel];
            cycle.Repeat_Done++;
            bool leave = stop & STOP_REPEAT_INNER || (stop & STOP_REPEAT_OUTER && Work.CurrentLevel == 0);
            if (!leave && cycle.Repeat_Done < repeat_Count(cycle)) {
                pos = sequence_Start(cycle.Call_Seq);
                Work.CurrentLevel++;
            } else {
                if (!first) take_Back(Work.CurrentLevel);
                cycle.Repeat_Done = 0;
                pos = next_Pos(cycle);
            }
            continue;
        }
        pos = step.Next;
        if (step.Kind == STEP_SKIP) continue;
        T_Level& level = Work.Level[Work.CurrentLevel];
        store_Step(level, step);
        if (step.Kind != STEP_CYCLE) {
            result = 1;
            break;
        }
        if (!first) take_Back(Work.CurrentLevel);
        level.Repeat_Done = 0;
        i32 at = step.Pos + 5;
        u8 tag;
        for (u16 value; next_Triple(step, &at, &tag, &value);) {
            if (tag == TAG_CALLED) level.Call_Seq = value;
            if (tag == TAG_REPEATS) level.Repeat_Nb = value;
        }
        i32 called = sequence_Start(level.Call_Seq);
        if (called < 0 || Work.CurrentLevel >= 4 || (!first && !repeat_Count(level))) continue;
        pos = called;
        Work.Level[++Work.CurrentLevel].Seq_Num = u16(level.Call_Seq);
    }
    DEZ.CurrentPos = Work.Level[Work.CurrentLevel].Step_Pos;
    return result;
}

static void clear_Served(u8 served) {
    if (!served) return;
    Work.Stop.fetch_and(u8(~served));
    Screen.Header_Refresh = 1; // the header shows the requests
}

i32 get_First_Traverse() {
    Work.Row_Count = 0;
    Work.Row_Index = -1;
    for (T_Level& level : Work.Level) {
        level = T_Level();
        level.Seq_Num = level.Step_Num = 0xFFFF;
    }
    Work.CurrentLevel = 0;
    DEZ.CurrentPos = Sample.Data[Sample.Current].Seq.DEZ_Pos;
    Work.Level[0].Seq_Num = read_Word();
    u8 served = 0;
    walk(DEZ.CurrentPos, true, &served);
    return 1;
}

i32 get_Next_Step() {
    u8 served = 0;
    i32 result = walk(next_Pos(Work.Level[Work.CurrentLevel]), false, &served);
    clear_Served(served);
    return result;
}

// Leaves out empty passes in pairs. The last one of an odd number is carried out, so that the carriage ends on the
// side where the next pass begins.
i32 get_Next_Traverse() {
    auto is_Empty = [] { return Work.Level[Work.CurrentLevel].Kind >= STEP_EMPTY_LEFT; };
    for (i32 pairs = 0; pairs < MAX_STEPS_WITHOUT_PASS; pairs++) {
        if (!get_Next_Step()) return 0;
        if (!is_Empty()) return 1;
        T_Saved_Cursor here = save_Cursor();
        u8 served = 0;
        i32 more = walk(next_Pos(Work.Level[Work.CurrentLevel]), false, &served);
        if (!more || !is_Empty()) {
            restore_Cursor(here);
            return more;
        }
        clear_Served(served);
    }
    return 0;
}

void Read_DEZ_Next_Stitch_Value() {
    if (Stitch.Nb_Mot == 1) return;
    T_Saved_Cursor here = save_Cursor();
    u8 served = 0;
    i32 more = walk(next_Pos(Work.Level[Work.CurrentLevel]), false, &served);
    T_CmdStruct& pass = calc_Pass();
    for (i32 s = 0; s < System.Nb; s++) pass.S[s].Stitch_F.Next_Set = pass.S[s].Stitch_B.Next_Set = 0;
    T_Step step;
    if (more && read_Step(Work.Level[Work.CurrentLevel].Step_Pos, &step) == 1) {
        i32 at = step.Pos + 5;
        u8 tag;
        for (u16 value; next_Triple(step, &at, &tag, &value);) {
            const i32 s = tag_System(tag), what = tag_What(tag);
            if (s < 0 || s >= System.Nb || (what != SYSTEM_STITCH_F && what != SYSTEM_STITCH_B)) continue;
            T_CmdStitch& stitch = what == SYSTEM_STITCH_F ? pass.S[s].Stitch_F : pass.S[s].Stitch_B;
            stitch.Next_Value = i16(value);
            stitch.Next_Set = 1;
        }
    }
    restore_Cursor(here);
}

i32 CheckDirective(i32 kind) {
    const T_Level& level = Work.Level[Work.CurrentLevel];
    DEZ.CurrentPos = level.Step_Pos + level.Step_Len + 10;
    for (i32 i = 0; i < level.Dir_Nb; i++) {
        if (read_Word() == u16(kind)) return 1;
        DEZ.CurrentPos += 8;
    }
    return 0;
}
