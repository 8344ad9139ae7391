/*
 * Checks the text files exchanged with the loader in both directions. The appl files are created
 * by the program and compared with exact text; the loader files are written here and read back by
 * its functions. Settings come in through load_Config, which fills the global Config. As the tests
 * share globals and fixed paths, each writes the files it depends on first. The readers answer
 * -495 for text that cannot be read and -496 for a format number that does not fit.
 */
#include "Log.h"
#include "RamFile.h"
#include "common/Fixture.h"
#include "config/ApplFiles.h"
#include "config/ConfigFile.h"
#include "config/LoaderFiles.h"
#include "records/Bus.h"
#include "records/Screen.h"
#include "start/LoaderReports.h"
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <unistd.h>

#define DIRECTORY "/var/kelvarn/config/"
static const std::string header = "4698   # File\n1700000000   # Date\n1.2.3   # Version\n0   # Format\n";

// Reopens Config, so that the new text replaces the one loaded before. A failed ASSERT leaves only
// this helper, and the calling test goes on.
static void load_Config(const std::string& slaves) {
    write_File("config", "<CONFIG Signature=\"4699\">\n<Slaves>\n" + slaves + "</Slaves>\n</CONFIG>\n");
    close_RamFile(&Config);
    ASSERT_EQ(open_RamFile(&Config, "config"), 0);
}

static std::string body(const std::string& file) { // without the four header lines
    std::string text = read_File(DIRECTORY + file);
    // Cuts one line per pass. If no line end is left, find gives npos, npos + 1 is 0, and nothing
    // is erased.
    for (int i = 0; i < 4; i++) text.erase(0, text.find('\n') + 1);
    return text;
}

TEST(ApplFiles, ListsEveryBoardWithItsDefaults) {
    // Boards without AdPhys are numbered from 128 in list order. The second board keeps its own 5
    // and uses up no number, so the others get 128, 129 and 130. An empty Device is written as
    // cana, a missing HwSerialNum as 999999.
    load_Config("<Def State=\"3\" Device=\"\" AdFn=\"1\" HwPcbNum=\"876\" SwMnemo=\"\"/>\n"
                "<Def State=\"0\" Device=\"ttyS0\" AdPhys=\"5\" AdPhysBN=\"6\" AdFn=\"17\" AdFnBN=\"2\" "
                "HwPcbNum=\"968\"\n"
                " HwSerialNum=\"42\" SwMnemo=\"MJRNO_01\" SwVersion=\"1\" SwSubVer=\"5\" SwComp=\"3\" "
                "TypeID=\"6\"/>\n"
                "<Def State=\"1\" Device=\"cana\" AdFn=\"3\" HwPcbNum=\"876\"/>\n"
                "<Def State=\"1\" Device=\"cana\" AdFn=\"4\" HwPcbNum=\"707\" SwMnemo=\"\"/>\n");
    EXPECT_EQ(create_ApplConf_File(), 0);
    EXPECT_EQ(body("appl.conf"),
              "4                 # Number of slaves\n"
              "003 cana                 128 000 001 000 00876 999999 HKTWB_01   00000 00000 00000 000 \n"
              "000 ttyS0                005 006 017 002 00968 000042 MJRNO_01   00001 00005 00003 006 \n"
              "001 cana                 129 000 003 000 00876 999999 none       00000 00000 00000 000 \n"
              "001 cana                 130 000 004 000 00707 999999 none       00000 00000 00000 000 \n");
    std::istringstream lines(read_File(DIRECTORY "appl.conf"));
    std::string line;
    for (int i = 0; i < 5; i++) {
        std::getline(lines, line);
        EXPECT_EQ(line.find('#'), 18u) << line;
    }
}

TEST(ApplFiles, TellsAFullDisk) {
    load_Config("");
    for (const char* name : {"appl.conf", "appl.protocols"}) {
        // The device /dev/full can be opened, but writing to it fails with ENOSPC. The old file
        // must go first, because symlink refuses an existing name.
        unlink((std::string(DIRECTORY) + name).c_str());
        ASSERT_EQ(symlink("/dev/full", (std::string(DIRECTORY) + name).c_str()), 0);
    }
    EXPECT_EQ(create_ApplConf_File(), -1);
    EXPECT_EQ(create_ApplProtocols_File(), -1);
    EXPECT_EQ(A2lFile, nullptr);
}

