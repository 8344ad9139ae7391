// Choosing files in the device menu and the browser, by keys on an invisible screen.
#include "Files.h"
#include "Process.h"
#include "common/Fixture.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "program/Package.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "screens/Typing.h"
#include "screens/production/Browser.h"
#include "screens/production/LoadFile.h"
#include "start/Start.h"
#include <fcntl.h>
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

// Each test starts with an emptied WORK_DIR, so the number of KEY_DOWN presses in its key list
// follows from the files it writes itself.
class LoadFile : public testing::Test {
  protected:
    void SetUp() override {
        setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
        init_Directories();
        init_Screen_DFB();
        init_HMI_v0();
        ASSERT_EQ(open_TextFile(1), 0);
        std::thread(disp_SignalProcessing).detach();
        remove_DirContent(WORK_DIR);
        get_Keycode = type_Patiently;
    }

    // Runs one visit to the loader. The preselected name goes in through the same buffer that
    // receives the chosen one, and ended_by is cleared first, so a key found there comes from this
    // visit. The result is that of load_File: 1 when a file was taken, 0 when none was.
    static i32 load(const char* preselected, u8 kind, std::deque<u16> typed) {
        snprintf(name, sizeof name, "%s", preselected);
        keys_Typed = std::move(typed);
        ended_by = 0;
        return load_File(name, kind, 0, &ended_by);
    }
    static char name[FILE_NAME_SIZE];
    static u16 ended_by;
};
char LoadFile::name[FILE_NAME_SIZE];
u16 LoadFile::ended_by;

constexpr u16 INTERNAL = '1', USB = '2';

TEST_F(LoadFile, TakesAProgramFromTheKey) {
    // The stick offers dir and b.DEZ; notes.txt is filtered out, so a single KEY_DOWN reaches the
    // program. The content lands in __tmp__.pms, while name keeps the spelling of the source.
    insert_Key();
    mkdir("/media/sda1/dir", 0777);
    write_File("/media/sda1/notes.txt", "no program");
    write_File("/media/sda1/b.DEZ", "b");
    write_File("/media/sda1/dir/c.dez", "c");
    EXPECT_EQ(load("", LOAD_PROGRAM, {USB, KEY_DOWN, KEY_ENTER}), 1); // dir, b.DEZ
    EXPECT_STREQ(name, "b.DEZ");
    EXPECT_EQ(read_File(WORK_DIR "__tmp__.pms"), "b");
    EXPECT_EQ(load("", LOAD_PROGRAM, {USB, KEY_ENTER, KEY_DOWN, KEY_ENTER}), 1); // dir: .., c.dez
    EXPECT_STREQ(name, "c.dez");
    EXPECT_EQ(ctrl_mount("/mnt/removable"), 0);
    // Leaving by an icon key gives 0, reports that key and must not touch the preselected name.
    EXPECT_EQ(load("keep", LOAD_PROGRAM, {USB, KEY_ICON_MAIN}), 0);
    EXPECT_EQ(ended_by, KEY_ICON_MAIN);
    EXPECT_STREQ(name, "keep");
}

TEST_F(LoadFile, The_key_is_pulled_out_when_a_program_was_chosen) {
    insert_Key();
    write_File("/media/sda1/a.dez", "a");
    get_Keycode = [] {
        // Three keys are queued. When two are left, USB has been consumed and KEY_ENTER is next,
        // so the stick disappears between the display of the list and the choice.
        if (keys_Typed.size() == 2) sim_Panel("usb out"); // the list is open
        return type_Patiently();
    };
    EXPECT_EQ(load("", LOAD_PROGRAM, {USB, KEY_ENTER, KEY_OK}), 0);
    EXPECT_TRUE(keys_Typed.empty()) << "the operator confirms the message";
    EXPECT_FALSE(FileExists(WORK_DIR "__tmp__.pms"));
}

