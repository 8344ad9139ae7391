/*
 * Small programs are coded pass by pass, loaded, and walked from the first pass to the last, to
 * check which passes the cursor visits. Each pass carries a number as its speed, so a walk comes
 * back as a list of numbers. A test codes its steps after begin, then calls build_and_Load, then
 * walk; loading frees what was coded, so another program needs begin again. The cases cover nested
 * and skipped cycles, counts from parameters, stops by the operator, empty passes and the look
 * ahead to the next stitch.
 */
#include "Fixture.h"
#include "exec/Executer.h"
#include "program/Cursor.h"
#include "records/Adapt.h"

// The speeds of the passes knitted, in order: the numbers given to code_Step.
static std::vector<i32> walk(i32 stop_after = 0, u8 stop = 0) {
    std::vector<i32> passes;
    get_First_Traverse();
    do {
        T_Step step;
        read_Step(DEZ.CurrentPos, &step);
        // The first triple of a step is its speed here; the triples start behind the kind byte at
        // step.Pos + 4.
        i32 pos = step.Pos + 5;
        u8 tag;
        u16 value;
        next_Triple(step, &pos, &tag, &value);
        passes.push_back(value);
        // With stop_after 0 this never applies, as the list already holds a pass. The stop is set
        // between two passes, where the cursor looks at it next.
        if (i32(passes.size()) == stop_after) Work.Stop.fetch_or(stop);
    } while (get_Next_Traverse() && passes.size() < 1000);
    return passes;
}
using Passes = std::vector<i32>;

struct Cursor : Program {
    void SetUp() override {
        Program::SetUp();
        begin();
    }
    static void begin() {
        free_Adaptation();
        init_Adaptation_Struct();
        // Selection 1, needles 1 to 10, is the one that work knits with.
        CodeSelection(1, 1, 1, 10, 0);
    }
    // Odd and even numbers go in opposite directions, so consecutive numbers alternate like a real
    // carriage.
    static void work(i32 sequence, i32 number) { code_Step(sequence, number % 2, number, 1); }
    static void empty(i32 sequence, i32 number) { // with a directive, or the writer would drop the pass
        PassType pass;
        NullPass(&pass, number % 2);
        pass.Speed = number;
        pass.RackCorr = 30001;
        CodePass(&pass, sequence);
    }
};

TEST_F(Cursor, WalksThroughNestedCycles) {
    work(1, 1);
    // The arguments are the count, the sequence to repeat and the sequence the cycle stands in.
    CodeCycle(3, 2, 1);
    work(1, 9);
    work(2, 2);
    CodeCycle(2, 3, 2);
    CodeCycle(0, 4, 2);
    work(3, 3);
    work(4, 4);
    ASSERT_EQ(build_and_Load(), 0);
    // One run of sequence 2 gives 2, 3, 3, as the cycle with count 0 adds no 4. Three runs stand
    // between 1 and 9.
    EXPECT_EQ(walk(), (Passes{1, 2, 3, 3, 2, 3, 3, 2, 3, 3, 9}));
    EXPECT_EQ(get_Next_Traverse(), 0); // stays at the end
}

TEST_F(Cursor, RepeatsOfNothingAreSkipped) { // but an odd number of empty passes still turns the carriage
    work(1, 1);
    // Four levels of 20001 make about 1.6e17 runs, an odd number, so one pass remains between 1
    // and 9.
    for (i32 level = 1; level < 5; level++) CodeCycle(20001, level + 1, level);
    empty(5, 3);
    work(1, 9);
    ASSERT_EQ(build_and_Load(), 0);
    EXPECT_EQ(walk().size(), 3u);
}

// More passes than could ever be knitted: loading, which looks for the comb's pass, and walking must end.
TEST_F(Cursor, EndlessRepeatsEnd) {
    Comb.Type = 3;
    Adapt.With_Comb = 1;
    work(1, 1);
    for (i32 level = 1; level < 5; level++) CodeCycle(20000, level + 1, level);
    work(5, 2);
    work(5, 3);
    ASSERT_EQ(build_and_Load(), 0);
    EXPECT_EQ(walk().size(), 1000u);
    T_Step step; // a file may call them empty
    for (i32 pos = Sample.Data[0].Seq.Pos[5] + 2; read_Step(pos, &step) == 1; pos = step.Next) {
        // The kind byte is overwritten in the loaded image, so the loader has no chance to remove
        // the empty passes. Their number is even and nothing but pass 1 remains.
        DEZ.CurrentPos = step.Pos + 4;
        write_Byte(STEP_EMPTY_LEFT);
    }
    EXPECT_EQ(walk().size(), 1u);
}

TEST_F(Cursor, FirstCycleIsEnteredWhateverItsCount) {
    CodeCycle(0, 2, 1);
    work(1, 9);
    work(2, 2);
    ASSERT_EQ(build_and_Load(), 0);
    EXPECT_EQ(walk(), (Passes{2, 9}));
}

