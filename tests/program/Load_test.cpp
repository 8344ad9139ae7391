/*
 * Program images are put together byte by byte, or coded with the pass writer, and loaded as if
 * read from a file, to check what the loader takes from them and what it refuses. make_Program
 * gives a minimal image into which a test inserts its own sections, parameters or directives. load
 * returns 0 or -1, and the results are then read from the shared records such as Sample.Data[0],
 * DEZ and Adapt. Loading also writes settings of the machine into the image, so its length and
 * bytes differ from what was handed over.
 */
#include "Fixture.h"
#include "common/Damage.h"
#include "common/Fixture.h"
#include "program/Cursor.h"
#include "program/Params.h"
#include "program/Sequences.h"
#include "records/Adapt.h"
#include "records/YarnDevices.h"

static void put(std::vector<u8>& bytes, std::initializer_list<i32> words) {
    // Words are stored high byte first: 0x5F44 becomes 5F 44. Negative numbers keep their low 16
    // bits, so -5 becomes FF FB.
    for (i32 word : words) {
        bytes.push_back(u8(word >> 8));
        bytes.push_back(u8(word));
    }
}

// Header, given sections, one pass, end tag. `params`: entries of section 33, count first.
static std::vector<u8> make_Program(const std::vector<u8>& sections, const std::vector<u8>& params = {0, 0},
                                    const std::vector<u8>& directives = {}) {
    std::vector<u8> bytes;
    // The 30 counts the bytes of the 15 words behind it, so it must change with them.
    put(bytes, {0x5F44, 30, 3, 40, 12, 616, 2, 1, 600, 0x0101, 578, 0x8000, 16, 40, 722, 0, 0});
    put(bytes, {33, i32(params.size())});
    bytes.insert(bytes.end(), params.begin(), params.end());
    bytes.insert(bytes.end(), sections.begin(), sections.end());
    put(bytes, {14, 1, 0, 6});
    bytes.insert(bytes.end(), {STEP_LEFT, 7, 0, 100, 0xFF, 0xFF});
    // A directive is five words, its number and four arguments, hence the 10 bytes. A list with a
    // word missing would shift all that follow.
    if (!directives.empty()) put(bytes, {0xFFFE, i32(directives.size() / 10), 10});
    bytes.insert(bytes.end(), directives.begin(), directives.end());
    // The end tag 4 must be the last word: other tests cut off two bytes to append sections.
    put(bytes, {0xFFFF, 0xFFFF, 4});
    return bytes;
}

TEST_F(Program, HeaderCheckNamesWhatDiffers) {
    auto bytes = make_Program({});
    ASSERT_EQ(load(bytes), 0);
    // load has already run the check, so its findings are cleared first.
    DEZ_Header_Verify = {};
    EXPECT_EQ(reload_DEZ_Header(&DEZ), 1);
    EXPECT_EQ(DEZ_Header_Verify.NbYG.Program, 16u);
    EXPECT_EQ(DEZ_Header_Verify.Gauge.Program, 0u);
    // Byte 9 is the low byte of the fifth header word, the gauge. A gauge that agrees with the
    // machine is not noted, which is why it read 0 above.
    DEZ.Data[9] = 14;
    EXPECT_EQ(reload_DEZ_Header(&DEZ), 0);
    EXPECT_EQ(DEZ_Header_Verify.Gauge.Machine, 12u);
    EXPECT_EQ(DEZ_Header_Verify.Gauge.Program, 14u);
    EXPECT_EQ(DEZ_Header_Verify.Format_Min.Program, 722u);
}

// The last section may end where the file does: nothing stands behind the end tag.
TEST_F(Program, SelectionsAreFoundByTheirNumber) {
    std::vector<u8> sections;
    // An entry is its number, the bytes that follow, first needle, number of needles and pattern;
    // 0xFFFF closes the list. Number 4 is not given and stays empty.
    put(sections, {2, 1, 6, 0, 8, 0xFF00, 5, 6, 10, 9, 0xFF01, 9, 6, 20, 16, 0xAAAA, 0xFFFF});
    ASSERT_EQ(load(make_Program(sections)), 0);
    const auto& sel = Sample.Data[0].Sel;
    EXPECT_EQ(sel.NumMax, 9);
    EXPECT_EQ(sel.Set[4].NbNeedles, 0);
    EXPECT_EQ(sel.Set[5].First, 10);
    // Nine needles take two bytes, FF and 01, so the ninth is the lowest bit of the second byte.
    EXPECT_EQ(sel.Set[5].pData[1], 1);
    std::vector<u8> empty;
    put(empty, {2, 0xFFFF});
    EXPECT_EQ(load(make_Program(empty)), -1);
    std::vector<u8> too_many_needles;
    // 17 needles need three bytes of pattern, but the length 6 leaves two after the two words.
    put(too_many_needles, {2, 1, 6, 0, 17, 0xFFFF, 0xFFFF});
    EXPECT_EQ(load(make_Program(too_many_needles)), -1);
    std::vector<u8> too_long; // for a message to the carriage boards
    // The entry agrees with itself, 764 bytes for 6112 needles, so only its size can be the reason
    // to refuse it.
    put(too_long, {2, 1, 4 + 764, 0, 6112});
    too_long.resize(too_long.size() + 764, 0xFF);
    put(too_long, {0xFFFF});
    EXPECT_EQ(load(make_Program(too_long)), -1);
}