// The machine keeps 45 bytes of a name. A longer one is shortened, but never to that of another program.
TEST_F(LoadFile, Programs_with_long_names_are_loaded_and_told_apart) {
    insert_Key();
    const std::string collection = "Collection autumn and winter, cardigan with ";
    std::string cyrillic;
    for (i32 i = 0; i < 60; i++) cyrillic += "\u0436";
    std::set<std::string> names;
    // 41 letters plus ".dez" make exactly 45 bytes and fit; 42 are one too many, and 250 come
    // close to the 255 bytes Linux file systems usually allow. The Cyrillic letter takes two
    // bytes, so a cut can fall inside it. The two cardigans share their first 49 bytes and differ
    // only beyond the limit.
    for (const std::string& base : {std::string(41, 'l'), std::string(42, 'l'), std::string(250, 'l'),
                                    cyrillic, collection + "size S, front", collection + "size M, front"}) {
        SCOPED_TRACE(base);
        const std::string file = "/media/sda1/" + base + ".dez";
        write_File(file, base);
        EXPECT_EQ(load("", LOAD_PROGRAM, {USB, KEY_ENTER}), 1);
        EXPECT_EQ(read_File(WORK_DIR "__tmp__.pms"), base);
        EXPECT_TRUE(ends_with(name, ".dez"));
        EXPECT_EQ(base.size() == 41, name == base + ".dez");
        // Stepping by character finds a cut inside a letter. The check has to be fatal, because a
        // size of 0 would keep the loop on the same byte for ever.
        for (const char* c = name; *c; c += utf8_char_size(c))
            ASSERT_GT(utf8_char_size(c), 0) << "half a character";
        // The set lives across the rounds, so 42 and 250 letters, which have the same beginning,
        // must also get different names.
        EXPECT_TRUE(names.insert(name).second) << name;
        // Leaves the stick empty for the next round, where KEY_ENTER alone has to hit the new
        // file.
        remove(file.c_str());
    }
    write_Archive("/media/sda1/config_" + std::string(60, 'c') + ".tar.gz");
    EXPECT_EQ(load("", LOAD_CONFIG, {USB, KEY_ENTER}), 1);
    // For a configuration the name comes back without its extension, which is why ".tar.gz" is
    // added here.
    EXPECT_TRUE(FileExists(("/home/user/kelvarn/tmp/" + std::string(name) + ".tar.gz").c_str())) << name;
}

// A load that fails must not destroy the file that it would replace.
TEST_F(LoadFile, DamagedArchiveReplacesNothing) {
    insert_Key();
    const char* texts = "/home/user/save/config/texts.csv.gz";
    const std::string good = read_File(texts);
    write_File("/media/sda1/texts.csv.gz", "no archive");
    // The third key confirms the error message; the successful load further down needs only two.
    EXPECT_EQ(load("", LOAD_TEXTS, {USB, KEY_ENTER, KEY_OK}), 0);
    EXPECT_EQ(read_File(texts), good);
    write_File("/media/sda1/texts.csv", "new");
    // With -f gzip overwrites the damaged texts.csv.gz without asking and removes texts.csv, so
    // the list again has one entry.
    run_Program({"gzip", "-f", "/media/sda1/texts.csv"});
    EXPECT_EQ(load("", LOAD_TEXTS, {USB, KEY_ENTER}), 1);
    EXPECT_EQ(read_File(texts), read_File("/media/sda1/texts.csv.gz"));
    EXPECT_FALSE(FileExists("/home/user/save/config/.loading"));
}

// An archive without texts, or with those of an older application: refused with a message, and the old texts stay.
TEST_F(LoadFile, ForeignTextsAreRefused) {
    insert_Key();
    const std::string own = read_File("/home/user/kelvarn/config/texts.csv");
    // Searches downwards for the highest comment in use. It starts at 998 because 999 serves below
    // as the mark where the list ends.
    i32 last = 998;
    while (comment_Text(last).empty()) last--;
    const std::string before = comment_Text(last), number = "\n" + std::to_string(last);
    // The search starts at the comment section, as the same number may occur in an earlier one.
    // The newline before and the space after the number prevent a match inside a longer number.
    const size_t comments = own.find("\n[Comment]"), at = own.find(number + " ", comments),
                 end = own.find("\n999 ", at);
    std::string older = own, newer = own;
    // The older file lacks everything from the last known comment up to 999; the newer one has an
    // additional 998. Both cuts are made at a newline, so the remaining lines stay whole.
    older.erase(at, end - at);
    newer.insert(end, "\n998 en New");
    const struct {
        std::string texts;
        bool taken;
    } cases[] = {{"no texts", false}, {older, false}, {newer, true}, {own, true}};
    for (const auto& c : cases) {
        write_File("/media/sda1/TEXTS.CSV", c.texts);
        run_Program({"gzip", "-f", "/media/sda1/TEXTS.CSV"});
        // gzip appends its ending in small letters, so the archive is renamed to test capitals.
        run_Program({"mv", "/media/sda1/TEXTS.CSV.gz", "/media/sda1/TEXTS.CSV.GZ"});
        // KEY_OK is queued in all cases. It is consumed by the message of a refusal and stays in
        // the queue when the texts are taken.
        keys_Typed = {USB, KEY_ENTER, KEY_OK};
        Screen.Header_Refresh = 0;
        hmi_Load_Texts();
        EXPECT_EQ(1, Screen.Header_Refresh) << "the name of a batch begins with a text";
        EXPECT_EQ(keys_Typed.empty(), !c.taken) << "he is asked for his OK when they are refused";
        EXPECT_EQ(comment_Text(last), before);
        EXPECT_FALSE(FileExists("/home/user/save/config/TEXTS.CSV.GZ"));
    }
}