TEST(ApplFiles, OrdersSoftwareFromTheLoader) {
    open_ApplTodo_File();
    add_Todo2File(CAN_A, 17, 1, "MJRNO_01.1.5.3");
    EXPECT_EQ(close_A2l_File(), 0);
    EXPECT_EQ(body("appl.todo"), "cana       017 001 MJRNO_01.1.5.3\n");
    remove_A2l_Files();
    EXPECT_NE(access(DIRECTORY "appl.todo", F_OK), 0);
}

TEST(LoaderFiles, AcceptsOnlyTheFormatWeKnow) {
    // A different third number in the last line is accepted (0 0 7), but 0 1 2 gives -496. A wrong
    // first line, a missing last line or too few numbers give -495.
    const struct {
        const char *first, *last;
        i32 status;
    } cases[] = {{"4698", "0 0 0\n", 0},    {"4698", "0 0 7\n", 0}, {"4698", "0 1 2\n", -496},
                 {"4699", "0 0 0\n", -495}, {"4698", "", -495},     {"4698", "0\n", -495},
                 {"x", "0 0 0\n", -495},    {"", "", -495}};
    for (const auto& c : cases) {
        write_File(DIRECTORY "loader.versions",
                   std::string(c.first) + " #\n1700000000 #\n1.2.3 #\n" + c.last);
        EXPECT_EQ(init_A2l_L2a_Version(), c.status) << c.first << " " << c.last;
        EXPECT_EQ(L2aFile, nullptr);
        EXPECT_TRUE(c.status != 0 || A2l_L2a_Version == 0);
    }
    write_File(DIRECTORY "loader.versions", "4698 #\n1700000000 #\n1.2.3 #\n0 1 2\n");
    // Four bytes hold three characters and the end mark, so 1.2.3 is cut to 1.2. This reader
    // accepts the format refused above and takes low and high from its last two numbers: 1 * 10 +
    // 2 = 12.
    char version[4];
    u16 low = 9, high = 9;
    EXPECT_EQ(read_Loader_Version(version, sizeof version, &low, &high), 0);
    EXPECT_STREQ(version, "1.2");
    EXPECT_EQ(low * 10 + high, 12);
}

static const std::string board = "cana       001 002\n"
                                 "HW  IOBOARD           AB  812  B  4  TextText  1  70000  i10  i11  i12  \n"
                                 "SW  IO                PZE_01  1  2  3  s6  s7  8  9  10  \n"
                                 "LD  LOADER            l1  2  3  4  5  6  7  8  l9  \n";

TEST(LoaderFiles, ReadsTheBoardsFound) {
    // The first variant loses the revision letter together with its column, yet the 4 behind it
    // must still arrive in HwPcbSub. The second has an unreadable board number: its HW fields fall
    // back to defaults, while the SW and LD lines still count.
    const std::string no_letter = std::string(board).replace(board.find("  B  "), 5, "    ");
    const std::string damaged = std::string(board).replace(board.find("812"), 3, "x");
    write_File(DIRECTORY "loader.conf", header + "3   # Nb slaves\n" + board + no_letter + damaged);
    T_SlaveHwSwInfo* info;
    ASSERT_EQ(read_Conf_FromL2aFile(&info), 3);
    const char revisions[] = {'B', ' ', '?'};
    for (i32 i = 0; i < 3; i++) {
        EXPECT_EQ(info[i].Device * 100 + info[i].AdFn * 10 + info[i].AdFnBN, 512);
        EXPECT_EQ(info[i].HwPcbRev, revisions[i]);
        EXPECT_EQ(info[i].HwPcbSub, i < 2 ? 4 : 0);
        EXPECT_STREQ(info[i].HwText, i < 2 ? "TextText" : "");
        EXPECT_EQ(info[i].HwSerialNum, i < 2 ? 70000u : 0u);
        EXPECT_STREQ(info[i].SwMnemo, "PZE_01");
        EXPECT_EQ(info[i].SwComp, 3);
        EXPECT_EQ(info[i].SwItem10, 10);
        EXPECT_EQ(info[i].LdItem8, 8);
    }
    free(info);

    const struct {
        std::string text;
        i32 result;
    } cases[] = {
        {header + "0 #\n", 0},          {header + "2 #\n" + board, -495},          {header + "x\n", -495},
        {header + "999999999\n", -495}, {header + "1\nnothing 1 2\n\n\n\n", -495}, {"4698\n1\n1\n3\n", -496}};
    for (const auto& c : cases) {
        write_File(DIRECTORY "loader.conf", c.text);
        EXPECT_EQ(read_Conf_FromL2aFile(&info), c.result) << c.text;
        // The block was already freed above, so each call must set info to null or to a new block,
        // even when it fails. A pointer left unchanged would be freed twice.
        free(info);
        EXPECT_EQ(L2aFile, nullptr);
    }
}

