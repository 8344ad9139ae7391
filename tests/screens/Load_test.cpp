// Programs chosen by the operator: what is loaded afterwards, which files stay, what becomes of the counters.
#include "common/Fixture.h"
#include "program/MDP.h"
#include "program/Package.h"
#include "records/Knitting.h"
#include "records/Package.h"
#include "records/Sample.h"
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

TEST_F(Screens, A_batch_named_like_the_loaded_program_begins_its_own_order) {
    std::filesystem::copy_file(WORK_DIR "pullover.bmo", WORK_DIR "jersey.bmo");
    load("jersey.dez");
    count_Pieces();
    load("jersey.bmo");
    EXPECT_STREQ("jersey.bma", Sample.Name);
    EXPECT_EQ(0, Work.Pieces_Done);
}

// Whatever is wrong with the new program: the loaded one stays, with what the operator has changed and counted.
TEST_F(Screens, A_refused_program_leaves_the_loaded_one_as_it_was) {
    Sinker.Enable = 0;
    bring_Refused();
    const std::string whole = read_File(WORK_DIR "jersey.dez");
    write_File(WORK_DIR "refused/cut_short.dez", whole.substr(0, whole.size() / 2));
    ASSERT_EQ(KEY_ESC, load("jersey.dez"));
    count_Pieces();
    ModDefParams.Param[0].Value = 333;
    ModDefParams.Modified = 1;
    for (const std::string name : {"gauge_14", "systems_3", "heads_2", "model_32", "old_format", "no_program",
                                   "no_parameters", "damaged_section_2", "damaged_section_14",
                                   "damaged_section_33", "damaged_section_34", "sinkers", "cut_short"}) {
        SCOPED_TRACE(name);
        EXPECT_EQ(KEY_ESC, load("refused/" + name + ".dez", {KEY_OK, KEY_NONE}));
        EXPECT_EQ(1u, keys_Typed.size()) << "the operator confirms the message";
        EXPECT_STREQ("jersey.pms", Sample.Name);
        EXPECT_EQ(104, Sample.Data[0].ModParam.NbPass);
        EXPECT_EQ(333, ModDefParams.Param[0].Value);
        EXPECT_EQ(3, Work.Pieces_Done);
        EXPECT_FALSE(is_There("__tmp__.pms"));
    }
}

// The storage is full at any moment of a load: either the new program is there, in memory and on the disk, or the old
// one with its parameters.
TEST_F(Screens, A_full_disk_leaves_a_whole_program) {
    i32 kept = 0, loaded = 0;
    for (const std::string name : {"rib.dez", "pullover.bmo"}) {
        const i32 size = File_Size((WORK_DIR + name).c_str());
        for (i32 room = size - 1000; room < size + 3000; room += 250) {
            SCOPED_TRACE(name + " " + std::to_string(room));
            load("jersey.dez", {KEY_OK});
            {
                const FullDisk full(static_cast<rlim_t>(room));
                load(name, {KEY_OK, KEY_OK, KEY_OK, KEY_OK});
            }
            const std::string now = Sample.Name;
            (now == "jersey.pms" ? kept : loaded)++;
            ASSERT_FALSE(now.empty());
            ASSERT_TRUE(is_There(now));
            EXPECT_GT(ModDefParams.Nb, 0);
            EXPECT_EQ(1, Reload_Panel(Sample.Current));
            EXPECT_EQ(now == "pullover.bma" ? 3 : 0, Package.Nb);
        }
    }
    EXPECT_GT(kept, 3);
    EXPECT_GT(loaded, 3);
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