// The machine's settings for the program are appended where its end tag stood, and read back.
TEST_F(Program, SettingsOfTheMachineTravelWithTheProgram) {
    Sample.Offset = 77;
    Sample.Cut_Start_1 = 10;
    Sample.Cut_Length_1 = 3;
    Stitch.Offset_Stitch_Global = -5;
    const auto plain = make_Program({});
    ASSERT_EQ(load(plain), 0);
    // The section has two words of head and 42 bytes of content, 46 in all; the end tag just moves
    // behind it.
    ASSERT_EQ(DEZ.Length, i32(plain.size()) + 46);
    EXPECT_EQ(Sample.Data[0].EndDEZ_Pos, DEZ.Length);
    // Section 10, 42 bytes, 8 entries, signature 0x125B, which is 4699. Each entry is a number,
    // the size of its value in one byte, and the value: number 2 is the offset 77, number 3 the -5
    // as FF FB.
    const u8 section[] = {0, 10, 0, 42, 0, 8, 0x12, 0x5B, 0, 1, 1, 0, 0, 2, 2, 0, 77, 0, 3, 2, 0xFF, 0xFB};
    EXPECT_EQ(std::memcmp(DEZ.Data + plain.size() - 2, section, sizeof section), 0);

    const auto saved = image();
    // The settings are cleared so that what is found afterwards can only come from the image.
    Sample.Offset = 0;
    Sample.Cut_Start_1 = Sample.Cut_Start_2 = 0;
    Stitch.Offset_Stitch_Global = 0;
    ASSERT_EQ(load(saved), 0);
    EXPECT_EQ(Sample.Offset, 77);
    EXPECT_EQ(Sample.Cut_Start_1, 10);
    EXPECT_EQ(Stitch.Offset_Stitch_Global, -5);
    // A section that is already there is replaced, not added a second time.
    EXPECT_EQ(image(), saved);
}

TEST_F(Program, SettingsKeepForeignEntriesAndOrder) {
    auto with_Section = [](i32 signature) {
        auto bytes = make_Program({});
        bytes.resize(bytes.size() - 2);
        // The length 20 is 4 bytes for count and signature, 6 for entry 12 with its three bytes of
        // value, and 5 each for entries 7 and 2.
        put(bytes, {10, 20, 3, signature, 12});
        bytes.insert(bytes.end(), {3, 2, 7, 7});
        put(bytes, {7});
        bytes.insert(bytes.end(), {2, 0, 50});
        put(bytes, {2});
        bytes.insert(bytes.end(), {2, 0, 60});
        put(bytes, {4});
        return bytes;
    };
    Sample.Cut_Start_1 = 3;
    ASSERT_EQ(load(with_Section(4699)), 0);
    EXPECT_EQ(Sample.Offset, 60);
    EXPECT_EQ(Sample.Cut_Start_2, 50);
    EXPECT_EQ(Sample.Cut_Start_1, 0); // a program without cuts has none
    T_ImageReader section = T_ImageReader(Sample.Data[0].McParam_Pos, DEZ.Length).section();
    EXPECT_EQ(section.word(), 9);
    section.word();
    // Entries from the file keep their places, the unknown 12 among them. The missing ones of the
    // machine's eight follow, which makes nine.
    for (i32 id : {12, 7, 2, 1, 3, 4, 5, 6, 8}) {
        EXPECT_EQ(section.word(), id);
        section.skip_Value(section.byte());
    }
    EXPECT_EQ(section.Pos, section.End);

    Sample.Cut_Start_1 = 3; // another make's section changes nothing
    ASSERT_EQ(load(with_Section(4698)), 0);
    EXPECT_EQ(Sample.Cut_Start_1, 3);
    // An empty section 9 is put behind the settings. They must be the last section, so this is
    // refused.
    auto followed = with_Section(4699);
    followed.resize(followed.size() - 2);
    put(followed, {9, 0, 4});
    EXPECT_EQ(load(followed), -1);
}

