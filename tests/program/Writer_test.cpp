/*
 * Checks the writer of programs, from single directives and selections up to the complete image.
 * Passes, selections and steps are coded into the global Adapt, BuildDEZ turns them into the
 * image, and the tests compare bytes or load the result. init_Adaptation_Struct has to come before
 * the coding and free_Adaptation after it, since the coded passes and selections are held in Adapt
 * between the two.
 */
#include "Fixture.h"
#include <sstream>

// Reading goes into an i32, because >> into a byte would take one character and not a number. It
// stops at the first word that is not hexadecimal.
static std::vector<u8> hex(const char* text) {
    std::vector<u8> bytes;
    std::istringstream in(text);
    for (i32 byte; in >> std::hex >> byte;) bytes.push_back(u8(byte));
    return bytes;
}

TEST_F(Program, WritesTheWholeImage) {
    Mc.DEZ_Type = MODEL_BASIC;
    set_Guides(6, 2);
    init_Adaptation_Struct();
    // The guides in use are part of the image, so they are set by hand to keep the expected bytes
    // fixed.
    std::memset(Adapt.Busy_YGs, 0, sizeof Adapt.Busy_YGs);
    std::memset(Adapt.Free_YGs, 0, sizeof Adapt.Free_YGs);
    Adapt.Busy_YGs[1] = 1;
    CodeSelection(1, 1, 1, 8, 0);
    PassType pass;
    NullPass(&pass, 1);
    pass.S[1].YG[1] = 1;
    pass.S[1].Sel_TU_F = 1;
    CodePass(&pass, 1);
    BuildDEZ(&DEZ);
    free_Adaptation();
    // The coded parts can be found again in the bytes: 00 00 00 08 FF is the selection, with
    // offset 0, 8 needles and all bits set, and 05 75 31 gives the pass the speed 0x7531 = 30001.
    EXPECT_EQ(image(),
              hex("5F 44 00 1E 00 03 00 20 00 0C 02 68 00 02 00 01 02 58 01 01 02 42 80 00 00 08 00 20 02 D0 "
                  "00 00 00 00 00 21 00 1A 00 05 02 03 06 01 02 03 04 05 06 03 03 01 01 07 02 00 0A 0D 02 00 "
                  "01 15 01 00 00 02 00 01 00 06 00 00 00 08 FF 00 FF FF 00 0E 00 01 00 00 00 0E 02 05 75 31 "
                  "0D 75 31 1E 00 01 23 00 01 FF FF FF FF FF 00 04 FF FF"));
}

TEST_F(Program, CodesAPass) {
    init_Adaptation_Struct();
    PassType pass;
    NullPass(&pass, 1);
    pass.Racking = 100;
    pass.Speed = pass.TakeDown = 30002;
    pass.S[1].YG[3] = 1;
    pass.S[1].Stitch_F = pass.S[1].Stitch_B = 30001;
    pass.S[1].Sel_TU_F = 1;
    CodePassNoClear(&pass, 1);
    const CodedSeq* coded = Adapt.Seq[1]->First->Pass;
    // Each element is a tag and a 16-bit value: 07 is the racking 100 = 0x64, 05 and 0D are speed
    // and take-down 30002 = 0x7532, and 1E holds the guides as bits, guide 3 being bit 2 and so 4.
    // 2F and 30 are the two stitches, 23 is the selection.
    EXPECT_EQ(std::vector<u8>(coded->Elem, coded->Elem + coded->LastElem),
              hex("07 00 64 05 75 32 0D 75 32 1E 00 04 2F 75 31 30 75 31 23 00 01"));

    pass = {};
    pass.TakeDown = 5;    // goes with the speed
    pass.S[2].YG[12] = 1; // a guide of the second word
    CodePassNoClear(&pass, 1);
    coded = Adapt.Seq[1]->Last->Pass;
    // Speed 0 is written as 30001, and the take-down follows it. The second system's tags lie 27
    // higher: its guides are at 30 + 27 = 57 = 0x39. Guide 12 is the second bit of the other word,
    // at 0x4F, and so has the value 2.
    EXPECT_EQ(std::vector<u8>(coded->Elem, coded->Elem + coded->LastElem),
              hex("05 75 31 0D 75 31 39 00 00 4F 00 02"));

    // The first pass gets the start directives; the record is left as it was.
    Adapt.First_Pass = 1;
    CodePassNoClear(&pass, 1);
    EXPECT_EQ(Adapt.Seq[1]->Last->Pass->BaMovesQty, 4);
    EXPECT_EQ(pass.NbDir, 0);
    free_Adaptation();
}

