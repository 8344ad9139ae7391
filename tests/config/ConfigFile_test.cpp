/*
 * Loads the configuration text into the global Config, edits it in memory, writes it back and
 * compares the result with the file on disk. open_ConfigFile has to come first; after it
 * write_Settings and insert_Before change the text, and update_ConfigFile stores it when
 * Config.Modified is set. A stored text gets today's date, so today and with_Date derive the
 * expected text from the old one. The later tests cover growth, a write that fails, and threads
 * that edit and write at the same time.
 */
#include "Clock.h"
#include "Fixture.h"
#include "config/Settings.h"
#include "records/Knitting.h"
#include <ctime>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

#define NEW_FILE "/home/user/save/config/.config.txt.part"

namespace {
std::string today() {
    char text[16];
    const time_t now = clock_Time();
    tm local{};
    strftime(text, sizeof text, "%Y%m%d", localtime_r(&now, &local));
    return text;
}

std::string with_Date(std::string text, const std::string& date) {
    // Six is the length of Date=" with its quote, so pos is the first character of the value and
    // the replacement stops before the closing quote. The text must contain a Date attribute.
    const size_t pos = text.find("Date=\"") + 6;
    return text.replace(pos, text.find('"', pos) - pos, date);
}
}

TEST(ConfigFile, OpensOnlyAWholeFile) {
    EXPECT_EQ(open_ConfigFile(&Config, "/missing"), XML_RET_NO_FILE);
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    EXPECT_EQ(Config.Version, 1);
    EXPECT_EQ(Config.Modified, 0);
    close_RamFile(&Config);

    const char* path = "/home/user/other.txt";
    // The first text has another signature than 4699; the third has the right one but no Version.
    for (const char* text : {"<CONFIG Signature=\"4698\" Version=\"1\">\n</CONFIG>\n", "no markup at all",
                             "<CONFIG Signature=\"4699\">\n</CONFIG>\n", "\xFF\x01<<<"}) {
        write_File(path, text);
        EXPECT_EQ(open_ConfigFile(&Config, path), XML_RET_DAMAGED) << text;
        close_RamFile(&Config);
    }
    // An empty file counts as no file, not as a damaged one.
    write_File(path, "");
    EXPECT_EQ(open_ConfigFile(&Config, path), XML_RET_NO_FILE);
    // The text in front is valid, so the 15 MiB of blanks behind it are the one reason to refuse
    // it.
    write_File(path, read_File(CONFIG_FILE) + std::string(15 << 20, ' '));
    EXPECT_EQ(open_ConfigFile(&Config, path), XML_RET_DAMAGED);
}

TEST(ConfigFile, RefusesADateInTheFuture) {
    struct Case {
        std::string date;
        i32 status;
    };
    // Today is the latest date that still passes. A value that is no number has a status of its
    // own.
    for (const Case& c :
         {Case{"20180101", 0}, Case{today(), 0}, Case{"29991231", -498}, Case{"soon", -499}}) {
        set_Text(&Config, std::string("<CONFIG Date=\"") + c.date + "\">\n</CONFIG>\n");
        EXPECT_EQ(ctrl_Date_ConfigFile(&Config), c.status) << c.date;
        // The check leaves the cursor at the start, whether it accepts the date or not.
        EXPECT_EQ(Config.CurrentPos, 0);
    }
}