TEST_F(Program, InformationTextIsReadRowByRow) {
    std::vector<u8> text;
    // The length is two bytes for the count, then for each row its text and three more: a leading
    // 4, the length and a closing zero.
    put(text, {36, 2 + 3 + 10 + 3 + 31 + 3, 3});
    for (size_t length : {10, 31, 0}) {
        text.insert(text.end(), {4, u8(length)});
        text.insert(text.end(), length, 'x');
        text.push_back(0);
    }
    ASSERT_EQ(load(make_Program(text)), 0);
    const auto& info = Sample.Data[0].ModInfo;
    EXPECT_EQ(info.NbLines, 3);
    // Rows lie at equal distances, the longest text of 31 plus its closing zero, so row 2 starts
    // at Text + 32.
    EXPECT_EQ(info.LineSize, 32);
    EXPECT_EQ(std::strlen(info.Text + info.LineSize), 31u);
    // Byte 6 is the leading 4 of the first row, behind three words of head.
    text[6] = 6;
    EXPECT_EQ(load(make_Program(text)), -1);
}

static std::vector<u8> dirs(std::initializer_list<std::initializer_list<i32>> list) {
    std::vector<u8> bytes;
    for (const auto& directive : list) put(bytes, directive);
    return bytes;
}

TEST_F(Program, StartInformationTellsTheGuidesAndTheirPlaces) {
    //                  right guides     used       selvedge     second    comb
    const std::vector<u8> params = {0, 5, 2, 3, 8, 1, 2,  3,  4, 5, 6, 7,  8, 3, 3,
                                    2, 1, 9, 7, 2, 0, 12, 16, 3, 1, 9, 21, 1, 3};
    Cnt.Offset = 100;
    const auto directives = dirs({{DIR_START, 1, 20, 140, 0},
                                  {DIR_ARTICLE, 1, 1, 60, 0},
                                  {DIR_ARTICLE, 2, 71, 130, 0},
                                  {DIR_LOADUP_RANGE, 5, 55, 0, 0},
                                  {DIR_LOADUP_RANGE, 75, 120, 0, 0},
                                  {DIR_GUIDES_WAIT, 0xFFFB, 130, 2, 0},
                                  {DIR_FIRST_ROW, 9, 7, 30, 0},
                                  {DIR_LAST_ROW, 1, 50, 11, 22},
                                  {DIR_LAST_ROW, 9, 51, 11, 22}});
    ASSERT_EQ(load(make_Program({}, params, directives)), 0);
    const T_SampleData& data = Sample.Data[0];
    EXPECT_TRUE(data.YG[1].Used && data.YG[9].Used && !data.YG[2].Used);
    EXPECT_TRUE(data.YG_Second && data.YG[9].Second && !data.YG[1].Second);
    EXPECT_EQ(data.ModParam.Selvedge, 12);
    EXPECT_EQ(data.WithComb, 3);
    EXPECT_EQ(data.YG[1].Start_Left, 20);
    // A place in needles becomes counts of the carriage: 140 * 4 + 100 = 660.
    EXPECT_EQ(data.YG[1].Start_Right_Cnt, 140 * 4 + 100);
    EXPECT_EQ(data.MultiArticle, 1);
    // The second article begins at needle 71 and the first at 1, which makes the offset 70.
    EXPECT_EQ(data.Article2_Offset, 70);
    EXPECT_EQ(data.Knit1_Left, 5);
    EXPECT_EQ(data.Knit2_Right, 120);
    EXPECT_EQ(data.NbNeedle_Max, 130);
    // The word 0xFFFB must be read with its sign.
    EXPECT_EQ(data.Dir19_Left, -5);
    EXPECT_EQ(data.YG[9].First_Row, 7);
    EXPECT_EQ(data.YG[1].Last_Needle, 22); // right guides: the last argument
    EXPECT_EQ(data.YG[9].Last_Needle, 11);

    ASSERT_EQ(load(make_Program({}, params, dirs({{DIR_ARTICLE, 1, 400, 472, 0}}))), 0);
    EXPECT_EQ(data.NbNeedle_Max, 472); // needles 1 to 399 need their place too

    // The machine has 16 guides. Number 17 matters in the list of used guides, entry 3, but not in
    // entry 16.
    EXPECT_EQ(load(make_Program({}, {0, 1, 3, 3, 1, 17})), -1); // no such guide
    EXPECT_EQ(load(make_Program({}, {0, 1, 16, 3, 1, 17})), 0); // not needed
    EXPECT_EQ(load(make_Program({}, {0, 1, 13, 1, 5})), -1);    // wrong type
}

