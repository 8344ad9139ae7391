/*
 * Checks the default parameters that a program carries: how loading narrows them, how references
 * lead to them, and how edits get into the file, on to the next program or into the machine's own
 * racking record. The fixture codes a minimal program into the shared DEZ buffer, adds a parameter
 * section and loads the image. The result lands in the global ModDefParams, whose order is that of
 * the entries, so the tests address parameters by their place in the list. Package-wide globals
 * such as FileManage, Racking and Settings_Loaded steer the later tests and must be set before the
 * calls that read them.
 */
#include "Fixture.h"
#include "common/Fixture.h"
#include "config/ConfigFile.h"
#include "hmi/HMI_Param.h"
#include "program/RackingMDP.h"
#include "records/Adapt.h"
#include "records/Racking.h"
#include <filesystem>

struct Params : Program {
    // The braced lists of the tests follow this order: {6, 5, 200, 10, 3} is type 6 with bounds 5
    // to 200, value 10 and number 3.
    struct Entry {
        i32 Type, Min, Max, Value, Number;
    };
    // A program with these machine-default parameters, one pass long.
    static i32 load_With(const std::vector<Entry>& entries) {
        // Some tests load several programs in a row, so the one before is closed first.
        close_DEZ_File(0);
        init_Adaptation_Struct();
        CodeSelection(1, 1, 1, 10, 0);
        code_Step(1, 0, 30001, 1);
        BuildDEZ(&DEZ);
        free_Adaptation();
        // BuildDEZ has already ended the image. Stepping back four bytes lets the parameter
        // section take the place of that ending, and the 4 put in after the section ends the image
        // again.
        DEZBufferInd -= 4;
        NewDEZDefParam();
        for (const Entry& e : entries) AddDEZDefParam(e.Type, "Text", e.Min, e.Max, e.Value, e.Number);
        EndDEZDefParam();
        DEZPutInt(4);
        // Pointer and length are taken after the last write; with an earlier length the image
        // would lack the section.
        DEZ.Data = DEZBuffer;
        DEZ.Length = DEZBufferInd;
        return load(image());
    }
    // Bounds and value go into one vector, so that a single comparison covers the three and a
    // failure prints them together.
    static std::vector<i32> values(i32 i) {
        const T_ModDefParam& p = ModDefParams.Param[i];
        return {p.Min, p.Max, p.Value};
    }
};
using Values = std::vector<i32>;

TEST_F(Params, LimitsOfTheMachineHold) {
    ASSERT_EQ(load_With({{6, 5, 200, 10, 3},
                         {7, -5, 120, 50, 3},
                         {7, 900, 2500, 1500, 2},
                         {7, -9, 120, -3, 1},
                         {7, 0, 900, 500, 4},
                         {1, -50, 900, 300, 1},
                         {3, 0, 900, 700, 3},
                         {4, -50, 50, 0, 1},
                         {11, 0, 1, 0, 1}}),
              0);
    // Type and number together choose the machine's limits. Here 5 to 200 shrinks to 20 to 130,
    // and the value 10, now below the minimum, rises to 20. The same type 7 gets 0 to 100 for
    // number 3, 1000 to 2000 for number 2, and keeps its own 0 to 900 for number 4.
    EXPECT_EQ(values(0), (Values{20, 130, 20}));
    EXPECT_EQ(values(1), (Values{0, 100, 50}));
    EXPECT_EQ(values(2), (Values{1000, 2000, 1500}));
    EXPECT_EQ(values(3), (Values{0, 100, 0}));
    EXPECT_EQ(values(4), (Values{0, 900, 500}));
    EXPECT_EQ(values(5), (Values{0, 800, 300}));
    EXPECT_EQ(values(6), (Values{0, 600, 600}));
    EXPECT_STREQ(ModDefParams.Param[0].Code, "B3");
    EXPECT_EQ(ModDefParams.Param[8].Code[0], ' ');
    EXPECT_STREQ(ModDefParams.Param[7].Descr, "Text");
    // No line of the test sets this flag; it is up once the load has narrowed the values.
    EXPECT_TRUE(ModDefParams.Modified);
    // These are pointers into the table and not copies, so a later edit of the entry is seen
    // through them.
    EXPECT_EQ(Sample.Data[0].Param_Speed_3, &ModDefParams.Param[0]);
    EXPECT_EQ(Sample.Data[0].Param_TkDw_Up, &ModDefParams.Param[1]);
}