TEST_F(LoadFile, PackagesByTheirName) {
    for (const char* file : {"PZE_01.1.2.3.tar.gz", "PZE_01.1.2.4.TAR.GZ", "OTHER.1.1.1.tar.gz"})
        write_Archive(std::string("/home/user/save/slave_sw/") + file);
    // KEY_END goes to the last entry, version 1.2.4, whose archive ends in capitals. The name is
    // returned without the ending, and the archive must afterwards exist with a lower-case one.
    EXPECT_EQ(load("PZE_01.0.0.0", LOAD_SLAVE_SW, {INTERNAL, KEY_END, KEY_ENTER}), 1);
    EXPECT_STREQ(name, "PZE_01.1.2.4");
    EXPECT_TRUE(FileExists("/home/user/save/slave_sw/PZE_01.1.2.4.tar.gz")) << "the loader looks for it so";
    // The folder still holds archives, but none called NONE, so the part before the version
    // decides what is offered.
    EXPECT_EQ(load("NONE.0.0.0", LOAD_SLAVE_SW, {INTERNAL, KEY_OK}), 0); // alarm: nothing there
}

TEST_F(LoadFile, DeletesProgramsButTheLoadedOne) {
    write_File(WORK_DIR "a.pms", "a");
    write_File(WORK_DIR "b.pms", "b");
    snprintf(Sample.Name, sizeof Sample.Name, "a.pms");
    // KEY_F2 asks for a deletion three times, once with KEY_ESC and once with KEY_OK after it.
    // Only b.pms may be gone at the end, since Sample.Name marks a.pms as loaded.
    load("", LOAD_PROGRAM, {INTERNAL, KEY_F2, KEY_DOWN, KEY_F2, KEY_ESC, KEY_DOWN, KEY_F2, KEY_OK});
    EXPECT_TRUE(FileExists(WORK_DIR "a.pms"));
    EXPECT_FALSE(FileExists(WORK_DIR "b.pms"));
}

TEST_F(LoadFile, NothingToOpenAfterTheLastFileIsGone) {
    write_File(WORK_DIR "a.pms", "a");
    // KEY_UP and KEY_ENTER meet a list without entries. Had KEY_ENTER closed it, KEY_ICON_MAIN
    // would not have arrived in ended_by.
    load("", LOAD_PROGRAM, {INTERNAL, KEY_F2, KEY_OK, KEY_UP, KEY_ENTER, KEY_ICON_MAIN});
    EXPECT_FALSE(FileExists(WORK_DIR "a.pms"));
    EXPECT_EQ(ended_by, KEY_ICON_MAIN) << "the empty list is still open";
}

TEST_F(LoadFile, BrowserRemembersItsFolder) {
    mkdir(WORK_DIR "dir", 0777);
    write_File(WORK_DIR "dir/x.pms", "x");
    for (const u8 keep : {0, 1}) {
        FileManage.Keep_Path = keep;
        EXPECT_EQ(load("", LOAD_PROGRAM, {INTERNAL, KEY_ENTER, KEY_DOWN, KEY_ENTER}), 1);
        unlink(WORK_DIR "__tmp__.pms");
        // The same two keys give different results. From the top, the list holds only dir, and no
        // file is chosen. When the folder was kept, it shows .. and x.pms, so KEY_DOWN and
        // KEY_ENTER take the program.
        EXPECT_EQ(load("", LOAD_PROGRAM, {INTERNAL, KEY_DOWN, KEY_ENTER}), keep) << "opens in dir";
    }
}

TEST_F(LoadFile, ChoosesADirectory) {
    char directory[DEVICE_PATH_SIZE] = "/home/user/save/work";
    u16 key = 0;
    EXPECT_EQ(select_Directory(directory, &key), 1); // no subdirectory: nothing to ask
    // Without a question the path is returned as it was given; after a choice it ends in a slash.
    EXPECT_STREQ(directory, "/home/user/save/work");
    mkdir(WORK_DIR "a", 0777);
    mkdir(WORK_DIR "a/b", 0777);
    keys_Typed = {KEY_ENTER, KEY_DOWN, KEY_ENTER, KEY_OK}; // a: .., b
    EXPECT_EQ(select_Directory(directory, &key), 1);
    EXPECT_STREQ(directory, WORK_DIR "a/b/");
    snprintf(directory, sizeof directory, "%s", WORK_DIR);
    // The first entry inside a is .., so the second KEY_ENTER goes back up and the third enters a
    // again.
    keys_Typed = {KEY_ENTER, KEY_ENTER, KEY_ENTER, KEY_UP, KEY_ENTER, KEY_OK};
    EXPECT_EQ(select_Directory(directory, &key), 1);
}