static void make_Slaves() {
    NbSlaves = 2;
    Slave = new T_Slave[2];
    for (u8 i = 0; i < 2; i++) {
        Slave[i].Mask = u64{1} << i;
        Slave[i].Index = i + 1;
        Slave[i].Device = CAN_A;
        Slave[i].AdFn = 1;
        // Gives the addresses 1/2 and 1/3. The first is the one in the board text; the second is
        // in none of the lists, so that slave must keep its values.
        Slave[i].AdFnBN = static_cast<u8>(i + 2);
    }
}

TEST(LoaderFiles, TakesOverChangedBoards) {
    make_Slaves();
    const std::string attributes =
        " HwPcbNum=\"1\" HwSerialNum=\"1\" SwMnemo=\"OLD\" SwVersion=\"0\" SwSubVer=\"0\" SwComp=\"0\"/>\n";
    load_Config("<Def Index=\"1\"" + attributes + "<Def Index=\"2\"" + attributes);
    write_File("config", read_File("config").insert(8, "Date=\"01.01.2020\" "));
    close_RamFile(&Config);
    open_RamFile(&Config, "config");

    write_File(DIRECTORY "loader.conf", header + "1\n" + board);
    write_File(DIRECTORY "loader.todo", header + "001  no database\n0\n0\n");
    EXPECT_EQ(read_Todo_FromL2aFile(), -98);
    EXPECT_STREQ(Screen.tmpStr, "ERROR - Missing file slaves_db.txt.gz");
    EXPECT_EQ(access(DIRECTORY "loader.todo", F_OK), 0);

    write_File(DIRECTORY "loader.todo",
               header + "000  OK\n2 # modified\ncana 001 002 more\ncana 009 009\n0 #\n");
    EXPECT_EQ(read_Todo_FromL2aFile(), 0);
    EXPECT_NE(access(DIRECTORY "loader.todo", F_OK), 0);
    const std::string text(reinterpret_cast<char*>(Config.Data), static_cast<size_t>(Config.Length));
    EXPECT_NE(text.find("Index=\"1\" HwPcbNum=\"812\" HwSerialNum=\"70000\" SwMnemo=\"PZE_01\""),
              std::string::npos)
        << text;
    EXPECT_NE(text.find("Index=\"2\" HwPcbNum=\"1\""), std::string::npos);
    EXPECT_EQ(text.find("01.01.2020"), std::string::npos);
}

TEST(LoaderFiles, FindsBoardsThatDidNotAnswer) {
    write_File(DIRECTORY "loader.errors",
               header +
                   "000  OK\n1 # addresses\ncana 001 001\n2 # time-outs\ncana 001 002\ncana 003 000\n0 #\n");
    EXPECT_EQ(get_TimeoutStatus_FromL2aFile(CAN_A, 1, 1), 0);
    EXPECT_EQ(get_TimeoutStatus_FromL2aFile(CAN_A, 1, 2), 1);
    EXPECT_EQ(get_TimeoutStatus_FromL2aFile(CAN_A, 3, 0), 1);
    // The second list promises one entry, but the file ends there: an error, not a "no".
    write_File(DIRECTORY "loader.errors", header + "000  OK\n0\n1\n");
    EXPECT_EQ(get_TimeoutStatus_FromL2aFile(CAN_A, 1, 1), -495);
}