// Guide 4 begins in a repeated sequence, when the fabric has got wider. Guide 5 never knits.
TEST_F(Program, EachGuideBeginsBesideTheRowsBefore) {
    init_Adaptation_Struct();
    const auto knit = [](i32 sequence, i32 guide, i32 first, i32 last) {
        // Each row gets a selection of its own, as its width is what the test looks at.
        CodeSelection(++Adapt.Sel_Last, 1, first, last, 0);
        PassType pass;
        NullPass(&pass, 0);
        pass.S[1].YG[guide] = 1;
        pass.S[1].Sel_KN_F = Adapt.Sel_Last;
        CodePass(&pass, sequence);
    };
    knit(1, 3, 31, 80);
    CodeCycle(2, 2, 1);
    knit(1, 3, 1, 110);
    knit(2, 4, 21, 85);
    ASSERT_EQ(build_and_Load(), 0);
    // Guide 3 gets its own first row. Guide 4 gets 21 to 85, without the wider row that follows
    // the cycle. Guide 5 gets the full width of the fabric.
    const i32 expected[][3] = {{3, 31, 80}, {4, 21, 85}, {5, 1, 110}};
    for (const auto& [guide, first, last] : expected) {
        SCOPED_TRACE(guide);
        EXPECT_EQ(Sample.Data[0].YG[guide].Fabric_First, first);
        EXPECT_EQ(Sample.Data[0].YG[guide].Fabric_Last, last);
    }
}

TEST_F(Program, ReadsTenZonesAtMost) {
    std::vector<u8> directives;
    // Fourteen zones are offered; the first ten are kept and the rest dropped without refusing the
    // program.
    for (i32 i = 1; i <= 14; i++) put(directives, {DIR_GAP, i, i + 1, i % 2, 0});
    ASSERT_EQ(load(make_Program({}, {0, 0}, directives)), 0);
    EXPECT_EQ(Adapt.New_Panel.Nb_Zones, 10);
    EXPECT_EQ(Adapt.New_Panel.Zone[10].From, 10);
    EXPECT_EQ(Adapt.New_Panel.Bed_Offset, 0);
}

TEST_F(Program, FeedersFollowTheProgram) {
    YF_All.With = 1;
    YF_All.Nb = 4;
    YF[4].YG = 1;
    YF[4].Coupled = 1;
    ASSERT_EQ(load(make_Program({}, {0, 4,  2, 3, 8, 1, 2, 3, 4,  5, 6, 7, 8, 3, 3, 1,
                                     1, 30, 4, 2, 0, 2, 0, 3, 31, 4, 2, 0, 0, 0, 3})),
              0);
    // Entry 30 holds the words 2 and 3, the guides of feeders 1 and 2.
    EXPECT_EQ(YF[1].YG, 2);
    EXPECT_EQ(YF[2].YG, 3);
    EXPECT_EQ(YF[2].YarnNum, 2);
    EXPECT_EQ(YF[4].Coupled, 0); // its guide is the program's now
}

// A program from a USB key may contain anything. Random changes of a good one: it is loaded or refused.
TEST_F(Program, SurvivesAnyDamage) {
    // With one motor the look ahead would have nothing to do, so two are set, and a command to
    // write into.
    CmdManage.CALC_CurrentIndex = 1;
    Stitch.Nb_Mot = 2;
    i32 loaded = 0, refused = 0;
    for (const char* name : {"jersey", "intarsia", "sleeve", "long"}) {
        const std::string good = ::read_File(std::string(WORK) + name + ".dez");
        ASSERT_GT(good.size(), 500u);
        loaded += open_Damaged(good, 500, [&](const std::string& bytes) {
            // The comma counts the refusal and still returns false.
            if (load({bytes.begin(), bytes.end()}) != 0) return refused++, false;
            get_First_Traverse();
            // Bad positions may show only when passes are read, so a loaded program is also walked
            // and saved. The limit of 300 is needed because a changed count may repeat almost
            // without end.
            for (i32 pass = 0; pass < 300 && get_Next_Traverse(); pass++) Read_DEZ_Next_Stitch_Value();
            save_DEZ_Panel();
            return true;
        });
    }
    // Both results must be frequent: otherwise the changes would be too weak, or so strong that
    // nothing behind the loader is reached.
    EXPECT_GT(loaded, 100);
    EXPECT_GT(refused, 100);
}