TEST_F(Params, ReferencesLeadToTheirValues) {
    ASSERT_EQ(load_With({{6, 20, 130, 60, 3}, {1, 0, 800, 333, 2}}), 0);
    Adapt.Std_Params.Stitch[0].Value = 111;
    // References to the program's own parameters count downwards from 35536: 35536 is entry 0 with
    // 60, 35535 is entry 1 with 333, and 35534 would be a third entry, which gives 0. 30001 leads
    // to the first standard stitch. Numbers outside these ranges stand for themselves as signed 16
    // bits, so 35537 is 35537 - 65536 = -29999.
    for (auto [reference, value] :
         {std::pair(35536, 60), std::pair(35535, 333), std::pair(30001, 111), std::pair(30000, 30000),
          std::pair(35537, -29999), std::pair(65535, -1), std::pair(35534, 0), std::pair(30008, 0)})
        EXPECT_EQ(get_ParamValue(u16(reference)), value) << reference;
    // A plain number is stored nowhere, so there is nothing to point to.
    EXPECT_EQ(get_p_ParamValue(400), nullptr);
    char text[20];
    // The result is the length of the text, five characters for "B3 : ", and 0 for a number that
    // is no reference.
    EXPECT_EQ(get_MDP_Param(35536, text), 5);
    EXPECT_STREQ(text, "B3 : ");
    EXPECT_EQ(get_MDP_Param(7, text), 0);
}

TEST_F(Params, EditedValuesAreSaved) {
    ASSERT_EQ(load_With({{6, 20, 130, 60, 3}, {1, 0, 800, 333, 2}}), 0);
    ModDefParams.Param[1].Value = 350;
    ModDefParams.Modified = 1;
    // The count is stored in 16 bits: of 65536 + 9, the 9 is what comes back after the reload.
    Sample.Data[0].ModParam.NbPass = 65536 + 9;
    Sample.Data[0].ModParam.Modified = 1;
    ASSERT_EQ(save_DEZ_File(), 0);
    EXPECT_FALSE(ModDefParams.Modified || Sample.Data[0].ModParam.Modified);
    ASSERT_EQ(load(read_File(std::string(WORK) + "test.pms")), 0);
    EXPECT_EQ(ModDefParams.Param[1].Value, 350);
    EXPECT_EQ(Sample.Data[0].ModParam.NbPass, 9);
}

// The disk is full: the old file stays complete, and no other file is left behind.
TEST_F(Params, AFailedSaveKeepsTheOldFile) {
    ASSERT_EQ(load_With({{6, 20, 130, 60, 3}}), 0);
    const std::string path = std::string(WORK) + "test.pms";
    ASSERT_EQ(save_DEZ_File(), 0);
    const auto old = read_File(path);
    ASSERT_FALSE(old.empty());
    ModDefParams.Param[0].Value = 70;
    ModDefParams.Modified = 1;
    {
        // The shortage lasts as long as this object lives; the block ends it before the next save.
        const FullDisk full(50);
        EXPECT_EQ(save_DEZ_File(), -500);
    }
    EXPECT_EQ(read_File(path), old);
    for (const auto& entry : std::filesystem::directory_iterator(WORK))
        EXPECT_NE(entry.path().extension(), ".part");
    // The test does not set Modified again, so the failed save must have left the change pending
    // for this one.
    ASSERT_EQ(save_DEZ_File(), 0);
    ASSERT_EQ(load(read_File(path)), 0);
    EXPECT_EQ(ModDefParams.Param[0].Value, 70);
}