TEST_F(LoadFile, ClearsTheWorkFolder) {
    // The parent has to come before .PACK/sub, because mkdir creates one level only.
    for (const char* dir : {WORK_DIR ".PACK", WORK_DIR ".prod", WORK_DIR ".PACK/sub"}) mkdir(dir, 0777);
    write_File(WORK_DIR ".PACK/1.pms", "x");
    write_File(WORK_DIR ".prod/2.pms", "x");
    write_File("/home/user/save/exe/.loading", "half a package");
    mkdir(WORK_DIR ".TMPPACK", 0777);
    remove_Halves();
    EXPECT_FALSE(FileExists("/home/user/save/exe/.loading") || FileExists(WORK_DIR ".TMPPACK"));
    Package.Batch = 1;
    // While a batch is loaded, argument 0 spares its directory and argument 1 removes it all the
    // same.
    ctrl_Clear_BatchDir(0);
    EXPECT_TRUE(FileExists(WORK_DIR ".PACK/1.pms"));
    ctrl_Clear_BatchDir(1);
    EXPECT_FALSE(FileExists(WORK_DIR ".PACK"));
    Package.Batch = 0;
    write_File(WORK_DIR "3.pms", "x");
    keys_Typed = {KEY_ESC};
    // The result is 27 after KEY_ESC and after KEY_OK alike, so only the files tell whether
    // anything was deleted.
    EXPECT_EQ(ctrl_Clear_AllDEZ(), 27);
    EXPECT_TRUE(FileExists(WORK_DIR "3.pms"));
    keys_Typed = {KEY_OK, KEY_NONE, KEY_NONE, KEY_NONE, KEY_NONE};
    EXPECT_EQ(ctrl_Clear_AllDEZ(), 27);
    EXPECT_FALSE(FileExists(WORK_DIR "3.pms"));
    EXPECT_FALSE(FileExists(WORK_DIR ".prod"));
}

// As when the power fails before the batch is stored again: here that cannot succeed.
TEST_F(LoadFile, ClearingTheWorkFolderNeverRemovesTheLoadedBatch) {
    Package.Batch = 1;
    snprintf(Sample.Name, sizeof Sample.Name, "coat.bma");
    // The batch refers to a part in .PACK that this test never creates. skirt.bma is there to
    // prove that the clearing did run.
    snprintf(Sample.Data[0].Name, sizeof Sample.Data[0].Name, ".PACK/common");
    write_File(WORK_DIR "coat.bma", "x");
    write_File(WORK_DIR "skirt.bma", "x");
    keys_Typed = {KEY_OK, KEY_NONE, KEY_NONE, KEY_NONE, KEY_NONE, KEY_OK};
    ctrl_Clear_AllDEZ();
    EXPECT_TRUE(FileExists(WORK_DIR "coat.bma"));
    EXPECT_FALSE(FileExists(WORK_DIR "skirt.bma"));
}

TEST(Listing, OrderAndFilter) {
    remove_DirContent(WORK_DIR);
    snprintf(FileSorting.CurrentDir, sizeof FileSorting.CurrentDir, "%s", WORK_DIR);
    for (const char* file :
         {"b.pms", "a.DEZ", "c.bma", ".hidden.pms", "RangeGF.pms", "PressOn.pms", "x.txt", ".pms"})
        write_File(std::string(WORK_DIR) + file, "x");
    mkdir(WORK_DIR "z", 0777);
    ASSERT_EQ(symlink("/missing", WORK_DIR "link"), 0);
    // 1000 seconds after the epoch makes a.DEZ the oldest by far. The other files are written
    // almost together, so their order by time is left open and only the last name is compared.
    const timespec old[2] = {{1000, 0}, {1000, 0}};
    utimensat(AT_FDCWD, WORK_DIR "a.DEZ", old, 0);
    const auto list = [] {
        std::vector<T_FileEntry> entries;
        std::string names;
        hm_scandir(WORK_DIR, &entries, hm_select_FileName, hm_sort_FileName);
        for (const T_FileEntry& entry : entries) names += std::string(entry.Name) + " ";
        return names;
    };
    FileSorting.Context = 1;
    FileSorting.SortByName = 1;
    // The link leads nowhere and is still listed, ahead of the files like a directory. Names with
    // a leading dot, the text file, RangeGF and PressOn are left out.
    EXPECT_EQ(list(), "link z a.DEZ b.pms c.bma ");
    FileSorting.SortByName = 0;
    const std::string newest_first = list();
    EXPECT_EQ(newest_first.substr(newest_first.size() - 6), "a.DEZ ");
    std::vector<T_FileEntry> entries;
    EXPECT_EQ(hm_scandir("/missing", &entries, nullptr, nullptr), -1);
}