TEST(ConfigFile, WritesBackWhatWasEdited) {
    const std::string stored = read_File(CONFIG_FILE);
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    EXPECT_EQ(update_ConfigFile(), 0);
    EXPECT_EQ(get_Difference(stored, read_File(CONFIG_FILE)), ""); // nothing modified, nothing written

    const T_Setting table[] = {{"Nb", SET_INT, &Clean.Nb}};
    // The table holds a pointer, so write_Settings takes the 123 although it is set after the
    // table was built.
    Clean.Nb = 123;
    // Neither the edit nor the write may move the cursor for its caller.
    Config.CurrentPos = 17;
    EXPECT_EQ(write_Settings({"Clean", "Const"}, table), 0);
    // The update puts a new file in place of the old one, and the new one must take over these
    // permissions.
    ASSERT_EQ(chmod(CONFIG_FILE, 0640), 0);
    EXPECT_EQ(update_ConfigFile(), 0);
    EXPECT_EQ(Config.Modified, 0);
    EXPECT_EQ(Config.CurrentPos, 17);
    std::string expected = with_Date(stored, today());
    // The searched text up to the quote after Nb= has 22 characters, so pos is the 4 of 40.
    const size_t pos = expected.find("<Const Enable=\"1\" Nb=\"40\"") + 22;
    EXPECT_EQ(get_Difference(expected.replace(pos, 2, "123"), read_File(CONFIG_FILE)), "");
    struct stat info {};
    EXPECT_EQ(stat(CONFIG_FILE, &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0640u);
}

// Several pages add devices one after the other, without a restart in between.
TEST(ConfigFile, GrowsFromPageToPage) {
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    const i32 length = Config.Length;
    for (i32 page = 0; page < 20; page++) {
        // Each comment adds an eighth of the first length plus 8 characters. Twenty of them add
        // over 2.5 lengths, which makes more than 3.5 in total.
        const std::string device = "<!--" + std::string(static_cast<size_t>(length / 8), 'x') + "-->\n";
        ASSERT_TRUE(insert_Before({"Machine"}, device.c_str(), static_cast<i32>(device.size())));
        ASSERT_EQ(update_ConfigFile(), 0);
    }
    EXPECT_GT(read_File(CONFIG_FILE).size(), 3u * static_cast<size_t>(length));
}

TEST(ConfigFile, FailedWriteKeepsFileAndChanges) {
    const std::string stored = read_File(CONFIG_FILE);
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    Config.Modified = 1;
    ASSERT_EQ(mkdir(NEW_FILE, 0700), 0); // a folder where the new file would be written
    EXPECT_EQ(update_ConfigFile(), XML_RET_NO_FILE);
    EXPECT_EQ(Config.Modified, CONFIG_NOT_STORED);
    EXPECT_EQ(get_Difference(stored, read_File(CONFIG_FILE)), "");
    // The folder has to go, or it could also explain the next failure.
    rmdir(NEW_FILE);

    unlink(CONFIG_FILE); // a missing file is not created: the machine must then be commissioned
    EXPECT_EQ(update_ConfigFile(), XML_RET_NO_FILE);
    EXPECT_EQ(access(CONFIG_FILE, F_OK), -1);
    EXPECT_EQ(Config.Modified, CONFIG_NOT_STORED);

    write_File(CONFIG_FILE, stored); // a released configuration never reaches the file
    // A search that runs off the end of the text leaves the same state: no Data and a Length of
    // -1. Modified is still set, so the update has a reason to write.
    free(Config.Data);
    Config.Data = nullptr;
    Config.Length = -1;
    EXPECT_EQ(update_ConfigFile(), XML_RET_NO_FILE);
    EXPECT_EQ(get_Difference(stored, read_File(CONFIG_FILE)), "");
}

// The bus reader corrects stitches while the calculation thread writes back and a page saves.
TEST(ConfigFile, ThreadsEditAndWriteSideBySide) {
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    const std::string before = get_Text(Config);
    // Each thread has an attribute of its own, so it must read back exactly what it wrote, even
    // while the other one shifts the text.
    const auto edit = [](const char* section, const char* child, const char* name) {
        for (i32 i = 1; i <= 300; ++i) {
            const T_Setting table[] = {{name, SET_INT, &i}};
            EXPECT_EQ(write_Settings({section, child}, table), 0);
            i32 back = 0;
            const T_Setting check[] = {{name, SET_INT, &back}};
            EXPECT_EQ(read_Settings({section, child}, check), 0);
            EXPECT_EQ(back, i);
        }
    };
    std::thread a(edit, "Clean", "Const", "Nb"), b(edit, "Stitches", "Const", "Offset_R"), c([] {
        for (i32 i = 0; i < 30; ++i) EXPECT_EQ(update_ConfigFile(), 0);
    });
    a.join();
    b.join();
    c.join();
    // The last write of the third thread may have come before the last edits.
    EXPECT_EQ(update_ConfigFile(), 0);
    // Equal texts also mean that the new date was put into the text in memory.
    EXPECT_EQ(get_Difference(get_Text(Config), read_File(CONFIG_FILE)), "");
    std::string expected = with_Date(before, today());
    // Both editing threads end at 300. Apart from the two values and the date no character may
    // differ, so no edit was lost or went to a wrong place.
    for (const char* old : {"<Const Enable=\"1\" Nb=\"", "<Const Offset_R=\""}) {
        const size_t pos = expected.find(old) + strlen(old);
        expected.replace(pos, expected.find('"', pos) - pos, "300");
    }
    EXPECT_EQ(get_Difference(expected, get_Text(Config)), "");
}