TEST_F(Cursor, TakesACountFromAParameter) {
    work(1, 1);
    CodeCycle(35536 - 1, 2, 1);
    work(2, 2);
    ASSERT_EQ(build_and_Load(), 0);
    T_ModDefParam params[2];
    ModDefParams.Param = params;
    ModDefParams.Nb = 2;
    params[1].Offset = 2;
    // The offset is taken from the value: 10 - 2 gives 8 runs and 2 - 2 none. The value 0 still
    // gives one run.
    for (auto [value, runs] : {std::pair(10, 8), std::pair(0, 1), std::pair(2, 0)}) {
        params[1].Value = i16(value);
        EXPECT_EQ(walk().size(), size_t(1 + runs)) << value;
    }
    ModDefParams.Nb = 1; // an entry that does not exist
    EXPECT_EQ(walk(), Passes{1});
    // The array is local to this test, so the global pointer to it must be withdrawn before it
    // goes.
    ModDefParams.Nb = 0;
    ModDefParams.Param = nullptr;
}

TEST_F(Cursor, OperatorLeavesARepeat) {
    CodeCycle(5, 2, 1);
    work(1, 9);
    work(2, 1);
    CodeCycle(3, 3, 2);
    work(3, 2);
    ASSERT_EQ(build_and_Load(), 0);
    // Undisturbed, this is five times 1, 2, 2, 2 and then 9, 21 passes. The inner stop cuts the
    // current inner repeat after its first 2; the four later rounds are complete.
    EXPECT_EQ(walk(2, STOP_REPEAT_INNER), (Passes{1, 2, 1, 2, 2, 2, 1, 2, 2, 2, 1, 2, 2, 2, 1, 2, 2, 2, 9}));
    EXPECT_EQ(Work.Stop, 0);
    // The outer stop lets the round finish, inner repeat included, and drops the other four.
    EXPECT_EQ(walk(2, STOP_REPEAT_OUTER), (Passes{1, 2, 2, 2, 9}));
    EXPECT_EQ(Work.Stop, 0);
    EXPECT_EQ(walk(1, STOP_REPEAT_INNER).size(), 21u); // taken back on entering the next cycle
    // A stop that does not concern repeats is left for others to handle.
    Work.Stop = STOP_PIECE;
    walk();
    EXPECT_EQ(Work.Stop, STOP_PIECE);
    Work.Stop = 0;
}

TEST_F(Cursor, EmptyPassesCancelOutInPairs) {
    for (auto [empties, knitted] : {std::pair(1, 1), std::pair(2, 0), std::pair(3, 1), std::pair(4, 0)}) {
        begin();
        work(1, 1);
        for (i32 i = 0; i < empties; i++) empty(1, 2 + i);
        work(1, 9);
        empty(1, 10); // the program ends without it
        ASSERT_EQ(build_and_Load(), 0);
        EXPECT_TRUE(DEZ.Modified);
        EXPECT_EQ(walk().size(), size_t(2 + knitted)) << empties;
    }
}

TEST_F(Cursor, NextStitchesAreLookedUpAhead) {
    for (i32 stitch : {310, 320}) {
        PassType pass;
        NullPass(&pass, stitch == 320);
        pass.S[2].Stitch_B = stitch;
        pass.S[1].Sel_KN_F = 1;
        CodePass(&pass, 1);
    }
    ASSERT_EQ(build_and_Load(), 0);
    get_First_Traverse();
    CmdManage.CALC_CurrentIndex = 1;
    // The back stitch coded for S[2] of the pass is awaited in S[1] of the command.
    const T_CmdStitch& next = CmdStruct[1].S[1].Stitch_B;
    Read_DEZ_Next_Stitch_Value();
    EXPECT_EQ(next.Next_Set, 0); // one motor per bed has no time for it
    Stitch.Nb_Mot = 2;
    const i32 pos = DEZ.CurrentPos;
    Read_DEZ_Next_Stitch_Value();
    EXPECT_EQ(next.Next_Set, 1);
    EXPECT_EQ(next.Next_Value, 320);
    // Looking ahead must put the position back, or the walk would lose a pass.
    EXPECT_EQ(DEZ.CurrentPos, pos);
    get_Next_Traverse();
    Read_DEZ_Next_Stitch_Value();
    // The last pass has no successor, so the mark of the pass before must be cleared.
    EXPECT_EQ(next.Next_Set, 0);
}

TEST_F(Cursor, RefusesCyclesThatCannotRun) {
    for (i32 test = 0; test < 3; test++) {
        begin();
        work(1, 1);
        if (test == 0) CodeCycle(2, 7, 1); // no such sequence
        // The chain runs from sequence 1 to 6, five cycles deep; four are accepted in the tests
        // above.
        for (i32 s = 1; test == 1 && s <= 5; s++) {
            CodeCycle(2, s + 1, s); // one level too many
            work(s + 1, 2);
        }
        if (test == 2) CodeCycle(2, 1, 1); // itself
        EXPECT_EQ(build_and_Load(), -1) << test;
    }
}