TEST_F(Program, DirectivesReplaceTheirLike) {
    PassType pass;
    auto count_After = [&](i32 kind, i32 a1, i32 a2) {
        SetDir(&pass, kind, a1, a2, 0, 0);
        return pass.NbDir;
    };
    // What counts as alike depends on the kind. A load-up range replaces the one before whatever
    // its values are, and a stop does so if its first value is the same. Moves and rows are added
    // each time, even an identical row.
    EXPECT_EQ(count_After(DIR_LOADUP_RANGE, 1, 2), 1);
    EXPECT_EQ(count_After(DIR_LOADUP_RANGE, 3, 4), 1);
    EXPECT_EQ(pass.Dirs[0][1], 3);
    EXPECT_EQ(count_After(DIR_STOPS, 2, 50), 2);
    EXPECT_EQ(count_After(DIR_STOPS, 2, 60), 2);
    EXPECT_EQ(count_After(DIR_STOPS, 3, 60), 3);
    EXPECT_EQ(count_After(DIR_MOVE, 103, 5), 4);
    EXPECT_EQ(count_After(DIR_MOVE, 103, 6), 5);
    EXPECT_EQ(count_After(DIR_ROW, 1, 1), 6);
    EXPECT_EQ(count_After(DIR_ROW, 1, 1), 7);
}

// Two empty passes in a row are not written; passes count as often as their sequence is called.
TEST_F(Program, DropsEmptyPairsAndCountsPasses) {
    init_Adaptation_Struct();
    CodeSelection(1, 1, 1, 10, 0);
    PassType pass;
    for (i32 i = 0; i < 3; i++) CodePass(&pass, 1);
    CodeCycle(10, 2, 1);
    code_Step(2, 0, 5, 1);
    code_Step(2, 1, 5, 1);
    ASSERT_EQ(build_and_Load(), 0);
    // Two of the three empty passes drop out and leave one in the sequence. The first step runs it
    // once and the step with the cycle 20 times.
    EXPECT_EQ(Sample.Data[0].ModParam.NbPass, 1 + 20);
    init_Adaptation_Struct();
    const auto before = image();
    BuildDEZ(&DEZ); // nothing coded: the loaded program stays
    EXPECT_EQ(image(), before);
}

TEST_F(Program, SelectionsOfNeedleRanges) {
    init_Adaptation_Struct();
    // A record holds the offset and the number of needles in two bytes each, highest byte first,
    // then one bit per needle from the lowest bit up. A missing record gives an empty text.
    auto chosen = [](i32 number) {
        std::string needles;
        const u8* record = Adapt.Sel[number];
        for (i32 i = 0; record && i < (record[2] << 8 | record[3]); i++)
            if (record[4 + i / 8] >> i % 8 & 1)
                needles += std::to_string((record[0] << 8 | record[1]) + i + 1) + " ";
        return needles;
    };
    EXPECT_EQ(CodeSelection(1, 1, 5, 13, 0), 2);
    // The result is the number of bytes for the bits, rounded up to an even number: 17 needles
    // need 3 and take 4.
    EXPECT_EQ(CodeSelection(1, 1, 1, 17, 0), 4);
    CodeSelection(1, 0, 4, 9, 1);
    EXPECT_EQ(chosen(1), "5 7 9 ");
    // A range that runs backwards gives 0 and also removes the selection stored before under this
    // number.
    EXPECT_EQ(CodeSelection(1, 1, 9, 4, 0), 0);
    EXPECT_EQ(Adapt.Sel[1], nullptr);
    CodeSelection_LFA(2, 1, 10, 0);
    EXPECT_EQ(chosen(2), "2 4 5 6 8 10 ");
    // With 128 the alternating needles change over, while 5 and 6 in the middle of the range stay
    // selected both times.
    CodeSelection_LFA(2, 1, 10, 128);
    EXPECT_EQ(chosen(2), "1 3 5 6 7 9 ");
    // This hole starts with the first needle of the range and leaves nothing to its left, which
    // gives 0.
    EXPECT_EQ(CodeSelectionHole(3, 1, 1, 10, 1, 9, 0, 0), 0);
    EXPECT_EQ(CodeSelectionHole(3, 1, 1, 10, 3, 4, 0, 0), 2);
    EXPECT_EQ(chosen(3), "1 2 5 6 7 8 9 10 ");
    CodeSelectionHole(3, 0, 1, 12, 5, 6, 1, 1);
    EXPECT_EQ(chosen(3), "1 3 8 10 12 ");
    const i32 from[] = {2, 8}, to[] = {3, 9};
    CodeSelection2Hole(3, 1, 1, 10, 2, from, to, 0, 0);
    EXPECT_EQ(chosen(3), "1 4 5 6 7 10 ");
    free_Adaptation();
    EXPECT_EQ(NbDEZSelections(), 0);
}