TEST_F(Params, ValuesGoOnToTheNextProgram) {
    const struct {
        i32 Mode, Length;
        const char *Old, *New;
        i32 Same;
    } names[] = {{2, 9, "AB12X.pms", "AB12X_2.pms", 1}, {2, 5, "AB12X.pms", "AB12Y.pms", 0},
                 {2, 4, "AB12X.pms", "AB12Y.pms", 1},   {1, 0, ".pms", "x.pms", 0},
                 {1, 0, "a.pms", "x.pms", 1},           {0, 0, "a.pms", "a.pms", 0}};
    // In mode 2 the first Length characters decide: AB12X and AB12Y agree in four but not in five.
    // A length of 9 goes beyond the five characters of AB12X, and AB12X_2 still matches. Mode 1
    // takes a and x for compatible but refuses an empty old name, and mode 0 refuses even equal
    // names.
    for (const auto& test : names) {
        FileManage.Keep_MDP_Mode = u16(test.Mode);
        FileManage.Keep_MDP_Len = u16(test.Length);
        EXPECT_EQ(MDP_Files_Compatible(test.Old, test.New), test.Same) << test.Old << " " << test.New;
    }
    ASSERT_EQ(load_With({{6, 20, 130, 66, 3}, {1, 0, 800, 333, 1}, {1, 0, 800, 300, 2}, {1, 0, 800, 300, 9}}),
              0);
    MDP_Save_Current();
    ASSERT_EQ(load_With({{6, 30, 120, 60, 3}, {1, 0, 700, 333, 1}, {1, 0, 800, 310, 2}}), 0);
    i32 differing = 0;
    // Three of the four remembered parameters exist in the new program, which is 75 percent; type
    // 1 number 9 is missing. Two of the three differ, 66 against 60 and 300 against 310. With 0
    // the call compares and changes nothing.
    EXPECT_EQ(MDP_Check_Update(0, &differing), 75);
    EXPECT_EQ(differing, 2);
    EXPECT_EQ(ModDefParams.Param[0].Value, 60);
    MDP_Check_Update(1, &differing);
    // With 1 the old bounds come along with the old value, as 66 was set within 20 to 130.
    EXPECT_EQ(values(0), (Values{20, 130, 66}));
    EXPECT_EQ(values(1), (Values{0, 700, 333})); // same value: its bounds stay
    EXPECT_EQ(MDP_Remove_Current(), 0);
    EXPECT_EQ(MDP_Check_Update(1, &differing), 0);
}

TEST_F(Params, RackingCorrectionsStayOnTheMachine) {
    const char path[] = "/home/user/save/config/racking.mdp";
    Settings_Loaded = 1;
    Racking.Racking_Machine_Correction = 1;
    init_Variables_RackingCorrections();
    ASSERT_EQ(load_With({{4, -50, 50, 12, 1}, {4, -50, 50, 0, 2}}), 0);
    EXPECT_EQ(Update_Racking_MDP(), 1);
    // Number 1 is already on record with 12, so the 0 of this program must not replace it; number
    // 3 is new and joins the record.
    ASSERT_EQ(load_With({{4, -9, 9, 0, 1}, {4, -50, 50, 7, 3}, {1, 0, 800, 300, 1}}), 0);
    EXPECT_EQ(Update_Racking_MDP(), 1);
    Load_Racking_MDP();
    EXPECT_EQ(values(0), (Values{-50, 50, 12}));
    EXPECT_TRUE(ModDefParams.Param[0].Racking_Loaded);
    ModDefParams.Param[0].Value = 15;
    Modifiy_Racking_MDP(&ModDefParams.Param[0]);
    Modifiy_Racking_MDP(&ModDefParams.Param[2]); // a stitch of the same number
    exit_Variables_RackingCorrections();
    // Three records of 20 bytes, for the numbers 1, 2 and 3. The stitch has neither added a record
    // nor changed the one of racking number 1.
    EXPECT_EQ(read_File(path).size(), 60u);

    // Without the correction, or when the start ended early, the application's end leaves the file alone.
    Racking.Racking_Machine_Correction = 0;
    init_Variables_RackingCorrections();
    exit_Variables_RackingCorrections();
    EXPECT_EQ(read_File(path).size(), 60u);
    Racking.Racking_Machine_Correction = 1;
    Open_Racking_MDP();
    ASSERT_EQ(RackingCorrections.size(), 3u);
    EXPECT_EQ(RackingCorrections[0].Value, 15);
    // Deleting empties the file but leaves it in place.
    Delete_Racking_MDP();
    EXPECT_TRUE(std::filesystem::exists(path));
    EXPECT_EQ(read_File(path).size(), 0u);

    write_File(path, "those of a restored backup");
    // As long as the settings do not count as loaded, saving must not touch the file; its 26
    // characters are the text written above.
    Settings_Loaded = 0;
    Save_Racking_MDP();
    EXPECT_EQ(read_File(path).size(), 26u);
}
