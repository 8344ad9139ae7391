// Programs chosen by the operator: what is loaded afterwards, which files stay, what becomes of the counters.
#include "common/Fixture.h"
#include "program/MDP.h"
#include "records/Knitting.h"
#include "records/Package.h"
#include "records/RamFile.h"
#include "screens/Fixture.h"
#include "screens/production/Storage.h"

static bool is_There(const std::string& name) { return FileExists((WORK_DIR + name).c_str()) != 0; }
static void count_Pieces() {
    Work.Pieces_Done = 3;
    Work.Pieces_ToDo = 4;
    Work.Time = 500;
}

// Old and new program, what the operator answers, and what is left of the old one.
TEST_F(Screens, LoadsOneProgramAfterTheOther) {
    FileManage.Keep_DEZ_Files = 2; // ask
    EXPECT_EQ(KEY_ESC, load("jersey.dez"));
    EXPECT_STREQ("jersey.pms", Sample.Name);
    EXPECT_STREQ("jersey", Sample.Data[0].Name);
    EXPECT_EQ(104, Sample.Data[0].ModParam.NbPass);

    count_Pieces();
    ModDefParams.Param[0].Value = 333; // changed at the machine
    ModDefParams.Modified = 1;
    load("jersey.pms"); // the same program again: neither a question nor a reset, and the change is kept
    EXPECT_EQ(3, Work.Pieces_Done);
    EXPECT_EQ(500, Work.Time);
    EXPECT_TRUE(is_There("jersey.pms"));

    Sample.Cut_Start_1 = 20; // of the old one
    Sample.Cut_Length_1 = 30;
    load("rib.dez", {KEY_OK}); // keep the previous program
    EXPECT_STREQ("rib.pms", Sample.Name);
    EXPECT_EQ(0, Sample.Cut_Start_1);
    EXPECT_TRUE(is_There("jersey.pms"));
    EXPECT_EQ(0, Work.Pieces_Done);
    EXPECT_EQ(INT32_MAX, Work.Minimum);

    load("long.dez", {KEY_ESC});
    EXPECT_STREQ("long.pms", Sample.Name);
    EXPECT_FALSE(is_There("rib.pms"));
    EXPECT_FALSE(is_There("__tmp__.pms"));

    char name[46];
    ConfigLock lock(mutex_Config);
    ASSERT_EQ(0, find_Markup(&Config, "CONFIG", "CONFIG"));
    ASSERT_EQ(0, find_Markup(&Config, "Sample", "CONFIG"));
    read_AttributeContent_String(&Config, "Name", name);
    EXPECT_STREQ("long.pms", name); // opened again at the next start
}

// A program refused by its header leaves the loaded program alone. One that fails later leaves no program loaded.
TEST_F(Screens, RefusesWhatDoesNotFit) {
    const struct {
        const char* Name;
        bool Closes; // the old program was closed already
    } cases[] = {{"gauge_14", false},     {"systems_3", false},         {"heads_2", false},
                 {"model_32", false},     {"old_format", false},        {"no_program", false},
                 {"no_parameters", true}, {"damaged_section_14", true}, {"sinkers", true}};
    Sinker.Enable = 0;
    bring_Refused();
    for (const auto& c : cases) {
        ASSERT_EQ(KEY_ESC, load("jersey.dez"));
        ASSERT_STREQ("jersey.pms", Sample.Name);
        count_Pieces();
        EXPECT_EQ(KEY_ESC, load("refused/" + std::string(c.Name) + ".dez", {KEY_OK})) << c.Name;
        EXPECT_STREQ(c.Closes ? "" : "jersey.pms", Sample.Name) << c.Name;
        EXPECT_EQ(c.Closes ? -1 : 1, DEZ.Length > 0 ? 1 : -1) << c.Name;
        EXPECT_EQ(c.Closes ? 0 : 3, Work.Pieces_Done) << c.Name;
        EXPECT_FALSE(is_There("__tmp__.pms")) << c.Name;
    }
}

// Programs named like the temporary copy of a load are not listed: the next load would overwrite them.
TEST_F(Screens, DoesNotListTemporaryNames) {
    std::vector<T_FileEntry> list;
    for (const char* name : {"__tmp__.dez", "__tmp__.pms"})
        std::filesystem::copy_file(WORK_DIR "jersey.dez", WORK_DIR + std::string(name));
    hm_scandir(WORK_DIR, &list, nullptr, nullptr);
    EXPECT_GT(list.size(), 5u);
    for (const T_FileEntry& entry : list) EXPECT_FALSE(begins_with(entry.Name, "__tmp__")) << entry.Name;
}

// Programs with the names of generated ones get another name when loaded, or the browser would not list them.
TEST_F(Screens, RenamesProgramsNamedLikeGeneratedOnes) {
    for (const std::string name : {"PressOn", "RangeGF"}) {
        std::filesystem::copy_file(WORK_DIR "jersey.dez", WORK_DIR + name + ".dez");
        load(name + ".dez");
        ASSERT_TRUE(is_There(Sample.Name)) << Sample.Name;
        std::vector<T_FileEntry> list;
        hm_scandir(WORK_DIR, &list, nullptr, nullptr);
        EXPECT_TRUE(std::any_of(list.begin(), list.end(),
                                [](const T_FileEntry& entry) { return !strcmp(entry.Name, Sample.Name); }));
    }
}

TEST_F(Screens, WarnsOfANewerProgramAndKeepsIt) {
    bring_Refused();
    load("refused/newer_application.dez", {KEY_OK});
    EXPECT_STREQ("newer_application.pms", Sample.Name);
}
